// Features from inside.
#pragma once

#include "MeasureFeature/RvoElemFeature.h"

struct RvoElemFeature : zObject {
    RvoElemFeatureParams block;
    Owned<zArrayList> RefTab;      // of RvoElementItem*
    Owned<zArrayList> RefIndexTab; // of z16s: the ID of each
};

// Makes a block from a file safe to use.
void repairStoredFeature(RvoElemFeatureParams& block);
