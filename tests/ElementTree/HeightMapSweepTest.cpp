// Tools on height maps, on parts and scans as they really are.
#include "Sweep.h"

#include "InfoManage/ToolParams/RvoCircleParams.h"

namespace {

SimulatedScan scanOf(const Relief& relief) {
    SimulatedScan scan;
    scan.sensors[0].columns = 240, scan.sensors[0].rows = 200;
    scan.noise = 0.005;
    scan.add(relief);
    return scan;
}

TEST(HeightMapSweep, Holes) {
    const auto face = [](z64f, z64f) { return 0.0; };
    const auto hole = [](z64f x, z64f y) { return std::hypot(x, y) < 4.5 ? -5.0 : 0.0; };
    Sweep sweep(scanOf(Relief{hole}), scanOf(Relief{face}));
    sweep.excuse("a cloud of points", "resampling takes a pixel off one side of each edge");
    sweep.run([](SweptJob& job) {
        constexpr z32s hole = 3;
        RvoElementItem* const circle =
            job.add(RvoItemType_Circle, RvoCommand_CircleHole, {job.region(0, 0, 14, 14)});
        RvoElementItem_SetDetectionMode(circle, hole);
        job.apply();
        const z64f width = 9 * (1 + axisZ(job.place()).z) / 2; // as it is seen from above
        job.expect("diameter", circle, RvoElementItem_DimensionX, width, 0.02);
        job.expectAt("centre", circle, {0, 0, 0}, 0.02);
    });
}

}
