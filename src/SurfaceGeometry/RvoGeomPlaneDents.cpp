// Dents and bumps of a face. The fit leaves them out, as it does bores, grooves and what stands on the face.
// But its flatness is about them.
//
// Of what was left out, the places without walls are looked at. Dents begin gently, and few of their pixels
// lie beside a wall or an end of the part: all along rounded edges and chamfers there is one.
#include "SurfaceGeometry/RvoGeomPlane.x.h"

#include "Filtering/PixelNoise.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/RegionMaps.x.h"
#include "SurfaceGeometry/RvoSinglePlane.x.h"

#include <limits>

namespace {

enum Kind : z8u { other, gentle, wall, collected };
struct Pixel {
    z32s y, x;
};
constexpr z16s inRegion = 2;
constexpr z32s mostRegions = std::numeric_limits<z32s>::max();

// The median of nine values at each place, without branches. Sorts parts of them.
void medianOfNine(const z32f* const (&lines)[3], z64s count, z32f* medians) {
    for (z64s i = 0; i < count; ++i) {
        z32f low[3], middle[3], high[3]; // of the columns
        for (z64s column = 0; column < 3; ++column) {
            const z32f a = lines[0][i + column], b = lines[1][i + column], c = lines[2][i + column];
            const z32f less = std::min(a, b), more = std::max(a, b);
            low[column] = std::min(less, c), high[column] = std::max(more, c);
            middle[column] = std::max(less, std::min(more, c));
        }
        const auto median = [](z32f a, z32f b, z32f c) {
            return std::max(std::min(a, b), std::min(std::max(a, b), c));
        };
        medians[i] =
            median(std::max(std::max(low[0], low[1]), low[2]), median(middle[0], middle[1], middle[2]),
                   std::min(std::min(high[0], high[1]), high[2]));
    }
}

class Dents {
public:
    Dents(const PlaneRun& run, const PlaneSearch& plane)
        : plane_(plane),
          queue_(run.queue),
          scale_(run.scale),
          heights_(mapOf<z32s>(run.heightMap)),
          mask_(mapOf<z16s>(run.mask)),
          residuals_(mapOf<z32s>(run.residuals)),
          region_(plane.region),
          mark_(plane.mark),
          fitted_(plane.fitter->plane),
          limit_(5 * plane.fitter->deviation) {}

    zResult takeIn() {
        constexpr z64s fewest = 20; // pixels; strays lie together, too
        if (countUnused() < fewest) return 1;
        TRY(drawCandidates());
        TRY(findPixelNoise(heights_, mask_, region_, mark_, &noise_));
        TRY(findMedians());
        TRY(kinds_.allocate(region_.width() * region_.height()));
        TRY(runInBands(queue_, region_.height(), [&](z64s row) {
            const z64s y = region_.y0 + row;
            for (z64s x = region_.x0; x < region_.x1; ++x)
                kindAt(y, x) = !isLeftOut(y, x) ? other : hasWall(y, x) ? wall : gentle;
        }));
        for (z64s y = region_.y0; y < region_.y1; ++y)
            for (z64s x = region_.x0; x < region_.x1; ++x) {
                if (kindAt(y, x) != gentle) continue;
                TRY(collect(y, x));
                bool isDent = false;
                if (place_.size() >= fewest) TRY(judge(isDent));
                for (const Pixel& p : place_)
                    if (isDent && std::abs(above(p.y, p.x)) < 1.5 * depth_) {
                        mask_.at(p.y, p.x) = mark_;
                        residuals_.at(p.y, p.x) = roundInt32(above(p.y, p.x)); // which the fit had left out
                    }
            }
        return 1;
    }

private:
    bool isInside(z64s y, z64s x) const {
        return y >= region_.y0 && x >= region_.x0 && y < region_.y1 && x < region_.x1;
    }
    bool isUnused(z16s mark) const { return mark == rejectedBy(mark_) || mark == unclaimed; }
    z64s countUnused() const {
        z64s count = 0;
        for (z64s y = region_.y0; y < region_.y1; ++y)
            count += std::count_if(mask_.row(y) + region_.x0, mask_.row(y) + region_.x1,
                                   [this](z16s mark) { return isUnused(mark); });
        return count;
    }
    // Pixels outside the regions are unclaimed, too.
    zResult drawCandidates() {
        if (plane_.area == 0) return 1;
        MapRegion box;
        z32s count;
        TRY(makeMap<z16s>(drawn_, mask_.rows, mask_.columns));
        candidates_ = mapOf<z16s>(drawn_);
        TRY(runInBands(queue_, mask_.rows, [&](z64s y) {
            for (z64s x = 0; x < mask_.columns; ++x) candidates_.at(y, x) = mask_.at(y, x) != 0;
        }));
        return drawRegions(*plane_.item, drawn_, inRegion, mostRegions, box, count);
    }
    bool isLeftOut(z64s y, z64s x) const {
        return isUnused(mask_.at(y, x)) && (!candidates_ || candidates_.at(y, x) == inRegion);
    }
    z8u& kindAt(z64s y, z64s x) { return kinds_[(y - region_.y0) * region_.width() + x - region_.x0]; }
    z64f above(z64s y, z64s x) const { return heights_.at(y, x) - fitted_.at(z64f(x), z64f(y)); }

