#if !defined(_WIN32) // where drive c is a folder of the test's own
#include "Utilities/Files/RvoDebug.h"
#include "Library.h"
#include "Scratch.h"

#include "Utilities/Files/RvoFileNames.h"

#include <cstdlib>

namespace {

class DebugTest : public testing::Test {
protected:
    DebugTest() { setenv("SXL_ROOT", scratch.path().c_str(), 1); }
    ~DebugTest() override { unsetenv("SXL_ROOT"); }

    std::string log() const { return scratch.read("c/temp/RvoElementTool.Log"); }

    const Scratch scratch;
};

TEST_F(DebugTest, WritesOnlyIntoAnExistingFolder) {
    EXPECT_EQ(RvoDebug_WriteLog(0, "%d", 1), 1);
    EXPECT_EQ(RvoDebug_ClearLog(), 1);
    EXPECT_FALSE(std::filesystem::exists(scratch.path("c")));
    EXPECT_EQ(RvoDebug_TempLogPathExists(), 1);
    EXPECT_EQ(RvoDebug_TempLogPathExists(), 1);
    RvoDebug_WriteLog(0, "a%sc", "b");
    EXPECT_EQ(log(), "abc\r\n");
    RvoDebug_WriteLog(1, "%s", std::string(300, 'x').c_str());
    const std::string line = log().substr(5);
    EXPECT_EQ(line.size(), 19u + 1 + 255 + 2);
    EXPECT_EQ(line[4], '.');
    EXPECT_EQ(line.substr(19, 2), "\tx");
    RvoDebug_ClearLog();
    EXPECT_EQ(log(), "");
}

TEST_F(DebugTest, WritesRecords) {
    RvoDebug_TempLogPathExists();
    const RvoTransform3D transform{1, 0, 0, 2.5, 0, 1, 0, -3, 0, 0, 1, 4};
    RvoDebug_WriteTransform3DLog(&transform);
    const RvoCoordinate coordinate{1, 2, 3, 4, 5, 6, 8};
    RvoDebug_WriteCoordinate(&coordinate);
    EXPECT_EQ(log(), "\r\n\t1.000000\t0.000000\t0.000000\t2.500000\r\n"
                     "\t0.000000\t1.000000\t0.000000\t-3.000000\r\n"
                     "\t0.000000\t0.000000\t1.000000\t4.000000\r\n\r\n"
                     "coordinate:\t1.000000\t2.000000\t3.000000\t4.000000\t5.000000\t6.000000\t8\r\n");
    RvoDebug_ClearLog();
    const RvoRegion3d region{{1, 2, 3}, {4, 5, 6}, 7};
    RvoDebug_WriteToolRegion(&region);
    EXPECT_EQ(log().substr(19), "\tRegion\r\n\r\n\t1.000000\t2.000000\t3.000000\r\n"
                                "\t4.000000\t5.000000\t6.000000\t7.000000\r\n");
    RvoDebug_ClearLog();
    const zPoint3d64f point{1, 2, 3};
    RvoDebug_WritePoint3d64f(&point);
    EXPECT_EQ(log().substr(19), "\tposition:\t1.000000\t2.000000\t3.000000\r\n");
}

TEST_F(DebugTest, NamesTemplates) {
    const std::pair<z32s, const char*> names[] = {
        {3, "part_03.zdat6"}, {10, "part_10.zdat6"}, {123, "part_23.zdat6"}};
    for (const auto& [index, name] : names) {
        zText256 path;
        EXPECT_EQ(RvoGeomCommon_TemplateFileName(path, sizeof path, "part", index), 1);
        EXPECT_EQ(path, std::string("c:/TeTools/Template/part/") + name);
    }
    EXPECT_TRUE(std::filesystem::is_directory(scratch.path("c/TeTools/Template/part")));
}

}
#endif
