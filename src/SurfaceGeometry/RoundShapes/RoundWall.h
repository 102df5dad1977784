// Where the wall of a hole or a stud stands, whatever its edge is like: sharp, with a chamfer, rounded.
#pragma once

#include "SurfaceGeometry/HeightLevels.h"
#include "Utilities/Fits/ConicFit.h"

// The plane of the surface seen along its normal, in mm. Without a slope it is the map.
class PlaneView {
public:
    PlaneView(const FittedPlane& plane, const zPoint3d64f& scale);

    zPoint3d64f see(z64f column, z64f row, z64f levelled) const; // heights above the plane, steps
    zPoint3d64f mapPlace(const zPoint3d64f& seen) const;         // column, row, steps above the plane
    FittedConic see(const FittedConic& onMap) const;             // in columns; the centre stays
    FittedConic onMap(const FittedConic& seen) const;

    z64f lean() const { return stretch_; } // 1 / cosine

private:
    zPoint3d64f scale_;
    z64f slopeX_, slopeY_, stretch_;
    zPoint64f uphill_ = {1, 0};
};

struct RoundWall {
    // As it is known so far.
    FittedConic outline;          // seen along the normal, mm
    bool isHole = false;          // the surface lies around it, not on top
    z64f surface = 0, beyond = 0; // heights on both sides, mm above the main plane
    bool isOpen = false;          // nothing is seen beyond: pixels without data lie there
    z64f inner = 0, outer = 0;    // the sides lie between these distances from the axis, mm
    zPoint64f scanPitch = {};     // mm: in a map with finer pixels, upright sides lean by as much
    // Found.
    bool isFound = false;     // else the outline stays as it was
    bool isDrafted = false;   // the sides lean a little; the outline is where they meet the surface
    bool isUpright = true;    // somewhere; else the sides slant all the way
    z64f top = 0, bottom = 0; // the radius at both ends of sides that stand upright nowhere, mm

    // Improves the outline: its size and, for sensors that lean, its place.
    zResult refine(const Map<z32s>& heights, const Map<z16s>& mask, const HeightLevels& levels,
                   const PlaneView& view);
};
