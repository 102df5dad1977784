// The drawn dimensions from inside.
#pragma once

#include "Display/ContourView/DimensionKinds.h"
#include "Display/ContourView/RvoContourDrawing.h"
#include "InfoManage/Items/RvoElementItem.x.h"

#include <iterator>

// An item that its job may delete at any time. Items that the job's map didn't have are the host's affair.
class WatchedItem {
public:
    void set(RvoElementItem* item, RvoElement* job);
    // Null when the item was deleted.
    RvoElementItem* in(RvoElement* job);
    bool wasDeleted(RvoElement* job) { return item_ && !in(job); }

private:
    RvoElementItem* item_ = nullptr;
    z32s type_ = 0; // a new item may take the memory of a deleted one
    bool isOfJob_ = false;
};
// Takes out what neither the job nor the other list has.
void dropDeletedItems(zArrayList* selection, RvoElement* job, const zArrayList* others);

constexpr z32s mostDrawingLines = std::size(RvoDrawingRecord().lines);

// What is shown of one drawing, in pixels.
struct DrawingDisplay {
    z32s isShown = 0, hasReference = 0, lineCount = 0, referenceLineCount = 0;
    RvoDrawingLabel label, referenceLabel;
    RvoDrawingShape shape, referenceShape;
    RvoDrawingLine lines[mostDrawingLines], referenceLines[mostDrawingLines];
};

enum class DrawingEdit { None, Waiting, Moving }; // for a label to be picked; with the mouse

struct RvoContourDrawing : zObject {
    z32s drawMode = RvoDrawMode_Zoom;
    z32s cursorMode = RvoDrawMode_Zoom; // the kind of what follows the mouse
    RvoDrawingRecord active;
    bool isMoved = false; // by the mouse

    DrawingEdit edit = DrawingEdit::None;
    z32s editedIndex = -1;

    // ---- borrowed
    RvoElement* element = nullptr;
    zArrayList* selection = nullptr;
    zArrayList* features = nullptr;
    zArrayList* marks = nullptr;
    WatchedItem activeItem;
    WatchedItem listItem;               // whose records are shown; without one: ownList
    bool isViews = false;               // its view has made the selection, from the job and from:
    const zArrayList* others = nullptr; // the items of a mesh that isn't the job's

    Owned<zArrayList> ownList;
    RvoTransform3D plane = unitTransform;
    Owned<zArrayList> elementShapes, markers;

    // ---- the view
    z32s left = 0, top = 0, right = 0, bottom = 0;
    z32f offsetX = 0, offsetY = 0, scale = 1;
    zPoint32f low = {}, high = {}; // of the contour

    DrawingDisplay display;
};

// Each call begins with this: forgets what was deleted, and takes the contour's frame anew.
zResult refresh(RvoContourDrawing* drawing);
// Shows an empty list of its own.
zResult showNothing(RvoContourDrawing* drawing);

// The records that are drawn on a contour; none for an item with another list.
Items<RvoDrawingRecord> drawingsOn(const RvoElementItem& item);
Items<RvoDrawingRecord> drawingsOf(RvoContourDrawing* drawing);

// ---- between pixels and the plane

constexpr z32s middleOf(z32s low, z32s high) { return z32s((z64s(low) + high) / 2); }
struct PixelFrame {
    z32s centreX, centreY;
    z64f offsetX, offsetY, scale;

    zPoint32f toPixel(zPoint32f p) const {
        return {z32f(centreX + (p.x - offsetX) * scale), z32f(centreY - (p.y - offsetY) * scale)};
    }
    zPoint64f toPlane(z64f x, z64f y) const {
        return {offsetX + (x - centreX) / scale, offsetY - (y - centreY) / scale};
    }
};
PixelFrame pixelFrameOf(const RvoContourDrawing* drawing);
DrawingMeasures measuresOf(const RvoContourDrawing* drawing);
