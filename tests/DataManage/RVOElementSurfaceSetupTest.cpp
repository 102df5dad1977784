/*
 * Turns raw scans into the working maps of a surface and checks the steps on data small enough to
 * work out by hand. Input comes as height arrays, point clouds or uniform streams, is measured and
 * divided among the sensors, and ends in the height and mask maps of the frames. The calls have an
 * order: sensors and input mode first, then the pointers with their sizes and scales, then the
 * update. Refused scans answer with -997 and, where a test looks for it, a message in the params.
 * The last tests cover output slots, text export and the job queue.
 */
#include "SurfaceFixture.h"

#include "Scratch.h"

#include <cmath>

namespace {

// The lowest z16s, which marks a pixel or a coordinate without a value.
constexpr z16s none = -32768;

class SurfaceSetupTest : public SurfaceFixture {};

// ---- maps that are taken over

TEST_F(SurfaceSetupTest, InvalidPixelsLieBelowTheLowestHeight) {
    Owned<zArray2> heights(numberedMap<z16s>(2, 3, 10));
    // The pixels counted from 10 to 15. Now the first and last have no height and the second is
    // 20, which leaves 12 as the lowest height and 11 for the invalid pixels.
    const auto value = itemsOf<z16s>(heights.get());
    value[0] = value[5] = none;
    value[1] = 20;
    ASSERT_EQ(RVOElementSurfaceData_CopyInputData16s(surface, heights, nullptr, {1, 2, 3}, {4, 5, 6}, {}), 1);
    EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), (std::vector<z32s>{11, 20, 12, 13, 14, 11}));
    EXPECT_EQ(valuesOf<z16s>(surface->frame().MaskMap), (std::vector<z16s>{0, 1, 1, 1, 1, 0}));
    EXPECT_EQ(RVOElementSurfaceData_ValidPixelCount(surface, 0), 4);
    EXPECT_EQ(RVOElementSurfaceData_ValidMinZ(surface), 11);
    EXPECT_EQ(RVOElementSurfaceData_ValidMaxZ(surface), 20);
    EXPECT_TRUE(RVOElementSurfaceData_WorkingDataExists(surface));

    // value still points into the map that heights owns, so this empties the input itself. With no
    // height to go by, invalid pixels get 32766, one less than the largest z16s.
    std::fill(value.begin(), value.end(), none);
    ASSERT_EQ(RVOElementSurfaceData_CopyInputData16s(surface, heights, nullptr, {}, {}, {}), 1);
    EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), std::vector<z32s>(6, 32766));
}

TEST_F(SurfaceSetupTest, CopiesTheInputWithTheRowsAsTheSensorLies) {
    const z16s heights[] = {1, 2, 3, 4, none, 6};
    const z8u intensity[] = {10, 20, 30, 40, 50, 60};
    RVOElementSurfaceData_SetInputSizeX(surface, 3);
    RVOElementSurfaceData_SetInputSizeY(surface, 2);
    RVOElementSurfaceData_SetInputHeight16S(surface, heights);
    RVOElementSurfaceData_SetInputIntensity(surface, intensity);
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 1);
    RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_Processed, 0);
    // The rows change places, the pixels within a row don't. The invalid pixel keeps its value:
    // this copy puts nothing below the lowest height.
    const std::vector<z32s> asGiven = {1, 2, 3, 4, none, 6}, mirrored = {4, none, 6, 1, 2, 3};
    for (const z32s reversed : {0, 1})
        for (const z32s invertY : {0, 1}) {
            RvoSensorConfig_SetSensorYReversed(config, reversed, 0);
            RvoGlobalParams_SetInvertY(params, invertY, 0);
            RVOElementSurfaceData_SetGlobalParams(surface, params);
            ASSERT_EQ(RVOElementSurfaceData_CopyInputHeightmap(surface), 1);
            // One of the two switches mirrors the rows, both together cancel each other.
            EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), reversed != invertY ? mirrored : asGiven);
            EXPECT_EQ(itemsOf<z8u>(surface->frame().IntensityMap)[0], reversed != invertY ? 40 : 10);
        }
    EXPECT_EQ(valuesOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0)), std::vector<z16s>(6, none));
    RVOElementSurfaceData_SetInputHeight16S(surface, nullptr);
    EXPECT_EQ(RVOElementSurfaceData_CopyInputHeightmap(surface), -997);
}

