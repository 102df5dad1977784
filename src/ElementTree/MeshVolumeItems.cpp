#include "ElementTree/MeshVolumeItems.h"

#include "ElementTree/RVOElementGroups.h"
#include "InfoManage/Items/TransformItem.h"
#include "InfoManage/ToolParams/RvoRegionParams.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"
#include "VolumeGeometry/RvoBodyVolume.h"

#include <algorithm>

namespace {

constexpr struct {
    z32s command;
    z32s type;     // of what the volume refers to
    z64s selected; // the first so many of the selected items; 0: the active one
} needs[] = {
    {RvoCommand_VolumeSlab, RvoItemType_Plane, 2},
    {RvoCommand_VolumeAbovePlane, RvoItemType_Plane, 0},
    {RvoCommand_VolumeThreePlanes, RvoItemType_Plane, 3},
    {RvoCommand_VolumeBowlOfMesh, RvoItemType_Plane, 0},
    {RvoCommand_VolumeOfSelection, RvoItemType_Region, 0},
};

}

zResult addOptionalRegion(RvoElement* element, RvoElementItem* item, z32s* counter) {
    Owned<RvoRegionParams> params;
    TRY(RvoRegionParams_Construct(params.out(), nullptr));
    TRY(RvoRegionParams_SetCommand(params, RvoCommand_RegionMask));
    TRY(RvoRegionParams_SetCount(params, 0, 1));
    TRY(RvoRegionParams_SetUseRegion(params, 2));
    return RvoElement_AddElementRegionWithCheck(element, item, "Region", RvoElementItem_Command(item), params,
                                                counter);
}

zResult RvoGeomMesh_AddRvoBodyVolumeItem(RvoElementMapIO* store, RvoElementItem** item, z32s command) {
    CHECK(store);
    RvoElement* const element = RvoElementMapIO_Element(store);
    if (!element || !item) return 0;
    RvoElementItem* made = nullptr;
    TRY(RvoElementMapIO_CreateVolumeElement(store, &made, nullptr, command, 1));
    if (!made) return 1;
    constexpr z8u shownWithDirection = shownWithDecision1 | 0x20; // the host's own one
    TRY(meshVolumeItem::slices.offer(made, 0));
    TRY(RvoElementItem_SetDecision1(made, 0));
    TRY(meshVolumeItem::direction.offer(made, 0, shownWithDecision1));
    TRY(RvoElementItem_SetDecision2(made, 0));
    made->block.Coordinate.A = made->block.Coordinate.B = 90;
    TRY(RvoElementItem_SetEditItemValue(made, editSlotCoordinateA, shownWithDirection));
    TRY(RvoElementItem_SetEditItemValue(made, editSlotCoordinateB, shownWithDirection));
    TRY(meshVolumeItem::start.offer(made, -1, shownWithDecision1));
    TRY(meshVolumeItem::end.offer(made, 1, shownWithDecision1));
    z32s counter = 0;
    *item = made;
    return addOptionalRegion(element, made, &counter);
}

zResult RvoGeomMesh_AddNewBodyVolumeItem(RvoElementMapIO* store, RvoElementItem** item, z32s command) {
    CHECK(store);
    if (!item) return 0;
    if (command == RvoCommand_MeshVolume) return RvoGeomMesh_AddRvoBodyVolumeItem(store, item, command);
    if (command == RvoCommand_VolumeBody)
        return RvoElementMapIO_CreateVolumeElement(store, item, nullptr, command, 1);
    const auto* const need = std::find_if(std::begin(needs), std::end(needs),
                                          [&](const auto& row) { return row.command == command; });
    if (need == std::end(needs)) return 0;

    RvoElementItem* references[3] = {RvoElementMapIO_ActiveElement(store)};
    const Items<RvoElementItem*> selected = itemsOf<RvoElementItem*>(RvoElementMapIO_SelectedItems(store));
    if (selected.count < need->selected) return 0;
    std::copy_n(selected.begin(), need->selected, references);
    const z64s count = std::max<z64s>(need->selected, 1);
    for (z64s i = 0; i < count; ++i)
        if (!references[i] || RvoElementItem_Type(references[i]) != need->type) return 0;

    TRY(RvoElementMapIO_CreateVolumeElement(store, item, references[0], command, 1));
    if (!*item) return 1;
    for (z64s i = 1; i < count; ++i) TRY(RvoElementItem_AddChildItem(*item, references[i]));
    return RvoElementItem_SetReferenceItemCount(*item, z16s(count));
}

zResult RvoGeomMesh_ApplyBodyVolume(RvoGeomBcd* mesh, z32s command) {
    CHECK(mesh);
    RvoElementItem* item = nullptr;
    const zResult status = RvoGeomMesh_AddNewBodyVolumeItem(RvoGeomBcd_ElementMapIO(mesh), &item, command);
    return status == 1 && item ? RvoGeomMesh_RunBodyVolume(mesh, item) : 1;
}
