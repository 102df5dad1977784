// Statistics of the children of a group, and the template that its parts match.
#include "MeasureFeature/RvoElemFeature.x.h"
#include "MeasureFeature/RvoFeatureApply.h"
#include "Platform/Class.h"

#include <limits>

namespace {

// Computes averages, extremes and counts over the children of a group, and picks the template that
// most of its parts resemble. Statistics go through one table that says which value to read and
// from where. For matching, each measured part votes for its nearest template. The templates'
// PixelCount fields hold the tally, and the winner is left in the group of templates, where later
// features read it. A result of 1 doesn't mean that the feature got a value: without usable input
// it stays as it was or is cleared.
constexpr z8u noTemplate = 255; // in the DataType of such a group

bool isGroup(const RvoElementItem* item) { return item && item->block.Type == RvoItemType_Group; }
// Reads the item without a null test, so isGroup has to come first, as in both callers.
bool isTemplateGroup(const RvoElementItem* item) {
    return item->block.Command == RvoCommand_GroupUserRegions;
}

const RvoElementItem* groupOf(const RvoElemFeature& feature) {
    for (const RvoElementItem* item : referencesOf(feature))
        if (isGroup(item) && !isTemplateGroup(item)) return item;
    return nullptr;
}

// What a group's child was measured on.
RvoElementItem* measuredReference(const RvoElementItem& child) {
    // Only the first reference counts: if it isn't measured, a measured one behind it isn't used.
    const Items<RvoElementItem*> references = referencesOf(child);
    return references.count > 0 && isMeasured(references[0]) ? references[0] : nullptr;
}

enum Statistic { average, maximum, minimum };

struct Quantity {
    // Where a quantity has only an average, as with the angles, the other two entries are 0.
    z32s featureTypes[3]; // by Statistic
    // Decides what a field means: Coordinate.A is an angle in the referenced item but the area in
    // the child.
    bool ofReference;     // of the item that the child refers to, not of the child itself
    z64f (*value)(const RvoElementItemParams&);
};

// clang-format off
constexpr Quantity quantities[] = {
    {{RvoFeatureType_AverageHeight, RvoFeatureType_MaxHeight, RvoFeatureType_MinHeight}, true,  [](const auto& item) { return item.Dimension.z; }},
    {{RvoFeatureType_AverageWidth, RvoFeatureType_MaxWidth, RvoFeatureType_MinWidth}, true,  [](const auto& item) { return item.Dimension.x; }},
    {{RvoFeatureType_AverageLength, RvoFeatureType_MaxLength, RvoFeatureType_MinLength}, true,  [](const auto& item) { return item.Dimension.y; }},
    {{RvoFeatureType_AverageAngleA}, true,  [](const auto& item) { return item.Coordinate.A; }},
    {{RvoFeatureType_AverageAngleB}, true,  [](const auto& item) { return item.Coordinate.B; }},
    {{RvoFeatureType_AverageAngleC}, true,  [](const auto& item) { return item.Coordinate.C; }},
    {{RvoFeatureType_AverageDeviation}, true,  [](const auto& item) { return item.Deviation; }},
    {{RvoFeatureType_AverageCenterX, RvoFeatureType_MaxCenterX, RvoFeatureType_MinCenterX}, false, [](const auto& item) { return item.Coordinate.X; }},
    {{RvoFeatureType_AverageCenterY, RvoFeatureType_MaxCenterY, RvoFeatureType_MinCenterY}, false, [](const auto& item) { return item.Coordinate.Y; }},
    {{RvoFeatureType_AverageCenterZ, RvoFeatureType_MaxCenterZ, RvoFeatureType_MinCenterZ}, false, [](const auto& item) { return item.Coordinate.Z; }},
    {{RvoFeatureType_AverageArea, RvoFeatureType_MaxArea, RvoFeatureType_MinArea}, false, [](const auto& item) { return item.Coordinate.A; }}, // the area
    {{RvoFeatureType_AverageVolume, RvoFeatureType_MaxVolume, RvoFeatureType_MinVolume}, false, [](const auto& item) { return item.Coordinate.B; }}, // the volume
};
// clang-format on

zResult evaluateGroup(RvoElemFeature* feature, Statistic statistic) {
    CHECK(feature);
    const RvoElementItem* group = groupOf(*feature);
    // Searches only the column of the wanted statistic, so a maximum's type isn't found when the
    // average is asked for.
    const auto* quantity = std::ranges::find(quantities, feature->block.Type,
                                             [&](const Quantity& q) { return q.featureTypes[statistic]; });
    if (!group || quantity == std::end(quantities)) return 1;

    const bool isDirection = feature->block.Type == RvoFeatureType_AverageAngleC; // 0 to 180 degrees
    // The highest starts from lowest(), since min() is the smallest positive number and would hide
    // negative centres.
    z64f sum = 0, highest = std::numeric_limits<z64f>::lowest(), lowest = std::numeric_limits<z64f>::max();
    z32s count = 0;
    for (const RvoElementItem* item : referencesOf(*group)) {
        if (!isMeasured(item)) continue;
        // The child has to be measured as well as its reference. This may give null, which the
        // next line skips.
        if (quantity->ofReference) item = measuredReference(*item);
        if (!item) continue;
        z64f value = quantity->value(item->block);
        // Shifts the value by multiples of 180 until it is nearest to the mean so far. After 1, a
        // 179 becomes -1, and the mean is 0 instead of 90.
        if (isDirection && count > 0) // 1 and 179 degrees are 2 apart
            value = sum / count + std::remainder(value - sum / count, 180);
        sum += value;
        highest = std::max(highest, value);
        lowest = std::min(lowest, value);
        ++count;
    }
    if (count == 0) return 1;
    z64f mean = sum / count;
    // Brings the mean back into 0 to 180, as shifted values can leave it: 170 and 10 are summed as
    // 170 and 190, and their mean of 180 becomes 0.
    if (isDirection) mean -= 180 * std::floor(mean / 180);
    setMeasured(*feature, statistic == average ? mean : statistic == maximum ? highest : lowest);
    return 1;
}

// How little two elements resemble each other in size, height and tilt.
z64f differenceOf(const RvoElementItemParams& item, const RvoElementItemParams& pattern) {
    // The result grows as the two differ more, and 0 is a perfect match.
    const zPoint3d64f size = item.Dimension - pattern.Dimension;
    const z64f tilt = 2 * (item.Coordinate.A - pattern.Coordinate.A);
    // The remainder makes 359 and 1 degrees differ by 2, not 358. Half the pattern's shorter side
    // scales it, so a turn weighs less on a small pattern.
    const z64f turn = std::remainder(item.Coordinate.B - pattern.Coordinate.B, 360) *
                      std::min(pattern.Dimension.x, pattern.Dimension.y) / 2;
    // The y difference counts twice: 2 in y adds 8, while 2 in x adds 4.
    return dot(size, size) + size.y * size.y + tilt * tilt + turn * turn;
}

// Leaves the winner's number and its votes in the group of templates.
zResult vote(const RvoElementItem& parts, RvoElementItem& templates) {
    const Items<RvoElementItem*> patterns = referencesInUse(templates);
    // RvoElement_MatchNearestTemplate only adds to these counters, so votes of an earlier run
    // would otherwise remain.
    for (RvoElementItem* pattern : patterns)
        if (pattern) pattern->block.PixelCount = 0;
    for (const RvoElementItem* part : referencesOf(parts)) {
        RvoElementItem* measured = isMeasured(part) ? measuredReference(*part) : nullptr;
        if (measured) TRY(RvoElement_MatchNearestTemplate(measured, &templates));
    }
    templates.block.PixelCount = 0;
    templates.block.DataType = noTemplate;
    for (z64s i = 0; i < patterns.count; ++i) {
        // Needs more votes than the best so far, so the first of equals wins: votes of 2, 3, 3
        // give number 1. A pattern without votes never wins.
        if (!patterns[i] || patterns[i]->block.PixelCount <= templates.block.PixelCount) continue;
        templates.block.PixelCount = patterns[i]->block.PixelCount;
        // The number has to fit into 8 bits. From 255 on it becomes noTemplate, and the feature
        // then reports nothing.
        templates.block.DataType = z8u(std::min<z64s>(i, noTemplate));
    }
    return 1;
}

}

