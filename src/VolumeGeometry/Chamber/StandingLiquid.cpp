// Surface tension carries what a liquid weighs over its level, also for each disk of its surface: along the
// disk's edge it pulls as the surface slopes there. So each place tells the level from its surroundings, and
// on a liquid all tell the same one, from the middle up to where it climbs a wall or ends on a leaning floor.
// No fillet, bowl or valve does, but for small parts of these.
//
// Where a liquid doesn't bend it is a plane. Floors are cut along the deck, or lean by whole degrees. Cast
// ones may lean by less, and have a skin. But parts lie askew on their fixtures by some tenths of a degree,
// and liquids, which are as smooth as the deck, don't.
#include "VolumeGeometry/Chamber/StandingLiquid.x.h"

#include "Utilities/ConnectedAreas.h"
#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"
#include "VolumeGeometry/Chamber/ScanBends.x.h"

namespace {

struct Liquid {
    z64f length;   // mm: the root of its surface tension over its weight
    z64f around;   // mm: radius of the disks. Large ones show little noise, small ones fit into puddles.
    z64f evenness; // of its levels, over what planes may bend by
};
// Oil and fuel, coolant, water. With 1.85 large disks would take the feet of wide fillets for oil.
constexpr Liquid liquids[] = {{1.65, 1.8, 0.6}, {1.85, 1, 1.2},  {2.35, 1.6, 1.5},
                              {2.35, 1, 3},     {2.6, 1.6, 1.5}, {2.6, 1, 3}};

class LiquidSearch {
public:
    zResult read(const RvoVolumeCheckAlign& align, Map<z32s> heights, Map<z8u> parts, z64f width,
                 z64f evenness, z64f millimetre) {
        constexpr z64f finest = 75;                 // cells to the chamber's radius
        constexpr z64f calm = 0.6, narrowest = 0.4; // mm; of a cell
        if (!grid_.surround(parts, finest, toInt64(narrowest * millimetre / width))) return 1;
        width_ = z64f(grid_.block) * width / millimetre;
        evenness_ = evenness / millimetre;
        Buffer<z32s> cells;
        TRY(grid_.meansOf(heights, {}, cells));
        TRY(grid_.middlesOf(parts, parts_));
        TRY(heights_.allocate(cells.size()));
        TRY(levels_.allocate(cells.size()));
        TRY(isOwn_.allocate(cells.size()));
        for (z64s i = 0; i < cells.size(); ++i) levels_[i] = cells[i] / millimetre;
        TRY(lookAround(0, calm));
        for (z64s i = 0; i < cells.size(); ++i) heights_[i] = meanAround(levels_, i);
        TRY(findSlopes());
        return readSkin(align, parts, width);
    }

    zResult run(LiquidSigns& found) {
        constexpr z64f smallest = 0.002; // of the chamber
        if (parts_.empty()) return 1;
        for (const Liquid& liquid : liquids) {
            TRY(findLevels(liquid));
            ConnectedAreas cores;
            TRY(cores.find(grid_.rows, grid_.columns, [&](z64s y, z64s x) { return isLevel(y, x); }));
            for (z64s core = 0; core < cores.count(); ++core) {
                if (z64f(cores.size(core)) < smallest * chamberSize()) continue;
                TRY(findFace(cores, core));
                TRY(judge(found));
            }
        }
        return 1;
    }

private:
    static constexpr z64f unseen = -1;
    struct Place {
        z64s down, right;
    };

    // Points show it, of which maps are smoothed.
    zResult readSkin(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width) {
        TRY(skin_.allocate(heights_.size()));
        std::fill(skin_.begin(), skin_.end(), unseen);
        constexpr z64f calmest = 0.002; // mm
        Buffer<z64f> onDeck;
        TRY(forEachBend(align, parts, width, [&](const Bend& bend) -> zResult {
            const z64s i = grid_.cellAt(bend.cell / parts.columns, bend.cell % parts.columns);
            const z64f size = bend.size / (1 + bend.slope); // slopes show more noise
            if (i >= 0) skin_[i] = size;
            return i >= 0 && parts_[i] == besideChamber ? onDeck.append(size) : 1;
        }));
        deckSkin_ = std::max(medianOf(onDeck), calmest / align.RangeScale);
        return 1;
    }
    z64f chamberSize() const { return std::numbers::pi * grid_.radius * grid_.radius; } // in cells

