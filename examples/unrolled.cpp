// Measures a shaft that three sensors see from all sides: its radius and its cylindricity.
#include "Sensors.h"

// It is oval by 0.02 mm.
static double shaft(zPoint3d64f p) {
    const double radius = std::hypot(p.x, p.y), oval = 0.01 * std::cos(2 * std::atan2(p.y, p.x));
    return std::max(radius - 20 - oval, std::abs(p.z) - 8);
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_CylinderUnwrap);
    // "Rotational Alignment": on a cylinder. At first it only unrolls the shaft, as a map.
    GetElement_SetDefineInt(job, "Transform_0Sensitivity", 2);
    check(RvoElement_UpdateInputs(job), "Changing the settings", job);
    std::vector<Scan> scans;
    for (const double side : {0, 120, -120}) {
        const int sensor = int(scans.size());
        RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(job), sensor,
                                                {.A = 90, .B = side, .C = side + 90});
        scans.push_back(
            scanAround(shaft, standing(job, sensor),
                       {.columns = 230, .rows = 100, .scale = {0.2, 0.2, 0.001}, .offset = {-23, -10, 0}}));
    }
    Clouds clouds;
    clouds.feed(job, scans);
    check(RvoElement_Apply(job), "Measuring", job);
    measured(job, "Radius", 20, 0.002);
    measured(job, "Cylindricity", 0.02, 0.005);
    return 0;
}
