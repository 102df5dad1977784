// New items and features, with their default names, labels and colours.
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "Platform/Class.h"
#include "Utilities/Names/RVOElemUtilities.h"

#include <algorithm>
#include <string_view>

namespace {

zResult copyText(zText64& text, const char* source) { return zStrCopy(text, sizeof text, source); }

// What every new item gets. Its name and label are in the block already.
zResult addItem(zArrayList* items, Owned<RvoElementItem>& item, z32s itemType, z32s number, z32s registered) {
    TRY(RvoElementItem_SetType(item, itemType));
    TRY(RvoElementItem_SetID(item, number));
    TRY(RvoElementItem_SetColor(item, RVOElemUtilities_DefaultColor(z32u(number))));
    TRY(RvoElementItem_SetItemUsed(item, 1));
    TRY(RvoElementItem_SetDisplayStatus(item, 0));
    TRY(RvoElementItem_SetItemRegistered(item, registered));
    return addOwned(items, item);
}

}

zResult RvoElementMapIO_AddNewElementItem(zArrayList* items, RvoElementItem** item, const char* label,
                                          z32s itemType, z32s groupType, RvoGlobalParams* params,
                                          RvoSensorConfig* config, z32s* count, z32s registered) {
    if (!items || !item) return zFailure_BadArgument;
    *item = nullptr;
    const auto number = z32s(zArrayList_Count(items));
    if (count) *count = number;
    Owned<RvoElementItem> made;
    TRY(RvoElementItem_Construct(made.out(), nullptr));
    made->links.GlobalParams = params;
    made->links.SensorConfig = config;
    TRY(RvoElementItem_SetUseReference(made, RvoGlobalParams_MatchingOptionEditable(params) != 0 ||
                                                 RvoGlobalParams_MatchingOption(params) !=
                                                     RvoMatchingOption_NotUsed));

    zText64 group;
    RvoElementItemParams& block = made->block;
    TRY(RVOElemUtilities_SetDefaultGroupName(group, sizeof group, nullptr, itemType, groupType));
    TRY(zStrPrintf(block.Name, sizeof block.Name, "%s_%d", group, number));
    if (zStrLength(label) >= 2)
        TRY(copyText(block.Label, label));
    else
        TRY(zStrPrintf(block.Label, sizeof block.Label, "%s %d", group, number));

    RvoElementItem* const added = made;
    TRY(addItem(items, made, itemType, number, registered));
    *item = added;
    if (count) *count = number + 1;
    return 1;
}

zResult RvoElementMapIO_AddChildItem(zArrayList* items, RvoElementItem* parent, RvoElementItem** item,
                                     z32s itemType, z32s labelIndex, z32s* count, z32s registered) {
    if (!items || !item || !count) return zFailure_BadArgument;
    *item = nullptr;
    const z32s number = *count;
    Owned<RvoElementItem> made;
    TRY(RvoElementItem_Construct(made.out(), nullptr));

    zText64 title;
    RvoElementItemParams& block = made->block;
    TRY(RVOElemUtilities_SetDefaultItemTitle(title, sizeof title, nullptr, itemType));
    TRY(zStrPrintf(block.Name, sizeof block.Name, "%s_%d", title, number));
    TRY(RVOElemUtilities_SetItemLabel(nullptr, title, block.Label, sizeof block.Label, labelIndex + 1));

    RvoElementItem* const added = made;
    TRY(addItem(items, made, itemType, number, registered));
    if (parent) {
        added->links.GlobalParams = parent->links.GlobalParams;
        added->links.SensorConfig = parent->links.SensorConfig;
        TRY(RvoElementItem_AddChildItem(parent, added));
    }
    *item = added;
    *count = number + 1;
    return 1;
}

// ---- from the list of new items into the map

