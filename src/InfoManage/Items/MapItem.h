// What tools find in height maps, and where they look for it.
#pragma once

#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/SectionItem.h"
#include "Utilities/Names/CodeRange.h"

inline bool isIn(const RvoElementItem& item, std::initializer_list<CodeRange> commands) {
    return std::any_of(commands.begin(), commands.end(),
                       [&](const CodeRange& codes) { return codes.has(item.block.Command); });
}

// Whether the item was found in a height map and lies in its frame.
inline bool liesInMap(const RvoElementItem& item) {
    return !isDrawnOnSection(item) &&
           isIn(item, {RvoCommand_PointCorner, RvoCommand_LineEdge, RvoCommand_CircleHole,
                       range(RvoCommand_CircleFromRing, RvoCommand_CircleFromContour),
                       range(RvoCommand_ContourRidge, RvoCommand_ContourRoof), RvoCommand_PlaneDetect,
                       range(RvoCommand_PlaneSegments, RvoCommand_PlanePyramid), RvoCommand_SphereDetect,
                       RvoCommand_CylinderDetect, RvoCommand_Checkerboard, RvoCommand_LineGrid});
}

// Whether a tool looks in this box of a height map. Not all of them give a result that lies in the map, and
// groups that detect planes do so for any of their members.
inline bool isBoxInMap(const RvoElementItem& item) {
    const RvoElementItem* const tool = item.ParentItem;
    if (item.block.Type != RvoItemType_Region || !regionItem::isUsed.of(&item) || !tool) return false;
    const RvoElementItem* const group = tool->ParentItem;
    return liesInMap(*tool) || (group && group->block.Command == RvoCommand_GroupPlanesDetected) ||
           isIn(*tool, {RvoCommand_PlaneLine, RvoCommand_VibrationCorrection, RvoCommand_SurfaceCurvature,
                        range(RvoCommand_PolynomialFit, RvoCommand_PolynomialOnMark)});
}

// Whether a tool cuts the box out of the map, whose rows it follows then, however it is turned.
inline bool isCutFromMap(const RvoElementItem& item) {
    return item.block.Type == RvoItemType_Region && item.ParentItem &&
           isIn(*item.ParentItem,
                {RvoCommand_SurfaceTransform, RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness});
}
