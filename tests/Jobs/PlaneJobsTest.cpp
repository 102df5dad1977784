#include "Jobs/JobTruth.h"

namespace {

void wavy(MadeJob&, SimulatedScan& scan) {
    scan.add(
        Relief{[](z64f x, z64f) { return 1 + 0.01 * x + 0.01 * std::cos(2 * std::numbers::pi * x / 5); }});
}
void isWavy(MadeJob& job) {
    job.expect("Flatness", 0.025, 0.003); // 0.02 and the noise
    job.expect("Standard Deviation", 0.0072, 0.0002);
    job.expect("Normal X", -0.01, 0.0001);
    job.expect("Normal Y", 0, 0.0001);
    job.expect("Normal Z", 0.99995, 0.00001);
}

const bool added = add({
    {"Wavy plane", RvoCommand_PlaneFit, wavy, isWavy},
    {"Wavy plane", RvoCommand_Flatness, wavy, isWavy},
    {"Step", RvoCommand_PlaneStep,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.add(Relief{[](z64f x, z64f) { return x < 5 ? 1 : 1.5; }});
         job.setRegion(0, -15, 0, 15, 30);
         job.setRegion(1, 15, 0, 12, 30);
     },
     [](MadeJob& job) {
         job.expect("Plane-plane Distance 1", 0.5, 0.0005);
         job.expect("Plane-plane Angle 1", 0, 0.01);
     }},
    {"Roof", RvoCommand_Orthogonality,
     [](MadeJob&, SimulatedScan& scan) {
         scan.add(Relief{[](z64f x, z64f) { return 5 - std::abs(x) * std::tan(std::numbers::pi / 6); }});
     },
     [](MadeJob& job) { job.expect("Plane-plane Angle", 60, 0.01); }},
    {"Ring", RvoCommand_PlaneRing,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.sensors[0].columns = 600, scan.sensors[0].rows = 500;
         scan.add(Relief{[](z64f x, z64f y) {
             const z64f r = std::hypot(x - 1, y - 2);
             return r > 10 && r < 20 ? 1 : missed;
         }});
         job.setRegion(0, 1, 2, 47, 47);
     },
     [](MadeJob& job) {
         job.expect("Radius 1", 20, 0.005);
         job.expect("Radius 2", 10, 0.005);
         job.expect("Concentricity", 0, 0.005);
     }},
});

}
