// Four sensors with 4 million points each are aligned around the shaft of the ready-made job.
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Items/GearItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Jobs/ReadyJobs.h"
#include "Utilities/Names/RvoCommand.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

// Computes what four sensors around a shaft would see, gives the clouds to a job as raw input and
// times the whole job. heightAt() describes the shaft from one angle, and FourSensors() samples it
// on a square grid. Pitch and offset serve both to compute the points and to tell the surface
// where they lie, so a change here reaches both sides. The job gets its item, settings and inputs
// first, then the clouds, and is applied last.
constexpr z32s size = 2000;
// The grid covers x from -12 to 11.988 and y from -38 to 17.972, all of the shaft that heightAt()
// describes.
constexpr zPoint3d64f pitch = {0.012, 0.028, 0.001}, offset = {-12, -38, 0};
constexpr z64f angles[] = {-35, 70, 140, -120};

// The height above the shaft's axis, or 0.
z64f heightAt(z64f x, z64f y, z64f angle) {
    // The height of a circle above its middle line: radius 10 at x = 6 gives 8, and beside the
    // circle it is 0.
    const auto round = [&](z64f radius) {
        return radius > std::abs(x) ? std::sqrt(radius * radius - x * x) : 0;
    };
    // This end is a ball of radius 9.996 around y = 6.104. The inner root is its radius at y, held
    // at 0 from y = 16.1 on, where nothing is left.
    if (y > 0) return round(std::sqrt(std::max(9.996 * 9.996 - (y - 6.104) * (y - 6.104), 0.0)));
    // The other end is a shaft of radius 8 with two collars, each 6 long, around y = -25 and y =
    // -33.
    if (y < -14) return round(std::abs(y + 25) < 3 ? 10.845 : std::abs(y + 33) < 3 ? 10.9 : 8);
    z64f height = round(10.64);
    // Grooves lie further out and get wider towards negative y: at y = -10 the distance is 11.8162
    // and the radius 3.047.
    const z64f distance = 11.6162 - 0.02 * y, radius = 3.007 - 0.004 * y;
    // Ten grooves, 36 degrees apart, are cut from the body. Where the surface lies inside a
    // groove's circle, it drops to the lower edge of that circle. With a groove straight up and x
    // = y = 0, 10.64 is within 3.007 of 11.6162, so the height becomes 8.6092.
    for (z32s i = 0; i < 10 && height > 0; ++i) {
        const z64f turn = 0.2 * std::numbers::pi * i + angle * radiansPerDegree;
        const z64f aside = x - distance * std::cos(turn), middle = distance * std::sin(turn);
        const z64f half = radius * radius - aside * aside;
        if (half > 0 && std::abs(height - middle) < std::sqrt(half)) height = middle - std::sqrt(half);
    }
    return height;
}

void FourSensors(benchmark::State& state) {
    zAssembly* library = nullptr;
    SxlLib_Construct(&library);
    Owned<RvoElement> job;
    RvoElement_Construct(job.out(), nullptr);
    RvoElement_AddItemWithCommand(job, RvoCommand_AlignSplineShaft);
    RvoGlobalParams* const params = RvoElement_GlobalParams(job);
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoElement_ElementMap(job)))
        if (item->block.Command == RvoCommand_GroupGearBack)
            gearItem::toothShape.in(item->block) = z8u(state.range(0));
    RvoGlobalParams_SetStartProcessing(params, 1, 1);
    RvoElement_CreatDescribeMap(job);
    RvoElement_UpdateInputs(job);
    // The surface is given bare pointers to these clouds, so they are declared here and last until
    // the job has been applied.
    std::vector<zPoint3d16s> clouds[4];
    for (z32s s = 0; s < 4; ++s) {
        RvoSensorConfig_SetSensorYReversed(config, 0, s);
        // Every point starts as missing, and only those hit below are written.
        clouds[s].assign(z64u(size) * size, {-32768, -32768, -32768});
        for (z32s row = 0; row < size; ++row)
            for (z32s column = 0; column < size; ++column)
                if (const z64f z = heightAt(offset.x + column * pitch.x, offset.y + row * pitch.y, angles[s]);
                    z > 1)
                    clouds[s][z64u(row) * size + z64u(column)] = {z16s(column), z16s(row),
                                                                  z16s(std::lround(z / pitch.z))};
        RVOElementSurfaceData_SetRawSurfaceInput(surface, clouds[s].data(), nullptr, nullptr, 0, s);
        RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, pitch, offset, {}, size, size, s);
    }
    RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0);
    // Each pass applies the same job to the same clouds, and any result but 1 is an error.
    for (auto _ : state)
        if (RvoElement_Apply(job) != 1) state.SkipWithError("failed");
    // Shows the job's own message beside the times.
    state.SetLabel(RvoGlobalParams_ErrorMessage(params));
}
BENCHMARK(FourSensors)->Arg(0)->Arg(2)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

}
