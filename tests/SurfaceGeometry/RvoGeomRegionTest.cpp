#include "SurfaceGeometry/RvoGeomRegion.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "Filtering/TestSurface.h"
#include "InfoManage/Items/RvoElementItem.h"

#include <cmath>
#include <numbers>

namespace {

constexpr z64s rows = 80, columns = 100;
constexpr zPoint3d64f scale = {0.02, 0.02, 0.001};

z32s heightAt(z64s y, z64s x) { return z32s(1000 + 20 * x + y); }
bool isGap(z64s y, z64s x) { return (3 * y + x) % 17 == 0; }

class GeomRegion : public testing::Test {
protected:
    GeomRegion() {
        RVOElementSurfaceData_SetScale(surface.data, scale);
        RVOElementSurfaceData_SetOffset(surface.data, {});
        EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        EXPECT_EQ(RvoElementItem_SetSurface(item, surface.data), 1);
        EXPECT_EQ(RvoGeomRegion_Construct(region.out(), nullptr), 1);
    }

    // A box in the surface, in mm.
    void setBox(zPoint3d64f centre, zPoint3d64f size, z64f angle = 0) {
        RvoElementItem_SetDecision(item, 1);
        RvoElementItem_SetCoordinateX(item, centre.x);
        RvoElementItem_SetCoordinateY(item, centre.y);
        RvoElementItem_SetCoordinateZ(item, centre.z);
        RvoElementItem_SetCoordinateC(item, angle);
        RvoElementItem_SetDimension(item, size);
    }
    std::vector<z32s> outputRange() {
        std::vector<z32s> range(4);
        EXPECT_EQ(RvoGeomRegion_OutputRange2D(region, item, &range[0], &range[1], &range[2], &range[3]), 1);
        return range;
    }
    std::vector<z32s> inputRange() {
        std::vector<z32s> range(4);
        EXPECT_EQ(RvoGeomRegion_InputRange2D(region, item, &range[0], &range[1], &range[2], &range[3]), 1);
        return range;
    }
    // Compares the surface's mask after drawing with mark(y, x), for pixels with data.
    template <class Mark> void expectMarks(Mark&& mark) {
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x)
                ASSERT_EQ(surface.mask().at(y, x), isGap(y, x) ? 0 : mark(y, x)) << y << ", " << x;
    }

    TestSurface surface{rows, columns, heightAt, isGap};
    Owned<RvoElementItem> item;
    Owned<RvoGeomRegion> region;
};

using Range = std::vector<z32s>;

TEST_F(GeomRegion, StandsForTheWholeMap) {
    RvoElementItem_SetCoordinateC(item, 30); // from when it had a box
    for (const zPoint3d64f offset : {zPoint3d64f{}, zPoint3d64f{-30, 12, 5}}) {
        RVOElementSurfaceData_SetOffset(surface.data, offset);
        EXPECT_EQ(outputRange(), (Range{0, 0, 100, 80}));
        EXPECT_EQ(inputRange(), (Range{0, 0, 100, 80}));
        EXPECT_NEAR(RvoElementItem_CoordinateX(item), 1.0 + offset.x, 1e-12);
        EXPECT_NEAR(RvoElementItem_CoordinateY(item), 0.8 + offset.y, 1e-12);
        EXPECT_NEAR(RvoElementItem_DimensionX(item), 2.0, 1e-12);
    }
}

TEST_F(GeomRegion, TurnsTheBoxAboutTheAnchor) {
    setBox({1, 0.1, 0}, {0.4, 0.2, 0.1}, 90);
    EXPECT_EQ(inputRange(), (Range{40, 0, 60, 10}));
    EXPECT_EQ(outputRange(), (Range{-10, 40, 0, 60}));
    RVOElementSurfaceData_SetAnchor(surface.data, {0.6, 0.2, 0}, {});
    EXPECT_EQ(inputRange(), (Range{70, 10, 90, 20}));
    EXPECT_EQ(outputRange(), (Range{20, 50, 30, 70}));
    const RvoCoordinate nominal = RvoElementItem_NominalCoord(item);
    EXPECT_EQ((Range{z32s(nominal.X), z32s(nominal.Y), z32s(nominal.A), z32s(nominal.B)}), outputRange());
}

