#include "SurfaceGeometry/Planes/RvoSinglePlane.h"

#include "Filtering/TestSurface.h"
#include "InfoManage/Items/RvoElementItem.h"

#include <cmath>
#include <numbers>

namespace {

constexpr zPoint3d64f scale = {0.0137, 0.02, 0.001}, offset = {500, -300, 12};
constexpr z16s member = 1, rejected = 10000;
constexpr z64f radian = std::numbers::pi / 180;

// A plane with slopes in mm per mm and noise in height steps. Whatever disturbs it comes on top.
struct Scene {
    z64s rows = 300, columns = 400;
    z64f slopeX = 0.1, slopeY = -0.05, noise = 8;

    z64f heightAt(z64f y, z64f x) const {
        return 5000 + (slopeX * scale.x * x + slopeY * scale.y * y) / scale.z;
    }
    template <class Disturb> Owned<zArray2> heights(Disturb&& disturb) const {
        std::mt19937 random(11);
        std::normal_distribution<z64f> normal(0, noise);
        return mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
            return z32s(std::lround(heightAt(z64f(y), z64f(x)) + normal(random) + disturb(y, x)));
        });
    }
};

Owned<RvoSinglePlane> makeFitter() {
    Owned<RvoSinglePlane> fitter;
    EXPECT_EQ(RvoSinglePlane_Construct(fitter.out(), nullptr), 1);
    RvoSinglePlane_SetScale(fitter, &scale);
    RvoSinglePlane_SetOffset(fitter, &offset);
    return fitter;
}

void fit(RvoSinglePlane* fitter, zArray2* heights, zArray2* mask, z32s mode) {
    ASSERT_EQ(RvoSinglePlane_SetUpRegion(fitter, heights, mask, mode, member), 1);
    ASSERT_EQ(RvoSinglePlane_CalHeightMapDecision(fitter, 5), 1);
    ASSERT_EQ(RvoSinglePlane_CalHeightMap(fitter, 5, 5), 1);
}

Owned<RvoElementItem> resultsOf(RvoSinglePlane* fitter) {
    Owned<RvoElementItem> item;
    EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    EXPECT_EQ(RvoSinglePlane_SetResults(fitter, item), 1);
    return item;
}

Owned<zArray2> maskOf(const Scene& scene) {
    return mapFrom<z16s>(scene.rows, scene.columns, [](z64s, z64s) { return member; });
}

