// Simulated bodies as a job asks for them.
#include "ElementTree/Job.h"
#include "Simulator/Scenes.h"

#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Utilities/Names/RvoCommand.h"

namespace {

void prepare(Job& job) {
    RvoSimulatorParameter& settings = *RvoGlobalParams_SimulatorParameter(job.params());
    settings.NoiseLevel = 0;
    settings.InputSizeX = settings.InputSizeY = 100; // coarse meshes
}

TEST(JobBodiesTest, EveryCalibrationBodyBecomesTheMeasuredMesh) {
    for (z32s type = 1; type < 23; ++type) {
        Job job;
        prepare(job);
        ASSERT_EQ(RvoElement_CreateSimulatorCalibBody(job, type, 1), 1) << type;
        RvoGeomBcd* const mesh = RvoElement_MeasuredBcdFile(job);
        const bool isMissing = type == RvoCalibrationBodyType_WedgePyramid; // the job has to bring it
        ASSERT_EQ(!mesh, isMissing) << type;
        if (isMissing) continue;
        zPoint3d64f origin = {}, size = {};
        ASSERT_EQ(RvoGeomBcd_GetRange(mesh, &origin, &size), 1);
        EXPECT_GT(size.x, 5) << type;
    }
}

TEST(JobBodiesTest, ElementsBecomeTheMeasuredMesh) {
    Job job;
    prepare(job);
    RvoElementItem* const box = job.add(RvoItemType_Region, RvoCommand_RegionManual);
    RvoElementItem_SetDimension(box, {20, 10, 5});
    RvoElementItem_SetCoordinate(box, {7, 8, 9, 30, 40, 50});
    RvoElementItem_SetDisplayStatus(box, 1);
    ASSERT_EQ(RvoElement_CreateSimulatorElementBody(job, 1), 1);
    const Solid solid = solidOf(RvoElement_MeasuredBcdFile(job));
    EXPECT_NEAR(solid.volume, 1000, 0.01);
    EXPECT_LT(lengthOf(solid.centre - zPoint3d64f{7, 8, 9}), 1e-4);
}

}
