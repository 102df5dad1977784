#include "MeshData/Repair/HolePatch.x.h"

#include <algorithm>

namespace {

z64f turnOf(zPoint64f a, zPoint64f b, zPoint64f c) { // positive: to the left
    return (b.x - a.x) * (c.y - b.y) - (b.y - a.y) * (c.x - b.x);
}

}

zResult HolePatch::fill(const MeshBorder& hole, const Buffer<MeshBorder>& islands, bool& isFilled) {
    isFilled = false;
    TRY(addPoints(hole));
    for (z32s i = 0; i < z32s(hole.count); ++i) TRY(addEar(i, i - 1));
    if (!islands.empty()) TRY(joinIslands(islands));
    left_ = z32s(ears_.size());
    for (const Ear& ear : ears_)
        if (!(turnOf(flat_[ears_[ear.before].point], flat_[ear.point], flat_[ears_[ear.after].point]) > 0))
            TRY(hollows_.append(ear.point));

    for (const z64f widest : {60, 90, 120, 150, 180}) TRY(cutEars(widest));
    if (left_ > 2) return 1;
    TRY(link());
    turnEdges();
    isFilled = true;
    return 1;
}

zResult HolePatch::addPoints(const MeshBorder& part) {
    for (z64s i = part.begin; i < part.begin + part.count; ++i) {
        const z32s vertex = mesh_.vertices[i];
        TRY(border.append(vertex));
        TRY(points.append(toDouble(vertices_[vertex])));
        const zPoint3d64f inside = pointToInner(frame_, toDouble(vertices_[vertex]));
        TRY(flat_.append({inside.x, inside.y}));
    }
    return 1;
}

// Behind another ear, or as the first one.
zResult HolePatch::addEar(z32s point, z32s before) {
    const z32s added = z32s(ears_.size()), after = before < 0 ? added : ears_[before].after;
    TRY(ears_.append({point, before < 0 ? added : before, after, false}));
    ears_[ears_[added].before].after = added;
    ears_[after].before = added;
    return 1;
}

// ---- islands: the border goes there and back again. The nearest comes first, so that no other is in the
// way.

zResult HolePatch::joinIslands(const Buffer<MeshBorder>& islands) {
    Buffer<Island> waiting;
    const z32s own = z32s(points.size());
    for (const MeshBorder& part : islands) {
        TRY(waiting.append({z32s(points.size()), z32s(part.count), 0, 0, std::numeric_limits<z64f>::max()}));
        TRY(addPoints(part));
    }
    for (Island& island : waiting) measure(island, 0, own);
    while (!waiting.empty()) {
        Island* const nearest =
            std::min_element(waiting.begin(), waiting.end(),
                             [](const Island& a, const Island& b) { return a.distance < b.distance; });
        const Island joined = *nearest;
        *nearest = waiting[waiting.size() - 1];
        TRY(waiting.resize(waiting.size() - 1));
        TRY(join(joined));
        for (Island& island : waiting) measure(island, joined.begin, joined.begin + joined.count);
    }
    return 1;
}

void HolePatch::measure(Island& island, z32s begin, z32s end) const {
    for (z32s landing = island.begin; landing < island.begin + island.count; ++landing)
        for (z32s shore = begin; shore < end; ++shore) {
            const z64f x = flat_[shore].x - flat_[landing].x, y = flat_[shore].y - flat_[landing].y;
            if (const z64f distance = x * x + y * y; distance < island.distance)
                island.distance = distance, island.shore = shore, island.landing = landing;
        }
}

bool HolePatch::isOpenTo(const Ear& ear, z32s point) const {
    const zPoint64f a = flat_[ears_[ear.before].point], b = flat_[ear.point],
                    c = flat_[ears_[ear.after].point], p = flat_[point];
    const bool isLeftOfFirst = turnOf(a, b, p) > 0, isLeftOfSecond = turnOf(b, c, p) > 0;
    return turnOf(a, b, c) > 0 ? isLeftOfFirst && isLeftOfSecond : isLeftOfFirst || isLeftOfSecond;
}

zResult HolePatch::join(const Island& island) {
    const auto around = [&](z32s i) {
        return island.begin + (island.landing - island.begin + i) % island.count;
    };
    z32s at = -1;
    for (z32s i = 0; i < z32s(ears_.size()); ++i) // where parts were joined there are several
        if (ears_[i].point == island.shore && (at < 0 || isOpenTo(ears_[i], island.landing))) at = i;
    for (z32s i = 0; i <= island.count; ++i) {
        TRY(addEar(around(i), at));
        at = z32s(ears_.size()) - 1;
    }
    return addEar(island.shore, at);
}

// ---- triangles

bool HolePatch::isEar(const Ear& ear, z64f widest) const {
    const z32s before = ears_[ear.before].point, after = ears_[ear.after].point;
    const zPoint64f a = flat_[before], b = flat_[ear.point], c = flat_[after];
    const z64f turn = turnOf(a, b, c);
    if (!(turn > 0)) return false;
    const z64f along = (a.x - b.x) * (c.x - b.x) + (a.y - b.y) * (c.y - b.y);
    if (std::atan2(turn, along) * degreesPerRadian > widest) return false;
    const z32s first = border[before], second = border[ear.point], third = border[after];
    if (left_ > 3 && (first == third || mesh_.hasEdge(first, third))) return false;
    for (const z32s i : hollows_) {
        const z32s vertex = border[i];
        if (vertex == first || vertex == second || vertex == third) continue;
        const zPoint64f p = flat_[i];
        if (turnOf(a, b, p) >= 0 && turnOf(b, c, p) >= 0 && turnOf(c, a, p) >= 0) return false;
    }
    return true;
}

