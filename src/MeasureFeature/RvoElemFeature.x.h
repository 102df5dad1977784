// Features from inside.
#pragma once

#include "MeasureFeature/RvoElemFeature.h"

struct RvoElemFeature : zObject {
    RvoElemFeatureParams block;
    Owned<zArrayList> RefTab;      // of RvoElementItem*
    Owned<zArrayList> RefIndexTab; // of z16s: the ID of each
    Owned<zArrayList> ValueList;   // of z64f
};

// The items that it is computed from, of which some may be null.
inline Items<RvoElementItem*> referencesOf(const RvoElemFeature& feature) {
    return itemsOf<RvoElementItem*>(feature.RefTab.get());
}

// Makes a block from a file safe to use.
void repairStoredFeature(RvoElemFeatureParams& block);
