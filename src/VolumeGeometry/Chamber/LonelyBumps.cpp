// Most chambers have a line that divides them into like halves, about: between intake and exhaust, or through
// both. What rises on one side only, while all the rest is alike, is a thing, however smooth it is and
// whatever it touches. Chambers without such a line tell nothing.
//
// Where the halves are quite alike, nothing lies in them, or it lies on the line itself. There a squish pad
// may lie, too, which looks lonely by any other line; so these lines count less then, and large shapes don't.
#include "Utilities/ConnectedAreas.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

#include <algorithm>

namespace {

constexpr z32s lines = 180; // by degrees

struct Mirror {
    z64f c = 1, s = 0, x = 0, y = 0; // of a cell's image

    Mirror() = default;
    Mirror(z32s line, z64f centreX, z64f centreY, z64f shift) {
        const z64f angle = line * std::numbers::pi / lines;
        c = std::cos(2 * angle), s = std::sin(2 * angle);
        x = centreX - c * centreX - s * centreY - std::sin(angle) * shift;
        y = centreY - s * centreX + c * centreY + std::cos(angle) * shift;
    }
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
            size_ += 1, centreX_ += z64f(i % grid_.columns), centreY_ += z64f(i / grid_.columns);
            if (!isKnown[i]) parts_[i] = onValveEdge; // not compared
        }
        centreX_ /= std::max(size_, 1.0), centreY_ /= std::max(size_, 1.0);
        return 1;
    }

    zResult measure(z64f& volume) {
        constexpr z32s around = 12; // degrees, within which only the best line counts
        constexpr z64f mostUnlike = 0.35, alike = 0.02, largest = 0.15, slack = 0.005; // of the chamber
        volume = 0;
        if (size_ == 0) return 1;
        Mirror mirrors[lines];
        z64f unlike[lines];
        for (z32s line = 0; line < lines; ++line) {
            unlike[line] = HUGE_VAL;
            for (const z64f shift : {0, -1, 1}) {
                const Mirror mirror(line, centreX_, centreY_, shift);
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
            if (!isBest) continue;
            z64f bump = 0;
            TRY(measureBump(mirrors[line], bump));
            volume = std::max(volume, bump);
            next = line + around / 2; // round chambers have lines everywhere
        }
        constexpr z64f trust = 0.4; // by other lines than the one that divides it into like halves
        volume *= z64f(grid_.block * grid_.block) * (isWhole ? trust : 1);
        return 1;
    }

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
                const z64s column = std::lround(mirror.c * z64f(x) + mirror.s * z64f(y) + mirror.x),
                           row = std::lround(mirror.s * z64f(x) - mirror.c * z64f(y) + mirror.y);
                if (column < 0 || row < 0 || column >= grid_.columns || row >= grid_.rows) continue;
                const z64s image = row * grid_.columns + column;
                if (isCompared(image) || parts_[image] == besideChamber) visit(i, image);
            }
    }
    bool isHigher(z64s i, z64s image) const { return heights_[i] > highest_[image] + limit_; }
    bool isLower(z64s i, z64s image) const { return heights_[i] < lowest_[image] - limit_; }
    z64f unlikeShare(const Mirror& mirror) const {
        constexpr z64s step = 3;
        z64f count = 0;
        forEachPair(mirror, step,
                    [&](z64s i, z64s image) { count += isHigher(i, image) || isLower(i, image); });
        return count * z64f(step * step) / size_;
    }
    // The largest one. Edges of valves and walls that aren't quite alike are narrow. By a line that divides
    // the chamber into like halves, shapes have a twin on the other side or lie on the line.
    zResult measureBump(const Mirror& mirror, z64f& volume) {
        constexpr z64f narrowest = 3.3;                     // cells, half of a bump's width
        constexpr z64f mostOther = 0.03, mostBeyond = 0.01; // of the chamber
        z64f unlike = 0, beyond = 0;
        std::fill(rises_.begin(), rises_.end(), 0);
        std::fill(owners_.begin(), owners_.end(), 0);
        forEachPair(mirror, 1, [&](z64s i, z64s image) {
            if (isHigher(i, image)) rises_[i] = heights_[i] - heights_[image];
            unlike += isHigher(i, image) || isLower(i, image);
            beyond += parts_[image] == besideChamber;
        });
        volume = 0;
        if (beyond > mostBeyond * size_) return 1;
        gather(map(rises_), map(cores_), narrowest, [](z32s a, z32s b) { return std::min(a, b); });
        ConnectedAreas areas;
        Buffer<z8u> isBump;
        Buffer<z64f> volumes, twins;
        TRY(areas.find(grid_.rows, grid_.columns,
                       [&](z64s y, z64s x) { return rises_[y * grid_.columns + x] > 0; }));
        TRY(isBump.allocate(areas.count()));
        TRY(volumes.allocate(areas.count()));
        TRY(twins.allocate(areas.count())); // cells
        const auto forEachCell = [&](auto&& visit) {
            areas.forEachStretch(0, grid_.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
                for (z64s x = begin; x < end; ++x) visit(y * grid_.columns + x, area);
            });
        };
        forEachCell([&](z64s i, z64s area) {
            owners_[i] = z32s(area + 1);
            isBump[area] = isBump[area] || cores_[i] > 0;
        });
        for (z32s half = 0; half < halfCount_; ++half)
            forEachPair(halves_[half], 1, [&](z64s i, z64s image) {
                if (owners_[i] && owners_[image] && owners_[i] != owners_[image]) twins[owners_[i] - 1] += 1;
            });
        forEachCell([&](z64s i, z64s area) {
            if (isBump[area]) volumes[area] += rises_[i], unlike -= 2; // with its image
        });
        for (z64s area = 0; area < areas.count(); ++area)
            if (2 * twins[area] < z64f(areas.size(area))) volume = std::max(volume, volumes[area]);
        if (unlike > mostOther * size_) volume = 0;
        return 1;
    }

    CoarseGrid grid_;
    Mirror halves_[2]; // by which the chamber is its own image
    z32s halfCount_ = 0;
    z64f limit_ = 0, size_ = 0, centreX_ = 0, centreY_ = 0; // of the chamber, in cells
    Buffer<z32s> heights_, lowest_, highest_;               // by cell; the last two around it
    Buffer<z32s> rises_, cores_, owners_;                   // over the image; their insides
    Buffer<z8u> parts_;
};

}

zResult measureLonelyBumps(Map<z32s> heights, Map<z8u> known, Map<z8u> parts, z64f limit, z64f& volume) {
    MirrorImages images;
    TRY(images.read(heights, known, parts, limit));
    return images.measure(volume);
}
