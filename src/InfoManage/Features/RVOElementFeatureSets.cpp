// Sets of features that an item gets at once, of which its settings use some.
#include "InfoManage/Features/RVOElementFeature.h"
#include "InfoManage/Items/PaneItem.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr z8u noUnit = 2, percent = 3, millimetre = 10, micrometre = 14; // 0 is the default unit of the type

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

// R stands for the roughness profile, W for the waviness, P for the primary profile.
enum Letters {
    common,    // one label for all
    perKind,   // one for each
    perPrimary // another one for the primary profile only
};
struct ProfileParameter {
    const char* label;
    Letters letters;
    z8u unit = 0;
};
// clang-format off
constexpr ProfileParameter profileParameters[] = {
    // 185 to 203
    {"Ra(um)", perKind, micrometre},
    {"Rz(um)", perKind, micrometre},
    {"Rq(um)", perKind, micrometre},
    {"Rv(um)", perKind, micrometre},
    {"Rp(um)", perKind, micrometre},
    {"Rsk", perKind},
    {"Rku", perKind},
    {"Rt(um)", perKind, micrometre},
    {"Rz(JIS)(um)", perKind, micrometre},
    {"Rp1(um)", perKind, micrometre},
    {"Rv1max(um)", perKind, micrometre},
    {"Rz1max(um)", perKind, micrometre},
    {"Rz(n)(um)", perKind, micrometre},
    {"Rmax(um)", perKind, micrometre},
    {"Rpm(um)", perKind, micrometre},
    {"Rt(um)", perKind, micrometre},
    {"Rpt(um)", perKind, micrometre},
    {"Rvt(um)", perKind, micrometre},
    {"Rzx(um)", perKind, micrometre},
    // 204 to 208
    {"Ral", perKind},
    {"Rsw", perKind},
    {"WDsm", common, millimetre},
    {"WDc(um)", common, micrometre},
    {"WDt(um)", common, micrometre},
    // 209 to 213
    {"Rdq", perKind},
    {"Rda", perKind},
    {"Rdt", perKind},
    {"Rdl", perKind, millimetre},
    {"Rdr", common},
    // 214 to 220
    {"Rmr", perKind},
    {"Rmc(um)", perKind, micrometre},
    {"Rdc(um)", perKind, micrometre},
    {"Rmr(Rz/4)", common},
    {"Rtp(um)", perKind}, // percent, whatever it is called
    {"Htp(um)", common, micrometre},
    {"Rmr_JIS", common},
    // 221 to 238
    {"Rk(um)", perKind, micrometre},
    {"Rpk(um)", perKind, micrometre},
    {"Rvk(um)", perKind, micrometre},
    {"Mr1", common},
    {"Mr2", common},
    {"A1", common},
    {"A2", common},
    {"Rpk1(um)", perKind, micrometre},
    {"Rvk1(um)", perKind, micrometre},
    {"CV", common},
    {"APH(um)", common, micrometre},
    {"AVH(um)", common, micrometre},
    {"Rvk/Rk", perKind},
    {"Rpq(um)", perPrimary, micrometre},
    {"Rvq(um)", perPrimary, micrometre},
    {"Rmq", perPrimary},
    {"Rpkx(um)", perKind, micrometre},
    {"Rvkx(um)", perKind, micrometre},
    // 239 to 244
    {"Rvm", perKind},
    {"Rvv", perKind},
    {"Rvmp", perKind},
    {"Rvmc", perKind},
    {"Rvvc", perKind},
    {"Rvvv", perKind},
    // 245 to 252
    {"Rsm", perKind, millimetre},
    {"Rsmx", perKind},
    {"Rsmq", perKind},
    {"Rc(um)", perKind, micrometre},
    {"Rcx", perKind},
    {"Rcq", perKind},
    {"Rpc", perKind},
    {"Pc", common},
    // 253 to 273
    {"R(um)", common, micrometre},
    {"AR", common, millimetre},
    {"Rx(um)", common, micrometre},
    {"Rt(um)", common, micrometre},
    {"Kr", common},
    {"Nr", common},
    {"SR(um)", common, micrometre},
    {"SAR", common, millimetre},
    {"W(um)", common, micrometre},
    {"AW", common, millimetre},
    {"Wx(um)", common, micrometre},
    {"Wte(um)", common, micrometre},
    {"Kw", common},
    {"Nw", common},
    {"SW(um)", common, micrometre},
    {"SAW", common, millimetre},
    {"Trc", common},
    {"HTrc(um)", common, micrometre},
    {"Rke(um)", common, micrometre},
    {"Rpke(um)", common, micrometre},
    {"Rvke(um)", common, micrometre},
};
// clang-format on
static_assert(std::size(profileParameters) ==
              RvoFeatureType_ProfileRoughnessLast - RvoFeatureType_ProfileRoughness + 1);

}

zResult RvoElement_AddFeatureDeviationHistogram(RvoElement* element, RvoElementItem* item) {
    CHECK(element);
    CHECK(item);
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
    CHECK(element);
    CHECK(item);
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
    CHECK(element);
    CHECK(item);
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
    const auto& [label, letters, ownUnit] = profileParameters[featureType - RvoFeatureType_ProfileRoughness];
    zStrCopy(text, capacity, label); // cuts a long one
    const bool isWaviness = profileKind == 1, isPrimary = profileKind == 2;
    if ((isWaviness && letters == perKind) || (isPrimary && letters != common))
        std::replace(text, text + zStrLength(text), 'R', isWaviness ? 'W' : 'P');
    if (ownUnit) *unit = ownUnit;
    return 1;
}

zResult RvoElement_AddFeaturePlaneLineTransGaps(RvoElement* element, RvoElementItem* item) {
    CHECK(element);
    CHECK(item);
    constexpr const char* sides[] = {"Gap Left", "Gap Top", "Gap Right", "Gap Bottom"};
    NoteFirst note = planeLineItem::firstGap.field;
    for (z32s side = 0; side < 4; ++side)
        for (z32s n = 1; n <= gapsPerSide; ++n, note = nullptr)
            TRY(addGap(element, item, sides[side], n, RvoFeatureType_GapLeft + side, note));
    return 1;
}

zResult RvoElement_AddFeatureFreeFormStepGaps(RvoElement* element, RvoElementItem* item) {
    CHECK(element);
    CHECK(item);
    constexpr const char* gaps[] = {"Front Gap Before", "Reverse Gap Before", "Front Gap After",
                                    "Reverse Gap After"};
    NoteFirst note = &RvoElementItemParams::SearchMode;
    for (z32s step = 1; step <= 16; ++step)
        for (z32s gap = 0; gap < 4; ++gap, note = nullptr)
            TRY(addGap(element, item, gaps[gap], step, RvoFeatureType_FrontGapBefore + gap, note));
    return 1;
}
