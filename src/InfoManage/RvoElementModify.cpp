#include "InfoManage/RvoElementModify.h"

#include "ElementTree/RVOElement.h"
#include "InfoManage/RvoElementMapIO.x.h"

#include <utility>

// Exchanges entries that are out of order, each with the ones behind it: entries of equal order may change
// places, and jobs rely on the result.
zResult RvoElementApp_RenameDefination(RvoElement* element, void*, void*) {
    const zArrayList* map = RvoElementMapIO_FeatureMap(RvoElement_ElementMapIO(element));
    const Items<RvoElemFeature*> features = featuresIn(map);
    const Items<z16s> order = itemsOf<z16s>(RvoElement_MeasureOrderTable(element));
    if (order.count < features.count) return 1;
    for (z64s i = 0; i < features.count; ++i)
        for (z64s j = i + 1; j < features.count; ++j)
            if (order[i] > order[j]) {
                std::swap(order[i], order[j]);
                std::swap(features[i], features[j]);
            }
    return 1;
}

zResult RvoElementApp_AddFeature(RvoElement*, void*, void*, void*) { return 1; }
zResult RvoElementApp_DeleteFeature(RvoElement*, void*) { return 1; }
zResult RvoElementApp_RenameFeature(RvoElement*, void*, void*) { return 1; }
