#include "Library.h"

#include "Platform/zLink.h"

namespace {

class PlotTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(zGraphic_Construct(graphic.out(), nullptr), 1); }
    zDrawing drawing(z64s index) {
        zDrawing drawn = {};
        EXPECT_EQ(zGraphic_Drawing(graphic, index, &drawn), 1);
        return drawn;
    }

    Owned<zGraphic> graphic;
};

TEST_F(PlotTest, DrawingsKeepCopiesOfWhatWasDrawn) {
    const z32s pen = zGraphic_AddPen(graphic, 0xFFFF0000, 2);
    const z32s brush = zGraphic_AddSolidBrush(graphic, 0xFF00FF00);
    const z32s font = zGraphic_AddFont(graphic, 1, 0, 8);
    Owned<zImage> image;
    ASSERT_EQ(zImage_Construct(image.out(), xxzArgb_type, 3, 2, nullptr), 1);
    static_cast<zArgb*>(zImage_Pixel(image, 2, 1))->red = 9;
    zPoint32f points[] = {{1, 2}, {3, 4}};
    const zRect32f bar = {0, -10, 50, 5};
    zText32 text = "mm";
    ASSERT_EQ(zGraphic_DrawImage32f(graphic, image, {0, 0, 30, 20}), 1);
    ASSERT_EQ(zGraphic_DrawRects32f(graphic, pen, 0, &bar, 1), 1);
    ASSERT_EQ(zGraphic_DrawPolyline32f(graphic, pen, points, 2), 1);
    ASSERT_EQ(zGraphic_DrawString32f(graphic, font, brush, {5, 6}, 0, 8, text), 1);
    image.reset();
    points[1].y = 0;
    text[0] = 0;

    ASSERT_EQ(zGraphic_Count(graphic), 4);
    EXPECT_EQ(drawing(0).kind, zDrawing_Image);
    EXPECT_EQ(static_cast<zArgb*>(zImage_Pixel(drawing(0).image, 2, 1))->red, 9);
    EXPECT_EQ(drawing(0).rectangles->width, 30);
    EXPECT_EQ(drawing(1).kind, zDrawing_Rects);
    EXPECT_EQ(drawing(1).rectangles->y, -10);
    EXPECT_EQ(drawing(2).count, 2);
    EXPECT_EQ(drawing(2).points[1].y, 4);
    EXPECT_EQ(drawing(3).alignment, 8);
    EXPECT_STREQ(drawing(3).text, "mm");

    zDrawingTool tool;
    ASSERT_EQ(zGraphic_Tool(graphic, drawing(2).pen, &tool), 1);
    EXPECT_EQ(tool.colour, 0xFFFF0000);
    EXPECT_EQ(tool.size, 2);
    ASSERT_EQ(zGraphic_Tool(graphic, drawing(3).font, &tool), 1);
    EXPECT_EQ(tool.family, 1);
}

TEST_F(PlotTest, NothingToDrawIsASuccessAndAWrongToolIsNone) {
    const z32s pen = zGraphic_AddPen(graphic, 0, 1);
    EXPECT_EQ(zGraphic_DrawImage32f(graphic, nullptr, {}), 1);
    EXPECT_EQ(zGraphic_Count(graphic), 0);
    EXPECT_EQ(zGraphic_DrawPolyline32f(graphic, pen, nullptr, 0), 1);
    EXPECT_LT(zGraphic_DrawPolyline32f(graphic, 0, nullptr, 0), 0);
    EXPECT_LT(zGraphic_DrawPolyline32f(graphic, pen + 1, nullptr, 0), 0);
    EXPECT_EQ(zGraphic_Count(graphic), 1);
}

TEST_F(PlotTest, APlotOwnsTheGraphicsItTook) {
    Owned<zPlot> plot;
    ASSERT_EQ(zPlot_Construct(plot.out(), nullptr), 1);
    ASSERT_EQ(zPlot_Add(plot, "", graphic), 1);
    zGraphic* taken = graphic.release();
    EXPECT_LT(zPlot_Add(plot, "again", taken), 0);
    ASSERT_EQ(zPlot_SetWorld(plot, 0, -20, 100, 80), 1);
    ASSERT_EQ(zPlot_SetTitles(plot, "Image", "X", "Y"), 1);

    ASSERT_EQ(zPlot_Count(plot), 1);
    EXPECT_EQ(zPlot_Graphic(plot, 0), taken);
    EXPECT_STREQ(zPlot_Name(plot, 0), "");
    EXPECT_EQ(zPlot_Graphic(plot, 1), nullptr);
    zRect32f world;
    ASSERT_EQ(zPlot_World(plot, &world), 1);
    EXPECT_EQ(world.y, -20);
    EXPECT_EQ(world.height, 100);
    EXPECT_STREQ(zPlot_YTitle(plot), "Y");
}

}
