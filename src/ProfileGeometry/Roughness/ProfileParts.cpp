// The form is told by pieces of the profile: it's the circle that most of their middle heights lie on. A part
// is a run of pieces that lie off it.
#include "ProfileGeometry/Roughness/ProfileParts.h"

#include "ProfileGeometry/Roughness/SurfaceSteps.h"
#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"

#include <algorithm>
#include <cmath>

namespace {

// z = f0 + f1 x + f2 (x^2 + z^2), which also holds straight lines. All lengths are samples.
struct Circle {
    z64f f[3] = {};

    z64f at(z64f x) const {
        const z64f level = f[0] + (f[1] + f[2] * x) * x, root = 1 - 4 * f[2] * level;
        return 2 * level / (1 + std::sqrt(std::max(root, 0.0)));
    }
};

class FormSearch {
public:
    FormSearch(const z64f* heights, z64s count, z64f cutOff, z64f stepHeight, z16s* marks)
        : heights_(heights), count_(count), cutOff_(cutOff), stepHeight_(stepHeight), marks_(marks) {}

    zResult run(const z32f* rough) {
        TRY(cut());
        if (pieces_.size() < fewestPieces) return 1;
        TRY(findParabola());
        TRY(findCircle());
        findTexture();
        return dropParts(rough);
    }

private:
    struct Piece {
        SampleRange range;
        z64f x, z; // its middle
        z64f distance = 0;
        bool isNear = true;
    };
    static constexpr z64s mostPieces = 24, fewestPieces = 8;

    z64f place(z64s i) const { return z64f(2 * i + 1 - count_) / 2; }
    z64f distance(z64s i) const { return heights_[i] * stepHeight_ - level_ - circle_.at(place(i)); }

    // Where little was measured, there are more and smaller ones.
    zResult cut() {
        constexpr z64f size = 0.25; // cut-offs
        constexpr z64f usualPieces = 16;
        const z64f measured = z64f(std::count(marks_, marks_ + count_, z16s(1)));
        const z64s count = z64s(z64f(count_) / std::max({std::min(size * cutOff_, measured / usualPieces),
                                                         measured / z64f(mostPieces), 1.0}));
        Buffer<z64f> heights;
        for (z64s k = 0; k < count; ++k) {
            const SampleRange range = {k * count_ / count, (k + 1) * count_ / count};
            heights.clear();
            for (z64s i = range.begin; i < range.end; ++i)
                if (marks_[i]) TRY(heights.append(heights_[i] * stepHeight_));
            if (heights.size() * 4 < range.end - range.begin) continue;
            TRY(pieces_.append({range, (place(range.begin) + place(range.end - 1)) / 2, medianOf(heights)}));
        }
        return 1;
    }

    z64f findSpread(Buffer<z64f>& distances) const {
        constexpr z64f most = 0.6; // of the pieces follow the form
        z64f* const ranked = distances.begin() + z64s(most * z64f(distances.size()));
        std::nth_element(distances.begin(), ranked, distances.end());
        return *ranked;
    }

    // Through three pieces, so that most others lie near it.
    zResult findParabola() {
        const z64s count = pieces_.size();
        Buffer<z64f> distances;
        TRY(distances.allocate(count));
        z64f least = HUGE_VAL;
        for (z64s i = 0; i < count; ++i)
            for (z64s j = i + 2; j < count; ++j)
                for (z64s k = std::max(j + 2, i + count / 3); k < count; ++k) {
                    const Piece &a = pieces_[i], &b = pieces_[j], &c = pieces_[k];
                    const z64f slope = (b.z - a.z) / (b.x - a.x),
                               bend = ((c.z - b.z) / (c.x - b.x) - slope) / (c.x - a.x);
                    const auto distanceOf = [&](const Piece& p) {
                        return p.z - a.z - (p.x - a.x) * (slope + (p.x - b.x) * bend);
                    };
                    for (z64s m = 0; m < count; ++m) distances[m] = std::abs(distanceOf(pieces_[m]));
                    const z64f spread = findSpread(distances);
                    if (spread >= least) continue;
                    least = spread;
                    for (Piece& piece : pieces_) piece.distance = distanceOf(piece);
                    level_ = b.z;
                }
        return 1;
    }
    // Through all pieces near the last form.
    zResult findCircle() {
        constexpr z32s rounds = 6;
        constexpr z64f near = 3; // spreads
        Buffer<z64f> distances;
        TRY(distances.allocate(pieces_.size()));
        for (z32s round = 0; round < rounds; ++round) {
            std::ranges::transform(pieces_, distances.begin(),
                                   [](const Piece& piece) { return std::abs(piece.distance); });
            const z64f spread = findSpread(distances);
            LinearFit<3> fit;
            for (Piece& piece : pieces_) {
                const z64f z = piece.z - level_;
                piece.isNear = std::abs(piece.distance) <= near * spread;
                if (piece.isNear) fit.add({1, piece.x, piece.x * piece.x + z * z}, z);
            }
            fit.solve(circle_.f);
            for (Piece& piece : pieces_) piece.distance = piece.z - level_ - circle_.at(piece.x);
        }
        return 1;
    }

