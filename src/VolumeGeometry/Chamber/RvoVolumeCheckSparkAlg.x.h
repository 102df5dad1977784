#pragma once

#include "VolumeGeometry/Chamber/ChamberMap.x.h"
#include "VolumeGeometry/Chamber/ChamberSettings.x.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckSparkAlg.h"

struct RvoVolumeCheckSparkAlg : zObject {
    ChamberHole hole;

    bool canBeClosed() const { return std::abs(hole.SlopeAngle) <= 75 && hole.Diameter > 0; }
    HoleLid lid() const { return {hole.Center, {hole.SlopeAngle, hole.PolarAngle}, hole.Diameter / 2}; }
};
