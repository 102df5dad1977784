#include "Utilities/Maps/RvoGeomSeries.h"
#include "Utilities/GeomChecks.h"

#include <cstring>

namespace {

TEST(GeomSeriesTest, MovesListsOfPointsThereAndBack) {
    const zPoint3d64f p = {7, 8, 9};
    const struct {
        zResult (*change)(zArrayList*, const RvoTransform3D&, z32u);
        zPoint3d64f there, back;
    } cases[] = {
        {RvoGeomCommon_TransformPointArrayList, pointToOuter(somePose, p), pointToInner(somePose, p)},
        {RvoGeomCommon_TransformVectorArrayList, vectorToOuter(somePose, p), vectorToInner(somePose, p)}};
    for (const auto& [change, there, back] : cases) {
        Owned<zArrayList> list;
        ASSERT_EQ(makeList<zPoint3d64f>(list), 1);
        for (int i = 0; i < 3; ++i) zArrayList_Add(list, &p);
        const auto items = itemsOf<zPoint3d64f>(list.get());
        EXPECT_EQ(change(list, somePose, 0), 1);
        expectNear(items[2], there);
        change(list, somePose, 1);
        expectNear(items[2], p);
        change(list, somePose, 1);
        expectNear(items[2], back);
        EXPECT_EQ(change(nullptr, somePose, 1), 1);
    }
}

TEST(GeomSeriesTest, MovesTheFirstPointsOfAnArray) {
    Owned<zArray1> array;
    ASSERT_EQ(makeArray<zPoint3d32f>(array, 3), 1);
    const auto items = itemsOf<zPoint3d32f>(array.get());
    const zPoint3d32f p = {7, 8, 9};
    const auto check = [&](z32u count, zPoint3d64f expected) {
        expectNear(toDouble(items[0]), expected, 1e-5);
        expectNear(toDouble(items[2]), count < 3 ? toDouble(p) : expected, 1e-5);
    };
    for (const z32u count : {2u, 99u}) {
        std::fill_n(items.data, 3, p);
        RvoGeomCommon_PointTransform(array, somePose, count);
        check(count, pointToInner(somePose, toDouble(p)));
        std::fill_n(items.data, 3, p);
        RvoGeomCommon_VectorTransform(array, somePose, count);
        check(count, vectorToInner(somePose, toDouble(p)));
        std::fill_n(items.data, 3, p);
        RvoGeomCommon_PointScaling(array, 2, count);
        check(count, {14, 16, 18});
    }
}

TEST(GeomSeriesTest, OrientsGrids) {
    // Where (2, 3) goes, and where the change of positions takes it.
    const zPoint64f to[] = {{2, 3}, {2, -3}, {-2, 3}, {-2, -3}, {3, 2}, {3, -2}, {-3, 2}, {-3, -2}};
    const zPoint64f changed[] = {{2, 3}, {2, -3}, {-2, 3}, {-2, -3}, {3, 2}, {3, -2}, {-3, -2}, {-3, 2}};
    for (z32s mode = 0; mode < 8; ++mode) {
        SCOPED_TRACE(mode);
        RvoTransform3D t = {};
        EXPECT_EQ(RvoGeomCommon_SetRotationTransform(&t, z32u(mode), 0), 1);
        const zPoint3d64f p = pointToOuter(t, {2, 3, 4});
        expectNear(p, {to[mode].x, to[mode].y, 4}, 0);
        expectNear(toDouble(RvoGeomCommon_ChangeOutputPosition(toFloat(p), mode)), {2, 3, 4}, 0);
        const zPoint3d64f expected = {changed[mode].x, changed[mode].y, 4};
        expectNear(RvoGeomCommon_ChangeVectorOrientation({2, 3, 4}, mode), expected, 0);
        const RvoCoordinate record = {.X = 2, .Y = 3, .Z = 4, .A = 5, .Mode = 1};
        const RvoCoordinate moved = RvoGeomCommon_ChangeTransform6Position(record, z32u(mode));
        expectNear(positionOf(moved), expected, 0);
        EXPECT_EQ(moved.A, 5);
        RvoGeomCommon_SetRotationTransform(&t, z32u(mode), 1); // is a rotation or a mirror, as it was
        EXPECT_EQ(t.r22, mode == 0 || mode == 3 || mode == 5 || mode == 6 ? -1 : 1);
    }
    RvoTransform3D t = {};
    RvoGeomCommon_SetRotationTransform(&t, 9, 0);
    expectNear(t, unitTransform, 0);
    expectNear(RvoGeomCommon_ChangeVectorOrientation({2, 3, 4}, -1), {2, 3, 4}, 0);
}

TEST(GeomSeriesTest, SmoothsLines) {
    Owned<zArray1> line, work;
    ASSERT_EQ(makeArray<z32f>(line, 5), 1);
    ASSERT_EQ(makeArray<z32f>(work, 1), 1);
    const auto items = itemsOf<z32f>(line.get());
    items[2] = 4;
    ASSERT_EQ(RvoGeomCommon_SmoothLine32F(line, work, 2, 0), 1);
    EXPECT_EQ(items[2], 4);
    ASSERT_EQ(RvoGeomCommon_SmoothLine32F(line, work, 2, 1), 1);
    const z32f halfWay[] = {0, 1, 2, 1, 0}, smoothed[] = {0, 1, 1.5, 1, 0};
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(itemsOf<z32f>(work.get())[i], halfWay[i]);
        EXPECT_EQ(items[i], smoothed[i]);
    }
    ASSERT_EQ(makeArray<z32f>(line, 1), 1);
    EXPECT_EQ(RvoGeomCommon_SmoothLine32F(line, work, 2, 3), 1); // too short to have a middle
}

