// A thing rises above all that surrounds it and is narrower than the shapes of a chamber. Those of a
// chamber's own shapes that are as narrow can be told: valves are round, bridges between valves run from wall
// to wall, tongues of the deck lie as high as the deck, bosses hold a plug, and what recesses round the
// valves leave of the roof ends at circles. A thing that looks like one of these, or like a bulge of the
// wall, goes unnoticed.
#include "VolumeGeometry/Chamber/ForeignThings.x.h"

#include "Utilities/ConnectedAreas.h"
#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"
#include "Utilities/RoundFit.h"
#include "VolumeGeometry/Chamber/ClosedValves.x.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

#include <cmath>
#include <numbers>

namespace {

// Lengths as shares of the chamber's radius, and that in coarse cells.
constexpr z64f widest = 0.4;     // half of a thing's width
constexpr z64f thinnest = 0.045; // half of a bridge's width. Thinner ones would glow.
constexpr z64f lowest = 0.006;   // height of a thing
constexpr z64f flattest = 0.25;  // of a thing's height: how far the deck may bow
constexpr z64f uneven = 0.03;    // by which one valve may stand higher out of the roof than another
constexpr z64f hollow = 0.6;     // of a valve's radius, within which its face may lie lower

constexpr z32s notThere = std::numeric_limits<z32s>::max();

// The heights without what is narrower than a disk.
zResult dropNarrow(Map<z32s> heights, z64f radius, z64f slack, Buffer<z32s>& result) {
    Buffer<z32s> least;
    TRY(least.allocate(heights.count()));
    TRY(result.allocate(heights.count()));
    const Map<z32s> low = {least.data(), heights.rows, heights.columns};
    gather(heights, low, radius, [](z32s a, z32s b) { return std::min(a, b); });
    std::replace(least.begin(), least.end(), notThere, std::numeric_limits<z32s>::min());
    gather(low, {result.data(), heights.rows, heights.columns}, radius + slack,
           [](z32s a, z32s b) { return std::max(a, b); });
    return 1;
}

// Those around valves in their seats, which aren't the ground of what lies between them.
zResult fillGrooves(Map<z32s> heights) {
    constexpr z64f widest = 3; // half of one, in cells
    Buffer<z32s> highest;
    TRY(highest.allocate(heights.count()));
    const Map<z32s> high = {highest.data(), heights.rows, heights.columns};
    gather(heights, high, widest, [](z32s a, z32s b) { return std::max(a, b); });
    gather(high, heights, widest, [](z32s a, z32s b) { return std::min(a, b); });
    return 1;
}

// Where a thing ends, as seen from a valve: how far beyond its rim, in cells.
struct Brink {
    z64f count = 0, sum = 0, sumOfSquares = 0;

    void add(z64f far) { count += 1, sum += far, sumOfSquares += far * far; }
    z64f squares() const { return count > 0 ? sumOfSquares - sum * sum / count : 0; } // from the mean
};

// Which way an area is long, and how far it reaches to both sides of its axis.
class Spread {
public:
    void add(z64f x, z64f y) {
        count_ += 1, x_ += x, y_ += y;
        xx_ += x * x, xy_ += x * y, yy_ += y * y;
    }
    void settle() {
        x_ /= count_, y_ /= count_;
        const z64f xx = xx_ / count_ - x_ * x_, xy = xy_ / count_ - x_ * y_, yy = yy_ / count_ - y_ * y_;
        const z64f angle = std::atan2(2 * xy, xx - yy) / 2;
        s_ = std::sin(angle), c_ = std::cos(angle);
        half = std::sqrt(3 * std::max(s_ * s_ * xx - 2 * s_ * c_ * xy + c_ * c_ * yy, 0.0)); // of a strip
    }
    zPoint64f middle() const { return {x_, y_}; }
    z64f fromAxis(z64f x, z64f y) const { return std::abs(c_ * (y - y_) - s_ * (x - x_)); }

