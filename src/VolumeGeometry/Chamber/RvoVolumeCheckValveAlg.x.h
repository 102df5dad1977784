#pragma once

#include "VolumeGeometry/Chamber/ChamberMap.x.h"
#include "VolumeGeometry/Chamber/ChamberSettings.x.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckValveAlg.h"

// How wide the port is at one height, in pixels from the middle of the valve's map.
struct SeatLevel {
    z64f x = 0, y = 0, radius = 0; // 0: it can't be seen
};

struct RvoVolumeCheckValveAlg : zObject {
    ChamberHole hole;
    z64f RadiusFactor = 1.4, SearchStep = 0.01, RangeScale = 0.0003125;
    z8u SegmentBit = 0;
    z32u MeasureIndex = 0;

    z64f ProfileMapScale = 0;
    Owned<zArray2> seen, fitted; // z32s
    Buffer<SeatLevel> levels;
    bool ValveHoleExists = false;
    bool hasSeat = false;    // it is as wide as the valve at some height
    zPoint3d64f offset = {}; // of the seat, in the valve's frame, mm
    zPoint3d64f ActualValveCenter = {};
    z64f ActualZposition = 0, ValveRingGaps = 0, ValveAveDifference = 0;
    Owned<zArrayList> profiles[3];

    Lean axis() const { return {hole.SlopeAngle, hole.PolarAngle}; }
    z64f heightOf(z64s level) const { return -hole.ZRange + z64f(level) * SearchStep; } // mm
    HoleLid lid() const;

    zResult readMap(RvoVolumeCheckAlign* align);
    bool isOpen() const;
    zResult findLevels();
    void findSeat();
    zResult fitMap();
};