// Where the y axis points the other way, boxes lie on the other side of the anchor; the whole map stays.
TEST_F(GeomRegion, MirrorsTheBox) {
    surface.data->ParamsInvertY = 1;
    EXPECT_EQ(outputRange(), (Range{0, 0, 100, 80}));
    setBox({1, -0.5, 0}, {0.4, 0.2, 0.1});
    EXPECT_EQ(outputRange(), (Range{40, 20, 60, 30}));
}

TEST_F(GeomRegion, GivesTheItemItsCornersAndEdges) {
    setBox({1, 0.5, 2}, {0.4, 0.2, 0.1});
    outputRange();
    const Items<zPoint3d64f> corners = itemsOf<zPoint3d64f>(RvoElementItem_ProfileData(item));
    const Items<zPoint3d64f> outline = itemsOf<zPoint3d64f>(RvoElementItem_OutputData(item));
    ASSERT_EQ(corners.count, 8);
    ASSERT_EQ(outline.count, 16);
    const zPoint3d64f low = corners[0], high = corners[6];
    for (const auto& [value, expected] :
         {std::pair{low.x, 0.8}, {low.y, 0.4}, {low.z, 1.95}, {high.x, 1.2}, {high.y, 0.6}, {high.z, 2.05}})
        EXPECT_NEAR(value, expected, 1e-12);
    // Each step of the outline follows one edge, and all twelve are there.
    const auto moved = [](z64f a, z64f b) { return std::abs(a - b) > 1e-9; };
    std::vector<std::vector<z64f>> edges;
    for (z32s i = 1; i < 16; ++i) {
        const zPoint3d64f &a = outline[i - 1], &b = outline[i];
        EXPECT_EQ(moved(a.x, b.x) + moved(a.y, b.y) + moved(a.z, b.z), 1) << i;
        edges.push_back({a.x + b.x, a.y + b.y, a.z + b.z}); // its middle tells an edge
        for (z64f& sum : edges.back()) sum = std::round(sum * 1000);
    }
    std::sort(edges.begin(), edges.end());
    EXPECT_EQ(std::unique(edges.begin(), edges.end()) - edges.begin(), 12);
}

TEST_F(GeomRegion, MarksTheBox) {
    for (const z64f angle : {0.0, 180.0}) {
        SCOPED_TRACE(angle);
        setBox(angle > 0 ? zPoint3d64f{-1, -0.5, 0} : zPoint3d64f{1, 0.5, 0}, {0.4, 0.2, 0}, angle);
        const Owned<zArray2> mask =
            mapFrom<z16s>(rows, columns, [](z64s y, z64s x) { return isGap(y, x) ? z16s(0) : z16s(1); });
        RvoGeomRegion_SetMask(region, 7);
        ASSERT_EQ(RvoGeomRegion_DrawRegionMask(region, mask, item), 1);
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                const bool inside = x >= 40 && x < 60 && y >= 20 && y < 30;
                ASSERT_EQ(mapOf<z16s>(mask).at(y, x), isGap(y, x) ? 0 : inside ? 7 : 1) << y << ", " << x;
            }
    }
    expectMarks([](z64s, z64s) { return 1; }); // the surface's own mask has been left alone
    EXPECT_EQ(RvoElementItem_IsMeasured(item), 1);
}

