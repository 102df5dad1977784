// What a user has drawn on the section of one part is measured on the next ones.
#include "Display/ContourView/ContourHost.h"

namespace {

// A plate of 40 x 20 mm with a bore of 10 mm, in the pose of the part on the table.
struct Plate {
    z64f turn = 0; // degrees
    zPoint3d64f shift = {};
    z32s firstVertex = 0; // of the outlines
    bool hasBore = true;

    Owned<RvoGeomBcd> make() const {
        Outline bore = circle(5, 1500, {8, 0, 0}), edge = rectangle(20, 10, 0, 400);
        std::rotate(bore.begin(), bore.begin() + firstVertex % 1500, bore.end());
        std::rotate(edge.begin(), edge.begin() + firstVertex % 1600, edge.end());
        std::vector<Outline> outlines = {edge};
        if (hasBore) outlines.push_back(bore);
        RvoTransform3D pose = aboutZ(turn * radiansPerDegree);
        pose.tx = shift.x, pose.ty = shift.y, pose.tz = shift.z;
        return walls(outlines, pose, 1, 0.003);
    }
    zPoint3d64f at(z64f x, z64f y) const {
        return vectorToOuter(aboutZ(turn * radiansPerDegree), {x, y, 0}) + shift;
    }
};

class DrawnElementsTest : public testing::Test {
protected:
    void SetUp() override {
        RvoElementItem_SetDimension(host.section, {50, 30, 0});
        host.measure(Plate().make());
        ASSERT_EQ(host.show(), 1);
        host.pick(RvoDrawMode_PickShorter, {{-15, -10}, {15, -10}, {20, -7}, {20, 7}});
        lines = host.make(RvoDrawMode_LineFromEachPick);
        ASSERT_EQ(lines.size(), 6); // each with its marking points
        host.select({lines[0], lines[3]});
        corner = host.make(RvoDrawMode_Intersection).at(0);
        host.pick(RvoDrawMode_PickSegment, {{8, 5}});
        bore = host.make(RvoDrawMode_CircleFromPicks).at(0);
        host.select({bore});
        centre = host.make(RvoDrawMode_CircleCentres).at(0);
        diameter = host.dimension(RvoDrawMode_Diameter, {bore}, {700, 300});
        distance = host.dimension(RvoDrawMode_PointDistance, {corner, centre}, {800, 600});
        host.select({lines[0]});
    }
    void expectMeasured(const Plate& plate) {
        for (RvoElementItem* item : {lines[0], lines[3], corner, bore, centre})
            ASSERT_TRUE(RvoElementItem_IsMeasured(item)) << RvoElementItem_Label(item);
        EXPECT_LT(lengthOf(placeOf(corner) - plate.at(20, -10)), 0.005);
        EXPECT_LT(lengthOf(placeOf(bore) - plate.at(8, 0)), 0.002);
        EXPECT_LT(lengthOf(placeOf(centre) - plate.at(8, 0)), 0.002);
        EXPECT_NEAR(RvoElementItem_DimensionX(bore), 10, 0.002);
        EXPECT_NEAR(RvoElemFeature_Value(diameter), 10, 0.002);
        EXPECT_NEAR(RvoElemFeature_Value(distance), std::hypot(12, 10), 0.005);
    }

    ContourHost host;
    std::vector<RvoElementItem*> lines;
    RvoElementItem *corner, *bore, *centre;
    RvoElemFeature *diameter, *distance;
};

}

TEST_F(DrawnElementsTest, FollowThePart) {
    expectMeasured({});
    for (z32s start = 0; start < 11; ++start) {
        const Plate plate = {0.5, {0.3, -0.2, 0}, 137 * start};
        host.measure(plate.make());
        expectMeasured(plate);
    }
    for (const Plate plate : {Plate{2, {1.2, 0.8, 0}}, {0, {4, 3, 0}}, {-2, {-2, 1, 0}}, {}}) {
        host.measure(plate.make());
        expectMeasured(plate);
        EXPECT_EQ(host.textOf(0).substr(0, 4), " 10.");
    }
}

TEST_F(DrawnElementsTest, AreAbsentWithThePart) {
    host.measure(Plate{.hasBore = false}.make());
    EXPECT_TRUE(RvoElementItem_IsMeasured(corner));
    EXPECT_FALSE(RvoElementItem_IsMeasured(bore));
    EXPECT_FALSE(RvoElementItem_IsMeasured(centre));
    for (z32s i : {0, 1}) EXPECT_EQ(host.textOf(i), " --- ");
    host.measure(Plate().make());
    expectMeasured({});
    host.measure(Plate{.shift = {0, 0, 50}}.make());
    for (RvoElementItem* item : {lines[0], corner, bore, centre})
        EXPECT_FALSE(RvoElementItem_IsMeasured(item));
    for (RvoElemFeature* feature : {diameter, distance}) EXPECT_FALSE(RvoElemFeature_IsMeasured(feature));
    for (z32s i : {0, 1}) EXPECT_EQ(host.textOf(i), " --- ");
}