// n pixels with a noise of s give the height at their centre with a standard error of s / sqrt(n), and a
// slope with that error divided by the standard deviation of their positions. The deviation has a relative
// one of 1 / sqrt(2 n). Five of them are the bound. Rounded heights add 1/12 to the square of the noise, and
// what lies beyond 3.6 deviations is missing from it: less than 1 %.
TEST(SinglePlane, FindsThePlaneAsWellAsTheNoiseAllows) {
    const struct {
        const char* what;
        z32s mode;
        z64f tolerance;
        z64f (*disturb)(z64s y, z64s x);
    } cases[] = {
        {"noise alone", 0, 0, [](z64s, z64s) { return 0.0; }},
        {"noise alone, looking for the upper plane", 1, 0.05, [](z64s, z64s) { return 0.0; }},
        {"scattered outliers", 0, 0,
         [](z64s y, z64s x) { return (7 * y + 3 * x) % 5 ? 0.0 : z64f(200 + x % 500); }},
        {"a higher level on one side", 0, 0, [](z64s, z64s x) { return x < 150 ? 300.0 : 0; }},
        {"a higher level in the fit for the lower one", 2, 0,
         [](z64s, z64s x) { return x < 100 ? 300.0 : 0; }},
        {"a lower level in the fit for the upper one", 1, 0,
         [](z64s y, z64s) { return y < 90 ? -300.0 : 0; }},
    };
    const Scene scene;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Owned<zArray2> heights = scene.heights(c.disturb);
        Owned<zArray2> mask = mapFrom<z16s>(scene.rows, scene.columns, [](z64s y, z64s x) {
            return (y * y + 5 * x) % 11 ? member : z16s(0); // a tenth is missing
        });
        z64f good = 0, meanX = 0, squareX = 0;
        for (z64s y = 0; y < scene.rows; ++y)
            for (z64s x = 0; x < scene.columns; ++x) {
                const bool isGood = mapOf<z16s>(mask).at(y, x) && c.disturb(y, x) == 0;
                good += isGood;
                meanX += isGood ? z64f(x) : 0;
                squareX += isGood ? z64f(x * x) : 0;
            }
        meanX /= good;

        const Owned<RvoSinglePlane> fitter = makeFitter();
        RvoSinglePlane_SetTolerance(fitter, c.tolerance);
        fit(fitter, heights, mask, c.mode);
        ASSERT_EQ(RvoSinglePlane_Success(fitter), 1);
        const Owned<RvoElementItem> item = resultsOf(fitter);

        const z64f standardError = scene.noise * scale.z / std::sqrt(good); // mm
        const z64f spread = std::sqrt(squareX / good - meanX * meanX) * scale.x;
        const RvoCoordinate found = RvoElementItem_Coordinate(item);
        const z64f truth =
            scene.heightAt((found.Y - offset.y) / scale.y, (found.X - offset.x) / scale.x) * scale.z +
            offset.z;
        EXPECT_NEAR(found.Z, truth, 5 * standardError);
        EXPECT_NEAR(-std::tan(found.A * radian) * std::cos(found.B * radian), scene.slopeX,
                    5 * standardError / spread);
        EXPECT_NEAR(-std::tan(found.A * radian) * std::sin(found.B * radian), scene.slopeY,
                    5 * standardError / spread);
        const z64f deviation = std::sqrt(scene.noise * scene.noise + 1.0 / 12) * scale.z;
        EXPECT_NEAR(RvoElementItem_Deviation(item), deviation, deviation * (0.01 + 5 / std::sqrt(2 * good)));
        EXPECT_NEAR(RvoElementItem_PixelCount(item), good, 0.005 * good);
        EXPECT_NEAR(found.X, meanX * scale.x + offset.x, 0.01 * spread);
    }
}

TEST(SinglePlane, MarksOutliersOnly) {
    Scene scene{.rows = 100, .columns = 100, .slopeX = 0, .slopeY = 0, .noise = 0};
    const auto isSpike = [](z64s y, z64s x) { return y / 3 == 10 && x / 3 == 20; };
    const Owned<zArray2> heights = scene.heights([&](z64s y, z64s x) { return isSpike(y, x) ? 50.0 : 0; });
    const Owned<zArray2> mask = maskOf(scene);
    const Owned<RvoSinglePlane> fitter = makeFitter();
    fit(fitter, heights, mask, 0);
    for (z64s y = 0; y < scene.rows; ++y)
        for (z64s x = 0; x < scene.columns; ++x)
            ASSERT_EQ(mapOf<z16s>(mask).at(y, x), isSpike(y, x) ? rejected : member) << y << ", " << x;
    const Owned<RvoElementItem> item = resultsOf(fitter);
    EXPECT_EQ(RvoElementItem_CoordinateA(item), 0);
    EXPECT_EQ(RvoElementItem_CoordinateB(item), 0);
    EXPECT_EQ(RvoElementItem_Deviation(item), 0);
}

