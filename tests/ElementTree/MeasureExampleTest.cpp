// The example that hosts start from, and what they do next: many jobs after each other and at once.
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/Job.h"
#include "ElementTree/RVOElementGroups.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "MeasureFeature/RvoElemFeature.h"
#include "Scratch.h"
#include "SurfaceGeometry/Files/RvoGeomBitmap.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Names/RvoCommand.h"

#define SXL_LIB_H // the library's own headers, which stand above, declare the same
#define main runExample
#include "../../examples/measure.cpp"
#undef main

#include <algorithm>
#ifdef __GLIBC__
#include <malloc.h>
#endif
#include <map>
#include <sstream>
#include <thread>

namespace {

// Moves into a folder of the test's own: the example writes where it runs.
class MeasureExample : public testing::Test {
protected:
    MeasureExample() { std::filesystem::current_path(scratch.path()); }
    ~MeasureExample() override { std::filesystem::current_path(before); }

    const std::filesystem::path before = std::filesystem::current_path();
    Scratch scratch;
};

// What is printed behind each label: once for the new job, once for the stored one.
std::map<std::string, std::vector<double>> valuesIn(const std::string& printed) {
    std::map<std::string, std::vector<double>> values;
    std::istringstream lines(printed);
    for (std::string line; std::getline(lines, line);) {
        double value;
        if (line.size() > 22 && std::sscanf(line.c_str() + 22, "%lf", &value) == 1)
            values[line.substr(0, line.find("  "))].push_back(value);
    }
    return values;
}

// The face rises by 0.01 and has a step of 0.5 mm. Noise (2 um) and marks (3 um) leave about 14 um between
// the 0.3 and the 99.7 % point: sampled here from the same shape without the plane.
double flatnessOfShape() {
    std::mt19937 random(7);
    std::normal_distribution<double> noise(0, 0.002);
    std::uniform_real_distribution<double> phase(0, 6.283185307);
    std::vector<double> heights(200'000);
    for (double& height : heights) height = noise(random) + 0.003 * std::sin(phase(random));
    std::sort(heights.begin(), heights.end());
    return heights[size_t(0.997 * double(heights.size()))] - heights[size_t(0.003 * double(heights.size()))];
}

TEST_F(MeasureExample, PrintsTheShapeThatWasScanned) {
    testing::internal::CaptureStdout();
    EXPECT_EQ(runExample(1, nullptr), 0);
    const auto values = valuesIn(testing::internal::GetCapturedStdout());
    const double length = std::hypot(1, 0.01);
    const struct {
        const char* label;
        double value, tolerance;
    } cases[] = {{"Flatness1", flatnessOfShape(), 0.001}, {"Flatness2", flatnessOfShape(), 0.001},
                 {"Normal X1", -0.01 / length, 0.0001},   {"Normal Y2", 0, 0.0001},
                 {"Normal Z1", 1 / length, 0.0001},       {"Height Difference 1", 0.5 / length, 0.0005}};
    for (const auto& [label, value, tolerance] : cases) {
        SCOPED_TRACE(label);
        ASSERT_TRUE(values.contains(label));
        ASSERT_EQ(values.at(label).size(), 2u);
        EXPECT_NEAR(values.at(label)[0], value, tolerance);
        EXPECT_EQ(values.at(label)[0], values.at(label)[1]);
    }
    Owned<zImage> picture;
    ASSERT_EQ(zImage_Import(picture.out(), "measure.png", nullptr), 1);
    EXPECT_EQ(zImage_Width(picture), Scan::columns);
}

double stepOf(RvoElement* job, const Scan& scan) {
    feed(job, scan);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    return GetElement_FeatureValue(job, RvoElemFeature_Name(findFeature(job, "Height Difference 1")));
}

#ifdef __GLIBC__
// A lost block of 32 bytes a job would show.
TEST_F(MeasureExample, JobsLeaveNoMemoryBehind) {
    std::vector<short> heights(40 * 30);
    for (size_t i = 0; i < heights.size(); ++i) heights[i] = short(i % 3 + (i % 40 < 25 ? 0 : 500));
    const auto bytesAfter = [&](int rounds) {
        for (int round = 0; round < rounds; ++round) {
            Job job;
            RvoGlobalParams_SetJobQueueCount(job.params(), 1,
                                             0); // what ended threads cached counts as in use
            defineJob(job);
            RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, Scan::scale, {}, 40, 30, 0);
            EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
            EXPECT_EQ(RvoElement_Apply(job), 1);
        }
        return double(mallinfo2().uordblks);
    };
    const double before = bytesAfter(20);
    EXPECT_LT(bytesAfter(100) - before, 2000);
}
#endif

TEST_F(MeasureExample, JobsInTwoThreads) {
    const Scan flat = scanMilledFace();
    Scan steep = flat;
    for (int i = 0; i < Scan::rows * Scan::columns; ++i)
        if (i % Scan::columns >= 400 && steep.heights[i] != Scan::missing) steep.heights[i] += 1000;
    const auto measure = [](const Scan& scan, double step) {
        for (int round = 0; round < 5; ++round) {
            Job job;
            defineJob(job);
            EXPECT_NEAR(stepOf(job, scan), step, 0.0005);
        }
    };
    std::thread other(measure, std::cref(steep), 1.5);
    measure(flat, 0.5);
    other.join();
}

}