    // Sets the places that lie so far from a cell, in mm.
    zResult lookAround(z64f nearest, z64f farthest) {
        around_.clear();
        const z64s reach = toInt64(farthest / width_);
        for (z64s down = -reach; down <= reach; ++down)
            for (z64s right = -reach; right <= reach; ++right) {
                const z64f far = std::hypot(z64f(down), z64f(right)) * width_;
                if (far >= nearest && far <= farthest) TRY(around_.append({down, right}));
            }
        return 1;
    }
    template <class Visit> void forEachAround(z64s i, Visit&& visit) const {
        const z64s y = i / grid_.columns, x = i % grid_.columns;
        for (const Place& place : around_)
            if (y + place.down >= 0 && y + place.down < grid_.rows && x + place.right >= 0 &&
                x + place.right < grid_.columns)
                visit(i + place.down * grid_.columns + place.right, place);
    }
    z64f meanAround(const Buffer<z64f>& heights, z64s i) const {
        z64f sum = 0, count = 0;
        forEachAround(i, [&](z64s other, const Place&) { sum += heights[other], count += 1; });
        return count > 0 ? sum / count : heights[i];
    }
    // Where the liquid would be level, as each place tells.
    zResult findLevels(const Liquid& liquid) {
        const z64f radius = std::max(liquid.around, 2 * width_), edge = 0.6 * width_;
        disk_ = std::numbers::pi * radius * radius / (width_ * width_);
        slack_ = liquid.evenness * evenness_;
        TRY(lookAround(radius - edge, radius + edge));
        for (z64s i = 0; i < levels_.size(); ++i) {
            z64f pull = 0, count = 0;
            if (parts_[i] != besideChamber)
                forEachAround(i, [&](z64s other, const Place& place) {
                    const z64f right = z64f(place.right), down = z64f(place.down);
                    pull += (right * slopes_[other].x + down * slopes_[other].y) / std::hypot(right, down);
                    count += 1;
                });
            levels_[i] = -2 * liquid.length * liquid.length / radius * pull / std::max(count, 1.0);
        }
        TRY(lookAround(0, radius));
        for (z64s i = 0; i < levels_.size(); ++i)
            levels_[i] += parts_[i] == besideChamber ? heights_[i] : meanAround(heights_, i);
        return 1;
    }
    zResult findSlopes() {
        TRY(slopes_.allocate(heights_.size()));
        std::fill(slopes_.begin(), slopes_.end(), zPoint64f());
        for (z64s y = 1; y + 1 < grid_.rows; ++y)
            for (z64s x = 1; x + 1 < grid_.columns; ++x) {
                const z64s i = y * grid_.columns + x;
                const z64f right = (heights_[i + 1] - heights_[i - 1]) / (2 * width_),
                           down = (heights_[i + grid_.columns] - heights_[i - grid_.columns]) / (2 * width_),
                           along = std::sqrt(1 + right * right + down * down);
                slopes_[i] = {right / along, down / along};
            }
        return 1;
    }
    bool isLevel(z64s y, z64s x) const {
        constexpr z64f apart = 0.8, shallowest = 0.15; // mm
        constexpr z64f steepest = 0.035;               // slope that a head may stand at
        const z64s i = y * grid_.columns + x, step = std::max<z64s>(std::lround(apart / width_), 1);
        if (std::min(y, x) < step || y + step >= grid_.rows || x + step >= grid_.columns ||
            parts_[i] == besideChamber || heights_[i] > -shallowest)
            return false;
        for (const z64s next : {step, step * grid_.columns}) {
            const z64f before = levels_[i - next], behind = levels_[i + next];
            if (std::abs(behind - before) > 2 * z64f(step) * width_ * steepest + slack_ ||
                std::abs(behind + before - 2 * levels_[i]) > 4 * slack_)
                return false;
        }
        return true;
    }

    // All that lies on one plane with most of a core, and is connected with it.
    zResult findFace(const ConnectedAreas& cores, z64s core) {
        constexpr z32s rounds = 8, firstOwn = 2;
        constexpr z64f rough = 0.1; // mm
        z64s count = 0;
        Buffer<z64f> levels;
        TRY(core_.allocate(cores.size(core)));
        TRY(levels.allocate(cores.size(core)));
        cores.forEachStretch(0, grid_.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
            for (z64s x = begin; area == core && x < end; ++x) {
                const z64s i = y * grid_.columns + x;
                core_[count] = i, levels[count++] = levels_[i];
            }
        });
        plane_[0] = medianOf(levels), plane_[1] = plane_[2] = 0;
        TRY(face_.resize(0));
        for (z32s round = 0; round < rounds; ++round) {
            fitPlane(round < firstOwn ? core_ : face_, round <= firstOwn ? rough : slack_);
            if (round + 1 >= firstOwn) TRY(spread());
        }
        return 1;
    }
    void fitPlane(const Buffer<z64s>& cells, z64f slack) {
        constexpr z64f usualLean = 0.007;
        LinearFit<3> fit;
        for (const z64s i : cells) {
            const z64f share = (levels_[i] - planeAt(i)) / slack, likeness = 1 / (1 + share * share);
            fit.add({1, right(i), down(i)}, levels_[i], likeness * likeness);
        }
        const z64f steep = slack / (usualLean * width_); // small faces don't tell how they lean
        fit.add({0, steep, 0}, 0, disk_);
        fit.add({0, 0, steep}, 0, disk_);
        fit.solve(plane_, 1e-9);
    }
    zResult spread() {
        std::fill(isOwn_.begin(), isOwn_.end(), z8u(0));
        face_.clear();
        const auto take = [&](z64s i) -> zResult {
            const bool isNew = i >= 0 && i < parts_.size() && parts_[i] != besideChamber && !isOwn_[i] &&
                               std::abs(levels_[i] - planeAt(i)) < 2 * slack_;
            if (!isNew) return 1;
            isOwn_[i] = 1;
            return face_.append(i);
        };
        for (const z64s i : core_) TRY(take(i));
        for (z64s next = 0; next < face_.size(); ++next)
            for (const z64s step : {z64s(-1), z64s(1), -grid_.columns, grid_.columns})
                TRY(take(face_[next] + step));
        return 1;
    }

