#include "Calibration/System/RvoSensorConfig.x.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Utilities/Files/RvoDateTime.h"
#include "Utilities/Names/RVOElemUtilities.h"
#include "Utilities/Names/RvoSensorModel.h"

#include <algorithm>
#include <iterator>
#include <string_view>

DEFINE_CLASS(RvoSensorConfig)

namespace axisLayout {
using Block = RvoSensorConfigAxis;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigAxis.fields.h"
}
namespace sensorLayout {
using Block = RvoSensorConfigSensor;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigSensor.fields.h"
}
namespace frameLayout {
using Block = RvoSensorConfigFrame;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigFrame.fields.h"
}
namespace cameraLayout {
using Block = RvoSensorConfigCamera;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigCamera.fields.h"
}
namespace blockLayout {
using Block = RvoSensorConfigBlock;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.fields.h"
}

#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.fields.h"
#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, state, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.state.h"
#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block.frames, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigFrame.fields.h"
#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block.cameras, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigCamera.fields.h"

// ---- the object

static zResult initialise(RvoSensorConfig& config) {
    z32s number = 0;
    for (RvoSensorConfigSensor& sensor : config.block.sensors) {
        sensor.Color = z32s(RVOElemUtilities_DefaultColor(z32u(number)));
        TRY(zStrPrintf(sensor.Sensor_ID, sizeof sensor.Sensor_ID, "00000%d", ++number));
    }
    number = 0;
    for (RvoSensorConfigFrame& frame : config.block.frames)
        TRY(zStrPrintf(frame.FileName, sizeof frame.FileName, "AxesProfile_%d.txt", number++));
    return 1;
}

zResult RvoSensorConfig_Construct(RvoSensorConfig** config, zAlloc* allocator) {
    return construct(config, allocator, initialise);
}

zResult RvoSensorConfig_Clone(RvoSensorConfig* source, RvoSensorConfig** config) {
    CHECK(source);
    if (!config) return zFailure_BadArgument;
    Owned<RvoSensorConfig> copy;
    TRY(RvoSensorConfig_Construct(copy.out(), nullptr));
    TRY(RvoSensorConfig_Assign(copy, source));
    *config = copy.release();
    return 1;
}

static zResult copyOutline(Owned<zArrayList>& list, const zArrayList* source) {
    if (zArrayList_Count(source) < 1) return 1;
    TRY(zArrayList_Construct(list.out(), zArrayList_ItemType(source), 0, nullptr));
    return zArrayList_Assign(list, source);
}

zResult RvoSensorConfig_Assign(RvoSensorConfig* config, RvoSensorConfig* source) {
    CHECK(config, source);
    if (config == source) return 1;
    const z32s sensorCount = RvoSensorConfig_SensorCount(source);
    RvoSensorConfig_FrameCount(source);
    config->block = source->block;
    std::ranges::copy(source->AxisCurrentPositions, config->AxisCurrentPositions);

#define KEEP(Name)
#define COPY(Name) config->state.Name = source->state.Name;
#define FIELD(kind, assign, Type, Name, ...) assign(Name)
#include "Calibration/System/RvoSensorConfig.state.h"
#undef COPY
#undef KEEP

    for (z32s s = 0; s < z32s(std::size(config->sensorStates)); ++s) {
        RvoSensorState& to = config->sensorStates[s];
        const RvoSensorState& from = source->sensorStates[s];
        to.CurrentPosition = from.CurrentPosition;
        // A text that fills its field may have been cut, and a cut path is another file's.
        if (zStrLength(from.TempName) < z64s(sizeof to.TempName) - 1)
            zStrCopy(to.TempName, sizeof to.TempName, from.TempName);
        if (RvoGeomCommon_SensorType(source->block.sensors[s].Mode) != 0) {
            TRY(copyOutline(to.contourVertices, from.contourVertices));
            TRY(copyOutline(to.contourFacets, from.contourFacets));
        }
        const bool isCalibrated = s < sensorCount && source->block.sensors[s].CalibrationParamsUsed;
        TRY(RvoSensorConfig_CopyCalibrationParams(config,
                                                  isCalibrated ? from.CalibrationParams.get() : nullptr, s));
    }
    return 1;
}