// A line of pixels has no plane of its own, however many they are.
TEST(SinglePlane, FailsWithoutAPlane) {
    const struct {
        const char* what;
        bool (*has)(z64s y, z64s x);
    } cases[] = {
        {"three pixels", [](z64s y, z64s x) { return y < 2 && x < 2 && x + y < 2; }},
        {"a row", [](z64s y, z64s) { return y == 17; }},
        {"a diagonal", [](z64s y, z64s x) { return x == 2 * y + 3; }},
        {"nothing", [](z64s, z64s) { return false; }},
    };
    const Scene scene{.rows = 40, .columns = 90};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Owned<zArray2> heights = scene.heights([](z64s, z64s) { return 0; });
        const std::vector<z32s> before = valuesOf<z32s>(heights);
        const Owned<zArray2> mask = mapFrom<z16s>(
            scene.rows, scene.columns, [&](z64s y, z64s x) { return c.has(y, x) ? member : z16s(0); });
        const Owned<RvoSinglePlane> fitter = makeFitter();
        fit(fitter, heights, mask, 0);
        EXPECT_EQ(RvoSinglePlane_Success(fitter), 0);
        for (z64s y = 0; y < scene.rows; ++y)
            for (z64s x = 0; x < scene.columns; ++x)
                ASSERT_EQ(mapOf<z16s>(mask).at(y, x), c.has(y, x) ? rejected : 0);
        EXPECT_EQ(RvoElementItem_IsMeasured(resultsOf(fitter)), 0);
        EXPECT_EQ(RvoSinglePlane_AlignHeightmap(fitter), 1);
        EXPECT_EQ(valuesOf<z32s>(heights), before) << "a plane that wasn't found isn't subtracted";
    }
}

TEST(SinglePlane, FitsTheRegionOnly) {
    const Scene scene{.rows = 200, .columns = 200, .noise = 0};
    const auto isOther = [](z64s y, z64s x) { return y >= 50 || x >= 60; };
    const Owned<zArray2> heights =
        scene.heights([&](z64s y, z64s x) { return isOther(y, x) ? z64f(x * y) : 0; });
    const Owned<zArray2> mask = maskOf(scene);
    const Owned<RvoSinglePlane> fitter = makeFitter();
    RvoSinglePlane_SetRegion(fitter, -5, -5, 60, 50);
    fit(fitter, heights, mask, 4);
    const Owned<RvoElementItem> item = resultsOf(fitter);
    EXPECT_EQ(RvoElementItem_PixelCount(item), 60 * 50);
    EXPECT_DOUBLE_EQ(RvoElementItem_DimensionX(item), 60 * scale.x);
    EXPECT_LT(RvoElementItem_Deviation(item), 0.3 * scale.z) << "heights are rounded";
}

// Two levels 30 steps apart. The main one grows over the rejected pixels within it, never over the step.
TEST(SinglePlane, SearchesTheMainLevel) {
    Scene scene{.rows = 120, .columns = 150, .slopeX = 0, .slopeY = 0, .noise = 1};
    const auto isOther = [](z64s x) { return x >= 95; };
    const Owned<zArray2> heights = scene.heights([&](z64s y, z64s x) {
        return isOther(x) ? 30.0 : y % 40 == 20 && x % 30 == 10 ? 8.0 : 0;
    });
    const Owned<zArray2> mask = maskOf(scene);
    const Owned<RvoSinglePlane> fitter = makeFitter();
    ASSERT_EQ(RvoSinglePlane_SearchMainSemiPlane(fitter, heights, mask, member, 0, 0, 5, 5, 5), 1);
    for (z64s y = 0; y < scene.rows; ++y)
        for (z64s x = 0; x < scene.columns; ++x)
            ASSERT_EQ(mapOf<z16s>(mask).at(y, x), isOther(x) ? rejected : member) << y << ", " << x;
}

