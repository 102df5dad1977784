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
