// Four sensors around a turning table, each with 2000 profiles of 2000 points of a square bar, aligned with
// eight workers.
#include "Calibration/Runs/TurningTable/RvoSquareBarQaRadialCal.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Simulates what four sensors measure on a square bar during one turn, and times the tool that
// aligns them. Scan sets up the parameters, the sensor configuration, the surface and the tool,
// then gives the surface a height map and a mask for each sensor. The sensor count is set before
// the first sensor is selected. alignSensors repeats the run on this one surface and accepts it
// only if it returns 1 and the item is measured.
constexpr z32s sensors = 4;
constexpr z64s profiles = 2000, points = 2000;
constexpr zPoint3d64f scale = {0.02, 360.0 / profiles, 0.001};

// From the axis to the bar, which lies a little beside it.
z64f radiusAt(z64f angle) {
    constexpr z64f half = 20, x = 2, y = 1;
    // The direction of the ray. The minus sign lets it turn the opposite way as the angle grows.
    const z64f c = std::cos(angle), s = -std::sin(angle);
    // The distance to the side that the ray meets first, with one term for each pair of sides.
    // copysign chooses the side of the pair: at angle 0 it is the one at x = 22, half a turn later
    // the one at x = -18, a distance of 18. A ray along a pair divides by zero or nearly so and
    // gets an infinite or huge distance, so the other term wins.
    return std::min((half + std::copysign(x, c)) / std::abs(c), (half + std::copysign(y, s)) / std::abs(s));
}

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(params.out(), nullptr);
        RvoSensorConfig_Construct(config.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RvoElementItem_Construct(item.out(), nullptr);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        RvoGlobalParams_SetSensorCountEdit(params, sensors, sensors, 1);
        RvoGlobalParams_SetCalibrationBodyType(params, RvoCalibrationBodyType_SquareBar, 1);
        RvoSquareBarQaRadialCal_Construct(tool.out(), nullptr);
        RvoSquareBarQaRadialCal_SetSurface(tool, surface);
        RvoSquareBarQaRadialCal_SetStep(tool, 4);
        z32u noise = 1;
        for (z32s sensor = 0; sensor < sensors; ++sensor) {
            // Selects the sensor for the setters at the end of the loop, which take no index.
            RVOElementSurfaceData_SetSensorIndex(surface, sensor);
            Owned<zArray2> heights, mask;
            makeMap<z32s>(heights, profiles, points);
            makeMap<z16s>(mask, profiles, points);
            const auto height = mapOf<z32s>(heights);
            const auto valid = mapOf<z16s>(mask);
            for (z64s row = 0; row < profiles; ++row) {
                // Rows are 0.18 degrees apart, converted to radians, so 2000 of them make a full
                // turn. The sensors start 1.5 radians apart, a little less than a quarter turn.
                const z64f angle = z64f(row) * scale.y * 0.017453292519943295 + 1.5 * sensor + 0.1;
                // Height zero lies 50 from the axis: a radius of 22 gives (22 - 50) / 0.001 =
                // -28000. One value serves the whole row, because the bar is straight along its
                // axis.
                const z32s profile = z32s((radiusAt(angle) - 50) / scale.z);
                for (z64s column = 0; column < points; ++column) {
                    noise = noise * 1664525 + 1013904223;
                    height.at(row, column) = profile + z32s(noise >> 29);
                    // Uses bits 24 to 28, apart from the three top bits that make the height
                    // noise. About one point in 32 is missing.
                    valid.at(row, column) = noise >> 24 & 31 ? 1 : 0;
                }
            }
            RVOElementSurfaceData_SetHeightMap(surface, heights.release());
            RVOElementSurfaceData_SetMaskMap(surface, mask.release());
            RVOElementSurfaceData_SetScale(surface, scale);
            // Puts the middle of a row at zero: the first point lies at -1000 * 0.02 = -20.
            RVOElementSurfaceData_SetOffset(surface, {-points / 2 * scale.x, 0, 0});
        }
    }

    zAssembly* library = nullptr;
    // Members are destroyed from last to first, so the tool goes before the surface it was given,
    // and the queue outlasts them both.
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
    Owned<RvoSquareBarQaRadialCal> tool;
};

void alignSensors(benchmark::State& state) {
    Scan scan;
    for (auto _ : state)
        if (RvoSquareBarQaRadialCal_Run(scan.tool, scan.item) != 1 || !RvoElementItem_IsMeasured(scan.item))
            state.SkipWithError("not measured");
}
BENCHMARK(alignSensors)->Unit(benchmark::kMillisecond)->UseRealTime();

}