TEST(SinglePlane, TrimsWhatTheBorderReaches) {
    // A ring with a hole, and a bay that opens downwards.
    const char* const before[] = {"0000000000", "0000000000", "0011111000", "0010001000",
                                  "0010001000", "0011111000", "0000000000", "0011111100",
                                  "0010000100", "0010000100", "0000000000", "0000000000"};
    const char* const after[] = {"----------", "----------", "--11111---", "--10001---",
                                 "--10001---", "--11111---", "----------", "--111111--",
                                 "--1----1--", "--1----1--", "----------", "----------"};
    const Owned<zArray2> heights = mapFrom<z32s>(12, 10, [](z64s, z64s) { return 7; });
    const Owned<zArray2> mask = mapFrom<z16s>(12, 10, [&](z64s y, z64s x) { return before[y][x] - '0'; });
    const Owned<RvoSinglePlane> fitter = makeFitter();
    ASSERT_EQ(RvoSinglePlane_SetUpRegion(fitter, heights, mask, 0, member), 1);
    ASSERT_EQ(RvoSinglePlane_TrimBorderMaskmap(fitter), 1);
    for (z64s y = 0; y < 12; ++y)
        for (z64s x = 0; x < 10; ++x)
            EXPECT_EQ(mapOf<z16s>(mask).at(y, x), after[y][x] == '-' ? -1 : after[y][x] - '0')
                << y << ", " << x;
}

// Aligned heights are those above the plane; the mode tells which side is cut off.
TEST(SinglePlane, LeavesHeightsAboveThePlane) {
    const Scene scene{.rows = 60, .columns = 80, .noise = 2};
    const auto disturb = [](z64s y, z64s x) {
        return y == 30 && x == 40 ? 500.0 : y == 10 && x == 20 ? -500.0 : 0;
    };
    for (const z32s mode : {0, 1, 2}) {
        SCOPED_TRACE(mode);
        const Owned<zArray2> heights = scene.heights(disturb), mask = maskOf(scene);
        mapOf<z16s>(mask).at(5, 6) = 0;
        const z32s empty = mapOf<z32s>(heights).at(5, 6);
        const Owned<RvoSinglePlane> fitter = makeFitter();
        ASSERT_EQ(RvoSinglePlane_AlignRegionMainPlane(fitter, heights, mask, member, mode, 1, 0), 1);
        const Map<z32s> aligned = mapOf<z32s>(heights);
        EXPECT_EQ(aligned.at(5, 6), empty);
        EXPECT_NEAR(aligned.at(30, 40), mode == 1 ? 4 : 500, mode == 1 ? 1 : 10) << "2 deviations";
        EXPECT_NEAR(aligned.at(10, 20), mode == 2 ? -4 : -500, mode == 2 ? 1 : 10);
        EXPECT_EQ(mapOf<z16s>(mask).at(30, 40), mode == 1 ? member : rejected);
        for (z64s x = 0; x < scene.columns; ++x) EXPECT_NEAR(aligned.at(50, x), 0, 11);
    }
}

// A plane that crosses the height 0 leaves no step there.
TEST(SinglePlane, LeavesLevelsWhereTheyAre) {
    constexpr z64s side = 400;
    const Owned<zArray2> heights = mapFrom<z32s>(side, side, [](z64s y, z64s x) {
        return z32s(std::lround(0.37 * z64f(x - 150) + 0.21 * z64f(y - 200))) + (x > 300 ? 50 : 0);
    });
    const Owned<zArray2> mask = mapFrom<z16s>(side, side, [](z64s, z64s) { return member; });
    const Owned<RvoSinglePlane> fitter = makeFitter();
    ASSERT_EQ(RvoSinglePlane_AlignRegionMainPlane(fitter, heights, mask, member, 0, 1, 0), 1);
    z64f sums[2] = {};
    for (z64s i = 0; i < side * side; ++i) sums[i % side > 300] += mapOf<z32s>(heights).data[i];
    EXPECT_NEAR(sums[0] / (side * 301), 0, 0.01);
    EXPECT_NEAR(sums[1] / (side * 99), 50, 0.01);
}

