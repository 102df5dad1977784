// A job to test on.
#pragma once

#include "InfoManage/Items/MapStore.h"

#include "ElementTree/RVOElement.h"
#include "InfoManage/Features/RVOElementFeature.h"

class Job : public Owned<RvoElement> {
public:
    Job() { EXPECT_EQ(RvoElement_Construct(out(), nullptr), 1); }

    RvoElementItem* add(z32s itemType, z32s command, std::initializer_list<RvoElementItem*> references = {}) {
        RvoElementItem* item = nullptr;
        EXPECT_EQ(RvoElement_AddElementItem(get(), &item, nullptr, itemType), 1);
        EXPECT_EQ(RvoElementItem_SetCommand(item, command), 1);
        for (RvoElementItem* reference : references) zArrayList_Add(RvoElementItem_RefTab(item), &reference);
        return item;
    }
    RvoElemFeature* addFeature(RvoElementItem* from, z32s type = 1) {
        return addFeatureTo(RvoElement_ElementMapIO(get()), from, type);
    }
    RvoElemFeature* addFeatureOver(std::initializer_list<RvoElementItem*> items, z32s type, z64f value = 0) {
        RvoElemFeature* feature = nullptr;
        EXPECT_EQ(RvoElement_AddElementFeature(get(), &feature, nullptr, type, 0, value, 0), 1);
        for (RvoElementItem* item : items)
            EXPECT_EQ(zArrayList_Add(RvoElemFeature_RefTab(feature), &item), 1);
        return feature;
    }
    RvoElemDefine* addDefinition(z32s key, const char* name) {
        return addDefinitionTo(RvoElement_ElementMapIO(get()), key, name);
    }
    RvoGlobalParams* params() const { return RvoElement_GlobalParams(get()); }
};