// Every pixel's length changes its sign on a reversed axis, whatever the size of the map.
TEST_F(SurfaceSetupTest, ReversedAxesMirrorThePointsNotJustThePixels) {
    const zPoint3d64f scale = {0.5, 0.25, 0.1}, offset = {3, -7, 2};
    // Bit 1 reverses x, 2 reverses y and 4 reverses z; 7 is all of them at once.
    for (const z32s axes : {1, 2, 4, 7}) {
        RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(3, 4));
        RVOElementSurfaceData_SetMaskMap(surface, numberedMap<z16s>(3, 4));
        RvoSurfaceDataFrame& frame = surface->frame();
        frame.Scale = scale;
        frame.Offset = offset;
        frame.XReversed = axes & 1;
        frame.YReversed = axes & 2;
        frame.ZReversed = axes & 4;
        ASSERT_EQ(RVOElementSurfaceData_ReverseWorkingMaps(surface), 1);
        const auto height = mapOf<z32s>(frame.HeightMap);
        for (z64s y = 0; y < 3; ++y)
            for (z64s x = 0; x < 4; ++x) {
                // Heights count from 1 and are unique, so a height tells where its pixel was, even
                // negated: -7 is pixel 6, from row 1 and column 2.
                const z32s number = std::abs(height.at(y, x)) - 1; // of the pixel it was
                const z64f signX = axes & 1 ? -1 : 1, signY = axes & 2 ? -1 : 1, signZ = axes & 4 ? -1 : 1;
                // A pixel's place is the offset plus its index times the scale, which stays
                // positive. With x reversed, column 3 comes first; it lay at 3 + 3 * 0.5 = 4.5, so
                // the new offset is -4.5.
                EXPECT_DOUBLE_EQ(frame.Offset.x + z64f(x) * scale.x,
                                 signX * (offset.x + number % 4 * scale.x));
                EXPECT_DOUBLE_EQ(frame.Offset.y + z64f(y) * scale.y,
                                 signY * (offset.y + number / 4 * scale.y));
                EXPECT_DOUBLE_EQ(frame.Offset.z + height.at(y, x) * scale.z,
                                 signZ * (offset.z + (number + 1) * scale.z));
            }
    }
}

TEST_F(SurfaceSetupTest, InvalidPixelsAreMarkedAndTheOthersCounted) {
    // The mask counts from 0, so the first pixel alone is invalid. ValidMinZ goes in as the lowest
    // valid height, 51, and comes out as 50; the invalid pixel gets 49, one below that.
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(2, 2, 50));
    RVOElementSurfaceData_SetMaskMap(surface, numberedMap<z16s>(2, 2, 0));
    RVOElementSurfaceData_SetValidMinZ(surface, 51);
    RVOElementSurfaceData_MarkInvalidPixels(surface);
    EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), (std::vector<z32s>{49, 51, 52, 53}));
    EXPECT_EQ(RVOElementSurfaceData_ValidPixelCount(surface, 0), 3);
    EXPECT_EQ(RVOElementSurfaceData_ValidMinZ(surface), 50);
}

// ---- point clouds

// Sensors side by side: 20 columns each, with a gap between their fields. Steps of 4 counts in x and 6 in y.
struct Cloud {
    static constexpr z32s rows = 40;
    z32s columns;
    std::vector<zPoint3d16s> points;

    // Neighbours within a sensor are 4 counts apart, but column 19 lies at 76 and column 20 at
    // 1080. Heights start again at 0 with each sensor and rise by 3 a column. A direction of -1
    // mirrors x, so that it falls along the rows.
    explicit Cloud(z32s sensors, z32s direction = 1) : columns(20 * sensors) {
        for (z32s y = 0; y < rows; ++y)
            for (z32s x = 0; x < columns; ++x)
                points.push_back({z16s(direction * (x * 4 + x / 20 * 1000)), z16s(y * 6), z16s(x % 20 * 3)});
    }
    // The surface keeps the pointer to the points, so the cloud must live until the surface has
    // read it. The scale turns a column's 4 counts into 2 mm, a row's 6 into 1.5 mm and a height
    // step of 3 into 1.5 mm.
    void handTo(RVOElementSurfaceData* surface, z32s stream, const zArray2* partEnds = nullptr) const {
        RVOElementSurfaceData_SetRawSurfaceInput(surface, points.data(), nullptr, partEnds, 0, stream);
        RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, {0.5, 0.25, 0.5}, {}, {}, z32u(columns), rows,
                                                      stream);
    }
};