TEST(SinglePlane, RemovesWhatLiesOutsideTheLimits) {
    const struct {
        z64f limit; // mm
        z32s above, below;
    } cases[] = {{1, 0, 0}, {0.005, 1500, -1500}, {0, 1500, -1500}}; // limits within 5 deviations don't count
    const Scene scene{.rows = 60, .columns = 80, .noise = 2};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.limit);
        const Owned<zArray2> mask = maskOf(scene), heights = scene.heights([](z64s y, z64s x) {
            return y == 30 && x == 40 ? 1500.0 : y == 10 && x == 20 ? -1500.0 : 0;
        });
        const Owned<RvoSinglePlane> fitter = makeFitter();
        fit(fitter, heights, mask, 0);
        ASSERT_EQ(RvoSinglePlane_SetResults(fitter, nullptr), 1);
        ASSERT_EQ(RvoSinglePlane_SubtractPlane(fitter, -c.limit, c.limit), 1);
        EXPECT_NEAR(mapOf<z32s>(heights).at(30, 40), c.above, 10);
        EXPECT_NEAR(mapOf<z32s>(heights).at(10, 20), c.below, 10);
        EXPECT_EQ(mapOf<z16s>(mask).at(30, 40), c.above ? rejected : 0);
        EXPECT_NEAR(mapOf<z32s>(heights).at(50, 70), 0, 11);
    }
}

// Without a mask of its own the fit marks the surface's. Two plates of one height make one plane, or the
// larger of them alone.
TEST(SinglePlane, FitsTheSurfaceOfAnItem) {
    const auto isGap = [](z64s, z64s x) { return x >= 30 && x < 34; };
    constexpr z64f meanX = (89 * 90 / 2 - (30 + 31 + 32 + 33)) / 86.0;
    const TestSurface surface(
        60, 90, [](z64s y, z64s x) { return z32s(100 + x - 2 * y); }, isGap);
    RVOElementSurfaceData_SetScale(surface.data, scale);
    RVOElementSurfaceData_SetOffset(surface.data, offset);
    Owned<RvoElementItem> item;
    ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    RvoElementItem_SetSurface(item, surface.data);
    for (const bool one : {false, true}) {
        Owned<RvoSinglePlane> fitter;
        ASSERT_EQ(RvoSinglePlane_Construct(fitter.out(), nullptr), 1);
        RvoSinglePlane_SetUseOneSegmenmt(fitter, one);
        ASSERT_EQ(RvoSinglePlane_SetUp(fitter, item, nullptr, 0, member), 1);
        EXPECT_EQ(RvoSinglePlane_SetResults(fitter, item), 1);
        EXPECT_EQ(RvoElementItem_IsMeasured(item), 0) << "there is no fit yet";
        ASSERT_EQ(RvoSinglePlane_CalHeightMapDecision(fitter, 5), 1);
        ASSERT_EQ(RvoSinglePlane_CalHeightMap(fitter, 5, 5), 1);
        ASSERT_EQ(RvoSinglePlane_CheckSegment(fitter), 1);
        EXPECT_EQ(surface.mask().at(20, 10), one ? rejected : member);
        EXPECT_EQ(surface.mask().at(20, 32), 0);
        EXPECT_EQ(surface.mask().at(20, 60), member);
        ASSERT_EQ(RvoSinglePlane_SetResults(fitter, item), 1);
        EXPECT_NEAR(RvoElementItem_CoordinateZ(item), offset.z + (100 + meanX - 59) * scale.z, 1e-9);
        RvoElementItem_SetMeasureStatus(item, 0);
    }
}

TEST(SinglePlane, RefusesMapsOfDifferentSize) {
    const Owned<zArray2> heights = mapFrom<z32s>(20, 30, [](z64s, z64s) { return 0; });
    const Owned<zArray2> wide = mapFrom<z16s>(20, 31, [](z64s, z64s) { return member; });
    const Owned<zArray2> mask = mapFrom<z16s>(20, 30, [](z64s, z64s) { return member; });
    const Owned<RvoSinglePlane> fitter = makeFitter();
    EXPECT_EQ(RvoSinglePlane_SetUpRegion(fitter, heights, wide, 0, member), zFailure_BadArgument);
    const Owned<zArray2> small = mapFrom<z32s>(19, 30, [](z64s, z64s) { return 0; });
    RvoSinglePlane_SetDevMap(fitter, small);
    EXPECT_EQ(RvoSinglePlane_SetUpRegion(fitter, heights, mask, 0, member), zFailure_BadArgument);
    RvoSinglePlane_SetDevMap(fitter, nullptr);
    EXPECT_EQ(RvoSinglePlane_SetUpRegion(fitter, heights, mask, 0, member), 1);
}

