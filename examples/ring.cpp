// Finds out where sensors stand around a part that moves through them, with a gauge plate.
#include "Sensors.h"

// The plate that the job expects, 14 mm thick, with a frustum on either side.
// RvoGlobalParams_CuboidGaugePlate has the measures of yours. With sensors above and below alone, nothing
// shows that its thickness is mistyped, and each part will be as much too thick: measure a gauge block
// afterwards.
static double plate(zPoint3d64f p) {
    const double x = std::abs(p.x), y = std::abs(p.y), z = std::abs(p.z);
    return std::max(
        {x - 50, y - 50, z - 25, (x + z - 57) / std::numbers::sqrt2, (y + z - 57) / std::numbers::sqrt2});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_AlignRing);
    check(RvoElement_SetSensorCount(job, 4, 4, 0), "Setting the sensors", job);
    RvoGlobalParams_SetInvertY(RvoElement_GlobalParams(job), 0, 1); // rows count along the way

    // Each looks from its side, somewhat askew and from elsewhere than the job knows.
    RvoSensorConfig* sensors = RvoElement_SensorConfig(job);
    std::vector<RvoTransform3D> truth;
    std::vector<Scan> scans;
    for (const double side : {45, -45, 135, -135}) {
        const RvoCoordinate known = {.A = std::abs(side), .B = side < 0 ? 180. : 0};
        RvoSensorConfig_SetSensorPoseCoordinate(sensors, int(scans.size()), known);
        truth.push_back(standing(job, int(scans.size())) * askew({2, 1, 60, 1.5, -1, 0.5}));
        scans.push_back(scanAround(plate, truth.back(),
                                   {.columns = 500,
                                    .rows = 440,
                                    .scale = {0.25, 0.3, 0.01},
                                    .offset = {-62, -66, 0},
                                    .noise = 0.01}));
    }
    Clouds clouds;
    clouds.feed(job, scans);
    check(RvoElement_Apply(job), "Calibrating", job);
    measured(job, "Uncertainty", 0, 0.02);
    measured(job, truth, 0.03);
    // Other jobs read it with RvoElement_LoadSensorConfigFile. After a calibration that failed, it has the
    // old places.
    check(RvoSensorConfig_StoreXmlFile(RvoElement_SensorConfig(job), "sensors.xml"), "Storing");
    return 0;
}
