// Which settings and results of an item the host sees.
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Utilities/Names/CodeRange.h"

#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/TransformItem.h"
#include "Platform/Class.h"

namespace {

// Null outside the slots.
z8u* slotOf(RvoElementItem* item, z32s slot) {
    return slot >= 0 && slot < editSlotCount ? &item->block.EditItemValue[slot] : nullptr;
}

z32s flagsOf(RvoElementItem* item, z32s slot, z32s mask) {
    CHECK(item);
    const z8u* flags = slotOf(item, slot);
    return flags ? *flags & mask : 0;
}

zResult setFlag(RvoElementItem* item, z32s slot, z8u flag, z32s on) {
    CHECK(item);
    if (z8u* flags = slotOf(item, slot)) *flags = z8u(on ? *flags | flag : *flags & ~flag);
    return 1;
}

}

z32s RvoElementItem_EditItemValue(RvoElementItem* item, z32s slot) { return flagsOf(item, slot, 0xFF); }
z32s RvoElementItem_OptionItemStatus(RvoElementItem* item, z32s slot) { return flagsOf(item, slot, 0xFF); }
z32s RvoElementItem_IsEditItemUsed(RvoElementItem* item, z32s slot) {
    return flagsOf(item, slot, RvoEditSlot_Offered);
}
z32s RvoElementItem_EditItemReserved(RvoElementItem* item, z32s slot) {
    return flagsOf(item, slot, RvoEditSlot_Reserved);
}
z32s RvoElementItem_IstOptionVisible(RvoElementItem* item, z32s slot) {
    return flagsOf(item, slot, offeredAndShown) == offeredAndShown;
}
z32s RvoElementItem_IsEditItemContentEnabled(RvoElementItem* item) {
    return flagsOf(item, editSlotChildren, RvoEditSlot_ContentEnabled);
}

zResult RvoElementItem_SetEditItemValue(RvoElementItem* item, z32s slot, z32s flags) {
    CHECK(item);
    if (z8u* stored = slotOf(item, slot)) *stored = z8u(flags);
    return 1;
}
zResult RvoElementItem_SetOptionItemStatus(RvoElementItem* item, z32s slot, z32s flags) {
    return RvoElementItem_SetEditItemValue(item, slot, flags);
}
zResult RvoElementItem_SetEditItemReserved(RvoElementItem* item, z32s slot, z32s on) {
    return setFlag(item, slot, RvoEditSlot_Reserved, on);
}
zResult RvoElementItem_SetEditItemContent(RvoElementItem* item, z32s on) {
    return setFlag(item, editSlotChildren, RvoEditSlot_ContentEnabled, on);
}
zResult RvoElementItem_SetRegionEditContent(RvoElementItem* item, z32s on) {
    return setFlag(item, editSlotRegion, RvoEditSlot_ContentEnabled, on);
}

zResult RvoElementItem_SetEditChildCount(RvoElementItem* item, z32s on) {
    return RvoElementItem_SetEditItemValue(item, editSlotRefItemCount, on ? offeredAndShown : 0);
}
z32s RvoElementItem_EditChildCountNotUsed(RvoElementItem* item) {
    CHECK(item);
    return item->block.EditItemValue[editSlotRefItemCount] == 0;
}

zResult RvoElementItem_ClearEditItems(RvoElementItem* item) {
    CHECK(item);
    for (z8u& flags : item->block.EditItemValue) flags = 0;
    return 1;
}

// ---- showing and hiding

zResult RvoElementItem_UpdateEditTable(RvoElementItem* item, z32s slot, z32s show) {
    return flagsOf(item, slot, RvoEditSlot_Offered) ? setFlag(item, slot, RvoEditSlot_Shown, show) : 1;
}

zResult RvoElementItem_ChangeEditItemVisibleStatus(RvoElementItem* item, z32s slot, z32s show) {
    const bool suppressed = flagsOf(item, slot, RvoEditSlot_Suppressed);
    return RvoElementItem_UpdateEditTable(item, slot, show && !suppressed);
}

zResult RvoElementItem_CheckRegion3dStatus(RvoElementItem* item) {
    CHECK(item);
    const z8u region = item->block.EditItemValue[editSlotRegion];
    if (item->block.Type != RvoItemType_Region || region & RvoEditSlot_Suppressed) return 1;
    constexpr z8u edited = offeredAndShown | RvoEditSlot_ContentEnabled;
    item->block.EditItemValue[editSlotBox] = (region & edited) == edited ? offeredAndShown : offered;
    return 1;
}

