// Groups of polynomial surfaces.
#include "ElementTree/ItemGroups.h"
#include "InfoManage/ToolParams/RvoPolynomialParams.h"
#include "Platform/Class.h"

zResult RvoElement_SetPolynomItemParameters(RvoElement* element, RvoElementItem* item,
                                            RvoPolynomialParams* params, z32s* counter, z32s index) {
    CHECK(element);
    CHECK(item);
    CHECK(params);
    item->block.SiblingCount = z16s(RvoPolynomialParams_MaxCount(params));
    item->block.SiblingIndex = z16u(index);
    TRY(RvoElementItem_SetSensorIndex(item, RvoPolynomialParams_SensorIndex(params)));
    COPY_SETTING(RvoPolynomialParams, Order, Sensitivity1, counter);
    COPY_SETTING(RvoPolynomialParams, OutputMode, Sensitivity2, counter);
    COPY_SETTING(RvoPolynomialParams, Step, Sensitivity3, counter);
    COPY_SETTING(RvoPolynomialParams, ExcludingFeature, Decision, counter);
    COPY_SETTING(RvoPolynomialParams, NegativeArea, LowThreshold, counter, shownWithDecision);
    COPY_SETTING(RvoPolynomialParams, PositiveArea, HighThreshold, counter, shownWithDecision);
    item->block.DetectionMode = RvoPolynomialParams_MaxRepeat(params);
    COPY_SETTING(RvoPolynomialParams, Repeat, Threshold, counter, shownWithDecision);
    return ADD_REGIONS(RvoPolynomialParams);
}

constexpr GroupKind polynomials = {.itemType = RvoItemType_Polynomial,
                                   .command = RvoCommand_GroupPolynomials,
                                   .hiddenAtMatching = singleItem | groupItem | groupedItems};
constexpr zResult noFeatures = 1;
DEFINE_GROUP(Polynomial, RvoPolynomialParams, polynomials, 0,
             RvoElement_SetPolynomItemParameters(element, item, params, counter, index), noFeatures)
