#include "Calibration/Bodies/CalibrationBody.x.h"

#include "Platform/Class.h"
#include "Platform/zFile.h"
#include "Utilities/Geometry/RvoGeomMath.h"

void PointSums::add(zPoint3d64f v, z64f value) {
    const z64f products[] = {v.x * v.x, v.x * v.y, v.x * v.z, v.y * v.x, v.y * v.y,
                             v.y * v.z, v.z * v.x, v.z * v.y, v.z * v.z};
    for (size_t i = 0; i < 9; ++i) matrix[i] += products[i];
    right += value * v;
}

bool PointSums::solve(zPoint3d64f* point) const {
    const z64f scale =
        (matrix[0] + matrix[4] + matrix[8]) / 3; // so that small bodies are no worse than large ones
    if (!(scale > 0)) return false;
    z64f scaled[9], inverse[9];
    for (size_t i = 0; i < 9; ++i) scaled[i] = matrix[i] / scale;
    if (RvoGeomMath_Inverse3(scaled, inverse) != 1) return false;
    const auto product = [&](const z64f* row) {
        return (row[0] * right.x + row[1] * right.y + row[2] * right.z) / scale;
    };
    *point = {product(inverse), product(inverse + 3), product(inverse + 6)};
    return true;
}

// The sum of p p' over the points takes the normal to almost zero, so that is the cross product of two of its
// rows: a fit of one coordinate as a height above the other two. The pair that the points spread over most
// gives the largest product and the surest normal.
bool fitNormal(std::span<const zPoint3d64f> points, zPoint3d64f* normal) {
    PointSums sums;
    for (const zPoint3d64f& point : points) sums.add(point, 0);
    const z64f* m = sums.matrix;
    const zPoint3d64f x = {m[0], m[1], m[2]}, y = {m[3], m[4], m[5]}, z = {m[6], m[7], m[8]};
    const zPoint3d64f alongX = cross(y, z), alongY = cross(z, x), alongZ = cross(x, y);
    const z64f steepest = std::max({alongX.x, alongY.y, alongZ.z}), squares = m[0] + m[4] + m[8];
    if (!(steepest > 1e-10 * squares * squares)) return false; // floats far out are no better
    *normal = normalized(alongX.x == steepest ? alongX : alongY.y == steepest ? alongY : alongZ);
    return true;
}

// The centre c solves  2 q c = |q|^2 + a constant  for the points q, and the squared radius is |c|^2 + the
// mean of |q|^2.
bool fitSphere(std::span<const zPoint3d64f> points, zPoint3d64f* centre, z64f* radius) {
    PointSums sums;
    z64f squares = 0;
    for (const zPoint3d64f& q : points) {
        sums.add(q, dot(q, q) / 2);
        squares += dot(q, q);
    }
    if (!sums.solve(centre)) return false;
    *radius = std::sqrt(dot(*centre, *centre) + squares / z64f(points.size()));
    return true;
}

void updatePlanes(zArrayList* planes, const zArrayList* points) {
    const Items<zPoint3d32f> corners = itemsOf<zPoint3d32f>(points);
    z16s number = 0;
    for (RvoCalibPlane& plane : itemsOf<RvoCalibPlane>(planes)) {
        plane.planeIndex = number++;
        if (plane.mode == RvoPlaneMode_Sphere) continue;
        const auto isCorner = [&](z32s index) { return index >= 0 && index < corners.count; };
        if (!std::all_of(plane.vertexIndex, plane.vertexIndex + 4, isCorner)) continue;
        zPoint3d32f sum = {};
        for (z32s i = 0; i < 4; ++i) {
            const zPoint3d32f& corner = corners[plane.vertexIndex[i]];
            sum = {sum.x + corner.x, sum.y + corner.y, sum.z + corner.z};
        }
        plane.point = toDouble({sum.x / 4, sum.y / 4, sum.z / 4});
        RvoGeomCommon_PolygonNormal(&plane.normal, corners.data, plane.vertexIndex, &plane.regionSize, 4);
    }
}