// Pixels are marked whose centre lies inside the turned box; half a pixel from its sides either will do.
TEST_F(GeomRegion, MarksTheTurnedBox) {
    constexpr z64f angle = 30 * std::numbers::pi / 180;
    setBox({1.2, 0.2, 0}, {0.8, 0.5, 0}, 30);
    RvoGeomRegion_SetMask(region, 5);
    ASSERT_EQ(RvoGeomRegion_DrawRegionMask(region, nullptr, item), 1);
    z32s marked = 0;
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            if (isGap(y, x)) continue;
            const z64f px = z64f(x) * scale.x, py = z64f(y) * scale.y;
            const z64f alongX = std::abs(px * std::cos(angle) + py * std::sin(angle) - 1.2) - 0.4;
            const z64f alongY = std::abs(py * std::cos(angle) - px * std::sin(angle) - 0.2) - 0.25;
            const z64f outside = std::max(alongX, alongY) / scale.x;
            const z16s mark = surface.mask().at(y, x);
            marked += mark == 5;
            if (std::abs(outside) > 1.5) {
                ASSERT_EQ(mark, outside < 0 ? 5 : 1) << y << ", " << x;
            }
        }
    EXPECT_NEAR(marked, 40 * 25 * 16 / 17, 30);
}

TEST_F(GeomRegion, MarksHeightsInsideTheBox) {
    setBox({1, 0.8, 2.0}, {10, 10, 1.0});
    RvoElementItem_SetDecision3(item, 1);
    RvoGeomRegion_SetMask(region, 3);
    ASSERT_EQ(RvoGeomRegion_DrawRegionMask(region, nullptr, item), 1);
    expectMarks([](z64s y, z64s x) { return heightAt(y, x) >= 1500 && heightAt(y, x) <= 2500 ? 3 : 1; });
}

TEST_F(GeomRegion, AddsMarksInsideTheMargin) {
    setBox({0, 0, 0}, {2, 10, 0});
    RvoGeomRegion_SetMargin(region, 2);
    ASSERT_EQ(RvoGeomRegion_AddRegionMask(region, nullptr, item, 4), 1);
    setBox({1.2, 0, 0}, {0.8, 10, 0});
    ASSERT_EQ(RvoGeomRegion_AddRegionMask(region, nullptr, item, 8), 1);
    expectMarks([](z64s y, z64s x) {
        if (y < 2 || x < 2 || y >= rows - 2) return 1;
        return 1 + (x < 50 ? 4 : 0) + (x >= 40 && x < 80 ? 8 : 0);
    });
}

TEST_F(GeomRegion, ChoosesTheMarkByTheParent) {
    setBox({1, 0.8, 0}, {10, 10, 0});
    for (const auto& [parent, mark] : {std::pair{0xFFFF, 10}, {3, 50}}) {
        RvoElementItem_SetParentID(item, parent);
        ASSERT_EQ(RvoGeomRegion_DrawRegionMask(region, nullptr, item), 1);
        expectMarks([&](z64s, z64s) { return mark; });
    }
    RvoElementItem_SetDecision(item, 0); // the whole map needs no mark
    ASSERT_EQ(RvoGeomRegion_DrawRegionMask(region, nullptr, item), 1);
    expectMarks([](z64s, z64s) { return 50; });
}

