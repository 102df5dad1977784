// Fits over and over again the half of the pixels that lies closest. A second surface then stands apart from
// the first one: between them there is next to nothing. Waves, bends and noise have no such gap.
#include "SurfaceGeometry/FormBend.h"

#include <algorithm>

namespace {

struct Residual {
    z64s item;
    z64f off, bend; // from the form of the closest half, and of that from the map's output
};

struct Surfaces {
    z64f noise;
    z64f bend = 0;                           // of the map's output, on the first surface
    z64f first = 0, between = 0, second = 0; // pixels

    bool isBent() const { return bend > 4 * noise; }
    bool hasSecond() const { return second > 0.02 * (first + between + second) && second > 4 * between; }
};

class ClosestHalf {
public:
    ClosestHalf(RvoPolynomMap* map, const PixelGrid& grid, Map<z32s> heights, Map<z16s> mask, z16s firstMark)
        : map_(map), grid_(grid), heights_(heights), mask_(mask), firstMark_(firstMark) {}

    Buffer<Residual> residuals;
    z64f median = 0;

    // Starts at the map's output, or at a form of the second order, which a second surface bends less.
    zResult fit(bool startsSimple) {
        constexpr z32s passes = 30, simplePasses = 15, simpleOrder = 2;
        TRY(RvoPolynomial_Construct(form_.out(), nullptr));
        TRY(RvoPolynomial_Assign(form_, map_->output.get()));
        TRY(isClose_.allocate(heights_.count()));
        TRY(update());
        for (z32s pass = 0; pass < passes && !residuals.empty(); ++pass) {
            const z64f before = median;
            for (const Residual& residual : residuals) isClose_[residual.item] = residual.off <= median;
            const bool isSimple = startsSimple && pass < simplePasses;
            SurfaceFit fit(isSimple ? std::min(map_->order, simpleOrder) : map_->order);
            TRY(sumPixels(map_, grid_, heights_.columns, fit, [&](z64s item) {
                return Sample{heights_.data[item] * map_->scale.z, z64f(isClose_[item])};
            }));
            if (solveInto(fit, {form_}) != 1) break; // they lie on one line
            TRY(update());
            if (!isSimple && median > 0.999 * before) break;
        }
        return 1;
    }

    Surfaces findSurfaces() const {
        constexpr z64f medianOfNoise = 0.6745;
        Surfaces surfaces = {.noise = std::max(median / medianOfNoise, map_->scale.z)};
        for (const Residual& residual : residuals) {
            if (residual.off > 4 * surfaces.noise) {
                ++(residual.off > 8 * surfaces.noise ? surfaces.second : surfaces.between);
                continue;
            }
            ++surfaces.first;
            surfaces.bend = std::max(surfaces.bend, residual.bend);
        }
        return surfaces;
    }

private:
    zResult update() {
        residuals.clear();
        for (z64s y = grid_.y0; y < grid_.y1; y += grid_.stepY) {
            const PolynomialRow closest(form_, grid_.y(y)), output(map_->output.get(), grid_.y(y));
            for (z64s x = grid_.x0; x < grid_.x1; x += grid_.stepX) {
                if (mask_.at(y, x) < firstMark_) continue;
                const z64f height = closest(grid_.x(x));
                TRY(residuals.append({y * heights_.columns + x,
                                      std::abs(heights_.at(y, x) * map_->scale.z - height),
                                      std::abs(output(grid_.x(x)) - height)}));
            }
        }
        if (residuals.empty()) return 1;
        const auto middle = residuals.begin() + residuals.size() / 2;
        std::nth_element(residuals.begin(), middle, residuals.end(),
                         [](const Residual& a, const Residual& b) { return a.off < b.off; });
        median = middle->off;
        return 1;
    }

    RvoPolynomMap* map_;
    PixelGrid grid_;
    Map<z32s> heights_;
    Map<z16s> mask_;
    z16s firstMark_;
    Owned<RvoPolynomial> form_;
    Buffer<z8u> isClose_;
};

}

zResult findBend(RvoPolynomMap* map, PixelGrid grid, Map<z32s> heights, Map<z16s> mask, z16s firstMark,
                 z64f& bend) {
    constexpr z64f samples = 5e3;
    constexpr z64s fewest = 500;
    bend = 0;
    const z64f pixels = z64f(grid.x1 - grid.x0) * z64f(grid.y1 - grid.y0);
    grid = sampled(grid, std::max<z64s>(z64s(std::sqrt(pixels / samples)), 1));
    ClosestHalf near(map, grid, heights, mask, firstMark), simple = {map, grid, heights, mask, firstMark};
    TRY(near.fit(false));
    if (near.residuals.size() < fewest || !near.findSurfaces().isBent()) return 1;
    TRY(simple.fit(true));
    const Surfaces surfaces = (simple.median < near.median ? simple : near).findSurfaces();
    if (surfaces.isBent() && surfaces.hasSecond()) bend = surfaces.bend;
    return 1;
}
