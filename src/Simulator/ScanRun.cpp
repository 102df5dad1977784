#include "Simulator/ScanRun.x.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/TransformItem.h"
#include "Simulator/SensorScan.x.h"

namespace {

// Without one on display, the first one is.
z32s displayed(z32s index, z32s count) { return index >= 0 && index < count ? index : 0; }

zResult selectSensors(ScanRun& run) {
    const z32s count = run.sensorCount, half = (count + 1) / 2;
    const auto select = [&](z32s begin, z32s end) -> zResult {
        for (z32s sensor = begin; sensor < end; ++sensor) TRY(run.sensors.append(sensor));
        return 1;
    };
    run.sensors.clear();
    switch (run.mode) {
    case RvoSimulatorMode_PointsOfActive:
    case RvoSimulatorMode_HeightsOfActive: {
        const z32s sensor = displayed(RvoSensorConfig_DisplaySensorIndex(run.simulator->sensorConfig), count);
        return select(sensor, sensor + 1);
    }
    case RvoSimulatorMode_PointsOfFirstHalf:
    case RvoSimulatorMode_HeightsOfFirstHalf:
        return select(0, half);
    case RvoSimulatorMode_PointsOfSecondHalf:
    case RvoSimulatorMode_HeightsOfSecondHalf:
        return select(half, count);
    case RvoSimulatorMode_PointsOfAll:
    case RvoSimulatorMode_HeightsOfAll:
        return select(0, count);
    }
    return 1;
}

zResult scanSensors(ScanRun& run, const RvoTransform3D& body) {
    for (const z32s sensor : run.sensors) {
        run.currentSensor = sensor;
        RvoSimulatorSlot& slot = run.simulator->slots[sensor];
        TRY(setUpGrid(run.simulator, sensor, run.areAllOnAxes, slot.grid));
        setUpTransforms(run.simulator, sensor, body, slot);
        TRY(renderSensor(run.simulator, slot));
        run.seesAnything |= !slot.isEmpty;
    }
    return 1;
}

// The part lies still, or one axis moves it below the sensors.
zResult scanStatic(ScanRun& run) {
    TRY(selectSensors(run));
    const bool isRotary = motionOf(run.simulator->sensorConfig) == ScanMotion::Rotary;
    TRY(isRotary ? scanRotary(run) : scanSensors(run, bodyTransform(run.simulator)));
    if (!run.sensors.empty()) run.simulator->firstScanned = run.sensors[0];
    TRY(outputScan(run, nullptr));
    return outputProfile(run);
}

// The sensors of one group scan all frames; the part stands in the middle of each frame's travel.
template <class IsWanted> zResult scanFrames(ScanRun& run, const IsWanted& isWanted) {
    const RvoTransform3D body = bodyTransform(run.simulator);
    ScanFile file;
    if (run.exportFrames == RvoExportFrames_MovingTarget) TRY(file.open(run, 0));
    for (run.currentFrame = 0; run.currentFrame < run.frameCount; ++run.currentFrame) {
        if (!isWanted(run.currentFrame)) continue;
        const RvoTransform3D moved =
            RvoSensorConfig_FrameTransform(run.simulator->sensorConfig, run.currentFrame, 0.5, 0);
        TRY(scanSensors(run, moved * body));
        if (run.wantsPoints()) run.currentSensor = run.sensors[0]; // names the file of clouds
        TRY(outputScan(run, &file));
    }
    return file.close(run);
}

// Every sensor moves along an axis. Sensors on one axis scan together.
zResult scanOnAxes(ScanRun& run) {
    RvoSensorConfig* const config = run.simulator->sensorConfig;
    const auto axisOf = [&](z32s sensor) { return RvoSensorConfig_SensorAxisUsed(config, sensor); };
    z32s groups = 0;
    for (z32s sensor = 0; sensor < run.sensorCount; ++sensor) {
        bool isFirst = true;
        for (z32s other = 0; other < sensor; ++other) isFirst &= axisOf(other) != axisOf(sensor);
        groups += isFirst;
    }
    const bool isGrouped = groups < run.sensorCount;
    const z32s shownSensor = displayed(RvoSensorConfig_DisplaySensorIndex(config), run.sensorCount),
               shownFrame = displayed(RvoSensorConfig_DisplayFrameIndex(config), run.frameCount);

    for (z32s axis = 1; axis <= simulatorSlots; ++axis) {
        run.sensors.clear();
        for (z32s sensor = 0; sensor < run.sensorCount; ++sensor)
            if (axisOf(sensor) == axis) TRY(run.sensors.append(sensor));
        if (run.sensors.empty()) continue;
        run.currentSensor = run.sensors[0];
        // Without a file for them, only what is on display is scanned.
        TRY(scanFrames(run, [&](z32s frame) {
            return isGrouped || run.exportFrames == RvoExportFrames_MovingTarget ||
                   (run.sensors[0] == shownSensor && frame == shownFrame);
        }));
    }
    return 1;
}

// The scan before is none of this scene.
zResult dropOldScan(const ScanRun& run) {
    RVOElementSurfaceData* const surface = run.surface();
    if (!surface) return 1;
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, 0));
    const z32s slot = findOutput(surface, run.wantsPoints() ? RvoSurfaceOutputType_PointCloud
                                                            : RvoSurfaceOutputType_Transformed);
    if (slot < 0) return 1;
    TRY(RVOElementSurfaceData_SetSurfaceOutputMap(surface, nullptr, slot));
    return RVOElementSurfaceData_SetOutputExists(surface, 0, slot);
}

}

zResult RvoSimulator_Run(RvoSimulator* simulator, RvoElementItem* item) {
    CHECK(simulator, item);
    RvoGeomBcd* const scene = simulator->bcdFile.get();
    RvoSensorConfig* const config = simulator->sensorConfig;
    RvoGlobalParams* const params = simulator->globalParams;
    if (!config || !params) return RvoElementItem_SetProcessStatus(item, 1);

    ScanRun run{.simulator = simulator,
                .item = item,
                .mode = transformItem::simulation.of(item),
                .exportFrames = RvoGlobalParams_ExportFramesMode(params),
                .sensorCount = std::clamp(RvoSensorConfig_SensorCount(config), 0, simulatorSlots),
                .frameCount = RvoGlobalParams_FrameCount(params),
                .hasIntensity =
                    !isDrawnByFormula(simulator) && RvoGlobalParams_IntensityOutputMode(params) > 0,
                .areAllOnAxes = true};
    for (z32s sensor = 0; sensor < run.sensorCount; ++sensor)
        run.areAllOnAxes &= RvoSensorConfig_SensorAxisUsed(config, sensor) > 0;
    if (!simulator->jobQueue && scene) simulator->jobQueue = scene->JobQueue;
    if (scene && run.mode <= RvoSimulatorMode_Mesh) return RvoElementItem_SetMeasureStatus(item, 1);
    const zResult status = !scene ? 1 : run.areAllOnAxes ? scanOnAxes(run) : scanStatic(run);
    if (run.seesAnything && status == 1) return RvoElementItem_SetMeasureStatus(item, 1);
    TRY(dropOldScan(run));
    if (!run.seesAnything)
        TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error,
                                            "Error: The simulated sensors have seen nothing."));
    TRY(RvoElementItem_SetMeasureStatus(item, 0));
    TRY(RvoElementItem_SetProcessStatus(item, 1));
    return status;
}
