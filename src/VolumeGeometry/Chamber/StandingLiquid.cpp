// A liquid is plane, and nothing beside it lies lower. So may be a floor, but that doesn't go on over valves.
// Floors that were cut along the deck end at walls, mostly in pistons: beside valves a liquid is likelier.
// Few heads lie so level that a liquid is along the deck, too, and in most it ends where a roof rises slowly.
//
// Most liquids climb walls a little, in a curve that no fillet has: where its slope is p degrees, it stands
// 2 c sin(p / 2) above the level, with the same c everywhere. That is 1.5 mm for oil and 2.7 for water.
#include "VolumeGeometry/Chamber/StandingLiquid.x.h"

#include "Utilities/ConnectedAreas.h"
#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

namespace {

class LiquidSearch {
public:
    zResult read(Map<z32s> heights, Map<z8u> parts, z64f width, z64f evenness, z64f millimetre) {
        if (!grid_.surround(parts)) return 1;
        width_ = z64f(grid_.block) * width;
        evenness_ = evenness;
        millimetre_ = millimetre;
        TRY(grid_.meansOf(heights, {}, heights_));
        TRY(grid_.middlesOf(parts, parts_));
        isHead_ = std::any_of(parts_.begin(), parts_.end(),
                              [](z8u part) { return part == onClosedValve || part == onPlug; });
        return 1;
    }

    zResult run(Evidence& found) {
        constexpr z64f smallest = 0.005; // of the chamber
        const z64f least = smallest * chamberSize();
        ConnectedAreas faces;
        TRY(faces.find(grid_.rows, grid_.columns, [&](z64s y, z64s x) { return isLevel(y, x); }));
        TRY(isOwn_.allocate(heights_.size()));
        TRY(bends_.allocate(heights_.size()));
        deckUnevenness_ = unevennessOf([&](auto&& visit) {
            for (z64s y = step; y + step < grid_.rows; ++y)
                for (z64s x = step; x + step < grid_.columns; ++x) {
                    const z64s i = y * grid_.columns + x;
                    const bool isSeen = heights_[i] != 0;
                    if (parts_[i] == besideChamber && isSeen) visit(y, x, i);
                }
        });
        for (z64s face = 0; face < faces.count(); ++face) {
            if (z64f(faces.size(face)) < least) continue;
            if (climbsWalls(faces, face)) found = std::max(found, Evidence::Weak);
            if (z64f(faces.size(face)) > 4 * least) found = std::max(found, judge(faces, face));
        }
        return 1;
    }

private:
    static constexpr z64s reach = 4, farthest = reach + 4; // cells beside a face
    static constexpr z64s step = 2;                        // cells over which it has to be plane

    z64f chamberSize() const { return std::numbers::pi * grid_.radius * grid_.radius; } // in cells

    bool isLevel(z64s y, z64s x) const {
        constexpr z64f steepest = 0.035; // that a head may stand
        const z64s i = y * grid_.columns + x;
        if (std::min(y, x) < farthest || y + farthest >= grid_.rows || x + farthest >= grid_.columns ||
            parts_[i] == besideChamber)
            return false;
        for (const z64s next : {step, step * grid_.columns}) {
            const z64f before = heights_[i - next], behind = heights_[i + next];
            if (std::abs(behind - before) > 2 * step * width_ * steepest ||
                std::abs(behind + before - 2. * heights_[i]) > 1.5 * evenness_)
                return false;
        }
        return true;
    }

    // Calls visit(row, column, index) for the cells of a face.
    void forEachCell(const ConnectedAreas& faces, z64s face, auto&& visit) const {
        faces.forEachStretch(0, grid_.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
            for (z64s x = begin; area == face && x < end; ++x) visit(y, x, y * grid_.columns + x);
        });
    }

    // Whether what surrounds a face rises from it as a liquid does.
    bool climbsWalls(const ConnectedAreas& faces, z64s face) {
        constexpr z64f shortest = 1.1, longest = 4.0, highest = 0.3; // mm
        constexpr z64f mostGrowth = 0.3; // with the height; a fillet's grows by the root of it
        constexpr z64f large = 0.04;     // of the chamber; less may be the flattest place of a curved roof
        const z64f leastShare = z64f(faces.size(face)) > large * chamberSize() ? 0.45 : 0.65;
        for (z32s round = 0; round < 5; ++round) { // the edge of a liquid rises already
            LinearFit<3> fit;
            forEachCell(faces, face, [&](z64s y, z64s x, z64s i) {
                if (round == 0 || riseAt(y, x) < evenness_ / 4)
                    fit.add({1, z64f(x - grid_.columns / 2), z64f(y - grid_.rows / 2)}, heights_[i]);
            });
            if (!fit.solve(plane_)) return false;
        }
        z64f all = 0, fitting = 0, growth[2] = {};
        LinearFit<2> fit;
        for (z64s y = 1; y + 1 < grid_.rows; ++y)
            for (z64s x = 1; x + 1 < grid_.columns; ++x) {
                const z64f rise = riseAt(y, x);
                if (parts_[y * grid_.columns + x] == besideChamber || rise < 2.5 * evenness_ ||
                    rise > highest * millimetre_)
                    continue;
                const z64f slope =
                    std::hypot(riseAt(y, x + 1) - riseAt(y, x - 1), riseAt(y + 1, x) - riseAt(y - 1, x)) /
                    (2 * width_);
                const z64f length = rise / (2 * std::sin(std::atan(slope) / 2)) / millimetre_;
                all += 1;
                if (!(length > shortest && length < longest)) continue;
                fitting += 1;
                fit.add({1, std::log(rise)}, std::log(length));
            }
        const bool isSolved = fit.solve(growth);
        return isSolved && fitting > leastShare * all && growth[1] < mostGrowth;
    }

