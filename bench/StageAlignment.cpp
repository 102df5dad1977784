// Two sensors beside a stage are aligned with a plate of pyramids: 8 frames of each, 16 million points in
// all. Their planes have been found before.
#include "Calibration/Bodies/RvoSidePyramid.h"
#include "Calibration/Runs/Stage/RvoSidePyramidSensorCal.h"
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

// Computes the scans of a plate with pyramids for two sensors and eight frames, loads them into a
// job and times one calibration tool on them. plateAt() is the shape, and scanOf() sees it shifted
// and turned by the axis positions that the configuration holds for a frame. The job therefore has
// to be set up before the first scan is computed. It is applied once, untimed, and the tool then
// works on its surface, its plate and its first item.
constexpr z32s columns = 320, rows = 3150, sensors = 2, frames = 8;
constexpr zPoint3d64f pitch = {0.0417, 0.0417, 0.001};
constexpr z64f halfX = 29.45, distance = 34;

// How far the plate reaches out beside (y, z).
z64f plateAt(z64f y, z64f z) {
    // Pyramids stand at y = -44, -22, 0, 22 and 44, and `beside` is the distance to the nearest.
    // `within` is how far a point lies inside the square foot. At y = 25, z = 1 that is 5 - 3 = 2,
    // which gives 29.45 + 1.93. The clamp makes the plate flat outside the foot and the top flat
    // from 3.33 inwards.
    constexpr z64f foot = 5, height = 3.21, slope = height / 3.33;
    const z64f beside = y - 22 * std::clamp(std::round(y / 22), -2., 2.);
    const z64f within = foot - std::max(std::abs(beside), std::abs(z));
    return halfX + std::clamp(within * slope, 0., height);
}
std::vector<z16s> scanOf(RvoSensorConfig* config, z32s sensor, z32s frame) {
    // The first three positions shift the plate along x, y and z, and the fourth turns it, in
    // degrees.
    z64f at[4];
    for (z32s axis = 0; axis < 4; ++axis)
        at[axis] = RvoSensorConfig_FrameProfileStartPosition(config, frame, axis);
    // The second sensor looks from the opposite side, so `side` mirrors both x and y for it.
    const z64f side = sensor ? -1 : 1, c = std::cos(at[3] * radiansPerDegree),
               s = std::sin(at[3] * radiansPerDegree);
    std::vector<z16s> heights;
    for (z32s row = 0; row < rows; ++row)
        for (z32s column = 0; column < columns; ++column) {
            // Row 1575 and column 160 are the middle, the same one that the offset given to the
            // surface below assumes.
            const z64f y = side * (row - rows / 2) * pitch.y - at[1],
                       z = -(column - columns / 2) * pitch.x - at[2];
            z64f x = side * halfX;
            // The turned plate's height depends on the x being sought, so x is put back in six
            // times, starting from the flat plate. At 1 degree each round cuts the error to less
            // than 2 percent; without a turn the first round is exact.
            for (z32s i = 0; i < 6; ++i) x = (side * plateAt(c * y - s * x, z) - s * y) / c;
            // The plate ends 6 mm from its middle in z and 63.1 mm along its length. Beyond that
            // the point is missing.
            const bool isThere = std::abs(z) < 6 && std::abs(c * y - s * x) < 63.1;
            // Heights count from a distance of 34: without a shift, the flat plate at 29.45 gives
            // -4550 and a pyramid's top at 32.66 gives -1340.
            heights.push_back(isThere ? z16s(std::lround((side * (x + at[0]) - distance) / pitch.z))
                                      : -32768);
        }
    return heights;
}

void SixteenMillionPoints(benchmark::State& state) {
    // The tool is declared last and so destroyed first, ahead of the job whose surface and plate
    // it is given.
    Owned<zAssembly> library;
    Owned<RvoElement> job;
    Owned<RvoSidePyramidSensorCal> tool;
    SxlLib_Construct(library.out());
    RvoElement_Construct(job.out(), nullptr);
    RvoElement_AddItemWithCommand(job, RvoCommand_SidePyramidAlignExternal);
    RvoGlobalParams* const params = RvoElement_GlobalParams(job);
    RvoGlobalParams_SetSensorCountEdit(params, sensors, 4, 1);
    RvoGlobalParams_SetWorkingResampleRate(params, 1, 1);
    RvoGlobalParams_SetStartProcessing(params, 1, 1);
    RvoElement_CreatDescribeMap(job);
    RvoElement_UpdateInputs(job);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    for (z32s sensor = 0; sensor < sensors; ++sensor) {
        RvoSensorConfig_SetSensorYReversed(config, 0, sensor);
        for (z32s frame = 0; frame < frames; ++frame) {
            const std::vector<z16s> heights = scanOf(config, sensor, frame);
            // Frame and sensor are chosen first, because the input calls below name neither.
            RVOElementSurfaceData_SetFrameIndex(surface, frame);
            RVOElementSurfaceData_SetSensorIndex(surface, sensor);
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(
                surface, pitch, {-columns / 2 * pitch.x, -rows / 2 * pitch.y, 0}, columns, rows, 0);
            // `heights` ends with this pass of the loop, so its data has to be taken over here.
            RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
        }
    }
    // Applying the job finds the planes that the timed tool starts from.
    RvoElement_Apply(job);
    RvoElementItem* item = itemsOf<RvoElementItem*>(RvoElement_ElementMap(job))[0];
    RvoSidePyramidSensorCal_Construct(tool.out(), nullptr);
    RvoSidePyramidSensorCal_SetSurface(tool, surface);
    RvoSidePyramidSensorCal_SetPyramidPlate(tool, RvoElement_SidePyramid(job));
    RvoSidePyramidSensorCal_SetFrameCount(tool, frames);
    RvoSidePyramidSensorCal_SetSensorCount(tool, sensors);
    RvoSidePyramidSensorCal_SetStep(tool, 8);
    // The same tool and item serve each pass, and the check after every run stops a benchmark that
    // finds nothing.
    for (auto _ : state) {
        RvoSidePyramidSensorCal_RunMultiSensor(tool, item);
        if (!RvoElementItem_IsMeasured(item)) state.SkipWithError("nothing was found");
    }
}
BENCHMARK(SixteenMillionPoints)->Unit(benchmark::kMillisecond)->UseRealTime();

}
