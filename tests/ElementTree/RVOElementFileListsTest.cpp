// The lists of files that a job has, and what hosts ask to be done with calibration files.
#include "ElementTree/Job.h"
#include "Scratch.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/RVOelementRecording.h"
#include "InputManage/RVOElementInputDirs.h"
#include "InputManage/RVOElementInputFiles.x.h"

namespace {

TEST(FileLists, TheModeSaysWhereInputFilesLieAndWhichAreListed) {
    Job job;
    RvoGlobalParams* const params = job.params();
    RvoGlobalParams_SetReferencePath(params, "c:/r/");
    RvoGlobalParams_SetInputPath(params, "c:/i/");
    RvoGlobalParams_SetOutputPath(params, "c:/o/");
    const struct {
        z32s mode, given, types;
        const char* folder;
    } cases[] = {{1, 0, 0x1DD3F, "c:/o/"}, {2, 0, 0xC0, "c:/r/"}, {3, 0, 0x1DD3F, "c:/i/"},
                 {4, 0, 0x1DD3F, "c:/o/"}, {2, 4, 4, "c:/r/"},    {3, 0xC0, 0xC0, "c:/i/"}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.mode);
        RvoGlobalParams_SetInputFileMode(params, test.mode);
        RvoGlobalParams_SetInputFileType(params, test.given);
        EXPECT_EQ(RvoElement_CreateInputFileList(job), 1);
        ASSERT_TRUE(job->InputFiles);
        EXPECT_EQ(RvoGlobalParams_InputFileType(params), test.types);
        EXPECT_EQ(job->InputFiles->InputFileType, test.types);
        EXPECT_STREQ(job->InputFiles->DataPath, test.folder);
    }
    RvoGlobalParams_SetInputFileMode(params, 0);
    EXPECT_EQ(RvoElement_CreateInputFileList(job), 1);
    EXPECT_FALSE(job->InputFiles);
}

TEST(FileLists, TheOtherListsComeAndGoWithTheirSwitches) {
    Job job;
    RvoGlobalParams* const params = job.params();
    for (const z32s on : {1, 0, 1}) {
        RvoGlobalParams_SetTemplateFileEnabled(params, on);
        RvoGlobalParams_SetSelectCalibFile(params, on, on);
        RvoGlobalParams_SetGroupFilesEnabled(params, on);
        EXPECT_EQ(RvoElement_CreateTemplateFileList(job), 1);
        EXPECT_EQ(RvoElement_CreateCalibrationFileList(job), 1);
        EXPECT_EQ(RvoElement_CreateGroupFileDirs(job), 1);
        EXPECT_EQ(bool(job->TemplateFiles), on);
        EXPECT_EQ(bool(job->CalibrationFiles), on);
        EXPECT_EQ(bool(job->InputDirs), on);
        EXPECT_EQ(RvoGlobalParams_TemplateFileType(params), on ? 4 : 0);
    }
    EXPECT_EQ(job->CalibrationFiles->InputFileType, RvoInputFileType_Xml);
}

// Heights of the last file are still the input when the list goes.
TEST(FileLists, ADroppedListTakesItsMapsFromTheInput) {
    Job job;
    RvoGlobalParams_SetInputFileMode(job.params(), 1);
    ASSERT_EQ(RvoElement_CreateInputFileList(job), 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    ASSERT_EQ(makeMap<z16s>(job->InputFiles->Maps.heights, 4, 5), 1);
    RVOElementSurfaceData_SetInputHeight16S(surface, mapOf<z16s>(job->InputFiles->Maps.heights).data);
    RvoGlobalParams_SetInputFileMode(job.params(), 0);
    EXPECT_EQ(RvoElement_CreateInputFileList(job), 1);
    EXPECT_EQ(surface->sensors[0].InputHeight, nullptr);
}

TEST(CalibrationFiles, ARequestStaysUntilItIsDone) {
    Scratch scratch;
    Job job;
    RvoGlobalParams* const params = job.params();
    RvoGlobalParams_SetSettingPath(params, scratch.path("settings/").c_str());
    const auto request = [&](z32s number) {
        EXPECT_EQ(RvoElement_UpdateCalibrationFiles(job, number), 1);
        return RvoGlobalParams_StoreConfigFile(params);
    };
    EXPECT_EQ(request(1), 1);
    EXPECT_EQ(request(5), 1);
    EXPECT_EQ(request(2), 2); // the name hasn't changed
    RvoGlobalParams_SetCalibCoreName(params, "first");
    EXPECT_EQ(request(2), 0);
    RvoGlobalParams_SetCalibCoreName(params, "second");
    EXPECT_EQ(request(2), 2); // too soon
    const std::string first = scratch.path("settings/first.xml");
    EXPECT_TRUE(std::filesystem::exists(first));
    EXPECT_FALSE(std::filesystem::exists(scratch.path("settings/second.xml")));

    RvoGlobalParams_ResetErrorMessage(params);
    EXPECT_EQ(request(3), 3); // no file was chosen
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 0);
    RvoGlobalParams_SetCalibrationDeleteFile(params, first.c_str());
    RvoGlobalParams_SetCalibFileIndex(params, 1);
    EXPECT_EQ(request(3), 0);
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 1);
    EXPECT_EQ(RvoGlobalParams_CalibFileIndex(params), -1);
    EXPECT_FALSE(std::filesystem::exists(first));
}

}