zResult RvoElementItem_CheckRegionGridVisibleStatus(RvoElementItem* item) {
    CHECK(item);
    constexpr z32s slots[] = {editSlotSensitivity1, editSlotSensitivity2, editSlotSensitivity3,
                              editSlotSensitivity4, editSlotLowThreshold, editSlotHighThreshold,
                              editSlotStartAngle,   editSlotAngleMin,     editSlotAngleMax,
                              editSlotFilterWidth};
    constexpr bool shown[][std::size(slots)] = {
        {},
        {1, 0, 0, 0, 1, 0, 0, 0, 0, 0}, // DetectionMode 1
        {0, 1, 0, 0, 0, 1, 0, 0, 0, 0},
        {1, 1, 0, 0, 1, 1, 0, 0, 0, 0},
        {0, 0, 1, 0, 0, 0, 1, 1, 0, 1},
        {0, 0, 0, 1, 0, 0, 1, 0, 1, 1},
    };
    z32s mode = item->block.DetectionMode;
    if (mode < 0 || mode >= z32s(std::size(shown)) ||
        !RvoElementItem_IstOptionVisible(item, editSlotDetectionMode))
        mode = 0;
    for (z64u i = 0; i < std::size(slots); ++i)
        TRY(RvoElementItem_ChangeEditItemVisibleStatus(item, slots[i], shown[mode][i]));
    return 1;
}

namespace {

bool isRelevantToCylinder(const RvoElementItemParams& block, z32s slot) {
    using namespace cylinderUnwrapItem;
    const z32s chosen = mode.in(block);
    switch (slot) {
    case referenceHeight.editSlot:
        return chosen > Plain;
    case nominalRadius.editSlot:
        return chosen == Cylinder && fineTuning.in(block) > 0;
    case valueCount.editSlot:
        return chosen >= Cylinder;
    case editSlotStartAngle:
    case editSlotLowThreshold:
        return chosen >= Cylinder && valueCount.in(block) > 0;
    case tolerance.editSlot:
        return fineTuning.in(block) > 0;
    case tolerances.editSlot:
    case outlierShare.editSlot:
        return chosen == Cylinder;
    default:
        return true;
    }
}

// Settings that matter only with certain values of others.
bool isRelevant(const RvoElementItemParams& block, z32s slot) {
    const bool visible = block.DescribeMode & RvoItemDescribe_Visible;
    if (block.Command == RvoCommand_MaskDrawn) switch (slot) {
        case editSlotMaxCount:
            return block.SearchMode == 2;
        case editSlotAngleMin:
        case editSlotAngleMax:
            return block.SearchMode == 5 || block.SearchMode == 6; // the rings
        default:
            return visible;
        }
    return block.Command == RvoCommand_CylinderUnwrap && visible ? isRelevantToCylinder(block, slot)
                                                                 : visible;
}

}

z32s RvoElementItem_CheckItemDisplayBit(RvoElementItem* item, z32s slot) {
    CHECK(item);
    const RvoElementItemParams& block = item->block;
    if (slot < 0) return 0;
    if (slot >= editSlotCount)
        return block.EditItemValue[editSlotExtraParams] & RvoEditSlot_Suppressed ? 0
                                                                                 : block.ExtraDisplyed.byte;
    const z8u flags = block.EditItemValue[slot];
    if (flags & RvoEditSlot_Suppressed || !isRelevant(block, slot)) return 0;
    return (flags & (RvoEditSlot_Shown | RvoEditSlot_ContentEnabled)) != 0;
}

// ---- what new items offer

