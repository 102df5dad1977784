#include "Utilities/Maps/RvoGeomSeries.h"

#include "Platform/Class.h"
#include "Utilities/Fits/PolynomialFit.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <algorithm>
#include <bit>

// ---- lists of points

namespace {

template <class Change> zResult changeAll(Items<zPoint3d64f> points, Change&& change) {
    for (zPoint3d64f& p : points) p = change(p);
    return 1;
}
template <class Change> zResult changeFirst(zArray1* points, z32u count, Change&& change) {
    const auto items = itemsOf<zPoint3d32f>(points);
    const z64s used = std::min<z64s>(count, items.count);
    for (z64s i = 0; i < used; ++i) items[i] = change(items[i]);
    return 1;
}

}

zResult RvoGeomCommon_TransformPointArrayList(zArrayList* points, const RvoTransform3D& transform,
                                              z32u inverse) {
    if (!points) return 1;
    const RvoTransform3D t = transform; // which the compiler then knows to stay as it is
    const auto items = itemsOf<zPoint3d64f>(points);
    return inverse ? changeAll(items, [&](zPoint3d64f p) { return pointToInner(t, p); })
                   : changeAll(items, [&](zPoint3d64f p) { return pointToOuter(t, p); });
}
zResult RvoGeomCommon_TransformVectorArrayList(zArrayList* vectors, const RvoTransform3D& transform,
                                               z32u inverse) {
    if (!vectors) return 1;
    const RvoTransform3D t = transform;
    const auto items = itemsOf<zPoint3d64f>(vectors);
    return inverse ? changeAll(items, [&](zPoint3d64f v) { return vectorToInner(t, v); })
                   : changeAll(items, [&](zPoint3d64f v) { return vectorToOuter(t, v); });
}
zResult RvoGeomCommon_PointTransform(zArray1* points, const RvoTransform3D& transform, z32u count) {
    if (!points) return 1;
    const RvoTransform3D t = transform;
    return changeFirst(points, count, [&](zPoint3d32f p) { return toFloat(pointToInner(t, toDouble(p))); });
}
zResult RvoGeomCommon_VectorTransform(zArray1* vectors, const RvoTransform3D& transform, z32u count) {
    if (!vectors) return 1;
    const RvoTransform3D t = transform;
    return changeFirst(vectors, count, [&](zPoint3d32f v) { return toFloat(vectorToInner(t, toDouble(v))); });
}
zResult RvoGeomCommon_PointScaling(zArray1* points, z32f scale, z32u count) {
    return changeFirst(points, count, [&](zPoint3d32f p) {
        return zPoint3d32f{p.x * scale, p.y * scale, p.z * scale};
    });
}

zPoint3d64f RvoGeomCommon_TransFormCoordPosition(const RvoTransform3D& transform, zPoint3d64f position) {
    return pointToOuter(transform, position);
}
zPoint3d64f RvoGeomCommon_TransFormCoordPositionT(const RvoTransform3D& transform, zPoint3d64f position) {
    return pointToInner(transform, position);
}

// ---- orientations of a grid

namespace {

// Exchanges x and y for modes from 4 on; then bit 1 mirrors x and bit 0 mirrors y.
template <class T> void orient(T& x, T& y, z32u mode) {
    if (mode & 4) std::swap(x, y);
    if (mode & 2) x = -x;
    if (mode & 1) y = -y;
}

constexpr z32u backOf[] = {0, 1, 2, 3, 4, 6, 5, 7};
constexpr z32u positionChangeOf[] = {0, 1, 2, 3, 4, 5, 7, 6};

template <class T> void orientBy(const z32u (&modes)[8], T& x, T& y, z64s mode) {
    if (mode >= 0 && mode < 8) orient(x, y, modes[mode]);
}

}

zResult RvoGeomCommon_SetRotationTransform(RvoTransform3D* transform, z32u mode, z32u isRightHanded) {
    if (!transform) return zFailure_BadArgument;
    if (mode > 7) mode = 0;
    zPoint3d64f rows[] = {{1, 0, 0}, {0, 1, 0}};
    const auto negative = [](zPoint3d64f row) { return zPoint3d64f{0 - row.x, 0 - row.y, 0}; };
    if (mode & 4) std::swap(rows[0], rows[1]);
    if (mode & 2) rows[0] = negative(rows[0]);
    if (mode & 1) rows[1] = negative(rows[1]);
    const bool isMirror = std::popcount(mode) % 2 == 1;
    *transform = {
        rows[0].x, rows[0].y, 0, 0, rows[1].x, rows[1].y, 0, 0, 0, 0, isRightHanded && !isMirror ? -1.0 : 1.0,
        0};
    return 1;
}

zPoint3d32f RvoGeomCommon_ChangeOutputPosition(zPoint3d32f position, z32s mode) {
    orientBy(backOf, position.x, position.y, mode);
    return position;
}
RvoCoordinate RvoGeomCommon_ChangeTransform6Position(RvoCoordinate record, z32u mode) {
    orientBy(positionChangeOf, record.X, record.Y, mode);
    return record;
}
zPoint3d64f RvoGeomCommon_ChangeVectorOrientation(zPoint3d64f vector, z32s mode) {
    orientBy(positionChangeOf, vector.x, vector.y, mode);
    return vector;
}

// ---- smoothing

namespace {

// Each of the three inputs may be a shifted view of one line, but not of the result.
void smooth(const z32f* before, const z32f* centre, const z32f* after, z32f* __restrict result, z64s count,
            z32f weight) {
    const z32f divisor = weight + 2;
    for (z64s i = 0; i < count; ++i) result[i] = (weight * centre[i] + before[i] + after[i]) / divisor;
}
void smoothLine(const z32f* line, z32f* result, z64s count, z32f weight) {
    smooth(line, line + 1, line + 2, result + 1, count - 2, weight);
}

}

