// Faces of meshes, and steps between them: of CAD models, and of scans, by sensors that tell depths in steps
// of up to two pixels.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Jobs/PartModels.h"

#include "InfoManage/Items/PlaneItem.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "InfoManage/ToolParams/RvoRegionParams.h"
#include "MeshData/Repair/RvOGeomBcdRefine.h"
#include "Utilities/Geometry/PointBox.h"

namespace {

// Finds the highest or the largest face, on which a place lies.
void expectFace(GoodPart& part, bool isHighest, zPoint3d64f on, z64f tolerance, auto&& feed) {
    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshPlane), 1);
    RvoElementItem* const plane = job.item(RvoItemType_Plane);
    planeItem::choice.in(plane->block) = isHighest ? RvoPlaneChoice_Top : RvoPlaneChoice_Largest;
    if (isHighest) planeItem::searchDirection.in(plane->block) = 0; // upwards
    job.setRegion(0, 0, 0, 100, 100);
    job.start();
    feed(job);
    ASSERT_EQ(RvoElement_Apply(job), 1);

    const RvoTransform3D found = RvoGeomCommon_Transform3d(plane->block.Coordinate);
    const z64f lean = std::asin(lengthOf(cross(axisZ(found), axisZ(part.scan.part)))) * degreesPerRadian;
    const bool isMeasured = RvoElementItem_IsMeasured(plane);
    const std::string name = isHighest ? "highest, " : "largest, ";
    part.expect(name + "angle", isMeasured ? lean : notMeasured, 0, 0.2);
    part.expect(name + "height",
                isMeasured ? pointToInner(found, pointToOuter(part.scan.part, on)).z : notMeasured, 0,
                tolerance);
    part.expectNoMessage(job.message());
}

void feedScan(MadeJob& job, SimulatedScan& scan) {
    scan.feed(job);
    ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(job, 0, 0, 0), 1);
}
// As a file has it: corners are counted in steps of 0.0001 mm, and many programs write three decimals.
void feedModel(GoodPart& part, MadeJob& job, const PartModel& model, z64f size = 1) {
    const z64f written = size == 1 && part.happens(0.5) ? 0.001 : 0.0001;
    Owned<RvoGeomBcd> mesh = model.mesh();
    for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) {
        const auto stored = [=](z64f length) { return std::round(length / written) * written; };
        const zPoint3d64f at = pointToOuter(part.scan.part, size * toDouble(p));
        p = toFloat({stored(at.x), stored(at.y), stored(at.z)});
    }
    constexpr z64f fine = 24000; // facets
    if (size < 1) {
        EXPECT_EQ(RvoGeomBcd_RefineSurface(mesh, fine / RvoGeomBcd_FacetCount(mesh)), 1);
    }
    ASSERT_EQ(RvoElement_SetInputMeshBcd(job, mesh.release(), 0), 1);
}

// A plate with a boss and a hole, whose edges have chamfers.
void findFace(GoodPart& part) {
    constexpr z64f pitch = 0.2;
    const bool isHighest = part.happens(0.5), isOnTable = isHighest && part.happens(0.5);
    const z64f width = part.between(18, 30), length = part.between(15, 24), height = part.between(3, 8);
    const z64f boss = part.between(4, 6), rise = part.between(1, 4), hole = part.between(1, 3);
    const z64f chamfer = part.between(0.2, 0.5), aside = 0.25 * width;
    part.scan.add(Relief{[=](z64f x, z64f y) {
        const z64f inside = std::min(
                       {width / 2 - std::abs(x), length / 2 - std::abs(y), std::hypot(x + aside, y) - hole}),
                   inBoss = boss - std::hypot(x - aside, y);
        if (inside < 0) return isOnTable ? -height : missed;
        return inBoss < 0 ? -std::max(chamfer - inside, 0.0) : rise - std::max(chamfer - inBoss, 0.0);
    }});
    const z64f step = pitch * std::pow(10, part.between(std::log10(0.02), std::log10(2)));
    part.scan.sensors = {{.columns = 180, .rows = 180, .pitch = {pitch, pitch, step}}};
    part.scanAsUsual(20);

    expectFace(part, isHighest, {isHighest ? aside : 0, 0, isHighest ? rise : 0}, 0.005 + 0.15 * step,
               [&](MadeJob& job) { feedScan(job, part.scan); });
}