TEST_F(SurfaceSetupTest, MeasuresTheGridOfAPointCloud) {
    for (const z32s direction : {1, -1}) {
        const Cloud cloud(1, direction);
        cloud.handTo(surface, 2);
        ASSERT_EQ(RVOElementSurfaceData_CheckPointCloudInputScale(surface, 2), 1);
        const zPoint3d64f scale = RVOElementSurfaceData_UniformStreamInputScale(surface, 2);
        // The slope's length comes from a step of 2 mm and a rise of 1.5 mm: the root of 4 + 2.25
        // is 2.5. The scale is the mean of both.
        EXPECT_DOUBLE_EQ(scale.x, (2 + 2.5) / 2); // 2 mm across, 2.5 mm along the slope
        EXPECT_DOUBLE_EQ(scale.y, 1.5);
        EXPECT_DOUBLE_EQ(RVOElementSurfaceData_RawSensorInputScale(surface, 2).y, 1.5);
    }
    Cloud strays(1);
    // 47 shares no factor with the 20 columns, so the 18 strays fall into different columns. Each
    // sticks out by more than 400 mm; in a plain mean they would shift the scale by millimetres,
    // not by 0.02.
    for (size_t i = 0; i < strays.points.size(); i += 47) strays.points[i].z = 900;
    strays.handTo(surface, 2);
    ASSERT_EQ(RVOElementSurfaceData_CheckPointCloudInputScale(surface, 2), 1);
    EXPECT_NEAR(RVOElementSurfaceData_UniformStreamInputScale(surface, 2).x, 2.25, 0.02);
    Cloud dark(1); // points without a height still have a place
    for (size_t i = 0; i < dark.points.size(); ++i) dark.points[i].z = i % 3 ? 0 : none;
    dark.handTo(surface, 2);
    ASSERT_EQ(RVOElementSurfaceData_CheckPointCloudInputScale(surface, 2), 1);
    EXPECT_DOUBLE_EQ(RVOElementSurfaceData_UniformStreamInputScale(surface, 2).x, 2);
    Cloud empty(1);
    // Without x there is no step to measure. That isn't an error: the scale given in handTo stays.
    for (auto& point : empty.points) point.x = none;
    empty.handTo(surface, 2);
    ASSERT_EQ(RVOElementSurfaceData_CheckPointCloudInputScale(surface, 2), 1);
    EXPECT_DOUBLE_EQ(RVOElementSurfaceData_UniformStreamInputScale(surface, 2).x, 0.5) << "the host's scale";
}

TEST_F(SurfaceSetupTest, FindsTheSensorsInAStream) {
    Cloud cloud(3);
    // Column 19 is the first sensor's last one. The boundary must still be found at 20 and not a
    // column earlier.
    for (z32s y = 0; y < Cloud::rows; ++y) // a missing column at a boundary
        cloud.points[size_t(y * cloud.columns + 19)].z = none;
    cloud.handTo(surface, 0);
    // Goes in as the first sensor to fill and comes out as the one after the last: from 1, three
    // parts make 4.
    z32s sensor = 1;
    ASSERT_EQ(RVOElementSurfaceData_CheckOffsetXPointCloudSensorCount(surface, 0, &sensor), 1);
    EXPECT_EQ(sensor, 4);
    for (const z32s s : {1, 2, 3}) {
        EXPECT_EQ(RVOElementSurfaceData_RawSensorPartStartX(surface, s), (s - 1) * 20);
        EXPECT_EQ(RVOElementSurfaceData_RawSensorPartSizeX(surface, s), 20);
        // The row length of the whole stream, since a part is addressed within it.
        EXPECT_EQ(RVOElementSurfaceData_RawSensorInputSizeX(surface, s), 60);
        EXPECT_EQ(RVOElementSurfaceData_RawSensorInput(surface, s), cloud.points.data());
    }
    const Cloud backwards(3, -1); // rows run from right to left
    backwards.handTo(surface, 0);
    sensor = 0;
    ASSERT_EQ(RVOElementSurfaceData_CheckOffsetXPointCloudSensorCount(surface, 0, &sensor), 1);
    EXPECT_EQ(sensor, 3);
    cloud.handTo(surface, 0);
    // Sensors 14 and 15 are filled and the third part finds no place. The count stops at 16 and
    // the call still succeeds.
    sensor = 14; // there is room for two more
    ASSERT_EQ(RVOElementSurfaceData_CheckOffsetXPointCloudSensorCount(surface, 0, &sensor), 1);
    EXPECT_EQ(sensor, 16);

    for (auto& point : cloud.points) point.y = 7;
    EXPECT_EQ(RVOElementSurfaceData_CheckOffsetXPointCloudSensorCount(surface, 0, &sensor), 0)
        << "no step in y";
}

