#include "Utilities/Files/RvoFileNames.h"
#include "Library.h"
#include "Scratch.h"

namespace {

class FileNamesTest : public testing::Test {
protected:
    // The name that a mesh file gets in the folder.
    std::string meshName(const char* core, z32s count) {
        zText256 path = "unset";
        EXPECT_EQ(RvoGeomCommon_SetOutputBcdFileName(path, sizeof path, folder.c_str(), core, count), 1);
        return std::filesystem::path(path).lexically_relative(folder).string();
    }
    std::string indexedName(const char* name, z32s count) {
        zText256 path;
        zStrCopy(path, sizeof path, name);
        EXPECT_EQ(RvoGeomCommon_SetOutputIndexFileName(path, sizeof path, folder.c_str(), count), 1);
        return std::filesystem::path(path).lexically_relative(folder).string();
    }

    const Scratch scratch;
    const std::string folder = scratch.path("new/out");
};

TEST_F(FileNamesTest, TakesTheFirstFreeName) {
    EXPECT_EQ(meshName(nullptr, 0), "output.bcd");
    EXPECT_EQ(meshName("", 5), "output.bcd");
    EXPECT_EQ(meshName("d:/scans/part.stl", 5), "part.bcd");
    scratch.write("new/out/part.bcd", "");
    EXPECT_EQ(meshName("part", 0), "part.bcd"); // to be overwritten
    EXPECT_EQ(meshName("part", 5), "part_000.bcd");
    for (int i = 0; i < 123; ++i) {
        char name[32];
        std::snprintf(name, sizeof name, "new/out/part_%03d.bcd", i);
        scratch.write(name, "");
    }
    EXPECT_EQ(meshName("part", 200), "part_123.bcd");
    EXPECT_EQ(meshName("part", 5), "part_000.bcd"); // none is free

    EXPECT_EQ(indexedName("c:\\in\\part.bcd", 200), "part_123.bcd");
    EXPECT_EQ(indexedName("maps/a.b.omc", 3), "a.b.omc");
    scratch.write("new/out/plain", "");
    EXPECT_EQ(indexedName("plain", 3), "plain_000");
}

TEST_F(FileNamesTest, TellsWhenThereIsNoFolder) {
    scratch.write("file", "");
    const std::string impossible = scratch.path("file/folder");
    zText256 path;
    EXPECT_EQ(RvoGeomCommon_SetOutputBcdFileName(path, sizeof path, impossible.c_str(), "part", 5), 0);
    EXPECT_EQ(std::filesystem::path(path), std::filesystem::path(impossible) / "part.bcd"); // to tell of it
    EXPECT_EQ(RvoGeomCommon_SetOutputIndexFileName(path, sizeof path, impossible.c_str(), 0), 0);
    EXPECT_EQ(std::filesystem::path(path), std::filesystem::path(impossible) / "part.bcd");
    zText32 small = "part.omc";
    EXPECT_NE(RvoGeomCommon_SetOutputIndexFileName(small, 12, folder.c_str(), 5), 1); // never a cut path
}

TEST_F(FileNamesTest, NamesReports) {
    zText256 path;
    EXPECT_EQ(RvoGeomCommon_SetCalibrationReportName(folder.c_str(), path, sizeof path), 1);
    EXPECT_TRUE(std::filesystem::is_directory(folder));
    const std::string name = std::filesystem::path(path).filename().string();
    EXPECT_EQ(name.substr(0, 20), "CalibrationReport_20");
    EXPECT_EQ(name.size(), std::string("CalibrationReport_20250131_235959.csv").size());

    zText32 core = "old";
    RvoGeomCommon_SetCoreName(core, sizeof core, "");
    EXPECT_STREQ(core, "");
    zStrCopy(core, sizeof core, "run7"); // names are often set to what they are
    RvoGeomCommon_SetCoreName(core, sizeof core, core);
    EXPECT_STREQ(core, "run7");
    char old[] = "c:/a/b\\c";
    RvoGeomCommon_ResetOldPath(old);
    EXPECT_STREQ(old, "c:\\a\\b\\c");
}

}
