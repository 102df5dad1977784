// For tests of calibration bodies.
#pragma once

#include "Scratch.h"
#include "Utilities/GeomChecks.h"

#include <map>
#include <set>
#include <utility>

// The volume inside a mesh whose facets run counter-clockwise seen from outside. Fails for one with holes.
inline z64f volumeOf(const zArrayList* vertices, const zArrayList* facets, const zArrayList* normals) {
    struct Facet {
        z32s corners[3];
    };
    const auto points = itemsOf<zPoint3d32f>(vertices);
    const auto triangles = itemsOf<Facet>(facets);
    const auto directions = itemsOf<zPoint3d32f>(normals);
    EXPECT_EQ(triangles.count, directions.count);
    std::map<std::pair<z32s, z32s>, z32s> edges; // how often each is passed, less the passes the other way
    z64f volume = 0;
    for (z64s i = 0; i < triangles.count; ++i) {
        const auto& c = triangles[i].corners;
        const zPoint3d64f p[] = {toDouble(points[c[0]]), toDouble(points[c[1]]), toDouble(points[c[2]])};
        const zPoint3d64f normal = cross(p[1] - p[0], p[2] - p[0]);
        volume += dot(p[0], normal) / 6;
        EXPECT_GE(dot(normal, toDouble(directions[i])), 0.999 * lengthOf(normal) - 1e-3) << "facet " << i;
        for (z32s k = 0; k < 3; ++k) {
            const z32s a = c[k], b = c[(k + 1) % 3];
            edges[std::minmax(a, b)] += a < b ? 1 : -1;
        }
    }
    for (const auto& [edge, passes] : edges) EXPECT_EQ(passes, 0) << edge.first << " to " << edge.second;
    return volume;
}

// Points that a coordinate measuring machine has taken of faces and spheres.
class CmmFile {
public:
    void addPoint(zPoint3d64f p) {
        char line[100];
        std::snprintf(line, sizeof line, "%d,%.5f,%.5f,%.5f\n", ++number_, p.x, p.y, p.z);
        text += line;
    }
    void endElement() { number_ = 0; }
    // 25 points within the quadrangle of four corners, of which one may lie beside it.
    void addFace(const zPoint3d64f* corners, zPoint3d64f beside = {}) {
        for (z32s i = 1; i < 6; ++i)
            for (z32s j = 1; j < 6; ++j) {
                const z64f u = i / 6., v = j / 6.;
                const zPoint3d64f place = (1 - u) * ((1 - v) * corners[0] + v * corners[1]) +
                                          u * ((1 - v) * corners[3] + v * corners[2]);
                addPoint(i == 4 && j == 2 ? place + beside : place);
            }
        endElement();
    }
    void addSphere(zPoint3d64f centre, z64f radius) {
        for (z32s i = 0; i < 24; ++i) {
            const z64f height = i / 24., turn = 2.4 * i, r = radius * std::sqrt(1 - height * height);
            addPoint(centre + zPoint3d64f{r * std::cos(turn), r * std::sin(turn), radius * height});
        }
        endElement();
    }

    std::string text;

private:
    z32s number_ = 0;
};
