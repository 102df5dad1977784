#include "Utilities/GeomChecks.h"

#include <cmath>
#include <cstring>
#include <numbers>

namespace {

constexpr z64f pi = std::numbers::pi;

TEST(GeomMathTest, AnglesNeverFail) {
    EXPECT_EQ(RvoGeomMath_Atan2(0, 0), 0);
    EXPECT_EQ(RvoGeomMath_Atan2(1, 0), pi / 2);
    EXPECT_EQ(RvoGeomMath_Atan2(-1, -0.0), -pi / 2);
    EXPECT_EQ(RvoGeomMath_Atan2InDeg(1, -1), 135);
    EXPECT_EQ(RvoGeomMath_Acos(1.0000001), 0);
    EXPECT_EQ(RvoGeomMath_Acos(-2), pi);
    EXPECT_EQ(RvoGeomMath_Asin(-2), -pi / 2);
    EXPECT_NEAR(RvoGeomMath_AcosInDeg(0.5), 60, 1e-13);
    EXPECT_NEAR(RvoGeomMath_AsinInDeg(0.5), 30, 1e-13);
}

TEST(GeomMathTest, EvaluatesPolynomialsAndTheirPeaks) {
    z64f coefficients[17];
    for (int i = 0; i < 17; ++i) coefficients[i] = i + 1;
    EXPECT_EQ(RvoGeomCommon_PolynomialValue(coefficients, 2, 2), 1 + 2 * 2 + 3 * 4);
    EXPECT_EQ(RvoGeomCommon_PolynomialValue(coefficients, 2, 20),
              RvoGeomCommon_PolynomialValue(coefficients, 2, 15));
    EXPECT_EQ(RvoGeomCommon_MaxPosition3(1, 1, 1), 0);
    EXPECT_EQ(RvoGeomCommon_MaxPosition3(0, 1, 1.9), 1);
    EXPECT_EQ(RvoGeomCommon_MaxPosition3(1.9, 1, 0), -1);
    const auto parabola = [](z64f x) { return 5 - 3 * (x - 0.25) * (x - 0.25); };
    EXPECT_NEAR(RvoGeomCommon_MaxPosition3(parabola(-1), parabola(0), parabola(1)), 0.25, 1e-15);
    EXPECT_NEAR(RvoGeomCommon_MaxValue3(parabola(-1), parabola(0), parabola(1)), 5, 1e-15);
}

TEST(GeomMathTest, FitsTheInverseOfASampledFunction) {
    constexpr int count = 100;
    z32f values[count];
    for (const z64f offset : {0.0, 1000.0}) {
        // Of a polynomial of degree 1 in x, whose inverse the fit holds exactly.
        for (int i = 0; i < count; ++i) values[i] = z32f(offset + 2 * (10 + i * 0.25));
        z64f c[6] = {};
        ASSERT_EQ(RvoGeomMath_ReversPolyn4Function(c, values, 10, 35, count), 1);
        for (const int i : {0, 37, 99})
            EXPECT_NEAR(RvoGeomCommon_PolynomialValue(c, values[i], 4), 10 + i * 0.25, 1e-8);
        ASSERT_EQ(RvoGeomMath_ReversPolyn5Function(c, values, 10, 35, count), 1);
        EXPECT_NEAR(RvoGeomCommon_PolynomialValue(c, values[37], 5), 10 + 37 * 0.25, 1e-7);
    }
    for (int i = 0; i < count; ++i) values[i] = z32f(std::sqrt(1 + i * 0.01)); // the inverse is value^2 - 1
    z64f c[5] = {};
    ASSERT_EQ(RvoGeomMath_ReversPolyn4Function(c, values, 0, 1, count), 1);
    EXPECT_NEAR(RvoGeomCommon_PolynomialValue(c, 1.2, 4), 0.44, 1e-6);
    std::fill_n(values, count, 3.0f);
    EXPECT_EQ(RvoGeomMath_ReversPolyn4Function(c, values, 0, 1, count), 0);
    EXPECT_EQ(RvoGeomMath_ReversPolyn4Function(c, values, 0, 1, 0), 0);
}

TEST(GeomMathTest, InvertsMatricesOfAnySize) {
    for (const z32u n : {1u, 2u, 3u, 9u, 32u, 40u}) {
        Buffer<z64f> matrix, inverse;
        ASSERT_EQ(matrix.allocate(n * n), 1);
        ASSERT_EQ(inverse.allocate(n * n), 1);
        for (z32u i = 0; i < n * n; ++i) matrix[i] = std::sin(1.0 + 7.3 * i * i);
        for (z32u i = 0; i < n; ++i) matrix[i * n] *= 1e6; // rows and columns of unlike size
        if (n > 1) matrix[0] = 0;                          // needs another pivot
        ASSERT_EQ(RvoGeomMath_Inverse(matrix.data(), inverse.data(), n), 1);
        for (z32u i = 0; i < n; ++i)
            for (z32u j = 0; j < n; ++j) {
                z64f sum = 0;
                for (z32u k = 0; k < n; ++k) sum += inverse[i * n + k] * matrix[k * n + j];
                EXPECT_NEAR(sum, i == j, 1e-7) << n;
            }
        ASSERT_EQ(RvoGeomMath_Inverse(matrix.data(), matrix.data(), n), 1); // in its own place
        EXPECT_EQ(std::memcmp(matrix.data(), inverse.data(), n * n * sizeof(z64f)), 0);
    }
    z64f singular[] = {1, 2, 2, 4}, inverse[4];
    EXPECT_EQ(RvoGeomMath_Inverse(singular, inverse, 2), 1); // the callers' fits rely on it
    EXPECT_GT(std::abs(inverse[3]), 1e15);
    singular[2] = singular[3] = 0;
    EXPECT_EQ(RvoGeomMath_Inverse(singular, inverse, 2), 0);
}

TEST(GeomMathTest, InvertsThreeByThree) {
    const z64f matrix[] = {4, 1, -2, 7, 3, 0.5, -2, 5, -1};
    z64f fast[9], slow[9];
    ASSERT_EQ(RvoGeomMath_Inverse3(matrix, fast), 1);
    ASSERT_EQ(RvoGeomMath_Inverse(matrix, slow, 3), 1);
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(fast[i], slow[i], 1e-15);
    z64f small[] = {5e-9, 0, 0, 0, 1, 0, 0, 0, 1};
    EXPECT_EQ(RvoGeomMath_Inverse3(small, fast), 0);
    EXPECT_NEAR(fast[0], slow[0], 1e-15);
    small[0] = 1e-8;
    EXPECT_EQ(RvoGeomMath_Inverse3(small, fast), 1);
}

TEST(GeomMathTest, SolvesCyclicSystems) {
    for (const int n : {2, 3, 8}) {
        Owned<zArray2> system;
        ASSERT_EQ(makeMap<z64f>(system, 8, n + 2), 1);
        const auto rows = mapOf<z64f>(system);
        z64f expected[10] = {};
        for (int i = 1; i <= n; ++i) {
            expected[i] = std::sin(2.0 * i);
            rows.at(1, i) = 1 + 0.1 * i;
            rows.at(2, i) = 5 - 0.2 * i;
            rows.at(3, i) = -0.5 - 0.1 * i;
        }
        expected[0] = expected[n];
        expected[n + 1] = expected[1];
        for (int i = 1; i <= n; ++i)
            rows.at(4, i) = rows.at(1, i) * expected[i - 1] + rows.at(2, i) * expected[i] +
                            rows.at(3, i) * expected[i + 1];
        ASSERT_EQ(RvoGeomMath_SolveTridiagonalMatrix(system), 1);
        for (int i = 1; i <= n; ++i) EXPECT_NEAR(rows.at(0, i), expected[i], 1e-14) << n;
    }
    Owned<zArray2> wrong;
    EXPECT_EQ(RvoGeomMath_SolveTridiagonalMatrix(nullptr), 0);
    ASSERT_EQ(makeMap<z64f>(wrong, 7, 9), 1);
    EXPECT_EQ(RvoGeomMath_SolveTridiagonalMatrix(wrong), 0);
    ASSERT_EQ(makeMap<z64f>(wrong, 8, 3), 1);
    EXPECT_EQ(RvoGeomMath_SolveTridiagonalMatrix(wrong), 0);
    ASSERT_EQ(makeMap<z64s>(wrong, 8, 9), 1);
    EXPECT_EQ(RvoGeomMath_SolveTridiagonalMatrix(wrong), 0);
}

TEST(GeomMathTest, UnrollsCylindersThroughATable) {
    constexpr int tableCount = 256;
    constexpr z32u quarter = 900;
    z32f table[tableCount + 1];
    for (int i = 0; i <= tableCount; ++i) table[i] = z32f(std::atan(z64f(i) / tableCount) * 2 / pi * quarter);
    for (int i = 0; i < 360; i += 5) {
        const z64f angle = i * pi / 180;
        const zPoint3d32f p = {z32f(3 * std::cos(angle)), z32f(3 * std::sin(angle)), 7};
        const zPoint3d32f c = RvoGeomMath_ConvertToCylinderCoordPoint3d32f(table, p, tableCount, quarter);
        EXPECT_NEAR(std::remainder(c.x - i * 10, 3600), 0, 0.01) << i;
        EXPECT_EQ(c.y, 7);
        EXPECT_NEAR(c.z, 3, 1e-6);
    }
    const z32f inf = std::numeric_limits<z32f>::infinity();
    EXPECT_EQ(RvoGeomMath_ConvertToCylinderCoordPoint3d32f(table, {0, 0, 7}, tableCount, quarter).x, 0);
    RvoGeomMath_ConvertToCylinderCoordPoint3d32f(table, {inf, inf, 7}, tableCount,
                                                 quarter); // stays in the table
}

TEST(GeomMathTest, ConvertsPointsAndBytes) {
    const zPoint3d32f a = {1, 2, 3}, b = {3, 5, 9};
    EXPECT_EQ(RvoGeomMath_PointsDistance32f(&a, &b), 7);
    EXPECT_EQ(RvoGeomMath_Point3d64fTo32f({0.1, 0.2, 0.3}).y, 0.2f);
    EXPECT_EQ(RvoGeomMath_Point3d32fTo64f({0.1f, 0.2f, 0.3f}).z, z64f(0.3f));
    EXPECT_EQ(RvoGeomMath_SwapHighLow32u(0x12345678), 0x78563412u);
    EXPECT_EQ(RvoGeomMath_SwapHighLow16u(0x1234), 0x3412);
}

// ---- fits

class FitTest : public testing::Test {
protected:
    void setPoints(std::initializer_list<zPoint3d32f> points) {
        ASSERT_EQ(makeArray<zPoint3d32f>(array, z64s(points.size())), 1);
        std::copy(points.begin(), points.end(), itemsOf<zPoint3d32f>(array.get()).data);
    }
    template <class PointAt> void makePoints(int count, PointAt&& pointAt) {
        ASSERT_EQ(makeArray<zPoint3d32f>(array, count), 1);
        for (int i = 0; i < count; ++i) itemsOf<zPoint3d32f>(array.get())[i] = pointAt(i);
    }
    // Points of x^2 + y^2 = 65^2 with whole coordinates.
    static zPoint64f onCircle(int i) {
        constexpr int x[] = {65, 63, 60, 56, 52, 39, 33, 25, 16}, y[] = {0, 16, 25, 33, 39, 52, 56, 60, 63};
        const z64f a = x[i % 9], b = y[i % 9];
        switch (i / 9 % 4) {
        case 0:
            return {a, b};
        case 1:
            return {-b, a};
        case 2:
            return {-a, -b};
        default:
            return {b, -a};
        }
    }

