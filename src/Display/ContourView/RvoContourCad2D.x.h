// The view of a plane contour from inside.
#pragma once

#include "Display/ContourView/PlaneContour.h"
#include "Display/ContourView/RvoContourCad2D.h"
#include "Display/ContourView/RvoContourDrawing.x.h"

struct RvoContourCad2D : zObject {
    Owned<RvoContourDrawing> drawing;
    Owned<zArrayList> selection; // of RvoElementItem*
    Owned<zArrayList> marks;     // of RvoCad2DMarkPoint
    Buffer<ContourStretch> picks;

    // ---- what is shown. All is borrowed.
    RvoElement* element = nullptr;
    RvoGeomBcd* mesh = nullptr;
    bool followsElement = false;         // the mesh was the element's measured one
    zArrayList* otherElements = nullptr; // of a mesh that has others than the element
    WatchedItem shown;
    PlaneContour contour;
    Owned<zArray1> screen; // of zPoint3d32f

    // ---- the picture
    z32s x0 = 0, y0 = 0, x1 = 100, y1 = 100;
    z64f scale = 1, baseScale = 1; // pixels for each millimetre; that of the last optimal zoom
    zPoint64f centre = {};         // of what is shown
    zPoint64f low = {}, high = {}; // likewise
    zPoint32f worldLow = {}, worldHigh = {};
    bool needsZoom = true; // there was nothing to zoom to
    RvoScaleRange scaleX, scaleY;
    z32s selectedState = 3, plainState = 1;

    // ---- the user
    z32s drawMode = RvoDrawMode_Pan;
    z32s button = 0;
    bool isPressed = false;
    zPoint32s pressedAt = {}, lastAt = {};
    z32s changes = 0;
};

constexpr z32s changedElements = 16;

// Each call begins with this: takes the contour as it is now, and forgets what was deleted.
zResult refresh(RvoContourCad2D* view);
zResult clearMarks(RvoContourCad2D* view); // and picks
RvoCad2DMarkPoint markOf(const PlaneContour& contour, z64s sample);
zArrayList* elementsOf(RvoContourCad2D* view); // those that the user selects from

// Runs the construction of a draw mode, if it has one.
zResult runConstruction(RvoContourCad2D* view, z32s mode);
