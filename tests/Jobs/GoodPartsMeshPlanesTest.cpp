// Faces of meshes that were made of scans, by sensors that tell depths in steps of up to two pixels.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"

#include "InfoManage/Items/PlaneItem.h"

namespace {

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

    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshPlane), 1);
    RvoElementItem* const plane = job.item(RvoItemType_Plane);
    planeItem::choice.in(plane->block) = isHighest ? RvoPlaneChoice_Top : RvoPlaneChoice_Largest;
    if (isHighest) planeItem::searchDirection.in(plane->block) = 0; // upwards
    job.start();
    part.scan.feed(job);
    ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(job, 0, 0, 0), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);

    const RvoTransform3D found = RvoGeomCommon_Transform3d(plane->block.Coordinate);
    const zPoint3d64f on = pointToOuter(part.scan.part, {isHighest ? aside : 0, 0, isHighest ? rise : 0});
    const z64f lean = std::asin(lengthOf(cross(axisZ(found), axisZ(part.scan.part)))) * degreesPerRadian;
    const bool isMeasured = RvoElementItem_IsMeasured(plane);
    const std::string name = isHighest ? "highest, " : "largest, ";
    part.expect(name + "angle", isMeasured ? lean : notMeasured, 0, 0.2);
    part.expect(name + "height", isMeasured ? pointToInner(found, on).z : notMeasured, 0,
                0.005 + 0.15 * step);
    part.expectNoMessage(job.message());
}

}

// How the boss of one part lies can't be told from its few steps, of 1.8 pixels.
TEST(GoodParts, FacesOfMeshes) { measureGoodParts(findFace, 1); }
