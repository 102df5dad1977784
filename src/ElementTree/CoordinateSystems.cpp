#include "ElementTree/CoordinateSystems.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "InfoManage/Items/SystemItem.h"
#include "InfoManage/Items/TransformItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureFeature/ItemPlaces.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/SystemLook.x.h"

#include <algorithm>

namespace {

using systemItem::Laid;

constexpr z64s allLaid = std::numeric_limits<z64s>::max();

Items<RvoElementItem*> itemsOfJob(const RvoElement* element) {
    return itemsIn(element->ElementMapIO->ElementMap);
}
// Of the whole mesh, or where it came from.
bool isByMesh(z32s command) {
    return command == RvoCommand_SystemOriginal || command == RvoCommand_SystemCentered ||
           command == RvoCommand_SystemWeighted;
}
bool hasSystems(const RvoElement* element) {
    const Items<RvoElementItem*> items = itemsOfJob(element);
    return std::any_of(items.begin(), items.end(), systemItem::isSystem);
}
bool hasMesh(const RvoElement* element) {
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    return mesh && hasData(*mesh->Core);
}

zResult moveItems(const RvoElement* element, z64s count, const RvoTransform3D& frame) {
    for (z64s i = 0; i < count; ++i)
        if (RvoElementItem* const item = itemsOfJob(element)[i]; item && !isPoseOfMatching(*item))
            TRY(RvoElementItem_UpdateCoordinate(item, frame));
    return 1;
}

// ---- where a system lies on this part

zResult tellOfLost(const RvoElementItem& item, bool wasLaid) {
    const Items<RvoElementItem*> elements = referencesOf(item);
    const auto lost = std::find_if(elements.begin(), elements.end(),
                                   [](const auto* element) { return element && isLost(*element); });
    RvoGlobalParams* const params = item.links.GlobalParams;
    const char* const name = item.block.Label;
    const char* const result = wasLaid ? "lies as on the part before" : "was not applied";
    if (lost == elements.end())
        return RvoGlobalParams_SetErrorMessage(
            params, RvoMessageKind_Warning, "\"%s\" %s: its elements don't tell where it is.", name, result);
    return RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning, "\"%s\" %s: \"%s\" was not found.",
                                           name, result, (*lost)->block.Label);
}

// The move into the system. `isRun` is false when only the later items need it.
zResult findMove(RvoGeomBcd* mesh, RvoElementItem* item, const Laid& laid, bool isRun, RvoCoordinate& place) {
    const bool follows = systemItem::elementCount(item->block.Command) > 0;
    place = laid.exists || follows ? RvoGeomCommon_CoordinateParams(laid.move) : item->block.Coordinate;
    if (!isRun) return 1;
    const Items<RvoElementItem*> elements = referencesOf(*item);
    const bool isFound =
        !follows || (std::none_of(elements.begin(), elements.end(),
                                  [](const auto* element) { return element && isLost(*element); }) &&
                     systemItem::findPlace(*item, laid, place));
    TRY(RvoElementItem_SetMeasureStatus(item, isFound));
    if (!isFound) return tellOfLost(*item, !isSamePlace(laid.move, unitTransform));
    TRY(turnToLook(mesh, item, laid.move, place));
    return keepLook(mesh, item, place);
}

zResult moveMesh(RvoElement* element, z64s index, bool isRun) {
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    RvoElementItem* const item = itemsOfJob(element)[index];
    Laid laid = systemItem::laidBefore(*item);
    const z32s command = item->block.Command;
    const RvoTransform3D start = element->MeshMoves.startOf(itemsOfJob(element), item, mesh),
                         before = RvoGeomBcd_CurrentTransformation(mesh);
    if (isByMesh(command)) {
        TRY(RvoGeomBcd_TransformSurface(mesh, item));
        if (isRun) TRY(RvoElementItem_SetMeasureStatus(item, 1));
    } else {
        RvoCoordinate place;
        TRY(findMove(mesh, item, laid, isRun, place));
        TRY(RvoElementItem_SetCoordinate(item, place));
        TRY(RvoGeomBcd_Transformation(mesh, RvoGeomCommon_Transform3d(place), 1));
    }
    laid.move = RvoGeomCommon_Matrix_ATxB(before, RvoGeomBcd_CurrentTransformation(mesh));
    laid.exists = true;
    systemItem::keep(item, laid);
    return element->MeshMoves.keep(itemsOfJob(element), item, mesh, start);
}

zResult lay(RvoElement* element, z64s index, bool isRun) {
    if (!hasMesh(element))
        return moveItems(element, index + 1, systemItem::laidBefore(*itemsOfJob(element)[index]).move);
    RvoElementMapIO* const store = element->ElementMapIO;
    store->MovingItems = index + 1;
    const zResult status = moveMesh(element, index, isRun);
    store->MovingItems = 0;
    return status;
}

}

zResult layInSystemsBefore(RvoElement* element, z64s end) {
    for (z64s& next = element->SystemsLaid; next < end;) {
        const z64s index = next++;
        const RvoElementItem* const item = itemsOfJob(element)[index];
        if (systemItem::isSystem(item) && systemItem::laidBefore(*item).exists)
            TRY(lay(element, index, false));
    }
    return 1;
}

