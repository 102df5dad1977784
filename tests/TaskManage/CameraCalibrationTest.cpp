// Cameras as a job calibrates and stores them.
#include "Calibration/CameraScene.h"
#include "ElementTree/Job.h"
#include "Scratch.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Items/TransformItem.h"
#include "Jobs/ReadyJobs.h"

namespace {

// Calibrates cameras on drawn pictures and writes the result into a folder of the test's own. A
// test sets its cameras with useCameras, hands over pictures with show, runs RvoElement_Apply and
// then reads message() and the folder. scratch is declared before job, so the job is destroyed
// first and the folder outlives it.
class CameraJob : public testing::Test {
protected:
    void SetUp() override {
        RvoGlobalParams_SetSettingPath(job.params(), scratch.path().c_str());
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_CameraCalibration), 1);
        RvoGlobalParams_SetStartProcessing(job.params(), 1, 1);
        RvoGlobalParams_SetFrameCount(job.params(), 1, 100, 1);
        RvoGlobalParams_SetCalibrationBodyZ(job.params(), 20, RvoCalibrationBodyType_Checkerboard);
        RvoGlobalParams_SetStoreConfigFile(job.params(), RvoFileRequest_Store, 1);
    }
    void useCameras(z32s count, z64f focalLength) {
        RvoGlobalParams_SetCameraCountEdit(job.params(), count, 4, 1);
        for (z32s i = 0; i < count; ++i) {
            // The scale z of 12 is far from the right value, 450 × 0.01 = 4.5 for the scene's
            // camera. A later 4.5 therefore comes from the calibration, and a remaining 12 means
            // that the camera was left as it was.
            RvoSensorConfig_SetCameraScale(config(), i, {camera.pixel, camera.pixel, 12});
            RvoSensorConfig_SetCameraFocus(config(), i, focalLength);
        }
    }
    void show(z32s index, const SceneBoard* board) {
        // Without a board the picture is an even grey of 30. When the outer vector grows, it moves
        // the inner ones and their data stay at the same address, so pointers handed over earlier
        // remain valid.
        pictures.push_back(board ? pictureOf(nullptr, camera, *board, z64u(index))
                                 : std::vector<z8u>(z64u(camera.width * camera.height), 30));
        EXPECT_EQ(RVOElementSurfaceData_SetCameraImageBuffer(
                      RvoElement_SurfaceData(job), pictures.back().data(), z32u(camera.width),
                      z32u(camera.height), zPixelFormat_Grey8, 0, index, 0, 0),
                  1);
    }
    std::string message() { return RvoGlobalParams_ErrorMessage(job.params()); }
    RvoSensorConfig* config() { return RvoElement_SensorConfig(job); }

    const SceneCamera camera = {480, 360, 0.01, 450, {247, 176}, {-0.328, 0.08}};
    const Scratch scratch;
    Job job;
    std::vector<std::vector<z8u>> pictures;
};

}