    z64f half = 0;

private:
    z64f count_ = 0, x_ = 0, y_ = 0, xx_ = 0, xy_ = 0, yy_ = 0, c_ = 1, s_ = 0;
};

struct Thing {
    z64f volume = 0; // but for plugs
    z64f cells = 0;
    z64f onDeck = 0, fromDeck = 0; // cells, sum of distances
    z64f squares = 0;              // of the edge's distances from the circle
    z64f bridging = 0;             // volume of what leads from wall to wall
    z64f straight = 0;             // edge that lies along two parallel lines
    z64f border = 0, below = 0;    // sides of cells; those where something higher follows
    z64f smooth = 0;               // those where the surface goes on as it is
    z64f rises = 0, falls = 0;     // along the border: over the ground, to what follows
    Spread spread;
    RoundSums<2> edge;
    FittedRound<2> circle;
};

struct Plane {
    z64f height, slopeX, slopeY;

    z64f at(z64f x, z64f y) const { return height + slopeX * x + slopeY * y; }
};

struct Stand { // of a closed valve
    z64f height, cells;
};

class CoarseChamber {
public:
    explicit CoarseChamber(bool isPiston) : isPiston_(isPiston) {}

    zResult read(Map<z32s> heights, Map<z8u> parts, z64f width) {
        if (!grid_.surround(parts)) return 1;
        rows_ = grid_.rows, columns_ = grid_.columns, block_ = grid_.block, radius_ = grid_.radius;
        least_ = lowest * radius_ * z64f(block_) * width;
        TRY(grid_.meansOf(heights, {}, heights_));
        TRY(grid_.middlesOf(parts, parts_));
        z64f size = 0;
        for (z64s i = 0; i < parts_.size(); ++i) {
            if (parts_[i] == besideChamber) continue;
            size += 1;
            middle_.x += fromMiddle(i % columns_, columns_), middle_.y += fromMiddle(i / columns_, rows_);
        }
        middle_ = {middle_.x / std::max(size, 1.0), middle_.y / std::max(size, 1.0)};
        areValvesKnown_ = std::any_of(parts_.begin(), parts_.end(),
                                      [](z8u part) { return part == onOpenValve || part == onClosedValve; });
        return areValvesKnown_ || isPiston_ ? 1 : findValves(parts);
    }

