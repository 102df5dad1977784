#include "Jobs/JobTruth.h"

namespace {

// There is no method for these jobs yet: their items are there, and a run mustn't pretend anything.
TEST(BoardAlignment, OffersItsBodiesAndFindsNothing) {
    for (const RvoCommand command : {RvoCommand_TopViewAlignRotation, RvoCommand_TopViewAlignRobot}) {
        SCOPED_TRACE(command);
        MadeJob job;
        SimulatedScan scan;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, command), 1);
        RvoElementItem* const alignment = job.item(RvoItemType_Transform);
        std::vector<z32s> types;
        for (RvoElementItem* child : referencesOf(*alignment)) types.push_back(child->block.Type);
        EXPECT_EQ(types,
                  (std::vector<z32s>{RvoItemType_Cylinder, RvoItemType_Sphere, RvoItemType_Cone,
                                     RvoItemType_Pyramid, RvoItemType_Checkerboard, RvoItemType_Group}));
        RvoSensorConfig* const config = RvoElement_SensorConfig(job);
        EXPECT_EQ(RvoSensorConfig_AxisUsed(config, RvoAxisSlot_R),
                  command == RvoCommand_TopViewAlignRotation);
        EXPECT_EQ(RvoSensorConfig_AxisUsed(config, RvoAxisSlot_Robot),
                  command == RvoCommand_TopViewAlignRobot);
        scan.add(Plane{});
        job.start();
        scan.feed(job);
        RvoElement_Apply(job);
        EXPECT_EQ(job.value("Uncertainty"), notMeasured);
        EXPECT_FALSE(RvoSensorConfig_CalibrationStatus(config));
        EXPECT_NE(job.message().find("no method"), std::string::npos) << job.message();
    }
}

}
