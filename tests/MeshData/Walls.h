// Parts with upright walls, to be cut by planes.
#pragma once

#include "MeshData/Meshes.h"

#include <numbers>
#include <random>

using Outline = std::vector<zPoint3d64f>; // counter-clockwise, closed

inline Outline circle(z64f radius, z32s corners = 2000, zPoint3d64f centre = {}) {
    Outline outline;
    for (z32s i = 0; i < corners; ++i) {
        const z64f turn = 2 * std::numbers::pi * i / corners;
        outline.push_back(centre + zPoint3d64f{radius * std::cos(turn), radius * std::sin(turn), 0});
    }
    return outline;
}
inline Outline rectangle(z64f x, z64f y, z64f degrees = 0, z32s parts = 1) {
    const zPoint3d64f corners[] = {{-x, -y, 0}, {x, -y, 0}, {x, y, 0}, {-x, y, 0}};
    const RvoTransform3D turn = aboutZ(degrees * radiansPerDegree);
    Outline outline;
    for (z32s side = 0; side < 4; ++side)
        for (z32s i = 0; i < parts; ++i)
            outline.push_back(vectorToOuter(
                turn, corners[side] + z64f(i) / parts * (corners[(side + 1) % 4] - corners[side])));
    return outline;
}

// Upright walls over the outlines from z = -2 to 2 with vertices on five levels. The second outline on is a
// hole. Without `end` the walls are closed; else they leave out their facets from this share of the outline
// on. Vertices are off by `noise`.
inline Owned<RvoGeomBcd> walls(const std::vector<Outline>& outlines, const RvoTransform3D& pose, z64f end = 1,
                               z64f noise = 0) {
    std::mt19937 random(7);
    std::normal_distribution<z64f> miss(0, 1);
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets;
    for (const Outline& outline : outlines) {
        const z32s first = z32s(vertices.size()), count = z32s(outline.size());
        for (z32s level = 0; level < 5; ++level)
            for (zPoint3d64f p : outline) {
                p.z = level - 2;
                if (noise > 0) p += noise * zPoint3d64f{miss(random), miss(random), 0};
                vertices.push_back(toFloat(pointToOuter(pose, p)));
            }
        for (z32s level = 0; level < 4; ++level)
            for (z32s i = 0; i < z32s(end * count); ++i) {
                const z32s a = first + level * count + i, b = first + level * count + (i + 1) % count;
                RvoBcdFacet pair[] = {{a, b, b + count}, {a, b + count, a + count}};
                for (RvoBcdFacet& facet : pair) {
                    if (&outline != &outlines[0]) std::swap(facet.b, facet.c);
                    facets.push_back(facet);
                }
            }
    }
    return meshOf(vertices, facets);
}
