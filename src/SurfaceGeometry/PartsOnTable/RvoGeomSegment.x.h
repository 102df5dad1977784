// Parts of a height map, as the segmentation measures them.
#pragma once

#include "Filtering/LabelRuns.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Utilities/Fits/PlaneFit.h"

#include <algorithm>
#include <cmath>
#include <numbers>

struct RvoElement;
struct RvoJobQueue;
struct RVOElementSurfaceData;

// What is measured of a part. Places count in columns; rows are stretched to them.
struct SegmentPart {
    z64s runs = 0;                                         // stretches of rows
    z64f pixels = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0; // sums
    z64f heights = 0, counted = 0;                         // those of the pixels that have one
    z64f centreX = 0, centreY = 0, angle = 0;              // of the ellipse with the same moments; radians
    z64f major = 0, minor = 0;                             // its axes
    z64f boxAngle = 0;         // of the box around it: the same, or its own where that is smaller
    z64f cosine = 1, sine = 0; // of that
    z64f left = 0, right = 0;  // its sides across the long axis, from the centre
    z64f low = 0, high = 0;    // and those along it
    z32s top = 0;              // all but a few pixels lie below
    bool isCut = false;        // it goes on beyond the surface that was seen

    void findEllipse() {
        centreX = x / pixels;
        centreY = y / pixels;
        const z64f a = xx / pixels - centreX * centreX, b = yy / pixels - centreY * centreY,
                   c = xy / pixels - centreX * centreY;
        const z64f root = std::hypot(a - b, 2 * c);
        major = 4 * std::sqrt(std::max((a + b + root) / 2, 0.0));
        minor = 4 * std::sqrt(std::max((a + b - root) / 2, 0.0));
        angle = root > 0 ? std::atan2(2 * c, a - b) / 2 : 0;
        if (angle < 0) angle += std::numbers::pi;
    }
    void putBox(z64f to, const zPoint64f* corners, z64s count) {
        boxAngle = to - std::floor(to / std::numbers::pi) * std::numbers::pi;
        cosine = std::cos(boxAngle);
        sine = std::sin(boxAngle);
        left = low = 1e30, right = high = -1e30;
        for (z64s i = 0; i < count; ++i) {
            const z64f u = corners[i].x - centreX, v = corners[i].y - centreY, along = cosine * u + sine * v,
                       across = cosine * v - sine * u;
            left = std::min(left, along), right = std::max(right, along);
            low = std::min(low, across), high = std::max(high, across);
        }
    }
    z64f length() const { return right - left; }
    z64f width() const { return high - low; }
    z64f ellipseRadius(z64f direction) const {
        const z64f u = std::cos(direction - angle) / major,
                   v = std::sin(direction - angle) / std::max(minor, 1e-9);
        return 0.5 / std::hypot(u, v);
    }
};

struct Segmentation {
    RvoElementItem* item = nullptr;
    RVOElementSurfaceData* surface = nullptr;
    RvoJobQueue* queue = nullptr;
    zPoint3d64f scale = {}, offset = {};
    Owned<zArray2> heightMap, maskMap, labelMap; // copies; heights count from the ground
    z32s ground = 0;                             // how far it lies below height 0, steps
    FittedPlane lean;                            // of the table over the ground, steps
    bool isHighUp = false;                       // that table: it may as well be a part
    bool isOnPlate = false;                      // heights count from a plate on the table
    z64f tableHeight = 0;                        // from which heights don't count, mm
    z64f roughness = 0;                          // of the table, steps
    Buffer<SegmentPart> parts;

    Map<z32s> heights() const { return mapOf<z32s>(heightMap); }
    Map<z16s> mask() const { return mapOf<z16s>(maskMap); }
    Map<z16s> labels() const { return mapOf<z16s>(labelMap); } // 1 for parts[0]
    z64f rowPitch() const { return scale.y / scale.x; }
    z64f slope() const { return std::hypot(lean.slopeX / scale.x, lean.slopeY / scale.y) * scale.z; }

    template <class Work> void forEachPixel(Work&& work) { // work(part, y, x)
        forEachRun(labels(), [&](z16s label, z64s y, z64s begin, z64s end) {
            for (z64s x = begin; x < end; ++x) work(parts[label - 1], y, x);
        });
    }
};

// Where parts end or touch.
template <class Work> void visitBorder(Segmentation& run, Work&& work) { // work(part, y, x)
    const Map<z16s> labels = run.labels();
    forEachRun(labels, [&](z16s label, z64s y, z64s begin, z64s end) {
        if (y < 1 || y >= labels.rows - 1) return;
        const z16s *const above = labels.row(y - 1), *const below = labels.row(y + 1);
        const auto isInside = [&](z64s x) { return above[x] == label && below[x] == label; };
        for (z64s x = std::max<z64s>(begin, 1); x < std::min(end, labels.columns - 1); ++x)
            if (x == begin || x == end - 1 || !isInside(x - 1) || !isInside(x) || !isInside(x + 1))
                work(run.parts[label - 1], y, x);
    });
}

// Makes a volume with a region and a contour for each part.
zResult writeVolumes(Segmentation& run, RvoElement* element);
