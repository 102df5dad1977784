// Four line sensors around a gauge plate are aligned: clouds of 4 million points each.
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.h"
#include "ElementTree/RVOElementIO.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Jobs/ReadyJobs.h"
#include "Platform/Class.h"
#include "Utilities/Names/RvoCommand.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

// Simulates four sensors that look at a plate from four directions and times the job that aligns
// them, with two commands on the same clouds. For each column and row of a sensor scanOf follows a
// line through the plate, and plateAlong finds where it leaves it. The benchmark sets up the job
// and its parameters, hands over the cloud, scaling and pose of each sensor and updates the
// surface once; the timed loop then only applies the job and checks its item.
constexpr z32s columns = 2000, rows = 2000, sensors = 4;
constexpr zPoint3d64f pitch = {0.0625, 0.066, 0.013};
// Puts the middle of a scan at zero: it starts at -62.5 along the columns and -66 along the rows.
constexpr zPoint3d64f offset = {-columns / 2 * pitch.x, -rows / 2 * pitch.y, 0};
constexpr RvoCoordinate poses[sensors] = {{.A = 45}, {.A = 45, .B = 180}, {.A = 135}, {.A = 135, .B = 180}};

// The plate of the job: how far a line from a place goes until it leaves it, or a very small number.
z64f plateAlong(zPoint3d64f from, zPoint3d64f up) {
    // Each entry is a pair of parallel planes; a point lies between them if its product with the
    // normal is within -distance and distance. The slanted normals need no unit length, since
    // their distances are on the same scale: x + z <= 57 cuts the side at x = 50 down to z = 7.
    constexpr struct {
        zPoint3d64f normal;
        z64f distance;
    } sides[] = {{{1, 0, 0}, 50},  {{0, 1, 0}, 50}, {{0, 0, 1}, 25}, {{1, 0, 1}, 57},
                 {{1, 0, -1}, 57}, {{0, 1, 1}, 57}, {{0, 1, -1}, 57}};
    // The stretch of the line that lies within all pairs so far, in multiples of "up".
    z64f first = -1e9, last = 1e9;
    for (const auto& [normal, distance] : sides) {
        const z64f start = dot(normal, from), slope = dot(normal, up);
        // The line runs along this pair: it either misses the plate altogether or is not limited
        // by the pair. Dividing by the slope would be useless here.
        if (std::abs(slope) < 1e-9) {
            if (std::abs(start) > distance) return -1e9;
            continue;
        }
        // The crossings with both planes; their order depends on the sign of the slope, hence min
        // and max below. From (0, 0, 70) with "up" along z, the flat pair gives -95 and -45, the
        // slanted ones -127 and -13. The line is inside from -95 to -45, and the result -45 is the
        // top at z = 25.
        const z64f a = (-distance - start) / slope, b = (distance - start) / slope;
        first = std::max(first, std::min(a, b));
        last = std::min(last, std::max(a, b));
    }
    // If the last entry comes after the first exit, the line passes beside the plate.
    return first <= last ? last : -1e9;
}

std::vector<zPoint3d16s> scanOf(z32s sensor) {
    constexpr z64f away = 70;
    const RvoTransform3D pose = RvoGeomCommon_Transform3d(poses[sensor]);
    std::vector<zPoint3d16s> points;
    for (z32s row = 0; row < rows; ++row)
        for (z32s column = 0; column < columns; ++column) {
            const z64f height =
                plateAlong(pointToOuter(pose, {offset.x + column * pitch.x, offset.y + row * pitch.y, away}),
                           axisZ(pose));
            // Marks a miss in all three coordinates; no column or row number reaches it. Misses
            // are sorted out before the division, because -1e9 / 0.013 does not fit into 16 bits.
            // A height of -45 is stored as -3462.
            constexpr z16s none = -32768;
            points.push_back(height < -1e3
                                 ? zPoint3d16s{none, none, none}
                                 : zPoint3d16s{z16s(column), z16s(row), z16s(std::lround(height / pitch.z))});
        }
    return points;
}

void SixteenMillionPoints(benchmark::State& state, RvoCommand command) {
    // Declared before the job and so released after it.
    Owned<zAssembly> library;
    Owned<RvoElement> job;
    SxlLib_Construct(library.out());
    RvoElement_Construct(job.out(), nullptr);
    RvoElement_AddItemWithCommand(job, command);
    RvoGlobalParams* const params = RvoElement_GlobalParams(job);
    RvoGlobalParams_SetSensorCount(params, sensors);
    RvoGlobalParams_SetStoreConfigFile(params, 0, 1);
    RvoGlobalParams_SetStartProcessing(params, 1, 1);
    RvoElement_CreatDescribeMap(job);
    RvoElement_UpdateInputs(job);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    // Kept until the benchmark ends, because the surface is given plain pointers into these
    // vectors.
    std::vector<zPoint3d16s> scans[sensors];
    for (z32s sensor = 0; sensor < sensors; ++sensor) {
        scans[sensor] = scanOf(sensor);
        RVOElementSurfaceData_SetRawSurfaceInput(surface, scans[sensor].data(), nullptr, nullptr, 0, sensor);
        RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, pitch, offset, {}, columns, rows, sensor);
        // The pose coordinate is the very pose the cloud was simulated with; the sensor coordinate
        // below gets only a mode, its other fields stay at their defaults.
        RvoSensorConfig_SetSensorPoseCoordinate(config, sensor, poses[sensor]);
        RvoSensorConfig_SetSensorCoordinate(config, sensor, {.Mode = RvoCoordinateMode_AffineYZX});
    }
    // Called once, after each sensor has its cloud and its scaling.
    RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0);
    RvoElementItem* item = itemsOf<RvoElementItem*>(RvoElement_ElementMap(job))[0];
    for (auto _ : state) {
        RvoElement_Apply(job);
        if (!RvoElementItem_IsMeasured(item)) state.SkipWithError(RvoGlobalParams_ErrorMessage(params));
    }
}
BENCHMARK_CAPTURE(SixteenMillionPoints, Plate, RvoCommand_AlignRing)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(SixteenMillionPoints, AnyBody, RvoCommand_AlignRingCube)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}
