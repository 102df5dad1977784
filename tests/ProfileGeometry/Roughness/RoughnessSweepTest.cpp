// The roughness of a turned face, on scans as they really are.
#include "ProfileGeometry/Roughness/RoughScene.h"
#include "Sweep.h"

namespace {

constexpr z64f um = 0.001, amplitude = 5 * um, wave = 0.16, cutOff = 0.5;
// What the filter leaves of the wave.
const z64f left = 1 - std::exp2(-(cutOff / wave) * (cutOff / wave));
const z64f mean = left * amplitude * 4 / turn, square = left * amplitude / std::numbers::sqrt2,
           height = left * 2 * amplitude;

SimulatedScan scanOf(z32s columns, z32s rows) {
    SimulatedScan scan;
    scan.noise = 0.02 * um;
    scan.sensors[0].columns = columns, scan.sensors[0].rows = rows;
    scan.sensors[0].pitch = {0.008, 0.008, 0.0001};
    scan.add(
        Relief{[](z64f x, z64f y) { return amplitude * std::sin(turn * (0.99 * x + 0.14 * y) / wave); }});
    return scan;
}
// Measures by a group with one area or profile. So many percent may be outliers on either side.
void measure(SweptJob& job, RvoElementItem* group, RvoElementItem* item, z64f outliers) {
    RvoElementItem_AddChildItem(group, item);
    RvoElementItem_SetReferenceItemCount(group, 1);
    RvoElementItem_SetFilterWidth(group, 1);
    RvoElementItem_SetDecision(item, 1);
    RvoElementItem_SetSensitivity1(item, 1);
    RvoElementItem_SetDecision1(item, 1);
    RvoElementItem_SetLowThreshold(item, outliers);
    RvoElementItem_SetHighThreshold(item, 100 - outliers);
    RvoElementItem_SetDecision2(item, 1);
    RvoElementItem_SetAngleMax(item, cutOff);
    RvoElementItem_SetSearchMode(item, 3);
    job.apply();
}
void excuse(Sweep& sweep) {
    for (const char* tilted : {"tilted by 10 about x", "tilted by 25 about y", "a leaning sensor"})
        sweep.excuse(tilted, "heights count along the sensor's axis");
    sweep.excuse("heights in steps of 2 pixels", "the waves are lower");
    sweep.excuse("smeared edges", "they are smoother");
}

TEST(RoughnessSweep, Areas) {
    Sweep sweep(scanOf(400, 250));
    excuse(sweep);
    sweep.excuse("shaking rows", "they are rough");
    sweep.excuse("heights in steps of a fifth of a pixel", "steps have slopes of their own");
    sweep.run([](SweptJob& job) {
        RvoElementItem* const area = job.add(RvoItemType_Plane, RvoCommand_PlaneRoughness);
        RvoElementItem_SetSensitivity4(area, 1023);
        RvoElemFeature* const features[] = {
            job.addFeature(area, RvoFeatureType_ArealRoughness), job.addFeature(area, RvoFeatureType_Sq),
            job.addFeature(area, RvoFeatureType_Sz), job.addFeature(area, RvoFeatureType_Sk),
            job.addFeature(area, RvoFeatureType_Sdq)};
        measure(job, job.add(RvoItemType_Group, RvoCommand_GroupSurfaceRoughness), area, 1.2);
        job.expect("Sa", features[0], mean, 0.01 * mean);
        job.expect("Sq", features[1], square, 0.01 * square);
        job.expect("Sz", features[2], height, 0.12 * height);
        job.expect("Sk", features[3], 1.775 / 2 * height, 0.01 * height);
        job.expect("Sdq", features[4], square * turn / wave, 0.01 * square * turn / wave);
    });
}

TEST(RoughnessSweep, Profiles) {
    Sweep sweep(scanOf(800, 21));
    excuse(sweep);
    for (const char* turned : {"turned by 37", "turned by 90"})
        sweep.excuse(turned, "the profile runs along the waves");
    sweep.run([](SweptJob& job) {
        RvoElementItem* const contour = job.add(RvoItemType_Contour, RvoCommand_ContourRoughness);
        RvoElementItem* const group = job.add(RvoItemType_Group, RvoCommand_GroupProfileRoughness);
        RvoElementItem_SetSearchMode(group, 8);
        RvoElementItem_SetDetectionOrder(group, 3);
        for (z32s family = 0; family < 8; ++family) RvoElementItem_SetReservedInt(contour, 0xFFFFF, family);
        enum : z32s { Ra = 185, Rz, Rq, Rsm = 245 };
        RvoElemFeature* const features[] = {job.addFeature(contour, Ra), job.addFeature(contour, Rq),
                                            job.addFeature(contour, Rz), job.addFeature(contour, Rsm)};
        measure(job, group, contour, 1.8);
        job.expect("Ra", features[0], mean, 0.01 * mean);
        job.expect("Rq", features[1], square, 0.01 * square);
        job.expect("Rz", features[2], height, 0.1 * height);
        job.expect("Rsm", features[3], wave, 0.004);
    });
}

}
