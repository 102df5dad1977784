// Calibrations with plates that carry balls: four sensors around a stage in four frames, and a machine with
// five axes in twelve. Each has 16 million points.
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

#include <span>
#include <vector>

namespace {

// Draws scans of an imaginary plate by sending a line through it for every point, then times a job
// on them. A benchmark makes a Plate and a Job, asks the job's config for the poses in a frame,
// lets scanRow append profiles to a Scan, drops the steep places and feeds the frame. The clock
// starts in run, after the last frame is fed, so the drawing does not count. Heights are in steps
// of pitch.z, and -32768 stands for no height.
struct Scan {
    std::vector<z16s> heights;
    zPoint3d64f pitch;
    z32s columns;

    void loseSteepPlaces() { // as sensors do
        // Slopes are read from this copy, so that a place just lost does not make its neighbours
        // look steep.
        const std::vector<z16s> all = heights;
        // With pitch.x 0.045 and pitch.z 0.001, a jump of 113 steps gives 113 / 0.045 * 0.001 =
        // 2.51 and is lost. The 45 degree sides, seen from straight above, have a slope of 1 and
        // stay. The last row has none below it and is left as it is.
        for (z64u i = 0, below = z64u(columns); below < all.size(); ++i, ++below)
            if (std::max(std::abs(all[i + 1] - all[i]) / pitch.x, std::abs(all[below] - all[i]) / pitch.y) *
                    pitch.z >
                2.5)
                heights[i] = -32768;
    }
};

struct Plate {                                // with sides of 45 degrees around its top
    z64f halfX, halfY, radius, pitchY, above; // the latter: of the balls' middles over the sides
    std::vector<zPoint3d64f> balls = {};

    // The middle of a side lies 5 in from the edge at height 10. Each ball is moved from there by
    // `above` along the side's normal, so out and z each get above / sqrt(2): for 3, out is -2.88
    // and z is 12.12. Returning the plate lets a temporary be filled and copied in one expression.
    Plate& addBalls() {
        const z64f out = above / std::sqrt(2) - 5, z = 10 + above / std::sqrt(2);
        for (const z64f side : {-1, 1}) {
            for (z32s i = -2; i <= 2; ++i) balls.push_back({side * (halfX + out), i * pitchY, z});
            for (z32s i = -3; i <= 3; ++i) balls.push_back({i * 24., side * (halfY + out), z});
        }
        return *this;
    }
    // How far a line goes until it leaves the plate for good, or -1e9.
    z64f topOf(zPoint3d64f from, zPoint3d64f way) const {
        constexpr z64f none = -1e9;
        z64f first = none, last = -none, top = none;
        // Cuts the stretch from first to last down to the points with dot(normal, p) <= distance.
        // A plane that faces along the line limits where it leaves, one that faces against it
        // where it enters. A parallel line outside the plane gets last = -1e9, which later planes
        // can only lower.
        const auto clip = [&](zPoint3d64f normal, z64f distance) {
            const z64f slope = dot(normal, way), rest = distance - dot(normal, from);
            if (slope > 1e-9) last = std::min(last, rest / slope);
            if (slope < -1e-9) first = std::max(first, rest / slope);
            if (std::abs(slope) <= 1e-9 && rest < 0) last = none;
        };
        clip({0, 0, 1}, 15), clip({0, 0, -1}, 5);
        for (const z64f side : {-1, 1}) {
            // The slanted plane meets the upright one at z = 5 and the top, z = 15, 10 further in.
            clip({side, 0, 0}, halfX), clip({side, 0, 1}, halfX + 5);
            clip({0, side, 0}, halfY), clip({0, side, 1}, halfY + 5);
        }
        if (first <= last) top = last;
        // The root needs a `way` of length 1. If `from` is level with a ball of radius 5 and 3
        // beside its middle, b is 0 and root is 25 - 9 = 16, so the line leaves at 4. The farthest
        // exit of all bodies wins.
        for (const zPoint3d64f& ball : balls) {
            const zPoint3d64f arm = from - ball;
            const z64f b = dot(arm, way), root = b * b - dot(arm, arm) + radius * radius;
            if (root > 0) top = std::max(top, std::sqrt(root) - b);
        }
        return top;
    }
    // A profile as a sensor sees it that stands there on the plate.
    void scanRow(const RvoTransform3D& sensor, Scan& scan) const {
        for (z32s x = 0; x < scan.columns; ++x) {
            const zPoint3d64f from = pointToOuter(sensor, {(x - scan.columns / 2) * scan.pitch.x, 0, 0});
            // A miss is -1e9 divided by the pitch, far beyond 16 bits, and so becomes -32768. The
            // range is checked before the rounding, so the cast cannot overflow.
            const z64f height = topOf(from, axisZ(sensor)) / scan.pitch.z;
            scan.heights.push_back(std::abs(height) < 32767 ? z16s(std::lround(height)) : z16s(-32768));
        }
    }
};

// Members are destroyed in reverse order, so the element goes before the library. The config is
// borrowed from the element.
struct Job {
    Owned<zAssembly> library;
    Owned<RvoElement> element;
    RvoSensorConfig* config = nullptr;

