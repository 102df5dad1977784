// Elements that the mesh view and the volume tools create.
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "InfoManage/Items/SystemItem.h"
#include "Platform/Class.h"
#include "Utilities/RVOElemUtilities.h"

namespace {

// The list for a new element. None is left there from the last call.
zResult startCreation(RvoElementMapIO* store, z32s intoMap, zArrayList** target) {
    *target = intoMap ? store->ElementMap : store->NewItemMap;
    return RvoElementMapIO_ClearNewItemMap(store);
}

zResult addElement(RvoElementMapIO* store, zArrayList* target, RvoElementItem** item, z32s itemType,
                   z32s groupType, z32s command, z32s* count, z32s registered) {
    TRY(RvoElementMapIO_AddNewElementItem(target, item, "", itemType, groupType, store->GlobalParams,
                                          store->links.SensorConfig, count, registered));
    return RvoElementItem_SetCommand(*item, command);
}

struct Group {
    z32s command;
    const char* label;
    z32s childType, childCommand;
};

zResult createGroup(RvoElementMapIO* store, RvoElementItem** item, const Group& group, z32s childCount,
                    z32s intoMap) {
    zArrayList* target;
    TRY(checkRoomFor(store->ElementMap, childCount));
    TRY(startCreation(store, intoMap, &target));
    z32s count;
    TRY(addElement(store, target, item, RvoItemType_Group, group.childType, group.command, &count, intoMap));
    TRY(RvoElementItem_SetLabel(*item, group.label));
    for (z32s i = 0; i < childCount; ++i) {
        RvoElementItem* child;
        TRY(RvoElementMapIO_AddChildItem(target, *item, &child, group.childType, i, &count, intoMap));
        TRY(RvoElementItem_SetCommand(child, group.childCommand));
    }
    return 1;
}

enum class Label { ofType, ofCommand };

zResult createElement(RvoElementMapIO* store, RvoElementItem** item, RvoElementItem* source, z32s itemType,
                      z32s command, Label label, z32s intoMap) {
    zArrayList* target;
    TRY(startCreation(store, intoMap, &target));
    z32s count;
    TRY(addElement(store, target, item, itemType, 0, command, &count, 0));
    zText64& text = (*item)->block.Label;
    if (label == Label::ofCommand) TRY(RVOElemUtilities_CommandLabel(text, sizeof text, command, count));
    return RvoElementItem_AddChildItem(*item, source);
}

zResult addFeature(RvoElementMapIO* store, RvoElementItem* item, const char* label, z32s featureType) {
    RvoElemFeature* feature;
    TRY(RvoElementMapIO_AddElementFeature(store, &feature, label, featureType, 0, 0, 0));
    return linkFeature(feature, item);
}

}

zResult RvoElementMapIO_CreateGroupSegmentSurface(RvoElementMapIO* store, RvoElementItem** item,
                                                  z32s childCount, z32s intoMap) {
    CHECK(store);
    return createGroup(
        store, item,
        {RvoCommand_GroupSurfaces, "Segmentation", RvoItemType_Surface, RvoCommand_SurfaceSegment},
        childCount, intoMap);
}

zResult RvoElementMapIO_CreateGroupBorderContour(RvoElementMapIO* store, RvoElementItem** item,
                                                 z32s childCount, z32s intoMap) {
    CHECK(store);
    TRY(createGroup(
        store, item,
        {RvoCommand_GroupBorders, "Border Contour", RvoItemType_Contour3D, RvoCommand_Contour3DBorder},
        childCount, intoMap));
    return RvoElementItem_SetDisplayStatus(*item, 1);
}

zResult RvoElementMapIO_CreateBoundingBoxElement(RvoElementMapIO* store, RvoElementItem** item,
                                                 RvoElementItem* source, z32s command, z32s intoMap) {
    CHECK(store);
    return createElement(store, item, source, RvoItemType_Region, command, Label::ofCommand, intoMap);
}

zResult RvoElementMapIO_CreatePlaneElement(RvoElementMapIO* store, RvoElementItem** item,
                                           RvoElementItem* source, z32s command, z32s intoMap) {
    CHECK(store);
    return createElement(store, item, source, RvoItemType_Plane, command, Label::ofType, intoMap);
}

zResult RvoElementMapIO_CreateVolumeElement(RvoElementMapIO* store, RvoElementItem** item,
                                            RvoElementItem* source, z32s command, z32s intoMap) {
    CHECK(store);
    TRY(createElement(store, item, source, RvoItemType_Transform, command, Label::ofCommand, intoMap));
    TRY(addFeature(store, *item, "Volume", RvoFeatureType_Volume));
    if (command != RvoCommand_MeshVolume) return 1;
    TRY(addFeature(store, *item, "Surface Area", RvoFeatureType_SurfaceArea));
    return addFeature(store, *item, "Uncertainty", RvoFeatureType_MeshVolume); // that of the volume
}

// ---- coordinate systems

namespace {

bool takesDimension(z32s command) {
    return command < RvoCommand_SystemNormalToZ || command > RvoCommand_SystemMoveAxis ||
           command == RvoCommand_SystemCenterOfElement;
}

RvoCoordinate placeByValue(const RvoTransform3D& frame, z32s command, z64f value) {
    switch (command) {
    case RvoCommand_SystemTurnX:
        return {.A = 90, .C = -value};
    case RvoCommand_SystemTurnY:
        return {.A = 90, .B = 90, .C = -value};
    case RvoCommand_SystemTurnZ:
        return {.C = -value};
    case RvoCommand_SystemMoveX:
        return {.X = -value};
    case RvoCommand_SystemMoveY:
        return {.Y = -value};
    case RvoCommand_SystemMoveZ:
        return {.Z = -value};
    default:
        return RvoGeomCommon_CoordinateParams(frame);
    }
}

}

zResult RvoElementMapIO_CreateCoordinateElement(RvoElementMapIO* store, RvoElementItem** item,
                                                zPoint3d64f dimension, const RvoTransform3D& frame,
                                                z32s command, z64f value) {
    CHECK(store);
    TRY(RvoElementMapIO_ClearNewItemMap(store));
    RvoElementItem* const active = RvoElementMapIO_ActiveElement(store);
    z32s count;
    TRY(addElement(store, store->ElementMap, item, RvoItemType_Coordinate, 0, command, &count, 1));
    RvoElementItemParams& block = (*item)->block;

    const z32s followed = systemItem::elementCount(command);
    const Items<RvoElementItem*> selected = itemsIn(store->SelectedItems);
    if (followed > 1 && selected.count >= followed)
        for (z32s i = 0; i < followed; ++i) TRY(RvoElementItem_AddChildItem(*item, selected[i]));
    if (followed == 1 && active) TRY(RvoElementItem_AddChildItem(*item, active));
    systemItem::keep(*item, {.value = value});
    systemItem::findPlace(**item, {.value = value}, block.Coordinate);
    if (followed == 0) block.Coordinate = placeByValue(frame, command, value);
    if (takesDimension(command) && (followed == 0 || (followed == 1 && active))) block.Dimension = dimension;
    return RvoElementMapIO_SetActiveElement(store, *item);
}
