// What a scene's mesh is as a solid.
#pragma once

#include "Library.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "MeshData/RvoGeomBcd.h"
#include "Simulator/RvoSimulatorBcd.h"
#include "Utilities/Vector.h"

#include <algorithm>
#include <vector>

struct Solid {
    z64f volume = 0;
    zPoint3d64f centre = {}; // of the volume
    z64s openEdges = 0;      // that haven't one facet on either side
    zPoint3d64f low = {1e9, 1e9, 1e9}, high = {-1e9, -1e9, -1e9};
};

inline Solid solidOf(RvoGeomBcd* mesh, z64s firstFacet = 0) {
    Solid solid;
    if (!mesh) return solid;
    const auto vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const auto facets = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    std::vector<std::pair<z64s, int>> edges; // the ends, and the way
    for (z64s i = firstFacet; i < RvoGeomBcd_FacetCount(mesh); ++i) {
        const RvoBcdFacet f = facets[i];
        const zPoint3d64f a = toDouble(vertices[f.a]), b = toDouble(vertices[f.b]),
                          c = toDouble(vertices[f.c]);
        const z64f part = dot(a, cross(b, c)) / 6;
        solid.volume += part;
        solid.centre += 0.25 * part * (a + b + c);
        for (const auto& [from, to] : {std::pair(f.a, f.b), {f.b, f.c}, {f.c, f.a}})
            edges.push_back({z64s(std::min(from, to)) << 32 | std::max(from, to), from < to});
        for (const zPoint3d64f& p : {a, b, c}) {
            solid.low = {std::min(solid.low.x, p.x), std::min(solid.low.y, p.y), std::min(solid.low.z, p.z)};
            solid.high = {std::max(solid.high.x, p.x), std::max(solid.high.y, p.y),
                          std::max(solid.high.z, p.z)};
        }
    }
    solid.centre = 1 / solid.volume * solid.centre;
    std::sort(edges.begin(), edges.end());
    for (size_t i = 0; i < edges.size();) {
        size_t end = i;
        while (end < edges.size() && edges[end].first == edges[i].first) ++end;
        solid.openEdges += end - i != 2 || edges[i].second == edges[i + 1].second;
        i = end;
    }
    return solid;
}

class SceneTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoSimulator_Construct(simulator.out(), nullptr), 1);
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        settings().InputSizeX = settings().InputSizeY = 200; // coarse meshes
    }
    RvoGeomBcd* scene() { return RvoSimulator_BcdFile(simulator); }
    RvoSimulatorParameter& settings() { return *RvoSimulator_Parameter(simulator); }

    Owned<RvoSimulator> simulator;
    Owned<RvoElementItem> item;
};