    Job(RvoCommand command, z32s frames, z32s sensors) {
        SxlLib_Construct(library.out());
        RvoElement_Construct(element.out(), nullptr);
        RvoElement_AddItemWithCommand(element, command);
        RvoGlobalParams* const params = RvoElement_GlobalParams(element);
        RvoGlobalParams_SetFrameCount(params, frames, 16, 1);
        RvoGlobalParams_SetSensorCount(params, sensors);
        RvoGlobalParams_SetStartProcessing(params, 1, 1);
        RvoElement_CreatDescribeMap(element);
        RvoElement_UpdateInputs(element);
        config = RvoElement_SensorConfig(element);
    }
    // The scans of all sensors in one frame.
    void feed(std::span<const Scan> scans, z32s frame) {
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(element);
        RVOElementSurfaceData_SetFrameIndex(surface, frame);
        for (z32s sensor = 0; sensor < z32s(scans.size()); ++sensor) {
            const auto& [heights, pitch, columns] = scans[z64u(sensor)];
            const z32s rows = z32s(heights.size()) / columns;
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, sensor);
            // The origin must match the places where the points were drawn: column columns / 2 at
            // x = 0, and with 1430 rows the first one 714.5 pitches before the middle.
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(
                surface, pitch, {-columns / 2 * pitch.x, -(rows - 1) / 2. * pitch.y, 0}, z32u(columns),
                z32u(rows), sensor);
        }
        RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
    }
    void run(benchmark::State& state) {
        for (auto _ : state) {
            RvoElement_Apply(element);
            const auto items = itemsOf<RvoElementItem*>(RvoElement_ElementMap(element));
            // Success is judged by the items and not by what Apply returns: at least one transform
            // must have been measured.
            const auto isAligned = [](RvoElementItem* item) {
                return RvoElementItem_Type(item) == RvoItemType_Transform && RvoElementItem_IsMeasured(item);
            };
            if (std::none_of(items.begin(), items.end(), isAligned))
                state.SkipWithError(RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(element)));
        }
    }
};

void FourSensors(benchmark::State& state) {
    constexpr z32s columns = 700, rows = 1430, frames = 4, sensors = 4;
    const Plate plate = Plate{82, 41, 3.97, 15.5, 3}.addBalls();
    Job job(RvoCommand_AssemblyAlignExternal, frames, sensors);
    for (z32s frame = 0; frame < frames; ++frame) {
        const RvoTransform3D toPlate =
            rigidInverse(RvoSensorConfig_FrameTransform(job.config, frame, 0.5, 0));
        std::vector<Scan> scans;
        for (z32s s = 0; s < sensors; ++s) {
            const RvoTransform3D pose = RvoGeomCommon_Transform3d(
                                     RvoSensorConfig_SensorPoseCoordinate(job.config, s)),
                                 lean = RvoGeomCommon_SetSensorAffineMatrix(
                                     RvoSensorConfig_SensorCoordinate(job.config, s));
            // Odd sensors cover 164 and even ones 82 in equally many rows, so their pitch in y is
            // twice as wide. The reference holds for this turn only, as the next emplace_back may
            // move the scans.
            Scan& scan = scans.emplace_back(Scan{{}, {0.045, (s % 2 ? 164. : 82.) / rows, 0.001}, columns});
            for (z32s row = 0; row < rows; ++row) {
                const RvoTransform3D way = {1, 0, 0, 0, 0, 1, 0, (row - (rows - 1) / 2.) * scan.pitch.y,
                                            0, 0, 1, 0};
                // Read from the right: lean tilts the profile, way shifts it along the y axis of
                // the pose, and the rest brings it to the plate. With lean further left, the
                // travel would be tilted too.
                plate.scanRow(toPlate * pose * way * lean, scan);
            }
            scan.loseSteepPlaces();
        }
        job.feed(scans, frame);
    }
    job.run(state);
}
BENCHMARK(FourSensors)->Unit(benchmark::kMillisecond)->UseRealTime();

void FiveAxes(benchmark::State& state) {
    constexpr z32s columns = 800, rows = 1670, frames = 12;
    const Plate plate = Plate{90, 57.5, 5, 20, 0}.addBalls();
    Job job(RvoCommand_FiveAxesAlignExternal, frames, 1);
    for (z32s frame = 0; frame < frames; ++frame) {
        RvoTransform3D middle;
        z64f length = 0;
        RvoSensorConfig_SensorAxisFrameTransform(job.config, 0, frame, 1, &middle, &length);
        const RvoTransform3D toPlate = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 14};
        // The first and last rows lie on the ends of the travel, which leaves rows - 1 gaps.
        Scan scan = {{}, {0.025, length / (rows - 1), 0.0025}, columns};
        for (z32s row = 0; row < rows; ++row) {
            // Only through this call does the row reach the pose read below; without it all rows
            // would be drawn from one place. The position runs from 0 to 1.
            RvoSensorConfig_SetFrameCurrentAxisPoisition(job.config, frame, z64f(row) / (rows - 1), 1);
            plate.scanRow(toPlate * rigidInverse(RvoSensorConfig_SensorAxisPositionLocal(job.config, 0, 1)),
                          scan);
        }
        scan.loseSteepPlaces();
        job.feed({&scan, 1}, frame);
    }
    job.run(state);
}
BENCHMARK(FiveAxes)->Unit(benchmark::kMillisecond)->UseRealTime();

}
