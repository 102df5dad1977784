#include "Library.h"
#include "Scratch.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Utilities/Files/RvoDateTime.h"

#include <cmath>
#include <cstring>
#include <vector>

namespace {

class SensorConfigTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        RvoSensorConfig_SetGlobalParams(config, params);
    }
    void setCounts(z32s sensors, z32s frames) {
        RvoGlobalParams_SetSensorCount(params, sensors);
        RvoGlobalParams_SetFrameCount(params, frames, 100, 1);
    }
    template <class T> T stored(z64s offset, RvoSensorConfig* of = nullptr) {
        T value;
        std::memcpy(&value, static_cast<z8u*>(RvoSensorConfig_Params(of ? of : config)) + offset,
                    sizeof value);
        return value;
    }
    template <class T> void store(z64s offset, T value) {
        std::memcpy(static_cast<z8u*>(RvoSensorConfig_Params(config)) + offset, &value, sizeof value);
    }
    const char* storedText(z64s offset) {
        return static_cast<char*>(RvoSensorConfig_Params(config)) + offset;
    }

    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
};

Owned<zArray1> bytes(const char* text) {
    Owned<zArray1> array;
    EXPECT_EQ(makeArray<z8u>(array, zStrLength(text)), 1);
    zMemCopy(zArray_Data(array), text, z64u(zStrLength(text)));
    return array;
}
std::string textOf(const zArray1* array) {
    return {static_cast<const char*>(zArray_Data(array)), size_t(zArray_Count(array))};
}

// ---- the stored block. Files of every version of the library hold it, so these offsets never change.

constexpr z64s sensorAt(z64s s) { return 49648 + 1520 * s; }
constexpr z64s axisAt(z64s a) { return 73968 + 344 * a; }
constexpr z64s cameraAt(z64s c) { return 79080 + 1712 * c; }

TEST_F(SensorConfigTest, DefaultsLieWhereFilesHaveThem) {
    const std::pair<z64s, z32s> numbers[] = {{0, -1},
                                             {8, 19},
                                             {16, -1},
                                             {24, -1},
                                             {32, 3},
                                             {36, 1},
                                             {78088, 6},
                                             {78112, 3600},
                                             {78116, 6800},
                                             {sensorAt(3) + 212, 1280},
                                             {sensorAt(3) + 584, 5}, // modes of the input and main coordinate
                                             {sensorAt(3) + 640, 5},
                                             {sensorAt(3) + 696, 0},
                                             {sensorAt(15) + 1136 + 212, 1},
                                             {axisAt(4) + 204, 1},
                                             {axisAt(8) + 204, 3},
                                             {axisAt(9) + 208, 9},
                                             {cameraAt(7) + 356, 1926},
                                             {cameraAt(7) + 1304, -1},
                                             {92776, 0}};
    for (const auto& [offset, value] : numbers) EXPECT_EQ(stored<z32s>(offset), value) << offset;
    const std::pair<z64s, z64f> reals[] = {{77816, 0.1},
                                           {78144, 0.001},
                                           {78176, 170},
                                           {78552, 145 * std::sqrt(2.0)},
                                           {78592, 225},
                                           {78632, -20},
                                           {79008, 0.025},
                                           {79048, 120},
                                           {sensorAt(2) + 384, 17},
                                           {sensorAt(2) + 768, 1},
                                           {sensorAt(2) + 1136 + 8, -100},
                                           {sensorAt(2) + 1136 + 24, 0},
                                           {sensorAt(2) + 1136 + 80, 90},
                                           {axisAt(0) + 40, 35},
                                           {axisAt(1) + 80, 90},
                                           {axisAt(5) + 32, 360},
                                           {axisAt(6) + 40, 0.01},
                                           {axisAt(10) + 24, 1},
                                           {axisAt(2) + 104, 0},
                                           {cameraAt(1) + 176, 12},
                                           {cameraAt(1) + 344, 20}};
    for (const auto& [offset, value] : reals) EXPECT_EQ(stored<z64f>(offset), value) << offset;
    EXPECT_STREQ(storedText(sensorAt(0)), "000001");
    EXPECT_STREQ(storedText(sensorAt(15)), "0000016");
    EXPECT_STREQ(storedText(48 + 496 * 99 + 12), "AxesProfile_99.txt");
    EXPECT_STREQ(storedText(78484), "Not Aligned");
    EXPECT_STREQ(storedText(cameraAt(2) + 32), "Not Calibrated");
    EXPECT_NE(RvoSensorConfig_SensorColor(config, 0), RvoSensorConfig_SensorColor(config, 1));
}