// ---- points

constexpr z64f planeAt(z64f x, z64f y) { return 0.5 - 0.01 * x + 0.02 * y; }

TEST(SinglePlanePoints, IgnoresAnOutlier) {
    Owned<zArray1> array;
    ASSERT_EQ(makeArray<zPoint3d64f>(array, 100), 1);
    const Items<zPoint3d64f> points = itemsOf<zPoint3d64f>(array.get());
    zPoint3d64f sum{};
    for (z32s i = 0; i < 100; ++i) {
        const z64f x = i % 10, y = i / 10;
        points[i] = {x, y, planeAt(x, y) + (i == 42 ? 1 : 0)};
        if (i != 42) sum = {sum.x + x, sum.y + y, sum.z + points[i].z};
    }
    const Owned<RvoSinglePlane> fitter = makeFitter();
    z64f result[6] = {};
    ASSERT_EQ(RvoSinglePlane_RunPointArray(fitter, array, 2, result, 1), 1);
    const z64f tilt = std::atan(std::hypot(0.01, 0.02)) / radian, azimuth = std::atan2(-0.02, 0.01) / radian;
    const z64f atOrigin[] = {0, 0, 0.5, tilt, azimuth, 0};
    for (z32s i = 0; i < 6; ++i) EXPECT_NEAR(result[i], atOrigin[i], 1e-9) << i;
    ASSERT_EQ(RvoSinglePlane_RunPointArray(fitter, array, 2, result, 0), 1);
    EXPECT_NEAR(result[0], sum.x / 99, 1e-12);
    EXPECT_NEAR(result[1], sum.y / 99, 1e-12);
    EXPECT_NEAR(result[2], sum.z / 99, 1e-12);
}

// A third of the points lies on another level, and all have noise. Two rounds of rejecting at 2 deviations
// leave the standard error below twice that of least squares.
TEST(SinglePlanePoints, FindTheMainLevel) {
    constexpr z32s side = 60;
    constexpr z64f noise = 0.01;
    Owned<zArray1> array;
    ASSERT_EQ(makeArray<zPoint3d64f>(array, side * side), 1);
    std::mt19937 random(5);
    std::normal_distribution<z64f> normal(0, noise);
    for (z32s i = 0; i < side * side; ++i) {
        const z64f x = 0.1 * (i % side), y = 0.1 * (i / side);
        itemsOf<zPoint3d64f>(array.get())[i] = {x, y,
                                                planeAt(x, y) + normal(random) + (i % side < 20 ? 0.3 : 0)};
    }
    const Owned<RvoSinglePlane> fitter = makeFitter();
    z64f result[6] = {};
    ASSERT_EQ(RvoSinglePlane_RunPointArray(fitter, array, 2, result, 0), 1);
    EXPECT_NEAR(result[2], planeAt(result[0], result[1]), 5 * 2 * noise / std::sqrt(side * 40));
    EXPECT_NEAR(result[0], 0.1 * 39.5, 0.05);
}

