// A stage moves a plate below one sensor, which sees it in two frames. Joins them, and measures a hole that
// lies where they meet.
#include "Example.h"

int main() {
    const Library library;
    const Object joined(RvoElement_Construct);
    makeTask(joined, RvoCommand_MergeWide);
    check(RvoElement_SetSensorCount(joined, 2, 2, 0), "Setting the frames", joined); // each as a sensor

    // The sensor is turned by half a degree beside the stage. Left out, holes where frames meet come out too
    // small: 3.87 mm here.
    constexpr double turn = 0.5;
    const double c = std::cos(turn * std::acos(-1) / 180), s = std::sin(turn * std::acos(-1) / 180);
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(joined);
    std::vector<Scan> scans;
    for (const double place : {0, 45}) { // what the stage tells, in x
        const int frame = int(scans.size());
        RvoSensorConfig_SetSensorCoordinate(RvoElement_SensorConfig(joined), frame, {});
        RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(joined), frame,
                                                {.X = place, .C = turn});
        const auto plate = [&](double x, double y) {
            return std::hypot(place + c * x - s * y - 48, s * x + c * y - 30) < 4 ? NAN : 5;
        };
        scans.push_back(scanOf(plate, {.columns = 550, .rows = 450}));
        const Scan& scan = scans.back();
        RVOElementSurfaceData_SetUniformSurfaceInput(surface, scan.heights.data(), nullptr, 0, 0, frame);
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scan.scale, scan.offset, scan.columns,
                                                          scan.rows, frame);
    }
    check(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), "Taking the frames", joined);
    check(RvoElement_Apply(joined), "Joining", joined);

    const Object hole(RvoCircleParams_Construct);
    RvoCircleParams_SetCommand(hole, RvoCommand_CircleHole);
    RvoCircleParams_SetCount(hole, 1, 1);
    RvoCircleParams_SetOutputRadius(hole, 1);
    const Object job(RvoElement_Construct);
    check(RvoElement_AddElementCircleGroup(job, nullptr, nullptr, nullptr, hole, 0), "Adding a hole", job);
    setBox(job, RvoElement_Count(job) - 1, {48, 30}, {14, 14, 40});
    feedOutput(job, joined, 0);
    check(RvoElement_Apply(job), "Measuring", job);
    measured(job, "Radius", 4, 0.02);
    return 0;
}
