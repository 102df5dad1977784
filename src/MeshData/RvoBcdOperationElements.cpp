// Operations on a whole mesh, as elements: curvature, smoothing, matching, deviation map.
#include "MeshData/RvoGeomBcdAdders.x.h"
#include "MeshData/RvoGeomBcdCreate.h"
#include "Platform/Class.h"

#include "ElementTree/RVOElemUtilities.h"

namespace {

// Decides which map the new item goes into and which settings and children addOperation gives it.
enum class Kind {
    Smoothing, // a new item with the level; the others go into the element map
    DeviationMap,
    Matching, // with a coordinate item
    FineMatching
};
// One row per command. The command is the key, as labels can repeat: two of the smoothing rows
// share theirs.
struct Operation {
    z32s command;
    Kind kind;
    const char* label;
    z32s limitedBy; // the command of an item that limits the matching
};
constexpr Operation operations[] = {
    {RvoCommand_MeshCurvature, Kind::Smoothing, "Mesh Curvature", 0},
    {RvoCommand_MeshSmooth, Kind::Smoothing, "Smooth Mesh Surface", 0},
    {RvoCommand_MeshVertexDistance, Kind::Smoothing, "Smooth Mesh Surface", 0},
    {RvoCommand_FineMatching, Kind::FineMatching, "Fine Matching", 0},
    {RvoCommand_FineMatchingInBox, Kind::FineMatching, "Fine Matching (BoundingBox)",
     RvoCommand_RegionBoundingBox},
    {RvoCommand_FineMatchingOfSegments, Kind::FineMatching, "Fine Matching (Segmentation)",
     RvoCommand_GroupSurfaces},
    {RvoCommand_DeviationMap, Kind::DeviationMap, "Deviation Map", 0},
    {RvoCommand_CoarseMatchingInBox, Kind::Matching, "Coarse Matching (BoundingBox)",
     RvoCommand_RegionBoundingBox},
    {RvoCommand_CoarseMatchingOfSegments, Kind::Matching, "Coarse Matching (Segmentation)",
     RvoCommand_GroupSurfaces},
    {RvoCommand_CoarseMatchingByPoints, Kind::Matching, "Coarse Matching (Pass Points)", 0},
};

// One call of a setter, with the flags of the edit slot that belongs to it. Values are z64f so
// that whole and fractional settings fit in the same table.
struct Setting {
    zResult (*set)(RvoElementItem*, z64f);
    z64f value;
    z32s slot, flags;
};
// Gives a setter for whole numbers the signature that Setting needs. Each setter makes its own
// instance, so a plain function pointer is enough; the fraction of the value is cut off.
template <zResult (*set)(RvoElementItem*, z32s)> zResult whole(RvoElementItem* item, z64f value) {
    return set(item, z32s(value));
}
// Flag sets for the edit slots, combined by bits: a slot with shown | result carries all three
// flags.
constexpr z32s result = RvoEditSlot_Reserved, shown = RvoEditSlot_Offered | RvoEditSlot_Shown;
constexpr Setting boxSettings[] = {
    {whole<RvoElementItem_SetSensitivity1>, -1, editSlotSensitivity1, shown},
    {whole<RvoElementItem_SetSensitivity2>, -1, editSlotSensitivity2, shown},
    {whole<RvoElementItem_SetSensitivity3>, -1, editSlotSensitivity3, shown},
    {RvoElementItem_SetLowThreshold, -1, editSlotLowThreshold, shown},
};
constexpr Setting fineMatchingSettings[] = {
    {whole<RvoElementItem_SetSensitivity1>, 100, editSlotSensitivity1, shown | result}, // iterations
    {whole<RvoElementItem_SetSensitivity2>, 0, editSlotSensitivity2, shown | result},
    {RvoElementItem_SetLowThreshold, 10, editSlotLowThreshold, shown | result}, // percent left out
    {RvoElementItem_SetDeviation, 0, editSlotDeviation, result},
};
// Stops at the first setter that fails; the settings made before it stay in the item.
template <z64u count> zResult apply(const Setting (&settings)[count], RvoElementItem* item) {
    for (const Setting& setting : settings) {
        TRY(setting.set(item, setting.value));
        TRY(RvoElementItem_SetEditItemValue(item, setting.slot, setting.flags));
    }
    return 1;
}

// The active element, when it is of the kind; else a new box.
zResult addLimit(RvoGeomBcd* mesh, RvoElementItem* operation, z32s command) {
    // An active element of the right command is shared with the operation as it is, and its
    // settings aren't touched.
    if (mesh->ActiveElement && RvoElementItem_Command(mesh->ActiveElement) == command)
        return RvoElementItem_AddChildItem(operation, mesh->ActiveElement);
    // Only a box can be made up here. A matching limited by surfaces goes on without a limit when
    // no such group is active.
    if (command != RvoCommand_RegionBoundingBox) return 1;
    RvoElementItem* box;
    TRY(addNewItem(mesh, RvoGeomBcd_ElementMap(mesh), &box, RvoItemType_Region, command, 1));
    zText64 label;
    TRY(RVOElemUtilities_CommandLabel(label, sizeof label, command, mesh->ElementCounter));
    TRY(RvoElementItem_SetLabel(box, label));
    TRY(apply(boxSettings, box));
    return RvoElementItem_AddChildItem(operation, box);
}

// Leaves the item as it was and still returns 1 when there is no element map for an operation that
// needs one, so the caller has to test the item and not just the result.
zResult addOperation(RvoGeomBcd* mesh, const Operation& operation, RvoElementItem** item) {
    const bool isSmoothing = operation.kind == Kind::Smoothing;
    zArrayList* elements = RvoGeomBcd_ElementMap(mesh);
    if (!elements && !isSmoothing) return 1;
    // The number in the label is the count before the new item is added: with 3 elements in the
    // map, the next one becomes "Deviation Map 3". Without a map the counter keeps its last value.
    if (elements) mesh->ElementCounter = z32s(zArrayList_Count(elements));
    zText64 label;
    TRY(zStrPrintf(label, sizeof label, "%s %d", operation.label, mesh->ElementCounter));
    // Smoothing items go into a map of their own and not among the lasting elements, which is why
    // they work without an element map.
    TRY(addNewItem(mesh, isSmoothing ? RvoGeomBcd_NewElementMap(mesh) : elements, item, RvoItemType_Transform,
                   operation.command, !isSmoothing));
    TRY(RvoElementItem_SetLabel(*item, label));
    if (isSmoothing) {
        TRY(RvoElementItem_SetSensitivity1(*item, mesh->SmoothLevel));
        return RvoElementItem_SetEditItemValue(*item, editSlotSensitivity1, shown);
    }
    // From here on only the two matching kinds remain; both end with a coordinate item as a child.
    if (operation.kind == Kind::DeviationMap) return 1;
    if (operation.kind == Kind::FineMatching) TRY(apply(fineMatchingSettings, *item));
    if (operation.limitedBy) TRY(addLimit(mesh, *item, operation.limitedBy));

    // The coordinate item is an element in its own right as well as a child of the matching, so it
    // is added to the element map first.
    RvoElementItem* coordinate;
    TRY(addNewItem(mesh, elements, &coordinate, RvoItemType_Coordinate, RvoCommand_SystemOfElement, 1));
    TRY(RvoElementItem_SetCoordinate(coordinate, RvoGeomCommon_ZeroTransformCoordinate()));
    return RvoElementItem_AddChildItem(*item, coordinate);
}

}

// A command that isn't in the table gives 1 and a null item, just like an operation that made
// nothing. The unnamed pointer is ignored.
zResult RvoGeomBcd_CreateTransformElement(RvoGeomBcd* mesh, RvoElementItem** item, void*, z32s command) {
    CHECK(mesh);
    if (!item) return zFailure_BadArgument;
    *item = nullptr;
    for (const Operation& operation : operations) {
        if (operation.command != command) continue;
        // Runs only once the command is known, so an unknown one leaves the map of new items
        // alone. It has to come before addOperation, which may put its item there.
        TRY(RvoElementMapIO_ClearNewItemMap(mesh->ElementMapIO.get()));
        RvoElementItem* made = nullptr;
        TRY(addOperation(mesh, operation, &made));
        // Both pointers change only after the whole operation has succeeded; on a failure the
        // caller's item stays null and NewElement keeps its old value.
        if (made) mesh->NewElement = *item = made;
    }
    return 1;
}
