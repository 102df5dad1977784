// Between items and features there are links for the work and IDs for the files.
#include "InfoManage/Items/ConeItem.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"

#include "Platform/Class.h"

#include <algorithm>

// ---- from links to IDs

bool keepsFeatureIds(const RvoElementMapIO* store) {
    const Items<RvoElemFeature*> features = featuresIn(store->FeatureMap);
    const Items<RvoElementItem*> items = itemsIn(store->ElementMap);
    return std::any_of(features.begin(), features.end(),
                       [](const RvoElemFeature* feature) {
                           return feature && feature->block.Type >= RvoFeatureType_GapLeft &&
                                  feature->block.Type <= RvoFeatureType_UnwrapValue;
                       }) ||
           std::any_of(items.begin(), items.end(), [](const RvoElementItem* item) {
               return item && item->ExtraParams && item->block.ExtraType == RvoItemDataType_Bytes756;
           });
}

namespace {

// Only items of the map have an ID that means something to a file.
zResult listIds(zArrayList* ids, const zArrayList* references, Items<RvoElementItem*> items) {
    TRY(zArrayList_Clear(ids));
    for (const RvoElementItem* reference : itemsIn(references)) {
        if (!reference) continue;
        const auto id = z16s(reference->block.ID);
        if (itemAt(items, id) == reference) TRY(zArrayList_Add(ids, &id));
    }
    return 1;
}

zResult numberItems(Items<RvoElementItem*> items) {
    for (z64s i = 0; i < items.count; ++i)
        if (items[i]) items[i]->block.ID = z16u(i);
    for (RvoElementItem* item : items) {
        if (!item) continue;
        item->block.ParentID = item->ParentItem ? item->ParentItem->block.ID : z16u(noItem);
        TRY(listIds(item->RefIndexTab, item->RefTab, items));
    }
    return 1;
}

zResult numberFeatures(Items<RvoElementItem*> items, Items<RvoElemFeature*> features, bool keepIds) {
    for (z64s i = 0; i < features.count; ++i) {
        if (!features[i]) continue;
        if (!keepIds) features[i]->block.ID = z16u(i);
        TRY(listIds(features[i]->RefIndexTab, features[i]->RefTab, items));
    }
    return 1;
}

// A file holds the labels of all definitions as one table, of which each definition has the next ones. The
// places have 16 bits; a reader goes on counting where they start again from 0.
void numberOptionTexts(Items<RvoElemDefine*> definitions) {
    z64s next = 0;
    for (RvoElemDefine* definition : definitions) {
        if (!definition) continue;
        const z64s count = zArrayList_Count(definition->OptionsInt);
        definition->block.StringStart = z16u(count > 0 ? next : 0);
        definition->block.StringCount = z16u(count);
        next += z16u(count);
    }
}

}

zResult RvoElementMapIO_CreateRefIndexTable(RvoElementMapIO* store) {
    CHECK(store);
    const Items<RvoElementItem*> items = itemsIn(store->ElementMap);
    TRY(numberItems(items));
    TRY(numberFeatures(items, featuresIn(store->FeatureMap), keepsFeatureIds(store)));
    numberOptionTexts(definitionsIn(store->OrderMap));
    return 1;
}

// ---- from IDs to links

namespace {

zResult linkReferences(RvoElementItem* item, Items<RvoElementItem*> items) {
    const Items<z16s> stored = itemsOf<z16s>(item->RefIndexTab.get());
    if (stored.count == 0) return 1;
    Buffer<z16s> ids;
    TRY(ids.allocate(stored.count));
    std::copy(stored.begin(), stored.end(), ids.begin());

    const z16s countInUse = item->block.RefItemCount;
    TRY(zArrayList_Clear(item->RefTab));
    TRY(zArrayList_Clear(item->RefIndexTab));
    for (const z16s id : ids) {
        RvoElementItem* const reference = itemAt(items, id);
        if (reference && !isAbove(reference, item)) TRY(RvoElementItem_AddChildItem(item, reference));
    }
    item->block.RefItemCount = countInUse;
    return 1;
}

// Jobs of earlier versions hold some fitted cones upside down.
void standOnPoints(RvoElementItem& cone) {
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(cone.block.Coordinate);
    const ConeShape shape = ConeShape::of(cone.block.Dimension);
    z64f off = 0, offTurned = 0;
    for (const RvoElementItem* point : referencesOf(cone)) {
        if (!point || point->block.Type != RvoItemType_Point) continue;
        const zPoint3d64f p = pointToInner(frame, positionOf(point->block.Coordinate));
        off += std::abs(std::hypot(p.x, p.y) - shape.radiusAt(p.z));
        offTurned += std::abs(std::hypot(p.x, p.y) - shape.radiusAt(-p.z));
    }
    constexpr RvoTransform3D aboutX = {1, 0, 0, 0, 0, -1, 0, 0, 0, 0, -1, 0};
    if (offTurned < off / 2) cone.block.Coordinate = RvoGeomCommon_CoordinateParams(frame * aboutX);
}

}

void adoptOrphans(Items<RvoElementItem*> items, const Departing& departing) {
    for (z64s i = items.count - 1; i >= 0; --i) {
        if (!items[i] || departing.has(items[i])) continue;
        for (RvoElementItem* reference : referencesOf(*items[i])) {
            if (!reference || reference->ParentItem || isAbove(reference, items[i])) continue;
            reference->ParentItem = items[i];
            reference->block.ParentID = items[i]->block.ID;
        }
    }
}

zResult linkItems(Items<RvoElementItem*> items) {
    for (RvoElementItem* item : items)
        if (item) item->ParentItem = nullptr;
    for (RvoElementItem* item : items)
        if (item) TRY(linkReferences(item, items));
    for (RvoElementItem* item : items) {
        if (!item || item->ParentItem) continue;
        RvoElementItem* const parent = itemAt(items, z16s(item->block.ParentID));
        if (!isAbove(item, parent)) item->ParentItem = parent;
    }
    for (RvoElementItem* item : items)
        if (item && item->block.Type == RvoItemType_Cone) standOnPoints(*item);
    return 1;
}

zResult linkFeatures(Items<RvoElementItem*> items, Items<RvoElemFeature*> features) {
    for (RvoElementItem* item : items)
        if (item) TRY(zArrayList_Clear(item->FeatureTab));
    for (RvoElemFeature* feature : features) {
        if (!feature) continue;
        const Items<z16s> ids = itemsOf<z16s>(feature->RefIndexTab.get());
        if (ids.count > 0) TRY(zArrayList_Clear(feature->RefTab));
        for (const z16s id : ids)
            if (RvoElementItem* const item = itemAt(items, id)) TRY(zArrayList_Add(feature->RefTab, &item));
        for (RvoElementItem* item : itemsIn(feature->RefTab))
            if (item) TRY(zArrayList_Add(item->FeatureTab, &feature));
    }
    return 1;
}

zResult RvoElementMapIO_FillReferenceTable(RvoElementMapIO* store) {
    CHECK(store);
    const Items<RvoElementItem*> items = itemsIn(store->ElementMap);
    TRY(linkItems(items));
    return linkFeatures(items, featuresIn(store->FeatureMap));
}
