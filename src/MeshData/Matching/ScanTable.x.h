// The table that a part was scanned on. It belongs to no template.
#pragma once

#include "MeshData/Matching/SurfaceFit.x.h"

struct RvoGeomBcd;

class ScanTable {
public:
    // Looks for a plane that reaches farther than the template, whose half diagonal is `size`, and has
    // the part above it.
    zResult find(RvoGeomBcd* mesh, z64f size);
    bool isFound() const { return isFound_; }
    z64f heightOf(zPoint3d64f point) const { return dot(normal_, point - centre_); }
    bool has(zPoint3d64f point) const { return isFound_ && std::abs(heightOf(point)) < thickness_; }
    zResult removeFrom(Buffer<SurfacePoint>& points) const;

private:
    bool isOn(const SurfacePoint& p) const;
    z64s countBelow(const Buffer<SurfacePoint>& points) const;
    z64s guess(const Buffer<SurfacePoint>& points);
    zResult measureLength(const Buffer<SurfacePoint>& points, z64f& length) const;

    zPoint3d64f centre_ = {}, normal_ = {};
    z64f thickness_ = 0;
    bool isFound_ = false;
};
