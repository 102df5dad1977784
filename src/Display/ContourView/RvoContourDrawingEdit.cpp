// The mouse on drawn dimensions: new ones follow it until they are put down, old ones can be moved.
#include "Display/ContourView/ContourElements.h"
#include "Display/ContourView/RvoContourDrawing.x.h"
#include "ElementTree/RVOElement.h"
#include "InfoManage/Features/RVOElementFeature.h"
#include "InfoManage/Items/SectionItem.h"
#include "MeasureFeature/RvoElemFeature.x.h"

namespace {

// The extra 8 gives 9 and tells the caller that a drawing was put down or an edit ended; a plain 1
// is success without that.
constexpr zResult nothingChanged = 1, listChanged = 1 | 8;

// 0 when the selection doesn't fit.
zResult build(RvoContourDrawing* drawing, const DimensionKind& kind) {
    RvoDrawingRecord& active = drawing->active;
    const auto items = itemsOf<RvoElementItem*>(drawing->selection);
    const bool fits = items.count >= kind.fewestItems && items.count <= kind.mostItems;
    // A kind that keeps the datum and needs two or more items can't start without one. It gives up
    // before the active record is touched, so a wrong selection costs neither the datum nor its
    // validity.
    const bool needsDatum = kind.keepsDatum && kind.fewestItems > 1;
    if (needsDatum && (!fits || !active.hasReference)) return 0; // the datum stays
    // Other kinds start from a blank record. Validity is cleared in both cases, so that after a
    // selection that doesn't fit, the cursor has nothing to place and a click puts nothing down.
    if (!kind.keepsDatum) active = {};
    active.isValid = 0;
    if (!fits) return 0;

    const RvoElementItem* const contour = drawing->activeItem.in(drawing->element);
    // The third value is a tenth of the view's height in whole pixels: top 0 and bottom 480 give
    // 48. The subtraction is done in 64 bits so that it can't overflow. The datum index is 0 when
    // there is no contour item or it was deleted.
    const DrawingSource source = {items, drawing->plane, z64f((z64s(drawing->bottom) - drawing->top) / 10),
                                  contour ? sectionItem::datumIndex.of(contour) : 0};
    active.isValid = kind.build(active, source, measuresOf(drawing));
    // The area mode counts as started even when its record isn't valid, so that SetDrawMode
    // doesn't fall back to zooming.
    return active.isValid || kind.mode == RvoDrawMode_Area;
}

}

zResult RvoContourDrawing_SetDrawMode(RvoContourDrawing* drawing, z32s mode) {
    CHECK(drawing);
    TRY(refresh(drawing));
    // The moved record is a copy, so dropping it leaves the list as it was. This must come before
    // build, which could otherwise take the copy's reference for a datum.
    if (drawing->edit == DrawingEdit::Moving) drawing->active = {};
    drawing->edit = mode == RvoDrawMode_Edit ? DrawingEdit::Waiting : DrawingEdit::None;
    drawing->editedIndex = -1;
    drawing->drawMode = mode;
    const DimensionKind* const kind = dimensionKind(mode);
    // A mode without a dimension kind has nothing to build and succeeds. When build gives 0, the
    // mode returns to zooming and the caller still gets the 0.
    const zResult status = kind ? build(drawing, *kind) : 1;
    if (status == 0) drawing->drawMode = RvoDrawMode_Zoom;
    return status;
}

zResult RvoContourDrawing_SetCursor(RvoContourDrawing* drawing, z32s x, z32s y) {
    CHECK(drawing);
    TRY(refresh(drawing));
    drawing->isMoved = true;
    // In edit mode the cursor mode stays as pickLabel set it, to the kind of the picked label.
    // Until a label is picked, nothing follows the mouse.
    if (drawing->drawMode != RvoDrawMode_Edit)
        drawing->cursorMode = drawing->drawMode;
    else if (drawing->edit != DrawingEdit::Moving)
        return 1;
    const DimensionKind* const kind = dimensionKind(drawing->cursorMode);
    RvoDrawingRecord& active = drawing->active;
    if (!kind || !active.isValid) return 1;

    const zPoint64f direction = toDouble(active.direction);
    const zPoint64f way =
        pixelFrameOf(drawing).toPlane(x, y) - toDouble(kind->name ? active.centre : active.referencePoint);
    // The way from the anchor to the mouse is split into a part along the direction and one across
    // it, positive to its right. With direction (1, 0), a way of (3, 4) gives 3 and -4.
    DrawingCursor cursor = {dot(way, direction), dot(way, {direction.y, -direction.x})};
    // Here the way itself sets the direction: (3, 4) gives the length 5 and the direction (0.6,
    // 0.8). A mouse exactly on the anchor has no direction, so the record keeps its last place.
    if (kind->usesDirection) {
        cursor = {lengthOf(way), 0, normalized(way)};
        if (!(cursor.along > 0)) return 1;
    }
    kind->place(active, cursor, measuresOf(drawing));
    return 1;
}

// ---- putting down what is new

