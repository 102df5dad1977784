// What the user makes of his marks, picks and selected elements. New elements are children of the contour, or
// of those that need them; they keep what they are made of as references, and are measured again by that.
#include "Display/ContourView/ContourElements.h"
#include "Display/ContourView/ContourFits.h"
#include "Display/ContourView/PartMove.h"
#include "Display/ContourView/RvoContourCad2D.x.h"
#include "ElementTree/RVOElement.h"
#include "InfoManage/Items/SectionItem.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Names/RVOElemUtilities.h"

#include <cmath>

namespace {

using Stretches = std::span<const ContourStretch>;

// Each public method is one construction: it measures ElementValues, has add() make an element
// from them, and ties that to its sources with link() or setMarkingPoints(). Selection, marks and
// picks are read from the view while it runs. Among the results 1 means done, 0 that the input
// doesn't do, and a negative one is a failure.
class Construction {
public:
    // The plane is taken once, so points made during a run all lie in the same frame.
    Construction(RvoContourCad2D* view, RvoElementItem* item)
        : view_(view), item_(item), plane_(view->contour.plane()) {}

    zResult touchPoints() {
        TRY(setTouchPoints(false));
        return clearMarks(view_);
    }

    zResult circleCentres() {
        Buffer<RvoElementItem*> circles;
        TRY(findSelected(RvoItemType_Circle, circles));
        for (RvoElementItem* circle : circles) {
            // The centre is the circle's own coordinate, so nothing is measured; the circle
            // becomes the point's reference.
            ElementValues values = {.coordinate = circle->block.Coordinate};
            RvoElementItem* made = nullptr;
            TRY(add(RvoCommand_PointCircleCenter, values, false, &made));
            TRY(link(made, {&circle, 1}));
        }
        return 1;
    }

    // Of the selected lines, or else of those through the first picks.
    zResult intersection() {
        // When the first pick already takes up all stretches, there is one pick or none, which
        // can't give two lines.
        if (intersectSelected() == 1 || firstPick(picks()).size() == picks().size()) return 1;
        TRY(RvoContourCad2D_ClearActiveElements(view_));
        // The new lines go into the emptied selection, where intersectSelected finds them. With
        // more than two picks each gets its line, but only the first two are intersected.
        TRY(linePerPick(true));
        const zResult status = intersectSelected();
        return status < 0 ? status : 1;
    }

    // All picks together give one line here, whereas lineFromEachPick gives one for each of them.
    zResult lineFromPicks() { return fromAllPicks(RvoCommand_LineFromContours, measureLine); }
    zResult circleFromPicks() { return fromAllPicks(RvoCommand_CircleFromContour, measureCircle); }
    zResult lineFromEachPick() { return linePerPick(false); }

    zResult lineThroughPoints() { return afterTouchPoints(&Construction::connectSelected); }
    zResult circleThroughPoints() {
        TRY(afterTouchPoints(&Construction::encircleSelected));
        // When the selection was enough, afterTouchPoints has left the marks as they were, so they
        // are cleared here.
        return clearMarks(view_);
    }

    zResult perpendicular() {
        Buffer<RvoElementItem*> lines, points;
        TRY(findSelected(RvoItemType_Line, lines));
        TRY(findSelected(RvoItemType_Point, points));
        // Further lines and points in the selection are ignored, and without one of each nothing
        // happens.
        if (lines.empty() || points.empty()) return 1;
        ElementValues values;
        const zResult status = measurePerpendicular(*lines[0], *points[0], &values);
        if (status != 1) return status < 0 ? status : 1;
        RvoElementItem* sources[] = {lines[0], points[0]};
        RvoElementItem* made = nullptr;
        TRY(add(RvoCommand_LinePointNormalToLine, values, false, &made));
        return link(made, sources);
    }

    // The drawing that follows shows the selection.
    zResult area() {
        if (view_->picks.empty()) return 1;
        ElementValues values;
        // Only the first pick counts, with all its stretches.
        const Stretches pick = firstPick(picks());
        const zResult status = measureArea(view_->contour, pick, &values);
        if (status < 0) return status;
        if (status == 1) {
            // The area replaces the selection, so that it is the only element in it. If none could
            // be measured, the selection stays and just the marks go.
            TRY(RvoContourCad2D_ClearActiveElements(view_));
            RvoElementItem* made = nullptr;
            TRY(add(RvoCommand_ContourArea, values, true, &made));
            TRY(setMarkingPoints(made, pick));
        }
        return clearMarks(view_);
    }

private:
    // ---- elements

