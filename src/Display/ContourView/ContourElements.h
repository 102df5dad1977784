// Measures elements on a plane contour: what a new one gets, and what it gets again on the next part.
#pragma once

#include "Display/ContourView/PlaneContour.h"

#include <span>

struct ElementValues {
    RvoCoordinate coordinate;
    zPoint3d64f dimension = {};
    z64f deviation = 0, spread = 0;

    void write(RvoElementItem* item) const;
};

// These return 0 when there is no such element.
zResult measureLine(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                    ElementValues* values);
zResult measureCircle(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                      ElementValues* values);
zResult measureArea(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                    ElementValues* values);
// Through the points among the items, in a plane.
zResult measureCircleThrough(Items<RvoElementItem*> items, const RvoTransform3D& plane,
                             ElementValues* values);
// The line through two points, and that from a point to a line, at right angles.
zResult measureLineThrough(const RvoElementItem& from, const RvoElementItem& to, ElementValues* values);
zResult measurePerpendicular(const RvoElementItem& line, const RvoElementItem& point, ElementValues* values);

// A point in the contour's plane, with its outward direction there.
ElementValues pointInPlane(const RvoTransform3D& plane, zPoint64f place, zPoint64f direction);

// By how many degrees the part has turned, as the last run found it, since an item was drawn on it. 0 when
// that is made of nothing that remembers the part.
z64f partTurnSince(const RvoElementItem& drawn);

// A touch point remembers where the user has set it.
struct TouchPlace {
    zPoint64f place, direction;

    static TouchPlace of(RvoElementItem* point, const RvoTransform3D& plane); // at first: where it lies
    void keep(RvoElementItem* point) const;
};
