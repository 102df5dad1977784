// Models of parts as CAD programs write them: closed, with all points on the edges.
//
// A part is drawn from above, as faces side by side, each with its outline and holes at their heights. Sides
// go down to the face next to them, or to z = 0.
#pragma once

#include "MeshData/Meshes.h"

#include <algorithm>
#include <numbers>
#include <set>

using Ring = std::vector<zPoint3d64f>; // counter-clockwise from above

inline Ring circle(zPoint3d64f centre, z64f radius, z32s corners = 48) {
    Ring ring;
    for (z32s i = 0; i < corners; ++i) {
        const z64f turn = 2 * std::numbers::pi * i / corners;
        ring.push_back(centre + radius * zPoint3d64f{std::cos(turn), std::sin(turn), 0});
    }
    return ring;
}
inline Ring roundedBox(zPoint3d64f low, zPoint3d64f high, z64f radius) { // at the height of `high`
    Ring ring;
    for (const zPoint3d64f p : circle({}, radius, 24)) {
        const z64f right =
            p.x > 1e-9 || (std::abs(p.x) <= 1e-9 && p.y > 0) ? high.x - radius : low.x + radius;
        const z64f upper =
            p.y > 1e-9 || (std::abs(p.y) <= 1e-9 && p.x > 0) ? high.y - radius : low.y + radius;
        ring.push_back({right + p.x, upper + p.y, high.z});
    }
    return ring;
}
inline Ring hullOf(Ring points) {
    std::ranges::sort(points,
                      [](zPoint3d64f a, zPoint3d64f b) { return a.x < b.x || (a.x == b.x && a.y < b.y); });
    Ring hull;
    for (z32s side = 0; side < 2; ++side, std::ranges::reverse(points)) {
        const z64u first = hull.size();
        for (const zPoint3d64f p : points) {
            while (hull.size() > first + 1 &&
                   cross(hull.back() - hull[hull.size() - 2], p - hull.back()).z <= 1e-9)
                hull.pop_back();
            hull.push_back(p);
        }
        hull.pop_back();
    }
    return hull;
}
inline Ring lifted(Ring ring, z64f way) {
    for (zPoint3d64f& p : ring) p.z += way;
    return ring;
}

class PartModel {
public:
    void addFace(Ring outline, std::vector<Ring> holes = {}) {
        const auto addEdges = [&](const Ring& ring) {
            for (z64u i = 0; i < ring.size(); ++i) {
                const zPoint3d64f from = ring[i], to = ring[(i + 1) % ring.size()];
                edges_[{placeOf(from), placeOf(to)}] = {from.z, to.z};
                heights_[placeOf(from)].insert({0, from.z});
            }
        };
        addEdges(outline);
        for (Ring& hole : holes) std::ranges::reverse(hole), addEdges(hole);
        while (!holes.empty()) joinNearest(outline, holes);
        triangulate(outline);
    }
    // Between two rings with as many corners; `inner` is the higher one on a boss.
    void addStrip(const Ring& outer, const Ring& inner) {
        for (z64u i = 0; i < outer.size(); ++i) {
            const z64u next = (i + 1) % outer.size();
            addFace({outer[i], outer[next], inner[next], inner[i]});
        }
    }
    // A bore through a face at this height, with a chamfer. Returns the hole in the face.
    Ring addBore(zPoint3d64f centre, z64f radius, z64f chamfer) {
        const Ring rim = circle(centre, radius + chamfer);
        addStrip(rim, lifted(circle(centre, radius), -chamfer));
        return rim;
    }
    // With a chamfer and a bore. Returns where it stands.
    Ring addBoss(zPoint3d64f top, z64f radius, z64f bore, z64f chamfer) {
        const Ring foot = lifted(circle(top, radius), -chamfer), rim = circle(top, radius - chamfer);
        addStrip(foot, rim);
        if (bore > 0)
            addFace(rim, {addBore(top, bore, chamfer)});
        else
            addFace(rim);
        return foot;
    }
    // Around a rounded box, with a chamfer at its outside. Returns the box.
    Ring addRim(zPoint3d64f low, zPoint3d64f high, z64f radius, z64f chamfer, const Ring& inner) {
        const Ring outer = roundedBox(low, high, radius);
        const Ring top = roundedBox({low.x + chamfer, low.y + chamfer, 0},
                                    {high.x - chamfer, high.y - chamfer, high.z}, radius - chamfer);
        addStrip(lifted(outer, -chamfer), top);
        addFace(top, {inner});
        return outer;
    }