// The plane through items of every type; one of them has no data.
template <class T> constexpr T none = std::numeric_limits<T>::lowest();
template <class T> T itemAt(z32s column, z32s row) {
    if constexpr (std::is_class_v<T>) {
        using Number = decltype(T{}.x);
        const z64f x = column * 0.5, y = row * 0.25;
        if (column == 3 && row == 2) return {Number(x), Number(y), none<Number>};
        if constexpr (std::is_integral_v<Number>)
            return {Number(x * 1000), Number(y * 1000), Number(std::lround((planeAt(x, y) - 0.1) * 1000))};
        else
            return {Number(x), Number(y), Number(planeAt(x, y))};
    } else {
        if (column == 3 && row == 2) return none<T>;
        const z64f height = planeAt(column * 0.5, row * 0.25);
        return std::is_integral_v<T> ? T(std::lround((height - 0.1) * 1000)) : T(height);
    }
}

template <class T> class SinglePlanePointTypes : public testing::Test {};
using PointTypes = testing::Types<zPoint3d64f, zPoint3d32f, zPoint3d32s, zPoint3d16s, z64f, z32f, z32s, z16s>;
TYPED_TEST_SUITE(SinglePlanePointTypes, PointTypes);

TYPED_TEST(SinglePlanePointTypes, GiveTheSamePlane) {
    const Owned<zArray2> map = mapFrom<TypeParam>(
        20, 12, [](z64s row, z64s column) { return itemAt<TypeParam>(z32s(column), z32s(row)); });
    Owned<zArrayList> list;
    ASSERT_EQ(makeList<TypeParam>(list), 1);
    for (const TypeParam& item : itemsOf<TypeParam>(map.get())) ASSERT_EQ(zArrayList_Add(list, &item), 1);
    const zPoint3d64f step{0.5, 0.25, 0.001}, start{0, 0, 0.1}; // the whole numbers' zero lies higher
    for (void* points : {static_cast<void*>(map.get()), static_cast<void*>(list.get())}) {
        const Owned<RvoSinglePlane> fitter = makeFitter();
        RvoSinglePlane_SetScale(fitter, &step);
        RvoSinglePlane_SetOffset(fitter, &start);
        z64f result[6] = {};
        const bool isGridInList = !std::is_class_v<TypeParam> && points == list.get();
        ASSERT_EQ(RvoSinglePlane_RunPointArray(fitter, points, 2, result, 1), isGridInList ? -997 : 1);
        if (isGridInList) continue;
        EXPECT_NEAR(result[2], 0.5, 2e-4); // rounded to 0.001
        EXPECT_NEAR(result[3], std::atan(std::hypot(0.01, 0.02)) / radian, 5e-3);
    }
}

TEST(SinglePlanePoints, FailsWithoutAPlane) {
    const Owned<RvoSinglePlane> fitter = makeFitter();
    z64f result[6] = {7, 7, 7, 7, 7, 7};
    EXPECT_EQ(RvoSinglePlane_RunPointArray(fitter, nullptr, 2, result, 1), -997);
    const auto run = [&](z32s count, auto&& point) {
        Owned<zArray1> array;
        EXPECT_EQ(makeArray<zPoint3d64f>(array, count), 1);
        for (z32s i = 0; i < count; ++i) itemsOf<zPoint3d64f>(array.get())[i] = point(i);
        EXPECT_EQ(RvoSinglePlane_RunPointArray(fitter, array, 0, result, 1), 1);
        return RvoSinglePlane_Success(fitter);
    };
    const auto corner = [](z32s i) { return zPoint3d64f{z64f(i % 2), z64f(i / 2), 1}; };
    EXPECT_EQ(run(0, corner), 0);
    EXPECT_EQ(run(3, corner), 0);
    EXPECT_EQ(run(50, [](z32s i) { return zPoint3d64f{0.1 * i, 0.3 * i + 7, 1.0 * i}; }), 0) << "a line";
    EXPECT_EQ(run(4, [&](z32s i) { return i ? corner(i) : zPoint3d64f{0, 0, std::nan("")}; }), 0);
    for (const z64f value : result) EXPECT_EQ(value, 7);
    EXPECT_EQ(run(4, corner), 1);
    EXPECT_EQ(result[2], 1);
}

}