zResult RvoElement_FeatureElementCount(RvoElemFeature* feature) {
    CHECK(feature);
    const RvoElementItem* const group = groupOf(*feature);
    if (!group) return 1;
    // Of the part before, or how many the group may have, when nothing was found or even looked at.
    const Items<RvoElementItem*> members = referencesOf(*group);
    // One measured member is enough, and the value is the group's own RefItemCount, not the number
    // of measured members.
    if (isMeasured(group) || std::any_of(members.begin(), members.end(), isMeasured))
        setMeasured(*feature, group->block.RefItemCount);
    return 1;
}

zResult RvoElement_FeatureAverageValue(RvoElemFeature* feature) { return evaluateGroup(feature, average); }
zResult RvoElement_FeatureMaximumValue(RvoElemFeature* feature) { return evaluateGroup(feature, maximum); }
zResult RvoElement_FeatureMinimumValue(RvoElemFeature* feature) { return evaluateGroup(feature, minimum); }

zResult RvoElement_FeatureMatchingType(RvoElemFeature*) { return 1; }
zResult RvoElement_FeatureMatchingCount(RvoElemFeature*) { return 1; }

zResult RvoElement_MatchNearestTemplate(RvoElementItem* item, RvoElementItem* group) {
    CHECK(item, group);
    const Items<RvoElementItem*> patterns = referencesInUse(*group);
    RvoElementItem* best = nullptr;
    z64f least = 0;
    for (RvoElementItem* pattern : patterns) {
        if (!pattern) continue;
        const z64f difference = differenceOf(item->block, pattern->block);
        // The first pattern is taken whatever its difference; later ones must be strictly nearer.
        if (best && !(difference < least)) continue;
        best = pattern;
        least = difference;
    }
    if (!best) return 1;
    // Overwrites the matched item too: it takes the winner's colour, and its PixelCount becomes
    // the number of patterns, empty places included.
    item->block.Color = best->block.Color;
    item->block.PixelCount = z32s(patterns.count);
    ++best->block.PixelCount;
    return 1;
}

