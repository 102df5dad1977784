// For tests of calibration bodies with pyramids.
#pragma once

#include "Calibration/BodyChecks.h"

#include "Utilities/Geometry/RvoPlaneRecord.h"

using Plane = RvoCalibPlaneParams;

inline z64f frustumVolume(z64f top, z64f bottom, z64f height) {
    return height / 3 * (top * top + top * bottom + bottom * bottom);
}

// What a sensor sees of these planes: all but the base have lost their mode and number, every third is
// missing, and so are those without valid corners. `toBody` takes the sensor's points to the body.
inline Owned<zArrayList> measure(const zArrayList* planes, const RvoTransform3D& toBody,
                                 const zArrayList* valid = nullptr) {
    Owned<zArrayList> measured;
    EXPECT_EQ(makeList<Plane>(measured), 1);
    const Items<Plane> all = itemsOf<Plane>(planes);
    for (z64s i = all.count - 1; i >= 0; --i) {
        if (i % 3 == 1 || (valid && !itemsOf<z8u>(valid)[all[i].vertexIndex[0]])) continue;
        Plane plane;
        plane.normal = vectorToInner(toBody, all[i].normal);
        plane.point = pointToInner(toBody, all[i].point);
        plane.mode = i ? 7 : 0;
        plane.planeIndex = z16s(measured ? zArrayList_Count(measured) : 0);
        plane.regionSize = 100;
        plane.radius = z64f(i); // for the comparison; nobody looks at a plane's radius
        EXPECT_EQ(zArrayList_Add(measured, &plane), 1);
    }
    return measured;
}
inline void expectMatches(const zArrayList* measured, const zArrayList* planes) {
    const Items<Plane> nominal = itemsOf<Plane>(planes);
    for (const Plane& plane : itemsOf<Plane>(measured)) {
        const Plane& expected = nominal[z64s(plane.radius)];
        EXPECT_EQ(plane.planeIndex, expected.planeIndex);
        EXPECT_EQ(plane.mode, expected.mode) << expected.planeIndex;
        EXPECT_EQ(plane.column, expected.column) << expected.planeIndex;
        EXPECT_EQ(plane.row, expected.row) << expected.planeIndex;
    }
}

// Takes the element with this name out of a file's text.
inline std::string without(std::string text, const std::string& name, size_t from = 0) {
    const size_t start = text.find("<" + name + ">", from), end = text.find("</" + name + ">", from);
    EXPECT_NE(end, std::string::npos) << name;
    return text.erase(start, end + name.size() + 3 - start);
}
// Replaces the text of the first element with this name behind a place.
inline std::string with(std::string text, const std::string& name, const std::string& value,
                        size_t from = 0) {
    const size_t start = text.find("<" + name + ">", from) + name.size() + 2;
    return text.replace(start, text.find('<', start) - start, value);
}
