// Marks in the intensities of a scan, and circles in cuts across a fluted bar.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include "Platform/zFile.h"

namespace {

// Bright discs of 0.75, 1 and 1.5 mm on a dark plate.
void feedMarks(MadeJob& job, SimulatedScan& scan) {
    constexpr struct { z64f x, y, radius; } discs[] = {{5, 5, 0.75}, {12, 8, 1}, {18, 14, 1.5}};
    constexpr z32s columns = 480, rows = 400;
    constexpr z64f pitch = 0.05;
    job.heights.assign(z64u(columns * rows), 0);
    job.greys.assign(job.heights.size(), 30);
    for (z32s i = 0; i < columns * rows && !scan.isEmpty(); ++i)
        for (const auto& disc : discs) { // the pixels at the rim are as bright as they are covered
            const z64f r = std::hypot(i % columns * pitch - disc.x, i / columns * pitch - disc.y);
            const z64f covered = std::clamp((disc.radius - r) / pitch + 0.5, 0.0, 1.0);
            if (covered > 0) job.greys[z64u(i)] = z8u(30 + 170 * covered);
        }
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, job.heights.data(), job.greys.data(), 1, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {pitch, pitch, 0.001}, {}, columns, rows, 0);
    RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
}

const bool added = add({
    {"Three discs", RvoCommand_MarkerDetection, [](MadeJob&, SimulatedScan& scan) { scan.add(Plane{}); },
     [](MadeJob& job) {
         job.expect("Count", 3, 0);
         std::vector<z64f> radii;
         for (RvoElemFeature* feature : itemsOf<RvoElemFeature*>(RvoElement_FeatureMap(job)))
             if (RvoElemFeature_Label(feature) == std::string("Radius")) {
                 const Items<z64f> values = itemsOf<z64f>(RvoElemFeature_ValueList(feature));
                 radii.assign(values.begin(), values.end());
             }
         std::sort(radii.begin(), radii.end());
         ASSERT_GE(radii.size(), 3u);
         for (const auto& [n, truth] : {std::pair{0, 0.75}, {1, 1.0}, {2, 1.5}})
             EXPECT_NEAR(radii[size_t(n)], truth, 0.002);
     },
     feedMarks},
});

}