TEST_F(SensorConfigTest, SettersReachTheirFieldInTheirOrderOfArguments) {
    RvoSensorConfig_SetMergeTolerance(config, 0.25, 2);
    EXPECT_EQ(stored<z64f>(77816), 0.25);
    EXPECT_EQ(RvoSensorConfig_MergeToleranceEditable(config), 2);
    RvoSensorConfig_SetOutputRange(config, {100, 200, 50});
    RvoSensorConfig_SetOutputRangeY(config, 210);
    EXPECT_EQ(stored<z64f>(78176), 210);
    EXPECT_EQ(RvoSensorConfig_OutputRange(config).z, 50);
    EXPECT_EQ(RvoSensorConfig_OutputSizeX(config), 3600);
    RvoSensorConfig_SetSensorSeriesNumberEditable(config, 1);
    EXPECT_EQ(RvoSensorConfig_SensorInternalIndexEditable(config), 1);
    RvoSensorConfig_SetOutputSensorCoord(config, 1);
    RvoSensorConfig_SetOutputSensorCoordZ(config, 0);
    EXPECT_EQ(RvoSensorConfig_OutputSensorCoordC(config) * 10 + RvoSensorConfig_OutputSensorCoordZ(config),
              10);

    RvoSensorConfig_SetSensorOffsetZ(config, 1.5, 3); // value, sensor
    EXPECT_EQ(stored<z64f>(sensorAt(3) + 528), 1.5);
    RvoSensorConfig_SetSensorStreamIndex(config, 3, 7); // sensor, value
    EXPECT_EQ(stored<z32s>(sensorAt(3) + 1116), 7);
    RvoSensorConfig_SetSensorRigidCoordB(config, 12, 4);
    EXPECT_EQ(stored<z64f>(sensorAt(4) + 648 + 32), 12);
    RvoSensorConfig_SetSensorPoseCoordinate(config, 5, {1, 2, 3, 4, 5, 6, 1});
    EXPECT_EQ(RvoSensorConfig_SensorPoseCoordC(config, 5), 6);
    EXPECT_EQ(stored<z32s>(sensorAt(5) + 704 + 48), 1);
    RvoSensorConfig_SetOutputAxisCoordX(config, 1, 10); // value, axis
    EXPECT_EQ(stored<z32s>(78304 + 40), 1);
    RvoSensorConfig_SetOutputAxisCoordX(config, 1, 11);
    EXPECT_EQ(stored<z32s>(78304 + 44), 0);
    RvoSensorConfig_SetSensorID(config, 2, std::string(70, 'x').c_str());
    EXPECT_EQ(zStrLength(RvoSensorConfig_SensorID(config, 2)), 63);
    RvoSensorConfig_SetFrameScanMode(config, 2, 4); // value, frame
    EXPECT_EQ(stored<z32s>(48 + 496 * 4 + 136), 2);
    RvoSensorConfig_SetFrameProfileCount(config, 0, 50); // frame, value
    EXPECT_EQ(RvoSensorConfig_FrameProfileCount(config, 100), 50);
    const RvoCoordinate robot = {1, 2, 3};
    RvoSensorConfig_SetFrameRobotCoordinate(config, 4, &robot);
    EXPECT_EQ(RvoSensorConfig_FrameRobotCoordinate(config, 4)->Y, 2);
    RvoSensorConfig_SetCameraFocus(config, 7, 8.5);
    EXPECT_EQ(stored<z32f>(cameraAt(7) + 140), 8.5f);
    RvoSensorConfig_SetBodyOrderIndex(config, -1);
    EXPECT_EQ(RvoSensorConfig_BodyOrderIndex(config), -1);
}

