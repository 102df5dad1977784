// Jobs for tests.
#pragma once

#include "Library.h"

#include "ElementTree/RVOElement.h"
#include "InfoManage/RVOElementFeature.h"
#include "InfoManage/RvoElementItem.h"
#include "InfoManage/RvoElementMapIO.h"

#include <string>

struct TestElement {
    Owned<RvoElement> element;

    TestElement() { EXPECT_EQ(RvoElement_Construct(element.out(), nullptr), 1); }
    operator RvoElement*() const { return element; }

    RvoElementMapIO* store() const { return RvoElement_ElementMapIO(element); }
    RvoGlobalParams* params() const { return RvoElement_GlobalParams(element); }

    RvoElementItem* addItem(z32s type) const {
        RvoElementItem* item = nullptr;
        z32s count = 0;
        EXPECT_EQ(RvoElementMapIO_AddNewElementItem(RvoElementMapIO_ElementMap(store()), &item, "Item", type,
                                                    0, params(), nullptr, &count, 1),
                  1);
        return item;
    }

    RvoElemFeature* addFeature(z32s type, std::initializer_list<RvoElementItem*> items = {},
                               z64f value = 0) const {
        RvoElemFeature* feature = nullptr;
        EXPECT_EQ(RvoElement_AddElementFeature(element, &feature, nullptr, type, 0, value, 0), 1);
        for (RvoElementItem* item : items)
            EXPECT_EQ(zArrayList_Add(RvoElemFeature_RefTab(feature), &item), 1);
        return feature;
    }
    Items<RvoElemFeature*> features() const {
        return itemsOf<RvoElemFeature*>(RvoElementMapIO_FeatureMap(store()));
    }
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