    // A child of the contour, or an element of the selection. `made` stays null when the job takes no more.
    zResult add(z32s command, const ElementValues& values, bool isSelected, RvoElementItem** made,
                RvoElementItem* parent = nullptr) {
        // Commands are numbered in blocks of commandsPerType, so whole division gives the type:
        // command 1203 would belong to type 2.
        const z32s type = command / commandsPerType;
        zText64 title, label;
        TRY(RVOElemUtilities_SetDefaultItemTitle(title, sizeof title, nullptr, type));
        // The label is formed with the number of elements there are before this one is added.
        TRY(RVOElemUtilities_SetItemLabel(nullptr, title, label, sizeof label,
                                          z32s(zArrayList_Count(elementsOf(view_)))));
        TRY(RvoElement_AddElementItem(view_->element, made, label, type));
        RvoElementItem* const item = *made;
        // No element is no failure here, so callers have to check `made` before they use it.
        if (!item) return 1;
        if (!parent) parent = item_;
        TRY(RvoElementItem_SetCommand(item, command));
        TRY(RvoElementItem_SetParentID(item, parent->block.ID));
        TRY(RvoElementItem_SetParentItem(item, parent));
        values.write(item);
        TRY(RvoElementItem_SetMeasureStatus(item, 1));
        TRY(RvoElementItem_SetDisplayStatus(item, 1));
        view_->changes |= changedElements;
        // A selected element has its parent set as well, but isn't put among the parent's
        // children. The list holds pointers, hence the address of one.
        return isSelected ? zArrayList_Add(view_->selection, &item)
                          : RvoElementItem_AddChildItem(parent, item);
    }

    // Sources become children of the new element in the order given; for a perpendicular that is
    // the line, then the point.
    static zResult link(RvoElementItem* made, std::span<RvoElementItem* const> sources) {
        if (!made) return 1;
        for (RvoElementItem* source : sources) TRY(RvoElementItem_AddChildItem(made, source));
        return 1;
    }

    zResult addOnContour(z32s command, z64s sample, bool isSelected, RvoElementItem** made,
                         RvoElementItem* parent = nullptr) {
        // Place and normal both come from the sample, so `sample` must be a valid index into the
        // contour's samples.
        const RvoProfilePoint& p = view_->contour.samples[sample];
        return add(command, pointInPlane(plane_, placeOf(p), {p.nx, p.ny}), isSelected, made, parent);
    }

    zResult setTouchPoints(bool isSelected) {
        for (const RvoCad2DMarkPoint& mark : itemsOf<RvoCad2DMarkPoint>(view_->marks.get())) {
            RvoElementItem* made = nullptr;
            TRY(addOnContour(RvoCommand_PointOnContour, mark.sample, isSelected, &made));
            if (!made) continue;
            // The element's coordinate is that of the sample; the mark's own place and direction
            // are kept beside it. The stretch below is a single sample long.
            TouchPlace{{mark.x, mark.y}, {mark.nx, mark.ny}}.keep(made);
            TRY(keepContour(made, {mark.sample, mark.sample, mark.segment}));
        }
        return 1;
    }

    // Everything that was there tells the next part's place, and which of several things this one is.
    zResult keepContour(RvoElementItem* point, const ContourStretch& stretch) {
        const PlaneContour& contour = view_->contour;
        TRY(findLookalike(contour, stretch, &contourPoint::lookalike.in(point->block)));
        Buffer<RvoProfilePoint> few;
        // A thinned copy is stored with the point, so it doesn't depend on the view's samples
        // later. FrameTurn has to turn such copies too when the contour's frame changes.
        TRY(thinOut({contour.samples.data, contour.samples.count}, mostTaughtSamples, few));
        TRY(RvoElementItem_CreateExtraType(point, RvoItemDataType_ProfilePoint, z32s(few.size())));
        for (const RvoProfilePoint& p : few) TRY(zArrayList_Add(point->ExtraParams, &p));
        return 1;
    }

