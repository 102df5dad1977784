// Definitions and the job follow each other.
#include "ElementTree/Job.h"
#include "Scratch.h"
#include "SimulatedScan.h"

#include "Calibration/Bodies/RvoPyramidGrid.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Definitions/RVOElementToolInfo.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Jobs/ReadyJobs.h"

namespace {

TEST(ElementInputsTest, KnowsWhenDefinitionsAreOutOfDate) {
    Job job;
    for (const z32s option : {0, 1, 2})
        for (const z32s updated : {0, 1}) {
            RvoGlobalParams_SetMatchingOption(job.params(), option, 1);
            RvoGlobalParams_SetUpdated(job.params(), updated);
            EXPECT_EQ(RvoElement_UpdateReference(job), option == 1 || updated);
            EXPECT_EQ(RvoElement_WriteToolConfig(job), 1);
            EXPECT_EQ(RvoGlobalParams_Updated(job.params()), 0);
        }
}

// Whether the job has had a scan before or not.
TEST(ElementInputsTest, SettersCountFromTheNextScanOn) {
    using Change = void (*)(RvoGlobalParams*);
    const auto heights = [](Change change, bool hadScan) {
        Job job;
        SimulatedScan scan;
        scan.sensors = {{.columns = 60, .rows = 40, .pitch = {0.1, 0.2, 0.001}}};
        scan.add(Plane{}, {.A = 3, .B = 1});
        if (hadScan) scan.feed(job);
        change(job.params());
        scan.feed(job);
        const auto map = mapOf<z32s>(RvoElement_SurfaceData(job)->frame().HeightMap);
        std::vector<z64s> result = {map.rows, map.columns};
        result.insert(result.end(), map.data, map.data + map.count());
        return result;
    };
    const auto unchanged = heights([](RvoGlobalParams*) {}, false);
    for (const Change change :
         {Change{[](auto* job) { RvoGlobalParams_SetWorkingResampleRate(job, 2, 0); }},
          Change{[](auto* job) { RvoGlobalParams_SetResampleMode(job, RvoResolutionMode_Fine, 0); }},
          Change{[](auto* job) { RvoGlobalParams_SetInvertY(job, 1, 0); }}}) {
        EXPECT_NE(heights(change, false), unchanged);
        EXPECT_EQ(heights(change, true), heights(change, false));
    }
}

TEST(ElementInputsTest, TheLastChangeWins) {
    Job job;
    ASSERT_EQ(RvoElement_UpdateVisibleState(job), 1);
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    RvoElemDefine* const offset = job.addDefinition(-6, "Offset"); // in x, of the second sensor
    RvoElemDefine_SetIdent(offset, 102);
    RvoElemDefine_SetType(offset, RvoDefineType_Float);
    RvoElemDefine_SetUnit(offset, 10); // mm
    RvoGlobalParams_SetSensorCountEdit(job.params(), 2, 2, 1);

    RvoSensorConfig_SetSensorOffsetX(config, 7, 1); // as a run does
    RvoGlobalParams_SetUpdated(job.params(), 1);
    EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
    EXPECT_EQ(RvoElemDefine_FloatValue(offset), 7);
    EXPECT_EQ(RvoSensorConfig_SensorOffsetX(config, 1), 7);

    RvoElemDefine_SetFloatValue(offset, 9); // as the user does
    EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
    EXPECT_EQ(RvoSensorConfig_SensorOffsetX(config, 1), 9);
}

// The file gets what the job has, whatever its list still shows, and brings it back over later edits.
TEST(ElementInputsTest, AParameterFileKeepsTheJobsValues) {
    const Scratch scratch;
    const std::string path = scratch.path("job.xml");
    Job job;
    RvoElementMapIO* const map = RvoElement_ElementMapIO(job);
    RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_SurfaceMatching);
    RvoElementItem_SetEditItemValue(item, editSlotDeviation, RvoEditSlot_Offered);
    ASSERT_EQ(RvoElement_CreatDescribeMap(job), 1);
    const auto shown = [&] {
        for (RvoElemDefine* definition : itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(map)))
            if (RvoElemDefine_Key(definition) == 0) return definition;
        return static_cast<RvoElemDefine*>(nullptr);
    };
    RvoElementItem_SetDeviation(item, 0.5); // as a run does
    ASSERT_EQ(RvoElementMapIO_StoreXmlFile(map, path.c_str()), 1);
    EXPECT_EQ(RvoElemDefine_FloatValue(shown()), 0.5);

    RvoElementItem_SetDeviation(item, 0.1);
    RvoElemDefine_SetFloatValue(shown(), 0.9);
    ASSERT_EQ(RvoElementMapIO_LoadXmlFile(map, path.c_str()), 1);
    for (z32s refresh = 0; refresh < 2; ++refresh) {
        EXPECT_EQ(RvoElementItem_Deviation(item), 0.5);
        EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
    }
    EXPECT_EQ(RvoElemDefine_FloatValue(shown()), 0.5);
}

// A new element has no plates yet.
TEST(ElementInputsTest, PlatesOfALoadedJobAreThereAtOnce) {
    const Scratch scratch;
    const std::string path = scratch.path("job.bcd");
    Job job, loaded;
    const auto find = [](const Job& one, z32s group) {
        const auto all = itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(RvoElement_ElementMapIO(one)));
        for (RvoElemDefine* definition : all)
            if (RvoElemDefine_Key(definition) == group && RvoElemDefine_Ident(definition) == 0)
                return definition;
        ADD_FAILURE() << group;
        return all[0];
    };
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_DoublePyramidAlign), 1);
    ASSERT_EQ(RvoElement_CreatDescribeMap(job), 1);
    ASSERT_EQ(
        RvoElement_AddPyramidGridParameter(job, RvoElementMapIO_OrderMap(RvoElement_ElementMapIO(job)), 1),
        1);
    ASSERT_EQ(RvoElement_UpdateInputs(job), 1);
    RvoPyramidGrid_PyramidParameter(RvoElement_PyramidGrid(job))->PlateSizeX = 77; // it holds its own sizes
    RvoGlobalParams_SetCalibrationBodyType(job.params(), RvoCalibrationBodyType_Pyramid, 0);
    ASSERT_EQ(RvoElement_StoreJobFileOnly(job, path.c_str()), 1);
    ASSERT_EQ(RvoElement_LoadConfigration(loaded, path.c_str()), 1);
    EXPECT_TRUE(RvoElemDefine_Visible(find(loaded, RvoSettingGroup_CuboidGauge)));
    ASSERT_EQ(RvoElement_UpdateInputs(loaded), 1);
    EXPECT_FALSE(RvoElemDefine_Visible(find(loaded, RvoSettingGroup_CuboidGauge)));
    EXPECT_EQ(RvoPyramidGrid_PyramidParameter(RvoElement_PyramidGrid(loaded))->PlateSizeX, 77);
}

TEST(ElementInputsTest, ASensorGetsItsModel) {
    Job job;
    EXPECT_EQ(RvoElement_SetSensorType(job, 2717, 3), 1);
    EXPECT_EQ(RvoElement_SensorType(job, 3), 2717);
    EXPECT_EQ(RvoElement_SetSensorType(job, 2717, 16), 1);
    EXPECT_EQ(RvoElement_InputFiles(job, 3), nullptr);
    EXPECT_EQ(RvoElement_ResetFrameIndex(job), 1);
    EXPECT_EQ(RvoElement_DestroySimulator(job), 1);
}

}
