#include "Calibration/Bodies/BodyPyramids.x.h"

#include "Platform/Class.h"

#include <algorithm>

zResult refuseCounts(RvoGlobalParams* params, std::initializer_list<PyramidCount> counts) {
    const auto& [count, label] = *std::ranges::max_element(counts, {}, &PyramidCount::count);
    if (params)
        TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error,
                                            "Error: The calibration body has too many pyramids: check "
                                            "\"%s\", which is %d",
                                            label, count));
    return zFailure_BadArgument;
}

// ---- planes

namespace {

// Coordinates with the axis last. Applied as often as it takes, they come back.
zPoint3d64f axisLast(z32s axis, zPoint3d64f p) {
    return axis == 0 ? zPoint3d64f{p.z, p.y, p.x} : axis == 1 ? zPoint3d64f{p.x, p.z, p.y} : p;
}

}

void FaceFit::add(zPoint3d32f point) {
    const zPoint3d64f turned = axisLast(axis_, toDouble(point));
    if (sums_.count == 0) origin_ = turned;
    sums_.add(turned - origin_);
}

zPoint3d64f FaceFit::centre() const {
    if (sums_.count == 0) return {};
    return axisLast(axis_, origin_ + 1 / sums_.count * zPoint3d64f{sums_.x, sums_.y, sums_.z});
}

bool FaceFit::solve(zPoint3d64f* normal) const {
    FittedPlane plane; // level until it is found
    const bool isFound = sums_.count > 0 && sums_.solve(origin_, &plane);
    *normal = axisLast(axis_, plane.normal());
    return isFound;
}

// ---- matches

RvoCalibPlane* baseOf(Items<RvoCalibPlane> planes) {
    RvoCalibPlane* const found = std::ranges::find(planes, 0, &RvoCalibPlane::mode);
    return found == planes.end() ? nullptr : found;
}

RvoTransform3D tiltOfBase(Items<RvoCalibPlane> measured) {
    const RvoCalibPlane* const base = baseOf(measured);
    return base ? RvoGeomCommon_TiltTransform3D(base->normal.x, base->normal.y, base->normal.z)
                : unitTransform;
}

PyramidPlanes::Match PyramidPlanes::faceAlong(zPoint3d64f direction, z64f least) const {
    Match best = {0, least};
    for (z32s mode = 1; mode <= pyramidFaces; ++mode)
        if (const z64f cosine = dot(normals[mode], direction); cosine > best.cosine) best = {mode, cosine};
    return best;
}

RvoCalibPlane* PyramidPlanes::match(RvoCalibPlane& measured, const RvoTransform3D& toBody) const {
    RvoCalibPlane* const nearest = nearestPlane(planes, reach * reach, [&](const RvoCalibPlane& face) {
        if (face.mode != measured.mode || !has(face)) return notThisPlane;
        const zPoint3d64f seen = pointToInner(toBody, face.point);
        return squaredDistance(seen.x - measured.point.x, seen.y - measured.point.y);
    });
    if (nearest)
        takePlace(measured, *nearest);
    else
        measured.planeIndex = -1;
    return nearest;
}

bool PyramidPlanes::meanShiftY(Items<RvoCalibPlane> measured, z64f* shift) const {
    MeanPoint seen, nominal;
    for (const RvoCalibPlane& plane : measured)
        if (isPyramidFace(plane.mode)) seen.add(plane.point, plane.regionSize * plane.regionSize);
    for (const RvoCalibPlane& plane : planes)
        if (has(plane)) nominal.add(plane.point);
    if (!(seen.weight > 0 && nominal.weight > 0)) return false;
    *shift = nominal.mean().y - seen.mean().y;
    return true;
}