    // Hidden points at the ends of each pick find it again on the next part.
    zResult setMarkingPoints(RvoElementItem* element, Stretches picks) {
        if (!element) return 1;
        for (Stretches pick = firstPick(picks); !pick.empty(); pick = nextPick(picks, pick)) {
            // From the start of the first stretch to the end of the last one: stretches 10 to 40
            // and 55 to 90 of one pick give points at 10 and 90. The segment is that of the first.
            const ContourStretch all = {pick.front().first, pick.back().last, pick.front().segment};
            for (const auto& [command, sample] : {std::pair(RvoCommand_PointContourStart, all.first),
                                                  std::pair(RvoCommand_PointContourEnd, all.last)}) {
                RvoElementItem* made = nullptr;
                TRY(addOnContour(command, sample, false, &made, element));
                if (!made) continue;
                // The start keeps the contour for the whole pick, so the end needs no second copy.
                if (command == RvoCommand_PointContourStart) TRY(keepContour(made, all));
                TRY(RvoElementItem_SetDisplayStatus(made, 0));
            }
        }
        return 1;
    }

    // ---- from picks

    using Measure = zResult (*)(const PlaneContour&, Stretches, ElementValues*);

    // A view into the list of the view, not a copy: the marks may be cleared only after the last
    // use of it.
    Stretches picks() const { return {view_->picks.data(), z64u(view_->picks.size())}; }
    // A pick has more than one stretch where it leads over gaps.
    static Stretches firstPick(Stretches picks) {
        // Adds stretches as long as the last one goes on. With goesOn true, false, false the first
        // pick has two stretches and the next one has one. No stretches give an empty pick, which
        // ends the loops over picks.
        z64u count = picks.empty() ? 0 : 1;
        while (count > 0 && count < picks.size() && picks[count - 1].goesOn) ++count;
        return picks.first(count);
    }
    // `pick` must be a part of `picks`, as the rest is found by its address.
    static Stretches nextPick(Stretches picks, Stretches pick) {
        return firstPick({pick.data() + pick.size(), picks.data() + picks.size()});
    }

    zResult fromPicks(z32s command, Measure measure, Stretches picks, bool isSelected) {
        ElementValues values;
        const zResult status = measure(view_->contour, picks, &values);
        // When nothing can be measured no element is made, but the caller goes on, for example
        // with the next pick.
        if (status != 1) return status < 0 ? status : 1;
        RvoElementItem* made = nullptr;
        TRY(add(command, values, isSelected, &made));
        return setMarkingPoints(made, picks);
    }
    zResult fromAllPicks(z32s command, Measure measure) {
        TRY(fromPicks(command, measure, picks(), false));
        return clearMarks(view_);
    }
    zResult linePerPick(bool isSelected) {
        for (Stretches pick = firstPick(picks()); !pick.empty(); pick = nextPick(picks(), pick))
            TRY(fromPicks(RvoCommand_LineFromContour, measureLine, pick, isSelected));
        // Cleared after the loop, because `pick` refers to the view's list until then.
        return clearMarks(view_);
    }

    // ---- from selected elements. 0 when they don't do.

    zResult findSelected(z32s type, Buffer<RvoElementItem*>& found) const {
        // The order of the selection is kept, and it decides which elements are used where only
        // the first ones count.
        for (RvoElementItem* item : itemsOf<RvoElementItem*>(view_->selection.get()))
            if (item && item->block.Type == type) TRY(found.append(item));
        return 1;
    }

    zResult intersectSelected() {
        Buffer<RvoElementItem*> lines;
        TRY(findSelected(RvoItemType_Line, lines));
        // 0 lets intersection() fall back on the picks.
        if (lines.size() < 2) return 0;
        ElementValues values;
        TRY(RvoGeomMath_SectionPoint_LineLine(&values.coordinate, lineOf(*lines[0]).coordinate,
                                              lineOf(*lines[1]).coordinate));
        // Only the two lines that were intersected become references, even if more are selected.
        return addFrom(RvoCommand_PointLineLine, values, {lines.data(), 2});
    }
    zResult connectSelected() {
        Buffer<RvoElementItem*> points;
        TRY(findSelected(RvoItemType_Point, points));
        // 0 makes afterTouchPoints try again with the marks.
        if (points.size() < 2) return 0;
        ElementValues values;
        TRY(measureLineThrough(*points[0], *points[1], &values));
        return addFrom(RvoCommand_LineTwoPoints, values, {points.data(), 2});
    }
    zResult encircleSelected() {
        Buffer<RvoElementItem*> points;
        TRY(findSelected(RvoItemType_Point, points));
        ElementValues values;
        TRY(measureCircleThrough({points.data(), points.size()}, plane_, &values));
        // Unlike a line, the circle uses all selected points, and all of them become its
        // references.
        return addFrom(RvoCommand_CircleFromPoints, values, {points.data(), z64u(points.size())});
    }
    zResult addFrom(z32s command, const ElementValues& values, std::span<RvoElementItem* const> sources) {
        RvoElementItem* made = nullptr;
        TRY(add(command, values, false, &made));
        return link(made, sources);
    }

