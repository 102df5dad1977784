/*
 * Runs the outline builders of an item and checks the points they leave in its output data. A test
 * stores position, size, angles, control points or a profile on the fixture's item, calls a
 * builder and reads the result through outline(). Inputs have to be set before that call, because
 * the builder works from what the item holds at that moment. A full circle comes as 181 points in
 * steps of 2 degrees, so index 45 is at 90 degrees and index 180 is back at the start. The mask
 * tests start one step earlier and let control points determine position and size too.
 */
#include "Items.h"
#include "Utilities/Geometry/RvoMark.h"

#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

namespace {

// Coordinate value that marks a gap between two strokes. The gap takes up a point of its own and
// is counted: two circles of 181 points with one gap between them give 363.
constexpr z32f breakValue = std::numeric_limits<z32f>::lowest();

class ItemOutlinesTest : public testing::Test {
protected:
    // Asks the item for its output data on every call, so it shows what the latest builder left
    // there.
    Items<zPoint3d32f> outline() { return itemsOf<zPoint3d32f>(RvoElementItem_OutputData(item)); }
    // Replaces both records whole, so passing {} also clears what an earlier step of the same test
    // had set.
    void place(RvoCoordinate coordinate, zPoint3d64f dimension) {
        RvoElementItem_SetCoordinate(item, coordinate);
        RvoElementItem_SetDimension(item, dimension);
    }
    void controls(std::initializer_list<zPoint3d32f> points) {
        RvoElementItem_SetExtraParams(item, newList<zPoint3d32f>(points));
    }