TEST(GeomSeriesTest, SmoothsMapsOffTheirBorders) {
    constexpr int rows = 6, columns = 9;
    Owned<zArray2> map, work;
    ASSERT_EQ(makeMap<z32f>(map, rows, columns), 1);
    ASSERT_EQ(makeMap<z32f>(work, 1, 1), 1);
    z32f expected[rows][columns], across[rows][columns];
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x)
            expected[y][x] = across[y][x] = mapOf<z32f>(map).at(y, x) = z32f(std::sin(9.0 * y + 2 * x * x));
    for (int round = 0; round < 2; ++round) {
        for (int y = 0; y < rows; ++y)
            for (int x = 1; x < columns - 1; ++x)
                across[y][x] = (expected[y][x] * 3 + expected[y][x - 1] + expected[y][x + 1]) / 5;
        for (int y = 1; y < rows - 1; ++y)
            for (int x = 0; x < columns; ++x)
                expected[y][x] = (across[y][x] * 3 + across[y - 1][x] + across[y + 1][x]) / 5;
    }
    ASSERT_EQ(RvoGeomCommon_SmoothMap32f(map, work, 3, 2), 1);
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x)
            EXPECT_EQ(mapOf<z32f>(map).at(y, x), expected[y][x]) << y << ' ' << x;
}

TEST(GeomSeriesTest, ReadsPercentilesOffACurve) {
    Owned<zArray1> curve;
    Owned<zArrayList> list;
    ASSERT_EQ(makeArray<zPoint3d32f>(curve, 3), 1);
    ASSERT_EQ(makeList<z32f>(list), 1);
    const auto points = itemsOf<zPoint3d32f>(curve.get());
    points[1] = {10, 0, 50};
    points[2] = {20, 0, 100};
    const z32f before = 99;
    zArrayList_Add(list, &before);
    ASSERT_EQ(RvoGeomMath_SetHistogram21(curve, list), 1);
    const auto values = itemsOf<z32f>(list.get());
    ASSERT_EQ(values.count, 22);
    EXPECT_NEAR(values[1], 0.02, 1e-6);
    for (int i = 1; i < 20; ++i) EXPECT_NEAR(values[1 + i], i, 1e-5);
    EXPECT_NEAR(values[21], 19.98, 1e-5);
}

