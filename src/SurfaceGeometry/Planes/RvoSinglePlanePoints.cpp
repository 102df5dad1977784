// The robust fit to a set of points.
#include "Platform/Class.h"
#include "SurfaceGeometry/MainPlane.h"
#include "SurfaceGeometry/Planes/RvoSinglePlane.x.h"

#include <limits>

namespace {

// loadPoints takes this status as the sign that no type matched, and then tries plain numbers on a
// grid.
constexpr zResult unknownPoints = zFailure_NoInput;
// Added to the rejection limit, which would otherwise be near 0 for points exactly on a plane and
// drop them by rounding alone.
constexpr z64f accuracy = 1e-5; // mm

template <class T> constexpr T noData = std::numeric_limits<T>::lowest(); // as the z of a point; so is NaN

// The points that are fitted; rejected ones and those without data aren't in use.
struct Points {
    // Either the caller's own array or pointCopy, so it must outlive the fit; rejection changes
    // only `used`, which lies in pointUsed.
    const zPoint3d64f* data = nullptr;
    z64s count = 0;
    z8u* used = nullptr;
};

template <class T> constexpr bool isPoint = std::is_class_v<T>;
template <class T> constexpr auto heightOf(const T& item) {
    if constexpr (isPoint<T>)
        return item.z;
    else
        return item;
}

// Whole numbers count in steps of the z scale, in all three components of a point.
template <class T>
zPoint3d64f inMillimetres(const RvoSinglePlane* plane, const T& item, z64s column, z64s row) {
    const zPoint3d64f &scale = plane->scale, &offset = plane->offset;
    constexpr bool isWhole = std::is_integral_v<decltype(heightOf(T{}))>;
    if constexpr (isPoint<T>) {
        const zPoint3d64f point{z64f(item.x), z64f(item.y), z64f(item.z)};
        // Floating-point coordinates are taken as mm and get no offset. With a z scale of 0.001,
        // the whole-number point (1000, 2000, 500) becomes (1, 2, 0.5) plus the offset.
        return isWhole ? scale.z * point + offset : point;
    } else {
        // Column and row need scale and offset whatever the item type is; the height needs them
        // only as a whole number.
        return {offset.x + z64f(column) * scale.x, offset.y + z64f(row) * scale.y,
                isWhole ? item * scale.z + offset.z : z64f(item)};
    }
}

struct Container {
    zType* type;
    void* data;
    z64s count, columns;
};

template <class T> zResult load(RvoSinglePlane* plane, const Container& from, Points* points) {
    const T* items = static_cast<const T*>(from.data);
    TRY(plane->pointUsed.allocate(from.count));
    // Comparisons with NaN are false, so this one test drops NaN along with the lowest value,
    // -32768 for z16s.
    for (z64s i = 0; i < from.count; ++i)
        plane->pointUsed[i] = heightOf(items[i]) > noData<decltype(heightOf(T{}))>;
    if constexpr (std::is_same_v<T, zPoint3d64f>) {
        *points = {items, from.count, plane->pointUsed.data()};
    } else {
        TRY(plane->pointCopy.allocate(from.count));
        // Row by row: with 5 columns, item 7 is in column 2 of row 1.
        for (z64s i = 0; i < from.count; ++i)
            plane->pointCopy[i] = inMillimetres(plane, items[i], i % from.columns, i / from.columns);
        *points = {plane->pointCopy.data(), from.count, plane->pointUsed.data()};
    }
    return 1;
}

template <class... T> zResult loadAs(RvoSinglePlane* plane, const Container& from, Points* points) {
    zResult status = unknownPoints;
    ((from.type == typeOf<T>() && (status = load<T>(plane, from, points), true)) || ...);
    return status;
}

zResult loadPoints(RvoSinglePlane* plane, void* container, Points* points) {
    const bool isMap = xzCastClass_ObjectIs(container, xxzArray2_type);
    Container from{};
    if (isMap || xzCastClass_ObjectIs(container, xxzArray1_type)) {
        from = {zArray_ItemType(container), zArray_Data(container), zArray_Count(container),
                std::max<z64s>(zArray_Length(container, isMap ? 1 : 0), 1)};
    } else if (xzCastClass_ObjectIs(container, xxzArrayList_type)) {
        const auto* list = static_cast<const zArrayList*>(container);
        from = {zArrayList_ItemType(list), zArrayList_Data(list), zArrayList_Count(list), 1};
    }
    const zResult status = loadAs<zPoint3d64f, zPoint3d32f, zPoint3d32s, zPoint3d16s>(plane, from, points);
    // Only a grid may hold plain numbers, as x and y come from their places; an array or a list of
    // them is refused.
    return status == unknownPoints && isMap ? loadAs<z64f, z32f, z32s, z16s>(plane, from, points) : status;
}

PlaneSums sumUsed(const Points& points, const zPoint3d64f& origin) {
    PlaneSums sums;
    for (z64s i = 0; i < points.count; ++i)
        if (points.used[i]) sums.add(points.data[i] - origin);
    return sums;
}

// Returns the root of the mean square distance in z.
z64f deviationOf(const Points& points, const FittedPlane& plane, z64f count) {
    z64f squares = 0;
    for (z64s i = 0; i < points.count; ++i) {
        const zPoint3d64f& p = points.data[i];
        const z64f residual = p.z - plane.at(p.x, p.y);
        squares += points.used[i] ? residual * residual : 0;
    }
    return std::sqrt(squares / count);
}

void rejectBeyond(const Points& points, const FittedPlane& plane, z64f limit) {
    for (z64s i = 0; i < points.count; ++i) {
        const zPoint3d64f& p = points.data[i];
        // Only ever clears the flag, so a point that was rejected once stays out in later rounds.
        points.used[i] &= std::abs(p.z - plane.at(p.x, p.y)) <= limit;
    }
}

// Least squares alone can't part two levels: with half the points at 0 and half at 10, evenly
// mixed, the plane lies at 5 with a deviation of 5, and an outlier rate of 2 rejects none. So
// points off the main plane go first; if no such plane is found, all stay.
zResult rejectOtherLevels(const Points& points) {
    const auto pointAt = [&](z64s place, zPoint3d64f* point) {
        *point = points.data[place];
        return points.used[place] != 0;
    };
    MainPlane main;
    bool found = false;
    TRY(findMainPlane(points.count, pointAt, &main, found));
    if (found) rejectBeyond(points, main.plane, main.limit(accuracy));
    return 1;
}

// Rejects outliers in each of `repeat` rounds; the last fit is to those that are left.
bool fit(RvoSinglePlane* plane, const Points& points, z32s repeat) {
    const z8u* first = std::find(points.used, points.used + points.count, 1);
    if (first == points.used + points.count) return false;
    const zPoint3d64f origin = points.data[first - points.used];
    // One fit more than rejections: a `repeat` of 2 gives fit, reject, fit, reject, fit.
    for (z32s round = 0;; ++round) {
        const PlaneSums sums = sumUsed(points, origin);
        // With minPixels at 3 this takes 4 points, as three that aren't in line fit exactly and
        // show no outliers.
        if (!(sums.count > plane->minPixels) || !sums.solve(origin, &plane->plane)) return false;
        if (round >= repeat) return true;
        const z64f deviation = deviationOf(points, plane->plane, sums.count);
        rejectBeyond(points, plane->plane, deviation * plane->outlierRate + accuracy);
    }
}

}

zResult RvoSinglePlane_RunPointArray(RvoSinglePlane* plane, void* points, z32s repeat, z64f* result,
                                     z32s atOrigin) {
    CHECK(plane);
    if (!points) return unknownPoints;
    if (!result) return zFailure_BadArgument;
    Points loaded;
    TRY(loadPoints(plane, points, &loaded));
    // Without repeats nothing is rejected, and the plane rests on all points that have data.
    if (repeat > 0) TRY(rejectOtherLevels(loaded));
    plane->success = fit(plane, loaded, repeat);
    if (!plane->success) return 1;
    const FittedPlane& found = plane->plane;
    // Both slopes are mm per mm here, so they go in without the scale that placeOf applies for
    // maps.
    const PlaneAngles angles = anglesOf(found.slopeX, found.slopeY);
    const zPoint3d64f position = atOrigin ? zPoint3d64f{0, 0, found.at(0, 0)} : found.centre;
    const z64f values[] = {position.x, position.y, position.z, angles.tilt, angles.azimuth, 0};
    std::copy_n(values, std::size(values), result);
    return 1;
}