// The same as a CAD model, which leans. Some are small and made of fine facets.
void findFaceOfModel(GoodPart& part) {
    const bool isHighest = part.happens(0.5);
    const z64f width = part.between(18, 30), length = part.between(15, 24), height = part.between(3, 8),
               boss = part.between(0.15, 0.22) * width, rise = part.between(1, 4);
    PartModel model;
    const Ring foot =
        model.addBoss({0.75 * width, length / 2, height + rise}, boss, 0, part.between(0.2, 0.5));
    model.addFace(roundedBox({}, {width, length, height}, 2),
                  {lifted(foot, height - foot[0].z),
                   model.addBore({0.25 * width, length / 2, height}, part.between(1, 3), 0.3)});
    part.scanAsUsual(30);
    const z64f size = part.happens(0.4) ? 0.2 : 1;
    const zPoint3d64f on =
        isHighest ? size * zPoint3d64f{0.75 * width, length / 2, height + rise} : zPoint3d64f{0, 0, 0};
    expectFace(part, isHighest, on, 0.001, [&](MadeJob& job) { feedModel(part, job, model, size); });
}

// Finds the face on which a place lies, in a box.
void expectFaceInBox(GoodPart& part, z32s choice, zPoint3d64f middle, zPoint3d64f size, zPoint3d64f on,
                     z64f tolerance, auto&& feed) {
    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshPlane), 1);
    RvoElementItem* const plane = job.item(RvoItemType_Plane);
    planeItem::choice.in(plane->block) = choice;
    const RvoRegion3d box = {pointToOuter(part.scan.part, middle) - 0.5 * size, size};
    ASSERT_EQ(RvoElementItem_SetRegionValue(job.item(RvoItemType_Region), &box), 1);
    job.start();
    feed(job);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    const RvoTransform3D found = RvoGeomCommon_Transform3d(plane->block.Coordinate);
    part.expect("height",
                RvoElementItem_IsMeasured(plane) ? pointToInner(found, pointToOuter(part.scan.part, on)).z
                                                 : notMeasured,
                0, tolerance);
    part.expectNoMessage(job.message());
}

// The face around a bore with a chamfer, in a box that is smaller: the chamfer lies in it as a whole, the
// face doesn't.
void findFaceAroundBore(GoodPart& part) {
    const zPoint3d64f size = {part.between(18, 30), part.between(15, 24), part.between(3, 8)},
                      bore = {0.4 * size.x, size.y / 2, size.z};
    PartModel model;
    model.addFace(roundedBox({}, size, 2), {model.addBore(bore, part.between(1, 3), 0.3)});
    part.scanAsUsual(1);
    const z32s choice = part.happens(0.5) ? RvoPlaneChoice_Largest : RvoPlaneChoice_AllPoints;
    const z64f width = part.between(8, 12);
    const zPoint3d64f aside = {part.between(-2, 2), part.between(-2, 2), 0};
    expectFaceInBox(part, choice, bore + aside, {width, width, 1.5}, bore, 0.001,
                    [&](MadeJob& job) { feedModel(part, job, model); });
}