void* RvoSensorConfig_Params(RvoSensorConfig* config) {
    CHECK(config);
    return &config->block;
}

DEFINE_GETTER(RvoSensorConfig, DefaultSensorType, zArrayList*, DefaultSensorType);

static void repairField(RvoSensorConfigSensor& block) {
#define FIELD(kind, ...) BLOCK_##kind(REPAIR, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigSensor.fields.h"
    block.CalibrationParamsUsed = 0;
}
static void repairField(RvoSensorConfigFrame& block) {
#define FIELD(kind, ...) BLOCK_##kind(REPAIR, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigFrame.fields.h"
}
void repairField(RvoSensorConfigCamera& block) {
#define FIELD(kind, ...) BLOCK_##kind(REPAIR, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigCamera.fields.h"
}

void takeStoredConfig(RvoSensorConfig* config, const void* bytes, z64s count) {
    RvoSensorConfigBlock& block = config->block;
    zMemCopy(&block, bytes, z64u(std::clamp<z64s>(count, 0, sizeof block)));
    for (RvoSensorState& state : config->sensorStates) state.CalibrationParams.reset();
#define FIELD(kind, ...) BLOCK_##kind(REPAIR, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.fields.h"
}

namespace {

constexpr bool isOffer(std::string_view field) {
    return field.starts_with("Edit") || field.ends_with("Editable") || field == "OutputUncertainty" ||
           field.starts_with("OutputSensor") || field.starts_with("OutputAxis");
}
template <bool isReset, class T> void resetIf(T& field, const T& fresh) {
    if constexpr (isReset) zMemCopy(&field, &fresh, sizeof field);
}

}

void withdrawSettings(RvoSensorConfig* config) {
    static const RvoSensorConfigBlock fresh;
#define RESET_OFFER(offset, Type, Name, ...) resetIf<isOffer(#Name)>(config->block.Name, fresh.Name);
#define FIELD(kind, ...) BLOCK_##kind(RESET_OFFER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.fields.h"
}

// ---- the global parameters and their counts

zResult RvoSensorConfig_SetGlobalParams(RvoSensorConfig* config, RvoGlobalParams* params) {
    CHECK(config);
    config->GlobalParams = params;
    RvoSensorConfig_SensorCount(config);
    RvoSensorConfig_FrameCount(config);
    return 1;
}

DEFINE_GETTER(RvoSensorConfig, GlobalParams, RvoGlobalParams*, GlobalParams);

z32s RvoSensorConfig_SensorCount(RvoSensorConfig* config) {
    CHECK(config);
    if (RvoGlobalParams* params = config->GlobalParams) {
        config->block.SensorCount = RvoGlobalParams_SensorCount(params);
        config->block.CameraCount = RvoGlobalParams_CameraCount(params);
    }
    return config->block.SensorCount;
}

z32s RvoSensorConfig_FrameCount(RvoSensorConfig* config) {
    CHECK(config);
    if (config->GlobalParams) config->block.FrameCount = RvoGlobalParams_FrameCount(config->GlobalParams);
    return config->block.FrameCount;
}

z32s RvoSensorConfig_InputSurfaceMode(RvoSensorConfig* config) {
    CHECK(config);
    return RvoGlobalParams_InputSurfaceMode(config->GlobalParams);
}

// ---- settings

zResult RvoSensorConfig_SetFrameIndex(RvoSensorConfig* config, z32s frame) {
    CHECK(config);
    config->state.FrameIndex = std::clamp<z32s>(frame, 0, config->block.FrameCount);
    return 1;
}

zResult RvoSensorConfig_ResetUpdate(RvoSensorConfig* config) {
    CHECK(config);
    config->state.IsUpdate = 0;
    return 1;
}

zResult RvoSensorConfig_SetInitDone(RvoSensorConfig* config) {
    CHECK(config);
    config->state.InitDone = 1;
    return 1;
}

