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

// The references, of which some may be null.
inline Items<RvoElementItem*> referencesOf(const RvoElementItem& item) {
    return itemsOf<RvoElementItem*>(item.RefTab.get());
}

// The items of a list or of an array of any rank.
struct ContainerItems {
    RvoProfileContainerKind kind = RvoProfileContainer_None;
    void* data = nullptr;
    z64s count = 0;
    z64s itemSize = 0;
};
ContainerItems itemsInside(const zObject* container);

// Puts a copy of the list or array in the place of the target's. Without a source the target keeps its own.
zResult copyContainer(Owned<zObject>& target, const zObject* source);
zResult copyList(Owned<zArrayList>& target, const zArrayList* source);

constexpr z8u onePolyline = 20, twoPolylines = 21; // display modes of outlines

// Makes a block from a file safe to use.
void repairStoredItem(RvoElementItemParams& block);

// A line's point and direction (A and B), and its length.
struct ItemLine {
    RvoCoordinate coordinate;
    z64f length;
};
ItemLine lineOf(const RvoElementItem& item);
