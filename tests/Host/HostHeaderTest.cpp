// The header for hosts against the library's own ones.
#include "MeshData/Meshes.h"
#include "Scratch.h"
#include "SxlLib.h.headers"

#include <cmath>
#include <vector>

extern "C" {
extern const z32s recordSizes[];
zResult measureStepHeight(const z16s* heights, z32s columns, z32s rows, double* height);
double meshArea(RvoGeomBcd* mesh);
z32s keepLargeParts(RvoGeomBcd* mesh, double leastShare);
int runCalibrateExample(void);
zResult planeHeight(RvoGeomBcd* mesh, z32s isHighest, double* height);
}

TEST(HostHeaderTest, RecordsHaveTheirSizes) {
    z32s index = 0;
#define RECORD(Name) EXPECT_EQ(recordSizes[index++], z32s(sizeof(Name))) << #Name;
#include "SxlLib.h.records"
#undef RECORD
    EXPECT_GT(index, 30);
}

TEST(HostHeaderTest, AProgramInCMeasuresAStep) {
    const z32s columns = 300, rows = 200;
    std::vector<z16s> heights(columns * rows);
    for (z32s i = 0; i < columns * rows; ++i)
        heights[i] = z16s(std::lround((i % columns < 180 ? 100 : 600) + 2 * std::sin(i * 1.3)));
    double height = 0;
    ASSERT_EQ(measureStepHeight(heights.data(), columns, rows, &height), 1);
    EXPECT_NEAR(height, 0.5, 0.001);
}

TEST(HostHeaderTest, AProgramInCMissesAStepThatIsntThere) {
    const z32s columns = 300, rows = 200;
    std::vector<z16s> heights(columns * rows, 100);
    double height = 7;
    EXPECT_LT(measureStepHeight(heights.data(), columns, rows, &height), 1);
    EXPECT_EQ(height, 7);
}

TEST(HostHeaderTest, AProgramInCReadsTheArraysOfAMesh) {
    const Owned<RvoGeomBcd> roof = gridMesh(5, 4, [](z32s x, z32s) { return 0.75 * std::abs(x - 2); });
    EXPECT_NEAR(meshArea(roof), 4 * 3 * 1.25, 1e-5);
}

TEST(HostHeaderTest, AProgramInCTakesAMeshApart) {
    const Owned<RvoGeomBcd> mesh = gridMesh(90, 60, [](z32s x, z32s) { return x < 40 ? 1.5 : 4; });
    for (const z32s side : {40, 5}) {
        const Owned<RvoGeomBcd> part = gridMesh(side, side, [](z32s, z32s) { return 20; });
        ASSERT_EQ(RvoGeomBcd_Add(mesh, part), 1);
    }
    EXPECT_EQ(keepLargeParts(mesh, 0.1), 2);
    EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 90 * 60 + 40 * 40);
    double height = 0;
    ASSERT_EQ(planeHeight(mesh, 1, &height), 1);
    EXPECT_NEAR(height, 20, 1e-4);
    ASSERT_EQ(planeHeight(mesh, 0, &height), 1);
    EXPECT_NEAR(height, 1.5, 1e-4);
}

TEST(HostHeaderTest, AProgramInCCalibratesASensorAndMeasuresWithIt) {
    const std::filesystem::path before = std::filesystem::current_path();
    const Scratch scratch;
    std::filesystem::current_path(scratch.path()); // it writes where it runs
    testing::internal::CaptureStdout();
    EXPECT_EQ(runCalibrateExample(), 0);
    const std::string printed = testing::internal::GetCapturedStdout();
    Owned<RvoElement> job;
    ASSERT_EQ(RvoElement_Construct(job.out(), nullptr), 1);
    EXPECT_EQ(RvoElement_LoadSTLFile(job, "bar.stl", 0), 1);
    std::filesystem::current_path(before);

    for (const auto& [label, truth] : {std::pair("X Offset1", 50.8), {"Roll1", 91}}) {
        const size_t line = printed.find(label);
        ASSERT_NE(line, printed.npos) << printed;
        EXPECT_NEAR(std::atof(printed.c_str() + line + 12), truth, 0.005) << printed;
    }
    const double height = 19.9 * std::cos(std::numbers::pi / 180);
    EXPECT_NEAR(meshArea(RvoElement_MeasuredBcdFile(job)), 4 * 40 * height, 40); // the edges are a little cut
}
