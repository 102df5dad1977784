// Finds out where sensors around a stage stand, with a plate of balls. The stage moves and turns it a little.
#include "Sensors.h"

// The plate that the job expects: a frustum, with balls of 3.97 mm radius on its sides.
static double plate(zPoint3d64f p) {
    const double x = std::abs(p.x), y = std::abs(p.y);
    const double body = std::max({x - 82, y - 41, -5 - p.z, p.z - 15, (x + p.z - 87) / std::numbers::sqrt2,
                                  (y + p.z - 46) / std::numbers::sqrt2});
    const auto ball = [&](double besideX, double besideY) {
        return std::hypot(besideX, besideY, p.z - 10 - 3 / std::numbers::sqrt2) - 3.97;
    };
    const double five = p.y - 15.5 * std::clamp(std::round(p.y / 15.5), -2., 2.),
                 seven = p.x - 24 * std::clamp(std::round(p.x / 24), -3., 3.);
    return std::min(
        {body, ball(x - 77 - 3 / std::numbers::sqrt2, five), ball(seven, y - 36 - 3 / std::numbers::sqrt2)});
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_AssemblyAlignExternal);
    check(RvoElement_SetSensorCount(job, 4, 4, 0), "Setting the sensors", job);
    check(RvoGlobalParams_SetFrameCount(RvoElement_GlobalParams(job), 4, 4, 1), "Setting the frames", job);

    // The job knows where the sensors were to stand, and how the stage moves: RvoSensorConfig tells.
    std::vector<RvoTransform3D> truth;
    for (const int sensor : {0, 1, 2, 3})
        truth.push_back(standing(job, sensor) * askew({1, -1.5, 0.5, 0.8, 2, -0.6}));
    Clouds clouds;
    for (const int frame : {0, 1, 2, 3}) {
        std::vector<Scan> scans;
        for (const RvoTransform3D& pose : truth)
            scans.push_back(scanAround(plate, inverse(partIn(job, frame)) * pose,
                                       {.columns = 217,
                                        .rows = 400,
                                        .scale = {0.15, 0.25, 0.001},
                                        .offset = {-16, -50, 0},
                                        .noise = 0.001}));
        clouds.feed(job, scans, frame);
    }
    check(RvoElement_Apply(job), "Calibrating", job);
    measured(job, "Standard Deviation", 0, 0.01);
    measured(job, truth, 0.02);
    return 0;
}
