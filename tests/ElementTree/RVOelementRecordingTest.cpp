// Where the input of a job's run comes from.
#include "ElementTree/Job.h"
#include "MeshData/MeshFiles.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOelementRecording.h"
#include "InputManage/RVOElementInputDirs.h"
#include "MeshData/Files/RvOGeomBcdIO.h"

namespace {

class RecordedInputTest : public testing::Test {
protected:
    RecordedInputTest() { RvoGlobalParams_SetStartProcessing(job.params(), 1, 1); }
    // Selects a new file.
    void selectFile(const std::string& name, const std::string& bytes) {
        scratch.write(name, bytes);
        EXPECT_EQ(RVOElementInputFiles_Construct(job->InputFiles.out(), nullptr), 1);
        RVOElementInputFiles_SetGlobalParams(job->InputFiles, job.params());
        RVOElementInputFiles_SetDataPath(job->InputFiles, scratch.path().c_str());
        EXPECT_EQ(RVOElementInputFiles_SetCurrentFileName(job->InputFiles, name.c_str()), 1);
    }
    std::string imageBytes() {
        Owned<zImage> image;
        EXPECT_EQ(zImage_Construct(image.out(), typeOf<z8u>(), 5, 3, nullptr), 1);
        EXPECT_EQ(zImage_Export(image, scratch.path("image.png").c_str()), 1);
        return scratch.read("image.png");
    }

    Scratch scratch;
    Job job;
};

TEST_F(RecordedInputTest, SomeTasksNeedIt) {
    struct {
        z32s state, task, needed;
    } const cases[] = {{0, RvoCommand_AlignWide, 0},
                       {0, RvoCommand_MergeWide, 1},
                       {0, RvoCommand_PlaneLineTransformMulti, 1},
                       {2, RvoCommand_AlignWide, 1},
                       {0, 0, 0}};
    for (const auto& c : cases) {
        RvoGlobalParams_SetProfileRecordingState(job.params(), c.state);
        RvoGlobalParams_SetProfileRecordingMode(job.params(), c.task);
        EXPECT_EQ(RvoElement_CheckRecording(job), c.needed) << c.state << ' ' << c.task;
    }
}

TEST_F(RecordedInputTest, TheSelectedFileIsReadUnlessAMeshIsTheInput) {
    EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 0), 1); // there is no list
    EXPECT_EQ(RvoElement_HasExternal(job), 0);

    selectFile("a.png", imageBytes());
    EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 1), 1);
    EXPECT_EQ(job->ExternalFileLoaded, 0);
    EXPECT_EQ(RvoElement_UseBcdFile(job), 1);
    EXPECT_FALSE(job->SurfaceData && RVOElementSurfaceData_CameraOutputImage(job->SurfaceData, 0));

    EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 0), 1);
    EXPECT_EQ(job->ExternalFileLoaded, 1);
    EXPECT_EQ(RvoElement_UseBcdFile(job), 0);
    EXPECT_TRUE(RVOElementSurfaceData_CameraOutputImage(job->SurfaceData, 0));

    selectFile("b.png", "damaged");
    EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 0), 1);
    EXPECT_EQ(RvoElement_HasExternal(job), 0);
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(job.params()), 2);
}

TEST_F(RecordedInputTest, AMeshFileGivesTheMeasuredMesh) {
    const Owned<RvoGeomBcd> mesh = gridMesh(20, 10, dunes);
    ASSERT_EQ(RvoGeomBcd_Store(mesh, scratch.path("mesh.bcd").c_str(), 0), 1);
    RvoGlobalParams_SetProfileRecordingMode(job.params(),
                                            RvoCommand_MergeWide); // the file holds other settings
    for (const char* name : {"a.bcd", "b.bcd"}) {
        selectFile(name, scratch.read("mesh.bcd"));
        EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 0), 1);
        EXPECT_EQ(job->BcdUsed, 1);
        ASSERT_TRUE(RvoElement_MeasuredBcdFile(job));
        EXPECT_EQ(verticesOf(RvoElement_MeasuredBcdFile(job)).size(), 200u);
        EXPECT_EQ(RvoGlobalParams_ProfileRecordingMode(job.params()), RvoCommand_MergeWide);
    }
    selectFile("c.bcd", "damaged");
    EXPECT_EQ(RvoElement_CheckExternalDataFile(job, 0), 1);
    EXPECT_EQ(job->BcdUsed, 0);
    EXPECT_EQ(verticesOf(RvoElement_MeasuredBcdFile(job)).size(), 200u);
}

TEST_F(RecordedInputTest, AFolderOfImagesComesSecond) {
    std::filesystem::create_directory(scratch.path("images"));
    scratch.write("images/a.png", imageBytes());
    RVOElementInputDirs* folders = nullptr;
    ASSERT_EQ(RVOElementInputDirs_Construct(&folders, nullptr), 1);
    job->InputDirs.reset(folders);
    RVOElementInputDirs_SetInputFileType(folders, RvoInputFileType_Png);
    RVOElementInputDirs_SetDataPath(folders, scratch.path().c_str());
    EXPECT_EQ(RVOElementInputDirs_Setup(folders), 1);
    EXPECT_EQ(RvoElement_CheckExternalArrayedDataFile(job), 1); // no folder is selected
    EXPECT_EQ(job->ExternalFileLoaded, 0);
    EXPECT_EQ(RVOElementInputDirs_SetCurrentDirIndex(folders, 0), 1);
    EXPECT_EQ(RvoElement_CheckExternalArrayedDataFile(job), 1);
    EXPECT_EQ(job->ExternalFileLoaded, 1);
}

}