TEST_F(CameraJob, ACoveredCameraDoesntKeepOthersFromBeingStored) {
    const SceneBoard board = SceneBoard::at({20, 10, 420}, 35, 20, 8);
    useCameras(3, 4.3);
    for (z32s i = 0; i < 3; ++i) show(i, i == 1 ? nullptr : &board);
    EXPECT_EQ(RvoElement_Apply(job), 0);
    // Messages count cameras from 1, so index 1 is camera 2. Its failure makes Apply return 0, yet
    // the other two must be calibrated and stored.
    EXPECT_NE(message().find("Camera 2: Error: A required element"), std::string::npos) << message();
    Owned<RvoSensorConfig> stored;
    ASSERT_EQ(RvoSensorConfig_Construct(stored.out(), nullptr), 1);
    // The file's name doesn't matter here: whatever .xml lies in the folder is loaded into a new
    // configuration. So stored shows what was written, and config() what the job holds in memory.
    for (const auto& file : std::filesystem::directory_iterator(scratch.path()))
        if (file.path().extension() == ".xml")
            RvoSensorConfig_LoadXmlFile(stored, file.path().string().c_str(), 0);
    for (const z32s i : {0, 2}) {
        EXPECT_NEAR(RvoSensorConfig_CameraScale(config(), i).z, 4.5, 0.02);
        EXPECT_NEAR(RvoSensorConfig_CameraScale(stored, i).z, 4.5, 0.02);
    }
    EXPECT_EQ(RvoSensorConfig_CameraScale(config(), 1).z, 12);

    for (z32s i = 0; i < 3; ++i) show(i, i == 1 ? &board : nullptr);
    EXPECT_EQ(RvoElement_Apply(job), 0);
    EXPECT_NE(message().find("Cameras 1, 3: Error: A required element"), std::string::npos) << message();
    // "Cameras 1, 3" doesn't contain the text "Camera 3", so this fails only if the third camera
    // gets a message of its own beside the joint one.
    EXPECT_EQ(message().find("Camera 3"), std::string::npos) << message();
}

// The notice of the stored file doesn't hide it.
TEST_F(CameraJob, SaysThatOneBoardHardlyTellsTheConstant) {
    const SceneBoard board = SceneBoard::at({20, 10, 420}, 8, 20, 8);
    useCameras(1, 4.3);
    show(0, &board);
    // The weak result is a warning and no failure: Apply returns 1 and the file is written all the
    // same.
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NE(message().find("these don't tell the camera constant"), std::string::npos) << message();
    EXPECT_FALSE(std::filesystem::is_empty(scratch.path()));
}

// Until the last picture is there, nothing has failed.
TEST_F(CameraJob, TellsWhichPicturesAreThere) {
    const SceneBoard boards[] = {SceneBoard::at({20, 10, 420}, 35, 20, 8),
                                 SceneBoard::at({-30, 15, 460}, 30, 140, -10)};
    useCameras(1, 4.3);
    RvoGlobalParams_SetFrameCount(job.params(), 2, 100, 1);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NE(message().find("The input data are empty"), std::string::npos) << message();
    show(0, &boards[0]);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NE(message().find("Picture 1 of 2 was taken"), std::string::npos) << message();
    // The first of two pictures must not store anything. The second one goes to the same camera
    // index and completes the set.
    EXPECT_TRUE(std::filesystem::is_empty(scratch.path()));
    show(0, &boards[1]);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NE(message().find("has been saved"), std::string::npos) << message();
    EXPECT_FALSE(std::filesystem::is_empty(scratch.path()));
    EXPECT_NEAR(RvoSensorConfig_CameraScale(config(), 0).z, 4.5, 0.02);
}

TEST_F(CameraJob, BeginsAnewInANewJob) {
    const SceneBoard board = SceneBoard::at({20, 10, 420}, 35, 20, 8);
    const std::string path = scratch.path("job.bcd");
    // Each word says how the next pass gets its job: built anew, loaded from the file, or not at
    // all. Every pass must report picture 1 of 2; a picture left over from the pass before would
    // already complete the set.
    for (const char* const next : {"made", "loaded", "last"}) {
        useCameras(1, 4.3);
        RvoGlobalParams_SetFrameCount(job.params(), 2, 100, 1);
        ASSERT_EQ(RvoElement_StoreJobFileOnly(job, path.c_str()), 1);
        show(0, &board);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        EXPECT_NE(message().find("Picture 1 of 2 was taken"), std::string::npos) << next << message();
        if (next == std::string("loaded")) {
            ASSERT_EQ(RvoElement_LoadConfigration(job, path.c_str()), 1);
            RvoGlobalParams_SetStartProcessing(job.params(), 1, 1);
            continue;
        }
        for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoElement_ElementMap(job)))
            RvoElementItem_SetItemUsed(item, 0);
        EXPECT_EQ(RvoElement_CleanItems(job), 1);
        SetUp();
    }
}
