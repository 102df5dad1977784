// A job whose features are tested.
#pragma once

#include "ElementTree/Job.h"

#include <string>

class FeatureJob : public Job {
public:
    RvoElementItem* addItem(z32s type) { return add(type, 0); }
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
