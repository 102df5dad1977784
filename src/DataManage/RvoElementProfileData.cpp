// Sensors that deliver single profiles: a row of heights at a fixed pitch, or of pairs of x and z.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Items/ContourItem.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <cmath>

// ---- inputs

static zResult setProfile(RVOElementSurfaceData* surface, const z8u* intensity, z32u count, z32s stream) {
    if (!checked(surface->streams, stream) || count > std::numeric_limits<z32s>::max())
        return zFailure_BadArgument;
    RvoSurfaceDataStream& input = surface->streams[stream];
    RvoSurfaceDataSensor& sensor = surface->sensors[stream];
    input.Intensity = intensity;
    input.IsLeft = false;
    sensor.setIntensity(intensity);
    input.RawSizeX = input.UniformSizeX = sensor.InputPCSizeX = sensor.InputSizeX = z32s(count);
    input.RawSizeY = input.UniformSizeY = sensor.InputPCSizeY = sensor.InputSizeY = 1;
    return 1;
}

zResult RVOElementSurfaceData_SetProfileUniformDataRange(RVOElementSurfaceData* surface, const z16s* heights,
                                                         const z8u* intensity, z32u count, z32s stream) {
    CHECK(surface);
    TRY(setProfile(surface, intensity, count, stream));
    surface->streams[stream].UniformInput = surface->sensors[stream].InputHeight = heights;
    surface->sensors[stream].SensorUsed = heights != nullptr;
    surface->StreamCount = stream + 1;
    return 1;
}

zResult RVOElementSurfaceData_SetProfileRawDataRange(RVOElementSurfaceData* surface, const zPoint16s* profile,
                                                     const z8u* intensity, z32u count, z32s stream) {
    CHECK(surface);
    TRY(setProfile(surface, intensity, count, stream));
    surface->streams[stream].RawProfile = surface->sensors[stream].InputRawProfile = profile;
    surface->sensors[stream].SensorUsed = profile != nullptr;
    return 1;
}

zResult RVOElementSurfaceData_SetInputRawProfile(RVOElementSurfaceData* surface, const zPoint16s* profile) {
    CHECK(surface);
    surface->sensor().InputRawProfile = surface->stream().RawProfile = profile;
    return 1;
}

// ---- working profiles

namespace {

void orientProfile(RVOElementSurfaceData* surface) { // there is no y
    const zBool yReversed = surface->frame().YReversed;
    surface->orientFrame(surface->SensorIndex);
    surface->frame().YReversed = yReversed;
}

}

zResult RVOElementSurfaceData_SetRawProfileRange(RVOElementSurfaceData* surface) {
    CHECK(surface);
    orientProfile(surface);
    surface->frame().Scale = surface->sensor().InputScale;
    surface->frame().Offset = surface->sensor().InputOffset;
    return 1;
}

zResult RVOElementSurfaceData_ResampleInputRawProfile(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return 1;
}

zResult RVOElementSurfaceData_CopyInputUniformProfile(RVOElementSurfaceData* surface) {
    CHECK(surface);
    RvoSurfaceDataSensor& sensor = surface->sensor();
    if (!sensor.InputHeight) return refuseEmptyInput(surface);
    Owned<zArray2> heightMap, maskMap, intensityMap;
    TRY(makeMap<z32s>(heightMap, sensor.InputSizeY, sensor.InputSizeX));
    TRY(makeMap<z16s>(maskMap, sensor.InputSizeY, sensor.InputSizeX));
    const z8u* inputIntensity = sensor.pointIntensity();
    if (inputIntensity) TRY(makeMap<z8u>(intensityMap, sensor.InputSizeY, sensor.InputSizeX));
    TRY(RVOElementSurfaceData_SetRawProfileRange(surface));

    RvoSurfaceDataFrame& frame = surface->frame();
    const z32s offset = toInt32(std::round(sensor.InputOffset.z / sensor.InputScale.z));
    const z64s width = sensor.InputSizeY > 0 ? sensor.InputSizeX : 0;
    z32s* height = mapOf<z32s>(heightMap).data;
    z16s* mask = mapOf<z16s>(maskMap).data;
    z8u* intensity = mapOf<z8u>(intensityMap).data;
    z32s lowest = 32767;
    for (z64s i = 0; i < width; ++i) {
        const z64s target = frame.XReversed ? width - 1 - i : i;
        if (intensity) intensity[target] = inputIntensity[i];
        if (sensor.InputHeight[i] == noHeight) continue;
        const z32s value = z32s(z32u(sensor.InputHeight[i]) + z32u(offset));
        height[target] = frame.ZReversed ? z32s(-z32u(value)) : value;
        mask[target] = 1;
        lowest = std::min(lowest, height[target]);
    }
    for (z64s x = 0; x < width; ++x)
        if (!mask[x]) height[x] = lowest - 1;

    frame.dropMaps();
    frame.takeHeights(heightMap.release());
    frame.takeMask(maskMap.release());
    frame.IntensityMap = std::move(intensityMap);
    frame.Offset.z = 0; // the heights have it now
    if (frame.XReversed) frame.Offset.x = -(frame.Offset.x + z64f(width - 1) * frame.Scale.x);
    sensor.OutputSizeX = sensor.InputSizeX;
    sensor.OutputSizeY = sensor.InputSizeY;
    return 1;
}

