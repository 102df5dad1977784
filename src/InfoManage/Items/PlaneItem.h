// What the general settings mean for planes.
#pragma once

#include "InfoManage/Items/ItemField.h"
#include "InfoManage/Items/RvoPlaneModes.h"

namespace planeItem {

inline constexpr ItemField choice = ITEM_FIELD(DetectionMode); // of several planes
inline constexpr ItemField searchDirection = ITEM_FIELD(DetectionOrder);
inline constexpr ItemField tolerance = ITEM_FIELD(StartAngle);    // mm
inline constexpr ItemField minimumArea = ITEM_FIELD(FilterWidth); // mm2
inline constexpr ItemField outlierPercent = ITEM_FIELD(LowThreshold);
inline constexpr ItemField maximumWidth = ITEM_FIELD(HighThreshold); // mm; no tool reads it
inline constexpr ItemField formOrder = ITEM_FIELD(Sensitivity1);     // of a polynomial
inline constexpr ItemField histogram = ITEM_FIELD(Sensitivity4);     // of deviations
inline constexpr ItemField oneSegment = ITEM_FIELD(Decision);        // only the largest part
inline constexpr ItemField semiPlane = ITEM_FIELD(Decision1);        // goes on over the whole map
inline constexpr ItemField trimsBorder = ITEM_FIELD(Decision2);
inline constexpr ItemField alignsMap = ITEM_FIELD(Decision3); // heights from the plane
inline constexpr ItemField tilt = ITEM_FIELD(AngleMax);       // of the search direction, degrees
inline constexpr ItemField direction = ITEM_FIELD(AngleMin);  // of that tilt
inline constexpr ItemField offset = ITEM_FIELD(FilterWidth); // of a plane that is placed, from the origin, mm

}