    // Tries the selection, then touch points at the marks.
    zResult afterTouchPoints(zResult (Construction::*construct)()) {
        zResult status = (this->*construct)();
        // Either the element is made or something failed; only 0 leads on to the marks.
        if (status != 0) return status;
        TRY(RvoContourCad2D_ClearActiveElements(view_));
        // The old selection is emptied first, or its points would mix with the new ones. The marks
        // are cleared after this, since the touch points are made from them.
        TRY(setTouchPoints(true));
        TRY(clearMarks(view_));
        status = (this->*construct)();
        // If the marks don't do either, that is no failure, and the touch points made from them
        // remain.
        return status < 0 ? status : 1;
    }

    static constexpr z32s commandsPerType = 500;

    RvoContourCad2D* view_;
    RvoElementItem* item_; // the contour
    RvoTransform3D plane_;
};

// ---- the frame of the contour

// Everything that lies in the frame of a contour follows it.
class FrameTurn {
public:
    // Lays a direction along x, or a steep one along y.
    FrameTurn(zPoint64f direction) {
        // The direction must have length 1, or the contour would be scaled. For (0.6, 0.8), which
        // is steep, x_ becomes (0.8, -0.6), and the line itself then runs along (0, 1).
        const bool isSteep = std::abs(direction.y) > std::abs(direction.x);
        x_ = isSteep ? zPoint64f{direction.y, -direction.x} : direction;
    }
    void turn(Items<RvoProfilePoint> points) const {
        for (RvoProfilePoint& p : points) {
            // Normals are turned but not shifted. centreOn has to run before, as the centre is 0
            // until then.
            const zPoint64f place = inner({p.x, p.y}) - centre_, normal = inner({p.nx, p.ny});
            p.x = z32f(place.x);
            p.y = z32f(place.y);
            p.nx = z32f(normal.x);
            p.ny = z32f(normal.y);
        }
    }
    // Puts the middle of the samples at the origin. Gives their extents.
    zPoint64f centreOn(Items<RvoProfilePoint> points) {
        constexpr z64f far = 3e38; // about the largest 32-bit float: all samples lie nearer
        zPoint64f low = {far, far}, high = {-far, -far};
        for (const RvoProfilePoint& p : points) {
            // Samples with a negative segment don't count for the extents, though turn() moves
            // them like the others.
            if (p.segment < 0) continue;
            const zPoint64f place = inner({p.x, p.y});
            low = {std::min(low.x, place.x), std::min(low.y, place.y)};
            high = {std::max(high.x, place.x), std::max(high.y, place.y)};
        }
        // The centre is given along the new axes. Corners (-2, 1) and (6, 5) give the centre (2,
        // 3) and the size (8, 4). When no sample counts, the centre is 0 and the size negative, so
        // enlargeRegion enlarges nothing.
        centre_ = 0.5 * (low + high);
        return high - low;
    }
    void turn(TouchPlace& touch) const { touch = {inner(touch.place) - centre_, inner(touch.direction)}; }
    // From the new frame to the old one.
    RvoTransform3D transform() const {
        // The centre is known along the new axes, so it is put together from them to get the
        // origin in the old frame.
        const zPoint64f origin = centre_.x * x_ + centre_.y * zPoint64f{-x_.y, x_.x};
        // Three rows of four: the new axes stand in the columns, the origin in the last one. It
        // undoes turn(), and the height above the plane stays.
        return {x_.x, -x_.y, 0, origin.x, x_.y, x_.x, 0, origin.y, 0, 0, 1, 0};
    }

private:
    // The parts along x_ and along the axis at a right angle to it.
    zPoint64f inner(zPoint64f p) const { return {dot(x_, p), cross(x_, p)}; }