TEST_F(SensorConfigTest, EachAccessorHasItsRuleForSensorsThatDontExist) {
    for (z32s s = 0; s < 16; ++s) {
        RvoSensorConfig_SetSensorXRangeMax(config, 100 + s, s);
        RvoSensorConfig_SetSensorStreamIndex(config, s, 200 + s);
        RvoSensorConfig_SetSensorCameraCount(config, 1, s);
    }
    EXPECT_EQ(RvoSensorConfig_SetSensorXRangeMax(config, 7, 20), 1);
    EXPECT_EQ(RvoSensorConfig_SensorXRangeMax(config, 20), 115);
    EXPECT_EQ(RvoSensorConfig_SensorXRangeMax(config, -3), 100);
    EXPECT_EQ(RvoSensorConfig_SensorStreamIndex(config, 16), 200);
    EXPECT_EQ(RvoSensorConfig_SensorCameraCount(config, 16), 0);
    RvoSensorConfig_SetSensorXResolution(config, 0.05, 20);
    EXPECT_EQ(RvoSensorConfig_SensorXResolution(config, 15), 0.05);
    EXPECT_EQ(RvoSensorConfig_SetSensorSeriesNumber(config, 1234, -1), 0);
    EXPECT_EQ(RvoSensorConfig_SetSensorMode(config, 16, 1), 0);
    EXPECT_EQ(RvoSensorConfig_SetSensorType(config, 2701, 16), 1);
    EXPECT_EQ(RvoSensorConfig_TempName(config, 16), nullptr);

    setCounts(2, 1);
    RvoSensorConfig_SetSensorCoordX(config, 8, 0);
    RvoSensorConfig_SetSensorCoordX(config, 9, 3);
    EXPECT_EQ(RvoSensorConfig_SensorCoordinate(config, 3).X, 9);
    EXPECT_EQ(RvoSensorConfig_AffineCoordinate(config, 3).X, 8); // not in use
    RvoSensorConfig_SetInputCoordinate(config, {5}, 2);
    setCounts(3, 1);
    EXPECT_EQ(RvoSensorConfig_InputCoordinate(config, 2).X, 0);
    RvoSensorConfig_SetSensorCameraScale(config, {1, 2, 3}, 1, -1);
    EXPECT_EQ(RvoSensorConfig_SensorCameraScale(config, 1, 5).y, 2);
    EXPECT_EQ(RvoSensorConfig_SensorCameraScale(config, 1, 1).y, 0.0048);
}

TEST_F(SensorConfigTest, TheCurrentFrameStopsBehindTheLastOne) {
    setCounts(1, 3);
    RvoSensorConfig_FrameCount(config);
    for (const auto& [frame, kept] : {std::pair(-5, 0), {2, 2}, {7, 3}}) {
        RvoSensorConfig_SetFrameIndex(config, frame);
        EXPECT_EQ(RvoSensorConfig_FrameIndex(config), kept);
    }
}

// ---- copies

TEST_F(SensorConfigTest, ACopyOwnsWhatItHolds) {
    RvoSensorConfig_SetSensorType(config, 2725, 1);
    RvoSensorConfig_SetCalibrationParams(config, bytes("one").release(), 1);
    RvoSensorConfig_SetCalibrationParams(config, bytes("three").release(), 3);
    RvoSensorConfig_SetSensorCurrentPosition(config, 1, 4.5);
    RvoSensorConfig_SetDefaultTempName(config, "folder");
    RvoSensorConfig_SetInitDone(config);
    setCounts(3, 1); // the copy must see the new count, and drop what sensor 3 has

    Owned<RvoSensorConfig> copy;
    ASSERT_EQ(RvoSensorConfig_Clone(config, copy.out()), 1);
    config.reset();
    EXPECT_EQ(RvoSensorConfig_GlobalParams(copy), nullptr);
    EXPECT_EQ(RvoSensorConfig_SensorCount(copy), 3);
    EXPECT_EQ(RvoSensorConfig_InitDone(copy), 0);
    EXPECT_EQ(RvoSensorConfig_SensorCurrentPosition(copy, 1), 4.5);
    EXPECT_STREQ(RvoSensorConfig_TempName(copy, 1), "folder/tempData_2725_1.bcd");
    EXPECT_EQ(zArrayList_Count(RvoSensorConfig_SensorContourVertex(copy, 1)), 22);
    EXPECT_EQ(RvoSensorConfig_SensorContourFacet(copy, 2), nullptr);
    EXPECT_EQ(textOf(RvoSensorConfig_CalibrationParams(copy, 1)), "one");
    EXPECT_EQ(RvoSensorConfig_CalibrationParamsUsed(copy, 1), 1);
    EXPECT_EQ(RvoSensorConfig_CalibrationParams(copy, 3), nullptr);
    EXPECT_EQ(RvoSensorConfig_CalibrationParamsUsed(copy, 3), 0);

    // A copy without global parameters still hands its sensors on, and replaces what was there.
    Owned<RvoSensorConfig> second;
    ASSERT_EQ(RvoSensorConfig_Construct(second.out(), nullptr), 1);
    RvoSensorConfig_SetCalibrationParams(second, bytes("old").release(), 0);
    RvoSensorConfig_SetSensorType(second, 2701, 2);
    ASSERT_EQ(RvoSensorConfig_Assign(second, copy), 1);
    EXPECT_EQ(textOf(RvoSensorConfig_CalibrationParams(second, 1)), "one");
    EXPECT_EQ(RvoSensorConfig_CalibrationParams(second, 0), nullptr);
    EXPECT_EQ(zArrayList_Count(RvoSensorConfig_SensorContourVertex(second, 2)), 7); // no model there: kept
}

