// Most chambers have a line that divides them into like halves, about: between intake and exhaust, or through
// both. What rises on one side only, while all the rest is alike, is a thing, however smooth it is and
// whatever it touches. Chambers without such a line tell nothing.
//
// Where the halves are quite alike, nothing lies in them, or it lies on the line itself. Then it may still be
// lonely by another line of a round chamber, but large shapes may, too, as squish pads.
#include "Utilities/ConnectedAreas.h"
#include "Utilities/NormalEquations.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

#include <algorithm>

namespace {

constexpr z32s lines = 180; // by degrees

struct Bump {
    bool isWide = false;
    z64f volume = 0, cells = 0;
    z64f twins = 0;          // cells that rise on the other side, too
    z64f edge = 0, wall = 0; // sides of cells; those where a wall follows

    // Castings that aren't quite like their own images differ in strips along walls.
    bool isLoose() const {
        constexpr z64f raggedest = 120, mostWall = 0.25; // 20 for a disk; of the edge
        const z64f ragged = edge * edge / cells;
        const bool isStrip = ragged > 1.6 * raggedest || (ragged > raggedest && wall > mostWall * edge);
        return isWide && 2 * twins < cells && !isStrip;
    }
    // A squish area on one side. Nobody overlooks a thing as large.
    bool isPad(z64f chamber) const {
        constexpr z64f smallest = 0.04, leastWall = 0.2; // of the chamber's volume; of the edge
        return volume > smallest * chamber && wall > leastWall * edge;
    }
};

// Chambers that are alike when turned half round have each of their shapes twice.
bool hasTwin(const Buffer<Bump>& bumps, const Bump& bump) {
    constexpr z64f alike = 0.9; // the smaller one's share
    return std::any_of(bumps.begin(), bumps.end(), [&](const Bump& other) {
        return &other != &bump && areAlike(bump.volume, other.volume, alike) &&
               areAlike(bump.cells, other.cells, alike);
    });
}

class Mirror {
public:
    Mirror() = default;
    Mirror(z32s line, zPoint64f centre, z64f shift)
        : turn_(2 * line * std::numbers::pi / lines), centre_(centre) {
        image_ = {centre.x - std::sin(turn_ / 2) * shift, centre.y + std::cos(turn_ / 2) * shift};
        place();
    }
    zPoint64f imageOf(z64f x, z64f y, z64f height) const {
        return {c_ * x + s_ * y + x_ + lean_.x * height, s_ * x - c_ * y + y_ + lean_.y * height};
    }
    // How a point's image moves with the turn.
    zPoint64f swingOf(z64f x, z64f y) const {
        x -= centre_.x, y -= centre_.y;
        return {c_ * y - s_ * x, c_ * x + s_ * y};
    }
    void adjust(const z64f* step) { // along x, y, the turn, and how far it leans to x and y
        image_.x += step[0], image_.y += step[1], turn_ += step[2];
        lean_.x += step[3], lean_.y += step[4];
        place();
    }

private:
    void place() {
        c_ = std::cos(turn_), s_ = std::sin(turn_);
        x_ = image_.x - c_ * centre_.x - s_ * centre_.y, y_ = image_.y - s_ * centre_.x + c_ * centre_.y;
    }

    z64f turn_ = 0; // twice the line's
    zPoint64f centre_ = {}, image_ = {};
    zPoint64f lean_ = {}; // of chambers that don't stand upright on the deck
    z64f c_ = 1, s_ = 0, x_ = 0, y_ = 0;
};

class MirrorImages {
public:
    zResult read(Map<z32s> heights, Map<z8u> known, Map<z8u> parts, z64f limit) {
        constexpr z64f reach = 1.5; // cells, for edges and steep walls
        if (!grid_.surround(parts)) return 1;
        limit_ = limit;
        Buffer<z8u> isKnown;
        TRY(grid_.meansOf(heights, {}, heights_));
        TRY(grid_.middlesOf(parts, parts_));
        TRY(grid_.middlesOf(known, isKnown));
        for (Buffer<z32s>* const cells : {&lowest_, &highest_, &rises_, &cores_, &owners_})
            TRY(cells->allocate(heights_.size()));
        gather(map(heights_), map(lowest_), reach, [](z32s a, z32s b) { return std::min(a, b); });
        gather(map(heights_), map(highest_), reach, [](z32s a, z32s b) { return std::max(a, b); });
        for (z64s i = 0; i < heights_.size(); ++i) {
            if (parts_[i] == besideChamber) continue;
            depth_ -= heights_[i];
            size_ += 1, centreX_ += z64f(i % grid_.columns), centreY_ += z64f(i / grid_.columns);
            if (!isKnown[i]) parts_[i] = onValveEdge; // not compared
        }
        centreX_ /= std::max(size_, 1.0), centreY_ /= std::max(size_, 1.0);
        return 1;
    }

