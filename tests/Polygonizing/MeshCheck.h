// What a mesh of scans looks like: its borders, its area and how far it lies off the part.
#pragma once

#include "Library.h"

#include "MeshData/RvoGeomBcd.x.h"

#include <algorithm>
#include <cmath>
#include <ostream>
#include <unordered_map>
#include <vector>

struct MeshCheck {
    z64s facets = 0, borderEdges = 0,
         tangledEdges = 0; // in one facet; in more than two, or turned differently
    z64f borderLength = 0, area = 0;
    zPoint3d64f facing = {};          // the facets' normals, each as long as its area
    z64f volume = 0;                  // above 0: seen from the origin, the facets face outwards
    z64f worst = 0, rms = 0;          // of the vertices' distances from the part
    std::vector<zPoint3d64f> borders; // middles of the border's edges

    // distance(point) is that from the part's surface.
    template <class Distance> MeshCheck(RvoGeomBcd* mesh, Distance&& distance) {
        if (!mesh) return;
        const Items<zPoint3d32f> vertices = verticesOf(mesh);
        struct Uses {
            z32s forth = 0, back = 0;
        };
        std::unordered_map<z64u, Uses> edges;
        std::vector<bool> isUsed(size_t(vertices.count));
        for (const RvoBcdFacet facet : facetsOf(mesh)) {
            if (!isValid(facet, z32s(vertices.count))) continue;
            ++facets;
            const z32s corners[] = {facet.a, facet.b, facet.c};
            for (z32s i = 0; i < 3; ++i) {
                const z32s from = corners[i], to = corners[(i + 1) % 3];
                isUsed[size_t(from)] = true;
                Uses& uses = edges[z64u(std::min(from, to)) << 32 | z64u(std::max(from, to))];
                ++(from < to ? uses.forth : uses.back);
            }
            const auto at = [&](z32s i) { return toDouble(vertices[corners[i]]); };
            const zPoint3d64f normal = 0.5 * cross(at(1) - at(0), at(2) - at(0));
            area += lengthOf(normal);
            facing += normal;
            volume += dot(at(0), normal) / 3;
        }
        for (const auto& [edge, uses] : edges) {
            if (uses.forth > 1 || uses.back > 1) ++tangledEdges;
            if (uses.forth == uses.back) continue;
            const zPoint3d64f p = toDouble(vertices[z64s(edge >> 32)]),
                              q = toDouble(vertices[z64s(edge & 0xffffffff)]);
            ++borderEdges;
            borderLength += lengthOf(p - q);
            borders.push_back(0.5 * (p + q));
        }
        z64s count = 0;
        for (z64s i = 0; i < vertices.count; ++i) {
            if (!isUsed[size_t(i)]) continue;
            const z64f off = distance(toDouble(vertices[i]));
            worst = std::max(worst, std::abs(off));
            rms += off * off;
            ++count;
        }
        rms = std::sqrt(rms / z64f(std::max<z64s>(count, 1)));
    }
    template <class IsInside> z64s bordersIn(IsInside&& isInside) const {
        return std::count_if(borders.begin(), borders.end(), isInside);
    }
    friend std::ostream& operator<<(std::ostream& out, const MeshCheck& m) {
        return out << m.facets << " facets, border " << m.borderEdges << " edges, " << m.borderLength
                   << " mm, tangled " << m.tangledEdges << ", area " << m.area << ", worst " << m.worst
                   << ", rms " << m.rms;
    }
};