// Items that are made one after the other all begin with the same number, but hosts find them by their names.
static zResult nameApart(const RvoElementMapIO* store, RvoElementItemParams& block) {
    const auto isTaken = [&] {
        return std::ranges::any_of(itemsIn(store->ElementMap), [&](const RvoElementItem* item) {
            return item && zStrEquals(item->block.Name, block.Name);
        });
    };
    const std::string_view name = block.Name;
    const size_t end = name.rfind('_');
    if (end == name.npos || !isTaken()) return 1;
    zText64 kind, usual;
    TRY(zStrPrintf(kind, sizeof kind, "%.*s", int(end), block.Name));
    TRY(zStrPrintf(usual, sizeof usual, "%s %s", kind, block.Name + end + 1));
    const bool isUsual = zStrEquals(block.Label, usual);
    z32s number = block.ID;
    for (; isTaken(); ++number) TRY(zStrPrintf(block.Name, sizeof block.Name, "%s_%d", kind, number));
    return isUsual ? zStrPrintf(block.Label, sizeof block.Label, "%s %d", kind, number - 1) : 1;
}

zResult RvoElementMapIO_AddElementArray(RvoElementMapIO* store, zArrayList* items) {
    CHECK(store);
    const Items<RvoElementItem*> added = itemsIn(items);
    const auto isNew = [](const RvoElementItem* item) { return item && !item->ItemRegistered; };
    z64s next = zArrayList_Count(store->ElementMap);
    for (RvoElementItem* item : added)
        if (isNew(item)) item->block.ID = z16u(next++);
    for (RvoElementItem* item : added)
        if (isNew(item) && referencesOf(*item).count > 0) TRY(RvoElementItem_UpdateRefIndexTab(item));
    for (RvoElementItem*& item : added) {
        if (!isNew(item)) continue;
        TRY(nameApart(store, item->block));
        TRY(zArrayList_Add(store->ElementMap, &item));
        TRY(RvoElementItem_SetItemRegistered(std::exchange(item, nullptr), 1));
    }
    return 1;
}

zResult RvoElementMapIO_AddNewElementMap(RvoElementMapIO* store) {
    CHECK(store);
    if (zArrayList_Count(store->NewItemMap) > 0)
        TRY(RvoGlobalParams_SetDefineChangeStatus(store->GlobalParams, 1)); // the new items have settings too
    TRY(RvoElementMapIO_AddElementArray(store, store->NewItemMap));
    return RvoElementMapIO_ClearNewItemMap(store);
}

// ---- features

static z32s nextFeatureId(const RvoElementMapIO* store) {
    const Items<RvoElemFeature*> features = featuresIn(store->FeatureMap);
    if (!keepsFeatureIds(store)) return z32s(features.count);
    z32s next = 0;
    for (const RvoElemFeature* feature : features)
        if (feature) next = std::max(next, feature->block.ID + 1);
    return next;
}

// Some labels name their unit already.
static zResult labelWithUnit(RvoElemFeatureParams& feature, const char* label) {
    const bool hasUnit = feature.Unit != 1 && feature.Unit != 2; // to be defined, none
    const std::string_view unit = hasUnit ? RVOElemUtilities_FeatureUnitLabel(feature.Unit) : "";
    zText64 suffix;
    TRY(zStrPrintf(suffix, sizeof suffix, "(%s)", unit.data()));
    const bool isNamed = unit.empty() || std::string_view(label).ends_with(suffix);
    return zStrPrintf(feature.Label, sizeof feature.Label, isNamed ? "%s" : "%s %s", label, suffix);
}

zResult RvoElementMapIO_AddElementFeature(RvoElementMapIO* store, RvoElemFeature** feature, const char* label,
                                          z32s featureType, z32s unit, z64f value, z32s measured) {
    CHECK(store);
    if (!feature) return zFailure_BadArgument;
    Owned<RvoElemFeature> made;
    TRY(RvoElemFeature_Construct(made.out(), nullptr));
    RvoElemFeatureParams& block = made->block;
    const z32s id = nextFeatureId(store);
    block.Type = featureType;
    block.ID = z16u(id);
    block.Color = RVOElemUtilities_DefaultColor(z32u(id));
    block.Value = value;
    TRY(RvoElemFeature_SetMeasureStatus(made, measured));
    block.Unit = z8u(unit ? unit : RvoGlobalParams_DefaultFeatureUnit(store->GlobalParams, featureType));
    TRY(RVOElemUtilities_DefaultFeatureName(block.Name, sizeof block.Name, featureType, id));

    zText64 ownLabel;
    if (!label) {
        TRY(RVOElemUtilities_DefaultFeatureLabel(ownLabel, sizeof ownLabel, featureType, id));
        label = ownLabel;
    }
    if (RvoGlobalParams_DisplayFeatureUnit(store->GlobalParams))
        TRY(labelWithUnit(block, label));
    else
        TRY(copyText(block.Label, label));

    RvoElemFeature* const added = made;
    TRY(addOwned(store->FeatureMap, made));
    const z32s count = z32s(zArrayList_Count(store->FeatureMap));
    if (RvoGlobalParams_DynamicMeasureEnd(store->GlobalParams) == count - 1) // all are selected
        TRY(RvoGlobalParams_SetDynamicMeasureEnd(store->GlobalParams, count));
    *feature = added;
    return 1;
}