TEST_F(SensorConfigTest, CalibrationParametersAreTakenOverOrCopied) {
    Owned<zArray1> mine = bytes("mine");
    EXPECT_EQ(RvoSensorConfig_CopyCalibrationParams(config, mine, 2), 1);
    EXPECT_NE(RvoSensorConfig_CalibrationParams(config, 2), mine.get());
    EXPECT_EQ(textOf(RvoSensorConfig_CalibrationParams(config, 2)), "mine");
    EXPECT_EQ(RvoSensorConfig_CopyCalibrationParams(config, RvoSensorConfig_CalibrationParams(config, 2), 2),
              1);
    EXPECT_EQ(textOf(RvoSensorConfig_CalibrationParams(config, 2)), "mine");
    EXPECT_EQ(RvoSensorConfig_SetCalibrationParams(config, mine, 16), 0); // stays the caller's
    EXPECT_EQ(RvoSensorConfig_SetCalibrationParams(config, nullptr, 2), 1);
    EXPECT_EQ(RvoSensorConfig_CalibrationParamsUsed(config, 2), 0);
    EXPECT_EQ(RvoSensorConfig_CalibrationParams(config, 2), nullptr);
}

// ---- poses

TEST_F(SensorConfigTest, ASensorsDataGoThroughMainThenRigidThenPoseCoordinate) {
    RvoSensorConfig_SetSensorCoordinate(config, 1, {10, 20, 30});
    RvoSensorConfig_SetSensorRigidCoordinate(config, 1, {0, 0, 7, 0, 0, 90});   // (x, y) becomes (-y, x)
    RvoSensorConfig_SetSensorPoseCoordinate(config, 1, {5, 0, 0, 90, 0, 0, 1}); // z becomes x, x becomes -z
    const zPoint3d64f expected = {5 + 37 + 0.5, 11, 22};
    for (const auto matrix :
         {RvoSensorConfig_SensorTransformMatrix, RvoSensorConfig_SensorDisplayTransformMatrix}) {
        const zPoint3d64f p = pointToOuter(matrix(config, 1), {1, 2, 0.5});
        EXPECT_NEAR(p.x, expected.x, 1e-12);
        EXPECT_NEAR(p.y, expected.y, 1e-12);
        EXPECT_NEAR(p.z, expected.z, 1e-12);
    }
}

TEST_F(SensorConfigTest, TheMainCoordinateShearsDataAndTurnsTheHousing) {
    RvoSensorConfig_SetSensorCoordinate(config, 0, {1, 2, 3, 90, 0, 0, 0}); // the mode isn't looked at
    const RvoTransform3D data = RvoSensorConfig_SensorTransformMatrix(config, 0);
    const RvoTransform3D housing = RvoSensorConfig_SensorDisplayTransformMatrix(config, 0);
    EXPECT_NEAR(data.r11, 1, 1e-12);
    EXPECT_NEAR(housing.r21, -1, 1e-12);
    EXPECT_NEAR(data.r12, 1, 1e-12);
    EXPECT_NEAR(housing.r12, 1, 1e-12);
    EXPECT_EQ(data.ty * 10 + housing.tz, 23);
}