    zResult judge(LiquidSigns& found) const {
        constexpr z64f onOneValve = 0.8, overValves = 0.1, largeOverValves = 0.1; // of a face; of the chamber
        constexpr z64f smallest = 0.005, smallestOnValve = 0.03, large = 0.04;    // of the chamber
        constexpr z64f flattest = 0.6;                                         // of what planes may bend by
        constexpr z64f mostSkin = 1.5, smoothest = 1.1;                        // times the deck's
        constexpr z64f lowestRise = 0.06, clearly = 7;                         // mm; times the unevenness
        constexpr z64f steepest = 0.03, leastLean = 0.0015, mostLean = 0.0175; // slopes
        z64f onValves = 0;
        Buffer<z64f> rises, skin;
        for (const z64s i : face_) {
            onValves += parts_[i] == onClosedValve;
            TRY(rises.append(heights_[i] - planeAt(i)));
            if (skin_[i] != unseen) TRY(skin.append(skin_[i]));
        }
        const z64f cells = z64f(face_.size()), size = cells / chamberSize(),
                   lean = std::hypot(plane_[1], plane_[2]) / width_;
        const bool isOnValve = onValves > onOneValve * cells; // small parts of hollow ones look like liquids
        if (size < (isOnValve ? smallestOnValve : smallest) || lean > steepest) return 1;
        const auto riseOf = [&](z64s twentieths) { // that so many of the cells don't reach
            z64f* const at = rises.begin() + rises.size() * twentieths / 20;
            std::nth_element(rises.begin(), at, rises.end());
            return *at;
        };
        const z64f usual = riseOf(5), rise = std::max(riseOf(19) - usual, usual - riseOf(1));
        // Floors lead over to fillets, which aren't level.
        const bool isBent = rise > std::max(lowestRise, clearly * unevennessWhere([&](z64f own) {
                                                            return std::abs(own - usual) > rise / 2;
                                                        }));
        const bool isFlat = !isOnValve && slack_ <= flattest * evenness_;
        const bool isAskew = lean > leastLean && lean < mostLean;
        const bool isLarge = size > large; // then nothing else bends so
        const z64f roughness = medianOf(skin) / deckSkin_;
        found.isThere = found.isThere || (isBent && (isLarge || roughness < mostSkin)) ||
                        (isFlat && isAskew && isLarge && roughness < smoothest);
        found.isOverValves =
            found.isOverValves || (isFlat && size > largeOverValves && onValves > overValves * cells &&
                                   unevennessWhere([](z64f) { return true; }) < slack_);
        return 1;
    }
    // Of the levels of cells that rise so.
    z64f unevennessWhere(auto&& isCounted) const {
        z64f squares = 0, count = 0;
        for (const z64s i : face_) {
            const z64f miss = levels_[i] - planeAt(i);
            if (isCounted(heights_[i] - planeAt(i))) squares += miss * miss, count += 1;
        }
        return std::sqrt(squares / std::max(count, 1.0));
    }

    z64f right(z64s i) const { return z64f(i % grid_.columns - grid_.columns / 2); }
    z64f down(z64s i) const { return z64f(i / grid_.columns - grid_.rows / 2); }
    z64f planeAt(z64s i) const { return plane_[0] + plane_[1] * right(i) + plane_[2] * down(i); }

    CoarseGrid grid_;
    z64f width_ = 0, evenness_ = 0; // mm: of a cell; what planes may bend by
    z64f slack_ = 0;                // mm: the same of the levels
    z64f disk_ = 0;                 // cells that tell a level together
    Buffer<z64f> heights_, levels_; // mm, by cell
    Buffer<zPoint64f> slopes_;      // their sines
    Buffer<z64f> skin_;             // by cell: how much it bends there, from noise and a casting's grain
    z64f deckSkin_ = 0;
    Buffer<z8u> parts_, isOwn_;
    Buffer<Place> around_;
    Buffer<z64s> core_, face_; // cells
    z64f plane_[3] = {};       // of the face
};

}

zResult findStandingLiquid(const RvoVolumeCheckAlign& align, Map<z32s> heights, Map<z8u> parts, z64f width,
                           z64f evenness, z64f millimetre, LiquidSigns& found) {
    found = {};
    LiquidSearch search;
    TRY(search.read(align, heights, parts, width, evenness, millimetre));
    return search.run(found);
}
