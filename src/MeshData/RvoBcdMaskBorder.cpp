// A surface item lists the facets along the border of a selection and the ring inside of them. The selection
// is everything that can be reached from the ring without crossing the outer corners of the border.
#include "MeshData/RvoBcdMaskBorder.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdView.h"
#include "Platform/Class.h"

namespace {

// The three arrays are views into the mesh itself, so the fill works in the mesh's own records and
// needs no storage of its own. Corners carry their state in X, facets in State.
struct Selection {
    Items<RvoBcdFacet> facets;
    Items<RvoBcdFacetDev> records; // State is above 0 where a facet has been reached
    Items<RvoBcdViewPoint> points; // X is one of these:
    enum : z32s { isOpen = 0, isReached = 1, isBarrier = 10 };

    // Must hold before stateOf is called, which follows the corner indices without a check of its
    // own.
    bool exists(z64s facet) const {
        return facet >= 0 && facet < records.count && isValid(facets[facet], z32s(points.count));
    }
    z32s& stateOf(z64s facet, z32s RvoBcdFacet::*corner) const { return points[facets[facet].*corner].X; }
};

Selection emptySelection(RvoGeomBcd* mesh) {
    Selection s = {
        facetsOf(mesh), {}, inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), mesh->Core->VertexCount)};
    s.records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(s.facets.count));
    for (RvoBcdViewPoint& point : s.points) point = {-1, Selection::isOpen, -1, -1, 0};
    // Clears what an earlier selection left; reach takes any other State as already visited and
    // would skip the facet.
    for (RvoBcdFacetDev& record : s.records) record.State = 0;
    return s;
}

// The border comes first: corners of both rows are open to the inside.
void addListed(const Selection& s, const z32s* listed, z32s borderCount, z32s count) {
    // Later entries overwrite the corners they share with earlier ones. With borderCount 2 and
    // count 5, entries 0 and 1 write 10 and entries 2 to 4 write 1, so a corner shared by entries
    // 1 and 3 ends as 1 and lets the fill start there.
    for (z32s i = 0; i < count; ++i) {
        if (!s.exists(listed[i])) continue;
        s.records[listed[i]].State = 1;
        for (const auto corner : facetCorners)
            s.stateOf(listed[i], corner) = i < borderCount ? Selection::isBarrier : Selection::isReached;
    }
}

// One reached corner is enough to enter a facet. Its open corners become reached but barriers
// stay, so corners 1, 0, 10 turn into 1, 1, 10, while 10, 10, 0 keeps the fill out. The index must
// lie within the records, as State is read first.
bool reach(const Selection& s, z64s facet) {
    if (s.records[facet].State != 0 || !s.exists(facet)) return false;
    bool isReached = false;
    for (const auto corner : facetCorners) isReached |= s.stateOf(facet, corner) == Selection::isReached;
    if (!isReached) return false;
    s.records[facet].State = 1;
    for (const auto corner : facetCorners)
        if (s.stateOf(facet, corner) == Selection::isOpen) s.stateOf(facet, corner) = Selection::isReached;
    return true;
}

// Sweeping up and then down lets the fill travel far in one pass whichever way the facet numbers
// run. It ends after a pass without change, or after 20 passes.
void fill(const Selection& s) {
    bool hasChanged = true;
    for (z32s pass = 0; pass < 20 && hasChanged; ++pass) {
        hasChanged = false;
        // The |= calls reach for every facet; a short-circuit || would stop doing so after the
        // first change.
        for (z64s i = 0; i < s.records.count; ++i) hasChanged |= reach(s, i);
        for (z64s i = s.records.count; i-- > 0;) hasChanged |= reach(s, i);
    }
}

// Returns the number of facets.
z32s mark(const Selection& s, z32u mark) {
    z32s count = 0;
    for (z64s i = 0; i < s.records.count; ++i) {
        // A facet that was never entered still belongs to the selection when none of its corners
        // is open, such as one lying between three barrier corners.
        bool isInside = s.exists(i);
        for (const auto corner : facetCorners)
            isInside = isInside && s.stateOf(i, corner) != Selection::isOpen;
        RvoBcdFacetDev& record = s.records[i];
        const bool isSelected = record.State != 0 || isInside;
        record.State = isSelected ? mark : 0;
        record.Value = isSelected ? 0 : -1;
        count += isSelected;
        // With a mark of 0 the selected facets are still counted and get the value 0, but the
        // vertices stay as emptySelection left them.
        if (!isSelected || mark == 0) continue;
        for (const auto corner : facetCorners) {
            RvoBcdViewPoint& point = s.points[s.facets[i].*corner];
            point.State = z32s(mark);
            point.Value = 0;
        }
    }
    return count;
}

}

zResult RvoGeomBcd_SetBorderMask(RvoGeomBcd* mesh, RvoElementItem* item, z32u markValue) {
    CHECK(mesh);
    if (!hasData(*mesh->Core) || !item) return 1;
    const Items<z32s> listed = itemsOf<z32s>(RvoElementItem_ExtraParams(item));
    const z32s borderCount = RvoElementItem_Sensitivity1(item), count = RvoElementItem_Sensitivity2(item);
    // Keeps the reads in addListed inside the list, since both counts come from the item and not
    // from the array.
    if (!listed.data || count > listed.count || borderCount > count) return 1;

    const Selection selection = emptySelection(mesh);
    addListed(selection, listed.data, borderCount, count);
    fill(selection);
    TRY(RvoElementItem_SetPixelCount(item, mark(selection, markValue)));
    const z32s mode = mesh->ViewImageMode;
    const bool showsMarks = mode == 0 || mode == RvoBcdImageMode_Values || mode == RvoBcdImageMode_Texture;
    // Only RvoBcdFlag_Marked changes the view, and only when the current mode wouldn't show the
    // marks.
    return markValue == RvoBcdFlag_Marked && !showsMarks ? RvoGeomBcd_SetViewImageMode(mesh, 0) : 1;
}
