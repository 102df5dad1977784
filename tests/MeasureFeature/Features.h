// Features for tests.
#pragma once

#include "InfoManage/Items/Items.h"

#include "MeasureFeature/RvoElemFeature.h"

inline Owned<RvoElemFeature> makeFeature(z32s type, std::initializer_list<RvoElementItem*> items = {}) {
    Owned<RvoElemFeature> feature;
    EXPECT_EQ(RvoElemFeature_Construct(feature.out(), nullptr), 1);
    RvoElemFeature_SetType(feature, type);
    for (RvoElementItem* item : items) EXPECT_EQ(zArrayList_Add(RvoElemFeature_RefTab(feature), &item), 1);
    return feature;
}

inline Owned<RvoElementItem> measuredItem(z32s type, RvoCoordinate coordinate, zPoint3d64f dimension = {}) {
    Owned<RvoElementItem> item = makeItem(type);
    RvoElementItem_SetCoordinate(item, coordinate);
    RvoElementItem_SetDimension(item, dimension);
    RvoElementItem_SetMeasureStatus(item, 1);
    return item;
}

// The value that an evaluator gives a new feature over these items. `notMeasured` when it gives none.
constexpr z64f notMeasured = -1e300;
template <class Evaluate, class... More>
z64f evaluated(Evaluate* evaluate, z32s type, std::initializer_list<RvoElementItem*> items, More... more) {
    const Owned<RvoElemFeature> feature = makeFeature(type, items);
    EXPECT_EQ(evaluate(feature, more...), 1);
    return RvoElemFeature_IsMeasured(feature) ? RvoElemFeature_Value(feature) : notMeasured;
}