    zResult measure(z64f& volume) {
        constexpr z32s around = 12; // degrees, within which only the best line counts
        // Of the chamber.
        constexpr z64f mostUnlike = 0.35, alike = 0.02, nearlyAlike = 0.06, largest = 0.15, slack = 0.005;
        volume = 0;
        if (size_ == 0 || std::min(grid_.rows, grid_.columns) < 2) return 1;
        Mirror mirrors[lines];
        z64f unlike[lines];
        for (z32s line = 0; line < lines; ++line) {
            unlike[line] = HUGE_VAL;
            for (const z64f shift : {0, -1, 1}) {
                const Mirror mirror(line, {centreX_, centreY_}, shift);
                const z64f share = unlikeShare(mirror);
                if (share < unlike[line]) unlike[line] = share, mirrors[line] = mirror;
            }
        }
        const auto whole = std::min_element(unlike, unlike + lines) - unlike;
        const bool isWhole = unlike[whole] < alike;
        const z64s across = (whole + lines / 2) % lines; // ovals have two
        halves_[0] = mirrors[whole], halves_[1] = mirrors[across];
        halfCount_ = !isWhole ? 0 : unlike[across] < alike ? 2 : 1;
        for (z32s line = 0, next = 0; line < lines; ++line) {
            bool isBest = line >= next && unlike[line] < (isWhole ? largest : mostUnlike);
            for (z32s other = line - around; other <= line + around; ++other)
                isBest = isBest && unlike[line] <= unlike[(other + lines) % lines] + slack;
            const bool isOfRound = isWhole && unlike[line] < nearlyAlike && line % around == whole % around;
            if (!isBest && !isOfRound) continue;
            z64f bump = 0;
            TRY(measureBump(refined(mirrors[line]), bump));
            volume = std::max(volume, bump);
            next = line + around / 2; // round chambers have lines everywhere
        }
        volume *= hasPad_ ? 0 : z64f(grid_.block * grid_.block);
        return 1;
    }
    // Whether two lines divide it into like halves. A round bowl with a thing in it has one, through both.
    bool hasTwoLines() const { return halfCount_ == 2; }

private:
    Map<z32s> map(Buffer<z32s>& cells) const { return {cells.data(), grid_.rows, grid_.columns}; }
    bool isCompared(z64s i) const {
        const z8u part = parts_[i];
        return part == inChamber || part == onOpenValve || part == onClosedValve;
    }
    // Calls visit(cell, image) for every few cells.
    template <class Visit> void forEachPair(const Mirror& mirror, z64s step, Visit&& visit) const {
        for (z64s y = 0; y < grid_.rows; y += step)
            for (z64s x = 0; x < grid_.columns; x += step) {
                const z64s i = y * grid_.columns + x;
                if (!isCompared(i)) continue;
                const zPoint64f at = mirror.imageOf(z64f(x), z64f(y), heights_[i]);
                const z64s column = std::lround(at.x), row = std::lround(at.y);
                if (column < 0 || row < 0 || column >= grid_.columns || row >= grid_.rows) continue;
                const z64s image = row * grid_.columns + column;
                if (isCompared(image) || parts_[image] == besideChamber) visit(i, image);
            }
    }
    z64f unlikeShare(const Mirror& mirror) const {
        constexpr z64s step = 3;
        z64f count = 0;
        forEachPair(mirror, step, [&](z64s i, z64s image) {
            count += heights_[i] > highest_[image] + limit_ || heights_[i] < lowest_[image] - limit_;
        });
        return count * z64f(step * step) / size_;
    }
    z64f heightAt(zPoint64f at) const { // between cells
        const z64f x = std::clamp(at.x, 0.0, z64f(grid_.columns - 1)),
                   y = std::clamp(at.y, 0.0, z64f(grid_.rows - 1));
        const z64s column = std::min(z64s(x), grid_.columns - 2), row = std::min(z64s(y), grid_.rows - 2);
        const z64f right = x - z64f(column), down = y - z64f(row);
        const z32s* const upper = heights_.data() + row * grid_.columns + column;
        const z32s* const lower = upper + grid_.columns;
        return (1 - down) * ((1 - right) * upper[0] + right * upper[1]) +
               down * ((1 - right) * lower[0] + right * lower[1]);
    }
    // Lays the image on the chamber as far as they are alike.
    Mirror refined(Mirror mirror) const {
        constexpr z32s rounds = 5;
        constexpr z64f firmness = 1e-4; // round chambers may lie turned by any angle
        for (z32s round = 0; round < rounds; ++round) {
            LinearFit<5> fit;
            forEachPair(mirror, 2, [&](z64s i, z64s image) {
                const z64f x = z64f(i % grid_.columns), y = z64f(i / grid_.columns);
                const zPoint64f at = mirror.imageOf(x, y, heights_[i]), swing = mirror.swingOf(x, y);
                const z64f alongX = (heightAt({at.x + 1, at.y}) - heightAt({at.x - 1, at.y})) / 2,
                           alongY = (heightAt({at.x, at.y + 1}) - heightAt({at.x, at.y - 1})) / 2;
                const z64f slack = z64f(highest_[image]) - lowest_[image] + limit_,
                           miss = heights_[i] - heightAt(at);
                const z64f share = 2 * miss / slack, likeness = 1 / (1 + share * share);
                const z64f terms[] = {alongX, alongY, alongX * swing.x + alongY * swing.y,
                                      alongX * heights_[i], alongY * heights_[i]};
                fit.add(&terms[0], miss, likeness * likeness / (slack * slack));
            });
            z64f step[5];
            fit.solve(step, firmness);
            mirror.adjust(&step[0]);
        }
        return mirror;
    }
    // What of the roof rises over its image, and how much isn't alike: valves for intake and exhaust aren't.
    // False where too much lies beyond the chamber.
    bool findRises(const Mirror& mirror, z64f& unlike) {
        constexpr z64f mostBeyond = 0.02; // of the chamber
        constexpr z64f misplaced = 0.5;   // of what surrounds a cell, at steps and walls
        const auto isRoof = [&](z64s i) { return parts_[i] == inChamber || parts_[i] == besideChamber; };
        z64f beyond = 0;
        unlike = 0;
        std::fill(rises_.begin(), rises_.end(), 0);
        forEachPair(mirror, 1, [&](z64s i, z64s image) {
            if (!isRoof(i) || !isRoof(image)) return;
            const z64f height = heightAt(
                           mirror.imageOf(z64f(i % grid_.columns), z64f(i / grid_.columns), heights_[i])),
                       rise = heights_[i] - height;
            const bool isBump = rise > limit_ + misplaced * std::max(highest_[image] - height, 0.0),
                       isDent = -rise > limit_ + misplaced * std::max(height - lowest_[image], 0.0);
            if (isBump) rises_[i] = roundInt32(rise);
            unlike += isBump || isDent;
            beyond += parts_[image] == besideChamber;
        });
        return beyond <= mostBeyond * size_;
    }
    // The largest one. Edges of valves and walls that aren't quite alike are narrow. By a line that divides
    // the chamber into like halves, shapes have a twin on the other side or lie on the line.
    zResult measureBump(const Mirror& mirror, z64f& volume) {
        constexpr z64f narrowest = 2.3; // cells, half of a bump's width
        constexpr z64f mostOther = 0.2; // of the bump's cells. Heads often differ here and there.
        constexpr z64f wall = 8;        // limits
        constexpr z64s beyond = 4;      // cells
        z64f unlike = 0;
        volume = 0;
        if (!findRises(mirror, unlike)) return 1;
        std::fill(owners_.begin(), owners_.end(), 0);
        gather(map(rises_), map(cores_), narrowest, [](z32s a, z32s b) { return std::min(a, b); });
        ConnectedAreas areas;
        Buffer<Bump> bumps;
        TRY(areas.find(grid_.rows, grid_.columns,
                       [&](z64s y, z64s x) { return rises_[y * grid_.columns + x] > 0; }));
        TRY(bumps.allocate(areas.count()));
        const auto forEachCell = [&](auto&& visit) {
            areas.forEachStretch(0, grid_.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
                for (z64s x = begin; x < end; ++x) visit(y * grid_.columns + x, area);
            });
        };
        forEachCell([&](z64s i, z64s area) {
            owners_[i] = z32s(area + 1);
            bumps[area].isWide = bumps[area].isWide || cores_[i] > 0;
        });
        for (z32s half = 0; half < halfCount_; ++half)
            forEachPair(halves_[half], 1, [&](z64s i, z64s image) {
                if (owners_[i] && owners_[image] && owners_[i] != owners_[image])
                    bumps[owners_[i] - 1].twins += 1;
            });
        forEachCell([&](z64s i, z64s area) {
            Bump& bump = bumps[area];
            bump.volume += rises_[i], bump.cells += 1;
            if (i < beyond * grid_.columns || i + beyond * grid_.columns >= owners_.size()) return;
            for (const z64s step : {z64s(-1), z64s(1), -grid_.columns, grid_.columns}) {
                if (owners_[i + step] == owners_[i]) continue;
                const z64s next = i + beyond * step;
                bump.edge += 1;
                bump.wall += parts_[next] == besideChamber || heights_[next] - heights_[i] > wall * limit_;
            }
        });
        for (const Bump& bump : bumps) {
            const z64f others = unlike - 2 * bump.cells; // with its image
            if (!bump.isLoose() || others > mostOther * bump.cells || hasTwin(bumps, bump)) continue;
            volume = std::max(volume, bump.volume);
            hasPad_ = hasPad_ || bump.isPad(depth_);
        }
        return 1;
    }