namespace {

enum Axes : z8u { None = 0, X = 1, Y = 2, Z = 4, XY = X | Y, XZ = X | Z, XYZ = X | Y | Z };

// What an item has of another one that it refers to: nothing, or a status, a place and these.
struct ReferenceValues {
    bool isUsed = false;
    Axes dimension = None, direction = None;
    bool deviation = true;
};
struct DefaultOptions {
    RvoItemType type;
    bool editable;
    bool hasDataSource; // when the item's builder offers one
    ReferenceValues reference;
};
constexpr DefaultOptions defaultOptions[] = {
    {RvoItemType_Point, false, true, {true, XYZ, XYZ, false}},
    {RvoItemType_Line, false, true, {true, XYZ, XYZ}},
    {RvoItemType_Plane, false, false, {true, XYZ, XYZ}},
    {RvoItemType_Circle, true, true, {true, XYZ, XYZ}},
    {RvoItemType_Rectangle, true, true, {true, XYZ, XYZ}},
    {RvoItemType_StickMarker, true, true, {true, XYZ, XYZ}},
    {RvoItemType_Ellipse, true, true, {true, XY, XYZ}},
    {RvoItemType_Contour, false, true, {}},
    {RvoItemType_Edge, true, false, {}},
    {RvoItemType_Sphere, true, false, {true, X, None}},
    {RvoItemType_Cylinder, true, false, {true, XZ, XY}},
    {RvoItemType_Transform, false, false, {true, None, XYZ}},
    {RvoItemType_Surface, true, false, {}},
    {RvoItemType_Group, true, false, {}},
};

void setSlots(RvoElementItemParams& block, std::initializer_list<z32s> slots, z8u flags) {
    for (z32s slot : slots) block.EditItemValue[slot] = flags;
}

void offerReference(RvoElementItemParams& block, const ReferenceValues& values) {
    if (!values.isUsed) return;
    for (z32s i = 0; i < 3; ++i) {
        if (values.dimension >> i & 1) setSlots(block, {editSlotReferenceDimX + i}, offeredButHidden);
        setSlots(block, {editSlotReferenceCoordX + i}, offeredButHidden);
        if (values.direction >> i & 1) setSlots(block, {editSlotReferenceCoordX + 3 + i}, offeredButHidden);
    }
    setSlots(block, {editSlotStatus}, offeredButHidden);
    if (values.deviation) setSlots(block, {editSlotRefDev}, offeredButHidden);
    if (block.Type == RvoItemType_Point)
        setSlots(block,
                 {editSlotStartAngle, editSlotAngleMin, editSlotAngleMax, editSlotLowThreshold,
                  editSlotHighThreshold, editSlotDeviation, editSlotRefPixelCount},
                 offeredButHidden);
}

void offerRegion(RvoElementItemParams& block) {
    regionItem::isUsed.in(block) = 1;
    setSlots(block, {editSlotRegion, editSlotBox}, offeredAndShown);
    const z32s command = block.Command;
    if (command == RvoCommand_RegionMask || command == RvoCommand_RegionSingle ||
        command == RvoCommand_RegionOfInterest ||
        command == RvoCommand_RegionOfInterestSingle) { // masks and regions to choose
        setSlots(block, {regionItem::isUsed.editSlot}, offeredAndShown);
        setSlots(block, {editSlotRegion, editSlotBox}, shownWithDecision);
    }
    if (command == RvoCommand_RegionSegmented)
        setSlots(block, {editSlotRegion}, 0); // found by the segmentation
}

}

zResult RvoElementItem_SetDefaultOptions(RvoElementItem* item, z32s withReference) {
    CHECK(item);
    RvoElementItemParams& block = item->block;
    block.Status = 0;
    block.RefItemCount = 0;
    block.DataType = 0;
    TRY(RvoElementItem_SetItemUsed(item, 1));
    TRY(RvoElementItem_SetItemVisible(item, 1));

    if (block.Type == RvoItemType_Region) offerRegion(block);
    if (block.Type == RvoItemType_Edge)
        setSlots(block,
                 {editSlotSensitivity1, editSlotSearchMode, editSlotDetectionMode, editSlotFilter,
                  editSlotThreshold, editSlotDisplayMode, editSlotDataType},
                 offeredAndShown);
    if (block.Type == RvoItemType_Group && block.Command == RvoCommand_GroupSegmentation)
        setSlots(block,
                 {editSlotDecision, editSlotSensitivity1, editSlotSensitivity2, editSlotLowThreshold,
                  editSlotHighThreshold, editSlotFilterWidth},
                 offeredAndShown);

    const auto* options = std::ranges::find(defaultOptions, block.Type, &DefaultOptions::type);
    if (options == std::end(defaultOptions)) return 1;
    if (options->editable) block.DescribeMode |= RvoItemDescribe_Editable;
    const bool offersSource =
        block.EditDataSource || (block.Type == RvoItemType_Contour && withReference == 1);
    if (options->hasDataSource && offersSource) setSlots(block, {editSlotDataType}, offered);
    if (block.UseReference || withReference == 1) offerReference(block, options->reference);
    return 1;
}

// ---- what geometry an item yields