zResult RvoSensorConfig_ResetInitDone(RvoSensorConfig* config) {
    CHECK(config);
    config->state.InitDone = 0;
    return 1;
}

#define DEFINE_AXIS_OUTPUT(Name)                                                                             \
    z32s RvoSensorConfig_##Name(RvoSensorConfig* config, z32s axis) {                                        \
        CHECK(config);                                                                                       \
        const z32s* used = checked(config->block.Name, axis);                                                \
        return used ? *used : 0;                                                                             \
    }                                                                                                        \
    zResult RvoSensorConfig_Set##Name(RvoSensorConfig* config, z32s value, z32s axis) {                      \
        CHECK(config);                                                                                       \
        if (z32s* used = checked(config->block.Name, axis)) *used = value;                                   \
        return 1;                                                                                            \
    }
DEFINE_AXIS_OUTPUT(OutputAxisCoordA)
DEFINE_AXIS_OUTPUT(OutputAxisCoordB)
DEFINE_AXIS_OUTPUT(OutputAxisCoordX)
DEFINE_AXIS_OUTPUT(OutputAxisCoordY)
DEFINE_AXIS_OUTPUT(OutputAxisCoordZ)

zResult RvoSensorConfig_SetOutputSensorCoord(RvoSensorConfig* config, z32s used) {
    CHECK(config);
    RvoSensorConfigBlock& block = config->block;
    for (z32s* part : {&block.OutputSensorCoordX, &block.OutputSensorCoordY, &block.OutputSensorCoordZ,
                       &block.OutputSensorCoordA, &block.OutputSensorCoordB, &block.OutputSensorCoordC})
        *part = used;
    return 1;
}

// ---- calibration

static constexpr char notAligned[] = "Not Aligned";

zResult RvoSensorConfig_SetCalibrationStatus(RvoSensorConfig* config, z32s status) {
    CHECK(config);
    RvoSensorConfigBlock& block = config->block;
    block.Calibrated = status;
    if (status)
        TRY(RvoGeomCommon_DateTimeNow(block.CalibrationDate, sizeof block.CalibrationDate));
    else
        TRY(zStrCopy(block.CalibrationDate, sizeof block.CalibrationDate, notAligned));
    if (!config->GlobalParams) return 1;
    TRY(RvoGlobalParams_SetCalibrationPerformed(config->GlobalParams, status));
    return RvoGlobalParams_SetCalibrationDateTime(config->GlobalParams, block.CalibrationDate);
}

zResult RvoSensorConfig_SetCalibrationDate(RvoSensorConfig* config, const char* date) {
    CHECK(config);
    RvoSensorConfigBlock& block = config->block;
    TRY(zStrCopy(block.CalibrationDate, sizeof block.CalibrationDate, date));
    block.Calibrated = block.CalibrationDate[0] && !zStrEquals(block.CalibrationDate, notAligned);
    return 1;
}

DEFINE_SETTER(RvoSensorConfig, BodyOrderIndex, z8s, block.BodyOrderIndex);

// ---- kept for hosts

zResult RvoSensorConfig_CheckProfileOffsetCount(RvoSensorConfig*) { return 1; }
z64f RvoSensorConfig_SensorProfileRangeY(RvoSensorConfig*, z32s) { return 0; }
zPoint3d64f RvoSensorConfig_SensorsOffsetPosition(RvoSensorConfig*, z32s, z32s) { return {}; }
zPoint3d64f RvoSensorConfig_ScansOffsetPosition(RvoSensorConfig*, z32s, z32s) { return {}; }
z32s RvoSensorConfig_LocalScanLinePosition(RvoSensorConfig*, z32s, z32s) { return 0; }
z32s RvoSensorConfig_LocalSensorLinePosition(RvoSensorConfig*, z32s, z32s) { return 0; }
z32s RvoSensorConfig_OutputStartPositionX(RvoSensorConfig*, z32s) { return 0; }
z32s RvoSensorConfig_OutputEndPositionX(RvoSensorConfig*, z32s) { return 0; }
