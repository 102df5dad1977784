// Which files a folder holds, and which one is selected.
#include "InputFixture.h"

namespace {

class InputFilesTest : public InputFilesFixture {
protected:
    void list(std::initializer_list<std::string> names) {
        for (const auto& entry : std::filesystem::directory_iterator(scratch.path())) remove(entry.path());
        for (const std::string& name : names) scratch.write(name, "x");
        ASSERT_EQ(RVOElementInputFiles_Setup(files), 1);
    }
    z32s count(z32s type) { return RVOElementInputFiles_FileCount(files, type); }
    z32s selected() { return RVOElementInputFiles_CurrentFileIndex(files); }
};

TEST_F(InputFilesTest, ListsTheFilesOfTheEnabledTypes) {
    const std::string longName = std::string(70, 'g') + ".omc";
    RVOElementInputFiles_SetInputFileType(files, 0x1FFFF & ~RvoInputFileType_Png);
    list({"A.OBJ", "b.Hmfs", "c.JPEG", "d.tif", "e.zdat6", "f.zdat", longName, "h", "i.png"});
    EXPECT_EQ(count(0), 6);
    EXPECT_EQ(count(RvoInputFileType_Obj), 1);
    EXPECT_EQ(count(RvoInputFileType_Zdat), 2);
    EXPECT_EQ(count(RvoInputFileType_Png), 0);
    EXPECT_EQ(count(3), 6);
    EXPECT_STREQ(RVOElementInputFiles_FileName(files, 2), "c.JPEG");
    EXPECT_EQ(RVOElementInputFiles_FileName(files, 6), nullptr);
    EXPECT_EQ(RVOElementInputFiles_FileName(files, -1), nullptr);

    // Long names are cut for the host only.
    EXPECT_EQ(RVOElementInputFiles_FileName(files, 5), std::string(63, 'g'));
    EXPECT_EQ(RVOElementInputFiles_GetCurrentFileIndex(files, ("d:\\other/" + longName).c_str()), 5);
    EXPECT_EQ(RVOElementInputFiles_SetCurrentFileIndex(files, 5), 1);
    EXPECT_EQ(RVOElementInputFiles_FileType(files), RvoInputFileType_Omc);
    EXPECT_TRUE(RVOElementInputFiles_PathNameExists(files));
    EXPECT_EQ(RVOElementInputFiles_GetCurrentFileIndex(files, std::string(63, 'g').c_str()), -1);

    EXPECT_EQ(RVOElementInputFiles_SetNextFileIndex(files), 1);
    EXPECT_EQ(selected(), 0);
    for (const z32s outside : {-1, 6, 0x7FFFFFFF}) {
        EXPECT_EQ(RVOElementInputFiles_SetCurrentFileIndex(files, outside), 1);
        EXPECT_EQ(RVOElementInputFiles_FileType(files), 0);
    }
    EXPECT_EQ(RVOElementInputFiles_SetCurrentFileName(files, "i.png"), 1); // not listed
    EXPECT_EQ(RVOElementInputFiles_FileType(files), RvoInputFileType_Png);

    RVOElementInputFiles_SetDataPath(files, scratch.path("gone").c_str());
    EXPECT_EQ(RVOElementInputFiles_Setup(files), 1);
    EXPECT_EQ(count(0), 0);
    EXPECT_STREQ(RVOElementInputFiles_FileName(files, 0), "A.OBJ");
    EXPECT_EQ(RVOElementInputFiles_SetNextFileIndex(files), 1);
    EXPECT_EQ(RVOElementInputFiles_FileType(files), 0);
}

TEST_F(InputFilesTest, TellsWhenTheFolderHasChanged) {
    const auto state = [&] {
        z32s value = -1;
        EXPECT_EQ(RVOElementInputFiles_DirectoryChangeState(files, &value), 1);
        return value;
    };
    list({"a.omc"});
    EXPECT_EQ(state(), 0);
    scratch.write("b", "x");
    EXPECT_EQ(state(), 2);
    RVOElementInputFiles_Setup(files);
    EXPECT_EQ(state(), 1);
}

TEST_F(InputFilesTest, ReportsStressTestsAndCalibrationFiles) {
    const auto canTest = [&] { return RvoGlobalParams_StressTestEditable(params); };
    list({"a.hmfs", "b.hmfs", "c.hmfs"});
    EXPECT_EQ(canTest(), 1);
    list({});
    EXPECT_EQ(canTest(), 1);
    list({"a.hmfs", "b.hmfs", "c.jpg"});
    EXPECT_EQ(canTest(), 0);

    Scratch settings;
    settings.write("CALIB.XML", "x");
    ASSERT_EQ(RvoGlobalParams_SetCalibFileName(params, settings.path("CALIB.XML").c_str()), 1);
    list({"a.xml", "b.omc", "calib.xml"});
    EXPECT_EQ(RvoGlobalParams_CalibFileCount(params), 2);
    EXPECT_EQ(RvoGlobalParams_CalibFileIndex(params), 1);
    list({"a.xml"});
    EXPECT_EQ(RvoGlobalParams_CalibFileIndex(params), -1);
}

TEST_F(InputFilesTest, GoesThroughTheFilesInAStressTest) {
    list({"a.xml", "b.xml", "c.xml"});
    RVOElementInputFiles_SetCurrentFileIndex(files, 0);
    EXPECT_EQ(RVOElementInputFiles_Update(files, surface), 0);
    EXPECT_EQ(selected(), 0);
    EXPECT_EQ(message(), "Loading the file failed: \"a.xml\".");
    RvoGlobalParams_SetStartStressTest(params, 1);
    for (const z32s next : {1, 2, 0}) {
        EXPECT_EQ(RVOElementInputFiles_Update(files, surface), 0);
        EXPECT_EQ(selected(), next);
    }
}

TEST_F(InputFilesTest, SwitchesTheOutputOnThatSuitsTheFile) {
    struct {
        const char* name;
        z32s arrays;
        std::vector<z32s> used; // mesh, surface, points, heights, raw surface, profile, image, images
    } const cases[] = {
        {"a.omc", 1, {0, 1, 0, 0, 0, 0, 0, 0}},  {"a.stl", 0, {1, 0, 0, 0, 0, 0, 0, 0}},
        {"a.png", 0, {0, 0, 0, 0, 0, 0, 1, 0}},  {"a.hmfs", 0, {0, 1, 0, 0, 0, 0, 0, 0}},
        {"a.hmfs", 1, {0, 0, 0, 1, 0, 0, 0, 0}}, {"a.pcfs", 0, {0, 0, 1, 0, 0, 0, 0, 0}},
        {"a.pcfs", 1, {0, 0, 0, 0, 1, 0, 0, 0}}, {"a.csv", 0, {0, 0, 0, 0, 0, 0, 0, 0}},
        {"a.pro", 0, {0, 0, 0, 0, 0, 1, 0, 0}},
    };
    const auto& block = params->block;
    for (const bool imports : {false, true})
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name);
            list({c.name});
            RvoGlobalParams_SetProfileRecordingMode(params, imports ? RvoCommand_ImportTransform
                                                                    : RvoCommand_SurfaceTransform);
            RvoGlobalParams_SetEnableUseArrayedData(params, c.arrays);
            RvoGlobalParams_SetUseSurfaceOutputBmp(params, 0);
            RvoGlobalParams_ResetOutputSurface(params);
            EXPECT_EQ(RVOElementInputFiles_SetCurrentFileIndex(files, 0), 1);
            const std::vector<z32s> used = {block.MeshOutputUsed,       block.SurfaceOutputTransUsed,
                                            block.PointCloudOutputUsed, block.UseArrayedHeightmap,
                                            block.UseArrayedRawSurface, block.ProfileOutputTransUsed,
                                            block.UseSurfaceOutputBmp,  block.UseArrayedOutputBmp};
            EXPECT_EQ(used, imports ? c.used : std::vector<z32s>(8));
        }
    RvoGlobalParams_SetProfileOutputTransEditable(params, 1); // now it is the host's
    list({"a.omc"});
    RVOElementInputFiles_SetCurrentFileIndex(files, 0);
    EXPECT_EQ(block.SurfaceOutputTransUsed, 1);
    EXPECT_EQ(block.ProfileOutputTransUsed, 1);
}

TEST_F(InputFilesTest, TakesTheSettingsOfAnotherList) {
    list({"a.omc", "b.omc"});
    RVOElementInputFiles_SetReferenceDistance(files, 25.4);
    Scratch folder;
    folder.write("c.omc", "x");
    Owned<RVOElementInputFiles> other;
    ASSERT_EQ(RVOElementInputFiles_Construct(other.out(), nullptr), 1);
    RVOElementInputFiles_SetDataPath(other, folder.path().c_str());
    EXPECT_EQ(RVOElementInputFiles_Assign(other, files), 1);
    EXPECT_EQ(RVOElementInputFiles_ReferenceDistance(other), 25.4);
    EXPECT_EQ(RVOElementInputFiles_FileCount(other, 0), 1);
    EXPECT_STREQ(RVOElementInputFiles_FileName(other, 0), "c.omc");
}

}
