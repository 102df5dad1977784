// Dimensions of elements that lie in a plane: their values and how they are laid out.
#include "Display/ContourView/Picture.h"
#include "ElementTree/Job.h"

#include "Utilities/Geometry/RvoGeomMath.h"

#include <random>

namespace {

constexpr z32s width = 800, height = 600;

class DrawnDimensionsTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoContourDrawing_Construct(drawing.out(), nullptr), 1);
        ASSERT_EQ(makeList<RvoElementItem*>(selection), 1);
        contour = job.add(RvoItemType_Contour, RvoCommand_ContourSection);
        RvoElementItem_SetCoordinate(contour, {.X = 5, .Y = -3, .Z = 2, .A = 30, .B = 40, .C = 50});
        RvoContourDrawing_SetElement(drawing, job);
        RvoContourDrawing_SetNewItemMap(drawing, selection);
        RvoContourDrawing_SetFeatureMap(drawing, RvoElement_FeatureMap(job));
        ASSERT_EQ(RvoContourDrawing_SetActiveItem(drawing, contour), 1);
        RvoContourDrawing_SetWorldRange(drawing, -40, -30, 40, 30);
        look(0, 0, 10);
    }
    void look(z64f x, z64f y, z64f scale) {
        RvoContourDrawing_SetDrawingRange(drawing, 0, 0, width, height);
        RvoContourDrawing_SetOffset(drawing, z32f(x), z32f(y), z32f(scale));
        centre = {x, y};
        zoom = scale;
    }
    zPoint32s pixelOf(z64f x, z64f y) const {
        return {z32s(std::lround(width / 2 + (x - centre.x) * zoom)),
                z32s(std::lround(height / 2 - (y - centre.y) * zoom))};
    }

    // ---- elements, by their places in the plane
    zPoint3d64f inSpace(zPoint64f p) {
        return pointToOuter(RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(contour)), {p.x, p.y, 0});
    }
    RvoElementItem* line(zPoint64f a, zPoint64f b) {
        RvoElementItem* const item = job.add(RvoItemType_Line, RvoCommand_LineManual);
        RvoCoordinate place;
        zPoint3d64f size;
        EXPECT_EQ(RvoGeomMath_LineFromTwoPoints(&place, &size, inSpace(a), inSpace(b)), 1);
        RvoElementItem_SetCoordinate(item, place);
        RvoElementItem_SetDimension(item, size);
        return item;
    }
    RvoElementItem* point(zPoint64f p, z64f diameter = 0) { // or a circle
        RvoElementItem* const item = diameter > 0 ? job.add(RvoItemType_Circle, RvoCommand_CircleManual)
                                                  : job.add(RvoItemType_Point, RvoCommand_PointManual);
        const zPoint3d64f at = inSpace(p);
        RvoElementItem_SetCoordinate(item, {.X = at.x, .Y = at.y, .Z = at.z});
        RvoElementItem_SetDimension(item, {diameter, diameter, 0});
        return item;
    }

    zResult draw(z32s mode, const std::vector<RvoElementItem*>& items) {
        zArrayList_Clear(selection);
        for (RvoElementItem* item : items) zArrayList_Add(selection, &item);
        return RvoContourDrawing_SetDrawMode(drawing, mode);
    }
    const RvoDrawingRecord& at(z32s x, z32s y) { // after a mouse move
        EXPECT_EQ(RvoContourDrawing_SetCursor(drawing, x, y), 1);
        EXPECT_EQ(RvoContourDrawing_UpdateActiveDrawing(drawing), 1);
        return *RvoContourDrawing_Params(drawing);
    }
    std::string text() { return RvoContourDrawing_Label(drawing)->text; }
    RvoElemFeature* putDown(z32s x, z32s y) {
        EXPECT_EQ(RvoContourDrawing_MouseUp(drawing, x, y), 9);
        const auto features = itemsOf<RvoElemFeature*>(RvoElement_FeatureMap(job));
        return features[features.count - 1];
    }
    zPoint32f tip(z32s i) {
        const RvoDrawingShape& shape = *RvoContourDrawing_Arrow(drawing);
        return shape.points[shape.style == RvoDrawingStyle_ArrowsInside ? (i ? 4 : 1) : (i ? 3 : 2)];
    }

    Job job;
    Owned<RvoContourDrawing> drawing;
    Owned<zArrayList> selection;
    RvoElementItem* contour = nullptr;
    zPoint64f centre = {};
    z64f zoom = 1;
};