TEST_F(SurfaceSetupTest, TheHostsTableSaysWhereSensorsEnd) {
    const Cloud cloud(2);
    Owned<zArray2> ends;
    ASSERT_EQ(makeMap<z32s>(ends, Cloud::rows, 3), 1);
    const auto end = mapOf<z32s>(ends);
    for (z64s y = 0; y < Cloud::rows; ++y) {
        // Half the rows say 10 and half say 14, which makes 12.
        end.at(y, 0) = y % 2 ? 10 : 14;
        end.at(y, 1) = y == 5 ? 33 : 0; // nothing but one row says so
        end.at(y, 2) = 100000;          // beyond the cloud
    }
    cloud.handTo(surface, 0, ends);
    z32s sensor = 0;
    ASSERT_EQ(RVOElementSurfaceData_CheckOffsetXPointCloudSensorCount(surface, 0, &sensor), 1);
    // Three ends make four parts. The zeros in the second column don't count, so the single 33
    // holds; the third end is cut to the cloud's 40 columns, which leaves the fourth sensor
    // nothing.
    const z32s starts[] = {0, 12, 33, 40}, sizes[] = {12, 21, 7, 0};
    ASSERT_EQ(sensor, 4);
    for (z32s s = 0; s < 4; ++s) {
        EXPECT_EQ(RVOElementSurfaceData_RawSensorPartStartX(surface, s), starts[s]);
        EXPECT_EQ(RVOElementSurfaceData_RawSensorPartSizeX(surface, s), sizes[s]);
    }
}

TEST_F(SurfaceSetupTest, RefusesAnotherNumberOfSensorsThanConfigured) {
    useSensors(2);
    RvoGlobalParams_SetInputSurfaceMode(params, RvoInputSurfaceMode_SharedClouds, 0);
    const Cloud cloud(3);
    cloud.handTo(surface, 0);
    EXPECT_EQ(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0), -997);
    // The number found, which stands even though the scan is refused.
    EXPECT_EQ(RvoGlobalParams_ActualSensorCount(params), 3);
}

// The part has ended before it.
TEST_F(SurfaceSetupTest, ASensorThatSeesNothingKeepsItsColumns) {
    useSensors(3);
    RvoGlobalParams_SetInputSurfaceMode(params, RvoInputSurfaceMode_SharedClouds, 0);
    for (const z32s blind : {0, 2}) {
        Cloud cloud(3);
        // The column within the row, divided by 20, is the sensor: point 65 is in column 5 and
        // belongs to sensor 0.
        for (size_t i = 0; i < cloud.points.size(); ++i)
            if (z32s(i) % cloud.columns / 20 == blind) cloud.points[i] = {none, none, none};
        cloud.handTo(surface, 0);
        RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0);
        EXPECT_EQ(RvoGlobalParams_ActualSensorCount(params), 3);
        for (const z32s s : {0, 1, 2}) {
            EXPECT_EQ(RVOElementSurfaceData_RawSensorPartSizeX(surface, s), 20);
            EXPECT_EQ(surface->frameOf(s).ValidPixelCount > 0, s != blind) << s;
        }
    }
}

