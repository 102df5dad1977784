#include "Jobs/JobTruth.h"

#include "Jobs/RoughnessAreas.h"

namespace {

constexpr z64f turn = 2 * std::numbers::pi;

const bool added = add({
    {"Turned surface", RvoCommand_SurfaceRoughness,
     [](MadeJob&, SimulatedScan& scan) {
         scan.noise = 0;
         scan.sensors[0].columns = scan.sensors[0].rows = 500;
         scan.sensors[0].pitch = {0.004, 0.004, 0.00002};
         scan.add(Relief{
             [](z64f x, z64f y) { return 0.002 * std::sin(turn * x / 0.05) + 0.0005 * x + 0.001 * y; }});
     },
     [](MadeJob& job) { job.expect("Sa1(um)", 0.00127, 0.00002); }},
    {"Shaft", RvoCommand_ProfileRoughness,
     [](MadeJob&, SimulatedScan& scan) {
         scan.noise = 0;
         scan.sensors[0].columns = 4000, scan.sensors[0].rows = 5;
         scan.sensors[0].pitch = {0.001, 0.001, 0.00001};
         scan.add(Relief{
             [](z64f x, z64f) { return std::sqrt(100 - x * x) - 10 + 0.001 * std::sin(turn * x / 0.05); }});
     },
     [](MadeJob& job) { job.expect("Ra(um)", 0.000636, 0.000006); }},
});

}
