// Measures a shaft that three sensors see from all sides: its radius and cylindricity, then its run-out and
// its diameter at three heights.
// One that turns before a single sensor: examples/calibrate.c.
#include "Sensors.h"

// It is oval by 0.02 mm, and thicker by 0.032 mm at the upper end than in the middle.
static double shaft(zPoint3d64f p) {
    const double radius = std::hypot(p.x, p.y), oval = 0.01 * std::cos(2 * std::atan2(p.y, p.x));
    return std::max(radius - 20 - oval - 0.002 * p.z, std::abs(p.z) - 8);
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_CylinderUnwrap);
    check(RvoElement_SetSensorCount(job, 3, 3, 0), "Setting the sensors", job);
    // "Rotational Alignment": on a cylinder. At first it only unrolls the shaft, as a mesh.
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
    measured(job, "Cylindricity", 0.052, 0.005);

    GetElement_SetDefineInt(job, "Transform_0Sensitivity2", 0); // "Output Surface": a height map
    // As the shaft lies, about the sensors' axis. Left out, run-outs count from its own: where it lies half a
    // millimetre aside, they hold 1 mm more here.
    GetElement_SetDefineInt(job, "Transform_0Sensitivity", 0);
    check(RvoElement_UpdateInputs(job), "Changing the settings", job);
    check(RvoElement_Apply(job), "Unrolling", job);
    const zArray2* map = RvoElement_SurfaceOutputMap(job, 0); // radii: a row goes once around the shaft
    const zPoint3d64f scale = RvoElement_OutputScale(job, 0), offset = RvoElement_OutputOffset(job, 0);
    const int columns = int(zArray_Length(map, 1));
    for (const double height : {-6, 0, 6}) {
        const z64s row = std::lround((height - offset.y) / scale.y);
        check(row >= 0 && row < zArray_Length(map, 0), "Finding that height on the map");
        const z16s* radii = static_cast<const z16s*>(zArray_Data(map)) + row * columns;
        double squares = 0, count = 0, least = 1000, most = 0;
        for (int column = 0; column < columns; ++column) {
            if (radii[column] == notSeen) continue;
            const double radius = radii[column] * scale.z + offset.z;
            squares += radius * radius, ++count, least = std::fmin(least, radius),
                                                 most = std::fmax(most, radius);
        }
        std::printf("At %g mm:\n", height);
        // That of a circle of the same area: a shaft that lies aside doesn't come out thinner.
        measured("Diameter", 2 * std::sqrt(squares / count), 40 + 0.004 * height, 0.002);
        measured("Run-out", most - least, 0.02, 0.015); // with the sensors' noise
    }
    return 0;
}
