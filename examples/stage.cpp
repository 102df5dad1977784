// Finds out where sensors around a stage stand, with a plate that has pyramids at its sides. The stage moves
// and turns it a little from frame to frame.
#include "Sensors.h"

// A pyramid on a face, seen from it: its foot is 10 mm wide.
static double pyramid(double x, double y, double z) {
    const double slope = 3.33 / 3.21, steep = std::hypot(1, slope);
    return std::max(
        {(std::abs(x) + slope * z - 5) / steep, (std::abs(y) + slope * z - 5) / steep, z - 3.21, -z});
}
// The plate that the job expects. RvoGlobalParams_SidePyramidParams has the measures of yours.
static double plate(zPoint3d64f p) {
    const double x = std::abs(p.x), y = std::abs(p.y), z = std::abs(p.z);
    const double base = std::max({x - 29.45, y - 63.1, z - 6});
    const double five = p.y - 22 * std::clamp(std::round(p.y / 22), -2., 2.);
    return std::min({base, pyramid(five, p.z, x - 29.45), pyramid(x - 9, p.z, p.y - 63.1)});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_SidePyramidAlignExternal);
    // All sensors at once. At first it wants the height maps of one after the other.
    RvoGlobalParams_SetInputSurfaceMode(RvoElement_GlobalParams(job), RvoInputSurfaceMode_Clouds, 0);

    // The job knows where the sensors were to stand, and how the stage moves: RvoSensorConfig tells.
    std::vector<RvoTransform3D> truth;
    for (const int sensor : {0, 1, 2}) {
        RvoSensorConfig_SetSensorYReversed(RvoElement_SensorConfig(job), 0,
                                           sensor); // rows count along the way
        truth.push_back(standing(job, sensor) * askew({1, -1.5, 0.5, 0.8, 2, -0.6}));
    }
    Clouds clouds;
    for (int frame = 0; frame < RvoGlobalParams_FrameCount(RvoElement_GlobalParams(job)); ++frame) {
        std::vector<Scan> scans;
        for (const RvoTransform3D& pose : truth)
            scans.push_back(scanAround(plate, inverse(partIn(job, frame)) * pose,
                                       {.columns = 200,
                                        .rows = 1500,
                                        .scale = {0.08, 0.08, 0.001},
                                        .offset = {-8, -60, 0},
                                        .noise = 0.001}));
        clouds.feed(job, scans, frame);
    }
    check(RvoElement_Apply(job), "Calibrating", job);
    measured(job, "Standard Deviation", 0, 0.01);
    measured(job, truth, 0.02);
    return 0;
}
