#include "MeshData/Sections/SectionContours.x.h"

#include "MeshData/Sections/RvoBcd2dContour.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr z64f mostGap = 5;                   // spacings, or steps from one edge of the mesh to the next
constexpr z64f mostStep = 5, leastLength = 5; // spacings
constexpr z64f directionLength = 2;           // spacings; what an end's direction is taken from
constexpr z64f leastAgreement = -0.2;         // cosine between the directions of joined ends

struct Corner {
    zPoint3d64f at;
    z32s kind; // of the points up to the next corner
};
struct Contour {
    z64s first, count; // corners
    bool isClosed;
    z64f length;
};

class Joiner {
public:
    Joiner(const MeshSection& section, z64f spacing)
        : points_(section.points), lines_(section.lines), spacing_(spacing) {}

    zResult run(Buffer<Corner>& corners, Buffer<Contour>& contours) {
        const z64s count = lines_.size();
        TRY(next_.allocate(count));
        TRY(hasPrevious_.allocate(count));
        TRY(isDone_.allocate(count));
        TRY(link());
        for (const bool onlyStarts : {true, false}) // what is left then goes round
            for (z64s i = 0; i < count; ++i)
                if (!isDone_[i] && !(onlyStarts && hasPrevious_[i])) TRY(follow(i, corners, contours));
        return 1;
    }

private:
    zPoint3d64f headOf(z64s line) const { return points_[lines_[line].first]; }
    zPoint3d64f tailOf(z64s line) const { return points_[lines_[line].first + lines_[line].count - 1]; }

    // Along the line at its head or tail.
    zPoint3d64f directionAt(z64s line, bool tail) const {
        const auto [first, count, isClosed] = lines_[line];
        const zPoint3d64f end = tail ? tailOf(line) : headOf(line);
        zPoint3d64f way = {};
        for (z64s i = 1; i < count && lengthOf(way) < directionLength * spacing_; ++i)
            way = points_[tail ? first + count - 1 - i : first + i] - end;
        return normalized(tail ? -way : way);
    }
    // Only a line that has left its head behind can come back to it.
    bool comesBack(z64s line, z64f gap) const {
        z64f farthest = 0;
        const SectionLine& own = lines_[line];
        for (z64s i = 0; i < own.count; ++i)
            farthest = std::max(farthest, lengthOf(points_[own.first + i] - headOf(line)));
        return farthest > 2 * gap;
    }

    // Where a vertex is missing, a section lacks some four steps. Models with large facets have longer ones
    // than any gap that may be joined.
    z64f gapLimit() const {
        z64f length = 0;
        z64s steps = 0;
        for (const SectionLine& line : lines_)
            for (z64s i = 1; i < line.count; ++i, ++steps)
                length += lengthOf(points_[line.first + i] - points_[line.first + i - 1]);
        const z64f step = steps > 0 ? length / z64f(steps) : 0;
        return mostGap * std::clamp(step, spacing_, mostStep * spacing_);
    }

    zResult link() {
        Buffer<z64s> heads;
        for (z64s i = 0; i < lines_.size(); ++i) {
            next_[i] = -1;
            if (!lines_[i].isClosed) TRY(heads.append(i));
        }
        std::sort(heads.begin(), heads.end(), [&](z64s a, z64s b) {
            return headOf(a).x != headOf(b).x ? headOf(a).x < headOf(b).x : a < b;
        });
        const z64f limit = gapLimit();
        for (z64s i = 0; i < lines_.size(); ++i) {
            if (lines_[i].isClosed) continue;
            const zPoint3d64f tail = tailOf(i), direction = directionAt(i, true);
            const z64s* head = std::lower_bound(heads.begin(), heads.end(), tail.x - limit,
                                                [&](z64s line, z64f x) { return headOf(line).x < x; });
            z64f nearest = limit;
            for (; head != heads.end() && headOf(*head).x < tail.x + limit; ++head) {
                const z64f gap = lengthOf(headOf(*head) - tail);
                if (gap >= nearest || hasPrevious_[*head] || (*head == i && !comesBack(i, gap)) ||
                    dot(directionAt(*head, false), direction) <= leastAgreement)
                    continue;
                nearest = gap;
                next_[i] = *head;
            }
            if (next_[i] >= 0) hasPrevious_[next_[i]] = 1;
        }
        return 1;
    }