z64f distanceFromLine(zPoint32f p, const RvoDrawingLine& line) {
    const z64f x = line.end.x - line.start.x, y = line.end.y - line.start.y;
    return std::abs(x * (p.y - line.start.y) - y * (p.x - line.start.x)) / std::hypot(x, y);
}

}

TEST_F(DrawnDimensionsTest, LieWhereTheMouseIs) {
    const zPoint64f up = {15 * std::cos(0.5235987756), 15 * std::sin(0.5235987756)};
    const zPoint64f farther = {up.x * 40 / 15, up.y * 40 / 15};
    const struct {
        z32s mode;
        std::vector<RvoElementItem*> items;
        zPoint32s cursor;
        const char* text;
        std::vector<zPoint32f> pixels, blanks;
    } cases[] = {
        {RvoDrawMode_LineDistance,
         {line({0, 0}, {20, 0}), line({20, 12}, {0, 12})},
         {700, 240},
         " 12.000 ",
         {{700, 180}, {700, 300}, {700, 240}, {500, 180}, {500, 300}, {709, 180}, {709, 300}},
         {{713, 180}, {495, 300}, {600, 240}}},
        {RvoDrawMode_PointDistance,
         {point({0, 0}), point({12, 9})},
         {400, 170},
         " 15.000 ",
         {{337.6f, 216.8f}, {457.6f, 126.8f}, {400, 300}, {520, 210}},
         {{450, 250}}},
        {RvoDrawMode_PointLineDistance,
         {line({0, 0}, {20, 0}), point({5, 15})},
         {350, 225},
         " 15.000 ",
         {{350, 300}, {350, 150}, {450, 150}, {600, 300}},
         {{350, 310}}},
        {RvoDrawMode_Angle,
         {line({5, 0}, {30, 0}), line(up, farther)},
         {520, 270},
         " 30.000 ",
         {{523.7f, 300}, {507.1f, 238.2f}},
         {{450, 250}}},
        {RvoDrawMode_Diameter, {point({1, 2}, 10)}, {410, 100}, " 10.000 ", {{360, 100}, {460, 100}}, {}},
        {RvoDrawMode_Radius,
         {point({1, 2}, 10)},
         {510, 280},
         " 5.000 ",
         {{460, 280}, {500, 280}},
         {{455, 280}}},
    };
    for (const auto& [mode, items, cursor, expected, pixels, blanks] : cases) {
        ASSERT_EQ(draw(mode, items), 1) << mode;
        at(cursor.x, cursor.y);
        EXPECT_EQ(text(), expected);
        Picture picture(width, height);
        picture.drawing(drawing);
        for (const zPoint32f p : pixels)
            EXPECT_TRUE(picture.has(p.x, p.y)) << mode << ": " << p.x << ", " << p.y;
        for (const zPoint32f p : blanks)
            EXPECT_FALSE(picture.has(p.x, p.y)) << mode << ": " << p.x << ", " << p.y;
    }
}

