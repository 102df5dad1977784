// Items from inside.
#pragma once

#include "InfoManage/RvoElementItem.h"

struct RvoElementItem : zObject {
    RvoElementItemParams block;

    struct Links {
        RVOElementSurfaceData* Surface = nullptr;
        RvoGlobalParams* GlobalParams = nullptr;
        RvoSensorConfig* SensorConfig = nullptr;
    } links;
    RvoElementItem* ParentItem = nullptr; // the item whose RefTab holds this one
    z32s ItemRegistered = 1;

    Owned<zArrayList> RefTab;      // of RvoElementItem*
    Owned<zArrayList> RefIndexTab; // of z16s: the ID of each
    Owned<zArrayList> FeatureTab;  // of RvoElemFeature*

    Owned<zArrayList> ExtraParams;
    Owned<zArrayList> ReferenceExtraParams;
    Owned<zObject> ProfileData; // a zArrayList or an array of any rank
    Owned<zObject> ReferenceProfileData;
    Owned<zArray1> OutputData;
};

// Makes a block from a file safe to use.
void repairStoredItem(RvoElementItemParams& block);

// A line's point and direction (A and B), and its length.
struct ItemLine {
    RvoCoordinate coordinate;
    z64f length;
};
ItemLine lineOf(const RvoElementItem& item);
