// The definitions of items: one for each edit slot that an item offers, and for its extra parameters.
#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Definitions/RvoElemDefine.x.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Definitions/RVOElementDescribe.x.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "Platform/Class.h"

#include <array>

namespace {

// Some settings are listed only with the whole job, others only when the host edits a single item.
enum class Listed { Always, WithJob, Alone };

struct SlotBuilder {
    constexpr SlotBuilder() = default;
    constexpr SlotBuilder(zResult (*show_)(RvoElemDefine*, RvoElementItem*), Listed listed_ = Listed::Always)
        : listed(listed_), show(show_) {}
    constexpr SlotBuilder(zResult (*show_)(RvoElemDefine*, RvoElementItem*, const z32s*))
        : showInUnits(show_) {}
    constexpr SlotBuilder(zResult (*show_)(RvoElemDefine*, RvoElementItem*, z32s), RvoUnitSlot unit_,
                          Listed listed_ = Listed::Always)
        : listed(listed_), unit(unit_), showInUnit(show_) {}

    zResult operator()(RvoElemDefine* definition, RvoElementItem* item, RvoGlobalParams* params) const {
        if (show) return show(definition, item);
        if (showInUnit) return showInUnit(definition, item, RvoGlobalParams_UnitMode(params, unit));
        return showInUnits(definition, item, RvoGlobalParams_UnitType(params));
    }