    // The mean and the largest distance of what follows the form. Pieces beside others may hold an edge.
    // Without enough of them no part stands out.
    void findTexture() {
        constexpr z64s fewest = 6; // a part of all pieces
        const z64s all = pieces_.size();
        z64f sum = 0;
        z64s samples = 0, count = 0;
        for (z64s k = 0; k < all; ++k) {
            if (!pieces_[k].isNear || (k > 0 && !pieces_[k - 1].isNear) ||
                (k + 1 < all && !pieces_[k + 1].isNear))
                continue;
            ++count;
            for (z64s i = pieces_[k].range.begin; i < pieces_[k].range.end; ++i) {
                if (!marks_[i]) continue;
                const z64f size = std::abs(distance(i));
                sum += size;
                ++samples;
                farthest_ = std::max(farthest_, size);
            }
        }
        average_ = count * fewest > all ? sum / z64f(samples) : HUGE_VAL;
    }

    zResult dropParts(const z32f* rough) {
        constexpr z64f leastCorner = 2.2;
        const z64s count = pieces_.size();
        Buffer<SampleRange> parts;
        for (z64s first = 0, last; first < count; first = last + 1) {
            last = first;
            if (pieces_[first].isNear) continue;
            const bool isAbove = pieces_[first].distance > 0;
            while (last + 1 < count && !pieces_[last + 1].isNear &&
                   (pieces_[last + 1].distance > 0) == isAbove)
                ++last;
            if (!standsOut(first, last)) continue;
            const SampleRange part = withEdges(first, last, isAbove);
            z64f corner;
            TRY(findCorner(rough, part, isAbove, corner));
            if (corner >= leastCorner) TRY(parts.append(part));
        }
        for (const SampleRange& part : parts) std::fill(marks_ + part.begin, marks_ + part.end, z16s(0));
        return 1;
    }

    bool standsOut(z64s first, z64s last) const {
        constexpr z64f ofAverage = 12, ofFarthest = 2;
        z64f most = 0;
        for (z64s k = first; k <= last; ++k) most = std::max(most, std::abs(pieces_[k].distance));
        return most >= ofAverage * average_ && most >= ofFarthest * farthest_ &&
               most >= largestTexture::height * cutOff_ && !mayBeValley(first, last, most);
    }
    // Valleys of a texture may be deep, but are narrow.
    bool mayBeValley(z64s first, z64s last, z64f depth) const {
        const bool isAtEnd = first == 0 || last + 1 == pieces_.size();
        if (pieces_[first].distance > 0 || isAtEnd || depth > largestTexture::depth * cutOff_) return false;
        z64s begin = count_, end = 0; // of what is half as deep
        for (z64s i = pieces_[first].range.begin; i < pieces_[last].range.end; ++i)
            if (marks_[i] && distance(i) < -depth / 2) {
                begin = std::min(begin, i);
                end = i + 1;
            }
        return z64f(end - begin) <= largestTexture::width * cutOff_;
    }

    // Edges lie in the pieces beside a part.
    SampleRange withEdges(z64s first, z64s last, bool isAbove) const {
        constexpr z64f texture = 4; // mean heights
        const auto isOff = [&](z64s i) {
            return marks_[i] && (isAbove ? distance(i) : -distance(i)) > texture * average_;
        };
        const SampleRange part = {pieces_[first].range.begin, pieces_[last].range.end};
        SampleRange wide = {first > 0 ? pieces_[first - 1].range.begin : 0,
                            last + 1 < pieces_.size() ? pieces_[last + 1].range.end : count_};
        while (wide.begin < part.begin && !isOff(wide.begin)) ++wide.begin;
        while (wide.end > part.end && !isOff(wide.end - 1)) --wide.end;
        return wide;
    }

    // Where a part begins, the profile has a corner. There the mean line cuts it off, so that the surface
    // stands out to the other side, over a distance. In mean heights of the roughness elsewhere; waves have
    // no corners.
    zResult findCorner(const z32f* rough, SampleRange part, bool isAbove, z64f& corner) const {
        constexpr z64f width = 0.2, reach = 0.25, beyond = 0.5; // cut-offs
        constexpr z64f others = 0.25;                           // of it: pores, and the part's own edge
        const z64s size = std::max<z64s>(z64s(width * cutOff_), 4), near = size + z64s(reach * cutOff_);
        Buffer<z32f> heights;
        z32f most = 0;
        for (const z64s edge : {part.begin, part.end}) {
            if (edge == 0 || edge == count_) continue;
            for (z64s first = std::max<z64s>(edge - near, 0); first + size <= std::min(edge + near, count_);
                 first += size / 4) {
                heights.clear();
                for (z64s i = first; i < first + size; ++i)
                    if (marks_[i]) TRY(heights.append(isAbove ? -rough[i] : rough[i]));
                if (heights.size() * 2 < size) continue;
                z32f* const low = heights.begin() + z64s(others * z64f(heights.size()));
                std::nth_element(heights.begin(), low, heights.end());
                most = std::max(most, *low);
            }
        }
        z64f sum = 0;
        z64s count = 0;
        const z64s margin = z64s(beyond * cutOff_);
        for (z64s i = 0; i < count_; ++i)
            if (marks_[i] && (i < part.begin - margin || i >= part.end + margin)) {
                sum += std::abs(rough[i]);
                ++count;
            }
        corner = count > 0 ? most * z64f(count) / sum : HUGE_VAL;
        return 1;
    }

    const z64f* heights_;
    z64s count_;
    z64f cutOff_, stepHeight_;
    z16s* marks_;
    Buffer<Piece> pieces_;
    Circle circle_;
    z64f level_ = 0;
    z64f average_ = 0, farthest_ = 0;
};

}

zResult dropPartsOffForm(const z64f* heights, const z32f* rough, z64s count, z64f cutOff, z64f stepHeight,
                         z16s* marks) {
    return FormSearch(heights, count, cutOff, stepHeight, marks).run(rough);
}
