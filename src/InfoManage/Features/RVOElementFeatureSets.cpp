// Sets of features that an item gets at once, of which its settings use some.
#include "InfoManage/Features/RVOElementFeature.h"
#include "InfoManage/Items/PaneItem.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "ProfileGeometry/Roughness/ProfileParameters.h"
#include "Utilities/Names/RvoGeomUnits.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr z32s noUnit = RvoUnit_None, percent = RvoUnit_Percent, millimetre = RvoUnit_Millimetre,
               micrometre = RvoUnit_Micrometre;

// Stores the ID of a set's first feature in its item.
using NoteFirst = z32s RvoElementItemParams::*;

zResult addFeature(RvoElement* element, RvoElementItem* item, const char* label, z32s type, z32s unit,
                   NoteFirst note = nullptr) {
    RvoElemFeature* feature = nullptr;
    TRY(RvoElement_AddElementFeature(element, &feature, label, type, unit, 0, 0));
    if (note) item->block.*note = z16s(RvoElemFeature_ID(feature));
    TRY(linkFeature(feature, item));
    return RvoElement_CheckParticularFeatureUsed(element, feature);
}

zResult addGap(RvoElement* element, RvoElementItem* item, const char* name, z32s number, z32s type,
               NoteFirst note) {
    zText64 label;
    TRY(zStrPrintf(label, sizeof label, "%s%d", name, number));
    return addFeature(element, item, label, type, millimetre, note);
}

struct ArealParameter {
    const char* name;
    z32s unit;
};
// In the order of the feature types.
constexpr ArealParameter arealParameters[] = {
    {"Sa", micrometre}, {"Sz", micrometre}, {"Sq", micrometre},  {"Sv", micrometre},
    {"Sp", micrometre}, {"Sku", noUnit},    {"Ssk", noUnit},     {"Sdq", noUnit},
    {"Sdr", noUnit},    {"Sk", micrometre}, {"Spk", micrometre}, {"Svk", micrometre},
    {"Smr1", percent},  {"Smr2", percent},  {"Sal", micrometre}, {"Str", noUnit}};

}

zResult RvoElement_AddFeatureDeviationHistogram(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    const z32s length = RvoElement_DefaultFeatureUnit(element, RvoFeatureType_HistogramMinimum);
    TRY(addFeature(element, item, "Standard Deviation", RvoFeatureType_StandardDeviation, length));
    TRY(addFeature(element, item, "Minimum", RvoFeatureType_HistogramMinimum, 0));
    for (z32s i = 1; i < 20; ++i) {
        zText64 label;
        TRY(zStrPrintf(label, sizeof label, "Deviation (%d %%)", 5 * i));
        TRY(addFeature(element, item, label, RvoFeatureType_HistogramMinimum + i, 0));
    }
    return addFeature(element, item, "Maximum", RvoFeatureType_HistogramMaximum, 0);
}

zResult RvoElement_AddFeatureSurfaceRoughness(RvoElement* element, RvoElementItem* item, z32s index) {
    CHECK(element, item);
    z32s type = RvoFeatureType_ArealRoughness;
    for (const auto& [name, unit] : arealParameters) {
        zText64 label;
        TRY(zStrPrintf(label, sizeof label, unit == micrometre ? "%s%d(um)" : "%s%d", name,
                       clampToInt32(index + 1.0)));
        TRY(addFeature(element, item, label, type++, unit));
    }
    return 1;
}

zResult RvoElement_AddFeatureProfileRoughness(RvoElement* element, RvoElementItem* item, z32s) {
    CHECK(element, item);
    for (z32s type = RvoFeatureType_ProfileRoughness; type <= RvoFeatureType_ProfileRoughnessLast; ++type) {
        zText64 label = "";
        z32s unit = noUnit;
        TRY(RvoElement_FeatureProfileRoughnessLabel(type, 0, label, sizeof label, &unit));
        TRY(addFeature(element, item, label, type, unit));
    }
    return 1;
}

zResult RvoElement_FeatureProfileRoughnessLabel(z32s featureType, z32s profileKind, char* text, z64u capacity,
                                                z32s* unit) {
    if (featureType < RvoFeatureType_ProfileRoughness || featureType > RvoFeatureType_ProfileRoughnessLast)
        return 1;
    const z32s parameter = featureType - RvoFeatureType_ProfileRoughness,
               ownUnit = profileLabel(parameter).unit;
    writeProfileLabel(parameter, profileKind, text, capacity);
    if (ownUnit != RvoUnit_OfType) *unit = ownUnit;
    return 1;
}

zResult RvoElement_AddFeaturePlaneLineTransGaps(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    constexpr const char* sides[] = {"Gap Left", "Gap Top", "Gap Right", "Gap Bottom"};
    NoteFirst note = planeLineItem::firstGap.field;
    for (z32s side = 0; side < 4; ++side)
        for (z32s n = 1; n <= gapsPerSide; ++n, note = nullptr)
            TRY(addGap(element, item, sides[side], n, RvoFeatureType_GapLeft + side, note));
    return 1;
}

zResult RvoElement_AddFeatureFreeFormStepGaps(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    constexpr const char* gaps[] = {"Front Gap Before", "Reverse Gap Before", "Front Gap After",
                                    "Reverse Gap After"};
    NoteFirst note = &RvoElementItemParams::SearchMode;
    for (z32s step = 1; step <= 16; ++step)
        for (z32s gap = 0; gap < 4; ++gap, note = nullptr)
            TRY(addGap(element, item, gaps[gap], step, RvoFeatureType_FrontGapBefore + gap, note));
    return 1;
}
