// Regular maps on another grid, by linear interpolation along one axis after the other.
//
// A set-up goes like this: choose the pitch, give the frame and the output slots their grids, tell for both
// axes where the new points lie between the old ones, and fill the working maps.
#pragma once

#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"

// The pitch for an RvoResolutionMode that follows from the input: any other gives their geometric mean.
zPoint3d64f pitchOfMode(zPoint3d64f input, z32s mode);
inline zPoint3d64f withLateral(zPoint3d64f pitch, z64f factor) {
    return {pitch.x * factor, pitch.y * factor, pitch.z};
}

// An input can be measured when its values stand for lengths. For another one the frame loses its maps, the
// user hears of it, and the result is -997.
zResult checkScale(RVOElementSurfaceData* surface, zPoint3d64f scale, zPoint3d64f offset);
// What comes behind new working maps.
inline zResult finishMaps(RVOElementSurfaceData* surface, zBool addItem) {
    TRY(filterInput(surface));
    return addItem ? RVOElementSurfaceData_AddUniformSurfaceItem(surface) : 1;
}

// Makes working maps, which hold anything yet, for `columns` x `rows` points of the current sensor's input at
// the pitch `working`, and the output slots' grids at the pitch `output`.
zResult makeUniformGrids(RVOElementSurfaceData* surface, zPoint3d64f working, zPoint3d64f output,
                         z32s columns, z32s rows);
// False for grids with more pixels than can be counted.
inline bool canCount(z64s columns, z64s rows) { return columns * rows <= std::numeric_limits<z32s>::max(); }

// The points of a new grid, along one axis, between those of an old one.
struct GridAxis {
    // What the new points on the last old one and behind it get: nothing; only the one on it has a value; all
    // have its value.
    enum class End { Open, Closed, Repeated };
    struct Point {
        z32s before = 0, after = 0; // old points, which may be the same
        z64f fraction = 0;          // of the way from one to the other
    };

    // Old points, beginning with `first`.
    zResult copy(z64s count, z64s first, z64s oldCount);
    // Points `step` apart, where old ones are 1 apart, beginning at `first`.
    zResult spread(z64s count, z64f first, z64f step, z64s oldCount, End behaviour);
    // The same from the first old point on. Those outside continue the line through the nearest two.
    zResult extend(z64s count, z64f step, z64s oldCount);

    Buffer<Point> points;
    z64s begin = 0, end = 0; // those of them that have a value
    bool isCopy = false;
};

struct UniformInput {
    Map<const z16s> heights;
    const z8u* intensity = nullptr;    // of each height, or none
    bool intensityNeedsHeight = false; // else it is interpolated across missing heights
};
struct HeightRange {
    z32s lowest = 32767, highest = -32768;
};
// Fills the working maps of the current frame. Next to a missing height the other neighbour's counts.
zResult fillWorkingMaps(RVOElementSurfaceData* surface, const UniformInput& input, const GridAxis& columns,
                        const GridAxis& rows, HeightRange& range);