// The rough face of a casting, in a box of a few pixels: most facets only reach into it.
void findFaceOfCasting(GoodPart& part) {
    const z64f pitch = part.between(0.1, 0.5), rough = part.between(0.1, 0.3) * pitch,
               length = part.between(2, 10) * pitch, width = part.between(2.5, 8) * pitch;
    part.scan.add(Relief{[=](z64f x, z64f y) { return rough * std::sin(x / length) * std::cos(y / length); },
                         20 * pitch, 0.1 * pitch});
    part.scan.sensors = {{.columns = 60, .rows = 60, .pitch = {pitch, pitch, 0.01 * pitch}}};
    part.scanAsUsual();
    const zPoint3d64f middle = {part.between(-10, 10) * pitch, part.between(-10, 10) * pitch, 0};
    const z32s choice = part.happens(0.5) ? RvoPlaneChoice_WithoutOutliers : RvoPlaneChoice_AllPoints;
    expectFaceInBox(part, choice, middle, {width, width, 5 * pitch}, middle, rough + 0.05 * pitch,
                    [&](MadeJob& job) { feedScan(job, part.scan); });
}

// A step of a part that leans, on its CAD model or on its scan.
void measureStep(GoodPart& part) {
    const bool isModel = part.happens(0.5);
    const z64f width = part.between(20, 40), length = part.between(15, 30),
               edge = part.between(0.3, 0.7) * width, low = part.between(8, 12), step = part.between(0.5, 6);
    PartModel model;
    model.addFace({{0, 0, low}, {edge, 0, low}, {edge, length, low}, {0, length, low}});
    model.addFace({{edge, 0, low + step},
                   {width, 0, low + step},
                   {width, length, low + step},
                   {edge, length, low + step}});
    Owned<RvoGeomBcd> mesh = model.mesh();
    part.scan.sensors = {{.columns = 300, .rows = 300, .pitch = {0.2, 0.2, 0.001}}};
    part.scan.add(mesh.get());
    part.scanAsUsual(isModel ? 30 : 20);

    MadeJob job;
    Owned<RvoPlaneParams> planes;
    ASSERT_EQ(RvoPlaneParams_Construct(planes.out(), nullptr), 1);
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneOnMark);
    RvoPlaneParams_SetCount(planes, 2, 2);
    RvoPlaneParams_SetDetectionMode(planes, RvoPlaneChoice_Largest, 0);
    RvoPlaneParams_SetOutputDistance(planes, 1);
    RvoRegionParams_SetCommand(RvoPlaneParams_Region(planes), RvoCommand_RegionMask);
    RvoRegionParams_SetUseRegion(RvoPlaneParams_Region(planes), 1);
    ASSERT_EQ(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), 1);
    for (z32s i = 0; i < 2; ++i) {
        // Around all of the face: models have points only at its corners.
        PointBox face;
        face.include(
            {{i ? edge : 0, 0, i ? low + step : low}, {i ? width : edge, length, i ? low + step : low}},
            part.scan.part);
        const zPoint3d64f margin = {0.1, 0.1, 0.1};
        const RvoRegion3d box = {face.low - margin, face.size() + 2 * margin};
        ASSERT_EQ(RvoElementItem_SetRegionValue(job.item(RvoItemType_Region, i), &box), 1);
    }
    job.start();
    isModel ? feedModel(part, job, model) : feedScan(job, part.scan);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    part.expect(isModel ? "step of a model" : "step of a scan", job.value("Height Difference 1"), step,
                0.002 + part.scan.noise * 0.3);
    part.expectNoMessage(job.message());
}

}

TEST(GoodParts, FacesOfModels) { measureGoodParts(findFaceOfModel); }
TEST(GoodParts, SmallBoxesOnModels) { measureGoodParts(findFaceAroundBore); }
TEST(GoodParts, SmallBoxesOnCastings) { measureGoodParts(findFaceOfCasting); }
TEST(GoodParts, StepsOfMeshes) { measureGoodParts(measureStep); }

// How the boss of one part lies can't be told from its few steps, of 1.8 pixels.
TEST(GoodParts, FacesOfMeshes) { measureGoodParts(findFace, 1); }

// It leans by 16 degrees, so the chamfer along its upper side lies higher than its boss.
TEST(FacesOfMeshes, AreNoChamfers) {
    GoodPart part(63);
    findFace(part);
    GoodPartTally tally;
    tally.add(part, false);
    EXPECT_EQ(tally.right, 1) << tally.bad;
}
