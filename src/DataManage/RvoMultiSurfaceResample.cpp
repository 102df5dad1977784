/*
 * Looks up which axis moves in a frame and over what range, where the frame's profiles start and
 * how many there are, and how many points one sensor puts in a profile. Run has findProfiles store
 * all this in the tool first, because the sizes found there shape the three maps. The maps are
 * only allocated here; no heights are written to them.
 */
#include "DataManage/RvoMultiSurfaceResample.x.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/JobMessages.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <cmath>

DEFINE_CLASS(RvoMultiSurfaceResample)

zResult RvoMultiSurfaceResample_Construct(RvoMultiSurfaceResample** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

// clang-format off
DEFINE_SET(RvoMultiSurfaceResample, settings, , z32s,  CoordinateSystem)
DEFINE_SET(RvoMultiSurfaceResample, settings, , zBool, IntensityUsed)
DEFINE_SET(RvoMultiSurfaceResample, settings, , zBool, RawDataUsed)
// clang-format on

// Finds the profiles of the sensor in the frame. False when the item has none.
static bool findProfiles(RvoMultiSurfaceResample& tool, RvoElementItem* item, z32s sensor, z32s frame) {
    RVOElementSurfaceData* surface = item ? RvoElementItem_Surface(item) : nullptr;
    if (!surface) return false;
    // Stored before the sensor and frame are checked, so that Run can still report a wrong one.
    tool.GlobalParams = RVOElementSurfaceData_GlobalParams(surface);
    RvoSensorConfig* config = RVOElementSurfaceData_RvoSensorConfig(surface);
    // Both indexes count from 0: with two sensors, 0 and 1 pass, while -1 and 2 are refused.
    if (!config || sensor < 0 || sensor >= RvoSensorConfig_SensorCount(config) || frame < 0 ||
        frame >= RvoSensorConfig_FrameCount(config))
        return false;
    // Keeps maps of an earlier run from outlasting this one when no axis moves or RawDataUsed is
    // off.
    for (auto* map : {&tool.HeightMap, &tool.MaskMap, &tool.IntensityMap}) map->reset();
    if (RvoSensorConfig_FrameActiveAxisRange(config, frame, &tool.AxisStart, &tool.AxisEnd,
                                             &tool.AxisIndex) != 1)
        return false;
    // The lower limit keeps a resolution of 0 out of the division: a range of 50 gives 500 points
    // at 0.1, and 50000 at 0.
    const z64f resolution = std::max(RvoSensorConfig_SensorXResolution(config, sensor), 0.001);
    tool.PointCount = toInt32(std::round(RvoSensorConfig_SensorXRange(config, sensor) / resolution));
    tool.ProfileOffset = RvoSensorConfig_FrameProfileOffset(config, frame);
    tool.ProfileCount = RvoSensorConfig_FrameProfileCount(config, frame);
    return true;
}

zResult RvoMultiSurfaceResample_Run(RvoMultiSurfaceResample* tool, RvoElementItem* item, z32s sensor,
                                    z32s frame) {
    CHECK(tool);
    if (!findProfiles(*tool, item, sensor, frame)) {
        if (tool->GlobalParams)
            RvoGlobalParams_SetErrorMessage(tool->GlobalParams, RvoMessageKind_Error,
                                            jobMessage::wrongSensors);
        return 0;
    }
    // Succeeds with empty maps; the axis range and the counts are set all the same.
    if (!tool->settings.RawDataUsed) return 1;
    TRY(makeMap<z32s>(tool->HeightMap, tool->ProfileCount, tool->PointCount));
    TRY(makeMap<z16s>(tool->MaskMap, tool->ProfileCount, tool->PointCount));
    return makeMap<z8u>(tool->IntensityMap, tool->ProfileCount, tool->PointCount);
}