// ---- items of sensors and their frames

namespace {

zResult addCommandItem(RvoElementMapIO* store, RvoElementItem** item, z32s itemType, z32s command,
                       z32s labelIndex) {
    z32s count;
    TRY(RvoElementMapIO_AddNewElementItem(store->ElementMap, item, "", itemType, 0, store->GlobalParams,
                                          store->links.SensorConfig, &count, 0));
    TRY(RvoElementItem_SetCommand(*item, command));
    zText64& label = (*item)->block.Label;
    return RVOElemUtilities_CommandLabel(label, sizeof label, command, labelIndex);
}

}

zResult RvoElementMapIO_AddSensorGroupItem(RvoElementMapIO* store, RvoElementItem** item, z32s sensorIndex) {
    CHECK(store);
    if (!item) return zFailure_BadArgument;
    RvoElementItem* group = findUsed(itemsIn(store->ElementMap), [=](const RvoElementItemParams& block) {
        return block.Command == RvoCommand_SingleView && block.SensorIndex == sensorIndex;
    });
    if (!group) TRY(addCommandItem(store, &group, RvoItemType_Transform, RvoCommand_SingleView, sensorIndex));
    TRY(RvoElementItem_SetSensorIndex(group, sensorIndex));
    if (RvoSensorConfig* const config = store->links.SensorConfig) {
        group->block.Coordinate = RvoSensorConfig_SensorCoordinate(config, sensorIndex);
        group->block.Dimension = {RvoSensorConfig_SensorXRange(config, sensorIndex), 0,
                                  RvoSensorConfig_SensorZRange(config, sensorIndex)};
    }
    *item = group;
    return 1;
}

zResult RvoElementMapIO_AddAffinityCorrection(RvoElementMapIO* store, RvoElementItem** item,
                                              z32s sensorIndex) {
    CHECK(store);
    if (!item) return zFailure_BadArgument;
    RvoElementItem* group = nullptr;
    TRY(RvoElementMapIO_AddSensorGroupItem(store, &group, sensorIndex));
    *item = RvoElementItem_FirstCommandItem(group, RvoCommand_AffineCorrection, 0, 0);
    if (*item) return 1;
    TRY(addCommandItem(store, item, RvoItemType_Transform, RvoCommand_AffineCorrection, -1));
    TRY(RvoElementItem_SetSensorIndex(*item, sensorIndex));
    return RvoElementItem_AddChildItem(group, *item);
}

zResult RvoElementMapIO_AddSurfaceFrameItem(RvoElementMapIO* store, RvoElementItem** item, z32s command,
                                            z32s sensorIndex, z32s frameIndex) {
    CHECK(store);
    if (!item) return zFailure_BadArgument;
    RvoElementItem* group = nullptr;
    TRY(RvoElementMapIO_AddSensorGroupItem(store, &group, sensorIndex));
    *item = findUsed(referencesOf(*group), [=](const RvoElementItemParams& block) {
        return block.Command == command && block.FrameIndex == frameIndex;
    });
    if (*item) return 1;
    TRY(addCommandItem(store, item, command / 500, command, frameIndex));
    TRY(RvoElementItem_SetSensorIndex(*item, sensorIndex));
    TRY(RvoElementItem_SetFrameIndex(*item, frameIndex));
    return RvoElementItem_AddChildItem(group, *item);
}