// Arrow tips on the extension lines, as far apart as the value says.
TEST_F(DrawnDimensionsTest, KeepTheirValuesInAnyView) {
    std::mt19937 random(3);
    const auto any = [&](z64f low, z64f high) {
        return std::uniform_real_distribution<z64f>(low, high)(random);
    };
    for (z32s i = 0; i < 300; ++i) {
        const z64f turn = any(0, 6.3), distance = any(0.5, 25), way = any(2, 20), shift = any(-5, 5);
        const auto place = [&](z64f x, z64f y) {
            return zPoint64f{x * std::cos(turn) - y * std::sin(turn),
                             x * std::sin(turn) + y * std::cos(turn)};
        };
        RvoElementItem* const base = line(place(0, 0), place(way, 0));
        RvoElementItem* const other = i % 2 ? line(place(shift + way, distance), place(shift, distance))
                                            : line(place(shift, distance), place(shift + way, distance));
        RvoElementItem *const foot = point(place(3, 0)), *const above = point(place(3, distance), i % 3);
        const std::pair<z32s, std::vector<RvoElementItem*>> kinds[] = {
            {RvoDrawMode_LineDistance, {base, other}},
            {RvoDrawMode_LineDistance, {above, base}},
            {RvoDrawMode_PointLineDistance, {above, base}},
            {RvoDrawMode_PointDistance, {foot, above}},
            {RvoDrawMode_Diameter, {point(place(1, 1), distance)}}};
        look(any(-20, 20), any(-20, 20), std::exp(any(0, 5)));
        for (const auto& [mode, items] : kinds) {
            ASSERT_EQ(draw(mode, items), 1);
            const RvoDrawingRecord& record = at(z32s(any(0, width)), z32s(any(0, height)));
            ASSERT_NEAR(record.label.value, distance, 1e-4) << mode;
            ASSERT_NEAR(std::hypot(tip(0).x - tip(1).x, tip(0).y - tip(1).y), distance * zoom,
                        0.02 + 1e-5 * distance * zoom);
            const z64f swapped = distanceFromLine(tip(0), *RvoContourDrawing_Line(drawing, 1)) < 0.05;
            for (z32s end : {0, 1})
                ASSERT_LT(
                    distanceFromLine(tip(end), *RvoContourDrawing_Line(drawing, swapped ? 1 - end : end)),
                    0.05);
        }
    }
}

TEST_F(DrawnDimensionsTest, DistancesFromADatumKeepItsDirection) {
    const z64f turn = 0.5235987756;
    RvoElementItem* const datum = line({1, 2}, {1 + 10 * std::cos(turn), 2 + 10 * std::sin(turn)});
    RvoElementItem *const a = point({0, 0}), *const b = point({3, 4});
    for (const zPoint32s letter : {zPoint32s{700, 300}, {420, 30}, {100, 290}, {380, 590}})
        for (const auto& [mode, value] :
             {std::pair(RvoDrawMode_DistanceAcross, 1.964), {RvoDrawMode_DistanceAlong, 4.598}}) {
            ASSERT_EQ(draw(RvoDrawMode_LineDatum, {datum}), 1);
            at(letter.x, letter.y);
            EXPECT_STREQ(RvoContourDrawing_ReferenceLabel(drawing)->text,
                         zArrayList_Count(RvoElement_FeatureMap(job)) > 0 ? " B" : " A");
            ASSERT_EQ(draw(mode, {datum, a, b}), 1);
            EXPECT_NEAR(at(500, 200).label.value, value, 0.001);
        }
    putDown(500, 200);
    EXPECT_EQ(RvoContourDrawing_ListCount(drawing), 1);
    EXPECT_EQ(draw(RvoDrawMode_DistanceAcross, {datum, a, b}), 0); // the datum went with it
    ASSERT_EQ(draw(RvoDrawMode_CircleDatum, {point({0, 0}, 4), a}), 1);
    EXPECT_EQ(draw(RvoDrawMode_DistanceAlong, {datum, a, b}), 0);
}

TEST_F(DrawnDimensionsTest, AnglesGoByTheSector) {
    // Lines from 5 and from 15 mm beside the vertex, whose extension lines overlap them.
    const z64f turn = 0.5235987756;
    RvoElementItem* const flat = line({5, 0}, {30, 0});
    RvoElementItem* const steep =
        line({40 * std::cos(turn), 40 * std::sin(turn)}, {15 * std::cos(turn), 15 * std::sin(turn)});
    for (const auto& items : {std::vector{flat, steep}, {steep, flat}}) {
        ASSERT_EQ(draw(RvoDrawMode_Angle, items), 1);
        for (z64f radius = 1; radius < 30; radius += 0.7)
            for (z32s degrees = 0; degrees < 360; degrees += 7) {
                const z64f angle = degrees * radiansPerDegree;
                const zPoint32s cursor = pixelOf(radius * std::cos(angle), radius * std::sin(angle));
                const z32s fromBisector = (degrees - 15 + 360 + 45) % 180;
                if (fromBisector % 90 < 4 || fromBisector % 90 > 86) continue; // at the border of two sectors
                ASSERT_NEAR(at(cursor.x, cursor.y).label.value, fromBisector < 90 ? 30 : 150, 0.001)
                    << radius << " mm, " << degrees;
            }
    }
    EXPECT_EQ(draw(RvoDrawMode_Angle, {flat, line({0, 3}, {20, 3})}), 0);
}

