// What the general settings mean for panes in their housings, which are measured by the gaps around them.
// Lengths are mm. Two settings have no name here: ReferenceDim.z is the gap of the long sides, and NominalDim
// has the straight part of the short sides, that of the long ones, and the way from one gap to the next.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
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

// The sensors stand around the pane, and farther from its middle at the ends of its long sides.
struct Sides {
    z64f reach = 0;         // of the farthest sensor, mm
    z32s longOnes = 0;      // 0: left and right, 1: top and bottom
    z32s gapCounts[2] = {}; // in the same order
};
inline Sides sidesOf(const RvoElementItemParams& item, RvoSensorConfig* config) {
    constexpr z32s allSensors = 8;
    z64f farthest[2] = {};
    // Sensors at one kind of sides don't tell. Then the places count that the others would have.
    for (z32s s = 0; s < allSensors; ++s) {
        if (s >= RvoSensorConfig_SensorCount(config) && farthest[0] > 0 && farthest[1] > 0) break;
        const RvoCoordinate pose = RvoSensorConfig_SensorPoseCoordinate(config, s);
        const z64f x = std::abs(pose.X), y = std::abs(pose.Y);
        farthest[y > x] = std::max({farthest[y > x], x, y});
    }
    const z32s given[] = {shortSideGaps.in(item), longSideGaps.in(item)};
    Sides sides = {std::max(farthest[0], farthest[1]), farthest[0] > farthest[1], {given[0], given[1]}};
    if (farthest[0] != farthest[1]) {
        sides.gapCounts[sides.longOnes] = std::max(given[0], given[1]);
        sides.gapCounts[1 - sides.longOnes] = std::min(given[0], given[1]);
    }
    return sides;
}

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
