// The regions in which an item is looked for: boxes, which may be repeated on a grid.
#include "ElementTree/ItemGroups.h"

#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/ToolParams/RvoRegionParams.h"
#include "Platform/Class.h"
#include "Utilities/Files/RvoDebug.h"
#include "Utilities/Names/RVOElemUtilities.h"

#include <algorithm>

namespace {

constexpr RvoRegion3d newRegion = {{-5, -20, -20}, {10, 40, 40}};

zResult addRegion(RvoElement* element, RvoElementItem** region, RvoElementItem* parent, const char* prefix,
                  const char* title, z32s number, z32s command) {
    zText64 ownTitle, label;
    TRY(RVOElemUtilities_SetDefaultItemTitle(ownTitle, sizeof ownTitle, title, RvoItemType_Region));
    TRY(RVOElemUtilities_SetItemLabel(prefix, ownTitle, label, sizeof label, number));
    return RvoElement_AddRegion3DItem(element, region, parent, label, 0, command, newRegion);
}

// The host may leave an optional region out; others are always in use.
void setUse(RvoElement* element, RvoElementItem* region, bool isOptional, z32s isUsed) {
    RvoElementItemParams& block = region->block;
    regionItem::isUsed.in(block) = isOptional ? isUsed : 1;
    regionItem::isBox.in(block) = RvoElement_UseRegion3dMode(element);
    block.EditItemValue[editSlotRegion] = offeredButHidden;
    if (!isOptional) block.EditItemValue[regionItem::isUsed.editSlot] = offeredButHidden;
}

// Direction and grid, which the host sees while the region is in use.
void copyGrid(RvoElementItem* item, RvoRegionParams* params) {
#define COPY_GRID(Setting, named)                                                                            \
    COPY_TO(RvoRegionParams, Setting, regionItem::named, uncounted, shownWithDecision)
    COPY_SETTING_IN(RvoRegionParams, TiledAngle, Coordinate.A, editSlotCoordinateA, uncounted,
                    shownWithDecision);
    COPY_SETTING_IN(RvoRegionParams, DirectionAngle, Coordinate.B, editSlotCoordinateB, uncounted,
                    shownWithDecision);
    COPY_SETTING(RvoRegionParams, GridMode, DetectionMode, uncounted, shownWithDecision);
    if (RvoRegionParams_GridMode(params) > 0)
        offer(item, editSlotDetectionMode, uncounted, shownWithDecision);
    else if (!RvoRegionParams_GridModeEditable(params))
        return;
    COPY_GRID(CountX, countX);
    COPY_GRID(CountY, countY);
    COPY_GRID(AngleCount, angleCount);
    COPY_GRID(RadiusCount, radiusCount);
    COPY_GRID(StepX, stepX);
    COPY_GRID(StepY, stepY);
    COPY_GRID(StartAngle, startAngle);
    COPY_GRID(AngleStep, angleStep);
    COPY_GRID(StartRadius, startRadius);
    COPY_GRID(RadiusStep, radiusStep);
#undef COPY_GRID
}

}

zResult RvoElement_AddRegion3DItem(RvoElement* element, RvoElementItem** item, RvoElementItem* parent,
                                   const char* label, z32s, z32s command, RvoRegion3d region) {
    TRY(addItem(element, item, parent, RvoItemType_Region, label, command, 0, 0));
    return RvoElementItem_SetRegionValue(*item, &region);
}

zResult RvoElement_AddElementRegionWithCheck(RvoElement* element, RvoElementItem* item, const char* label,
                                             z32s command, RvoRegionParams* params, z32s* counter) {
    CHECK(item, params);
    const bool wantsRegion =
        RvoRegionParams_UseRegion(params) || RVOElemUtilities_CheckCommandNeedChild(command);
    if (RvoRegionParams_MaxCount(params) == 0 && wantsRegion) TRY(RvoRegionParams_SetCount(params, 1, 1));
    const z32s count = RvoRegionParams_Count(params), maxCount = RvoRegionParams_MaxCount(params);
    if (maxCount > 0) {
        const bool isUsed = maxCount == 1 && count == maxCount;
        TRY(RvoElement_AddElementRegionGroup6Dof(element, item, label, params, isUsed));
        countOffer(counter);
    }
    // Whether a single region counts is its own decision.
    return maxCount == 1 ? 1 : RvoElementItem_SetRefItemCount(item, z16s(count));
}

