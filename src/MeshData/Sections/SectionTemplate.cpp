#include "MeshData/Sections/SectionTemplate.x.h"

#include "MeshData/Sections/RvoBcd2dContour.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z64s mostSteps = 10;       // between measured points, with others between them
constexpr z64f leastAgreement = 0.5; // cosine between the normals of template and section

struct Vector {
    z64f x, y;
};
z64f dot(Vector a, Vector b) { return a.x * b.x + a.y * b.y; }
Vector normalOf(const RvoProfilePoint& point) { // stored with any length
    const z64f length = std::hypot(point.nx, point.ny);
    return length > 0 ? Vector{point.nx / length, point.ny / length} : Vector{};
}

// The section's points in rows as high as the reach, by x in each.
class Neighbours {
public:
    Neighbours(const Buffer<RvoProfilePoint>& points, z64f reach) : points_(points), reach_(reach) {}

    zResult setUp() {
        TRY(places_.allocate(points_.size()));
        for (z64s i = 0; i < points_.size(); ++i) places_[i] = {rowOf(points_[i].y), points_[i].x, i};
        std::sort(places_.begin(), places_.end(), [](const Place& a, const Place& b) {
            return a.row != b.row ? a.row < b.row : a.x != b.x ? a.x < b.x : a.point < b.point;
        });
        return 1;
    }
    template <class Visit> void visit(z64f x, z64f y, Visit&& visit) const {
        if (!std::isfinite(x) || !std::isfinite(y)) return;
        const z64f middle = rowOf(y);
        for (z64f row = middle - 1; row <= middle + 1; ++row) {
            const Place* place =
                std::lower_bound(places_.begin(), places_.end(), x - reach_, [&](const Place& p, z64f from) {
                    return p.row != row ? p.row < row : p.x < from;
                });
            for (; place != places_.end() && place->row == row && place->x <= x + reach_; ++place)
                visit(place->point);
        }
    }

private:
    struct Place {
        z64f row, x;
        z64s point;
    };
    z64f rowOf(z64f y) const { return std::floor(y / reach_); }

    const Buffer<RvoProfilePoint>& points_;
    z64f reach_;
    Buffer<Place> places_;
};

// Where the section crosses the normal of a template's point nearest to it.
struct Match {
    z64f distance; // 0 for no match
    z64f deviation;
    Vector normal;
};
struct Matches {
    Match facing, opposed; // by the section's normal
};

class Comparison {
public:
    Comparison(const Buffer<RvoProfilePoint>& section, Items<RvoProfilePoint> reference, SectionSearch search)
        : section_(section), reference_(reference), search_(search) {}

    zResult match() {
        Neighbours neighbours(section_, std::hypot(search_.width, search_.spacing));
        TRY(neighbours.setUp());
        TRY(matches_.allocate(reference_.count));
        for (z64s i = 0; i < reference_.count; ++i)
            if (reference_[i].kind != RvoSectionPoint_Missing)
                neighbours.visit(reference_[i].x, reference_[i].y, [&](z64s point) { look(i, point); });
        return 1;
    }
    bool fits() const {
        return std::any_of(matches_.begin(), matches_.end(), [](const Matches& found) {
            return found.facing.distance > 0 || found.opposed.distance > 0;
        });
    }
    // The normals of all points agree, or those of the whole template are turned: a thin wall's other side is
    // no match.
    zResult write(Buffer<RvoProfilePoint>& compared) const {
        z64s turned = 0;
        for (const auto& [facing, opposed] : matches_)
            turned += isNearer(opposed, facing) - isNearer(facing, opposed);
        TRY(compared.allocate(reference_.count));
        for (z64s begin = 0, end; begin < reference_.count; begin = end) {
            for (end = begin + 1; end < reference_.count; ++end)
                if (reference_[end].segment != reference_[begin].segment) break;
            writeContour({begin, end - begin}, turned > 0, compared);
        }
        for (z64s i = 0; i < reference_.count; ++i) reference_[i].z = compared[i].z;
        return 1;
    }

private:
    struct Range {
        z64s first, count;
    };

    static bool isNearer(const Match& a, const Match& b) {
        return a.distance > 0 && (!(b.distance > 0) || a.distance < b.distance);
    }

    void look(z64s i, z64s point) {
        const RvoProfilePoint &from = reference_[i], &to = section_[point];
        const Vector way = {z64f(to.x) - from.x, z64f(to.y) - from.y};
        const Vector normal = normalOf(from), other = normalOf(to);
        const z64f aside = std::abs(way.x * normal.y - way.y * normal.x);
        const z64f agreement = dot(normal, other);
        if (std::abs(dot(way, normal)) > search_.width || aside > search_.spacing ||
            std::abs(agreement) < leastAgreement)
            return;
        // The section is straight from its point to the normal.
        const z64f turn = agreement > 0 ? 1 : -1;
        const Match match = {std::max(std::hypot(way.x, way.y), 1e-9),
                             dot(way, other) / agreement,
                             {turn * other.x, turn * other.y}};
        Match& best = agreement > 0 ? matches_[i].facing : matches_[i].opposed;
        if (isNearer(match, best)) best = match;
    }

    void place(z64s i, z64f deviation, z64f next, Vector normal, Buffer<RvoProfilePoint>& compared) const {
        const RvoProfilePoint& from = reference_[i];
        const Vector way = normalOf(from);
        compared[i] = {z32f(from.x + deviation * way.x),
                       z32f(from.y + deviation * way.y),
                       z32f(deviation),
                       z32f(normal.x),
                       z32f(normal.y),
                       z32f(next),
                       from.segment,
                       from.kind};
    }
    void writeContour(Range contour, bool isTurned, Buffer<RvoProfilePoint>& compared) const {
        z64s first = -1, last = -1; // measured points
        for (z64s i = contour.first; i < contour.first + contour.count; ++i) {
            const Match& found = isTurned ? matches_[i].opposed : matches_[i].facing;
            compared[i].segment = compared[i].kind = RvoSectionPoint_Missing;
            if (!(found.distance > 0)) continue;
            place(i, found.deviation, found.deviation, found.normal, compared);
            if (last >= 0) fill(contour, last, i - last, compared);
            if (first < 0) first = i;
            last = i;
        }
        const bool isClosed = reference_[contour.first].kind == RvoSectionPoint_Inner;
        if (isClosed && last >= 0) fill(contour, last, first + contour.count - last, compared);
    }
    void fill(Range contour, z64s last, z64s steps, Buffer<RvoProfilePoint>& compared) const {
        if (steps >= mostSteps) return;
        const auto after = [&](z64s i) { return contour.first + (last - contour.first + i) % contour.count; };
        const z64f from = compared[last].z, to = compared[after(steps)].z;
        for (z64s i = 1; i < steps; ++i)
            if (reference_[after(i)].kind != RvoSectionPoint_Missing)
                place(after(i), from + (to - from) * z64f(i) / z64f(steps), to,
                      normalOf(reference_[after(i)]), compared);
    }

    const Buffer<RvoProfilePoint>& section_;
    Items<RvoProfilePoint> reference_;
    SectionSearch search_;
    Buffer<Matches> matches_;
};

}

zResult compareSection(const Buffer<RvoProfilePoint>& section, Items<RvoProfilePoint> reference,
                       SectionSearch search, Buffer<RvoProfilePoint>& compared, bool& fits) {
    Comparison comparison(section, reference, search);
    TRY(comparison.match());
    fits = comparison.fits();
    return fits ? comparison.write(compared) : 1;
}