    zResult measure(ThingVolumes& volumes) {
        TRY(dropNarrow(map(heights_), thinnest * radius_, 0, sturdy_));
        Buffer<z32s> around; // without valves, whose seats lie lower than the roof between them
        TRY(around.allocate(heights_.size()));
        for (z64s i = 0; i < around.size(); ++i)
            around[i] = parts_[i] == onOpenValve || parts_[i] == onSeat ? notThere : heights_[i];
        TRY(fillGrooves(map(around)));
        TRY(dropNarrow(map(around), widest * radius_, 1, ground_));
        TRY(liftToRoof(around));
        TRY(liftToValves());
        TRY(areas_.find(rows_, columns_, [&](z64s y, z64s x) { return rise(y * columns_ + x) > least_; }));
        TRY(owners_.allocate(heights_.size()));
        TRY(things_.allocate(areas_.count()));
        forEachCell([&](z64s y, z64s x, z64s area) { owners_[y * columns_ + x] = z32s(area + 1); });
        forEachCell([&](z64s y, z64s x, z64s area) { add(things_[area], y, x); });
        for (Thing& thing : things_) {
            if (!thing.edge.solve(&thing.circle)) thing.circle.radius = 0;
            thing.spread.settle();
        }
        forEachCell([&](z64s y, z64s x, z64s area) {
            Thing& thing = things_[area];
            const z64f miss = fromEdge(thing.circle, y, x);
            if (!isEdge(y, x)) return;
            thing.squares += miss * miss;
            const z64f far = thing.spread.fromAxis(fromMiddle(x, columns_), fromMiddle(y, rows_));
            thing.straight += std::abs(far - thing.spread.half) < 1.2;
        });
        TRY(levelRidges());
        for (Thing& thing : things_)
            if (isTape(thing)) thing.volume += thing.bridging;
        volumes.all = volumes.largest = coveredVolume();
        forEachCell([&](z64s y, z64s x, z64s area) { addBorder(things_[area], y, x); });
        for (const Thing& thing : things_) {
            if (!hasSteps(thing) || isTongue(thing) || isHub(thing) || isIsland(thing) || isLedge(thing) ||
                hasTwin(thing) || (isPiston_ && isCut(thing)))
                continue;
            volumes.all += thing.volume;
            volumes.largest = std::max(volumes.largest, thing.volume);
        }
        volumes.all *= z64f(block_ * block_);
        volumes.largest *= z64f(block_ * block_);
        return 1;
    }

private:
    Map<z32s> map(Buffer<z32s>& cells) const { return {cells.data(), rows_, columns_}; }
    static z64f fromMiddle(z64s i, z64s count) { return z64f(i - count / 2); }
    z64f fromEdge(const FittedRound<2>& circle, z64s y, z64s x) const {
        const z64f* const centre = circle.centre;
        return std::hypot(fromMiddle(x, columns_) - centre[0], fromMiddle(y, rows_) - centre[1]) -
               circle.radius;
    }
    z64f rise(z64s i) const { return z64f(heights_[i]) - ground_[i]; }
    // Those of which nobody told.
    zResult findValves(Map<z8u> parts) {
        Buffer<FittedRound<2>> valves;
        TRY(findClosedValves(map(heights_), {parts_.data(), rows_, columns_}, radius_, least_ / 2, valves));
        for (const FittedRound<2>& valve : valves) {
            if (!isFlat(valve)) continue;
            for (z64s i = 0; i < parts_.size(); ++i) {
                const z64f far = fromEdge(valve, i / columns_, i % columns_) / valve.radius + 1;
                if (far > valveEdge) continue;
                parts_[i] = far < valveFace ? onClosedValve : onValveEdge;
                grid_.mark(i, ChamberPart(parts_[i]), parts);
            }
        }
        return 1;
    }
    // Pockets for valves in pistons are as round, but cut by the bowl. Valves may be hollow. Nuts are about
    // as high as half of their width.
    bool isFlat(const FittedRound<2>& valve) const {
        constexpr z64f leastLevel = 0.7, beside = 1.4, highest = 0.35; // the last two in the valve's radii
        const auto forEachWithin = [&](z64f nearest, z64f farthest, auto&& visit) {
            for (z64s i = 0; i < parts_.size(); ++i) {
                const z64f far = fromEdge(valve, i / columns_, i % columns_) / valve.radius + 1;
                if (far > nearest && far < farthest) visit(i);
            }
        };
        const Plane face = planeOf([&](auto&& visit) { forEachWithin(hollow, valveFace, visit); });
        const auto depthOf = [&](z64s i) {
            return face.at(fromMiddle(i % columns_, columns_), fromMiddle(i / columns_, rows_)) - heights_[i];
        };
        z64f count = 0, level = 0, around = 0, deep = 0;
        forEachWithin(hollow, valveFace,
                      [&](z64s i) { count += 1, level += std::abs(depthOf(i)) < 2 * least_; });
        const z64f deepest = highest * valve.radius * least_ / (::lowest * radius_);
        forEachWithin(valveEdge, beside, [&](z64s i) { around += 1, deep += depthOf(i) > deepest; });
        return level > leastLevel * count && 2 * deep < around;
    }
    // Closed valves whose places are known stand above the roof, each with a face that is about flat and may
    // lean. Their edges may lie beside their places, as the chamber does. The lids of open ones lie below the
    // roof.
    zResult liftToValves() {
        constexpr z64f bare = 0.5; // of a lid. The rest may be a thing.
        ConnectedAreas faces;
        TRY(faces.find(rows_, columns_, [&](z64s y, z64s x) {
            const z8u part = parts_[y * columns_ + x];
            return part == onClosedValve || part == onOpenValve ? part : 0;
        }));
        Buffer<z32s> rises;
        for (z64s face = 0; face < faces.count(); ++face) {
            const auto forEachOwn = [&](auto&& visit) {
                faces.forEachStretch(0, rows_, [&](z64s y, z64s begin, z64s end, z64s area) {
                    for (z64s i = y * columns_ + begin; area == face && i < y * columns_ + end; ++i) visit(i);
                });
            };
            z64s count = 0;
            bool isOpen = false;
            FittedRound<2> valve;
            const z64f size = z64f(faces.size(face));
            TRY(rises.allocate(faces.size(face)));
            forEachOwn([&](z64s i) {
                isOpen = parts_[i] == onOpenValve;
                valve.centre[0] += fromMiddle(i % columns_, columns_) / size;
                valve.centre[1] += fromMiddle(i / columns_, rows_) / size;
            });
            valve.radius = std::sqrt(size / std::numbers::pi) / valveFace;
            if (!isOpen) {
                const Plane face = levelTo(forEachOwn);
                TRY(closedValves_.append(valve));
                TRY(addStand(valve, face));
            }
            // Of closed valves only the rim, as some are hollow.
            forEachOwn([&](z64s i) {
                const z64f far = fromEdge(valve, i / columns_, i % columns_) / valve.radius + 1;
                if (isOpen || far > hollow) rises[count++] = heights_[i] - ground_[i];
            });
            if (count == 0) continue;
            z32s* const proud = rises.data() + toInt64(bare * z64f(count - 1));
            std::nth_element(rises.data(), proud, rises.data() + count);
            forEachOwn([&](z64s i) { ground_[i] += *proud; });
        }
        for (z64s i = 0; i < ground_.size(); ++i)
            if (parts_[i] == onValveEdge) ground_[i] = heights_[i];
        return 1;
    }
    // How high a closed valve stands out of the roof around it, when that is about plane.
    zResult addStand(const FittedRound<2>& valve, const Plane& face) {
        constexpr z64f farthest = 1.45, leastLevel = 0.7; // the valve's radii; of the roof around it
        constexpr z64f steepest = 0.06;                   // slope from the roof, along which valves lie
        const auto forEachAround = [&](auto&& visit) {
            for (z64s i = 0; i < parts_.size(); ++i)
                if (parts_[i] == inChamber && !isWall(i) &&
                    fromEdge(valve, i / columns_, i % columns_) < (farthest - 1) * valve.radius)
                    visit(i);
        };
        if (!areValvesKnown_ && cutsDeck(valve)) return 1;
        const Plane roof = planeOf(forEachAround);
        z64f count = 0, level = 0;
        forEachAround([&](z64s i) {
            const z64f height = roof.at(fromMiddle(i % columns_, columns_), fromMiddle(i / columns_, rows_));
            count += 1, level += std::abs(heights_[i] - height) < 2 * least_;
        });
        const z64f lean = std::hypot(roof.slopeX - face.slopeX, roof.slopeY - face.slopeY);
        if (level <= leastLevel * count || lean > steepest * least_ / (::lowest * radius_)) return 1;
        const auto [x, y] = valve.centre;
        return stands_.append(
            {face.at(x, y) - roof.at(x, y), std::numbers::pi * valve.radius * valve.radius});
    }
    // As pockets in pistons do.
    bool cutsDeck(const FittedRound<2>& valve) const {
        constexpr z64f farthest = 1.3, mostBeside = 0.35; // the valve's radii; of what lies around it
        z64f around = 0, beside = 0;
        for (z64s i = 0; i < parts_.size(); ++i) {
            const z64f far = fromEdge(valve, i / columns_, i % columns_);
            if (far > (valveEdge - 1) * valve.radius && far < (farthest - 1) * valve.radius)
                around += 1, beside += parts_[i] == besideChamber;
        }
        return beside > mostBeside * around;
    }
    bool isWall(z64s i) const {
        constexpr z64f steepest = 0.6;
        const z64f highest = steepest * least_ / (::lowest * radius_); // of a step from cell to cell
        for (const z64s step : {z64s(1), columns_})
            if (i < step || i + step >= heights_.size() ||
                std::abs(z64f(heights_[i + step]) - heights_[i - step]) > 2 * highest)
                return true;
        return false;
    }
    // Of flat things that hide whole valves: these stand higher than the others. Deep ones tell nothing.
    z64f coveredVolume() const {
        const z64f highest = (areValvesKnown_ ? 1 : 2) * uneven / ::lowest * least_;
        z64f lowest = HUGE_VAL, volume = 0;
        for (const Stand& stand : stands_) lowest = std::min(lowest, stand.height);
        lowest = std::max(lowest, -highest / 2);
        for (const Stand& stand : stands_)
            if (stand.height - lowest > highest) volume += (stand.height - lowest) * stand.cells;
        return volume;
    }
    // What recesses round the valves leave of the roof is ground, but not what lies on it.
    zResult levelRidges() {
        constexpr z64f roundest = 0.8, longest = 0.8; // cells; times the root of the cells
        constexpr z64f nearlyRound = 0.13;            // times that root; 0.4 for a disk beside a valve
        const z64s valves = closedValves_.size();
        if (valves == 0) return 1;
        Buffer<Brink> brinks; // by thing and valve
        TRY(brinks.allocate(things_.size() * valves));
        forEachCell([&](z64s y, z64s x, z64s area) {
            if (!isBrink(y, x)) return;
            z64f least = HUGE_VAL;
            z64s nearest = 0;
            for (z64s i = 0; i < valves; ++i) {
                const z64f far = fromEdge(closedValves_[i], y, x);
                if (far < least) least = far, nearest = i;
            }
            brinks[area * valves + nearest].add(least);
        });
        for (z64s area = 0; area < things_.size(); ++area) {
            z64f count = 0, squares = 0;
            for (z64s i = area * valves; i < (area + 1) * valves; ++i)
                count += brinks[i].count, squares += brinks[i].squares();
            const z64f size = std::sqrt(z64f(areas_.size(area))),
                       slack = std::max(roundest, nearlyRound * size);
            if (count < longest * size || squares > slack * slack * count) continue;
            levelThing(area);
        }
        return 1;
    }
    // Leaves of a flat one what lies on it, but for a plug.
    void levelThing(z64s area) {
        const auto forEachOwn = [&](auto&& visit) {
            for (z64s i = 0; i < owners_.size(); ++i)
                if (owners_[i] == area + 1) visit(i);
        };
        levelTo(forEachOwn);
        things_[area].volume = 0;
        forEachOwn(
            [&](z64s i) { things_[area].volume += parts_[i] != onPlug && rise(i) > least_ ? rise(i) : 0; });
    }
    // Where it ends and what follows lies lower, but for plugs.
    bool isBrink(z64s y, z64s x) const {
        if (y < 2 || y >= rows_ - 2 || x < 2 || x >= columns_ - 2) return false;
        const z64s i = y * columns_ + x;
        for (const z64s step : {z64s(-1), z64s(1), -columns_, columns_})
            if (owners_[i + step] != owners_[i] && parts_[i] != onPlug && parts_[i + 2 * step] != onPlug &&
                heights_[i] - heights_[i + 2 * step] > least_ / 2)
                return true;
        return false;
    }
    // The higher side of a roof that leans doesn't rise above the lower one.
    zResult liftToRoof(Buffer<z32s>& around) {
        LinearFit<3> fit;
        z64f found[3] = {};
        Buffer<z32s> leaning;
        for (z64s i = 0; i < parts_.size(); ++i)
            if (parts_[i] == inChamber || parts_[i] == onClosedValve)
                fit.add({1, fromMiddle(i % columns_, columns_), fromMiddle(i / columns_, rows_)},
                        heights_[i]);
        fit.solve(found, 1e-9);
        const Plane roof = {0, found[1], found[2]};
        const auto roofAt = [&](z64s i) {
            return roundInt32(roof.at(fromMiddle(i % columns_, columns_), fromMiddle(i / columns_, rows_)));
        };
        for (z64s i = 0; i < around.size(); ++i)
            if (around[i] != notThere) around[i] -= roofAt(i);
        TRY(dropNarrow(map(around), widest * radius_, 1, leaning));
        for (z64s i = 0; i < ground_.size(); ++i)
            ground_[i] = roundInt32(std::max<z64f>(ground_[i], z64f(leaning[i]) + roofAt(i)));
        return 1;
    }
    // The plane that most of some cells lie on.
    Plane planeOf(auto&& forEachOwn) const {
        Plane plane = {};
        constexpr z64f widest = 64; // times the least height of a thing, from which on the plane is sought
        for (z64f slack = widest * least_; slack >= least_; slack /= 2) {
            LinearFit<3> fit;
            forEachOwn([&](z64s i) {
                const z64f x = fromMiddle(i % columns_, columns_), y = fromMiddle(i / columns_, rows_);
                const z64f share = (heights_[i] - plane.at(x, y)) / slack, likeness = 1 / (1 + share * share);
                fit.add({1, x, y}, heights_[i], slack == widest * least_ ? 1 : likeness * likeness);
            });
            z64f found[3];
            fit.solve(found, 1e-9);
            plane = {found[0], found[1], found[2]};
        }
        return plane;
    }
    // Makes it the ground of these cells.
    Plane levelTo(auto&& forEachOwn) {
        const Plane plane = planeOf(forEachOwn);
        forEachOwn([&](z64s i) {
            ground_[i] =
                roundInt32(plane.at(fromMiddle(i % columns_, columns_), fromMiddle(i / columns_, rows_)));
        });
        return plane;
    }
    template <class Visit> void forEachCell(Visit&& visit) const {
        areas_.forEachStretch(0, rows_, [&](z64s y, z64s begin, z64s end, z64s area) {
            for (z64s x = begin; x < end; ++x) visit(y, x, area);
        });
    }
    void add(Thing& thing, z64s y, z64s x) const {
        const z64s i = y * columns_ + x;
        thing.cells += parts_[i] != onClosedValve && parts_[i] != onValveEdge;
        if (parts_[i] == besideChamber && heights_[i] > -flattest * least_)
            thing.onDeck += 1, thing.fromDeck += std::abs(heights_[i]);
        if (parts_[i] != onPlug)
            (parts_[i] == besideChamber || !isBridge(y, x) ? thing.volume : thing.bridging) += rise(i);
        thing.spread.add(fromMiddle(x, columns_), fromMiddle(y, rows_));
        if (isEdge(y, x)) thing.edge.add({fromMiddle(x, columns_), fromMiddle(y, rows_)});
    }
    void addBorder(Thing& thing, z64s y, z64s x) const {
        if (y < 3 || y >= rows_ - 3 || x < 3 || x >= columns_ - 3) return;
        const z64s i = y * columns_ + x;
        for (const z64s step : {z64s(-1), z64s(1), -columns_, columns_}) {
            if (owners_[i + step] == owners_[i]) continue;
            thing.border += 1;
            thing.smooth += goesOn(i, step);
            thing.rises += rise(i - step);
            const z8u next = parts_[i + 2 * step];
            if (next != onValveEdge && next != onPlug) // which leave steps in the roof
                thing.falls += std::clamp(z64f(heights_[i - step]) - heights_[i + 2 * step], 0.,
                                          std::max(rise(i - step), 0.));
            thing.below += z64f(heights_[i + 2 * step]) - heights_[i - step] > least_;
        }
    }
    // Where it ends with a step, and doesn't run out into a slope.
    bool isEdge(z64s y, z64s x) const {
        const z64s i = y * columns_ + x;
        if (y < 1 || y >= rows_ - 1 || x < 1 || x >= columns_ - 1 || rise(i) < 1.5 * least_) return false;
        const z32s own = owners_[i];
        return owners_[i - 1] != own || owners_[i + 1] != own || owners_[i - columns_] != own ||
               owners_[i + columns_] != own;
    }
    // Whether a straight line leads from wall to wall without going down.
    bool isBridge(z64s y, z64s x) const {
        constexpr z32s directions = 60;
        const z64f floor = heights_[y * columns_ + x] - least_;
        if (sturdy_[y * columns_ + x] < floor) return false;
        const auto reachesWall = [&](z64f right, z64f down) {
            for (z64s step = 1;; ++step) {
                const z64s row = y + std::lround(z64f(step) * down),
                           column = x + std::lround(z64f(step) * right);
                if (row < 0 || row >= rows_ || column < 0 || column >= columns_) return true;
                const z64s i = row * columns_ + column;
                if (parts_[i] == besideChamber) return true;
                if (sturdy_[i] < floor) return false;
            }
        };
        for (z32s i = 0; i < directions; ++i) {
            const z64f angle = i * std::numbers::pi / directions, c = std::cos(angle), s = std::sin(angle);
            if (reachesWall(c, s) && reachesWall(-c, -s)) return true;
        }
        return false;
    }
    // Where the roof and valves lean or bend, parts of them rise above all around, too.
    static bool hasSteps(const Thing& thing) {
        constexpr z64f fewest = 5, leastFall = 0.1; // cells at its edge; of its height there
        return thing.edge.weight() >= fewest && thing.falls > leastFall * thing.rises;
    }
    // Bridges between valves stand high, or the valves' recesses make them narrow in the middle. Tape and
    // rulers that lead from wall to wall are flat and have straight edges.
    bool isTape(const Thing& thing) const {
        constexpr z64f highest = 8, leastStraight = 0.7; // times the least height of a thing; of its edge
        return thing.bridging < highest * least_ * thing.cells &&
               thing.straight > leastStraight * thing.edge.weight();
    }
    z64f fromCentre(const Thing& thing) const {
        const zPoint64f at = thing.spread.middle();
        return std::hypot(at.x - middle_.x, at.y - middle_.y) / radius_;
    }
    // What pockets and valves leave of the roof in the middle.
    bool isIsland(const Thing& thing) const {
        constexpr z64f farthest = 0.1, highest = 6, longest = 4; // from the middle; times the least height of
                                                                 // a thing; times its width
        const z64f width = 2 * thing.spread.half;
        return fromCentre(thing) < farthest && thing.volume < highest * least_ * thing.cells &&
               thing.cells < longest * width * width;
    }
    // The cone in a piston's bowl: the chamber or the wall around has the same middle.
    bool isHub(const Thing& thing) const {
        constexpr z32s directions = 72;
        constexpr z64f farthest = 0.15;                             // from the chamber's middle, in its radii
        constexpr z64f roundest = 1, slack = 0.08, leastWall = 0.6; // cells; of the radius; of all directions
        const z64f* const centre = thing.circle.centre;
        if (thing.squares > roundest * roundest * thing.edge.weight()) return false;
        if (std::hypot(centre[0] - middle_.x, centre[1] - middle_.y) < farthest * radius_) return true;
        const z32s own = z32s(&thing - things_.begin()) + 1;
        z64f level = 0, count = 0, distances[directions];
        for (z64s i = 0; i < owners_.size(); ++i)
            if (owners_[i] == own) level += heights_[i], count += 1;
        level /= count;
        for (z32s i = 0; i < directions; ++i) {
            const z64f angle = 2 * i * std::numbers::pi / directions;
            for (z64f& far = distances[i] = thing.circle.radius;; far += 1) {
                const z64s x = std::lround(centre[0] + far * std::cos(angle)) + columns_ / 2,
                           y = std::lround(centre[1] + far * std::sin(angle)) + rows_ / 2;
                if (x < 0 || y < 0 || x >= columns_ || y >= rows_) break;
                const z64s at = y * columns_ + x;
                if (owners_[at] != own && heights_[at] > level) break;
            }
        }
        const z64f radius = medianOf(std::begin(distances), std::end(distances));
        return std::count_if(std::begin(distances), std::end(distances), [&](z64f far) {
                   return std::abs(far - radius) < slack * radius;
               }) > leastWall * directions;
    }
    // Shapes of a chamber come in pairs, on both sides of its middle. Two things that are small, or as high
    // as they are wide, may be nuts.
    bool hasTwin(const Thing& thing) const {
        constexpr z64f alike = 0.8, nearest = 0.1; // the smaller one's share; to the same distance
        constexpr z64f smallest = 0.035;           // of the chamber
        constexpr z64f highest = 0.5;              // times half of its width
        const z64f perCell = least_ / (::lowest * radius_);
        if (thing.cells < smallest * std::numbers::pi * radius_ * radius_ ||
            thing.volume > highest * thing.spread.half * perCell * thing.cells)
            return false;
        return std::any_of(things_.begin(), things_.end(), [&](const Thing& other) {
            return &other != &thing && areAlike(thing.volume, other.volume, alike) &&
                   areAlike(thing.cells, other.cells, alike) &&
                   std::abs(fromCentre(thing) - fromCentre(other)) < nearest;
        });
    }
    // Between valves and squish areas the roof's own shapes lead up to others. What lies loose ends all
    // round.
    static bool isLedge(const Thing& thing) {
        constexpr z64f leastBelow = 0.25;
        return thing.below > leastBelow * thing.border;
    }
    // All of a piston's shapes are cut into its crown. What cuts leave between them is a part of a larger
    // surface, which goes on smoothly beyond the highest part of it. What lies on a surface ends with steps.
    static bool isCut(const Thing& thing) {
        constexpr z64f leastSmooth = 0.25;
        return thing.smooth > leastSmooth * thing.border;
    }
    bool goesOn(z64s i, z64s step) const {
        constexpr z64f mostBent = 0.2; // of the least height of a thing
        for (z64s at = i - step; at != i + 3 * step; at += step)
            if (std::abs(z64f(heights_[at + step]) - 2. * heights_[at] + heights_[at - step]) >
                mostBent * least_)
                return false;
        return true;
    }
    // Tape and remains of a gasket lie higher, or bend down.
    bool isTongue(const Thing& thing) const {
        constexpr z64f furthest = 0.1; // of a thing's height: from the deck's plane
        const bool isWide = thing.onDeck > thing.edge.weight() / 3; // not just a thing that touches the rim
        return isWide && thing.fromDeck < furthest * least_ * thing.onDeck;
    }

    CoarseGrid grid_;
    z64s rows_ = 0, columns_ = 0, block_ = 1;
    z64f radius_ = 0, least_ = 0;
    zPoint64f middle_ = {};                           // of the chamber
    Buffer<z32s> heights_, ground_, sturdy_, owners_; // by cell; the last one from 1
    Buffer<z8u> parts_;
    ConnectedAreas areas_{Corners::Apart};
    Buffer<Thing> things_;
    Buffer<FittedRound<2>> closedValves_; // where they are said to be
    Buffer<Stand> stands_;                // of those whose surroundings are seen
    bool areValvesKnown_ = false;         // the host told
    bool isPiston_ = false;
};

}

zResult measureForeignThings(Map<z32s> heights, Map<z8u> parts, z64f width, bool isPiston,
                             ThingVolumes& volumes) {
    CoarseChamber chamber(isPiston);
    TRY(chamber.read(heights, parts, width));
    return chamber.measure(volumes);
}
