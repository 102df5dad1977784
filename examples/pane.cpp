// Measures the gaps around a pane in its housing, before it is put in: eight sensors see its edges and the
// rim.
#include "Sensors.h"

// A pane of 20 x 36 mm, held 4 mm above a housing whose opening is wider by 0.2 mm at the long sides and by
// 0.1 mm at the short ones.
static double parts(zPoint3d64f p) {
    const double x = std::abs(p.x), y = std::abs(p.y);
    const double pane = std::max({x - 10, y - 18, std::abs(p.z - 4) - 0.1});
    const double inRim = std::max(x - 10.2, y - 18.1); // how far outside of the opening
    const double rim = std::max({-inRim, inRim - 0.88, p.z, -6 - p.z}),
                 support = std::max({-1.2 - inRim, inRim, p.z + 0.5, -6 - p.z});
    return std::min({pane, rim, support});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_PlaneLineTransformMulti);
    GetElement_SetDefineFloat(job, "Transform_0StartAngle", 0.1); // "Short Side Gap Width"
    GetElement_SetDefineFloat(job, "Transform_0RefDimZ", 0.2);    // "Long Side Gap Width"
    GetElement_SetDefineFloat(job, "Transform_0NominalDimX",
                              14); // "Short Side Linear Length", without corners
    GetElement_SetDefineFloat(job, "Transform_0NominalDimY", 28); // "Long Side Linear Length"
    check(RvoElement_UpdateInputs(job), "Changing the settings", job);

    // Four look down on the sides, four from outside: left, top, right, bottom.
    const RvoCoordinate sides[] = {{.X = -10, .B = 180},
                                   {.Y = 18, .B = 90, .C = -90},
                                   {.X = 10, .C = 180},
                                   {.Y = -18, .B = -90, .C = 90}};
    std::vector<Scan> scans;
    for (const double lean : {0, 90})
        for (RvoCoordinate side : sides) {
            const int sensor = int(scans.size());
            side.A = lean, side.Z = lean > 0 ? 2 : 0;
            RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(job), sensor, side);
            RvoSensorConfig_SetSensorCoordinate(RvoElement_SensorConfig(job), sensor, {});
            scans.push_back(scanAround(parts, standing(job, sensor),
                                       {.columns = 440,
                                        .rows = side.X != 0 ? 300 : 150,
                                        .scale = {0.0125, 0.1, 0.001},
                                        .offset = {-2.75, side.X != 0 ? -15. : -7.5, 0},
                                        .noise = 0.01}));
        }
    Clouds clouds;
    clouds.feed(job, scans);
    check(RvoElement_Apply(job), "Taking the edges", job);
    // Further runs may add what other scans show. The last one measures.
    GetElement_SetDefineBoolean(job, "Transform_0Decision", 1); // "Final Calculation"
    check(RvoElement_UpdateInputs(job), "Changing the settings", job);
    check(RvoElement_Apply(job), "Measuring", job);
    measured(job, "Glass Pane Width", 20, 0.01);
    measured(job, "Glass Pane Length", 36, 0.01);
    measured(job, "Gap Left8", 0.2, 0.01); // every 5 mm; those beyond the corners have no value
    measured(job, "Gap Top4", 0.1, 0.01);
    return 0;
}