TEST_F(DrawnDimensionsTest, CanBeMoved) {
    RvoElementItem *const flat = line({0, 0}, {30, 0}), *const steep = line({0, 0}, {20, 20});
    ASSERT_EQ(draw(RvoDrawMode_Angle, {flat, steep}), 1);
    at(600, 220);
    RvoElemFeature* const angle = putDown(600, 220);
    ASSERT_EQ(draw(RvoDrawMode_PointDistance, {point({-20, -20}), point({-10, -20})}), 1);
    at(250, 550);
    RvoElemFeature* const distance = putDown(250, 550);
    EXPECT_NEAR(RvoElemFeature_Value(angle), 45, 1e-5);
    EXPECT_NEAR(RvoElemFeature_Value(distance), 10, 1e-5);

    const auto take = [&](z32s x, z32s y) {
        ASSERT_EQ(RvoContourDrawing_SetDrawMode(drawing, RvoDrawMode_Edit), 1);
        ASSERT_EQ(RvoContourDrawing_MouseUp(drawing, x, y), 1);
        RvoContourDrawing_UpdateListDrawing(drawing, 0);
        EXPECT_FALSE(RvoContourDrawing_Display(drawing, 0)); // it follows the mouse
    };
    take(600, 225);
    at(420, 590); // to the other side: the supplement
    EXPECT_EQ(text(), " 135.000 ");
    RvoContourDrawing_SetDrawMode(drawing, RvoDrawMode_Pan); // the user changes his mind
    RvoContourDrawing_UpdateListDrawing(drawing, 0);
    EXPECT_TRUE(RvoContourDrawing_Display(drawing, 0));
    EXPECT_EQ(text(), " 45.000 ");

    take(600, 225);
    at(380, 100);
    EXPECT_EQ(RvoContourDrawing_MouseUp(drawing, 380, 100), 9);
    RvoContourDrawing_UpdateListDrawing(drawing, 0);
    EXPECT_EQ(text(), " 135.000 ");
    EXPECT_NEAR(RvoElemFeature_Value(angle), 135, 1e-5);

    EXPECT_EQ(RvoContourDrawing_DeleteDrawing(drawing, RvoElemFeature_ID(angle)), 1);
    EXPECT_EQ(RvoContourDrawing_ListCount(drawing), 1);
    EXPECT_FALSE(RvoElemFeature_IsUsed(angle));
    EXPECT_TRUE(RvoElemFeature_IsUsed(distance));
}

TEST_F(DrawnDimensionsTest, StayInSpaceWhenTheFrameMoves) {
    ASSERT_EQ(draw(RvoDrawMode_LineDatum, {line({1, 2}, {9, 6})}), 1);
    at(600, 250);
    ASSERT_EQ(draw(RvoDrawMode_DistanceAcross, {line({1, 2}, {9, 6}), point({0, 0}), point({3, 8})}), 1);
    at(300, 200);
    putDown(300, 200);
    ASSERT_EQ(draw(RvoDrawMode_Angle, {line({0, 0}, {10, 0}), line({0, 0}, {10, 10})}), 1);
    at(470, 270);
    putDown(470, 270);

    // The picture of the new frame is the old one, turned by 90 degrees about the middle of the view.
    Picture before(width, height);
    for (z32s i : {0, 1}) {
        RvoContourDrawing_UpdateListDrawing(drawing, i);
        before.drawing(drawing);
    }
    const RvoTransform3D moved = {0, -1, 0, 3, 1, 0, 0, -2, 0, 0, 1, 0};
    ASSERT_EQ(RvoContourDrawing_UpdateDimensionParams(drawing, &moved), 1);
    Picture after(width, height);
    for (z32s i : {0, 1}) {
        RvoContourDrawing_UpdateListDrawing(drawing, i);
        after.drawing(drawing);
    }
    EXPECT_GT(before.count(), 500);
    z32s missing = 0;
    for (z32s y = 0; y < height; ++y)
        for (z32s x = 0; x < width; ++x) {
            if (!before.isSet(x, y)) continue;
            const z64f planeX = (x - width / 2) / 10. - 3, planeY = (height / 2 - y) / 10. + 2;
            missing += !after.has(z32f(width / 2 + 10 * planeY), z32f(height / 2 + 10 * planeX));
        }
    EXPECT_EQ(missing, 0);
}