// Nor does the scan before count in its place.
TEST_F(SurfaceSetupTest, CloudsOfMoreSensorsLeaveNothingToMeasure) {
    const Cloud cloud(1);
    for (const z32s mode : {RvoInputSurfaceMode_SharedMap, RvoInputSurfaceMode_SharedClouds,
                            RvoInputSurfaceMode_StreamedMaps, RvoInputSurfaceMode_Profiles}) {
        SCOPED_TRACE(mode);
        useSensors(1);
        RvoGlobalParams_SetInputSurfaceMode(params, mode, 0);
        cloud.handTo(surface, 0);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0), 1);
        // There has to be a map first, or its absence further down would prove nothing.
        ASSERT_NE(RVOElementSurfaceData_HeightMap(surface), nullptr);
        RvoGlobalParams_SetInputSurfaceMode(params, mode, 0);
        // A second stream, while one sensor is configured and stream 0 still has its cloud.
        cloud.handTo(surface, 1);
        EXPECT_EQ(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0), -997);
        EXPECT_STRNE(RvoGlobalParams_ErrorMessage(params), "");
        EXPECT_EQ(RVOElementSurfaceData_HeightMap(surface), nullptr);
        EXPECT_EQ(RvoGlobalParams_InputSurfaceMode(params), mode);
    }
}

// A resampled cloud shows the working map's intensity, which the next set-up frees.
TEST_F(SurfaceSetupTest, TheIntensityOfThePointsOutlivesResampling) {
    const z8u ofPoints[] = {1, 2, 3}, other[] = {4, 5, 6};
    Owned<zArray2> working(numberedMap<z8u>(1, 3));
    RVOElementSurfaceData_SetInputIntensity(surface, ofPoints);
    // Replaced twice, since the second time the intensity in use is already the working map's and
    // must not be taken for that of the points.
    for (z32s twice = 0; twice < 2; ++twice)
        surface->sensor().replaceIntensity(itemsOf<z8u>(working.get()).data);
    EXPECT_EQ(RVOElementSurfaceData_RawSensorInputIntensity(surface, 0), itemsOf<z8u>(working.get()).data);
    EXPECT_EQ(RVOElementSurfaceData_RawSensorPointIntensity(surface, 0), ofPoints);
    for (const z8u* given : {other, static_cast<const z8u*>(nullptr)}) {
        RVOElementSurfaceData_SetInputIntensity(surface, given);
        EXPECT_EQ(RVOElementSurfaceData_RawSensorPointIntensity(surface, 0), given);
    }
}

// ---- uniform streams

TEST_F(SurfaceSetupTest, CutsSensorsOutOfASharedStream) {
    useSensors(2);
    const std::vector<z16s> heights(100 * 10, 5);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 1, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.5, 0.5, 0.001}, {-2, 3, 4}, 100, 10, 0);
    for (const z32s s : {0, 1}) {
        RvoSensorConfig_SetSensorStreamIndex(config, s, s); // only the bottom stream is there
        RvoSensorConfig_SetSensorXRangeMin(config, 100, s);
        RvoSensorConfig_SetSensorXRangeMax(config, 100, s);
        RvoSensorConfig_SetSensorOffsetX(config, 1.5, s);
        RvoSensorConfig_SetSensorStartX(config, 10, s);
        RvoSensorConfig_SetSensorXRange(config, 20.2, s);
    }
    RvoGlobalParams_SetInputSurfaceMode(params, RvoInputSurfaceMode_SharedMap, 0);
    EXPECT_NE(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), -997);
    EXPECT_FALSE(surface->sensors[0].SensorUsed);
    EXPECT_TRUE(surface->sensors[1].SensorUsed);
    const RvoSurfaceDataFrame& frame = surface->sensors[1].frames[0];
    // The start of 10 plus the sensor's offset of 1.5 is 11.5, and the stream starts at -2. The
    // 13.5 mm between them are 27 columns of 0.5 mm.
    EXPECT_EQ(frame.PartColumn, 27); // 13.5 mm from the stream's left end
    // 20.2 mm are 40.4 columns, of which the whole ones count.
    EXPECT_EQ(frame.PartColumns, 40);
    EXPECT_EQ(frame.PartRows, 10);
    // The sensor's own offset is taken out again: -2 + 13.5 - 1.5.
    EXPECT_EQ(frame.Offset.x, 10);
    EXPECT_EQ(frame.Offset.y, 3);
    EXPECT_TRUE(frame.WorkingDataExists);

    RvoSensorConfig_SetSensorXRange(config, 2, 1); // 4 columns
    EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), -997);
}

