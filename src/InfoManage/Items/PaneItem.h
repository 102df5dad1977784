// What the general settings mean for panes in their housings, which are measured by the gaps around them.
// Lengths are mm. Two settings have no name here: ReferenceDim.z is the gap of the long sides, and NominalDim
// has the straight part of the short sides, that of the long ones, and the way from one gap to the next.
#pragma once

#include "InfoManage/Items/ItemField.h"
#include "Utilities/Names/RvoFeatureType.h"

namespace planeLineItem {

inline constexpr ItemField isFinalStep = ITEM_FIELD(Decision); // evaluates what the runs before have shown
inline constexpr ItemField startsAnew = ITEM_FIELD(Decision1); // once
inline constexpr ItemField isBeforeMotion =
    ITEM_FIELD(Decision2); // the gaps are those of the pane as it lies
inline constexpr ItemField shortSideGap = ITEM_FIELD(StartAngle);
inline constexpr ItemField rimWidth = ITEM_FIELD(AngleMin);
inline constexpr ItemField supportDepth = ITEM_FIELD(AngleMax);
inline constexpr ItemField curvedWidth = ITEM_FIELD(LowThreshold);
inline constexpr ItemField smoothWidth = ITEM_FIELD(HighThreshold); // also how near to its place a gap counts
inline constexpr ItemField cutoffDepth = ITEM_FIELD(FilterWidth);
inline constexpr ItemField paneThickness = ITEM_FIELD(RefDev);
inline constexpr ItemField shortSideGaps = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField longSideGaps = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField firstGap = ITEM_FIELD(Sensitivity4); // the ID of its feature

}

// The features of such an item, beside those of its motion and of the gaps.
enum PaneFeature : z32s {
    PaneFeature_Reliability = RvoFeatureType_MoveUncertainty, // percent
    PaneFeature_PaneWidth,
    PaneFeature_PaneLength,
    PaneFeature_HousingWidth = 284,
    PaneFeature_HousingLength
};
static_assert(PaneFeature_Reliability == 277);
