// Finds out where sensors around a part stand, with two balls on a bar that moves through them.
#include "Sensors.h"

// The balls have a diameter of 20 mm and lie 100 mm apart; between them there is a plate, 50 x 50 x 10 mm.
static double body(zPoint3d64f p) {
    const double x = std::abs(p.x), y = std::abs(p.y), z = std::abs(p.z);
    return std::min({std::hypot(x, y - 50, z) - 10, std::max(std::hypot(x, z) - 4, y - 50),
                     std::max({x - 25, y - 25, z - 5})});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_AlignRingCube);
    RvoGlobalParams* settings = RvoElement_GlobalParams(job);
    const zPoint3d64f bar = {20, 8, 100}; // how thick the balls and the bar are, and the balls' distance
    RvoGlobalParams_SetCalibrationBodyType(settings, RvoCalibrationBodyType_BallBar, 0);
    RvoGlobalParams_SetCalibrationBody(settings, &bar, RvoCalibrationBodyType_BallBar);
    RvoGlobalParams_SetCalibrationBodyZ(settings, 10, 28); // how thick the plate is
    RvoGlobalParams_SetInvertY(settings, 0, 1);            // rows count along the way

    // Each looks from its side, somewhat askew and from elsewhere than the job knows.
    std::vector<RvoTransform3D> truth;
    std::vector<Scan> scans;
    for (const double side : {45, -45, 135, -135}) {
        const RvoCoordinate known = {.A = std::abs(side), .B = side < 0 ? 180. : 0};
        RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(job), int(scans.size()), known);
        truth.push_back(standing(job, int(scans.size())) * askew({2, 1, 60, 1.5, -1, 0.5}));
        scans.push_back(scanAround(body, truth.back(),
                                   {.columns = 500,
                                    .rows = 440,
                                    .scale = {0.2, 0.3, 0.005},
                                    .offset = {-50, -66, 0},
                                    .noise = 0.005}));
    }
    Clouds clouds;
    clouds.feed(job, scans);
    check(RvoElement_Apply(job), "Calibrating", job);
    measured(job, "Uncertainty", 0, 0.02);
    measured(job, truth, 0.03);
    // Meshes of these sensors have their zero amid them, not where the bar had its middle.
    return 0;
}
