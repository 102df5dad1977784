#include "Jobs/JobTruth.h"
#include "Polygonizing/Unwrapping/TurnedPart.h"

#include "InfoManage/Items/TransformItem.h"

namespace {

void lookFromThreeSides(SimulatedScan& scan, z32s rows) {
    scan.sensors.clear();
    for (const z64f direction : {-90, 30, 150})
        scan.sensors.push_back(
            {.pose = besideAxis(direction), .columns = 230, .rows = rows, .pitch = {0.2, 0.2, 0.001}});
}

const bool added = add({
    {"Turned bar", RvoCommand_CylinderUnwrap,
     [](MadeJob& job, SimulatedScan& scan) {
         lookFromThreeSides(scan, 40);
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
    {"Stepped part", RvoCommand_FreeFormAlignExternal,
     [](MadeJob& job, SimulatedScan& scan) {
         lookFromThreeSides(scan, 60);
         scan.add(Cylinder{18, 5}, {.X = 0.4, .Z = -2.5});
         scan.add(Cylinder{17, 5}, {.X = 0.4, .Z = 2.5});
         RvoGlobalParams_SetFrameCount(job.params(), 1, 7, 1);
         steppedPartItem::baseMark.in(job.item(RvoItemType_Transform)->block) = 2;
         steppedPartItem::depth.in(job.item(RvoItemType_Transform)->block) = 4;
     },
     [](MadeJob& job) {
         EXPECT_NEAR(RvoSensorConfig_SensorPoseCoordinate(RvoElement_SensorConfig(job.get()), 0).X, -0.4,
                     0.001);
         job.expect("Movement Uncertainty", 0, 0.001);
     }},
});

}
