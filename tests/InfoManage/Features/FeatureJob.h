// A job whose features are tested.
#pragma once

#include "ElementTree/Job.h"

#include "InfoManage/Features/RVOElementFeature.h"

#include <string>

class FeatureJob : public Job {
public:
    RvoElementItem* addItem(z32s type) { return add(type, 0); }
    RvoElemFeature* addFeatureOver(std::initializer_list<RvoElementItem*> items, z32s type, z64f value = 0) {
        RvoElemFeature* feature = nullptr;
        EXPECT_EQ(RvoElement_AddElementFeature(get(), &feature, nullptr, type, 0, value, 0), 1);
        for (RvoElementItem* item : items)
            EXPECT_EQ(zArrayList_Add(RvoElemFeature_RefTab(feature), &item), 1);
        return feature;
    }
    Items<RvoElemFeature*> features() const { return itemsOf<RvoElemFeature*>(RvoElement_FeatureMap(get())); }

    // "label type, ..." of the features from `first` on; "-" stands before those that aren't used.
    std::string listed(z64s first = 0) const {
        std::string text;
        for (z64s i = first; i < features().count; ++i) {
            RvoElemFeature* feature = features()[i];
            if (!text.empty()) text += ", ";
            if (!RvoElemFeature_IsUsed(feature)) text += "-";
            text += RvoElemFeature_Label(feature) + (" " + std::to_string(RvoElemFeature_Type(feature)));
        }
        return text;
    }
};