// Leaves out the corner after each ear, so that the cuts spread evenly along the border.
zResult HolePatch::cutEars(z64f widest) {
    for (z32s waiting = left_; waiting > 0 && left_ > 2; --waiting) {
        const Ear ear = ears_[start_];
        start_ = ear.after;
        if (!isEar(ear, widest)) continue;
        TRY(triangles.append({{ears_[ear.before].point, ear.point, ears_[ear.after].point}, {-1, -1, -1}}));
        ears_[ear.before].after = ear.after;
        ears_[ear.after].before = ear.before;
        start_ = ears_[ear.after].after;
        waiting = --left_ + 1;
    }
    return 1;
}

zResult HolePatch::link() {
    struct Side {
        z32s low, high, triangle, edge;
    };
    Buffer<Side> sides;
    TRY(sides.reserve(3 * triangles.size()));
    for (z32s i = 0; i < z32s(triangles.size()); ++i)
        for (z32s edge = 0; edge < 3; ++edge) {
            const auto [low, high] =
                std::minmax({triangles[i].corners[edge], triangles[i].corners[(edge + 1) % 3]});
            TRY(sides.append({low, high, i, edge}));
        }
    std::sort(sides.begin(), sides.end(), [](const Side& a, const Side& b) {
        return std::tie(a.low, a.high, a.triangle) < std::tie(b.low, b.high, b.triangle);
    });
    for (z64s i = 1; i < sides.size(); ++i) {
        const Side &a = sides[i - 1], &b = sides[i];
        if (a.low != b.low || a.high != b.high) continue;
        triangles[a.triangle].neighbours[a.edge] = b.triangle;
        triangles[b.triangle].neighbours[b.edge] = a.triangle;
    }
    return 1;
}

bool HolePatch::hasEdge(z32s a, z32s b) const {
    return std::max(a, b) < border.size() && (border[a] == border[b] || mesh_.hasEdge(border[a], border[b]));
}

void HolePatch::setNeighbour(z32s triangle, z32s from, z32s neighbour) {
    if (triangle < 0) return;
    for (z32s edge = 0; edge < 3; ++edge)
        if (triangles[triangle].corners[edge] == from) triangles[triangle].neighbours[edge] = neighbour;
}

// Takes the other diagonal of two triangles when the angles that face the edge add up to more than 180
// degrees.
bool HolePatch::turnEdge(z32s first, z32s edge) {
    const Triangle t = triangles[first];
    const z32s second = t.neighbours[edge];
    if (second < 0) return false;
    const Triangle u = triangles[second];
    const z32s a = t.corners[edge], b = t.corners[(edge + 1) % 3], c = t.corners[(edge + 2) % 3];
    const z32s other = u.corners[0] == b ? 0 : u.corners[1] == b ? 1 : 2; // its edge from b to a
    const z32s d = u.corners[(other + 2) % 3];

    const auto side = [&](z32s from, z32s to) { return points[to] - points[from]; };
    const zPoint3d64f faceC = cross(side(c, a), side(c, b)), faceD = cross(side(d, b), side(d, a));
    const z64f sineC = lengthOf(faceC), sineD = lengthOf(faceD);
    const z64f cosineC = dot(side(c, a), side(c, b)), cosineD = dot(side(d, a), side(d, b));
    const z64f size = std::hypot(sineC, cosineC) * std::hypot(sineD, cosineD);
    if (!(sineC * cosineD + cosineC * sineD < -1e-9 * size)) return false;
    const zPoint3d64f face = faceC + faceD;
    if (!(dot(cross(side(c, a), side(c, d)), face) > 0) || !(dot(cross(side(d, b), side(d, c)), face) > 0) ||
        hasEdge(c, d))
        return false;

    const z32s acrossBC = t.neighbours[(edge + 1) % 3], acrossCA = t.neighbours[(edge + 2) % 3];
    const z32s acrossAD = u.neighbours[(other + 1) % 3], acrossDB = u.neighbours[(other + 2) % 3];
    triangles[first] = {{c, a, d}, {acrossCA, acrossAD, second}};
    triangles[second] = {{d, b, c}, {acrossDB, acrossBC, first}};
    setNeighbour(acrossAD, d, first);
    setNeighbour(acrossBC, c, second);
    return true;
}

void HolePatch::turnEdges() {
    bool isTurned = true;
    for (z32s pass = 0; isTurned && pass < 100; ++pass) {
        isTurned = false;
        for (z32s i = 0; i < z32s(triangles.size()); ++i)
            for (z32s edge = 0; edge < 3; ++edge) isTurned |= turnEdge(i, edge);
    }
}

zResult HolePatch::refine(z64f distance) {
    const z64s most = 50 * border.size();
    for (z64s before = 0; before != points.size() && points.size() < most;) {
        before = points.size();
        const z32s count = z32s(triangles.size());
        for (z32s i = 0; i < count; ++i) {
            const Triangle t = triangles[i];
            const auto [a, b, c] = t.corners;
            const zPoint3d64f middle = 1. / 3 * (points[a] + points[b] + points[c]);
            const z64f nearest = std::min(
                {lengthOf(points[a] - middle), lengthOf(points[b] - middle), lengthOf(points[c] - middle)});
            if (!(1.4142135623730951 * nearest > distance)) continue;
            const z32s point = z32s(points.size()), second = z32s(triangles.size()), third = second + 1;
            TRY(points.append(middle));
            TRY(sources.append({a, b, c}));
            triangles[i] = {{a, b, point}, {t.neighbours[0], second, third}};
            TRY(triangles.append({{b, c, point}, {t.neighbours[1], third, i}}));
            TRY(triangles.append({{c, a, point}, {t.neighbours[2], i, second}}));
            setNeighbour(t.neighbours[1], c, second);
            setNeighbour(t.neighbours[2], a, third);
        }
        turnEdges();
    }
    return 1;
}