namespace {

// The result that the drawing shows from now on.
zResult addFeature(RvoContourDrawing* drawing, const DimensionKind& kind) {
    RvoDrawingRecord& active = drawing->active;
    zText64 name;
    // The number is the count of features plus 2: with 3 in the list, the name ends in 5.
    TRY(zStrPrintf(name, sizeof name, "%s%d", kind.name, z32s(zArrayList_Count(drawing->features)) + 2));
    RvoElemFeature* feature = nullptr;
    TRY(RvoElement_AddElementFeature(drawing->element, &feature, name, kind.featureType, 0, 0, 0));
    if (!feature) return 1;
    setMeasured(*feature, active.label.value);
    // The ID is cut to 16 bits, so whoever looks for the feature must cut its ID in the same way,
    // as putBack does.
    active.featureId = z16s(feature->block.ID);
    const Items<RvoElementItem*> items = itemsOf<RvoElementItem*>(drawing->selection);
    active.turn = items.count > 0 && items[0] ? z32f(partTurnSince(*items[0])) : 0;
    for (RvoElementItem* item : items)
        if (item) TRY(linkFeature(feature, item));
    RvoElementItem* const contour = drawing->activeItem.in(drawing->element);
    // Without a contour the feature still stands, linked to the selected items alone, and no datum
    // is counted.
    if (!contour) return 1;
    z32s& nextDatum = sectionItem::datumIndex.in(contour->block);
    // The contour's counter moves on only when this record used its current value: 2 and 2 make it
    // 3, while a record with datum 1 leaves it at 2.
    if (active.hasReference && nextDatum == active.datumIndex) ++nextDatum;
    return linkFeature(feature, contour);
}

zResult putDown(RvoContourDrawing* drawing) {
    const DimensionKind* const kind = dimensionKind(drawing->active.label.kind);
    if (!drawing->active.isValid || !kind || !kind->name) return nothingChanged;
    // The feature comes first because addFeature writes its ID and the turn into the active
    // record, which is then added to the list. Without an element or a feature list, only the
    // drawing is added.
    if (drawing->element && drawing->features) TRY(addFeature(drawing, *kind));
    TRY(RvoContourDrawing_AddActiveDrawing(drawing));
    drawing->isMoved = false;
    return listChanged;
}

// ---- moving what is there

// Takes the drawing whose label is nearest.
zResult pickLabel(RvoContourDrawing* drawing, zPoint64f mouse) {
    const auto records = drawingsOf(drawing);
    // The reach starts at the contour's width plus height, 150 for 100 by 50, and shrinks to each
    // nearer label. Labels farther away can't be picked, and of two at the same distance the first
    // stays.
    z64f reach = z64f(drawing->high.x) - drawing->low.x + drawing->high.y - drawing->low.y;
    z32s found = -1, kind = 0;
    for (z32s i = 0; i < records.count; ++i) {
        const auto check = [&](const RvoDrawingLabel& label) {
            const z64f distance = lengthOf(mouse - toDouble(label.position));
            if (!(distance < reach)) return;
            reach = distance;
            found = i;
            kind = label.kind;
        };
        check(records[i].label);
        if (records[i].hasReference) check(records[i].referenceLabel);
    }
    drawing->editedIndex = found;
    // The edit is still waiting after a miss, so the next click can try again.
    if (found < 0) return 0;
    drawing->active = records[found];
    drawing->cursorMode = kind;
    drawing->isMoved = true;
    drawing->edit = DrawingEdit::Moving;
    return nothingChanged;
}

// A run may have renewed the value meanwhile. An angle that was moved to the next sector is the supplement.
zResult putBack(RvoContourDrawing* drawing, RvoDrawingRecord& record) {
    RvoDrawingRecord& moved = drawing->active;
    // Only a change between the old and new placement counts, as the listed value already fits the
    // old one. An angle of 30 becomes 150, and moving it back later gives 30 again.
    const bool isSupplement = record.label.kind == RvoDrawMode_Angle &&
                              hasSupplement(record.placement) != hasSupplement(moved.placement);
    moved.label.value = record.label.value;
    TRY(zStrCopy(moved.label.text, sizeof moved.label.text, record.label.text));
    if (isSupplement && !isMissing(record.label)) {
        showValue(moved.label, 180 - record.label.value);
        // The feature gets the same value as the label, so that the two don't disagree.
        for (RvoElemFeature* feature : itemsOf<RvoElemFeature*>(drawing->features))
            if (feature && z16s(feature->block.ID) == record.featureId &&
                feature->block.Type == RvoFeatureType_LineLineAngle)
                TRY(RvoElemFeature_SetValue(feature, moved.label.value));
    }
    // This comes last, because the steps above still read the old value, text, placement and ID
    // from the list's record.
    record = moved;
    return 1;
}

zResult endEdit(RvoContourDrawing* drawing) {
    const auto records = drawingsOf(drawing);
    const z32s index = drawing->editedIndex;
    // The list may have changed since the label was picked. The index must still be in range and
    // lead to the same feature ID, or the move is dropped rather than written over another
    // drawing.
    if (index >= 0 && index < records.count && records[index].featureId == drawing->active.featureId)
        TRY(putBack(drawing, records[index]));
    drawing->edit = DrawingEdit::None;
    drawing->editedIndex = -1;
    drawing->active = {};
    drawing->isMoved = false;
    drawing->drawMode = RvoDrawMode_Zoom;
    return listChanged;
}

}

zResult RvoContourDrawing_MouseUp(RvoContourDrawing* drawing, z32s x, z32s y) {
    CHECK(drawing);
    TRY(refresh(drawing));
    // The first click picks a label and the second ends the move. The second doesn't use its own
    // position: the drawing stays where SetCursor last placed it.
    if (drawing->drawMode == RvoDrawMode_Edit) {
        if (drawing->edit == DrawingEdit::Waiting)
            return pickLabel(drawing, pixelFrameOf(drawing).toPlane(x, y));
        return drawing->edit == DrawingEdit::Moving ? endEdit(drawing) : nothingChanged;
    }
    const DimensionKind* const kind = dimensionKind(drawing->drawMode);
    return kind && kind->name ? putDown(drawing) : nothingChanged;
}