// A job that expects one map for all sensors takes one of each as well.
TEST_F(SurfaceSetupTest, NoSensorsMapIsLeftOut) {
    useSensors(2);
    RvoGlobalParams_SetInputSurfaceMode(params, RvoInputSurfaceMode_SharedMap, 0);
    // Maps of different widths and heights, so that a mix-up of the sensors would show.
    const std::vector<z16s> seen[] = {std::vector<z16s>(40 * 30, 5), std::vector<z16s>(50 * 30, 7)};
    for (const z32s s : {0, 1}) {
        RVOElementSurfaceData_SetUniformSurfaceInput(surface, seen[s].data(), nullptr, 0, 0, s);
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.5, 0.5, 0.001}, {}, 40 + 10 * s, 30, s);
    }
    ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
    for (const z32s s : {0, 1}) {
        RVOElementSurfaceData_SetSensorIndex(surface, s);
        EXPECT_EQ(RVOElementSurfaceData_ImageSizeX(surface), 40 + 10 * s);
        EXPECT_EQ(mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface)).at(15, 20), 5 + 2 * s);
    }
}

TEST_F(SurfaceSetupTest, AScanIsntRefusedForTheFaultOfTheOneBefore) {
    useSensors(2);
    RvoGlobalParams_SetInputSurfaceMode(params, RvoInputSurfaceMode_SharedMap, 0);
    const std::vector<z16s> seen(40 * 30, 5), nothing(40 * 30, none);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, seen.data(), nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.5, 0.5, 0.001}, {}, 40, 30, 0);
    for (const z32s s : {0, 1}) {
        RvoSensorConfig_SetSensorStreamIndex(config, 0, s);
        RvoSensorConfig_SetSensorXRangeMin(config, 15, s);
        RvoSensorConfig_SetSensorXRangeMax(config, 15, s);
        RvoSensorConfig_SetSensorOffsetX(config, 15 * s, s);
        // Side by side the two sensors take 30 mm, but 40 columns of 0.5 mm are just 20 mm.
        RvoSensorConfig_SetSensorXRange(config, 15, s);
    }
    const auto message = [&] { return std::string(RvoGlobalParams_ErrorMessage(params)); };
    EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), -997);
    EXPECT_NE(message().find("as wide as all"), std::string::npos) << message();

    RVOElementSurfaceData_SetSensorIndex(surface, 0);
    RVOElementSurfaceData_SetInputHeight16S(surface, nothing.data());
    // Cleared, so that the text searched for below can't be left from the first scan.
    RvoGlobalParams_ResetErrorMessage(params);
    EXPECT_EQ(RVOElementSurfaceData_SetupExternalHeightmap(surface, 0), -997);
    EXPECT_NE(message().find("are empty"), std::string::npos) << message();
}

TEST_F(SurfaceSetupTest, OneSensorThatSeesNothingDoesNotStopTheOthers) {
    useSensors(2);
    RvoGlobalParams_SetInputSurfaceMode(params, 6, 0);
    const std::vector<z16s> seen(40 * 30, 5), nothing(40 * 30, none);
    for (const z32s s : {0, 1}) {
        RVOElementSurfaceData_SetUniformSurfaceInput(surface, (s == 0 ? nothing : seen).data(), nullptr, 0, 0,
                                                     s);
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.5, 0.5, 0.001}, {}, 40, 30, s);
    }
    // The call reports the blind sensor, yet the other one's maps are ready for use.
    EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), -997);
    EXPECT_TRUE(surface->sensors[1].frames[0].WorkingDataExists);
    // Messages count sensors from 1, so this is index 0, the one that sees nothing.
    EXPECT_NE(std::string(RvoGlobalParams_ErrorMessage(params)).find("Sensor 1"), std::string::npos);
    EXPECT_NE(std::string(RvoGlobalParams_ErrorMessage(params)).find("the others alone"), std::string::npos);
}

TEST_F(SurfaceSetupTest, SensorsWithoutAStreamAreLeftOut) {
    useSensors(2);
    surface->sensors[1].frames[0].WorkingDataExists = 1; // of the last scan
    surface->sensors[1].SensorUsed = 1;
    EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), -997) << "there is no input";
    EXPECT_FALSE(surface->sensors[1].frames[0].WorkingDataExists);
}

