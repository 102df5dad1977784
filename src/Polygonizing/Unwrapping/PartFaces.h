// The faces across the axis of an unrolled part: its ends and shoulders.
#pragma once

#include "Polygonizing/Unwrapping/PartMap.h"

struct PartFace {
    z64f height = 0;         // where it meets the axis, mm
    zPoint3d64f normal = {}; // of length 1, upwards

    z64f tilt() const { return std::hypot(normal.x, normal.y); } // its sine
};

// From the lowest to the highest.
zResult findFaces(const PartMap& part, Buffer<PartFace>& faces);

// The ends as seen along the axis, as a map of heights.
enum class PartEnd { None, Lower, Upper };
zResult outputEnd(const PartMap& part, PartEnd end, z32s slot);
