// The example that joins two sensors.
#include "MeshData/RvoGeomBcd.x.h"
#include "Scratch.h"
#include "SxlLib.h.headers"

#define SXL_LIB_H // the library's own headers, which stand above, declare the same
#define main runJoinExample
#include "../../examples/join.cpp"
#undef main

TEST(JoinExample, MeasuresFromOneSensorToTheOtherAndStoresBoth) {
    const std::filesystem::path before = std::filesystem::current_path();
    const Scratch scratch;
    std::filesystem::current_path(scratch.path()); // it stores its mesh where it runs
    testing::internal::CaptureStdout();
    EXPECT_EQ(runJoinExample(), 0);
    const std::string printed = testing::internal::GetCapturedStdout();
    Owned<RvoElement> job;
    ASSERT_EQ(RvoElement_Construct(job.out(), nullptr), 1);
    EXPECT_EQ(RvoElement_LoadSTLFile(job, "join.stl", 0), 1);
    std::filesystem::current_path(before);

    double step = 0;
    EXPECT_EQ(std::sscanf(printed.c_str(), "Height Difference 1 %lf", &step), 1) << printed;
    EXPECT_NEAR(step, 0.5, 0.0005);
    z32s onLeft = 0, onRight = 0;
    for (const zPoint3d32f& at : verticesOf(RvoElement_MeasuredBcdFile(job))) {
        ASSERT_NEAR(at.z, heightOfBar(at.x, at.y), 0.002);
        ++(at.x < 35 ? onLeft : onRight);
    }
    EXPECT_EQ(onLeft, columns * rows);
    EXPECT_EQ(onRight, columns * rows);
}