RvoTransform3D placeBeforeSystems(const RvoElement* element, const RvoGeomBcd* mesh) {
    RvoTransform3D moved = unitTransform;
    for (const RvoElementItem* item : itemsOfJob(element))
        if (systemItem::isSystem(item)) moved = moved * systemItem::laidBefore(*item).move;
    return mesh->Params.transform * rigidInverse(moved);
}

// The pose of a matching is that of the part in front of it.
RvoTransform3D placeBeforeJob(const RvoElement* element, const RvoGeomBcd* mesh, bool withEntered) {
    const Items<RvoElementItem*> items = itemsOfJob(element);
    RvoTransform3D place = mesh->Params.transform;
    for (z64s i = items.count; i-- > 0;) {
        const RvoElementItem* const item = items[i];
        if (systemItem::isSystem(item)) place = place * rigidInverse(systemItem::laidBefore(*item).move);
        if (!item || item->block.Type != RvoItemType_Transform || !isMeasured(item)) continue;
        const RvoCoordinate& pose = item->block.Coordinate;
        if (isPoseOfMatching(*item)) place = place * RvoGeomCommon_Transform3dUseMode(pose, pose.Mode);
        const bool isEntered =
            transformItem::isPoseEntered(item->block.Command) && transformItem::usesPose.of(item);
        if (withEntered && isEntered) place = place * rigidInverse(RvoGeomCommon_GetZYX_Trans(pose));
    }
    return place;
}

// Where a system lies in the last one, as older files tell it. A centred one has its pose in the system
// before, seen from the last one: it lies half way between the two.
static RvoTransform3D placeInLast(const RvoElementItemParams& system, const RvoTransform3D& scan,
                                  const RvoTransform3D& before) {
    if (system.Command == RvoCommand_SystemOriginal) return scan;
    RvoTransform3D place = RvoGeomCommon_Transform3d(system.Coordinate);
    if (!isByMesh(system.Command)) return place;
    const zPoint3d64f origin = 0.5 * (originOf(place) + originOf(before));
    return transformOf(axisX(place), axisY(place), axisZ(place), origin);
}

void findMoves(const RvoElement* element, const RvoGeomBcd* mesh) {
    const Items<RvoElementItem*> items = itemsOfJob(element);
    const auto wasLaid = [](const RvoElementItem* item) {
        return systemItem::isSystem(item) && systemItem::laidBefore(*item).exists;
    };
    if (std::any_of(items.begin(), items.end(), wasLaid)) return;
    const RvoTransform3D scan = rigidInverse(mesh->Params.transform);
    RvoTransform3D before = scan;
    for (RvoElementItem* item : items) {
        if (!systemItem::isSystem(item)) continue;
        const RvoTransform3D place = placeInLast(item->block, scan, before);
        systemItem::keep(item, {.move = rigidInverse(before) * place, .exists = true});
        before = place;
    }
}

static zResult moveTo(RvoGeomBcd* mesh, const RvoTransform3D& place) {
    return RvoGeomBcd_Transformation(mesh, RvoGeomCommon_Matrix_ATxB(mesh->Params.transform, place), 1);
}

zResult takeBackMovesOfHost(RvoElement* element) {
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    return hasMesh(element) && hasSystems(element) ? moveTo(mesh, mesh->JobPlace) : 1;
}

zResult leaveSystems(RvoElement* element) {
    const Items<RvoElementItem*> items = itemsOfJob(element);
    if (hasMesh(element) && hasSystems(element))
        TRY(moveTo(element->MeasuredBcdFile.get(), element->MeshArrival));
    for (z64s i = items.count; i-- > 0;)
        if (systemItem::isSystem(items[i]))
            TRY(moveItems(element, i + 1, rigidInverse(systemItem::laidBefore(*items[i]).move)));
    element->SystemsLaid = 0;
    return 1;
}

zResult layInSystem(RvoElement* element, RvoElementItem* item) {
    if (systemItem::isAlignment(item->block.Command))
        return RvoGlobalParams_SetErrorMessage(
            element->GlobalParams, RvoMessageKind_Warning,
            "\"%s\" was not applied: parts are not aligned by pairs of points or by three elements.",
            item->block.Label);
    if (!systemItem::isSystem(item)) return 1;
    const Items<RvoElementItem*> items = itemsOfJob(element);
    const z64s index = std::find(items.begin(), items.end(), item) - items.begin();
    if (index == items.count) return 1;
    if (index < element->SystemsLaid && systemItem::laidBefore(*item).exists)
        return RvoElementItem_SetMeasureStatus(item, hasMesh(element));
    TRY(layInSystemsBefore(element, index));
    element->SystemsLaid = std::max(element->SystemsLaid, index + 1);
    TRY(lay(element, index, true));
    if (hasMesh(element) || !RVOElementSurfaceData_WorkingDataExists(element->SurfaceData)) return 1;
    return RvoGlobalParams_SetErrorMessage(
        element->GlobalParams, RvoMessageKind_Warning,
        "\"%s\" was not applied: only meshes are laid in other coordinate systems, no height maps.",
        item->block.Label);
}

zResult layInOtherSystems(RvoElement* element) {
    TRY(layInSystemsBefore(element, itemsOfJob(element).count));
    element->SystemsLaid = allLaid;
    if (RvoGeomBcd* const mesh = element->MeasuredBcdFile.get()) {
        mesh->IsNewInJob = false;
        mesh->JobPlace = mesh->Params.transform; // what its host moved before the run stays
    }
    return 1;
}