// The group of templates counts as measured once the votes of a run stand in it: several features read them.
zResult RvoElement_FeatureBreadMatching(RvoElemFeature* feature) {
    CHECK(feature);
    // Cleared first, so that each early return below leaves no value from an earlier run.
    feature->block.Value = 0;
    TRY(RvoElemFeature_SetMeasureStatus(feature, 0));
    const RvoElementItem* parts = nullptr;
    RvoElementItem* templates = nullptr;
    // If several groups of a kind are referenced, the last one is used.
    for (RvoElementItem* item : referencesOf(*feature)) {
        if (!isGroup(item)) continue;
        if (isTemplateGroup(item))
            templates = item;
        else
            parts = item;
    }
    if (!parts || !templates || referencesOf(*parts).count == 0 || referencesInUse(*templates).count == 0)
        return 1;
    // The first feature of a run takes the votes, and the others reuse them until the status of
    // the templates is cleared.
    if (!isMeasured(templates)) TRY(vote(*parts, *templates));

    const RvoElementItemParams& winner = templates->block;
    if (winner.PixelCount < 1 || winner.DataType == noTemplate) return 1;
    if (feature->block.Type == RvoFeatureType_TemplateIndex) setMeasured(*feature, winner.DataType);
    if (feature->block.Type == RvoFeatureType_TemplateVotes) setMeasured(*feature, winner.PixelCount);
    // Set only once there is a winner. Without one, the next feature votes again.
    return RvoElementItem_SetMeasureStatus(templates, 1);
}