    Owned<RvoGeomBcd> mesh() const {
        std::vector<zPoint3d32f> vertices;
        std::vector<RvoBcdFacet> facets;
        std::map<std::tuple<z32f, z32f, z32f>, z32s> known;
        const auto cornerOf = [&](zPoint3d64f p) {
            const zPoint3d32f at = toFloat(p);
            const auto [entry, isNew] = known.try_emplace({at.x, at.y, at.z}, z32s(vertices.size()));
            if (isNew) vertices.push_back(at);
            return entry->second;
        };
        const auto add = [&](zPoint3d64f a, zPoint3d64f b, zPoint3d64f c) {
            const RvoBcdFacet f = {cornerOf(a), cornerOf(b), cornerOf(c)};
            if (f.a != f.b && f.b != f.c && f.c != f.a) facets.push_back(f);
        };
        for (const auto& [a, b, c] : triangles_) {
            add(a, b, c);
            add({a.x, a.y, 0}, {c.x, c.y, 0}, {b.x, b.y, 0});
        }
        for (const auto& [edge, top] : edges_) {
            const auto& [from, to] = edge;
            const auto other = edges_.find({to, from});
            const std::pair<z64f, z64f> bottom = other == edges_.end()
                                                     ? std::pair(0., 0.)
                                                     : std::pair(other->second.second, other->second.first);
            const std::vector<zPoint3d64f> left = pointsAt(from, bottom.first, top.first),
                                           right = pointsAt(to, bottom.second, top.second);
            for (z64u i = 0, k = 0; i + 1 < left.size() || k + 1 < right.size();)
                if (k + 1 >= right.size() || (i + 1 < left.size() && left[i + 1].z < right[k + 1].z))
                    add(left[i], right[k], left[i + 1]), ++i;
                else
                    add(left[i], right[k], right[k + 1]), ++k;
        }
        Owned<RvoGeomBcd> mesh = meshOf(vertices, facets);
        EXPECT_EQ(RvoGeomBcd_UpdateNormal(mesh), 1);
        return mesh;
    }

private:
    using Place = std::pair<z64f, z64f>;
    static Place placeOf(zPoint3d64f p) { return {std::round(p.x * 1e6) / 1e6, std::round(p.y * 1e6) / 1e6}; }

    // Where a side starts and ends there, and where others meet it. None when it goes up instead.
    std::vector<zPoint3d64f> pointsAt(Place place, z64f low, z64f high) const {
        std::vector<zPoint3d64f> points;
        for (const z64f z : heights_.at(place))
            if (z >= low && z <= high) points.push_back({place.first, place.second, z});
        return points;
    }
    static void joinNearest(Ring& outline, std::vector<Ring>& holes) {
        z64u from = 0, hole = 0, to = 0;
        z64f least = 1e30;
        for (z64u h = 0; h < holes.size(); ++h)
            for (z64u i = 0; i < outline.size(); ++i)
                for (z64u k = 0; k < holes[h].size(); ++k)
                    if (const z64f way = lengthOf(outline[i] - holes[h][k]); way < least)
                        least = way, from = i, hole = h, to = k;
        Ring& ring = holes[hole];
        std::rotate(ring.begin(), ring.begin() + z64s(to), ring.end());
        ring.push_back(ring[0]);
        ring.push_back(outline[from]);
        outline.insert(outline.begin() + z64s(from) + 1, ring.begin(), ring.end());
        holes.erase(holes.begin() + z64s(hole));
    }
    void triangulate(Ring ring) { // cuts off one ear after the other
        const auto areaOf = [](zPoint3d64f a, zPoint3d64f b, zPoint3d64f c) { return cross(b - a, c - a).z; };
        for (z64u i = 0, tried = 0; ring.size() > 3 && tried <= ring.size(); ++tried) {
            i %= ring.size();
            const zPoint3d64f a = ring[i], b = ring[(i + 1) % ring.size()], c = ring[(i + 2) % ring.size()];
            const bool isEar = areaOf(a, b, c) > 1e-9 && std::ranges::none_of(ring, [&](zPoint3d64f p) {
                                   return placeOf(p) != placeOf(a) && placeOf(p) != placeOf(b) &&
                                          placeOf(p) != placeOf(c) && areaOf(a, b, p) >= -1e-9 &&
                                          areaOf(b, c, p) >= -1e-9 && areaOf(c, a, p) >= -1e-9;
                               });
            if (!isEar) {
                ++i;
                continue;
            }
            triangles_.push_back({a, b, c});
            ring.erase(ring.begin() + z64s((i + 1) % ring.size()));
            tried = 0;
        }
        EXPECT_EQ(ring.size(), 3);
        triangles_.push_back({ring[0], ring[1], ring[2]});
    }

    std::vector<std::array<zPoint3d64f, 3>> triangles_;              // of the faces
    std::map<std::pair<Place, Place>, std::pair<z64f, z64f>> edges_; // with the heights of both ends
    std::map<Place, std::set<z64f>> heights_;
};