    // The mask type matters to the tests of UpdateMaskContour, which leaves an item of type circle
    // untouched.
    Owned<RvoElementItem> item = makeItem(RvoItemType_Mask);
};

// Outline points are floats, so they are compared axis by axis with a tolerance well above float
// rounding at these magnitudes.
void expectAt(zPoint3d32f point, zPoint3d64f expected) {
    EXPECT_NEAR(point.x, expected.x, 1e-5);
    EXPECT_NEAR(point.y, expected.y, 1e-5);
    EXPECT_NEAR(point.z, expected.z, 1e-5);
}

// Angles run from +x towards +y and z is passed through. For example (1, 2, 3) with radius 5 at 90
// degrees gives (1, 7, 3).
zPoint3d64f onCircle(z64f x, z64f y, z64f z, z64f radius, z64f degrees) {
    const z64f angle = degrees * std::numbers::pi / 180;
    return {x + radius * std::cos(angle), y + radius * std::sin(angle), z};
}

// ---- outlines

TEST_F(ItemOutlinesTest, RegionsAreGivenByTheirCorner) {
    const RvoRegion3d region = {{1, 2, 3}, {10, 4, 2}, 30};
    // The tilt in A is there to be overwritten, as a region has only the angle C. Mode is expected
    // to survive.
    place({.A = 5, .B = 6, .Mode = 1}, {});
    ASSERT_EQ(RvoElementItem_SetRegionValue(item, &region), 1);
    // The centre is the corner plus half the size: 1 + 10/2 = 6, 2 + 4/2 = 4 and 3 + 2/2 = 4. The
    // half size is added along the unturned axes although C is 30.
    const RvoCoordinate centre = RvoElementItem_Coordinate(item);
    EXPECT_EQ(centre.X, 6);
    EXPECT_EQ(centre.Y, 4);
    EXPECT_EQ(centre.Z, 4);
    EXPECT_EQ(centre.A, 0);
    EXPECT_EQ(centre.C, 30);
    EXPECT_EQ(centre.Mode, 1u);
    RvoRegion3d back;
    ASSERT_EQ(RvoElementItem_RegionValue(item, &back), 1);
    EXPECT_EQ(back.corner.y, 2);
    EXPECT_EQ(back.size.x, 10);
    EXPECT_EQ(back.C, 30);
}

TEST_F(ItemOutlinesTest, CoordinatesGoIntoAnotherFrame) {
    // The frame's x axis points along the outer y. The item is (0, 1, 0) away from the frame's
    // origin, which is (1, 0, 0) when seen from inside.
    const RvoTransform3D frame = RvoGeomCommon_Transform3d({.X = 1, .Y = 2, .Z = 3, .C = 90});
    place({.X = 1, .Y = 3, .Z = 3, .Mode = 1}, {});
    ASSERT_EQ(RvoElementItem_UpdateCoordinate(item, frame), 1);
    const RvoCoordinate inside = RvoElementItem_Coordinate(item);
    expectAt({z32f(inside.X), z32f(inside.Y), z32f(inside.Z)}, {1, 0, 0});
    EXPECT_EQ(inside.Mode, 0u);
    // With this command the call still reports success but must not move the item. Converting (1,
    // 0, 0) once more would give X = 2 * -1 = -2.
    RvoElementItem_SetCommand(item, RvoCommand_PlaneFixed);
    ASSERT_EQ(RvoElementItem_UpdateCoordinate(item, frame), 1);
    EXPECT_EQ(RvoElementItem_CoordinateX(item), inside.X);
}

TEST_F(ItemOutlinesTest, RectanglesLieFlat) {
    place({.X = 1, .Y = 2, .Z = 5, .C = 90}, {10, 4, 0});
    ASSERT_EQ(RvoElementItem_CreateRegionRectangle(item), 1);
    ASSERT_EQ(outline().count, 5);
    // C = 90 takes a local (x, y) to (-y, x). The first corner (-5, -2) becomes (2, -5), and
    // adding the centre (1, 2) gives (3, -3). Z is 0 although the item is at 5, and the fifth
    // point closes the rectangle.
    const zPoint3d64f corners[] = {{3, -3, 0}, {3, 7, 0}, {-1, 7, 0}, {-1, -3, 0}, {3, -3, 0}};
    for (z64s i = 0; i < 5; ++i) expectAt(outline()[i], corners[i]);
}

// With A = 90 the axes of an item point to -z, y and x.
TEST_F(ItemOutlinesTest, BodiesAreTilted) {
    place({.X = 1, .Y = 2, .Z = 3, .A = 90}, {10, 4, 6});
    ASSERT_EQ(RvoElementItem_CreateRegionBox(item), 1);
    ASSERT_EQ(outline().count, 10);
    // Two closed rectangles of 5 points, first the one at local z = -3, then the one at +3. Local
    // (-5, -2, -3) turns into (-3, -2, 5), and with the centre added it is (-2, 0, 8). Index 4
    // repeats index 0.
    expectAt(outline()[0], {-2, 0, 8});
    expectAt(outline()[2], {-2, 4, -2});
    expectAt(outline()[4], {-2, 0, 8});
    expectAt(outline()[5], {4, 0, 8});

    ASSERT_EQ(RvoElementItem_CreateCircleContour(item, 2, 0), 1);
    ASSERT_EQ(outline().count, 181);
    // The circle starts on the local x axis, which now points down: 3 - 2 = 1. A quarter turn
    // later it is on the y axis.
    expectAt(outline()[0], {1, 2, 1});
    expectAt(outline()[45], {1, 4, 3});

    ASSERT_EQ(RvoElementItem_CreateCylinderContour(item, 2), 1);
    ASSERT_EQ(outline().count, 553);
    // Three circles of 181 points come first: at the middle, at local z = +3 and at -3, half of
    // the 6 in the dimension. Then follow two closed rectangles along the axis with 5 points each,
    // from 543 through the sides at 0 and 180 degrees and from 548 starting at 90 degrees, so 543
    // + 10 = 553.
    const std::pair<z64s, zPoint3d64f> points[] = {{0, {1, 2, 1}},    {181, {4, 2, 1}},  {362, {-2, 2, 1}},
                                                   {543, {-2, 2, 1}}, {544, {-2, 2, 5}}, {545, {4, 2, 5}},
                                                   {546, {4, 2, 1}},  {547, {-2, 2, 1}}, {548, {-2, 4, 3}}};
    for (const auto& [i, point] : points) expectAt(outline()[i], point);
}

TEST_F(ItemOutlinesTest, EdgesAreLinesAboutTheirMiddle) {
    // Only C gives an edge its direction. The tilt of 45 degrees in A must have no effect, so both
    // ends stay at z = 3, half the length of 10 away from the middle.
    place({.X = 1, .Y = 2, .Z = 3, .A = 45, .C = 90}, {10, 0, 0});
    ASSERT_EQ(RvoElementItem_CreateEdgeLine(item), 1);
    ASSERT_EQ(outline().count, 2);
    expectAt(outline()[0], {1, 7, 3});
    expectAt(outline()[1], {1, -3, 3});
}

TEST_F(ItemOutlinesTest, RingsHaveTwoCirclesOrOneSector) {
    // Both diameters are halved, giving radii 5 and 2. From 10 to 90 degrees the outer arc has 40
    // points, 10 to 88, then the inner arc runs back from 88 to 10 and one point closes it: 40 +
    // 40 + 1 = 81. Bounds of 9.5 and 90.4 are rounded to the same sector. A range that runs
    // backwards or is huge gives the whole ring, and without an inner diameter the sector is
    // ignored and 181 points remain.
    const struct {
        z64f inner, from, to;
        z64s count;
        z32s display;
    } cases[] = {{4, 0, 360, 363, 21}, {4, 10, 90, 81, 20}, {4, 9.5, 90.4, 81, 20},     {0, 10, 90, 181, 20},
                 {4, 90, 10, 363, 21}, {4, -1, 1, 1, 20},   {4, -1e300, 1e300, 363, 21}};
    for (const auto& is : cases) {
        SCOPED_TRACE(is.to);
        place({.X = 1, .Y = 2, .Z = 3}, {10, is.inner, 0});
        RvoElementItem_SetAngleMin(item, is.from);
        RvoElementItem_SetAngleMax(item, is.to);
        ASSERT_EQ(RvoElementItem_CreateCircleRingContour(item), 1);
        ASSERT_EQ(outline().count, is.count);
        EXPECT_EQ(RvoElementItem_DisplayMode(item), is.display);
        // The gap follows directly after the 181 points of the outer circle, and the inner one
        // starts behind it at x = 1 + 2.
        if (is.count == 363) {
            EXPECT_EQ(outline()[181].y, breakValue);
            expectAt(outline()[182], {3, 2, 3});
        }
        if (is.count == 81) {
            expectAt(outline()[0], onCircle(1, 2, 3, 5, 10));
            expectAt(outline()[39], onCircle(1, 2, 3, 5, 88));
            expectAt(outline()[40], onCircle(1, 2, 3, 2, 88));
            expectAt(outline()[79], onCircle(1, 2, 3, 2, 10));
            expectAt(outline()[80], onCircle(1, 2, 3, 5, 10));
        }
    }
}

TEST_F(ItemOutlinesTest, EllipsesAreTurned) {
    place({.X = 1, .Y = 2, .Z = 3, .C = 90}, {10, 4, 0});
    ASSERT_EQ(RvoElementItem_CreateEllipseContour(item), 1);
    ASSERT_EQ(outline().count, 181);
    // The long half axis of 5 is turned to +y, and the short one of 2 then points to -x: 1 - 2 =
    // -1.
    expectAt(outline()[0], {1, 7, 3});
    expectAt(outline()[45], {-1, 2, 3});
    for (const zPoint3d32f point : outline()) // on x^2 / 2^2 + y^2 / 5^2 = 1
        EXPECT_NEAR(std::pow((point.x - 1) / 2, 2) + std::pow((point.y - 2) / 5, 2), 1, 1e-5);
}

TEST_F(ItemOutlinesTest, EllipseRingsEndWithABreak) {
    // Here the third dimension is the inner size as a fraction of the outer one, not a diameter as
    // for circle rings: 5 * 0.5 = 2.5.
    place({.C = 30}, {10, 4, 0.5});
    RvoElementItem_SetAngleMax(item, 360);
    ASSERT_EQ(RvoElementItem_CreateEllipseRingContour(item), 1);
    // Two closed ellipses, each followed by a break: 2 * (181 + 1) = 364.
    ASSERT_EQ(outline().count, 364);
    expectAt(outline()[182], onCircle(0, 0, 0, 2.5, 30));
    EXPECT_EQ(outline()[181].x, breakValue);
    EXPECT_EQ(outline()[363].x, breakValue);
    RvoElementItem_SetAngleMax(item, 90);
    ASSERT_EQ(RvoElementItem_CreateEllipseRingContour(item), 1);
    // Unlike the sector of a circle ring, this one includes its end angle, so 0 to 90 degrees
    // takes 46 points per arc. The inner arc starts at index 46 where the outer one ended, and
    // index 92 closes the outline.
    ASSERT_EQ(outline().count, 2 * 45 + 3);
    expectAt(outline()[45], onCircle(0, 0, 0, 2, 120));
    expectAt(outline()[46], onCircle(0, 0, 0, 1, 120));
    expectAt(outline()[92], onCircle(0, 0, 0, 5, 30));
}

TEST_F(ItemOutlinesTest, CollapsedEllipsesShowTheirAxis) {
    // With a height of 0 no ellipse can be drawn. Both builders then fall back to a line between
    // the first two control points, and the third is ignored.
    place({}, {10, 0, 0});
    controls({{0, 0, 0}, {4, 0, 0}, {9, 9, 9}});
    for (const auto draw : {RvoElementItem_CreateEllipseContour, RvoElementItem_CreateEllipseRingContour}) {
        ASSERT_EQ(draw(item), 1);
        ASSERT_EQ(outline().count, 2);
        expectAt(outline()[1], {4, 0, 0});
    }
    // One point makes no line. The call still succeeds, but the line drawn before must be gone.
    controls({{0, 0, 0}});
    EXPECT_EQ(RvoElementItem_CreateEllipseContour(item), 1);
    EXPECT_EQ(outline().count, 0);
}

TEST_F(ItemOutlinesTest, MarksAreEllipses) {
    // Without a list the call succeeds and creates no output at all.
    EXPECT_EQ(RvoElementItem_CreateEllipseContourArray(item), 1);
    EXPECT_EQ(RvoElementItem_OutputData(item), nullptr);
    RvoMark mark;
    mark.markX = 10;
    mark.axisA = 3;
    mark.axisB = 2;
    RvoMark turned = mark;
    turned.angleDegrees = 90;
    turned.markZ = 7;
    RvoElementItem_SetExtraParams(item, newList<RvoMark>({mark, turned}));
    ASSERT_EQ(RvoElementItem_CreateEllipseContourArray(item), 1);
    ASSERT_EQ(outline().count, 362);
    // Half a unit is added to the mark's x and y: 10 + 0.5 and 0 + 0.5, then axisB = 2 upwards
    // gives 2.5. In the turned mark axisA = 3 points up instead, giving 3.5. The ellipses follow
    // each other without a break.
    expectAt(outline()[45], {10.5, 2.5, 0});
    expectAt(outline()[181], {10.5, 3.5, 7});
    RvoElementItem_SetExtraParams(item, newList<RvoMark>({}));
    ASSERT_EQ(RvoElementItem_CreateEllipseContourArray(item), 1);
    EXPECT_EQ(zArray_Count(RvoElementItem_OutputData(item)), 0);
}

TEST_F(ItemOutlinesTest, SpheresAreThreeCircles) {
    place({.X = 1, .Y = 2, .Z = 3}, {});
    ASSERT_EQ(RvoElementItem_CreateSphereContour(item, 2), 1);
    ASSERT_EQ(outline().count, 543);
    // The circles are joined without breaks, so they start at 0, 181 and 362. The last one goes
    // from +y to +z and therefore lies across the x axis.
    expectAt(outline()[45], {1, 4, 3});
    expectAt(outline()[181 + 45], {1, 2, 5});
    expectAt(outline()[362], {1, 4, 3});
    expectAt(outline()[362 + 45], {1, 2, 5});
}

TEST_F(ItemOutlinesTest, ContoursAreThinnedAndClosed) {
    // The values for z are chosen to stand out if they were used; the contour stays at z = 0.
    const zPoint3d64f scale = {0.5, 0.25, 9}, offset = {-10, 5, 9};
    const auto draw = [&](z32s step) {
        EXPECT_EQ(RvoElementItem_CreateContourFromProfile(item, &scale, &offset, step), 1);
        return outline();
    };
    EXPECT_EQ(draw(1).count, 0); // no profile
    Owned<zArray1> profile;
    ASSERT_EQ(makeArray<zPoint3d32f>(profile, 10), 1);
    for (z32s i = 0; i < 10; ++i) itemsOf<zPoint3d32f>(profile.get())[i] = {z32f(i + 2), z32f(4 * i), 1};
    // Owned gives the array up here because the item takes it over.
    ASSERT_EQ(RvoElementItem_SetProfileData(item, profile.release(), RvoItemDataType_zPoint3d32f), 1);
    // A step below 1 counts as 1, which gives all 10 points and the closing one. With a step of
    // 20, 10 / 20 = 0 points are taken and only the closing one is left.
    EXPECT_EQ(draw(-1).count, 11);
    EXPECT_EQ(draw(20).count, 1);
    // 10 / 3 = 3 points are taken, at 0, 3 and 6, and the first is repeated. Profile point 3 is
    // (5, 12), which becomes 5 * 0.5 - 10 = -7.5 and 12 * 0.25 + 5 = 8.
    ASSERT_EQ(draw(3).count, 4);
    expectAt(outline()[1], {-7.5, 8, 0});
    expectAt(outline()[3], {-9, 5, 0});
}

TEST_F(ItemOutlinesTest, BoxesHaveRoomForTheirPoints) {
    // The second run finds both arrays in place and must not make them grow. These points are
    // doubles, unlike the floats of the other outlines.
    for (z32s run = 0; run < 2; ++run) {
        ASSERT_EQ(RvoElementItem_CreateRegion3dProfile(item), 1);
        EXPECT_EQ(itemsOf<zPoint3d64f>(RvoElementItem_ProfileData(item)).count, 8);
        EXPECT_EQ(itemsOf<zPoint3d64f>(RvoElementItem_OutputData(item)).count, 16);
        EXPECT_EQ(RvoElementItem_IsProlfileTypeValid(item, 1), 1);
    }
}

// ---- masks

TEST_F(ItemOutlinesTest, NewMasksLieInTheirRegion) {
    const RvoRegion3d region = {{0, 0, 8}, {30, 12, 5}, 20};
    const struct {
        z32s shape, becomes, count;
        // Control points are laid around the region's centre (15, 6). They ignore its angle and
        // its height, so z is 0. The unknown shape 9 is stored as 3, and the maximum count follows
        // the number of points of the shape.
        zPoint3d64f last;
    } cases[] = {{0, 0, 2, {25, 6, 0}}, {1, 1, 3, {15, 7.2, 0}},        {2, 2, 4, {5, 8, 0}},
                 {9, 3, 3, {27, 9, 0}}, {4, 4, 3, {25, 6 + 6. / 7, 0}}, {5, 5, 3, {10, 1, 0}},
                 {6, 6, 4, {10, 3, 0}}};
    for (const auto& is : cases) {
        SCOPED_TRACE(is.shape);
        RvoElementItem_SetSearchMode(item, is.shape);
        ASSERT_EQ(RvoElementItem_SetDefaultMaskValue(item, &region), 1);
        EXPECT_EQ(RvoElementItem_SearchMode(item), is.becomes);
        EXPECT_EQ(RvoElementItem_MaxCount(item), is.count);
        const auto points = itemsOf<zPoint3d32f>(RvoElementItem_ExtraParams(item));
        ASSERT_EQ(points.count, is.count);
        expectAt(points[is.count - 1], is.last);
    }
    EXPECT_EQ(RvoElementItem_CoordinateX(item), 15);
    EXPECT_EQ(RvoElementItem_CoordinateC(item), 20);
    EXPECT_EQ(RvoElementItem_DimensionY(item), 6);
}

TEST_F(ItemOutlinesTest, MasksFollowTheirControlPoints) {
    const struct {
        z32s shape;
        std::initializer_list<zPoint3d32f> controls;
        // x and y of the centre, with the angle C in place of z.
        zPoint3d64f centreAndAngle, dimension;
        z64s count;
        zPoint3d64f second; // point of the outline
    } cases[] = {
        {0, {{0, 0, 0}, {4, 0, 0}}, {2, 0, 0}, {4, 4, 0}, 181, onCircle(2, 0, 0, 2, 2)},
        {1, {{0, 0, 0}, {0, 4, 0}, {1, 2, 0}}, {0, 2, 90}, {4, 2, 0}, 181, {-0.0696718, 3.9951399, 0}},
        {1, {{0, 0, 0}, {4, 0, 0}, {3, 0, 0}}, {2, 0, 0}, {4, 0, 0}, 2, {4, 0, 0}}, // collapsed
        {3, {{0, 0, 0}, {4, 0, 0}, {4, 2, 0}}, {2, 1, 0}, {4, 2, 0}, 5, {4, 0, 0}},
        {3, {{0, 0, 0}, {0, 4, 0}, {3, 1, 0}}, {1.5, 2, 90}, {4, 3, 0}, 5, {3, 4, 0}},
        {4, {{0, 0, 0}, {4, 0, 0}, {4, 2, 0}}, {2, 0, 0}, {4, 4, 0}, 5, {4, -2, 0}},
        {5, {{0, 0, 0}, {10, 0, 0}, {7, 0, 0}}, {5, 0, 0}, {10, 4, 0}, 363, onCircle(5, 0, 0, 5, 2)},
    };
    RvoElementItem_SetAngleMax(item, 360);
    for (const auto& is : cases) {
        SCOPED_TRACE(is.shape);
        // Status and pose are cleared so that the checks below can't pass on results of the
        // previous case.
        RvoElementItem_SetStatus(item, 0);
        place({}, {});
        RvoElementItem_SetSearchMode(item, is.shape);
        controls(is.controls);
        ASSERT_EQ(RvoElementItem_UpdateMaskContour(item), 1);
        const RvoCoordinate centre = RvoElementItem_Coordinate(item);
        expectAt({z32f(centre.X), z32f(centre.Y), z32f(centre.C)}, is.centreAndAngle);
        const zPoint3d64f size = RvoElementItem_Dimension(item);
        expectAt({z32f(size.x), z32f(size.y), z32f(size.z)}, is.dimension);
        ASSERT_EQ(outline().count, is.count);
        expectAt(outline()[1], is.second);
        EXPECT_NE(RvoElementItem_IsMeasured(item), 0);
    }
}

TEST_F(ItemOutlinesTest, TheInnerEllipseOfAMaskPassesThroughItsPoint) {
    RvoElementItem_SetSearchMode(item, 6);
    RvoElementItem_SetAngleMax(item, 360);
    // The third point sets the half height of 3. The fourth is half as far from the axis, on the
    // other side, so the fraction is 0.5 and the inner ellipse reaches x = 5 + 2.5.
    controls({{0, 0, 0}, {10, 0, 0}, {5, 3, 0}, {5, -1.5f, 0}});
    ASSERT_EQ(RvoElementItem_UpdateMaskContour(item), 1);
    EXPECT_NEAR(RvoElementItem_DimensionY(item), 6, 1e-6);
    EXPECT_NEAR(RvoElementItem_DimensionZ(item), 0.5, 1e-6);
    expectAt(outline()[182], {7.5, 0, 0});
}

TEST_F(ItemOutlinesTest, OtherItemsHaveNoMask) {
    // The update returns 1 even when it does nothing, so only the untouched size, output and
    // status tell that it was skipped.
    const auto isLeftAlone = [&] {
        EXPECT_EQ(RvoElementItem_UpdateMaskContour(item), 1);
        return RvoElementItem_DimensionX(item) == 0 && !RvoElementItem_OutputData(item) &&
               !RvoElementItem_Status(item);
    };
    EXPECT_TRUE(isLeftAlone()); // no control points
    controls({{0, 0, 0}});
    EXPECT_TRUE(isLeftAlone());
    controls({{0, 0, 0}, {4, 0, 0}});
    RvoElementItem_SetItemUsed(item, 0);
    EXPECT_TRUE(isLeftAlone());
    // Restored so that the type is the only reason left for skipping the item.
    RvoElementItem_SetItemUsed(item, 1);
    RvoElementItem_SetType(item, RvoItemType_Circle);
    EXPECT_TRUE(isLeftAlone());
}

}
