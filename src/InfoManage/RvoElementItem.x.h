// Items from inside.
#pragma once

#include "InfoManage/RvoElementItem.h"

#include <iterator>

struct RvoElementItem : zObject {
    RvoElementItemParams block;

    struct Links {
        RVOElementSurfaceData* Surface = nullptr;
        RvoGlobalParams* GlobalParams = nullptr;
        RvoSensorConfig* SensorConfig = nullptr;
    } links;
    RvoElementItem* ParentItem = nullptr; // the item whose RefTab holds this one
    z32s ItemRegistered = 1;
    z32u RunPass = 0; // the last run that has reached the item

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

// Where a search on a mesh looks: the tilt from the z axis and its direction, in degrees.
struct SearchDirection {
    z64f A, B;
};
// The one that the item's DetectionOrder names, else its angles.
inline SearchDirection searchDirectionOf(const RvoElementItemParams& block) {
    constexpr SearchDirection named[] = {{0, 0}, {180, 0}, {90, 0}, {90, 180}, {90, 90}, {90, 270}};
    const bool isNamed = block.DetectionOrder >= 0 && z64u(block.DetectionOrder) < std::size(named);
    return isNamed ? named[block.DetectionOrder] : SearchDirection{block.AngleMax, block.AngleMin};
}

// Makes a block from a file safe to use.
void repairStoredItem(RvoElementItemParams& block);

// A line's point and direction (A and B), and its length.
struct ItemLine {
    RvoCoordinate coordinate;
    z64f length;
};
ItemLine lineOf(const RvoElementItem& item);
