#include "MeshData/Sections/MeshSection.x.h"

#include <algorithm>
#include <cmath>

namespace {

// Vertices this near to the plane lie in it: stored coordinates aren't more exact a metre from the origin.
constexpr z64f inPlane = 0.0002;
constexpr z64f leastSlope = 0.01; // of a facet against the plane

// Where a facet meets the plane, with the facet's outside on the right of the way from the first end to the
// second one.
struct Piece {
    zPoint3d64f ends[2];
};

bool isBefore(zPoint3d64f a, zPoint3d64f b) { return a.y < b.y || (a.y == b.y && a.x < b.x); }
bool isSame(zPoint3d64f a, zPoint3d64f b) { return a.x == b.x && a.y == b.y; }

// Goes from the lower end to the upper one, so that facets on both sides of an edge get the same point.
zPoint3d64f crossingOf(zPoint3d64f a, zPoint3d64f b) {
    if (a.z > b.z) std::swap(a, b);
    const z64f share = a.z / (a.z - b.z);
    return {a.x + share * (b.x - a.x), a.y + share * (b.y - a.y), 0};
}

bool cutFacet(const zPoint3d64f (&corners)[3], Piece& piece) {
    zPoint3d64f found[3];
    z32s count = 0;
    for (z32s i = 0; i < 3; ++i) {
        const zPoint3d64f a = corners[i], b = corners[(i + 1) % 3];
        if (a.z == 0) found[count++] = a;
        if ((a.z < 0 && b.z > 0) || (a.z > 0 && b.z < 0)) found[count++] = crossingOf(a, b);
    }
    if (count != 2) return false;
    const zPoint3d64f normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
    if (!(std::hypot(normal.x, normal.y) > leastSlope * lengthOf(normal))) return false;
    const zPoint3d64f way = found[1] - found[0];
    const bool isRight = way.y * normal.x - way.x * normal.y > 0;
    piece = {{found[!isRight], found[isRight]}};
    return true;
}

// False when nothing is left.
bool clip(Piece& piece, zPoint64f half) {
    const zPoint3d64f start = piece.ends[0], way = piece.ends[1] - start;
    if (!std::isfinite(lengthOf(way)) || isSame(start, piece.ends[1])) return false;
    z64f from = 0, to = 1;
    const auto keep = [&](z64f at, z64f step, z64f limit) {
        if (step == 0) return std::abs(at) <= limit;
        const z64f a = (-limit - at) / step, b = (limit - at) / step;
        from = std::max(from, std::min(a, b));
        to = std::min(to, std::max(a, b));
        return from < to;
    };
    if (!keep(start.x, way.x, half.x) || !keep(start.y, way.y, half.y)) return false;
    if (to < 1) piece.ends[1] = start + to * way;
    if (from > 0) piece.ends[0] = start + from * way;
    return true;
}

zResult findPieces(RvoGeomBcd* mesh, const RvoTransform3D& frame, zPoint64f half, Buffer<Piece>& pieces) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    Buffer<z64f> heights;
    TRY(heights.allocate(vertices.count));
    TRY(runInBands(queueWhen(mesh->ParallelGeneral, mesh), vertices.count,
                   [&](z64s begin, z64s end) -> zResult {
                       for (z64s i = begin; i < end; ++i) {
                           const z64f z = dot(axisZ(frame), toDouble(vertices[i]) - originOf(frame));
                           heights[i] = std::abs(z) < inPlane ? 0 : z;
                       }
                       return 1;
                   }));
    for (const RvoBcdFacet& facet : facetsOf(mesh)) {
        if (!isValid(facet, z32s(vertices.count))) continue;
        const z64f a = heights[facet.a], b = heights[facet.b], c = heights[facet.c];
        if ((a > 0 && b > 0 && c > 0) || (a < 0 && b < 0 && c < 0)) continue;
        zPoint3d64f corners[3];
        for (z32s i = 0; i < 3; ++i) {
            const z32s vertex = facet.*facetCorners[i];
            corners[i] = pointToInner(frame, toDouble(vertices[vertex]));
            corners[i].z = heights[vertex];
        }
        Piece piece;
        if (cutFacet(corners, piece) && clip(piece, half)) TRY(pieces.append(piece));
    }
    return 1;
}

