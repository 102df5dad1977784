#include "MeshData/MeshFiles.h"

#include <cmath>
#include <map>

namespace {

const z64f fiveDegrees = std::cos(5 * radiansPerDegree);

std::vector<z32s> segmentsOf(RvoGeomBcd* mesh) {
    EXPECT_EQ(RvoGeomBcd_SetVertexNormal(mesh, 1), 1);
    EXPECT_EQ(RvoGeomBcd_CreateEdgeSegmentSurfaces(mesh, fiveDegrees), 1);
    std::vector<z32s> segments;
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) segments.push_back(records[i].Value);
    return segments;
}

// A roof whose edges run along columns 8 and 13. Its top is too small beside the slopes.
TEST(MeshSegmentTest, FindsSurfacesBetweenEdges) {
    const auto roof = [](z32s x, z32s) { return x < 8 ? x : x < 13 ? 8 : 8 - 2 * (x - 13); };
    const Owned<RvoGeomBcd> mesh = gridMesh(24, 12, roof);
    items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh))[44] = {5, 5, 9};
    const auto segments = segmentsOf(mesh);
    EXPECT_EQ(RvoGeomBcd_SegmentCount(mesh), 2);
    const auto facets = facetsOf(mesh);
    const auto vertices = verticesOf(mesh);
    for (size_t i = 0; i < facets.size(); ++i) {
        const auto [a, b, c] = facets[i];
        const z32f centre = (vertices[size_t(a)].x + vertices[size_t(b)].x + vertices[size_t(c)].x) / 3;
        const z32s expected = i == 44 ? -1 : centre > 13 ? 0 : centre < 8 ? 1 : -1;
        EXPECT_EQ(segments[i], expected) << i;
    }
    EXPECT_EQ(RvoGeomBcd_Range(mesh)->rangeMaximum, 2);
    EXPECT_EQ(RvoGeomBcd_HasPlatte(mesh), 1);
}

TEST(MeshSegmentTest, DropsSmallRegions) {
    const Owned<RvoGeomBcd> plate = gridMesh(6, 6, [](z32s x, z32s) { return 0.5 * x; });
    for (const z32s segment : segmentsOf(plate)) EXPECT_EQ(segment, 0);
    EXPECT_EQ(RvoGeomBcd_SegmentCount(plate), 1);

    const Owned<RvoGeomBcd> small = gridMesh(4, 4, [](z32s x, z32s) { return 0.5 * x; });
    for (const z32s segment : segmentsOf(small)) EXPECT_EQ(segment, -1);
    EXPECT_EQ(RvoGeomBcd_SegmentCount(small), 0);
    EXPECT_EQ(RvoGeomBcd_CreateEdgeSegmentSurfaces(emptyMesh(0, 0), fiveDegrees), 0);
}

// Areas from view points alone: label vertices with their areas, numbered in order.
TEST(MeshSegmentTest, KeepsTheLargestSegments) {
    const struct {
        std::vector<z32s> areas, numbers;
    } cases[] = {
        {{55, 100, 58, 60}, {3, 0, 2, 1}}, {{100, 25, 60, 30}, {0, -1, 1, 2}}, {{50, 50}, {0, 1}}, {{}, {}}};
    for (const auto& c : cases) {
        const Owned<RvoGeomBcd> mesh = gridMesh(5, 5, dunes);
        const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
        for (RvoBcdViewPoint& point : points) point.Y = -1;
        for (size_t i = 0; i < c.areas.size(); ++i) points[z64s(3 * i)] = {-1, c.areas[i], z32s(i), 0, 0};
        RvoGeomBcd_SetSegmentCount(mesh, z32s(c.areas.size()));
        ASSERT_EQ(RvoGeomBcd_SortSegment(mesh, 20), 1);
        for (size_t i = 0; i < c.areas.size(); ++i) EXPECT_EQ(points[z64s(3 * i)].Y, c.numbers[i]) << i;
    }
}

}
