// Making single features.
#include "InfoManage/Features/RVOElementFeature.h"

#include "ElementTree/RvoFeatureEvaluation.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Platform/Class.h"

#include <iterator>

namespace {

// A setting of an item that can be published as a feature.
struct PublishedSetting {
    z32s editSlot;
    const char* label; // blanks at the end belong to it
    z32s featureType;
    z64f (*value)(RvoElementItem* item);
};

template <auto getter> z64f valueOf(RvoElementItem* item) { return z64f(getter(item)); }

// clang-format off
constexpr PublishedSetting publishedSettings[] = {
    {2,  "Reference Count",  143, valueOf<RvoElementItem_RefItemCount>},
    {3,  "Decision ",        161, valueOf<RvoElementItem_Decision>},
    {4,  "Sensitivity1",     151, valueOf<RvoElementItem_Sensitivity1>},
    {7,  "Start Angle",      147, valueOf<RvoElementItem_StartAngle>},
    {8,  "Decision1 ",       162, valueOf<RvoElementItem_Decision1>},
    {9,  "Sensitivity2",     152, valueOf<RvoElementItem_Sensitivity2>},
    {10, "Minimum Angle",    149, valueOf<RvoElementItem_AngleMin>},
    {11, "Maximum Angle",    148, valueOf<RvoElementItem_AngleMax>},
    {12, "Maximum Count",    150, valueOf<RvoElementItem_MaxCount>},
    {13, "Use Filter",       155, valueOf<RvoElementItem_Filter>},
    {14, "Decision2 ",       163, valueOf<RvoElementItem_Decision2>},
    {15, "Sensitivity3",     153, valueOf<RvoElementItem_Sensitivity3>},
    {16, "Threshold ",       157, valueOf<RvoElementItem_Threshold>},
    {17, "Low Threshold ",   158, valueOf<RvoElementItem_LowThreshold>},
    {18, "High Threshold ",  159, valueOf<RvoElementItem_HighThreshold>},
    {19, "Decision3 ",       164, valueOf<RvoElementItem_Decision3>},
    {20, "Decision4 ",       165, valueOf<RvoElementItem_Decision4>},
    {21, "Sensitivity4",     154, valueOf<RvoElementItem_Sensitivity4>},
    {22, "Filter Width ",    156, valueOf<RvoElementItem_FilterWidth>},
    {23, "Direction Order ", 160, valueOf<RvoElementItem_DetectionOrder>},
    {26, "Dimension X",      144, valueOf<RvoElementItem_DimensionX>},
    {27, "Dimension Y",      145, valueOf<RvoElementItem_DimensionY>},
    {28, "Dimension Z",      146, valueOf<RvoElementItem_DimensionZ>},
    {29, "Position X",       33,  valueOf<RvoElementItem_CoordinateX>},
    {30, "Position Y",       34,  valueOf<RvoElementItem_CoordinateY>},
    {31, "Position Z",       35,  valueOf<RvoElementItem_CoordinateZ>},
    {32, "Tilt Angle",       1,   valueOf<RvoElementItem_CoordinateA>},
    {33, "Direction Angle",  2,   valueOf<RvoElementItem_CoordinateB>},
    {34, "Rotation Angle",   3,   valueOf<RvoElementItem_CoordinateC>},
    {35, "Deviation",        109, valueOf<RvoElementItem_Deviation>},
};
// clang-format on

const PublishedSetting* publishedSetting(z32s editSlot) {
    const PublishedSetting* found =
        std::ranges::find(publishedSettings, editSlot, &PublishedSetting::editSlot);
    return found != std::end(publishedSettings) ? found : nullptr;
}

}

zResult addItemFeature(RvoElement* element, RvoElementItem* item, const char* label, z32s featureType,
                       z32s unit, z64f value) {
    RvoElemFeature* feature = nullptr;
    TRY(RvoElement_AddElementFeature(element, &feature, label, featureType, unit, value, 0));
    return linkFeature(feature, item);
}

zResult RvoElement_AddElementFeature(RvoElement* element, RvoElemFeature** feature, const char* label,
                                     z32s featureType, z32s unit, z64f value, z32s measured) {
    CHECK(element);
    return RvoElementMapIO_AddElementFeature(RvoElement_ElementMapIO(element), feature, label, featureType,
                                             unit, value, measured);
}

zResult RvoElement_CreateNewFeature(RvoElement* element, z32s featureType) {
    CHECK(element);
    const zArrayList* selected = RvoElementMapIO_SelectedItems(RvoElement_ElementMapIO(element));
    if (zArrayList_Count(selected) == 0) return 0;
    RvoElemFeature* feature = nullptr;
    TRY(RvoElement_AddElementFeature(element, &feature, nullptr, featureType, 0, 0, 0));
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(selected)) {
        if (!item) continue;
        TRY(RvoElementItem_SetMeasureStatus(item, 1));
        TRY(linkFeature(feature, item));
    }
    return RvoElement_EvaluateFeature(element, feature);
}

zResult RvoElement_AddElementDefineFeature(RvoElement* element, const char* label, z32s itemId, z32s editSlot,
                                           z32s unit) {
    CHECK(element);
    RvoElementItem* item = RvoElementMapIO_ItemAfterID(RvoElement_ElementMapIO(element), itemId);
    const PublishedSetting* setting = publishedSetting(editSlot);
    if (!item || !setting) return 1;
    zText64 text = "";
    if (label && *label)
        TRY(zStrCopy(text, sizeof text, label));
    else
        TRY(zStrPrintf(text, sizeof text, "%s %d", setting->label, itemId + 1));
    return addItemFeature(element, item, text, setting->featureType, unit, setting->value(item));
}

zResult evaluateSetting(RvoElemFeature* feature) {
    const auto* setting =
        std::ranges::find(publishedSettings, feature->block.Type, &PublishedSetting::featureType);
    RvoElementItem* item = itemAt(*feature, 0);
    if (item && setting != std::end(publishedSettings)) setMeasured(*feature, setting->value(item));
    return 1;
}

z32s RvoElement_CheckDefineFeatureEnabled(z32s editSlot) { return publishedSetting(editSlot) ? 1 : 0; }

z32s RvoElement_FeatureCount(RvoElement* element) {
    CHECK(element);
    return z32s(zArrayList_Count(RvoElementMapIO_FeatureMap(RvoElement_ElementMapIO(element))));
}

z32s RvoElement_OutputSurfaceCount(RvoElement* element) {
    CHECK(element);
    return RvoGlobalParams_UsedSurfaceOutputCount(RvoElement_GlobalParams(element));
}

z32s RvoElement_DefaultFeatureUnit(RvoElement* element, z32s featureType) {
    CHECK(element);
    return RvoGlobalParams_DefaultFeatureUnit(RvoElement_GlobalParams(element), featureType);
}

zResult RvoElement_SetFeatureDefault(RvoElement*, RvoElemFeature*) { return 1; }
