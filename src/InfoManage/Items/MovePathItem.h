// What the general settings mean for the ways of a sensor along a contour.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace movePathItem {

inline constexpr ItemField step = ITEM_FIELD(LowThreshold);         // mm
inline constexpr ItemField timeStep = ITEM_FIELD(HighThreshold);    // s
inline constexpr ItemField usesPositiveSide = ITEM_FIELD(Decision); // of the two ways to stand
inline constexpr ItemField smoothLevel = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField scanMode = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField tilt = ITEM_FIELD(AngleMin); // degrees

}

namespace sensorFramesItem {

inline constexpr ItemField initialAngle = ITEM_FIELD(LowThreshold); // degrees
inline constexpr ItemField frameCount = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField groupAxis = ITEM_FIELD(Sensitivity2);

}