TEST_F(SurfaceSetupTest, RefusesStreamsAndSizesThatCannotBe) {
    // Just outside 0 to 15. The setters refuse them; the getter has no error code and answers 0.
    for (const z32s stream : {-1, 16}) {
        EXPECT_NE(RVOElementSurfaceData_SetUniformSurfaceInput(surface, nullptr, nullptr, 0, 0, stream), 1);
        EXPECT_NE(RVOElementSurfaceData_SetRawSurfaceInput(surface, nullptr, nullptr, nullptr, 0, stream), 1);
        EXPECT_EQ(RVOElementSurfaceData_UniformStreamInputSizeX(surface, stream), 0);
    }
    // More than a signed 32-bit number holds; stored in one it would turn negative.
    EXPECT_NE(RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {}, {}, 4000000000u, 1, 0), 1);
}

// ---- outputs

TEST_F(SurfaceSetupTest, ResettingOutputsKeepsTheMapsThatToolsFill) {
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 2);
    RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_Transformed, 0);
    RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_Mask, 1);
    for (const z32s slot : {0, 1}) {
        RVOElementSurfaceData_SetSurfaceOutputMap(surface, numberedMap<z16s>(1, 2), slot);
        RVOElementSurfaceData_SetOutputTransformed(surface, 1, slot);
    }
    RVOElementSurfaceData_ResetSurfaceOutMap(surface);
    // The slot for Transformed gives up its map. The one for Mask keeps its map, but wiped, and no
    // longer counts as existing.
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputMap(surface, 0), nullptr);
    EXPECT_EQ(valuesOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 1)), std::vector<z16s>(2, none));
    EXPECT_FALSE(RVOElementSurfaceData_OutputExists(surface, 1));
    EXPECT_FALSE(RVOElementSurfaceData_OutputTransformed(surface));
}

TEST_F(SurfaceSetupTest, ExportsHeightsAsText) {
    const Scratch folder;
    const z16s heights[] = {1000, none, 0, 2000};
    EXPECT_EQ(RVOElementSurfaceData_ExportHeightMapToAsc(surface, folder.path("a").c_str()), -997);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights, nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.5, 0.25, 0.001}, {1, 2, 3}, 2, 2, 0);
    ASSERT_EQ(RVOElementSurfaceData_ExportHeightMapToAsc(surface, folder.path("a").c_str()), 1);
    // One line for each pixel with a height, so the second is left out. The last one is x = 1 +
    // 0.5, y = 2 + 0.25 and z = 3 + 2000 * 0.001.
    EXPECT_EQ(folder.read("a"), "1.000000\t2.000000\t4.000000\r\n"
                                "1.000000\t2.250000\t3.000000\r\n"
                                "1.500000\t2.250000\t5.000000\r\n");
    // The folder isn't there. A file that can't be written gives 0, missing input -997.
    EXPECT_EQ(RVOElementSurfaceData_ExportHeightMapToAsc(surface, folder.path("no/a").c_str()), 0);
}

// ---- workers

TEST_F(SurfaceSetupTest, TheNumberOfWorkersChangesNoByte) {
    Cloud cloud(2);
    // Sums of such lengths depend on the order of adding, so they show whether the workers' shares
    // are put together in a fixed order.
    for (size_t i = 0; i < cloud.points.size(); ++i) // steps whose lengths don't add up exactly
        cloud.points[i].z = i % 11 ? z16s(i * 7919 % 501) : none;
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 3, nullptr), 1);
    zPoint3d64f scales[2];
    std::vector<z32s> maps[2];
    for (const z32s run : {0, 1}) {
        RVOElementSurfaceData_SetJobQueue(surface, run ? queue.get() : nullptr);
        cloud.handTo(surface, 0);
        RVOElementSurfaceData_CheckPointCloudInputScale(surface, 0);
        scales[run] = RVOElementSurfaceData_UniformStreamInputScale(surface, 0);
        Owned<zArray2> heights(numberedMap<z16s>(37, 5, -90));
        itemsOf<z16s>(heights.get())[50] = none;
        RVOElementSurfaceData_CopyInputData16s(surface, heights, nullptr, {}, {}, {});
        RVOElementSurfaceData_ReverseHeightmaps(surface, 53, 0);
        maps[run] = valuesOf<z32s>(surface->frame().HeightMap);
    }
    // Compared exactly, where a tolerance would hide a sum added in another order.
    EXPECT_EQ(scales[0].x, scales[1].x);
    EXPECT_EQ(maps[0], maps[1]);
    // The queue dies with this test's body, before the fixture's surface does, so the surface has
    // to let go of it first.
    RVOElementSurfaceData_SetJobQueue(surface, nullptr);
}

}