namespace {

struct Geometry {
    Axes dimension;
    bool position;
    Axes direction; // angles A, B and C
};
// Indexed by item type.
constexpr Geometry geometries[] = {
    {None, false, None}, // none
    {XYZ, true, XYZ},    // Region
    {None, true, None},  // Point
    {Z, true, XY},       // Line
    {X, true, XY},       // Circle
    {XYZ, true, XYZ},    // Ellipse
    {XYZ, true, XYZ},    // Rectangle
    {XYZ, true, XYZ},    // Contour
    {Z, true, XY},       // Edge
    {XYZ, true, XYZ},    // Plane
    {X, true, None},     // Sphere
    {XZ, true, XY},      // Cylinder
    {XYZ, true, XY},     // Cone
    {XYZ, false, None},  // Contour3D
    {None, false, None}, // Transform
    {XYZ, false, None},  // Surface
    {None, false, None}, // Volume
    {None, true, None},  // Group
    {None, false, None}, // Polynomial
    {None, true, XYZ},   // Coordinate
    {XZ, true, XY},      // StickMarker
    {XYZ, true, XYZ},    // Box
    {None, true, None},  // 22
    {None, true, None},  // Area
    {XYZ, true, XYZ},    // Pyramid
    {XYZ, true, XYZ},    // Checkerboard
    {XYZ, true, XY},     // BallBar
    {XYZ, true, XY},     // ConvexCone
    {XYZ, true, XY},     // ConcaveCone
    {None, true, None},  // Mask
    {XYZ, true, None},   // 30
};
constexpr Geometry otherGeometry = {None, true, None};
constexpr Geometry lineOnSurface = {X, true, Z}; // see lineOf

const Geometry& geometryOf(const RvoElementItemParams& block) {
    if (block.Command == RvoCommand_LineEdge) return lineOnSurface;
    const z32s type = block.Type;
    return type >= 0 && type < z32s(std::size(geometries)) ? geometries[type] : otherGeometry;
}

// Transforms and surfaces that have a pose, unlike others of their type.

bool hasPose(const RvoElementItemParams& block) {
    return (block.Type == RvoItemType_Transform && block.Command == RvoCommand_SingleView) ||
           (block.Type == RvoItemType_Surface &&
            (block.Command == RvoCommand_SurfaceUniform || block.Command == RvoCommand_SurfaceRaw));
}

void reserve(RvoElementItem* item, z32s firstSlot, Axes axes) {
    for (z32s i = 0; i < 3; ++i) setFlag(item, firstSlot + i, RvoEditSlot_Reserved, axes >> i & 1);
}

}

z32s RvoElementItem_HasPoint(RvoElementItem* item) {
    CHECK(item);
    return isOneOf(item->block.Type, {RvoItemType_Point, RvoItemType_Circle, RvoItemType_Ellipse,
                                      RvoItemType_Sphere, RvoItemType_StickMarker});
}

z32s RvoElementItem_HasLine(RvoElementItem* item) {
    CHECK(item);
    return isOneOf(item->block.Type, {RvoItemType_Line, RvoItemType_Cylinder});
}

z32s RvoElementItem_HasPlane(RvoElementItem* item) {
    CHECK(item);
    return isOneOf(item->block.Type, {RvoItemType_Circle, RvoItemType_Ellipse, RvoItemType_Rectangle,
                                      RvoItemType_Contour, RvoItemType_Plane});
}

// A single view lists its dimensions X and Z, but has none to measure.
z32s RvoElementItem_HasDimension(RvoElementItem* item) {
    CHECK(item);
    const RvoElementItemParams& block = item->block;
    const Axes axes = geometryOf(block).dimension;
    reserve(item, editSlotDimensionX, block.Type == RvoItemType_Transform && hasPose(block) ? XZ : axes);
    return axes != None;
}

z32s RvoElementItem_HasPosition(RvoElementItem* item) {
    CHECK(item);
    const bool has = geometryOf(item->block).position || hasPose(item->block);
    reserve(item, editSlotCoordinateX, has ? XYZ : None);
    return has;
}

z32s RvoElementItem_HasDirection(RvoElementItem* item) {
    CHECK(item);
    Axes axes = geometryOf(item->block).direction;
    if (axes == None && isOneOf(item->block.Command,
                                {RvoCommand_SingleView, RvoCommand_SurfaceUniform, RvoCommand_SurfaceRaw}))
        axes = XYZ;
    reserve(item, editSlotCoordinateA, axes);
    return axes != None;
}

z32s RvoElementItem_HasNominalCoord(RvoElementItem* item) {
    CHECK(item);
    if (!isOneOf(item->block.Command, {RvoCommand_ContourSensorProfile, RvoCommand_ContourProfileImport,
                                       RvoCommand_ContourProfileExport, RvoCommand_SurfaceUniform,
                                       RvoCommand_SurfaceRaw, RvoCommand_SystemSensorPose}))
        return 0;
    for (z32s i = 0; i < 6; ++i) setFlag(item, editSlotNominalCoordX + i, RvoEditSlot_Reserved, 1);
    setFlag(item, editSlotNominal, RvoEditSlot_Reserved, 1);
    return 1;
}

z32s RvoElementItem_HasAxisDependence(RvoElementItem* item) {
    CHECK(item);
    const bool depends =
        isOneOf(item->block.Type, {RvoItemType_Line, RvoItemType_Plane, RvoItemType_Sphere,
                                   RvoItemType_Cylinder, RvoItemType_Cone, RvoItemType_Contour3D,
                                   RvoItemType_Box, RvoItemType_Pyramid, RvoItemType_Checkerboard});
    setFlag(item, editSlotAxisDependence, RvoEditSlot_Reserved, depends);
    return depends;
}