zResult RvoElement_AddElementRegionGroup6Dof(RvoElement* element, RvoElementItem* item, const char* label,
                                             RvoRegionParams* params, z32s decision) {
    CHECK(element, item, params);
    const z32s count = RvoRegionParams_Count(params), maxCount = RvoRegionParams_MaxCount(params);
    TRY(checkRoomFor(element, maxCount));
    const bool isSingle = maxCount == 1;
    const char* const prefix = RvoRegionParams_UseRegion(params) == 2 ? nullptr : item->block.Label;
    for (z32s i = 0; i < maxCount; ++i) {
        RvoElementItem* region = nullptr;
        TRY(addRegion(element, &region, item, prefix, label, isSingle ? 0 : i + 1,
                      RvoRegionParams_Command(params)));
        region->block.SiblingCount = z16s(maxCount);
        region->block.SiblingIndex = z16u(i);
        setUse(element, region, isSingle && count != maxCount, decision);
        if (isSingle) copyGrid(region, params);
    }
    if (maxCount < 2) return 1;
    TRY(RvoElementItem_SetEditChildCount(item, 1));
    return RvoElementItem_SetRefItemCount(item, z16s(count)); // adding a region has put all of them into use
}

zResult RvoElement_AddElementRegionGroup(RvoElement* element, RvoElementItem* parent, const char* label,
                                         z32s count, z32s maximum, z32s command, z32s decision) {
    CHECK(element, parent);
    RvoElementItem* region = nullptr;
    TRY(checkRoomFor(element, maximum));
    if (maximum > 1) {
        for (z32s i = 1; i <= maximum; ++i)
            TRY(addRegion(element, &region, parent, parent->block.Label, label, i, command));
        return RvoElementItem_SetEditChildCount(parent, 1);
    }
    const char* const prefix = command == RvoCommand_RegionSingle ? nullptr : parent->block.Label;
    TRY(addRegion(element, &region, parent, prefix, label, 0, command));
    setUse(element, region, count != maximum, decision);
    return 1;
}

zResult RvoElement_AddDefineRegionGroup(RvoElement* element, RvoElementItem** group, RvoElementItem* parent,
                                        const char* prefix, const char* title, z32s, z32s count, z32s command,
                                        z32s, z32s groupNumber) {
    CHECK(element);
    if (!group) return zFailure_BadArgument;
    *group = nullptr;
    TRY(checkRoomFor(element, count));
    zText64 ownTitle, groupTitle, label;
    TRY(RVOElemUtilities_SetDefaultItemTitle(ownTitle, sizeof ownTitle, title, RvoItemType_Region));
    TRY(RVOElemUtilities_SetGroupeTitle(groupTitle, sizeof groupTitle, ownTitle, groupNumber));
    TRY(RVOElemUtilities_SetItemLabel(prefix, groupTitle, label, sizeof label, 0));
    RvoElementItem* made = nullptr;
    TRY(RvoElement_AddGroupeItem(element, &made, parent, label, RvoCommand_GroupUserRegions, 0));
    TRY(RvoElementItem_SetEditItemContent(made, 1));
    TRY(RvoElementItem_SetEditChildCount(made, 1));
    for (z32s i = 1; i <= count; ++i) {
        RvoElementItem* region = nullptr;
        TRY(addRegion(element, &region, made, prefix, title, i, command));
        z8u(&slots)[editSlotCount] = region->block.EditItemValue;
        slots[editSlotChildren] = slots[editSlotBox] = 0;
        for (z32s axis = 0; axis < 3; ++axis) slots[editSlotDimensionX + axis] = offeredAndShown;
        if (command == RvoCommand_RegionSegmented) // describes what a segmentation looks for
            for (const z32s slot : {editSlotCoordinateA, editSlotCoordinateB, editSlotDeviation})
                slots[slot] = offeredAndShown;
    }
    *group = made;
    return 1;
}

// The region becomes the last reference in use, before those that aren't.
zResult RvoElement_AddElementRoiRegion(RvoElement* element, RvoElementItem* item, z32s decision) {
    CHECK(item);
    const z32s used = RvoElementItem_ReferenceItemCount(item);
    TRY(RvoElement_AddElementRegionGroup(element, item, "Region", 0, 1, RvoCommand_RegionOfInterestSingle,
                                         decision));
    const Items<RvoElementItem*> references = referencesOf(*item);
    TRY(RvoElementItem_SetLabel(references[references.count - 1], "Region"));
    if (used >= references.count) return 1;
    const auto moveToPlace = [used](auto list) {
        std::rotate(list.begin() + used, list.end() - 1, list.end());
    };
    moveToPlace(references);
    moveToPlace(itemsOf<z16s>(item->RefIndexTab.get()));
    return RvoElementItem_SetRefItemCount(item, z16s(used + 1));
}

zResult RvoDebug_WriteRegion3DParams(RvoElementItem* item) {
    if (!item) return 1;
    CHECK(item);
    if (item->block.Type != RvoItemType_Region) return 1;
    RvoRegion3d region;
    TRY(RvoElementItem_RegionValue(item, &region));
    const auto& [corner, size, angle] = region;
    RvoDebug_WriteLog(1, "regionParams\t%s\t%f\t%f\t%f\t%f\t%f\t%f\t%f", item->block.Label, corner.x,
                      corner.y, corner.z, size.x, size.y, size.z, angle);
    return 1;
}
