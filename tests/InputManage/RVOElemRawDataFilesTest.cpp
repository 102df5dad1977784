/*
 * Writes small folder trees with XML files and checks what RVOElemRawDataFiles makes of them. The
 * helpers at the top compose the text, write() puts it into the folders main, buddy and buddy2 of
 * a data set, and these count as its sensors 0, 1 and 2. Setup lists the data sets. Loading one
 * then fills the sensor configuration, with calibrations looked up in a pool that the test has
 * handed over before.
 */
#include "InputManage/RVOElemRawDataFiles.h"

#include "DataManage/SurfaceFixture.h"
#include "Scratch.h"

#include "Utilities/Files/RvoSystemPool.h"

namespace {

// Nests by being called inside its own argument: element("A", element("X", "1")) gives
// <A><X>1</X></A>. Nothing is escaped, so content must be valid XML already.
std::string element(const std::string& name, const std::string& content) {
    return "<" + name + ">" + content + "</" + name + ">";
}

// The full model is made from the serial number: 12 gives M12, which the test later expects as the
// sensor's ID.
std::string identity(z32s model, z32s serial) {
    return element("Id", element("FullModel", "M" + std::to_string(serial)) +
                             element("SerialNumber", std::to_string(serial)) +
                             element("Model", std::to_string(model)));
}

// The last argument is a finished element or empty. Left empty, the device has no ZAngle and its
// pose counts as incomplete.
std::string device(const std::string& x, const std::string& angle) {
    return element("Device", element("X", x) + element("Y", "2") + element("Z", "3") +
                                 element("XAngle", "4") + element("YAngle", "5") + angle);
}

class RawDataFilesTest : public SurfaceFixture {
protected:
    void SetUp() override {
        SurfaceFixture::SetUp();
        ASSERT_EQ(RVOElemRawDataFiles_Construct(files.out(), nullptr), 1);
        RVOElemRawDataFiles_SetGlobalParams(files, params);
        RVOElemRawDataFiles_SetSensorConfig(files, config);
        // Both directories are the scratch folder, so the data sets that the tests write there are
        // found.
        RvoGlobalParams_SetLocalApplicationDir(params, scratch.path("").c_str());
        RvoGlobalParams_SetApplicationDir(params, scratch.path("").c_str());
    }
    void write(const std::string& name, const std::string& text) {
        // Names may contain folders that don't exist yet, and these have to be there before the
        // file is written.
        std::filesystem::create_directories(std::filesystem::path(scratch.path(name)).parent_path());
        scratch.write(name, text);
    }