    Owned<zArray1> array;
};

TEST_F(FitTest, PlanesAreExactFarFromTheOrigin) {
    const struct {
        zPoint3d64f normal;
    } cases[] = {{{-1, 0, 2}}, {{2, 0, -1}}, {{-1, 4, 2}}, {{1, -4, 2}}, {{0, 0, 1}}};
    for (const auto& [n] : cases)
        for (const z64f far : {0.0, 100000.0}) {
            const RvoTransform3D t = RvoGeomCommon_TiltTransform3D(n.x, n.y, n.z);
            const zPoint3d64f centre = {far, -2 * far, 3 * far};
            // Whole multiples of two whole vectors in the plane: floats hold them exactly.
            const zPoint3d64f e1 = n.x == 0 && n.y == 0 ? zPoint3d64f{1, 0, 0} : zPoint3d64f{n.y, -n.x, 0};
            const zPoint3d64f e2 = cross(n, e1);
            makePoints(
                121, [&](int i) { return toFloat(centre + z64f(i % 11 - 5) * e1 + z64f(i / 11 - 5) * e2); });
            zPoint3d64f normal = {}, centroid = {};
            ASSERT_EQ(RvoGeomMath_CalculatePlane(array, 121, &normal, &centroid), 1);
            expectNear(centroid, centre, 1e-9 * far + 1e-12);
            expectNear(dot(normal, n) > 0 ? normal : -normal, axisZ(t), 1e-12);
            const z64f x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
            EXPECT_GT(x >= y && x >= z ? normal.x : y >= z ? normal.y : normal.z, 0);
        }
}

// Against the normal equations in wider numbers.
TEST_F(FitTest, PlanesThroughNoiseAreLeastSquares) {
    constexpr int count = 200;
    makePoints(count, [](int i) {
        const z64f x = 5000 + 10 * std::sin(3.1 * i), y = -7000 + 8 * std::cos(5.3 * i);
        return zPoint3d32f{z32f(x), z32f(y), z32f(0.2 * x - 0.1 * y + 0.5 * std::sin(97.0 * i))};
    });
    using Wide = long double;
    Wide sx = 0, sy = 0, sz = 0, xx = 0, xy = 0, yy = 0, xz = 0, yz = 0;
    for (const zPoint3d32f& p : itemsOf<zPoint3d32f>(array.get())) sx += p.x, sy += p.y, sz += p.z;
    for (const zPoint3d32f& p : itemsOf<zPoint3d32f>(array.get())) {
        const Wide x = p.x - sx / count, y = p.y - sy / count, z = p.z - sz / count;
        xx += x * x, xy += x * y, yy += y * y, xz += x * z, yz += y * z;
    }
    const Wide determinant = xx * yy - xy * xy;
    const zPoint3d64f expected =
        normalized({z64f(-(xz * yy - yz * xy) / determinant), z64f(-(yz * xx - xz * xy) / determinant), 1});
    zPoint3d64f normal = {}, centroid = {};
    RvoGeomMath_CalculatePlane(array, count, &normal, &centroid);
    expectNear(normal, expected, 1e-11);
    EXPECT_NEAR(centroid.x, z64f(sx / count), 1e-9);
}

TEST_F(FitTest, PlanesLeaveOutInvalidPointsAndNeedThree) {
    constexpr z32f invalid = std::numeric_limits<z32f>::lowest();
    setPoints({{0, 0, 3}, {invalid, 0, 0}, {1, 0, 3}, {0, 1, 3}, {9, 9, 99}});
    zPoint3d64f normal = {7, 7, 7}, centroid = {7, 7, 7};
    EXPECT_EQ(RvoGeomMath_CalculatePlane(array, 3, &normal, &centroid), 1);
    expectNear(centroid, {7, 7, 7}, 0);
    RvoGeomMath_CalculatePlane(array, 4, &normal, &centroid);
    expectNear(normal, {0, 0, 1});
    expectNear(centroid, {1. / 3, 1. / 3, 3});
    setPoints({{0.1f, 0.2f, 0.3f}, {0.2f, 0.4f, 0.6f}, {0.3f, 0.6f, 0.9f}});
    RvoGeomMath_CalculatePlane(array, 99, &normal, &centroid); // on a line
    expectNear(normal, {0, 0, 1});
    expectNear(centroid, {0.2, 0.4, 0.6}, 1e-7);
}

TEST_F(FitTest, CirclesAndEllipsesAreExactFarFromTheOrigin) {
    for (const z64f far : {0.0, 10000.0}) {
        makePoints(36, [&](int i) {
            return zPoint3d32f{z32f(onCircle(i).x + far), z32f(onCircle(i).y - 3 * far), 1};
        });
        RvoFittedEllipse e = RvoGeomMath_BestFitEllipse(array, 1, 2.2f);
        ASSERT_EQ(e.isValid, 1);
        EXPECT_NEAR(e.centerX, far, 1e-9 * far + 1e-11);
        EXPECT_NEAR(e.centerY, -3 * far, 1e-9 * far + 1e-11);
        EXPECT_NEAR(e.radiusA, 65, 1e-9);
        EXPECT_NEAR(e.radiusB, 65, 1e-9);
        EXPECT_EQ(e.angle, 0);
        EXPECT_EQ(e.axisRatio, 1);

        for (const bool isUpright : {false, true}) {
            makePoints(36, [&](int i) {
                const zPoint64f p = onCircle(i);
                return zPoint3d32f{z32f((isUpright ? 1 : 2) * p.x + far),
                                   z32f((isUpright ? 2 : 1) * p.y - 3 * far), 0.5f};
            });
            e = RvoGeomMath_BestFitEllipse(array, 1, 2.2f);
            ASSERT_EQ(e.isValid, 1);
            EXPECT_NEAR(e.radiusA, 130, 1e-9 * 130);
            EXPECT_NEAR(e.radiusB, 65, 1e-9 * 65);
            EXPECT_NEAR(std::abs(e.angle), isUpright ? pi / 2 : 0, 1e-9);
            EXPECT_NEAR(e.centerX, far, 1e-9 * far + 1e-11);
            EXPECT_LT(e.residualMaximum, 1e-3);
        }
    }
}

TEST_F(FitTest, EllipsesKnowTheirDirection) {
    for (const z64f degrees : {30.0, 120.0, -80.0, 1.0}) {
        const z64f angle = degrees * pi / 180, c = std::cos(angle), s = std::sin(angle);
        makePoints(40, [&](int i) {
            const z64f u = 10 * std::cos(0.9 * i), v = 5 * std::sin(0.9 * i);
            return zPoint3d32f{z32f(100 + c * u - s * v), z32f(200 + s * u + c * v), 1};
        });
        const RvoFittedEllipse e = RvoGeomMath_BestFitEllipse(array, 1, 2.2f);
        ASSERT_EQ(e.isValid, 1);
        EXPECT_NEAR(std::remainder(e.angle - angle, pi), 0, 1e-5);
        EXPECT_LE(std::abs(e.angle), pi / 2);
        EXPECT_NEAR(e.radiusA, 10, 1e-4);
        EXPECT_NEAR(e.radiusB, 5, 1e-4);
        EXPECT_NEAR(e.centerX, 100, 1e-4);
        EXPECT_NEAR(e.centerY, 200, 1e-4);
    }
}

TEST_F(FitTest, EllipsesDropOutliersAndKeepNoise) {
    constexpr int count = 60, outlier = 17;
    makePoints(count, [](int i) {
        const z64f noise = std::sin(131.0 * i), angle = 0.3 * i;
        const z64f a = 300 + noise + (i == outlier ? 40 : 0);
        return zPoint3d32f{z32f(500 + a * std::cos(angle)), z32f(400 + 0.6 * a * std::sin(angle)), 1};
    });
    const RvoFittedEllipse e = RvoGeomMath_BestFitEllipse(array, 2, 2.2f);
    ASSERT_EQ(e.isValid, 1);
    EXPECT_NEAR(e.radiusA, 300, 1);
    EXPECT_NEAR(e.radiusB, 180, 1);
    const auto points = itemsOf<zPoint3d32f>(array.get());
    for (int i = 0; i < count; ++i) EXPECT_EQ(points[i].z, i == outlier ? 0.0f : 1.0f) << i;
}

TEST_F(FitTest, EllipsesDropTheOneOutlierOfFewPoints) {
    for (const z64f size : {2.0, 200.0}) {
        makePoints(13, [=](int i) { // the last one lies outside
            const z64f angle = i < 12 ? 0.1 + i * pi / 6 : 0.7, a = i < 12 ? size : 1.2 * size;
            return zPoint3d32f{z32f(a * std::cos(angle)), z32f(0.8 * a * std::sin(angle)), 1};
        });
        const RvoFittedEllipse e = RvoGeomMath_BestFitEllipse(array, 2, 2.2f);
        ASSERT_EQ(e.isValid, 1);
        EXPECT_NEAR(e.radiusA, size, 1e-5 * size);
        EXPECT_NEAR(e.radiusB, 0.8 * size, 1e-5 * size);
    }
}

TEST_F(FitTest, RefusesWhatIsNoEllipse) {
    makePoints(20, [](int i) { // a hyperbola
        const z64f t = (i / 2 - 4.5) / 3;
        return zPoint3d32f{z32f((i % 2 ? 3 : -3) * std::cosh(t)), z32f(2 * std::sinh(t)), 1};
    });
    EXPECT_EQ(RvoGeomMath_BestFitEllipse(array, 1, 2.2f).isValid, 0);
    setPoints({{5, 0, 1}, {0, 5, 1}, {-5, 0, 1}, {0, -5, 1}, {3, 4, 0}});
    EXPECT_EQ(RvoGeomMath_BestFitEllipse(array, 1, 2.2f).isValid, 0); // four points that count
    EXPECT_EQ(RvoGeomMath_BestFitEllipse(nullptr, 1, 2.2f).isValid, 0);
}

// ---- iterative fits

struct Kind {
    const char* name;
    zResult (*setup)(RvoDerivation*);
    zResult (*update)(RvoDerivation*);
    zResult (*calculate)(RvoDerivation*);
    z32u mode;
};
#define KIND(Name, mode)                                                                                     \
    {                                                                                                        \
#Name, RvoGeomMath_SetupDerivation##Name, RvoGeomMath_UpdateDerivation##Name,                        \
            RvoGeomMath_CalculateDerivation##Name, mode                                                      \
    }
constexpr Kind kinds[] = {KIND(ZYX, 1), KIND(YZX, 8), KIND(Rotation, 9), KIND(AB, 10), KIND(Affine, 5)};

void writeElements(const RvoTransform3D& t, z64f* e) {
    for (const z64f value : {t.r00, t.r01, t.r02, t.r10, t.r11, t.r12, t.r20, t.r21, t.r22}) *e++ = value;
}

TEST(DerivationTest, TheDerivativesAreThoseOfTheTransform) {
    for (const Kind& kind : kinds) {
        SCOPED_TRACE(kind.name);
        RvoDerivation start = {};
        start.coordinate = {.X = 1, .Y = 2, .Z = 3, .A = 20, .B = 30, .C = 40};
        ASSERT_EQ(kind.setup(&start), 1);
        EXPECT_EQ(start.coordinate.Mode, kind.mode);
        if (kind.mode != 9) {
            const auto read =
                kind.mode == 5 ? RvoGeomCommon_Transform3dWithMode : RvoGeomCommon_Transform3dUseMode;
            expectNear(start.transform, read(start.coordinate, kind.mode));
        }
        ASSERT_EQ(kind.calculate(&start), 1);

        for (int i = 0; i < 3; ++i) {
            constexpr z64f step = 1e-5;
            z64f ahead[9], behind[9];
            for (const z64f sign : {1.0, -1.0}) {
                RvoDerivation moved = start;
                (kind.mode == 9 ? moved.dScale
                 : i == 0       ? moved.dA
                 : i == 1       ? moved.dB
                                : moved.dC) = sign * step;
                ASSERT_EQ(kind.update(&moved), 1);
                writeElements(moved.transform, sign > 0 ? ahead : behind);
            }
            for (int j = 0; j < 9; ++j) {
                const bool isLeftOut =
                    kind.mode == 9 ? i < 2 : (kind.mode == 8 || kind.mode == 5) && i > 0 && j == 2;
                EXPECT_NEAR(start.derivatives[i][j], isLeftOut ? 0 : (ahead[j] - behind[j]) / (2 * step),
                            1e-9)
                    << i << j;
            }
        }
    }
}

TEST(DerivationTest, ImprovementsReachTheCoordinate) {
    RvoDerivation d = {};
    d.coordinate = {.X = 1, .Y = 2, .Z = 3, .A = 20, .B = 30, .C = 40};
    RvoGeomMath_SetupDerivationZYX(&d);
    d.dA = 0.01;
    d.dY = 0.5;
    ASSERT_EQ(RvoGeomMath_UpdateDerivationZYX(&d), 1);
    expectAngles(d.coordinate, 20 + 0.01 * 180 / pi, 30, 40);
    expectNear(positionOf(d.coordinate), {1, 2.5, 3});
    expectNear(originOf(d.transform), {1, 2.5, 3});

    RvoGeomMath_SetupDerivationRotation(&d);
    d.dScale = 0.1;
    RvoGeomMath_UpdateDerivationRotation(&d);
    EXPECT_NEAR(d.coordinate.C, 40, 1e-12);
    expectNear(axisX(d.transform), {std::cos(44 * pi / 180), std::sin(44 * pi / 180), 0});
}

}
