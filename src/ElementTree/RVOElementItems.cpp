// Items as hosts reach them: by position and by name, and the calls that change all of them.
#include "ElementTree/RVOElement.x.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Definitions/RVOElementToolInfo.x.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "Platform/Class.h"

#include <cstring>

namespace {

Items<RvoElementItem*> itemsOfJob(RvoElement* element) { return itemsIn(element->ElementMapIO->ElementMap); }

zResult refuseIndex(RvoElement* element, z32s index) {
    CHECK(element);
    return refuseCall(element->GlobalParams, "The job has no item %d: it has %d, from 0 on.", index,
                      RvoElement_Count(element));
}

}

z32s RvoElement_Count(RvoElement* element) {
    CHECK(element);
    return z32s(itemsOfJob(element).count);
}

z32s RvoElement_ItemCount(RvoElement* element, z32s itemType) {
    CHECK(element);
    z32s count = 0;
    for (const RvoElementItem* item : itemsOfJob(element)) count += item && item->block.Type == itemType;
    return count;
}

RvoElementItem* RvoElement_FindElemetItemIndex(RvoElement* element, z32s index) {
    CHECK(element);
    return itemAt(itemsOfJob(element), index);
}

RvoElementItem* RvoElement_FindElemetItem(RvoElement* element, const char* name) {
    CHECK(element);
    if (!name) return nullptr;
    for (RvoElementItem* item : itemsOfJob(element))
        if (item && !std::strcmp(item->block.Name, name)) return item;
    return nullptr;
}

// ---- one value of one item

#define READ_ITEM(Name, Value, field)                                                                        \
    zResult RvoElement_##Name(RvoElement* element, Value* value, z32s index) {                               \
        const RvoElementItem* item = RvoElement_FindElemetItemIndex(element, index);                         \
        if (!item || !value) return 0;                                                                       \
        *value = item->block.field;                                                                          \
        return 1;                                                                                            \
    }
#define WRITE_ITEM(Name, Value, set)                                                                         \
    zResult RvoElement_##Name(RvoElement* element, Value value, z32s index) {                                \
        RvoElementItem* item = RvoElement_FindElemetItemIndex(element, index);                               \
        return item ? set : refuseIndex(element, index);                                                     \
    }
READ_ITEM(getItemColor, z32u, Color)
READ_ITEM(ItemDimension, zPoint3d64f, Dimension)
READ_ITEM(ItemCoordinate, RvoCoordinate, Coordinate)
READ_ITEM(ItemDeviation, z64f, Deviation)
WRITE_ITEM(setItemName, const char*, RvoElementItem_SetName(item, value))
WRITE_ITEM(SetItemNewLabel, const char*, RvoElementItem_SetLabel(item, value))
WRITE_ITEM(setItemColor, z32u, RvoElementItem_SetColor(item, value))
WRITE_ITEM(setItemDimension, zPoint3d64f, RvoElementItem_SetDimension(item, value))
WRITE_ITEM(setItemCoordinate, RvoCoordinate, RvoElementItem_SetCoordinate(item, value))

zResult RvoElement_getItemName(RvoElement* element, char* text, z64u capacity, z32s index) {
    const RvoElementItem* item = RvoElement_FindElemetItemIndex(element, index);
    return item ? zStrCopy(text, capacity, item->block.Name) : 0;
}

zResult RvoElement_ItemLabel(RvoElement* element, char* text, z64u capacity, z32s index) {
    const RvoElementItem* item = RvoElement_FindElemetItemIndex(element, index);
    return item ? zStrCopy(text, capacity, item->block.Label) : 0;
}

z32s RvoElement_getItemType(RvoElement* element, z32s index) {
    const RvoElementItem* item = RvoElement_FindElemetItemIndex(element, index);
    return item ? item->block.Type : 0;
}

// ---- the list

zResult RvoElement_AddElementItem(RvoElement* element, RvoElementItem** item, const char* label,
                                  z32s itemType) {
    CHECK(element);
    if (!item) return zFailure_BadArgument;
    *item = nullptr;
    z32s count = 0;
    TRY(RvoElementMapIO_AddNewElementItem(element->ElementMapIO->ElementMap, item, label, itemType, 0,
                                          element->GlobalParams, element->SensorConfig, &count, 1));
    if (*item) TRY(RvoElementItem_SetItemUsed(*item, 1));
    return RvoGlobalParams_SetDefineChangeStatus(element->GlobalParams, 1);
}

zResult RvoElement_Clean(RvoElement* element) {
    CHECK(element);
    TRY(RvoElementMapIO_ClearDynamicItems(element->ElementMapIO));
    return element->SurfaceData ? RVOElementSurfaceData_Clean(element->SurfaceData, 1) : 1;
}

zResult RvoElement_FillItemRefIndexTable(RvoElement* element) {
    CHECK(element);
    return RvoElementMapIO_CreateRefIndexTable(element->ElementMapIO);
}

zResult RvoElement_ClearReferenceAll(RvoElement* element) {
    CHECK(element);
    for (RvoElementItem* item : itemsOfJob(element))
        if (item) TRY(RvoElementItem_ClearReference(item));
    return readFromJob(element);
}

zResult RvoElement_CopyParameterToReference(RvoElement* element) {
    CHECK(element);
    for (RvoElementItem* item : itemsOfJob(element))
        if (item) TRY(RvoElementItem_CopyToReference(item));
    return readFromJob(element);
}

zResult RvoElement_SetElementReference(RvoElement* element) {
    CHECK(element);
    TRY(RvoElementMapIO_SetElementReference(element->ElementMapIO));
    return readFromJob(element);
}