    // Declared before the object that reads from it. Members are destroyed in reverse order, so
    // the folder outlives that object.
    Scratch scratch;
    Owned<RVOElemRawDataFiles> files;
};

TEST_F(RawDataFilesTest, ListsTheFoldersOfSensors) {
    // Written first and with a capital, yet expected second: the order ignores case. Comparing
    // bytes would put "Set B" before "set a".
    write("Set B/main/other.xml", "");
    write("set a/main/ExtendedId.xml", identity(2701, 5));
    write("set a/buddy/x", "");
    write("set a/buddy2/x", "");
    // A plain file next to the folders, which must not be counted as a data set.
    write("no folder", "");
    ASSERT_EQ(RVOElemRawDataFiles_Setup(files), 1);
    ASSERT_EQ(RVOElemRawDataFiles_DataSetCount(files), 2);
    EXPECT_STREQ(RVOElemRawDataFiles_SensorName(files, 0), "set a");
    // All three folders count, although only main has an identity. That one also supplies the
    // model.
    EXPECT_EQ(RVOElemRawDataFiles_SensorCount(files, 0), 3);
    EXPECT_EQ(RVOElemRawDataFiles_SensorModel(files, 0), 2701);
    EXPECT_STREQ(RVOElemRawDataFiles_SensorName(files, 1), "Set B");
    EXPECT_EQ(RVOElemRawDataFiles_SensorCount(files, 1), 1);
    // Without an ExtendedId.xml the model is 0, but the set is listed all the same.
    EXPECT_EQ(RVOElemRawDataFiles_SensorModel(files, 1), 0);
    // The indices just before and just after the two sets. Names are empty, counts are 0, and
    // loading reports success without choosing a set, as the empty name below confirms.
    for (const z32s outside : {-1, 2}) {
        EXPECT_STREQ(RVOElemRawDataFiles_SensorName(files, outside), "");
        EXPECT_EQ(RVOElemRawDataFiles_SensorCount(files, outside), 0);
        EXPECT_EQ(RVOElemRawDataFiles_LoadRawDataSet(files, outside), 1);
    }
    EXPECT_STREQ(RvoGlobalParams_TeEmulatorRawDataSetName(params), "");
    EXPECT_EQ(RVOElemRawDataFiles_SetActiveRawDataSet(files, 0), 1);
    EXPECT_STREQ(RvoGlobalParams_TeEmulatorRawDataSetName(params), "set a");
    // Choosing the set also passes its number of sensors on to the parameters.
    EXPECT_EQ(RvoGlobalParams_SensorCount(params), 3);
}

TEST_F(RawDataFilesTest, LineSensorsGetTheirModelPoseAndCalibration) {
    // Three sensors with different gaps. Only sensor 1, the buddy, gets a model file, a complete
    // device and a calibration in the pool.
    write("a/main/ExtendedId.xml", identity(2701, 11));
    write("a/buddy/ExtendedId.xml", identity(2703, 12));
    write("a/buddy2/ExtendedId.xml", identity(2701, 13));
    write("a/buddy/User/Model.xml",
          element("Model", element("ColumnBased", "1") +
                               element("Properties", element("RangeResolution", "0.004") +
                                                         element("XResolutionMin", "0.01") +
                                                         element("XResolutionMax", "0.03")) +
                               element("Cameras", element("Camera", element("MaxWindow",
                                                                            element("Width", "640") +
                                                                                element("Height", "480"))))));
    // Devices belong to sensors by position: the first to sensor 0, the second to sensor 1, and
    // sensor 2 has none.
    write("a/main/User/YnAlign.xml",
          element("Align", element("Devices", device("7", "") + device("8", element("ZAngle", "6")))));
    write("a/Replay.rec", "recorded");

    Owned<RvoSystemPool> pool;
    ASSERT_EQ(RvoSystemPool_Construct(pool.out(), nullptr), 1);
    ASSERT_EQ(RvoSystemPool_SetFileName(pool, RvoGlobalParams_SystemFileName(params)), 1);
    Owned<zArray1> block;
    ASSERT_EQ(makeArray<z8u>(block, 1192), 1);
    // The block carries model 2703 and serial number 12 behind a leading 0, the same pair that the
    // buddy's identity file names.
    const z32s start[] = {0, 2703, 12};
    std::memcpy(zArray_Data(block), start, sizeof start);
    ASSERT_EQ(RvoSystemPool_AddSensorCalibration(pool, block, 2703), 1);
    RVOElemRawDataFiles_SetPool(files, pool);

    const RvoCoordinate before = {};
    useSensors(3);
    // Starts every pose at zero, so that a zero after loading means it was left alone.
    for (z32s sensor = 0; sensor < 3; ++sensor) RvoSensorConfig_SetInputCoordinate(config, before, sensor);
    ASSERT_EQ(RVOElemRawDataFiles_Setup(files), 1);
    ASSERT_EQ(RVOElemRawDataFiles_LoadRawDataSet(files, 0), 1);
    EXPECT_STREQ(RvoSensorConfig_SensorID(config, 1), "M12");
    EXPECT_EQ(RvoSensorConfig_SensorType(config, 1), 2703);
    EXPECT_EQ(RvoSensorConfig_SensorSeriesNumber(config, 2), 13);
    EXPECT_EQ(RvoSensorConfig_SensorColumnBased(config, 1), 1);
    EXPECT_EQ(RvoSensorConfig_SensorZResolution(config, 1), 0.004);
    // The smaller of the two resolutions is the plain X resolution, and the larger one has a field
    // of its own.
    EXPECT_EQ(RvoSensorConfig_SensorXResolution(config, 1), 0.01);
    EXPECT_EQ(RvoSensorConfig_SensorXResolutionMax(config, 1), 0.03);
    EXPECT_EQ(RvoSensorConfig_SensorCameraSizeX(config, 1), 640);
    EXPECT_EQ(RvoSensorConfig_SensorCameraSizeY(config, 1), 480);
    EXPECT_EQ(RvoSensorConfig_InputCoordinate(config, 0).X, 0); // its device lacks an angle
    EXPECT_EQ(RvoSensorConfig_InputCoordinate(config, 2).X, 0); // and this one has none
    const RvoCoordinate pose = RvoSensorConfig_InputCoordinate(config, 1);
    EXPECT_EQ(pose.X, 8);
    EXPECT_EQ(pose.C, 6);
    EXPECT_EQ(pose.Mode, RvoCoordinateMode_EulerXYZ);
    EXPECT_FALSE(RvoSensorConfig_CalibrationParams(config, 0));
    EXPECT_EQ(zArray_Count(RvoSensorConfig_CalibrationParams(config, 1)), 1192);
    write("a/buddy/ExtendedId.xml", identity(2703, 99)); // another one, of which the pool knows nothing
    // Loading again has to clear the calibration of the former sensor. Otherwise the new one,
    // serial number 99, would go on with data that isn't its own.
    ASSERT_EQ(RVOElemRawDataFiles_LoadRawDataSet(files, 0), 1);
    EXPECT_FALSE(RvoSensorConfig_CalibrationParams(config, 1));

    const auto replay = itemsOf<z8u>(RVOElemRawDataFiles_ReplayData(files));
    EXPECT_EQ(std::string(replay.begin(), replay.end()), "recorded");
    RVOElemRawDataFiles_ClearReplayData(files);
    EXPECT_FALSE(RVOElemRawDataFiles_ReplayData(files));
    std::filesystem::remove(scratch.path("a/Replay.rec"));
    // For this set the recording is required: once the file is gone, loading fails.
    EXPECT_NE(RVOElemRawDataFiles_LoadRawDataSet(files, 0), 1);
}

TEST_F(RawDataFilesTest, StereoSensorsOfAnyFolder) {
    const auto window = [](const char* width, const char* height) {
        return element("Window", element("Width", width) + element("Height", height));
    };
    // Only the buddy folder exists, so everything read here belongs to sensor 1. The right camera
    // has the odd size 1 by 2 to show that the size comes from the left one.
    write("other/b/buddy/User/Model.xml",
          element("Model",
                  element("Properties", element("FOV", element("Width", "50") + element("Height", "40") +
                                                           element("Depth", "30"))) +
                      element("Projector", window("912", "1140")) +
                      element("Cameras",
                              element("Left", window("1600", "1200")) + element("Right", window("1", "2")))));
    // Filled in by hand, since this way of loading needs no list from Setup.
    RvoRawDataSet dataSet = {"b", 1000000, 3701};
    const std::string folder = scratch.path("other") + "/";
    ASSERT_EQ(RVOElemRawDataFiles_LoadYnDataSet(files, folder.c_str(), dataSet), 1);
    // The folder passed in replaces the local application directory that SetUp() chose, including
    // its closing slash.
    EXPECT_EQ(folder, RvoGlobalParams_LocalApplicationDir(params));
    EXPECT_EQ(RvoSensorConfig_SensorFOV(config, 1).x, 50);
    EXPECT_EQ(RvoSensorConfig_SensorFOV(config, 1).y, 40);
    EXPECT_EQ(RvoSensorConfig_SensorFOV(config, 1).z, 30);
    EXPECT_EQ(RvoSensorConfig_SensorProjectorSizeX(config, 1), 912);
    EXPECT_EQ(RvoSensorConfig_SensorProjectorSizeY(config, 1), 1140);
    EXPECT_EQ(RvoSensorConfig_SensorCameraSizeX(config, 1), 1600);
    EXPECT_EQ(RvoSensorConfig_SensorCameraSizeY(config, 1), 1200);
    // No recording was written, and here loading succeeds without one.
    EXPECT_FALSE(RVOElemRawDataFiles_ReplayData(files));
}

}
