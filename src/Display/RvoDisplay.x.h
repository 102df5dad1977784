// What draws into a picture: points, lines, triangles, and the solids and translucent areas made of them.
//
// View points have a column, a row and a depth in pixels, so that shapes can be shaded and turned; the depth
// factor of the ink leads from there to the depths of the display map.
#pragma once

#include "Display/RvoDisplay.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Drawing/TriangleFill.h"

#include <algorithm>
#include <array>

struct DisplayCanvas {
    RvoDisplayMapRecord* records = nullptr;
    z8u* pixels = nullptr; // three bytes each
    z64s width = 0, height = 0;

    bool isInside(z64s x, z64s y) const { return x >= 0 && y >= 0 && x < width && y < height; }
    z64s indexOf(z64s x, z64s y) const { return y * width + x; }
    explicit operator bool() const { return records && pixels && width > 0 && height > 0; }
};
// Empty when the two don't fit each other.
DisplayCanvas canvasOf(const zArray2* displayMap, const zArray2* picture);

struct Ink {
    z32u colour; // 0xAARRGGBB
    z64f depthFactor = 1;
    z32s pick = 0; // a pick value; one below -10 draws lines over everything
};
constexpr z32s overEverything = -100;

using ViewQuad = std::array<zPoint3d32f, 4>;

inline void putColour(z8u* pixel, z32u colour) {
    pixel[0] = z8u(colour);
    pixel[1] = z8u(colour >> 8);
    pixel[2] = z8u(colour >> 16);
}
inline z32u colourOf(const z8u* pixel) { return pixel[0] | z32u(pixel[1]) << 8 | z32u(pixel[2]) << 16; }
inline z32s pickValueOf(z32s pickIndex) { return z32s(RvoDisplay_getMaskValue(pickIndex)); }
// What is marked hides translucent areas drawn before.
inline void markPixel(RvoDisplayMapRecord& record, z32s pick) {
    record.FacetFlags = (record.FacetFlags & 0xFFFF) | (z32u(pick) & 0xFFFF0000);
    record.Value = 0;
}

// ---- lines

// Widths above 1 draw 2 x 2 and 3 x 3 pixels.
void drawLine(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, const Ink& ink, z32s width);
void drawOutline(const DisplayCanvas& canvas, const ViewQuad& corners, const Ink& ink, z32s width);
// The digits, X, Y, Z and the minus sign. The point is the first character's upper left corner.
void drawText(const DisplayCanvas& canvas, const char* text, zPoint3d32f point, const Ink& ink);

// ---- triangles

// Bright where they face the viewer and dark where they are seen from the side.
void fillTriangle(const DisplayCanvas& canvas, zPoint3d32f a, zPoint3d32f b, zPoint3d32f c, const Ink& ink);
void fillQuad(const DisplayCanvas& canvas, const ViewQuad& corners, const Ink& ink);
// An outline, and the colour over what lies behind. Each pixel is tinted once.
void drawArea(const DisplayCanvas& canvas, const ViewQuad& corners, z64f opacity, const Ink& ink);

// ---- solids. Radii are in pixels.

void fillCylinder(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f radius, const Ink& ink);
void fillCone(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f fromRadius, z64f toRadius,
              const Ink& ink);
void fillArrow(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f radius, const Ink& ink);
void fillSphere(const DisplayCanvas& canvas, zPoint3d32f centre, z64f radius, const Ink& ink);
// Over everything, and without a depth of its own.
void fillDisc(const DisplayCanvas& canvas, zPoint3d32f centre, zPoint3d64f normal, z64f radius,
              const Ink& ink);

// A body with six faces. Corner n lies on the upper side in x, y and z where bits 1, 2 and 4 of n are set.
struct ViewBlock {
    std::array<zPoint3d32f, 8> corners;
    ViewQuad face(z32s n) const; // upper z, lower z, upper x, lower x, upper y, lower y
};
// The one around the origin of a transform to view points, and a truncated pyramid that stands on it.
ViewBlock blockOf(const RvoTransform3D& transform, zPoint3d64f size);
ViewBlock pyramidOf(const RvoTransform3D& transform, z64f base, z64f top, z64f height);
// The rectangle around the origin.
inline ViewQuad rectangleOf(const RvoTransform3D& transform, z64f width, z64f height) {
    return blockOf(transform, {width, height, 0}).face(0);
}

// ---- outlines of elements and markings

// From a transform to pixels and depths to one to view points.
RvoTransform3D toViewPoints(const RvoTransform3D& transform, z64f depthFactor);
// By item types: a line along the z axis, an ellipse, a rectangle or a contour in the x-y plane. Contours
// have points (zPoint3d32f) in place of a size.
void drawShape(const DisplayCanvas& canvas, z32s type, const RvoTransform3D& toView, zPoint3d64f size,
               const zArrayList* points, const Ink& ink, z32s lineWidth);
void drawCross(const DisplayCanvas& canvas, zPoint3d64f middle, const Ink& ink); // over everything
