// Folders of images, and what the job reads of them.
#include "InputFixture.h"

#include "InputManage/RVOElementInputDirs.h"

namespace {

class InputDirsTest : public InputFixture {
protected:
    void SetUp() override {
        InputFixture::SetUp();
        for (const char* name : {"first", "second"}) std::filesystem::create_directory(scratch.path(name));
        ASSERT_EQ(RVOElementInputDirs_Construct(folders.out(), nullptr), 1);
        RVOElementInputDirs_SetGlobalParams(folders, params);
        RVOElementInputDirs_SetSurface(folders, surface);
        RVOElementInputDirs_SetDataPath(folders, scratch.path().c_str());
        RVOElementInputDirs_SetInputFileType(folders, 0x1FFFF);
    }
    void selectFolder(z32s index) {
        ASSERT_EQ(RVOElementInputDirs_Setup(folders), 1);
        ASSERT_EQ(RVOElementInputDirs_SetCurrentDirIndex(folders, index), 1);
    }
    z32s count(z32s type = 0) { return RVOElementInputDirs_CurrentFileCount(folders, type); }

    Owned<RVOElementInputDirs> folders;
};

TEST_F(InputDirsTest, ListsTheFilesOfTheSelectedFolder) {
    for (const char* name : {"a.JPG", "b.png", "c.tif", "d.txt", "e.stl"})
        scratch.write(std::string("second/") + name, "x");
    const auto isMarked = [&] {
        const z32s updated = RvoGlobalParams_Updated(params);
        RvoGlobalParams_SetUpdated(params, 0);
        return updated;
    };
    RvoGlobalParams_SetUpdated(params, 0);
    selectFolder(0);
    EXPECT_EQ(RVOElementInputDirs_DirCount(folders), 2);
    EXPECT_STREQ(RVOElementInputDirs_DirName(folders, 1), "second");
    EXPECT_EQ(RVOElementInputDirs_DirName(folders, 2), nullptr);
    EXPECT_EQ(count(), 0);
    EXPECT_FALSE(isMarked());
    selectFolder(1);
    EXPECT_EQ(count(), 2);
    EXPECT_EQ(count(RvoInputFileType_Jpg), 1);
    EXPECT_EQ(count(RvoInputFileType_Bmp), 0);
    EXPECT_EQ(count(RvoInputFileType_Stl), 2); // no type of its own
    EXPECT_EQ(count(3), 2);
    EXPECT_TRUE(isMarked());
    selectFolder(1);
    EXPECT_FALSE(isMarked());
    selectFolder(2);
    EXPECT_EQ(count(), 0);
    EXPECT_TRUE(isMarked());
    selectFolder(1);
    EXPECT_TRUE(isMarked());
    std::filesystem::remove_all(scratch.path("second"));
    EXPECT_EQ(RVOElementInputDirs_SetCurrentDirIndex(folders, 1), 1);
    EXPECT_EQ(count(), 0);
    EXPECT_FALSE(isMarked()); // until the folders are listed again

    RVOElementInputDirs_SetDataPath(folders, scratch.path("gone").c_str());
    EXPECT_EQ(RVOElementInputDirs_Setup(folders), 1);
    EXPECT_EQ(RVOElementInputDirs_DirCount(folders), 0);
    EXPECT_STREQ(RVOElementInputDirs_DirName(folders, 0), "first");
}

TEST_F(InputDirsTest, ReadsSingleImages) {
    writeImage("first/a.png", 10);
    scratch.write("first/b.png", "damaged");
    scratch.write("first/c.omc", "no image");
    selectFolder(0);
    EXPECT_EQ(RVOElementInputDirs_ReadImgage(folders, 0, 0), 1);
    EXPECT_EQ(greyOfCamera(), 10);
    EXPECT_EQ(RVOElementInputDirs_Imgage(folders), nullptr);
    EXPECT_EQ(RVOElementInputDirs_ReadImgage(folders, 3, 0), 0);
    EXPECT_EQ(greyOfCamera(), 10);
    EXPECT_EQ(RVOElementInputDirs_ReadImgage(folders, 1, 0), 0);
    EXPECT_EQ(greyOfCamera(), -1);
    EXPECT_EQ(RVOElementInputDirs_ReadImgage(folders, 0, 1), 1);
    EXPECT_EQ(greyOf(RVOElementInputDirs_Imgage(folders)), 10);
    EXPECT_EQ(greyOfCamera(), -1);
    EXPECT_EQ(RVOElementInputDirs_ReadImgage(folders, 2, 0), 1);
    EXPECT_EQ(greyOfCamera(), -1);
}

TEST_F(InputDirsTest, GivesTheOutputsTheirImages) {
    writeImage("first/a.png", 10);
    writeImage("first/b.bmp", 20);
    scratch.write("first/c.png", "damaged");
    selectFolder(0);
    useOutput(RvoSurfaceOutputType_ArrayedImage);
    for (z32s run = 0; run < 2; ++run) {
        EXPECT_EQ(RVOElementInputDirs_ReadArrayedImgages(folders), 1);
        const auto items = itemsOf<RvoArrayedDataItem>(RVOElementSurfaceData_ArrayedData(surface));
        ASSERT_EQ(items.count, 2);
        EXPECT_EQ(greyOf(items[0].image), 10);
        EXPECT_EQ(greyOf(items[1].image), 20);
    }

    useOutput(RvoSurfaceOutputType_Image);
    params->block.UsedSurfaceOutputCount = 1;
    RvoGlobalParams_SetFrameIndex(params, 7);
    std::vector<z32s> greys;
    for (z32s run = 0; run < 3; ++run) {
        EXPECT_EQ(RVOElementInputDirs_ReadArrayedImgages(folders), 1);
        greys.push_back(greyOfCamera());
    }
    EXPECT_EQ(greys, (std::vector<z32s>{20, -1, 10}));
    EXPECT_EQ(RvoGlobalParams_FrameIndex(params), 1);
    selectFolder(1);
    EXPECT_EQ(RVOElementInputDirs_ReadArrayedImgages(folders), 1);
    EXPECT_EQ(RvoGlobalParams_FrameIndex(params), 1);
}

TEST_F(InputDirsTest, SwitchesTheOutputOnThatSuitsTheFolder) {
    RvoGlobalParams_SetProfileRecordingMode(params, RvoCommand_ImportTransform);
    const auto& block = params->block;
    const auto used = [&] {
        EXPECT_EQ(RVOElementInputDirs_SetOutputSufaceType(folders), 1);
        return std::vector<z32s>{block.UseSurfaceOutputBmp, block.UseArrayedOutputBmp,
                                 block.PointCloudOutputUsed};
    };
    scratch.write("first/a.pcfs", "x");
    selectFolder(0);
    EXPECT_EQ(used(), (std::vector<z32s>{0, 0, 1}));
    RvoGlobalParams_SetEnableUseArrayedData(params, 1);
    scratch.write("first/b.tiff", "x");
    selectFolder(0);
    EXPECT_EQ(used(), (std::vector<z32s>{1, 0, 0}));
    scratch.write("first/c.zdat", "x");
    selectFolder(0);
    EXPECT_EQ(used(), (std::vector<z32s>{0, 1, 0}));
    selectFolder(1); // an empty folder changes nothing
    EXPECT_EQ(used(), (std::vector<z32s>{0, 1, 0}));
}

}
