// What was measured, what it should have been, and the reference that it is compared with.
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/TransformItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Platform/ObjectCopy.h"

namespace {

void copyValuesToReference(RvoElementItemParams& block) {
    if (block.Command != RvoCommand_ContourRoughness) { // which has settings there
        block.ReferenceCoord = block.Coordinate;
        block.ReferenceDim = block.Dimension;
        block.RefDev = block.Deviation;
    }
    block.RefPixelCount = block.PixelCount;
    block.Status |= RvoItemStatus_Reference;
}

}

// Lines that were found on a surface have their direction in C and their length in X.
ItemLine lineOf(const RvoElementItem& item) {
    const RvoElementItemParams& block = item.block;
    if (block.Command != RvoCommand_LineEdge) return {block.Coordinate, block.Dimension.z};
    ItemLine line = {block.Coordinate, block.Dimension.x};
    line.coordinate.A = 90 - block.Coordinate.B; // by which it rises
    line.coordinate.B = block.Coordinate.C;
    line.coordinate.C = 0;
    return line;
}

zResult RvoElementItem_SetRegionValue(RvoElementItem* item, const RvoRegion3d* region) {
    CHECK(item);
    if (!region) return zFailure_BadArgument;
    const zPoint3d64f centre = region->corner + 0.5 * region->size;
    RvoCoordinate& coordinate = item->block.Coordinate;
    coordinate = {centre.x, centre.y, centre.z, 0, 0, region->C, coordinate.Mode, coordinate.reserved};
    item->block.Dimension = region->size;
    return 1;
}

zResult RvoElementItem_RegionValue(RvoElementItem* item, RvoRegion3d* region) {
    CHECK(item);
    if (!region) return zFailure_BadArgument;
    const RvoElementItemParams& block = item->block;
    *region = {positionOf(block.Coordinate) - 0.5 * block.Dimension, block.Dimension, block.Coordinate.C};
    return 1;
}

zResult RvoElementItem_SetMomentParams(RvoElementItem* item, const z64f* values) {
    CHECK(item);
    if (!values) return zFailure_BadArgument;
    RvoCoordinate& first = item->block.NominalCoord;
    first = {values[0], values[1], values[2], values[3], values[4], values[5], first.Mode, first.reserved};
    item->block.NominalDim = {values[6], values[7], values[8]};
    return 1;
}

zResult RvoElementItem_MomentParams(RvoElementItem* item, z64f* values) {
    CHECK(item);
    const auto& [X, Y, Z, A, B, C, mode, reserved] = item->block.NominalCoord;
    const auto& [x, y, z] = item->block.NominalDim;
    const z64f moments[] = {X, Y, Z, A, B, C, x, y, z};
    return zMemCopy(values, moments, sizeof moments);
}

// ---- references

zResult RvoElementItem_SetParametersAsReference(RvoElementItem* item) {
    CHECK(item);
    if (!(item->block.Status & RvoItemStatus_Measured)) return 1;
    copyValuesToReference(item->block);
    return item->links.GlobalParams ? RvoGlobalParams_SetUpdated(item->links.GlobalParams, 1) : 1;
}

zResult keepTemplate(RvoElementItem* item) {
    const bool makesTemplates = item->block.MatchingOption == RvoMatchingOption_CreateTemplate;
    return makesTemplates ? RvoElementItem_SetParametersAsReference(item) : 1;
}

zResult RvoElementItem_CopyToReference(RvoElementItem* item) {
    CHECK(item);
    if (!(item->block.Status & RvoItemStatus_Measured)) return 1;
    TRY(copyContainer(item->ReferenceProfileData, item->ProfileData));
    TRY(copyList(item->ReferenceExtraParams, item->ExtraParams));
    copyValuesToReference(item->block);
    return 1;
}

zResult RvoElementItem_SetExtraParamsToReference(RvoElementItem* item) {
    CHECK(item);
    item->ReferenceExtraParams = std::move(item->ExtraParams);
    return 1;
}

zResult RvoElementItem_ClearReference(RvoElementItem* item) {
    CHECK(item);
    item->ReferenceProfileData.reset();
    item->ReferenceExtraParams.reset();
    return RvoElementItem_SetReferenceStatus(item, 0);
}

zResult RvoElementItem_ClearMeasurement(RvoElementItem* item) {
    CHECK(item);
    item->ProfileData.reset();
    item->OutputData.reset();
    item->block.Status &= z8u(~(RvoItemStatus_Measured | RvoItemStatus_Processed));
    return 1;
}

// ---- other frames

zResult RvoElementItem_UpdateCoordinate(RvoElementItem* item, const RvoTransform3D& frame) {
    CHECK(item);
    RvoElementItemParams& block = item->block;
    if (block.Command == RvoCommand_PlaneFixed || transformItem::isPoseEntered(block.Command)) return 1;
    const RvoCoordinate& pose = block.Coordinate; // that of a matched part has Euler angles
    block.Coordinate = RvoGeomCommon_CoordinateParams(
        RvoGeomCommon_Matrix_ATxB(frame, RvoGeomCommon_Transform3dUseMode(pose, pose.Mode)));
    return 1;
}

zResult RvoElementItem_InvertTransform(RvoElementItem* item) {
    CHECK(item);
    item->block.Coordinate = RvoGeomCommon_InvertCoordinate(item->block.Coordinate);
    return 1;
}