TEST_F(SensorConfigTest, FramesOfASingleSensorLieAlongTheFirstAxisAroundTheOrigin) {
    setCounts(1, 3);
    RvoSensorConfig_SetSensorCoordinate(config, 0, {4, 7, 9, 0, 30, 0});
    store(axisAt(0) + 80, 90.0); // it moves along y
    const auto placeOf = [&](z32s frame) { return originOf(stored<RvoTransform3D>(sensorAt(frame) + 768)); };
    for (const z32s used : {0, 1}) {
        store(axisAt(0), used);
        EXPECT_EQ(RvoSensorConfig_MultiScanSensorCoordinate(config), 1);
        for (z32s frame = 0; frame < 3; ++frame) {
            EXPECT_NEAR(placeOf(frame).x, 0, 1e-12);
            EXPECT_NEAR(placeOf(frame).y, used * 35 * (frame - 1), 1e-12);
            EXPECT_NEAR(placeOf(frame).z, 9, 1e-12);
        }
    }
    EXPECT_EQ(placeOf(3).z, 0); // not a frame
    EXPECT_NEAR(stored<RvoTransform3D>(sensorAt(2) + 768).r00, std::sqrt(0.75), 1e-12);

    setCounts(2, 3); // several sensors stay where they are
    RvoSensorConfig_MultiScanSensorCoordinate(config);
    EXPECT_EQ(placeOf(0).x, 4);
    RvoSensorConfig_SetResetCalibration(config, 1);
    EXPECT_EQ(placeOf(0).x, 0);
    EXPECT_EQ(RvoSensorConfig_SensorAffineTransformation(config, 0).r00, 1);
}

TEST_F(SensorConfigTest, SimulatedErrorsStayWithinTheirAmounts) {
    setCounts(2, 1);
    RvoSensorConfig_SetSensorMisalignment(config, 0.5);
    RvoSensorConfig_SetDisplacementError(config, 3);
    z64f mostAngle = 0, mostLength = 0;
    for (z32s i = 0; i < 100; ++i) {
        RvoSensorConfig_SetSensorCoordinate(config, 1, {});
        RvoSensorConfig_AddSensorMisalignment(config);
        const RvoCoordinate pose = RvoSensorConfig_SensorCoordinate(config, 1);
        mostAngle = std::max({mostAngle, std::abs(pose.A), std::abs(pose.B), std::abs(pose.C)});
        mostLength = std::max({mostLength, std::abs(pose.X), std::abs(pose.Y), std::abs(pose.Z)});
    }
    EXPECT_LE(mostAngle, 0.5);
    EXPECT_GT(mostAngle, 0.4);
    EXPECT_LE(mostLength, 3);
    EXPECT_GT(mostLength, 2.4);
    EXPECT_EQ(RvoSensorConfig_SensorCoordinate(config, 2).X, 0); // not in use
}

// ---- the used part of the measuring field

TEST_F(SensorConfigTest, AUsedRangeThatDoesntFitTheFieldIsReplaced) {
    RvoSensorConfig_SetSensorXRangeMin(config, 80, 0);
    RvoSensorConfig_SetSensorXRangeMax(config, 140, 0);
    for (const auto& [range, used, start] :
         {std::tuple(0.0, 120.0, -60.0), {150, 140, -70}, {140, 140, 11}}) {
        RvoSensorConfig_SetSensorXRange(config, range, 0);
        RvoSensorConfig_SetSensorStartX(config, 11, 0);
        EXPECT_EQ(RvoSensorConfig_SensorStartX(config, 0), start);
        EXPECT_EQ(RvoSensorConfig_SensorXRange(config, 0), used);
    }
    RvoSensorConfig_SetSensorXRangeMax(config, 40, 3);
    RvoSensorConfig_SetSensorYRangeMax(config, 100, 3);
    RvoSensorConfig_SetSensorOffsetY(config, 6, 3);
    RvoSensorConfig_SetSensorTypeChanged(config, 3, 1);
    RvoSensorConfig_SetDefaultSensorRange(config, 3);
    EXPECT_EQ(RvoSensorConfig_SensorStartY(config, 3), -50);
    EXPECT_EQ(RvoSensorConfig_SensorOffsetX(config, 3), 120);
    EXPECT_EQ(RvoSensorConfig_SensorOffsetY(config, 3), 6);
    EXPECT_EQ(RvoSensorConfig_SensorTypeChanged(config, 3), 0);
}

