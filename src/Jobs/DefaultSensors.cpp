#include "Jobs/JobTable.h"

namespace {

constexpr Row sensor[] = {
    call<RvoSensorConfig_SetSensorPoseCoordX>(0, each),
    call<RvoSensorConfig_SetSensorPoseCoordY>(0, each),
    call<RvoSensorConfig_SetSensorPoseCoordZ>(0, each),
    call<RvoSensorConfig_SetSensorPoseCoordA>(0, each),
    call<RvoSensorConfig_SetSensorPoseCoordB>(0, each),
    call<RvoSensorConfig_SetSensorPoseCoordC>(0, each),
    call<RvoSensorConfig_SetSensorCoordX>(0, each),
    call<RvoSensorConfig_SetSensorCoordY>(0, each),
    call<RvoSensorConfig_SetSensorCoordZ>(0, each),
    call<RvoSensorConfig_SetSensorCoordA>(0, each),
    call<RvoSensorConfig_SetSensorCoordB>(0, each),
    call<RvoSensorConfig_SetSensorCoordC>(0, each),
    call<RvoSensorConfig_SetSensorXReversed>(off, each),
    call<RvoSensorConfig_SetSensorZReversed>(off, each),
    call<RvoSensorConfig_SetSensorStreamIndex>(each, 0),
    call<RvoSensorConfig_SetSensorStreamOffset>(each, 0),
    call<RvoSensorConfig_SetSensorBackTransform>(each, off),
    call<RvoSensorConfig_SetDefaultSensorRange>(each),
};

}

zResult RvoElement_SetDefaultSensorSettings(RvoElement* element, z32s model, z32s transformMode,
                                            z32s useSensorAxes) {
    CHECK(element);
    RvoSensorConfig* const config = RvoElement_SensorConfig(element);
    JobBuild build = {element, nullptr, 0};
    for (; build.index < RvoGlobalParams_SensorMaxCount(RvoElement_GlobalParams(element)); ++build.index) {
        TRY(RvoSensorConfig_SetSensorType(config, model, build.index));
        TRY(applyRows(build, sensor));
        TRY(RvoSensorConfig_SetSensorTransMode(config, transformMode, build.index));
        TRY(RvoSensorConfig_SetSensorAxisUsed(config, build.index, useSensorAxes ? build.index + 1 : 0));
    }
    return 1;
}
