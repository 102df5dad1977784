// The definitions of items: one for each edit slot that an item offers, and for its extra parameters.
#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Definitions/RVOElementDescribe.x.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "Platform/Class.h"

namespace {

// Reference values are listed only with the whole job, sensor and axes only when the host edits a single
// item.
bool isListed(z32s slot, bool withJob) {
    const bool isReference =
        (slot >= editSlotReferenceDimX && slot < editSlotNominalCoordX) || slot == editSlotVerifyIndicator;
    const bool isSource = slot == editSlotNominal || slot == editSlotAxisDependence;
    return withJob ? !isSource : !isReference;
}

zResult addSlot(RvoElement* element, zArrayList* list, RvoElemDefine** added, RvoElementItem* item,
                z32s ident, z32s mode, bool withJob) {
    CHECK(element, item);
    Owned<RvoElemDefine> definition;
    TRY(RvoElemDefine_Construct(definition.out(), nullptr));
    RvoElemDefineParams& block = definition->block;
    block.Key = z16s(item->block.ID);
    block.Ident = ident;
    block.Visible = 1;
    block.Mode = z8u(mode);

    RvoGlobalParams* const params = element->GlobalParams;
    const z32s* const units = RvoGlobalParams_UnitType(params);
    const ItemSetting* const setting = findItemSetting(ident);
    if (!setting)
        TRY(RvoElemDefine_SetExtraItemValue(definition, item, units));
    else if (isListed(ident, withJob))
        TRY(showItemSetting(definition, item, *setting, units,
                            RvoGlobalParams_UnitMode(params, setting->kind.unitSlot)));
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
    return addSlot(element, element->ElementMapIO->OrderMap, definition, item, ident, mode, true);
}

zResult RvoElement_AddItemDescribeParameter(RvoElement* element, zArrayList* list, RvoElemDefine** definition,
                                            RvoElementItem* item, z32s ident, z32s mode) {
    return addSlot(element, list, definition, item, ident, mode, false);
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