// ---- profiles as items of the element map

namespace {

constexpr z32s fewestPoints = 6;

// The current sensor's profile in mm, in `points`.
zResult readProfile(RVOElementSurfaceData* surface, Buffer<RvoProfilePoint>& points) {
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const RvoSurfaceDataFrame& frame = surface->frame();
    const z16s* heights =
        surface->InputSurfaceMode == RvoInputSurfaceMode_Profiles ? sensor.InputHeight : nullptr;
    const zPoint16s* pairs =
        surface->InputSurfaceMode == RvoInputSurfaceMode_RawProfiles ? sensor.InputRawProfile : nullptr;
    if (!heights && !pairs) return 1;
    z32s segment = 0;
    bool inSegment = false;
    for (z32s n = 0; n < sensor.InputSizeX; ++n) { // along x, as their normals want it
        const z32s i = frame.XReversed ? sensor.InputSizeX - 1 - n : n;
        const zPoint64f raw =
            heights ? zPoint64f{z64f(i), z64f(heights[i])} : zPoint64f{z64f(pairs[i].x), z64f(pairs[i].y)};
        const bool valid = raw.x != noHeight && raw.y != noHeight;
        if (inSegment && !valid) ++segment;
        inSegment = valid;
        if (!valid) continue;
        RvoProfilePoint point;
        point.x = z32f(sensor.InputOffset.x + raw.x * sensor.InputScale.x) * (frame.XReversed ? -1 : 1);
        point.y = z32f(sensor.InputOffset.z + raw.y * sensor.InputScale.z) * (frame.ZReversed ? -1 : 1);
        point.segment = segment;
        TRY(points.append(point));
    }
    return 1;
}

zResult addProfileItem(RVOElementSurfaceData* surface) {
    if (!surface->ElementMapIO) return 1;
    RvoElementItem* item = nullptr;
    TRY(RvoElementMapIO_AddSurfaceFrameItem(surface->ElementMapIO, &item, RvoCommand_ContourSensorProfile,
                                            surface->SensorIndex, surface->FrameIndex));
    if (!item) return 1;
    contourItem::inputColumns.in(item->block) = surface->sensor().InputSizeX;
    TRY(RvoElementItem_SetEditItemValue(item, 4, 3));
    TRY(RvoElementItem_ClearMeasurement(item));

    Buffer<RvoProfilePoint> found;
    TRY(readProfile(surface, found));
    if (found.size() < fewestPoints) return 1;
    Owned<zArray1> profile;
    TRY(makeArray<RvoProfilePoint>(profile, found.size()));
    const auto points = itemsOf<RvoProfilePoint>(profile.get());
    std::copy(found.begin(), found.end(), points.begin());
    setContourNormals(points);

    const auto [left, right] = std::minmax_element(points.begin(), points.end(),
                                                   [](const auto& a, const auto& b) { return a.x < b.x; });
    const auto [low, high] = std::minmax_element(points.begin(), points.end(),
                                                 [](const auto& a, const auto& b) { return a.y < b.y; });
    const z64f width = right->x - left->x, height = high->y - low->y;
    contourItem::step.in(item->block) = width / z64f(points.count + 1);
    TRY(RvoElementItem_SetDimension(item, {width, 0, height}));
    TRY(RvoElementItem_SetItemUsed(item, 1));
    TRY(RvoElementItem_SetProfileData(item, profile.release(), RvoItemDataType_ProfilePoint));
    return RvoElementItem_SetMeasureStatus(item, 1);
}

}

zResult RVOElementSurfaceData_UpdateSensorUniformProfileInput(RVOElementSurfaceData* surface, z32u addItems) {
    CHECK(surface);
    const z32s count = surface->usedSensors();
    surface->StreamCount = count;
    surface->InputSurfaceMode = RvoInputSurfaceMode_Profiles;
    TRY(feedUniformStreams(surface));
    return buildSensors(surface, count, [&](z32s) -> zResult {
        TRY(RVOElementSurfaceData_CopyInputUniformProfile(surface));
        return addItems ? addProfileItem(surface) : 1;
    });
}

zResult RVOElementSurfaceData_UpdateSensorRawProfileInput(RVOElementSurfaceData* surface, z32u addItems) {
    CHECK(surface);
    z32s count = RvoGlobalParams_SensorCount(surface->GlobalParams);
    if (count == 0) count = RvoGlobalParams_SensorMaxCount(surface->GlobalParams);
    surface->InputSurfaceMode = RvoInputSurfaceMode_RawProfiles;
    for (z32s s = 0; s < std::min(count, surfaceSensors); ++s) {
        surface->SensorIndex = s;
        TRY(RVOElementSurfaceData_SetRawProfileRange(surface));
        TRY(RVOElementSurfaceData_ResampleInputRawProfile(surface));
        if (addItems) TRY(addProfileItem(surface));
    }
    surface->SensorIndex = 0;
    return 1;
}
