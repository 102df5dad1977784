// What lies loose in a chamber ends with steps down all round: coins, nuts, plates. Floors end at walls.
// Closed valves that stand out of the roof end so, too, but each fills its place, and all stand about as
// high.
#include "Utilities/ConnectedAreas.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

#include <algorithm>

namespace {

constexpr z64f leastStep = 0.25; // mm
constexpr z64f mostUnlike = 1;   // mm, by which one valve may stand higher than another

// An area between steps. Lengths in mm.
struct Sheet {
    z64f cells = 0, onValves = 0, onPlugs = 0, elsewhere = 0;
    z64f height = 0;                      // mean
    z64f border = 0, falls = 0, fall = 0; // sides of cells; those where it goes down; mean

    bool isLoose() const {
        constexpr z64f leastFalling = 0.8, mostOnPlugs = 0.8, mostElsewhere = 0.1, deck = -0.3;
        return falls > leastFalling * border && elsewhere < mostElsewhere * cells &&
               onPlugs < mostOnPlugs * cells && height < deck;
    }
};

class SheetSearch {
public:
    zResult read(Map<z32s> heights, Map<z8u> parts, z64f width, z64f millimetre) {
        constexpr z64f cell = 0.45; // mm
        if (!grid_.surround(parts, HUGE_VAL, std::lround(cell * millimetre / width))) return 1;
        millimetre_ = millimetre;
        TRY(grid_.meansOf(heights, {}, heights_));
        TRY(grid_.middlesOf(parts, parts_));
        TRY(findSteps());
        TRY(areas_.find(grid_.rows, grid_.columns,
                        [&](z64s y, z64s x) { return !isStep_[y * grid_.columns + x]; }));
        TRY(owners_.allocate(heights_.size()));
        TRY(sheets_.allocate(areas_.count()));
        forEachCell(areas_, [&](z64s i, z64s area) { owners_[i] = z32s(area + 1); });
        forEachCell(areas_, [&](z64s i, z64s area) { add(sheets_[area], i); });
        for (Sheet& own : sheets_) own.height /= own.cells, own.fall /= std::max(own.border, 1.0);
        return 1;
    }

    // Of the largest one that is no valve.
    zResult measure(bool areValvesKnown, z64f& volume) {
        volume = 0;
        if (areValvesKnown) TRY(findValves());
        for (const Sheet& own : sheets_)
            if (own.isLoose() && !(areValvesKnown ? isInPlace(own) : hasLikes(own)))
                volume = std::max(volume, own.cells * own.fall);
        volume *= z64f(grid_.block * grid_.block) * millimetre_;
        return 1;
    }

private:
    template <class Visit> void forEachCell(const ConnectedAreas& areas, Visit&& visit) const {
        areas.forEachStretch(0, grid_.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
            for (z64s x = begin; x < end; ++x) visit(y * grid_.columns + x, area);
        });
    }
    // How much more it rises at a cell than on both sides of it.
    z64f riseAlong(z64s i, z64s next) const {
        const auto rise = [&](z64s at) { return z64f(heights_[at + next]) - heights_[at - next]; };
        const z64f before = rise(i - 3 * next), own = rise(i), behind = rise(i + 3 * next);
        return own - std::clamp(own, std::min(before, behind), std::max(before, behind));
    }
    zResult findSteps() {
        constexpr z64s margin = 4;
        TRY(isStep_.allocate(heights_.size()));
        for (z64s y = margin; y < grid_.rows - margin; ++y)
            for (z64s x = margin; x < grid_.columns - margin; ++x) {
                const z64s i = y * grid_.columns + x;
                isStep_[i] =
                    std::hypot(riseAlong(i, 1), riseAlong(i, grid_.columns)) > leastStep * millimetre_;
            }
        return 1;
    }
    void add(Sheet& own, z64s i) const {
        constexpr z64s widest = 6; // a step, in cells
        const z8u part = parts_[i];
        own.cells += 1, own.height += heights_[i] / millimetre_;
        own.onValves += part == onClosedValve || part == onValveEdge;
        own.onPlugs += part == onPlug;
        own.elsewhere += part == besideChamber || part == onOpenValve || part == onSeat;
        if (i < widest * grid_.columns || i + widest * grid_.columns >= heights_.size()) return;
        for (const z64s step : {z64s(-1), z64s(1), -grid_.columns, grid_.columns}) {
            if (owners_[i + step] == owners_[i]) continue;
            z64s far = 2;
            while (far < widest && isStep_[i + far * step]) ++far;
            const z64f fall = (z64f(heights_[i]) - heights_[i + far * step]) / millimetre_;
            own.border += 1, own.falls += fall > leastStep, own.fall += fall;
        }
    }
    // Those that fill the face of a valve.
    zResult findValves() {
        constexpr z64f filled = 0.93, within = 0.9; // of the face; of the sheet
        ConnectedAreas faces(Corners::Apart);
        TRY(faces.find(grid_.rows, grid_.columns,
                       [&](z64s y, z64s x) { return parts_[y * grid_.columns + x] == onClosedValve; }));
        Buffer<z64f> shares; // by sheet and face
        TRY(shares.allocate(sheets_.size() * faces.count()));
        forEachCell(faces, [&](z64s i, z64s face) {
            if (owners_[i]) shares[(owners_[i] - 1) * faces.count() + face] += 1 / z64f(faces.size(face));
        });
        TRY(isValve_.allocate(sheets_.size()));
        for (z64s face = 0; face < faces.count(); ++face) {
            z64f stand = 0; // level with the roof, or sunk into it
            for (z64s i = 0; i < sheets_.size(); ++i) {
                const Sheet& own = sheets_[i];
                if (shares[i * faces.count() + face] < filled || own.onValves < within * own.cells) continue;
                isValve_[i] = 1, stand = std::max(own.fall, 0.0);
            }
            lowest_ = std::min(lowest_, stand);
        }
        return 1;
    }
    bool isInPlace(const Sheet& own) const {
        return isValve_[&own - sheets_.begin()] && own.fall < lowest_ + mostUnlike;
    }
    // Where nobody told of valves: there are several, and others may be level with the roof.
    bool hasLikes(const Sheet& own) const {
        constexpr z64f alike = 0.5, leastFalling = 0.5; // of its size; of its border
        return own.fall < mostUnlike || std::any_of(sheets_.begin(), sheets_.end(), [&](const Sheet& other) {
                   return &other != &own && other.falls > leastFalling * other.border &&
                          areAlike(own.cells, other.cells, alike) &&
                          std::abs(own.fall - other.fall) < mostUnlike;
               });
    }

    CoarseGrid grid_;
    z64f millimetre_ = 1;           // heights
    z64f lowest_ = HUGE_VAL;        // valve, mm over the roof
    Buffer<z32s> heights_, owners_; // by cell; the sheets from 1
    Buffer<z8u> parts_, isStep_;
    Buffer<z8u> isValve_; // by sheet
    ConnectedAreas areas_{Corners::Apart};
    Buffer<Sheet> sheets_;
};

}

zResult measureLooseSheets(Map<z32s> heights, Map<z8u> parts, z64f width, z64f millimetre,
                           bool areValvesKnown, z64f& volume) {
    SheetSearch search;
    TRY(search.read(heights, parts, width, millimetre));
    return search.measure(areValvesKnown, volume);
}
