/*
 * Runs the transform element's display and template steps on a small job and checks what they
 * leave behind. The fixture binds a transform item to the job's surface. Tests that read output
 * maps fill the frame first, then choose the outputs, then run, and fetch the maps from the
 * surface afterwards. The other tests look at the axis lines in the item's output data and at a
 * measured mesh that moves into the job's template slot.
 */
#include "DataManage/SurfaceFixture.h"
#include "ElementTree/Job.h"
#include "MeshData/Meshes.h"
#include "Scratch.h"

#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementTools.h"

namespace {

// A job with a plain height map, whose first output follows a run.
class TransformRunsTest : public testing::Test {
protected:
    void SetUp() override {
        surface = RvoElement_SurfaceData(job);
        ASSERT_TRUE(surface);
        transform = job.add(RvoItemType_Transform, RvoCommand_Flatness);
        RvoElementItem_SetSurface(transform, surface);
    }
    // With a z scale of 0.001 the raw height 500 stands for 0.5, which lies within the z range of
    // the region box used further down. The maps are released to the surface, so Owned no longer
    // frees them when this returns.
    void fillFrame() {
        Owned<zArray2> heights, mask;
        ASSERT_EQ(makeMap<z32s>(heights, 20, 30), 1);
        ASSERT_EQ(makeMap<z16s>(mask, 20, 30), 1);
        for (z32s& height : itemsOf<z32s>(heights.get())) height = 500;
        for (z16s& label : itemsOf<z16s>(mask.get())) label = 1;
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, {1, 1, 0.001});
    }
    // Slots follow the order of the list. The increment stands in the second call, so that mode
    // and switch go to the same slot.
    void useOutputs(std::initializer_list<z32s> modes) {
        RVOElementSurfaceData_SetSurfaceOutCount(surface, z32s(modes.size()));
        z32s slot = 0;
        for (const z32s mode : modes) {
            RVOElementSurfaceData_SetSurfaceOutMode(surface, mode, slot);
            RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, slot++);
        }
    }

    // Both pointers below come from this job, and the fixture frees neither of them.
    Job job;
    RVOElementSurfaceData* surface = nullptr;
    RvoElementItem* transform = nullptr;
};

TEST_F(TransformRunsTest, DrawTheAxesOfAFrame) {
    using Values = std::vector<z32f>;
    // Flattens the output points into x, y, z triples, so that three lines of two points each
    // compare as 18 numbers.
    const auto drawn = [&](const RvoTransform3D& frame) {
        EXPECT_EQ(RvoElement_SetDisplayCoordinateAxis(transform, frame, 10), 1);
        Values values;
        for (const zPoint3d32f& point : itemsOf<zPoint3d32f>(RvoElementItem_OutputData(transform)))
            values.insert(values.end(), {point.x, point.y, point.z});
        return values;
    };
    // Three lines from the origin to the tips of the axes: 6 along x, 13 along y and 4 along z.
    // The different lengths show which axis is which.
    const Values plain = {0, 0, 0, 6, 0, 0, 0, 0, 0, 0, 13, 0, 0, 0, 0, 0, 0, 4};
    EXPECT_EQ(drawn(unitTransform), plain);
    EXPECT_EQ(RvoElementItem_DisplayMode(transform), 10);
    // The x axis now points along (0, 1, 0), so its tip is (1, 2, 3) + 6 * (0, 1, 0) = (1, 8, 3).
    // The other two tips follow in the same way with 13 and 4.
    const RvoTransform3D turned = transformOf({0, 1, 0}, {0, 0, 1}, {1, 0, 0}, {1, 2, 3});
    EXPECT_EQ(drawn(turned), (Values{1, 2, 3, 1, 8, 3, 1, 2, 3, 1, 2, 16, 1, 2, 3, 5, 2, 3}));
    surface->RotationTrans = turned; // the grid lies like the frame
    EXPECT_EQ(drawn(turned), plain);
}

