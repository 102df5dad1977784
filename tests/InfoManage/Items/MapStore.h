// A map with items to test on.
#pragma once

#include "Library.h"

#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "MeasureFeature/RvoElemFeature.h"

// Puts a feature of an item, or a definition, at the end of a map.
inline RvoElemFeature* addFeatureTo(RvoElementMapIO* store, RvoElementItem* from, z32s type = 1) {
    RvoElemFeature* feature = nullptr;
    EXPECT_EQ(RvoElemFeature_Construct(&feature, nullptr), 1);
    RvoElemFeature_SetType(feature, type);
    RvoElemFeature_SetID(feature, z32s(zArrayList_Count(RvoElementMapIO_FeatureMap(store))));
    zArrayList_Add(RvoElementMapIO_FeatureMap(store), &feature);
    zArrayList_Add(RvoElemFeature_RefTab(feature), &from);
    zArrayList_Add(RvoElementItem_FeatureTab(from), &feature);
    return feature;
}
inline RvoElemDefine* addDefinitionTo(RvoElementMapIO* store, z32s key, const char* name = "") {
    RvoElemDefine* made = nullptr;
    EXPECT_EQ(RvoElemDefine_Construct(&made, nullptr), 1);
    RvoElemDefine_SetKey(made, key);
    RvoElemDefine_SetName(made, name);
    RvoElemDefine_SetVisible(made, 1);
    zArrayList_Add(RvoElementMapIO_OrderMap(store), &made);
    return made;
}

class MapStore : public Owned<RvoElementMapIO> {
public:
    MapStore() { EXPECT_EQ(RvoElementMapIO_Construct(out(), nullptr), 1); }

    RvoElementItem* add(z32s itemType = RvoItemType_Point, z32s command = 0) {
        RvoElementItem* made = nullptr;
        z32s count = 0;
        EXPECT_EQ(RvoElementMapIO_AddNewElementItem(RvoElementMapIO_ElementMap(get()), &made, "", itemType, 0,
                                                    RvoElementMapIO_GlobalParams(get()),
                                                    RvoElementMapIO_SensorConfig(get()), &count, 1),
                  1);
        EXPECT_EQ(RvoElementItem_SetCommand(made, command), 1);
        return made;
    }
    RvoElemFeature* addFeature(RvoElementItem* from, z32s type = 1) {
        return addFeatureTo(get(), from, type);
    }
    RvoElemDefine* addDefinition(z32s key, const char* name = "") {
        return addDefinitionTo(get(), key, name);
    }

    Items<RvoElementItem*> items() const {
        return itemsOf<RvoElementItem*>(RvoElementMapIO_ElementMap(get()));
    }
    Items<RvoElemFeature*> features() const {
        return itemsOf<RvoElemFeature*>(RvoElementMapIO_FeatureMap(get()));
    }
    Items<RvoElemDefine*> definitions() const {
        return itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(get()));
    }
};

inline Items<RvoElementItem*> references(RvoElementItem* item) {
    return itemsOf<RvoElementItem*>(RvoElementItem_RefTab(item));
}