// An edge that lies in the plane is found with both of its facets.
void dropDoubles(Buffer<Piece>& pieces) {
    const auto ends = [](const Piece& piece) {
        return isBefore(piece.ends[1], piece.ends[0]) ? std::pair(piece.ends[1], piece.ends[0])
                                                      : std::pair(piece.ends[0], piece.ends[1]);
    };
    std::sort(pieces.begin(), pieces.end(), [&](const Piece& a, const Piece& b) {
        const auto [lowA, highA] = ends(a);
        const auto [lowB, highB] = ends(b);
        if (!isSame(lowA, lowB)) return isBefore(lowA, lowB);
        if (!isSame(highA, highB)) return isBefore(highA, highB);
        return isBefore(a.ends[0], b.ends[0]);
    });
    const Piece* const last = std::unique(pieces.begin(), pieces.end(), [&](const Piece& a, const Piece& b) {
        return isSame(ends(a).first, ends(b).first) && isSame(ends(a).second, ends(b).second);
    });
    pieces.shorten(last - pieces.begin());
}

// Joins pieces whose ends are the same point. End 2 i + k is end k of piece i.
class Chains {
public:
    explicit Chains(const Buffer<Piece>& pieces) : pieces_(pieces) {}

    zResult run(MeshSection& section) {
        TRY(findNodes());
        const z64s nodes = next_.size();
        for (z64s i = 0; i < nodes; ++i) // open lines begin where an odd number of pieces meet
            if ((first_[i + 1] - first_[i]) % 2) TRY(follow(i, section));
        for (z64s i = 0; i < nodes; ++i)
            while (hasNext(i)) TRY(follow(i, section));
        return 1;
    }

private:
    zPoint3d64f at(z64s end) const { return pieces_[end / 2].ends[end % 2]; }

    zResult findNodes() {
        const z64s count = 2 * pieces_.size();
        TRY(ends_.allocate(count));
        TRY(nodeOf_.allocate(count));
        TRY(isUsed_.allocate(pieces_.size()));
        for (z64s i = 0; i < count; ++i) ends_[i] = i;
        std::sort(ends_.begin(), ends_.end(),
                  [&](z64s a, z64s b) { return isSame(at(a), at(b)) ? a < b : isBefore(at(a), at(b)); });
        for (z64s i = 0; i < count; ++i) {
            if (i == 0 || !isSame(at(ends_[i]), at(ends_[i - 1]))) TRY(first_.append(i));
            nodeOf_[ends_[i]] = first_.size() - 1;
        }
        TRY(next_.allocate(first_.size()));
        std::copy(first_.begin(), first_.end(), next_.begin());
        return first_.append(count);
    }
    bool hasNext(z64s node) {
        z64s& next = next_[node];
        while (next < first_[node + 1] && isUsed_[ends_[next] / 2]) ++next;
        return next < first_[node + 1];
    }
    zResult follow(z64s start, MeshSection& section) {
        if (!hasNext(start)) return 1;
        const z64s first = section.points.size();
        TRY(section.points.append(at(ends_[next_[start]])));
        z64f rightWay = 0; // the length with the outside on the right, less the other
        z64s node = start;
        while (hasNext(node)) {
            const z64s end = ends_[next_[node]], other = end ^ 1;
            isUsed_[end / 2] = 1;
            rightWay += (end % 2 ? -1 : 1) * lengthOf(at(other) - at(end));
            TRY(section.points.append(at(other)));
            node = nodeOf_[other];
        }
        if (rightWay < 0) std::reverse(section.points.begin() + first, section.points.end());
        return section.lines.append({first, section.points.size() - first, node == start});
    }

    const Buffer<Piece>& pieces_;
    Buffer<z64s> ends_;   // by their points
    Buffer<z64s> first_;  // of each node's ends; one more at the end
    Buffer<z64s> next_;   // the first end of each node that may be free
    Buffer<z64s> nodeOf_; // by end
    Buffer<z8u> isUsed_;  // by piece
};

}

zResult cutByPlane(RvoGeomBcd* mesh, const RvoTransform3D& frame, zPoint64f half, MeshSection& section) {
    section.points.clear();
    section.lines.clear();
    if (!hasData(*mesh->Core)) return 1;
    Buffer<Piece> pieces;
    TRY(findPieces(mesh, frame, half, pieces));
    dropDoubles(pieces);
    return Chains(pieces).run(section);
}
