// What the general settings mean for transforms, alignments and calibrations: for each command some of them.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace transformItem {

inline constexpr ItemField usesPose = ITEM_FIELD(Decision); // the item's own pose comes on top
inline constexpr ItemField outputs = ITEM_FIELD(Decision1); // the measured mesh or maps are moved
inline constexpr ItemField matchesFinely = ITEM_FIELD(Decision2);
inline constexpr ItemField storesFile = ITEM_FIELD(Decision3);
inline constexpr ItemField projectionMode = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField originMode =
    ITEM_FIELD(Sensitivity2); // of a ball bar: which ball lies at the origin
inline constexpr ItemField meshRepair = ITEM_FIELD(Sensitivity2); // of what is joined or unrolled
inline constexpr ItemField correctedOutput =
    ITEM_FIELD(Sensitivity2);                                    // of surfaces that are freed from distortion
inline constexpr ItemField pixelStep = ITEM_FIELD(Sensitivity3); // as a power of 2
inline constexpr ItemField usesDistance =
    ITEM_FIELD(Decision); // of a ball bar: only balls at the nominal distance count
inline constexpr ItemField nominalDistance = ITEM_FIELD(LowThreshold);    // mm
inline constexpr ItemField distanceTolerance = ITEM_FIELD(HighThreshold); // mm
inline constexpr ItemField meshTilt = ITEM_FIELD(LowThreshold); // steeper facets are left out, degrees
inline constexpr ItemField alignmentTolerance = ITEM_FIELD(HighThreshold); // mm
inline constexpr ItemField isFinalStep =
    ITEM_FIELD(Decision); // of a calibration in several runs: aligns all sensors
inline constexpr ItemField unrolls = ITEM_FIELD(Decision1);         // a round part
inline constexpr ItemField unrolledWidth = ITEM_FIELD(FilterWidth); // mm
inline constexpr ItemField unrolledFrom = ITEM_FIELD(AngleMin);     // mm
inline constexpr ItemField unrolledTo = ITEM_FIELD(AngleMax);       // mm

}
