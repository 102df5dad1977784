#include "VolumeGeometry/BowlFace.x.h"

#include "Filtering/RawHeights.h"
#include "SurfaceGeometry/MainPlane.h"
#include "Utilities/Fits/RobustFit.h"
#include "Utilities/RvoJobQueue.h"

// The face may be bowed and twisted. A flat one beside a shallow bowl seems so, too, as the bowl begins with
// a gentle slope. So a plane counts unless a bowed form fits better. What is seen of a dome or a narrow rim
// doesn't tell how the face goes on: it may not bend.
zResult levelFace(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks, bool mayBend,
                  z64f& deviation) {
    constexpr z64s enough = 10000;                   // pixels
    constexpr z64f better = 0.9;                     // of the plane's deviation
    const z64f reach = std::max(5 * deviation, 1.0); // from the given plane; what lies deeper is the bowl
    const z64s step = std::max<z64s>(z64s(std::sqrt(z64f(heights.count()) / enough)), 1);
    const auto visitPixel = [&](z64s y, z64s x, auto&& visit) {
        const z64f u = 2 * z64f(x) / z64f(heights.columns) - 1, v = 2 * z64f(y) / z64f(heights.rows) - 1;
        visit({1, u, v, u * u, u * v, v * v}, z64f(heights.at(y, x)));
    };
    const auto visitFace = [&](auto&& visit) {
        for (z64s y = step / 2; y < heights.rows; y += step)
            for (z64s x = step / 2; x < heights.columns; x += step)
                if (marks.at(y, x) && std::abs(heights.at(y, x)) <= reach) visitPixel(y, x, visit);
    };
    RobustFit<3> plane = {.deviations = 2, .accuracy = 1}; // step
    RobustFit<6> form = {.deviations = 2, .accuracy = 1};
    const bool isFound = plane.run([&](auto&& add) {
        visitFace([&](const z64f(&terms)[6], z64f height) { add({terms[0], terms[1], terms[2]}, height); });
    });
    if (!isFound) return 1;
    if (!mayBend || !form.run(visitFace) || form.deviation > better * plane.deviation)
        form = {.values = {plane.values[0], plane.values[1], plane.values[2]}, .deviation = plane.deviation};
    deviation = std::max(form.deviation, 0.5); // of rounding
    return runInBands(queue, heights.rows, [&](z64s y) {
        for (z64s x = 0; x < heights.columns; ++x)
            visitPixel(y, x, [&](const z64f(&terms)[6], z64f height) {
                heights.at(y, x) = roundHeight(form.missOf(terms, height));
            });
    });
}

zResult findFaceAbove(const Map<z32s>& heights, const Map<z16s>& marks, z32s halvings, z64f& deviation,
                      bool& isFound) {
    constexpr z64f clear = 20; // deviations of the plane
    MainPlane face;
    z64f lowest = clear * deviation;
    for (z32s i = 0; i < halvings; ++i) {
        z64f sum = 0, count = 0;
        for (z64s k = 0; k < heights.count(); ++k)
            if (marks.data[k] && heights.data[k] > lowest) sum += heights.data[k], ++count;
        if (count > 0) lowest = sum / count;
    }
    const auto pointAt = [&](z64s i, zPoint3d64f* point) {
        *point = {z64f(i % heights.columns), z64f(i / heights.columns), z64f(heights.data[i])};
        return marks.data[i] && point->z > lowest;
    };
    TRY(findMainPlane(heights.count(), pointAt, &face, isFound));
    if (!isFound) return 1;
    for (z64s i = 0; i < heights.count(); ++i)
        heights.data[i] = roundHeight(heights.data[i] -
                                      face.plane.at(z64f(i % heights.columns), z64f(i / heights.columns)));
    deviation = std::max(face.deviation, 0.5);
    return 1;
}