TEST_F(GeomRegion, CutsOutMaps) {
    const struct {
        zPoint3d64f centre, size;
        z64s x0, y0, x1, y1;
    } cases[] = {
        {{1, 0.5, 0}, {0.4, 0.2, 0}, 40, 20, 60, 30},
        {{0, 1.6, 0}, {1, 0.4, 0}, 0, 70, 25, 80},    // reaches over the border
        {{1, 0.5, 0}, {0.06, 0.8, 0}, 0, 0, 100, 80}, // too thin
        {{90, 0.5, 0}, {0.4, 0.2, 0}, 0, 0, 100, 80}, // elsewhere
    };
    EXPECT_EQ(RvoGeomRegion_CreateRegionHeightMap(region), 0);
    EXPECT_EQ(RvoGeomRegion_CreateRegionNormalMap(region), 0);
    EXPECT_EQ(RvoGeomRegion_FillRegionGaps(region, 1), 0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.centre.x);
        setBox(c.centre, c.size);
        RvoGeomRegion_SetMask(region, 20);
        outputRange();
        ASSERT_EQ(RvoGeomRegion_CreateRegionHeightMap(region), 1);
        zArray2 *heights = nullptr, *mask = nullptr;
        ASSERT_EQ(RvoGeomRegion_RegionHeightMap(region, &heights, 0), 1);
        ASSERT_EQ(RvoGeomRegion_RegionMaskMap(region, &mask, 0), 1);
        ASSERT_EQ(zArray_Length(heights, 0), c.y1 - c.y0);
        ASSERT_EQ(zArray_Length(heights, 1), c.x1 - c.x0);
        z32s low = heightAt(rows, columns), high = 0;
        for (z64s y = c.y0; y < c.y1; ++y)
            for (z64s x = c.x0; x < c.x1; ++x) {
                ASSERT_EQ(mapOf<z32s>(heights).at(y - c.y0, x - c.x0), heightAt(y, x));
                ASSERT_EQ(mapOf<z16s>(mask).at(y - c.y0, x - c.x0), isGap(y, x) ? 0 : 20);
                if (isGap(y, x)) continue;
                low = std::min(low, heightAt(y, x));
                high = std::max(high, heightAt(y, x));
            }
        EXPECT_EQ(RvoGeomRegion_RegionMinimumZ(region), low);
        EXPECT_EQ(RvoGeomRegion_RegionMaximumZ(region), high);
    }
}

// A map that was handed over outlives the region and its next maps.
TEST_F(GeomRegion, HandsMapsOver) {
    ASSERT_EQ(RvoGeomRegion_CopyMaps(region, item), 1);
    Owned<zArray2> heights, mask, normals;
    ASSERT_EQ(RvoGeomRegion_RegionHeightMap(region, heights.out(), 1), 1);
    ASSERT_EQ(RvoGeomRegion_RegionMaskMap(region, mask.out(), 1), 1);
    EXPECT_EQ(valuesOf<z16s>(mask), valuesOf<z16s>(RVOElementSurfaceData_MaskMap(surface.data)));

    zArray2* withGaps = nullptr;
    ASSERT_EQ(RvoGeomRegion_CreateRegionNormalMap(region), 1);
    ASSERT_EQ(RvoGeomRegion_RegionNormalMap(region, &withGaps, 0), 1);
    for (z64s x = 10; x < columns - 10; ++x)
        ASSERT_EQ(mapOf<zPoint3d16s>(withGaps).at(40, x).z == 0, isGap(40, x)) << x;

    RvoGeomRegion_SetMask(region, 1);
    ASSERT_EQ(RvoGeomRegion_FillRegionGaps(region, 1), 1);
    const auto expectInside = [](const auto& map, z32s value, z32s tolerance) { // gaps at the border may stay
        for (z64s y = 10; y < rows - 10; ++y)
            for (z64s x = 10; x < columns - 10; ++x) ASSERT_NEAR(map.at(y, x), value, tolerance);
    };
    expectInside(mapOf<z16s>(mask), 1, 0);
    ASSERT_EQ(RvoGeomRegion_CreateRegionNormalMap(region), 1);
    ASSERT_EQ(RvoGeomRegion_RegionNormalMap(region, normals.out(), 1), 1);
    const z64f slope = 20 * scale.z / scale.x; // of 45 degrees
    EXPECT_NEAR(mapOf<zPoint3d16s>(normals).at(40, 50).x, -1024 * slope / std::sqrt(1 + slope * slope), 8);

    ASSERT_EQ(RvoGeomRegion_AlignRegionMainPlane(region, 1, 0), 1);
    ASSERT_EQ(RvoGeomRegion_CopyMaps(region, item), 1);
    region.reset();
    expectInside(mapOf<z32s>(heights), 0, 1);
}

}
