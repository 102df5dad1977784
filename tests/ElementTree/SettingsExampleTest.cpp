// The example that user interfaces start from.
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/Job.h"
#include "ElementTree/RVOElementGroups.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "Scratch.h"
#include "Utilities/Names/RvoCommand.h"
#include "Utilities/Names/RVOElemUtilities.h"

#define SXL_LIB_H // the library's own headers, which stand above, declare the same
#define main runSettingsExample
#include "../../examples/settings.cpp"
#undef main

#include <sstream>

namespace {

std::vector<std::string> linesOf(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line) && !line.empty();) lines.push_back(line);
    return lines;
}

TEST(SettingsExample, KeepsItsSettingsInViewAndMeasuresWithThem) {
    const std::filesystem::path before = std::filesystem::current_path();
    const Scratch scratch;
    std::filesystem::current_path(scratch.path()); // it stores its job where it runs
    testing::internal::CaptureStdout();
    EXPECT_EQ(runSettingsExample(), 0);
    const std::string printed = testing::internal::GetCapturedStdout();
    std::filesystem::current_path(before);

    const std::string heading = "\nChanged:\n";
    const size_t change = printed.find(heading);
    ASSERT_NE(change, printed.npos);
    const auto shown = linesOf(printed), changed = linesOf(printed.substr(change + heading.size()));
    ASSERT_EQ(shown.size(), 3u) << printed;
    ASSERT_EQ(changed.size(), 3u) << printed;
    const char* const changes[][2] = {{"0.2 mm", "0.05 mm"}, {"off", "on"}};
    size_t seen = 0;
    for (size_t i = 0; i < shown.size(); ++i)
        for (const auto& [old, now] : changes)
            if (shown[i].ends_with(old)) {
                ++seen;
                EXPECT_EQ(changed[i], shown[i].substr(0, shown[i].size() - std::strlen(old)) + now);
            }
    EXPECT_EQ(seen, 2u) << printed;
    double flatness = 0; // of ripples that are 4 steps of 1 um high
    EXPECT_EQ(std::sscanf(printed.c_str() + printed.rfind("\nFlatness1 "), "\nFlatness1 %lf", &flatness), 1);
    EXPECT_NEAR(flatness, 0.004, 0.0005);
}

}
