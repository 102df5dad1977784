#include "MeshData/Meshes.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdDeviation.h"

namespace {

// Percentiles and histogram of values that are multiples of 0.01 mm. Every fifth vertex has none.
struct Distribution {
    explicit Distribution(z32s (*valueAt)(z32s)) : mesh(gridMesh(25, 20, [](z32s, z32s) { return 0; })) {
        RvoGeomBcd_SetScale(mesh, {1, 1, 0.01});
        const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
        for (z32s i = 0; i < 500; ++i) points[i] = {valueAt(i), 0, 0, 0, i % 5 ? 8 : -1};
        EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        EXPECT_EQ(RvoGeomBcd_AddDeviationStatics(mesh, item), 1);
        bins = items<zPoint3d32f>(mesh->DeviationHistogram);
        percentiles = itemsOf<z32f>(RvoElementItem_ExtraParams(item));
    }
    Owned<RvoGeomBcd> mesh;
    Owned<RvoElementItem> item;
    Items<zPoint3d32f> bins;
    Items<z32f> percentiles;
};

TEST(DeviationHistogramTest, HasABinForEachStep) {
    const Distribution d([](z32s i) { return i % 9 - 3; });
    ASSERT_EQ(d.bins.count, 10);
    EXPECT_NEAR(d.bins[0].x, -0.04, 1e-6);
    EXPECT_NEAR(d.bins[9].x, 0.05, 1e-6);
    EXPECT_EQ(d.bins[0].y, 0);
    EXPECT_NEAR(d.bins[4].y, 400 / 9.0, 2); // value 0
    EXPECT_NEAR(d.bins[9].z, 100 * 400 / 401.0, 1e-4);
    ASSERT_EQ(d.percentiles.count, 21);
    EXPECT_NEAR(d.percentiles[10], 0.010, 0.001); // the middle of -3 to 5 steps
    const auto curvatures = items<z32f>(RvoGeomBcd_VertexCurvature(d.mesh));
    EXPECT_EQ(curvatures[5], 0);
    EXPECT_NEAR(curvatures[8], 0.05, 1e-6);
}

// The others lie evenly between 0 and 499 steps.
TEST(DeviationHistogramTest, KeepsItsPercentilesBesideStrays) {
    for (const bool hasStrays : {false, true}) {
        const Distribution d = hasStrays ? Distribution([](z32s i) {
            return i == 1 ? -90000 : i == 2 ? 700000 : i;
        })
                                         : Distribution([](z32s i) { return i; });
        for (const z32s percentile : {2, 6, 10, 14, 18})
            EXPECT_NEAR(d.percentiles[percentile], 0.01 * 500 * percentile / 20, 0.03);
    }
}

TEST(DeviationHistogramTest, WidensItsBinsForLargeRanges) {
    const Distribution d([](z32s i) { return i == 1 ? -1000 : i == 2 ? 1500 : i % 5 ? i : 100000; });
    ASSERT_EQ(d.bins.count, 1000);
    EXPECT_EQ(d.bins[1].y, 1);
    EXPECT_EQ(d.bins[999].y, 1);
    EXPECT_NEAR(d.bins[1].x, -10, 1e-4);
    EXPECT_NEAR(d.bins[999].x, 15, 1e-3);
    EXPECT_NEAR(d.percentiles[10], 2.5, 0.05);
}

TEST(DeviationHistogramTest, CopesWithoutValues) {
    const Distribution d([](z32s) { return 1; });
    for (RvoBcdViewPoint& point : items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(d.mesh))) point.State = 0;
    EXPECT_EQ(RvoGeomBcd_AddDeviationStatics(d.mesh, d.item), 1);
    EXPECT_EQ(itemsOf<z32f>(RvoElementItem_ExtraParams(d.item)).count, 21);
}

}
