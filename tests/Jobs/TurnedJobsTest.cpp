#include "Jobs/JobTruth.h"
#include "Polygonizing/Unwrapping/TurnedPart.h"

#include "InfoManage/Items/TransformItem.h"

namespace {

const bool added = add({
    {"Turned bar", RvoCommand_CylinderUnwrap,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.sensors.clear();
         for (const z64f direction : {-90, 30, 150})
             scan.sensors.push_back(
                 {.pose = besideAxis(direction), .columns = 230, .rows = 40, .pitch = {0.2, 0.2, 0.001}});
         scan.add(Cylinder{20, 6}, {.X = 0.4, .Y = -0.3, .A = 0.5});
         cylinderUnwrapItem::mode.in(job.item(RvoItemType_Transform)->block) = 2;
     },
     [](MadeJob& job) {
         job.expect("Radius", 20, 0.0003);
         job.expect("Cylindricity", 0, 0.003);
         job.expect("Reference Height", 6, 0.7);
         EXPECT_EQ(job.value("Cylinder Height"), notMeasured); // no sensor sees its ends
     },
     [](MadeJob& job, SimulatedScan& scan) { scan.feed(job, true); }},
});

}