// ---- calibration

TEST_F(SensorConfigTest, CalibrationStatusAndDateGoTogether) {
    zText32 before, after;
    RvoGeomCommon_DateTimeNow(before, sizeof before);
    EXPECT_EQ(RvoSensorConfig_SetCalibrationStatus(config, 1), 1);
    RvoGeomCommon_DateTimeNow(after, sizeof after);
    const std::string date = RvoSensorConfig_CalibrationDate(config);
    EXPECT_TRUE(before <= date && date <= after) << date;
    EXPECT_EQ(RvoGlobalParams_CalibrationPerformed(params), 1);
    EXPECT_STREQ(RvoGlobalParams_CalibrationDateTime(params), RvoSensorConfig_CalibrationDate(config));
    RvoSensorConfig_SetCalibrationStatus(config, 0);
    EXPECT_STREQ(RvoGlobalParams_CalibrationDateTime(params), "Not Aligned");

    for (const auto& [date, status] : {std::pair("2024.05.17", 1), {"Not Aligned", 0}, {"x", 1}, {"", 0}}) {
        RvoSensorConfig_SetCalibrationDate(config, date);
        EXPECT_EQ(RvoSensorConfig_CalibrationStatus(config), status) << date;
    }
}

// ---- groups

TEST_F(SensorConfigTest, SensorsWithTheSameAxisNumberAreAGroup) {
    const auto setGroups = [&](std::vector<z32s> groups) {
        setCounts(z32s(groups.size()), 1);
        for (size_t s = 0; s < groups.size(); ++s)
            RvoSensorConfig_SetSensorAxisUsed(config, z32s(s), groups[s]);
    };
    setGroups({0, 3, 3});
    EXPECT_EQ(RvoSensorConfig_SensorGroupCount(config), 3);
    EXPECT_EQ(RvoSensorConfig_SensorGroupIndex(config, 2), 6);
    EXPECT_EQ(RvoSensorConfig_SensorGroupIndex(config, 0), 0);
    setGroups({5, 1}); // there is no group 5 of 2 sensors
    EXPECT_EQ(RvoSensorConfig_SensorGroupCount(config), 1);
    EXPECT_EQ(RvoSensorConfig_SensorGroupIndex(config, 20), 2);

    setGroups({1, 2, 1, 2});
    const auto active = [&] {
        RvoSensorConfig_UpdateActiveSensorIndex(config);
        std::vector<z32s> list;
        for (z32s i = 0; i < 4; ++i) list.push_back(RvoSensorConfig_ActiveSensorIndex(config, i));
        return list;
    };
    const std::vector<z32s> all = {0, 1, 2, 3}, group2 = {1, 3, 2, 3};
    RvoSensorConfig_SetDisplaySensorIndex(config, 1, 0);
    EXPECT_EQ(active(), all);
    RvoGlobalParams_SetUseConfigActiveSensor(params, 1);
    EXPECT_EQ(active(), group2);
    RvoSensorConfig_SetDisplaySensorIndex(config, 99, 0);
    EXPECT_EQ(active(), all);
}

TEST_F(SensorConfigTest, ASensorMovesToTheZeroPositionOfItsOwnAxis) {
    RvoSensorConfig_SetSensorAxisZeroPosition(config, 3, 12.5);
    EXPECT_EQ(RvoSensorConfig_SensorCurrentPosition(config, 3), 0);
    RvoSensorConfig_SetSensorZeroPosition(config, 3);
    EXPECT_EQ(RvoSensorConfig_SensorCurrentPosition(config, 3), 12.5);
    EXPECT_EQ(stored<z64f>(axisAt(9) + 16), 0); // axis 9 isn't written
}

TEST_F(SensorConfigTest, NamesOfDataFilesLieInAFolderThatIsMade) {
    const Scratch scratch;
    RvoSensorConfig_SetSensorType(config, 2701, 4);
    EXPECT_EQ(RvoSensorConfig_SetDefaultTempName(config, scratch.path("new").c_str()), 1);
    EXPECT_TRUE(std::filesystem::is_directory(scratch.path("new")));
    EXPECT_EQ(RvoSensorConfig_TempName(config, 4), scratch.path("new") + "/tempData_2701_4.bcd");
}

}