    zPoint64f x_, centre_ = {};
};

// The next section has to hold the whole contour, and its template the same grid.
void enlargeRegion(RvoElementItemParams& block, zPoint64f size) {
    // The region only grows, as a smaller one could cut off what it held before.
    block.Dimension.x = std::max(block.Dimension.x, size.x);
    block.Dimension.y = std::max(block.Dimension.y, size.y);
    z64f& cell = sectionItem::spacing.in(block);
    // Without a positive spacing there is no grid to adapt.
    if (!(cell > 0)) return;
    z32s &columns = sectionItem::columns.in(block), &rows = sectionItem::rows.in(block);
    constexpr z64f margin = 20; // cells
    // With cells of 0.1, 100 columns and a contour 12 wide, this is the larger of 10 and 13.2 + 2,
    // so 15.2, and 152 columns follow.
    const z64f width = std::max(cell * columns, 1.1 * size.x + margin * cell);
    const z64f height = std::max(cell * rows, 1.1 * size.y + margin * cell);
    // Cells get coarser only where a side would need more than mostCells, and then for both sides.
    // Width and height are worked out before, with the old spacing.
    cell = std::max({cell, width / sectionItem::mostCells, height / sectionItem::mostCells});
    columns = toInt32(std::round(width / cell));
    rows = toInt32(std::round(height / cell));
}

Items<RvoProfilePoint> referenceOf(const RvoElementItem& item) {
    const ContainerItems points = itemsInside(item.ReferenceProfileData);
    // Data with items of another size can't be read as samples; an empty result leaves them
    // unturned.
    if (points.itemSize != sizeof(RvoProfilePoint)) return {};
    return {static_cast<RvoProfilePoint*>(points.data), points.count};
}

// Turns the contour's frame along the picked line, without moving anything in space.
zResult align(RvoContourCad2D* view, RvoElementItem* item) {
    ContourPoints points;
    for (const ContourStretch& pick : view->picks) TRY(points.add(view->contour, pick));
    ContourLine line;
    const zResult status = fitLine(points, &line);
    // No line fits the picks: nothing has been changed yet, and it is no failure.
    if (status == 0) return 1;
    TRY(status);
    // The old plane, needed below to read the touch places and to work out the new coordinate.
    const RvoTransform3D plane = view->contour.plane();
    FrameTurn turn(line.direction);
    // This sets the centre that all later turns subtract, so it must come before them and before
    // the samples themselves are turned.
    enlargeRegion(item->block, turn.centreOn(view->contour.samples));
    for (RvoElementItem* element : itemsOf<RvoElementItem*>(elementsOf(view))) {
        // Only what depends on this contour lies in its frame.
        if (!element || !isAbove(item, element)) continue;
        turn.turn(contourPoint::contourOf(*element));
        if (element->block.Command != RvoCommand_PointOnContour) continue;
        // Read with the old plane, turned, and written back, so that it fits the turned samples.
        TouchPlace touch = TouchPlace::of(element, plane);
        turn.turn(touch);
        touch.keep(element);
    }
    turn.turn(view->contour.samples);
    turn.turn(referenceOf(*item));
    const RvoTransform3D moved = turn.transform();
    // `moved` leads from the new frame to the old one and `plane` from there into space, so turned
    // samples end up where they were.
    item->block.Coordinate = RvoGeomCommon_CoordinateParams(plane * moved);
    return RvoContourDrawing_UpdateDimensionParams(view->drawing, &moved);
}

// Links a drawing mode to its method. Align is missing because it changes the contour's frame and
// makes no element.
constexpr struct {
    z32s mode;
    zResult (Construction::*run)();
} constructions[] = {
    {RvoDrawMode_TouchPoints, &Construction::touchPoints},
    {RvoDrawMode_CircleCentres, &Construction::circleCentres},
    {RvoDrawMode_Intersection, &Construction::intersection},
    {RvoDrawMode_LineFromPicks, &Construction::lineFromPicks},
    {RvoDrawMode_LineFromEachPick, &Construction::lineFromEachPick},
    {RvoDrawMode_CircleFromPicks, &Construction::circleFromPicks},
    {RvoDrawMode_LineThroughPoints, &Construction::lineThroughPoints},
    {RvoDrawMode_Perpendicular, &Construction::perpendicular},
    {RvoDrawMode_CircleThroughPoints, &Construction::circleThroughPoints},
    {RvoDrawMode_Area, &Construction::area},
};

}

zResult runConstruction(RvoContourCad2D* view, z32s mode) {
    RvoElementItem* const item = view->shown.in(view->element);
    if (mode == RvoDrawMode_Align) {
        if (item) TRY(align(view, item));
        // The marks go even when no contour is shown. They belong to the old frame once it has
        // been turned.
        TRY(clearMarks(view));
        return RvoContourCad2D_SetOptimalZoom(view);
    }
    // A mode that isn't in the table, or a view without a contour, does nothing and counts as
    // success.
    for (const auto& [own, run] : constructions)
        if (own == mode && item && view->element) return (Construction(view, item).*run)();
    return 1;
}
