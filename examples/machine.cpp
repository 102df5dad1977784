// Finds out how a sensor stands on a machine with five axes, and how these run, with a plate of balls.
#include "Sensors.h"

// The plate that the job expects: a frustum, with balls of 5 mm radius on its sides.
static double plate(zPoint3d64f p) {
    p = placeOf(inverse(poseOf({1.5, -2, -14, 0.4})), p);
    const double x = std::abs(p.x), y = std::abs(p.y);
    const double body = std::max({x - 90, y - 57.5, -5 - p.z, p.z - 15, (x + p.z - 95) / std::numbers::sqrt2,
                                  (y + p.z - 62.5) / std::numbers::sqrt2});
    const double five = p.y - 20 * std::clamp(std::round(p.y / 20), -2., 2.),
                 seven = p.x - 24 * std::clamp(std::round(p.x / 24), -3., 3.);
    return std::min(
        {body, std::hypot(x - 85, five, p.z - 10) - 5, std::hypot(seven, y - 52.5, p.z - 10) - 5});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_FiveAxesAlignExternal);
    RvoSensorConfig* machine = RvoElement_SensorConfig(job);
    const RvoCoordinate known = RvoSensorConfig_SensorCoordinate(machine, 0);
    RvoCoordinate truth = known; // it stands a little beside where it was to stand
    truth.X += 2, truth.Y -= 1, truth.Z += 1.5, truth.B += 0.7;

    std::vector<Scan> scans;
    for (int frame = 0; frame < RvoGlobalParams_FrameCount(RvoElement_GlobalParams(job)); ++frame) {
        RvoSensorConfig_SetSensorCoordinate(machine, 0, truth);
        RvoTransform3D middle;
        double length = 0;
        check(RvoSensorConfig_SensorAxisFrameTransform(machine, 0, frame, 1, &middle, &length), "Moving");
        Scan scan = {.columns = 200,
                     .rows = 420,
                     .scale = {0.1, length / 419, 0.0025},
                     .offset = {-9.95, -length / 2, 0},
                     .noise = 0.005};
        scans.push_back(scanMoving(
            plate,
            [&](double y) {
                RvoSensorConfig_SetFrameCurrentAxisPoisition(machine, frame, y / length + 0.5, 1);
                return inverse(RvoSensorConfig_SensorAxisPositionLocal(machine, 0, 1)) * poseOf({.Y = -y});
            },
            scan));
    }
    RvoSensorConfig_SetSensorCoordinate(machine, 0, known);
    for (int frame = 0; frame < int(scans.size()); ++frame) {
        RVOElementSurfaceData_SetFrameIndex(RvoElement_SurfaceData(job), frame); // each is a way of the axes
        feed(job, scans[frame]);
    }
    check(RvoElement_Apply(job), "Calibrating", job);
    measured(job, "Standard Deviation", 0, 0.01);
    const RvoCoordinate found = RvoSensorConfig_SensorCoordinate(machine, 0);
    measured("X", found.X, truth.X, 0.05);
    measured("Z", found.Z, truth.Z, 0.05);
    measured("B", found.B, truth.B, 0.05, "deg");
    return 0;
}