zResult RvoGeomCommon_SmoothLine32F(zArray1* line, zArray1* work, z32u weight, z32s rounds) {
    if (line == work) return zFailure_BadArgument;
    TRY(xzArray1_Assign(work, line));
    const auto a = itemsOf<z32f>(line), b = itemsOf<z32f>(work);
    for (z32s round = 0; round < rounds; ++round) {
        smoothLine(a.data, b.data, a.count, z32f(weight));
        smoothLine(b.data, a.data, a.count, z32f(weight));
    }
    return 1;
}

zResult RvoGeomCommon_SmoothMap32f(zArray2* map, zArray2* work, z32u weight, z32s rounds) {
    if (map == work) return zFailure_BadArgument;
    TRY(xzArray2_Assign(work, map));
    const auto a = mapOf<z32f>(map), b = mapOf<z32f>(work);
    for (z32s round = 0; round < rounds; ++round) {
        for (z64s y = 0; y < a.rows; ++y) smoothLine(a.row(y), b.row(y), a.columns, z32f(weight));
        for (z64s y = 1; y < a.rows - 1; ++y)
            smooth(b.row(y - 1), b.row(y), b.row(y + 1), a.row(y), a.columns, z32f(weight));
    }
    return 1;
}

zResult RvoGeomMath_SmoothMap32F(zArray2* map, zArray2* work, z32u weight, z32s passes) {
    return RvoGeomCommon_SmoothMap32f(map, work, weight, passes);
}

// ---- percentiles

zResult RvoGeomMath_SetHistogram21(const zArray1* curve, zArrayList* list) {
    constexpr z64f percentages[] = {0.1, 5,  10, 15, 20, 25, 30, 35, 40, 45,  50,
                                    55,  60, 65, 70, 75, 80, 85, 90, 95, 99.9};
    const auto points = itemsOf<zPoint3d32f>(curve);
    for (const z64f percentage : percentages) {
        z32f result = 0;
        for (z64s i = 0; i + 1 < points.count; ++i) {
            const zPoint3d32f &p = points[i], &next = points[i + 1];
            if (percentage > next.z)
                result = p.x;
            else if (percentage > p.z && next.z > p.z)
                result = z32f(p.x + (z64f(next.x) - p.x) * (percentage - p.z) / (z64f(next.z) - p.z));
        }
        TRY(zArrayList_Add(list, &result));
    }
    return 1;
}

// ---- series of poses

zResult RvoGeomCommon_Transform6fdPolyn(RvoCoordinate* records, z32s count, z64f scale, z32s order,
                                        z32u mask) {
    if (!records) return zFailure_BadArgument;
    constexpr z64f RvoCoordinate::*components[] = {&RvoCoordinate::X, &RvoCoordinate::Y, &RvoCoordinate::Z,
                                                   &RvoCoordinate::A, &RvoCoordinate::B, &RvoCoordinate::C};
    z64f RvoCoordinate::*selected[6];
    z32s series = 0;
    for (z32s i = 0; i < 6; ++i)
        if (mask >> i & 1) selected[series++] = components[i];

    const auto timeOf = [&](z32s i) { return z32s(records[i].Mode) * scale; };
    PolynomialFit<6> fit;
    if (!fit.run(
            count, std::clamp(order, 1, 8), timeOf, [&](z32s i, z32s s) { return records[i].*selected[s]; },
            series))
        return 0;
    for (z32s i = 0; i < count; ++i) {
        z64f values[6];
        fit.evaluate(timeOf(i), values, series);
        for (z32s s = 0; s < series; ++s) records[i].*selected[s] = values[s];
    }
    return 1;
}

// ---- coefficients as text. Three characters hold one byte of each set: their quotients by 90, then their
// remainders.

namespace {

constexpr z32s setBytes = 21 * sizeof(z32f);
constexpr z32s base = 90, firstCharacter = ' ', lastCharacter = 122;

}

zResult RvoGeomCommon_SetPolyn5F32ToString(char* text, const z32f* first, const z32f* second) {
    if (!text || !first || !second) return zFailure_BadArgument;
    const auto *a = reinterpret_cast<const z8u*>(first), *b = reinterpret_cast<const z8u*>(second);
    for (z32s i = 0; i < setBytes; ++i) {
        *text++ = char(firstCharacter + 4 * (a[i] / base) + b[i] / base);
        *text++ = char(firstCharacter + a[i] % base);
        *text++ = char(firstCharacter + b[i] % base);
    }
    *text = 0;
    return 1;
}

zResult RvoGeomCommon_GetPolyn5F32FromString(z32f* first, z32f* second, const char* text) {
    if (!text || !first || !second) return zFailure_BadArgument;
    const auto isCode = [](char c) { return c >= firstCharacter && c <= lastCharacter; };
    auto *a = reinterpret_cast<z8u*>(first), *b = reinterpret_cast<z8u*>(second);
    std::fill_n(a, setBytes, z8u(0));
    std::fill_n(b, setBytes, z8u(0));
    for (z32s i = 0; i < setBytes && isCode(text[0]) && isCode(text[1]) && isCode(text[2]); ++i, text += 3) {
        const z32s quotients = text[0] - firstCharacter;
        a[i] = z8u(std::min(quotients / 4 * base + (text[1] - firstCharacter) % base, 255));
        b[i] = z8u(std::min(quotients % 4 * base + (text[2] - firstCharacter) % base, 255));
    }
    return 1;
}
