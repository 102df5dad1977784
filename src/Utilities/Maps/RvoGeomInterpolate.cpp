/*
 * Reads values between the items of maps and lines, by parabolas or straight lines. The exported
 * functions choose the item type and component; the templates and parabolaAt turn the position
 * into a pointer to the centre value and leave the arithmetic to shared helpers. A null array
 * gives 0, while positions are taken as they come.
 */
#include "Utilities/Maps/RvoGeomInterpolate.h"

#include "Platform/Class.h"
#include "Utilities/Maps/Interpolation.h"

namespace {

template <class T> z32f parabolasAt(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy) {
    if (!map) return 0;
    const z64s columns = zArray_Length(map, 1);
    return biquadratic(static_cast<const T*>(zArray_Data(map)) + y * columns + x, columns, fx, fy);
}

template <class T>
z32f parabolasOfComponent(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy, z32s component) {
    if (!map || component < 0 || component > 2) return 0;
    const z64s rowStep = zArray_Length(map, 1) * 3;
    // Offsets count single values, three to an item. In a map of 640 columns, row 2, column 10,
    // component 1 lies at 2 * 1920 + 30 + 1 = 3871. The same component of the neighbours is then 3
    // values or one rowStep away.
    const T* const centre = static_cast<const T*>(zArray_Data(map)) + y * rowStep + x * z64s(3) + component;
    return biquadratic<3>(centre, rowStep, fx, fy);
}

// `step` is the number of values of an item.
z64f parabolaAt(const zArray1* line, z64s index, z64f fraction, z64s step, z64s component) {
    if (!line) return 0;
    const z64f* const centre = static_cast<const z64f*>(zArray_Data(line)) + index * step + component;
    // Neighbours are a whole item apart, so that the component stays the same: item 4 of three
    // values with component 2 reads the places 11, 14 and 17. The first and last items of a line
    // therefore can't be the centre.
    return parabola(centre[-step], centre[0], centre[step], fraction);
}

}

z32f RvoGeomCommon_InterpolateFromArray2k32f(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy) {
    return parabolasAt<z32f>(map, x, y, fx, fy);
}
z32f RvoGeomCommon_InterpolateFromArray2k32s(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy) {
    return parabolasAt<z32s>(map, x, y, fx, fy);
}
z32f RvoGeomCommon_InterpolateFromArray2RestrictK32s(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy) {
    return parabolasAt<z32s>(map, x, y, fx, fy);
}
z32f RvoGeomCommon_InterpolatePoint3d32f(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy,
                                         z32s component) {
    return parabolasOfComponent<z32f>(map, x, y, fx, fy, component);
}
z32f RvoGeomCommon_InterpolatePoint3d16s(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy,
                                         z32s component) {
    return parabolasOfComponent<z16s>(map, x, y, fx, fy, component);
}

z32f RvoGeomCommon_InterpolateFromArray2k32s1(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy) {
    const Map<z32s> values = mapOf<z32s>(map);
    if (!values) return 0;
    const z32s *upper = values.row(y) + x, *lower = upper + values.columns;
    // Along both rows first, then between them: 10, 20 above 30, 40 with both fractions 0.5 gives
    // 15 and 35, then 25.
    return between(between(z32f(upper[0]), z32f(upper[1]), fx), between(z32f(lower[0]), z32f(lower[1]), fx),
                   fy);
}

z32f RvoGeomCommon_InterpolateFromValidArray232s1(const zArray2* map, const zArray2* valid, z32f x, z32f y) {
    // The conversion cuts towards 0, so the fractions lie in 0 to 1 only for positions that aren't
    // negative.
    const z32s column = z32s(x), row = z32s(y);
    const z32f fx = x - z32f(column), fy = y - z32f(row);
    const Map<z32s> values = mapOf<z32s>(map);
    const Map<z8u> validity = mapOf<z8u>(valid);
    if (!values || !validity) return 0;
    const z32s *upper = values.row(row) + column, *lower = upper + values.columns;
    const z8u *isValid = validity.row(row) + column, *isValidBelow = isValid + values.columns;

    const z32f a = z32f(upper[0]), b = z32f(upper[1]), c = z32f(lower[0]), d = z32f(lower[1]);
    const bool hasA = isValid[0], hasB = isValid[1], hasC = isValidBelow[0], hasD = isValidBelow[1];
    // Missing pixels reduce the interpolation to one direction or to a single pixel. A full upper
    // row without a full lower one uses fx alone. With the upper right one missing, only the left
    // column counts: 10 above 30 with fy 0.25 gives 15. Without the upper left one nothing is
    // mixed; the first valid pixel in the order b, c, d is taken.
    if (hasA && hasB)
        return hasC && hasD ? between(between(a, b, fx), between(c, d, fx), fy) : between(a, b, fx);
    if (hasA) return hasC ? between(a, c, fy) : a;
    return hasB ? b : hasC ? c : hasD ? d : a;
}

z64f RvoGeomCommon_InterpolateFromArray1K64f(const zArray1* line, z32s index, z64f fraction) {
    return parabolaAt(line, index, fraction, 1, 0);
}
z64f RvoGeomCommon_InterpolateFromArray1KPoint64fX(const zArray1* line, z32s index, z64f fraction) {
    return parabolaAt(line, index, fraction, 2, 0);
}
z64f RvoGeomCommon_InterpolateFromArray1KPoint64fY(const zArray1* line, z32s index, z64f fraction) {
    return parabolaAt(line, index, fraction, 2, 1);
}
z64f RvoGeomCommon_InterpolateFromArray1KPoint3d64f(const zArray1* line, z32s index, z64f fraction,
                                                    z32s component) {
    return parabolaAt(line, index, fraction, 3, component == 1 ? 0 : component == 3 ? 2 : 1);
}
