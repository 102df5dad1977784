// What a scene's mesh is as a solid.
#pragma once

#include "Library.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "MeshData/RvoGeomBcd.h"
#include "Simulator/RvoSimulatorBcd.h"
#include "Utilities/Geometry/Vector.h"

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
    struct Edge { // from a vertex to one with a higher number
        z32s other, passes = 0, balance = 0, next;
    };
    std::vector<z32s> first(size_t(vertices.count), -1);
    std::vector<Edge> edges;
    const auto pass = [&](z32s from, z32s to) {
        z32s* place = &first[size_t(std::min(from, to))];
        while (*place >= 0 && edges[size_t(*place)].other != std::max(from, to))
            place = &edges[size_t(*place)].next;
        if (*place < 0) {
            *place = z32s(edges.size());
            edges.push_back({std::max(from, to), 0, 0, -1}); // `place` may be gone
            place = nullptr;
        }
        Edge& edge = place ? edges[size_t(*place)] : edges.back();
        ++edge.passes;
        edge.balance += from < to ? 1 : -1;
    };
    for (z64s i = firstFacet; i < RvoGeomBcd_FacetCount(mesh); ++i) {
        const RvoBcdFacet f = facets[i];
        const zPoint3d64f a = toDouble(vertices[f.a]), b = toDouble(vertices[f.b]),
                          c = toDouble(vertices[f.c]);
        const z64f part = dot(a, cross(b, c)) / 6;
        solid.volume += part;
        solid.centre += 0.25 * part * (a + b + c);
        pass(f.a, f.b);
        pass(f.b, f.c);
        pass(f.c, f.a);
        for (const zPoint3d64f& p : {a, b, c}) {
            solid.low = {std::min(solid.low.x, p.x), std::min(solid.low.y, p.y), std::min(solid.low.z, p.z)};
            solid.high = {std::max(solid.high.x, p.x), std::max(solid.high.y, p.y),
                          std::max(solid.high.z, p.z)};
        }
    }
    solid.centre = 1 / solid.volume * solid.centre;
    for (const Edge& edge : edges) solid.openEdges += edge.passes != 2 || edge.balance != 0;
    return solid;
}

class SceneTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoSimulator_Construct(simulator.out(), nullptr), 1);
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        settings().InputSizeX = settings().InputSizeY = 60; // coarse meshes
    }
    RvoGeomBcd* scene() { return RvoSimulator_BcdFile(simulator); }
    RvoSimulatorParameter& settings() { return *RvoSimulator_Parameter(simulator); }

    Owned<RvoSimulator> simulator;
    Owned<RvoElementItem> item;
};