TEST_F(TransformRunsTest, ShowWhatLiesInTheRegion) {
    // A region limits the map only as a region of interest with decision 1. In the other two cases
    // it stays unmeasured and all 20 columns are shown.
    const struct {
        z32s command, decision;
        bool limits;
    } cases[] = {{RvoCommand_RegionOfInterest, 1, true},
                 {RvoCommand_RegionOfInterest, 0, false},
                 {RvoCommand_RegionBoundingBox, 1, false}};
    for (const auto& test : cases) {
        // The surface is shared by the cases, so its maps and outputs are set anew, while region
        // and transform items are added afresh.
        fillFrame();
        useOutputs({RvoSurfaceOutputType_Transformed});
        RvoElementItem* region = job.add(RvoItemType_Region, test.command);
        RvoElementItem_SetSurface(region, surface);
        RvoElementItem_SetDecision(region, test.decision);
        const RvoRegion3d box = {{5, 5, -10}, {10, 8, 20}};
        RvoElementItem_SetRegionValue(region, &box);
        RvoElementItem* item = job.add(RvoItemType_Transform, RvoCommand_Flatness);
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_AddChildItem(item, region);
        ASSERT_EQ(RvoElement_RunAlignSurfaceOut(job, item, unitTransform), 1);
        EXPECT_EQ(RvoElementItem_IsMeasured(region) != 0, test.limits);
        const Map<z16s> shown = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0));
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown.columns < 20, test.limits) << shown.columns;
    }
}

TEST_F(TransformRunsTest, ShowTheActiveSensor) {
    RvoGlobalParams_SetSensorCount(job.params(), 2);
    RvoGlobalParams_SetActiveSensor(job.params(), 1, 1);
    // The frame is filled while index 1 is chosen, then the index goes back to 0. The run must
    // therefore switch to the active sensor itself to find the data.
    RVOElementSurfaceData_SetSensorIndex(surface, 1);
    fillFrame();
    RVOElementSurfaceData_SetSensorIndex(surface, 0);
    useOutputs({RvoSurfaceOutputType_Transformed, RvoSurfaceOutputType_Function});
    ASSERT_EQ(RvoElement_DisplayMultiSensorOutput(job), 1);
    EXPECT_EQ(RVOElementSurfaceData_SensorIndex(surface), 1);
    const Map<z16s> shown = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0));
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown.count(), 20 * 30);
    EXPECT_FALSE(RVOElementSurfaceData_SurfaceOutputMap(surface, 1));
}

// A spline shaft that was measured is the template of the next calibration.
TEST_F(TransformRunsTest, MakeTheMeasuredShaftTheTemplate) {
    const Scratch scratch;
    RvoGlobalParams_SetTemplatePath(job.params(), (scratch.path() + "/").c_str());
    Owned<RvoGeomBcd> hosts = gridMesh(8, 5, [](z32s x, z32s y) { return x * y; });
    for (const bool owned : {false, true}) {
        // The first mesh stays with the test, the second is handed to the job. The flag passed to
        // set must say which, and it must move to the template along with the mesh.
        RvoGeomBcd* mesh = owned ? gridMesh(8, 5, [](z32s x, z32s) { return x; }).release() : hosts.get();
        job->MeasuredBcdFile.set(mesh, owned);
        ASSERT_EQ(RvoElement_RunSplineShaftQaS6YCalibration(job, transform), 1);
        EXPECT_EQ(job->TemplateBcdFile.get(), mesh);
        EXPECT_EQ(job->TemplateBcdFile.isOwned(), owned);
        EXPECT_FALSE(job->MeasuredBcdFile.get());
        EXPECT_GT(scratch.read("Template.bcd").size(), 100u);
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(job.params()), 1);
        EXPECT_FALSE(RvoElementItem_IsMeasured(transform));
    }
    // By now the second mesh has taken the place of this one as the template. Its 8 * 5 vertices
    // must still be there, as the job never owned it.
    EXPECT_EQ(RvoGeomBcd_VertexCount(hosts), 40);
}

}