    Listed listed = Listed::Always;
    RvoUnitSlot unit = RvoUnitSlot_None;
    zResult (*show)(RvoElemDefine*, RvoElementItem*) = nullptr;
    zResult (*showInUnit)(RvoElemDefine*, RvoElementItem*, z32s) = nullptr;
    // does nothing for slots without a setting
    zResult (*showInUnits)(RvoElemDefine*, RvoElementItem*, const z32s*) = RvoElemDefine_SetExtraItemValue;
};

#define SETTER(Name) RvoElemDefine_Set##Name
#define LENGTH(Name, ...)                                                                                    \
    { RvoElemDefine_Set##Name, RvoUnitSlot_Length __VA_OPT__(, ) __VA_ARGS__ }
#define ANGLE(Name, ...)                                                                                     \
    { RvoElemDefine_Set##Name, RvoUnitSlot_Angle __VA_OPT__(, ) __VA_ARGS__ }
// clang-format off
constexpr std::array<SlotBuilder, editSlotCount> builders = {{
    /*  0 */ {}, SETTER(ParameterEditItem), SETTER(ParameterReferenceCount), SETTER(Decision),
    /*  4 */ SETTER(Sensitivity1), SETTER(SearchMode), SETTER(DetectionMode), SETTER(StartAngle),
    /*  8 */ SETTER(Decision1), SETTER(Sensitivity2), SETTER(AngleMin), SETTER(AngleMax),
    /* 12 */ SETTER(AngleMaxCount), SETTER(SearchFilter), SETTER(Decision2), SETTER(Sensitivity3),
    /* 16 */ SETTER(Threshold), SETTER(LowThreshold), SETTER(HighThreshold), SETTER(Decision3),
    /* 20 */ SETTER(Decision4), SETTER(Sensitivity4), SETTER(FilterWidth), SETTER(SearchDetectionOrder),
    /* 24 */ SETTER(FilterMode), SETTER(FilterEnabled),
    /* 26 */ LENGTH(DimensionX), LENGTH(DimensionY), LENGTH(DimensionZ),
    /* 29 */ LENGTH(CoordinateX), LENGTH(CoordinateY), LENGTH(CoordinateZ),
    /* 32 */ ANGLE(CoordinateA), ANGLE(CoordinateB), ANGLE(CoordinateC),
    /* 35 */ LENGTH(Deviation), SETTER(DisplayMode), SETTER(DataSource), SETTER(ProfileMode),
    /* 39 */ SETTER(RefPixelCount), SETTER(RegionEditEnabled), SETTER(Region3d), {},
    /* 43 */ SETTER(Status), {}, {}, {},
    /* 47 */ {SETTER(SensorIndex), Listed::Alone}, {SETTER(AxisOrder), Listed::Alone}, SETTER(ParameterExtra),
    /* 50 */ LENGTH(ReferenceDimX, Listed::WithJob), LENGTH(ReferenceDimY, Listed::WithJob), LENGTH(ReferenceDimZ, Listed::WithJob),
    /* 53 */ LENGTH(ReferenceCoordX, Listed::WithJob), LENGTH(ReferenceCoordY, Listed::WithJob), LENGTH(ReferenceCoordZ, Listed::WithJob),
    /* 56 */ ANGLE(ReferenceCoordA, Listed::WithJob), ANGLE(ReferenceCoordB, Listed::WithJob), ANGLE(ReferenceCoordC, Listed::WithJob),
    /* 59 */ LENGTH(ReferenceDev, Listed::WithJob),
    /* 60 */ LENGTH(NominalDimX, Listed::WithJob), LENGTH(NominalDimY, Listed::WithJob), LENGTH(NominalDimZ, Listed::WithJob),
    /* 63 */ LENGTH(NominalCoordX), LENGTH(NominalCoordY), LENGTH(NominalCoordZ),
    /* 66 */ ANGLE(NominalCoordA), ANGLE(NominalCoordB), ANGLE(NominalCoordC),
    /* 69 */ LENGTH(VerifyIndicator, Listed::WithJob),
}};
// clang-format on

zResult addSlot(RvoElement* element, zArrayList* list, RvoElemDefine** added, RvoElementItem* item,
                z32s ident, z32s mode, Listed elsewhere) {
    CHECK(element);
    CHECK(item);
    Owned<RvoElemDefine> definition;
    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    RvoElemDefineParams& block = definition->block;
    block.Key = z16s(item->block.ID);
    block.Ident = ident;
    block.Visible = 1;
    block.Mode = z8u(mode);

    SlotBuilder show = ident >= 0 && ident < editSlotCount ? builders[size_t(ident)] : SlotBuilder();
    if (show.listed == elsewhere) show = {};
    TRY(show(definition, item, element->GlobalParams));
    block.Optional = 1;
    RvoElemDefine* made = definition;
    TRY(addDefinition(list, definition));
    if (added) *added = made;
    return 1;
}

// What the host can always edit of a single item: the geometry that items of its type have.
class Geometry {
public:
    explicit Geometry(RvoElementItem* item)
        : item_(item),
          dimension_(RvoElementItem_HasDimension(item)),
          position_(RvoElementItem_HasPosition(item)),
          direction_(RvoElementItem_HasDirection(item)),
          axes_(RvoElementItem_HasAxisDependence(item)),
          nominal_(RvoElementItem_HasNominalCoord(item)) {}

    bool has(z32s slot) const { return isOffered(slot) && RvoElementItem_EditItemReserved(item_, slot); }

private:
    z32s isOffered(z32s slot) const {
        if (slot >= editSlotDimensionX && slot < editSlotCoordinateX) return dimension_;
        if (slot >= editSlotCoordinateX && slot < editSlotCoordinateA) return position_;
        if (slot >= editSlotCoordinateA && slot <= editSlotCoordinateC) return direction_;
        if (slot == editSlotNominal) return nominal_;
        if (slot == editSlotAxisDependence) return axes_;
        return slot >= editSlotNominalCoordX && slot < editSlotVerifyIndicator && dimension_;
    }

    RvoElementItem* item_;
    z32s dimension_, position_, direction_, axes_, nominal_;
};

bool isShown(RvoElementItem* item, z32s flags) {
    if (flags & RvoEditSlot_Suppressed) return false;
    return flags & RvoEditSlot_ContentEnabled ||
           (flags & RvoEditSlot_Shown && RvoElementItem_ItemVisible(item));
}

}

zResult RvoElement_AddItemParameter(RvoElement* element, RvoElemDefine** definition, RvoElementItem* item,
                                    z32s ident, z32s mode) {
    CHECK(element);
    return addSlot(element, element->ElementMapIO->OrderMap, definition, item, ident, mode, Listed::Alone);
}

zResult RvoElement_AddItemDescribeParameter(RvoElement* element, zArrayList* list, RvoElemDefine** definition,
                                            RvoElementItem* item, z32s ident, z32s mode) {
    return addSlot(element, list, definition, item, ident, mode, Listed::WithJob);
}

zResult addItemSettings(RvoElement* element, RvoElementItem* item) {
    RvoElemDefine* added = nullptr;
    for (z32s slot = 0; slot < editSlotCount; ++slot) {
        const z32s flags = item->block.EditItemValue[slot];
        if (!(flags & (RvoEditSlot_Offered | RvoEditSlot_Suppressed | RvoEditSlot_ContentEnabled))) continue;
        TRY(RvoElement_AddItemParameter(element, &added, item, slot, flags));
        added->block.Visible = isShown(item, flags);
    }
    const z32s flags = item->block.EditItemValue[editSlotExtraParams];
    if (!flags) return 1;
    const z64s extraCount = zArrayList_Count(item->ExtraParams);
    for (z64s i = 0; i < extraCount; ++i) {
        TRY(RvoElement_AddItemParameter(element, &added, item, z32s(editSlotCount + i), RvoEditSlot_Offered));
        added->block.Visible = !(flags & RvoEditSlot_Suppressed) && RvoElementItem_ItemVisible(item) &&
                               RvoElementItem_ExtraDisplyed(item);
    }
    return 1;
}

zResult RvoElement_DescribeElementItem(RvoElement* element, zArrayList* list, RvoElementItem* item) {
    CHECK(element);
    if (!item) return 1;
    const Geometry geometry(item);
    for (z32s slot = 0; slot < editSlotCount; ++slot) {
        const z32s flags = item->block.EditItemValue[slot];
        const bool isForced = geometry.has(slot);
        if (!flags && !isForced) continue;
        RvoElemDefine* added = nullptr;
        TRY(RvoElement_AddItemDescribeParameter(element, list, &added, item, slot, flags));
        const bool isOffered = flags & (RvoEditSlot_Offered | RvoEditSlot_ContentEnabled) || isForced;
        if (flags & RvoEditSlot_Suppressed)
            added->block.Visible = 0;
        else if (isOffered)
            added->block.Visible = isShown(item, flags) || isForced;
    }
    return 1;
}
