#include "Calibration/Runs/Stage/SidePyramidFaces.h"

#include "Calibration/Bodies/RvoSidePyramid.x.h"
#include "Utilities/Fits/NormalEquations.h"

#include <numeric>

zResult addSideFaces(RvoSidePyramid* body, z32s side, Buffer<BodyFace>& faces) {
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(RvoSidePyramid_VertexElemPoints(body));
    const Items<z8u> isThere = itemsOf<z8u>(RvoSidePyramid_VertexValidList(body));
    for (const RvoCalibPlane& plane : itemsOf<RvoCalibPlane>(RvoSidePyramid_CalibrationPlanes(body, side))) {
        BodyFace face = {.normal = plane.normal, .middle = plane.point};
        zPoint3d64f corners[4];
        bool isRaised = true;
        for (z32s i = 0; i < 4; ++i) {
            const z32s index = plane.vertexIndex[i];
            if (index < 0 || index >= points.count) return zFailure_BadArgument;
            corners[i] = toDouble(points[index]);
            isRaised &= index >= isThere.count || isThere[index];
        }
        if (isRaised) face.setCorners(corners);
        TRY(faces.append(face));
    }
    return 1;
}

// Whether a side with pyramids runs along the axis: 0 x, 1 y, 2 z.
static bool isUsedAlong(const RvoSidePyramidParams& params, z32s axis) {
    for (z32s side = 0; side < plateSides; ++side)
        if (params.SideUsed[side] > 0 && SideGrid(params, side).normalAxis != axis) return true;
    return false;
}

#define MISFIT(count, distance, size)                                                                        \
    "Error: The pyramids don't fit on the plate: check \"" count "\", \"" distance "\" and \"" size "\""
const char* pyramidMisfit(RvoSidePyramid* body) {
    const z64f least = RvoSidePyramid_PyramidBottomWidth(body) / 2;
    const RvoSidePyramidParams& size = *RvoSidePyramid_PyramidParameter(body);
    const auto hasRoom = [&](z32s axis, z32s count, z64f distance, z64f plate) {
        if (!isUsedAlong(size, axis)) return plate > 0; // sides lie as far apart
        return count < 2 ? plate > least : distance > least && plate > (count - 1) * distance + least;
    };
    if (!hasRoom(0, size.PyramidCountX, size.PyramidDistanceX, size.PlateSizeX))
        return MISFIT("X Count", "X Distance", "Plate Width");
    if (!hasRoom(1, size.PyramidCountY, size.PyramidDistanceY, size.PlateSizeY))
        return MISFIT("Y Count", "Y Distance", "Plate Length");
    if (!hasRoom(2, size.PyramidCountZ, size.PyramidDistanceZ, size.PlateSizeZ))
        return MISFIT("Z Count", "Z Distance", "Plate Height");
    return nullptr;
}
#undef MISFIT

// Pyramids may stand on more than the plate that a job describes.
static bool doPyramidsOverlap(RvoSidePyramid* body) {
    const z64f least = RvoSidePyramid_PyramidBottomWidth(body) / 2;
    const RvoSidePyramidParams& size = *RvoSidePyramid_PyramidParameter(body);
    return (isUsedAlong(size, 0) && size.PyramidCountX > 1 && !(size.PyramidDistanceX > least)) ||
           (isUsedAlong(size, 1) && size.PyramidCountY > 1 && !(size.PyramidDistanceY > least)) ||
           (isUsedAlong(size, 2) && size.PyramidCountZ > 1 && !(size.PyramidDistanceZ > least));
}

zResult SidePyramidFaces::read(RvoSidePyramid* body) {
    faces_.clear();
    std::ranges::fill(starts_, 0);
    if (doPyramidsOverlap(body)) return 1;
    TRY(RvoSidePyramid_CreateCalibrationPlanes(body));
    for (z32s side = 0; side < sides; ++side) {
        TRY(addSideFaces(body, side, faces_));
        starts_[side + 1] = z32s(faces_.size());
    }
    return 1;
}

z32s SidePyramidFaces::find(z32s number, zPoint3d64f middle, zPoint3d64f normal) const {
    constexpr z64f tolerance = 1e-3; // mm, and between unit normals
    for (z32s side = 0; side < sides && number >= 0; ++side) {
        const z32s face = starts_[side] + number;
        if (face < starts_[side + 1] && lengthOf(faces_[face].middle - middle) < tolerance &&
            lengthOf(faces_[face].normal - normal) < tolerance)
            return face;
    }
    return -1;
}

// ---- in scans

static const RvoPlaneRecord* largestOf(Items<RvoPlaneRecord> records) { // or null
    const auto isLargest = [](const RvoPlaneRecord& record) { return record.mode == RvoPlaneMode_Largest; };
    const RvoPlaneRecord* const found = std::find_if(records.begin(), records.end(), isLargest);
    return found == records.end() ? nullptr : found;
}

z32s SidePyramidFaces::baseLike(zPoint3d64f normal) const {
    constexpr z64f leastCosine = 0.92; // 23 degrees: by how much a sensor may lean otherwise than configured
    z32s base = -1;
    for (z32s side = 0; side < sides; ++side)
        if (starts_[side] < starts_[side + 1] &&
            dot(faces_[starts_[side]].normal, normal) >
                (base < 0 ? leastCosine : dot(faces_[base].normal, normal)))
            base = starts_[side];
    return base;
}

