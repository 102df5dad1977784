// Finds out where sensors around a shaft stand, with one that has teeth and a ball.
#include "Sensors.h"

// The shaft that the job expects, along y. Its ball, cylinders and teeth are items of the job: give them the
// measures of yours.
static double shaft(zPoint3d64f p) {
    const double radius = std::hypot(p.x, p.z), along = (p.y + 14) / 14; // of the teeth, 0 to 1
    const double angle = std::remainder(std::atan2(p.z, p.x), 2 * std::numbers::pi / 10);
    const double groove =
        std::hypot(radius * std::cos(angle) - (11.8962 - 0.28 * along), radius * std::sin(angle)) -
        (3.063 - 0.056 * along);
    const auto cylinder = [&](double r, double first, double last) {
        return std::max({radius - r, first - p.y, p.y - last});
    };
    return std::min({std::hypot(radius, p.y - 6.104) - 9.996, std::max(cylinder(10.64, -14, 0), -groove),
                     cylinder(10.845, -28, -22), cylinder(10.9, -36, -30), cylinder(8, -36, 0)});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_AlignSplineShaft);
    RvoSensorConfig* sensors = RvoElement_SensorConfig(job);
    RvoGlobalParams_SetInvertY(RvoElement_GlobalParams(job), 0, 1); // rows count along the way

    // The job knows roughly from where they look.
    std::vector<RvoTransform3D> truth;
    std::vector<Scan> scans;
    for (const double side : {-35, 70, 140, -120}) {
        const int sensor = int(scans.size());
        RvoSensorConfig_SetSensorYReversed(sensors, 0, sensor);
        RvoSensorConfig_SetSensorCoordinate(sensors, sensor,
                                            {.B = side, .Mode = RvoCoordinateMode_AffineYZX});
        truth.push_back(poseOf({.B = side + 1}) * askew({0.3, 0.4, -0.5, 4, 0, -3}));
        scans.push_back(scanAround(
            shaft, truth.back(),
            {.columns = 170, .rows = 190, .scale = {0.15, 0.3, 0.001}, .offset = {-12.7, -38, 0}}));
    }
    Clouds clouds;
    clouds.feed(job, scans);
    check(RvoElement_Apply(job), "Calibrating", job);
    measured(job, "Uncertainty", 0, 0.01);
    measured(job, truth, 0.02);
    return 0;
}