zResult exportPoints(const zArrayList* points, const char* path) {
    bool isOpen = false; // a file that can't be made is no failure
    const zResult status = renewFile(path, [&](const char* newPath) -> zResult {
        Owned<zTextFile> file(zTextFile_Open(newPath, "wt"));
        isOpen = file;
        if (!file) return zFailure_CannotOpen;
        for (const zPoint3d32f& point : itemsOf<zPoint3d32f>(points))
            TRY(zTextFile_Printf(file, "%9.4f;%9.4f;%9.4f\n", point.x, point.y, point.z));
        return zTextFile_Flush(file);
    });
    return isOpen ? status : 1;
}

// ---- meshes

zResult BodyFacets::renew() {
    TRY(makeList<BodyFacet>(Facet));
    return makeList<zPoint3d32f>(FacetNormal);
}

zResult BodyFacets::add(BodyFacet facet, zPoint3d32f normal) {
    TRY(zArrayList_Add(Facet, &facet));
    return zArrayList_Add(FacetNormal, &normal);
}

zResult BodyFacets::add(BodyFacet facet, const zPoint3d32f* points) {
    return add(facet, RvoGeomCommon_FacetNormal(points, facet.corners));
}

// ---- plates with a frustum

zResult addFrustumPlate(const FrustumPlate& plate, zArrayList* points, zArrayList* planes) {
    constexpr struct {
        z32s corners[4], mode;
    } faces[] = {
        {{0, 3, 2, 1}, 0}, // bottom
        {{0, 4, 7, 3}, 1}, {{0, 1, 5, 4}, 1},  {{1, 2, 6, 5}, 1},   {{2, 3, 7, 6}, 1},   {{4, 8, 11, 7}, 2},
        {{4, 5, 9, 8}, 2}, {{5, 6, 10, 9}, 2}, {{6, 7, 11, 10}, 2}, {{8, 9, 10, 11}, 3}, // top
    };
    for (const auto& face : faces) {
        RvoCalibPlane plane;
        std::copy_n(face.corners, 4, plane.vertexIndex);
        plane.mode = face.mode;
        TRY(zArrayList_Add(planes, &plane));
    }
    const z64f top = plate.size.z / 2;
    const zPoint3d64f corners[] = {// of the plate's bottom, of its top, and of the frustum's
                                   {plate.size.x / 2, plate.size.y / 2, -top},
                                   {plate.size.x / 2, plate.size.y / 2, top},
                                   {plate.topX / 2, plate.topY / 2, top + plate.height}};
    for (const auto& [x, y, z] : corners)
        for (const zPoint3d64f corner : {zPoint3d64f{-x, -y, z}, {x, -y, z}, {x, y, z}, {-x, y, z}})
            TRY(addPoint(points, corner));
    return 1;
}

void frameSides(const FrustumPlate& plate, RvoTransform3D* frames) {
    const z64f slopeX = RvoGeomMath_Atan2(2 * plate.height, plate.size.x - plate.topX);
    const z64f slopeY = RvoGeomMath_Atan2(2 * plate.height, plate.size.y - plate.topY);
    const z64f x = (plate.size.x + plate.topX) / 4, y = (plate.size.y + plate.topY) / 4;
    const z64f z = (plate.size.z + plate.height) / 2;
    const auto place = [](RvoTransform3D turn, zPoint3d64f middle) {
        return transformOf(axisX(turn), axisY(turn), axisZ(turn), middle);
    };
    frames[0] = place(aboutY(-slopeX), {-x, 0, z});
    frames[1] = place(aboutX(slopeY), {0, -y, z});
    frames[2] = place(aboutY(slopeX), {x, 0, z});
    frames[3] = place(aboutX(-slopeY), {0, y, z});
}