    // Around each pixel: medians leave out strays. Missing pixels lie above and below by turns, so that they
    // don't count.
    zResult findMedians() {
        constexpr z32f far = std::numeric_limits<z32f>::max();
        const z64s width = region_.width(), height = region_.height();
        TRY(medians_.allocate(width * height));
        return runInBands(queue_, 0, height, [&](z64s begin, z64s end) -> zResult {
            Buffer<z32f> lines[3]; // with a pixel more on both sides
            for (Buffer<z32f>& line : lines) TRY(line.allocate(width + 2));
            const auto fill = [&](z64s row) {
                const z64s y = region_.y0 + row;
                z32f* const line = lines[(row + 3) % 3].data();
                for (z64s i = 0; i < width + 2; ++i) {
                    const z64s x = region_.x0 + i - 1;
                    const bool isSeen = isInside(y, x) && mask_.at(y, x) != 0;
                    line[i] = isSeen ? z32f(above(y, x)) : (x + y) % 2 ? far : -far;
                }
            };
            fill(begin - 1), fill(begin);
            for (z64s row = begin; row < end; ++row) {
                fill(row + 1);
                medianOfNine({lines[0].data(), lines[1].data(), lines[2].data()}, width,
                             &medians_[row * width]);
            }
            return 1;
        });
    }
    z64f medianAbove(z64s y, z64s x) const {
        return medians_[(y - region_.y0) * region_.width() + x - region_.x0];
    }

    // Whether the surface is steep beside a pixel.
    bool hasWall(z64s y, z64s x) const {
        constexpr z64f steepest = 0.8, deviations = 4;
        constexpr z64s reach = 2;
        const z64f own = medianAbove(y, x);
        for (const auto& [dy, dx] : {std::pair{0, reach}, {0, -reach}, {reach, 0}, {-reach, 0}}) {
            if (!isInside(y + dy, x + dx) || mask_.at(y + dy, x + dx) == 0) continue;
            const z64f way = z64f(reach) * (dx ? scale_.x : scale_.y) / scale_.z;
            if (std::abs(medianAbove(y + dy, x + dx) - own) > steepest * way + deviations * noise_)
                return true;
        }
        return false;
    }

    // All gentle places that hang together with a pixel.
    zResult collect(z64s y, z64s x) {
        place_.clear();
        kindAt(y, x) = collected;
        TRY(place_.append({z32s(y), z32s(x)}));
        for (z64s next = 0; next < place_.size(); ++next) {
            const Pixel p = place_[next];
            for (z32s v = p.y - 1; v <= p.y + 1; ++v)
                for (z32s u = p.x - 1; u <= p.x + 1; ++u) {
                    if (!isInside(v, u) || kindAt(v, u) != gentle) continue;
                    kindAt(v, u) = collected;
                    TRY(place_.append({v, u}));
                }
        }
        return 1;
    }

    zResult judge(bool& isDent) {
        constexpr z64f mostBeside = 0.15, mostAtOnce = 0.35, deepest = 0.4; // of the size
        constexpr z64s enough = 50'000;                                     // pixels that tell
        Buffer<z64f> depths;
        z64f edge = 0, edgeCount = 0, beside = 0;
        for (z64s i = 0; i < place_.size(); i += place_.size() / enough + 1) {
            const Pixel& p = place_[i];
            const z64f depth = std::abs(medianAbove(p.y, p.x));
            TRY(depths.append(depth));
            if (touchesFace(p)) edge += depth, ++edgeCount;
            beside += isBesideEnd(p);
        }
        const z64f count = z64f(depths.size());
        z64f* const deep = depths.begin() + z64s(0.98 * count);
        std::nth_element(depths.begin(), deep, depths.end());
        depth_ = *deep;
        isDent = edgeCount > 0 && beside < mostBeside * count &&
                 edge / edgeCount - limit_ < mostAtOnce * (depth_ - limit_) &&
                 depth_ * scale_.z < deepest * std::sqrt(z64f(place_.size()) * scale_.x * scale_.y);
        return 1;
    }

    bool touchesFace(const Pixel& p) const {
        for (z64s v = p.y - 1; v <= p.y + 1; ++v)
            for (z64s u = p.x - 1; u <= p.x + 1; ++u)
                if (isInside(v, u) && mask_.at(v, u) == mark_) return true;
        return false;
    }
    // Whether a wall begins near it, or nothing is seen on one side. Single pixels are missing anywhere.
    bool isBesideEnd(const Pixel& p) {
        constexpr z64s reach = 2;
        for (const auto& [dy, dx] : {std::pair{0, 1}, {0, -1}, {1, 0}, {-1, 0}}) {
            z64s missing = 0; // lines across the way, one after the other
            for (z64s away = 1; away <= reach + 1 && missing < 2; ++away) {
                const z64s y = p.y + away * dy, x = p.x + away * dx;
                if (away <= reach && isInside(y, x) && kindAt(y, x) == wall) return true;
                missing = isMissing(y - dx, x - dy) && isMissing(y, x) && isMissing(y + dx, x + dy)
                              ? missing + 1
                              : 0;
            }
            if (missing == 2) return true;
        }
        return false;
    }
    bool isMissing(z64s y, z64s x) const { return isInside(y, x) && mask_.at(y, x) == 0; }

    const PlaneSearch& plane_;
    RvoJobQueue* queue_;
    zPoint3d64f scale_;
    Map<z32s> heights_;
    Map<z16s> mask_;
    Map<z32s> residuals_;
    MapRegion region_;
    z16s mark_;
    FittedPlane fitted_;
    z64f limit_, noise_ = 1, depth_ = 0; // height steps
    Owned<zArray2> drawn_;               // the regions, if there are any
    Map<z16s> candidates_ = {};          // the same
    Buffer<z32f> medians_;
    Buffer<z8u> kinds_;
    Buffer<Pixel> place_;
};

}

zResult takeInDents(const PlaneRun& run, const PlaneSearch& plane) { return Dents(run, plane).takeIn(); }