// The largest plane is the side that the sensor sees, and gives the tilt. Pyramids look like their
// neighbours, so turns are tried, and of those that explain the most faces the nearest place wins.
bool SidePyramidFaces::search(const SensorScan& scan, RvoTransform3D& toPlate) const {
    constexpr z64f widestTurn = 20, turnStep = 5; // degrees
    const RvoPlaneRecord* const largest = largestOf(scan.records());
    if (!largest) return false;
    const zPoint3d64f place = pointToOuter(toPlate, largest->point),
                      normal = vectorToOuter(toPlate, largest->normal);
    const z32s number = baseLike(normal);
    if (number < 0) return false;
    const BodyFace* const base = &faces_[number];

    const zPoint3d64f axis = cross(normal, base->normal),
                      start = place - base->heightOf(place) * base->normal;
    RvoTransform3D tilted = toPlate;
    if (const z64f sine = lengthOf(axis); sine > 0)
        tilted = RvoGeomCommon_RotationAroundAxis(normalized(axis), std::asin(std::min(sine, 1.))) * tilted;
    z32s most = 0;
    z64f nearest = 0;
    for (z64f turn = -widestTurn; turn <= widestTurn; turn += turnStep) {
        RvoTransform3D found =
            RvoGeomCommon_RotationAroundAxis(base->normal, turn * radiansPerDegree) * tilted;
        const zPoint3d64f shift = start - pointToOuter(found, largest->point);
        found.tx += shift.x, found.ty += shift.y, found.tz += shift.z;
        const z32s count = matchFaces(scan, all(), found, true);
        const z64f distance = lengthOf(pointToOuter(found, largest->point) - start);
        if (count < most || (count == most && !(distance < nearest))) continue;
        most = count, nearest = distance;
        toPlate = found;
    }
    match(scan, toPlate);
    return showsPlace(scan, all());
}

z32s SidePyramidFaces::match(const SensorScan& scan, RvoTransform3D& toPlate) const {
    matchFaces(scan, all(), toPlate, true);
    if (const RvoPlaneRecord* const largest = largestOf(scan.records())) {
        // Whichever part of it the sensor sees; a pyramid may be nearer to its middle.
        const z16s base = z16s(baseLike(vectorToOuter(toPlate, largest->normal)));
        for (RvoPlaneRecord& record : scan.records())
            if (&record == largest)
                record.planeId = base;
            else if (record.planeId == base)
                record.planeId = -1;
    }
    return dropOthers(scan, toPlate);
}

// Moves the plate so that the planes lie on their faces. The one that lies farthest off is another thing.
// First the normals keep the plate from leaning towards it; then the sensor may stand askew on its way, too.
z32s SidePyramidFaces::dropOthers(const SensorScan& scan, const RvoTransform3D& toPlate) const {
    constexpr z64f size = 40; // mm, over which normals count
    constexpr struct {
        z64f farthest, normals, skew; // mm, and how much the other two count
    } stages[] = {{0.8, 1, 0}, {0.2, 0.01, 1}};
    constexpr z32s unknowns = 8; // a shift, a turn, and two ways to stand askew
    using Terms = const z64f(&)[unknowns];
    z32s count = 0;
    for (const auto& [farthest, normals, skew] : stages)
        for (const RvoPlaneRecord* worst = scan.records().begin(); worst;) {
            LinearFit<unknowns> fit;
            const auto visit = [&](auto&& work) {
                for (RvoPlaneRecord& record : scan.records()) {
                    if (record.planeId < 0) continue;
                    const BodyFace& face = faces_[record.planeId];
                    const zPoint3d64f place = pointToOuter(toPlate, record.point), n = face.normal,
                                      lever = cross(place, n);
                    const z64f alongWay = skew * dot(n, axisY(toPlate));
                    work(record,
                         {n.x, n.y, n.z, lever.x, lever.y, lever.z, alongWay * record.point.x,
                          alongWay * record.point.z},
                         face.heightOf(place));
                }
            };
            count = 0;
            visit([&](const RvoPlaneRecord& record, Terms terms, z64f height) {
                const zPoint3d64f normal = vectorToOuter(toPlate, record.normal),
                                  turned = size * cross(faces_[record.planeId].normal, normal);
                fit.add(&terms[0], height);
                fit.add({0, 0, 0, size}, turned.x, normals);
                fit.add({0, 0, 0, 0, size}, turned.y, normals);
                fit.add({0, 0, 0, 0, 0, size}, turned.z, normals);
                ++count;
            });
            z64f step[unknowns] = {}, most = farthest;
            fit.solve(step);
            RvoPlaneRecord* other = nullptr;
            visit([&](RvoPlaneRecord& record, Terms terms, z64f height) {
                const z64f miss = std::abs(height - std::inner_product(terms, terms + unknowns, step, 0.));
                if (miss > most) most = miss, other = &record;
            });
            if (other) other->planeId = -1;
            worst = other;
        }
    return count;
}