    zResult follow(z64s start, Buffer<Corner>& corners, Buffer<Contour>& contours) {
        const z64s first = corners.size();
        z64s line = start;
        for (; line >= 0 && !isDone_[line]; line = next_[line]) {
            isDone_[line] = 1;
            for (z64s i = 0; i < lines_[line].count; ++i)
                TRY(corners.append({points_[lines_[line].first + i], RvoSectionPoint_Inner}));
        }
        if (line == start) {
            corners[corners.size() - 1].kind = RvoSectionPoint_Closing;
            TRY(corners.append({headOf(start), RvoSectionPoint_Inner}));
        }
        Contour contour = {first, corners.size() - first, line == start || lines_[start].isClosed, 0};
        for (z64s i = first + 1; i < corners.size(); ++i)
            contour.length += lengthOf(corners[i].at - corners[i - 1].at);
        return contour.length > leastLength * spacing_ ? contours.append(contour) : 1;
    }

    const Buffer<zPoint3d64f>& points_;
    const Buffer<SectionLine>& lines_;
    z64f spacing_;
    Buffer<z64s> next_; // line; -1 for none
    Buffer<z8u> hasPrevious_, isDone_;
};

// From the longest contour backwards, always the one that ends nearest to the start of the one behind it.
void sortContours(const Buffer<Corner>& corners, Buffer<Contour>& contours) {
    const auto startOf = [&](const Contour& contour) { return corners[contour.first].at; };
    const auto endOf = [&](const Contour& contour) { return corners[contour.first + contour.count - 1].at; };
    std::swap(*std::max_element(contours.begin(), contours.end(),
                                [](const Contour& a, const Contour& b) { return a.length < b.length; }),
              contours[contours.size() - 1]);
    for (z64s i = contours.size() - 2; i > 0; --i) {
        z64s best = i;
        z64f nearest = std::numeric_limits<z64f>::max();
        for (z64s j = i; j >= 0; --j) {
            const z64f distance = lengthOf(endOf(contours[j]) - startOf(contours[i + 1]));
            if (distance < nearest) nearest = distance, best = j;
        }
        std::swap(contours[i], contours[best]);
    }
}

void setNormal(RvoProfilePoint& point, z64f x, z64f y, z64f length) { // right of the way (x, y)
    const z64f way = std::hypot(x, y);
    const z64f scale = way > 0 ? length / way : 0;
    point.nx = z32f(scale * y);
    point.ny = z32f(-scale * x);
}

// What a point carries of the way that goes on from it is too short for a direction on a fine mesh; its
// neighbours give it there.
zResult sample(const Buffer<Corner>& corners, const Contour& contour, z64f spacing, z32s number,
               Buffer<RvoProfilePoint>& points) {
    const z64s first = points.size();
    z64f toNext = 0;
    for (z64s i = contour.first; i + 1 < contour.first + contour.count; ++i) {
        const zPoint3d64f start = corners[i].at, way = corners[i + 1].at - start;
        const z64f length = lengthOf(way);
        for (; toNext < length; toNext += spacing) {
            const zPoint3d64f at = start + toNext / length * way;
            RvoProfilePoint point = {.x = z32f(at.x), .y = z32f(at.y), .segment = number};
            point.kind = corners[i].kind;
            if (length >= spacing) setNormal(point, way.x, way.y, spacing);
            TRY(points.append(point));
        }
        toNext -= length;
    }
    const z64s count = points.size() - first, last = count - 1;
    RvoProfilePoint* const own = points.data() + first;
    for (z64s i = 0; i < count; ++i) {
        if (own[i].nx != 0 || own[i].ny != 0) continue;
        const RvoProfilePoint& before = own[i > 0 ? i - 1 : contour.isClosed ? last : 0];
        const RvoProfilePoint& after = own[i < last ? i + 1 : contour.isClosed ? 0 : last];
        setNormal(own[i], z64f(after.x) - before.x, z64f(after.y) - before.y, spacing);
    }
    own[0].kind = contour.isClosed ? RvoSectionPoint_Inner : RvoSectionPoint_First;
    own[last].kind = contour.isClosed ? RvoSectionPoint_Inner : RvoSectionPoint_Last;
    return 1;
}

}

zResult sampleContours(const MeshSection& section, z64f spacing, z64s most, Buffer<RvoProfilePoint>& points) {
    Buffer<Corner> corners;
    Buffer<Contour> contours;
    TRY(Joiner(section, spacing).run(corners, contours));
    points.clear();
    if (contours.empty()) return 1;
    z64f length = 0;
    for (const Contour& contour : contours) length += contour.length;
    if (!(length / spacing < z64f(most))) return zFailure_BadArgument;
    sortContours(corners, contours);
    for (z64s i = 0; i < contours.size(); ++i) TRY(sample(corners, contours[i], spacing, z32s(i), points));
    return 1;
}