TEST(GeomSeriesTest, SmoothsSeriesOfPosesByPolynomials) {
    constexpr int count = 300;
    Buffer<RvoCoordinate> records;
    ASSERT_EQ(records.allocate(count), 1);
    const auto polynomial = [](z64f t) {
        return 500 + 3 * t - 0.02 * t * t + 1e-7 * std::pow(t, 5) - 1e-13 * std::pow(t, 8);
    };
    const auto noise = [](int i) { return std::sin(100.0 * i); };
    const auto fill = [&] {
        for (int i = 0; i < count; ++i) {
            const z64f t = (i - 20) * 0.5;
            records[i] = {.X = polynomial(t),
                          .Y = noise(i),
                          .Z = -t,
                          .A = 7,
                          .B = noise(i),
                          .C = noise(i),
                          .Mode = z32u(i - 20)};
        }
    };
    fill();
    ASSERT_EQ(RvoGeomCommon_Transform6fdPolyn(records.data(), count, 0.5, 12, 1 | 4 | 16), 1);
    z64f residual = 0, moment = 0;
    for (int i = 0; i < count; ++i) {
        const z64f t = (i - 20) * 0.5;
        EXPECT_NEAR(records[i].X, polynomial(t), 1e-9 * std::abs(polynomial(t)));
        EXPECT_NEAR(records[i].Z, -t, 1e-10);
        EXPECT_EQ(records[i].Y, noise(i));
        EXPECT_EQ(records[i].Mode, z32u(i - 20));
        residual += noise(i) - records[i].B; // least squares leaves nothing along any power
        moment += (noise(i) - records[i].B) * std::pow(t / 140, 8);
        EXPECT_LT(std::abs(records[i].B), 0.9);
    }
    EXPECT_NEAR(residual, 0, 1e-10);
    EXPECT_NEAR(moment, 0, 1e-10);

    fill();
    ASSERT_EQ(RvoGeomCommon_Transform6fdPolyn(records.data(), count, 0.5, 0, 1), 1); // a straight line
    EXPECT_NEAR(records[0].X - 2 * records[100].X + records[200].X, 0, 1e-9);

    for (RvoCoordinate& record : records) record.Mode = 5;
    const z64f kept = records[3].X;
    EXPECT_EQ(RvoGeomCommon_Transform6fdPolyn(records.data(), count, 0.5, 8, 1), 0);
    EXPECT_EQ(RvoGeomCommon_Transform6fdPolyn(records.data(), 0, 0.5, 8, 1), 0);
    EXPECT_EQ(records[3].X, kept);
}

TEST(GeomSeriesTest, KeepsCoefficientsAsText) {
    z32f first[21], second[21], readFirst[21], readSecond[21];
    for (int i = 0; i < 21; ++i) first[i] = z32f(std::sin(7.0 * i) * 1e-7), second[i] = z32f(-3e8 * i);
    char text[256];
    ASSERT_EQ(RvoGeomCommon_SetPolyn5F32ToString(text, first, second), 1);
    ASSERT_EQ(std::strlen(text), 252u);
    RvoGeomCommon_GetPolyn5F32FromString(readFirst, readSecond, text);
    EXPECT_EQ(std::memcmp(first, readFirst, sizeof first), 0);
    EXPECT_EQ(std::memcmp(second, readSecond, sizeof second), 0);

    auto *a = reinterpret_cast<z8u*>(first), *b = reinterpret_cast<z8u*>(second);
    a[0] = b[0] = 255, a[1] = b[1] = 0, a[2] = 90, b[2] = 179;
    RvoGeomCommon_SetPolyn5F32ToString(text, first, second);
    EXPECT_EQ(std::memcmp(text, "\x2a\x6b\x6b   \x25\x20\x79", 9), 0);

    const auto *readA = reinterpret_cast<z8u*>(readFirst), *readB = reinterpret_cast<z8u*>(readSecond);
    text[4] = 31;
    RvoGeomCommon_GetPolyn5F32FromString(readFirst, readSecond, text);
    EXPECT_EQ(readA[0], 255);
    for (int i = 1; i < 84; ++i) EXPECT_EQ(readA[i] | readB[i], 0);
    RvoGeomCommon_GetPolyn5F32FromString(readFirst, readSecond,
                                         "zzzz"); // a longer quotient; then the text ends
    EXPECT_EQ(readA[0], 255);
    EXPECT_EQ(readB[0], 180);
    EXPECT_EQ(readA[1], 0);
}

}