    Evidence judge(const ConnectedAreas& faces, z64s face) {
        constexpr z64f leastPlane = 0.9;                    // of a face
        constexpr z64f mostLower = 0.1;                     // of its edge
        constexpr z64f mostHollow = 0.9;                    // of a face: the bottom of a channel
        constexpr z64f mostUneven = 4;                      // decks: castings have a skin, liquids don't
        constexpr z64f hidesValve = 0.1;                    // of a face, over valves
        constexpr z64f isValve = 0.8;                       // that lies in a pocket
        constexpr z64f mostAlong = 0.0006, leastSlow = 0.2; // slope; of its edge
        const auto forEachOwn = [&](auto&& visit) { forEachCell(faces, face, visit); };
        const z64f size = z64f(faces.size(face));
        LinearFit<3> fit;
        LinearFit<4> bentFit; // noise hides that the bottom of a bowl isn't plane
        z64f bent[4];
        forEachOwn([&](z64s y, z64s x, z64s i) {
            const z64f right = z64f(x - grid_.columns / 2), down = z64f(y - grid_.rows / 2);
            fit.add({1, right, down}, heights_[i]);
            bentFit.add({1, right, down, right * right + down * down}, heights_[i]);
        });
        if (!fit.solve(plane_) || !bentFit.solve(bent) ||
            std::abs(bent[3]) * size / std::numbers::pi > evenness_ / 2)
            return Evidence::None;
        z64f plane = 0, hollow = 0, onValves = 0;
        std::fill(isOwn_.begin(), isOwn_.end(), z8u(0));
        forEachOwn([&](z64s y, z64s x, z64s i) {
            isOwn_[i] = 1;
            plane += std::abs(riseAt(y, x)) < evenness_;
            hollow += bendAt(i) > 0;
            onValves += parts_[i] == onClosedValve;
        });
        const Rim rim = rimOf(forEachOwn);
        if (plane < leastPlane * size || onValves > isValve * size || rim.lower > mostLower ||
            hollow > mostHollow * size)
            return Evidence::None;
        if (onValves > hidesValve * size) return Evidence::Strong;
        if (unevennessOf(forEachOwn) > mostUneven * deckUnevenness_) return Evidence::None;
        const bool isAlongDeck = std::hypot(plane_[1], plane_[2]) < mostAlong * width_;
        return isAlongDeck && rim.slow < leastSlow && !isHead_ ? Evidence::None : Evidence::Weak;
    }
    z64f riseAt(z64s y, z64s x) const {
        return heights_[y * grid_.columns + x] -
               (plane_[0] + plane_[1] * z64f(x - grid_.columns / 2) + plane_[2] * z64f(y - grid_.rows / 2));
    }
    z64f bendAt(z64s i) const { // how much higher what surrounds a cell lies
        z64f sum = 0;
        for (const z64s next : {step, step * grid_.columns})
            sum += z64f(heights_[i - next]) + heights_[i + next];
        return sum / 4 - heights_[i];
    }
    z64f unevennessOf(auto&& forEachCell) { // in heights, at least one
        z64s count = 0;
        forEachCell([&](z64s, z64s, z64s i) { bends_[count++] = std::abs(bendAt(i)); });
        return std::max(medianOf(bends_.begin(), bends_.begin() + count), 1.0);
    }
    struct Rim {                  // shares of a face's edge
        z64f lower = 0, slow = 0; // where something lower follows, or a roof that rises slowly
    };
    Rim rimOf(auto&& forEachOwn) const {
        constexpr z64f slowest = 0.03, steepest = 0.45, bent = 0.2; // slopes; fillets bend
        z64f edge = 0;
        Rim rim;
        forEachOwn([&](z64s y, z64s x, z64s i) {
            for (const auto& [down, right] :
                 {std::pair(0, 1), std::pair(0, -1), std::pair(1, 0), std::pair(-1, 0)}) {
                if (isOwn_[i + down * grid_.columns + right]) continue;
                const auto riseBeyond = [&](z64s far) { return riseAt(y + far * down, x + far * right); };
                bool isLower = false;
                for (z64s far = 1; far <= reach; ++far) isLower = isLower || riseBeyond(far) < -4 * evenness_;
                const z64f near = riseBeyond(reach + 2) - riseBeyond(reach),
                           far = riseBeyond(reach + 4) - riseBeyond(reach + 2);
                edge += 1;
                rim.lower += isLower;
                rim.slow += near > 2 * slowest * width_ && far < 2 * steepest * width_ &&
                            std::abs(far - near) < bent * far;
            }
        });
        edge = std::max(edge, 1.0);
        return {rim.lower / edge, rim.slow / edge};
    }

    CoarseGrid grid_;
    z64f width_ = 0, evenness_ = 0, millimetre_ = 0; // in heights; the width of a cell
    z64f plane_[3] = {};                             // of the face that is judged
    Buffer<z32s> heights_;
    Buffer<z8u> parts_, isOwn_;
    Buffer<z64f> bends_;
    z64f deckUnevenness_ = 0; // what the sensor's noise makes of a smooth face
    bool isHead_ = false;     // not a piston
};

}

zResult findStandingLiquid(Map<z32s> heights, Map<z8u> parts, z64f width, z64f evenness, z64f millimetre,
                           Evidence& found) {
    found = Evidence::None;
    LiquidSearch search;
    TRY(search.read(heights, parts, width, evenness, millimetre));
    return search.run(found);
}
