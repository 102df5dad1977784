#include "Calibration/Runs/FaceMatch.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "Utilities/GeomChecks.h"

#include <gtest/gtest.h>

namespace {

// A block whose sides all lean differently, and a ball beside it.
struct Wedge {
    std::vector<BodyFace> faces;

    Wedge() {
        add({0, 0, 1}, {0, 0, 20}, 20);
        add({1, 0, 0.6}, {32, 0, 8}, 14);
        add({-1, 0, 1.4}, {-30, 4, 9}, 16);
        add({0.2, 1, 0.8}, {3, 28, 10}, 12);
        add({0, -1, 0.4}, {-4, -24, 8}, 15);
        faces.push_back({.middle = {45, 30, 25}, .radius = 8});
    }
    void add(zPoint3d64f normal, zPoint3d64f middle, z64f half) {
        BodyFace face = {.normal = normalized(normal), .middle = middle};
        const zPoint3d64f along = normalized(cross(face.normal, {0.3, 1, 0}));
        face.addEdges(along, half);
        face.addEdges(cross(face.normal, along), half);
        faces.push_back(face);
    }
};

class FaceMatchTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        scan.item = item;
    }
    // What a sensor measures of the body, in another order; planeId is what a match must not rely on.
    void see(const Wedge& body, const RvoTransform3D& toBody, std::initializer_list<z32s> numbers) {
        ASSERT_EQ(makeList<RvoPlaneRecord>(records), 1);
        for (const z32s number : numbers) {
            const BodyFace& face = body.faces[z64u(number)];
            const bool isBall = face.radius > 0;
            add({.normal = isBall ? zPoint3d64f{} : vectorToInner(toBody, face.normal),
                 .point = pointToInner(toBody, face.middle),
                 .mode = isBall ? RvoPlaneMode_Sphere : RvoPlaneMode_Measured,
                 .regionSize = 500,
                 .radius = face.radius});
        }
    }
    void add(const RvoPlaneRecord& record) { ASSERT_EQ(zArrayList_Add(records, &record), 1); }
    std::vector<z32s> match(const Wedge& body, RvoTransform3D& toBody) {
        EXPECT_EQ(RvoElementItem_SetExtraParams(item, records.release()), 1);
        found = matchFaces(scan, body.faces, toBody);
        std::vector<z32s> numbers;
        for (const RvoPlaneRecord& record : scan.records()) numbers.push_back(record.planeId);
        return numbers;
    }

    SensorScan scan;
    Owned<RvoElementItem> item;
    OwnedWithItems<zArrayList> records;
    z32s found = 0;
};

}

TEST_F(FaceMatchTest, NumbersTheFacesOfATurnedBody) {
    const Wedge body;
    const RvoCoordinate starts[] = {{}, {80, -60, 30}, {0, 0, 0, 15, 0, 0}, {40, 90, -20, -8, 10, 14}};
    for (const RvoCoordinate& off : starts) {
        SCOPED_TRACE(testing::Message() << off.X << ' ' << off.A << ' ' << off.C);
        const RvoTransform3D truth = RvoGeomCommon_GetZYX_Trans({5, 8, -300, 3, -4, 30});
        see(body, truth, {3, 0, 5, 2, 1, 4});
        RvoTransform3D toBody = truth * RvoGeomCommon_GetZYX_Trans(off);
        EXPECT_EQ(match(body, toBody), (std::vector<z32s>{3, 0, 5, 2, 1, 4}));
        EXPECT_EQ(found, 6);
        expectNear(originOf(toBody), originOf(truth), 0.01);
        expectNear(axisX(toBody), axisX(truth), 1e-4);
    }
}

TEST_F(FaceMatchTest, LeavesOutWhatIsNoFaceOfTheBody) {
    const Wedge body;
    const RvoTransform3D truth = RvoGeomCommon_GetZYX_Trans({0, 0, -300, 0, 0, 10});
    see(body, truth, {1, 2, 3, 4});
    add({.normal = vectorToInner(truth, {0, 0, 1}), // the table
         .point = pointToInner(truth, {70, -60, -5}),
         .mode = RvoPlaneMode_Measured,
         .regionSize = 900});
    add({.point = pointToInner(truth, {45, 30, 25}), // a ball of another size
         .mode = RvoPlaneMode_Sphere,
         .regionSize = 300,
         .radius = 9});
    RvoTransform3D toBody = truth;
    EXPECT_EQ(match(body, toBody), (std::vector<z32s>{1, 2, 3, 4, -1, -1}));
    EXPECT_EQ(found, 4);
}

// Three faces tell a place only if they meet in a point.
TEST_F(FaceMatchTest, KnowsWhichFacesShowThePlace) {
    const Wedge body;
    const struct {
        std::initializer_list<z32s> seen;
        bool isShown;
    } cases[] = {{{0, 1, 3}, true}, {{0, 1, 2}, false}, {{1, 4}, false}};
    for (const auto& [seen, isShown] : cases) {
        RvoTransform3D toBody = unitTransform;
        see(body, toBody, seen);
        EXPECT_EQ(match(body, toBody), std::vector<z32s>(seen));
        EXPECT_EQ(showsPlace(scan, body.faces), isShown);
    }
}

// The jaw is parallel to the side of a plate, and stands before it. The sensor sees two faces beside it,
// which don't show where the plate lies along them.
TEST_F(FaceMatchTest, TakesNoJawForTheSideOfAPlate) {
    std::vector<BodyFace> plate;
    const auto addFace = [&](zPoint3d64f normal, zPoint3d64f middle, z64f half) {
        BodyFace face = {.normal = normalized(normal), .middle = middle};
        face.addEdges({0, 1, 0}, 45);
        face.addEdges(cross(face.normal, {0, 1, 0}), half);
        plate.push_back(face);
    };
    addFace({0, 0, 1}, {0, 0, 24}, 26);
    for (const z64f side : {-1, 1}) {
        addFace({side * 0.62, 0, 0.784}, {side * 36, 0, 16}, 12.6);
        addFace({side, 0, 0}, {side * 46, 0, 0}, 8);
    }
    ASSERT_EQ(makeList<RvoPlaneRecord>(records), 1);
    const RvoTransform3D truth = aboutY(0.7);
    const auto seePlane = [&](zPoint3d64f normal, zPoint3d64f point, z64f area) {
        add({.normal = vectorToInner(truth, normal),
             .point = pointToInner(truth, point),
             .mode = RvoPlaneMode_Measured,
             .regionSize = area});
    };
    seePlane({-1, 0, 0}, {-54, -8, 10}, 1800);
    seePlane(plate[0].normal, plate[0].middle, 2100);
    seePlane(plate[1].normal, plate[1].middle, 1000);
    ASSERT_EQ(RvoElementItem_SetExtraParams(item, records.release()), 1);
    RvoTransform3D toBody = truth;
    matchFaces(scan, plate, toBody);
    const Items<RvoPlaneRecord> seen = scan.records();
    EXPECT_EQ((std::vector<z32s>{seen[0].planeId, seen[1].planeId, seen[2].planeId}),
              (std::vector<z32s>{-1, 0, 1}));
    EXPECT_NEAR(toBody.tx, 0, 0.1);
    EXPECT_NEAR(toBody.tz, 0, 0.1);
}