    CoarseGrid grid_;
    Mirror halves_[2]; // by which the chamber is its own image
    z32s halfCount_ = 0;
    bool hasPad_ = false; // on one side, which tells that the halves aren't alike
    z64f depth_ = 0;      // of all cells together
    z64f limit_ = 0, size_ = 0, centreX_ = 0, centreY_ = 0; // of the chamber, in cells
    Buffer<z32s> heights_, lowest_, highest_;               // by cell; the last two around it
    Buffer<z32s> rises_, cores_, owners_;                   // over the image; their insides
    Buffer<z8u> parts_;
};

// Whether the chamber is a bowl with shallow pockets around it, which have another middle. `bowl` and
// `around` then have the parts of each.
zResult findBowl(Map<z32s> heights, Map<z8u> parts, Buffer<z8u>& bowl, Buffer<z8u>& around, bool& isFound) {
    constexpr z64f wallTop = 0.35, wallFoot = 0.65, mostWall = 0.2; // of the depth; of the chamber
    Buffer<z32s> depths;
    for (z64s i = 0; i < parts.count(); ++i)
        if (parts.data[i] != besideChamber) TRY(depths.append(-heights.data[i]));
    isFound = false;
    if (depths.empty()) return 1;
    constexpr z64s smallest = 33; // part of a chamber; the pit of a plug is smaller
    z32s* const deep = depths.begin() + (depths.size() - 1) * (smallest - 1) / smallest;
    std::nth_element(depths.begin(), deep, depths.end());
    const z64f depth = *deep;
    const auto deeper = [&](z64f share) {
        return z64f(
            std::count_if(depths.begin(), depths.end(), [&](z32s own) { return own > share * depth; }));
    };
    const z64f all = z64f(depths.size()), within = deeper(wallFoot), wall = deeper(wallTop) - within;
    isFound = wall < mostWall * all && all - within - wall > mostWall * all;
    if (!isFound) return 1;
    TRY(bowl.allocate(parts.count()));
    TRY(around.allocate(parts.count()));
    for (z64s i = 0; i < parts.count(); ++i) {
        const z8u part = parts.data[i];
        const bool isDeep = part != besideChamber && -heights.data[i] > wallTop * depth;
        bowl[i] = isDeep ? part : z8u(besideChamber);
        around[i] = isDeep ? z8u(onValveEdge) : part; // not compared
    }
    return 1;
}

}

zResult measureLonelyBumps(Map<z32s> heights, Map<z8u> known, Map<z8u> parts, z64f limit, z64f& volume) {
    const auto measure = [&](Map<z8u> own, z64f& found, bool& hasTwoLines) -> zResult {
        MirrorImages images;
        TRY(images.read(heights, known, own, limit));
        TRY(images.measure(found));
        hasTwoLines = images.hasTwoLines();
        return 1;
    };
    bool hasBowl = false, hasTwoLines = false;
    TRY(measure(parts, volume, hasTwoLines));
    if (volume == 0) return 1;
    Buffer<z8u> bowl, around;
    TRY(findBowl(heights, parts, bowl, around, hasBowl));
    if (!hasBowl) return 1;
    z64f inBowl = 0, besideBowl = 0;
    TRY(measure({bowl.data(), parts.rows, parts.columns}, inBowl, hasTwoLines));
    if (!hasTwoLines) return 1;
    TRY(measure({around.data(), parts.rows, parts.columns}, besideBowl, hasTwoLines));
    volume = std::min(volume, std::max(inBowl, besideBowl));
    return 1;
}
