// Inclined pyramids that were measured: by a sensor, as planes, and by a coordinate measuring machine, as
// corners or as points on the faces. Measured corners take the place of the nominal ones.
#include "Calibration/Bodies/CmmGroups.x.h"
#include "Calibration/Bodies/RvoInclinedPyramid.x.h"
#include "InfoManage/Job/JobMessages.h"
#include "InfoManage/Job/RvoGlobalParams.h"

#include <span>

zResult RvoInclinedPyramid_OrderPlaneIndex(RvoInclinedPyramid* body, zArrayList* measured, z32s, z32s,
                                           const RvoTransform3D* frame, const RvoTransform3D* sensor) {
    CHECK(body, measured);
    if (!frame || !sensor) return zFailure_BadArgument;
    TRY(RvoInclinedPyramid_CreateCalibrationPlanes(body));
    TRY(body->seen.place(body->lists.CalibrationPlanes, RvoInclinedPyramid_InputCmmPoints(body), *frame,
                         *sensor));
    const Items<RvoCalibPlane> records = itemsOf<RvoCalibPlane>(measured);
    for (RvoCalibPlane& record : records) record.mode = 0; // until its face is known
    PlaneOrder order = {body->seen, records, body->settings.Parameter.PyramidHeight / 4};
    const bool isFound = order.run() >= 3;
    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(body->seen.planes.get());
    for (RvoCalibPlane& record : records) {
        if (!isFound) record.planeIndex = -1;
        record.mode = record.planeIndex < 0 ? -1 : planes[record.planeIndex].mode;
    }
    return isFound;
}

namespace {

constexpr z32s leastCorners = 12, leastFaces = 10;
constexpr z32s bottom = 0, slantedSide = 2; // modes of planes

zResult tell(RvoInclinedPyramid* body, const char* message, z32s value = 0) {
    RvoGlobalParams* const params = body->settings.GlobalParams;
    return params ? RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error, message, value) : 1;
}

zResult useMeasured(RvoInclinedPyramid* body, Owned<zArrayList>& points) {
    body->takeMeasured(points, body->settings.Parameter);
    body->settings.UsingInputPoints = 1;
    return RvoInclinedPyramid_CreateCalibrationPlanes(body);
}

// ---- corners

// `isRead` tells whether the whole file is a list of corners.
zResult readCorners(zTextFile* file, z32s kind, const RvoTransform3D& place, Buffer<CmmPoint>& corners,
                    bool& isRead) {
    isRead = true;
    if (kind == 128) {
        TRY(readCmmPoints(file, place, corners));
        for (z64s i = 1; i < corners.size(); ++i)
            isRead &= corners[i].number > corners[i - 1].number; // else these are faces
    } else if (kind == 64) {
        zPoint3d32f p;
        while (zTextFile_Scanf(file, "%f;%f;%f\n", &p.x, &p.y, &p.z) == 3)
            TRY(corners.append({toFloat(pointToInner(place, toDouble(p))), 0}));
    }
    isRead &= corners.size() >= leastCorners;
    return 1;
}

void reportCorners(const char* path, Items<const CmmPoint> corners, Items<zPoint3d32f> nominal,
                   zPoint3d64f offset) {
    Owned<zTextFile> file(path[0] ? zTextFile_Open(path, "wt") : nullptr);
    if (!file) return;
    for (const CmmPoint& corner : corners) printCorner(file, corner.number, corner.place, nominal, offset);
}

// The body may lie beside its place in the machine: what all corners have in common doesn't count.
zResult takeCorners(RvoInclinedPyramid* body, Buffer<CmmPoint>& corners) {
    const Items<zPoint3d32f> nominal = itemsOf<zPoint3d32f>(body->lists.NominalPoints.get());
    const z64f reach = body->settings.Parameter.PyramidTopWidth / 2;
    zPoint3d64f sum = {}, squares = {};
    z32s count = 0;
    for (CmmPoint& corner : corners) {
        const auto distance = [&](const zPoint3d32f& p) {
            return lengthOf(toDouble(p) - toDouble(corner.place));
        };
        const zPoint3d32f* const nearest =
            std::min_element(nominal.begin(), nominal.end(), [&](const zPoint3d32f& a, const zPoint3d32f& b) {
                return distance(a) < distance(b);
            });
        corner.number = distance(*nearest) < reach ? z32s(nearest - nominal.begin()) : -1;
        if (corner.number < 0) continue;
        const zPoint3d64f d = toDouble(corner.place) - toDouble(*nearest);
        sum += d;
        squares += {d.x * d.x, d.y * d.y, d.z * d.z};
        ++count;
    }
    if (count < nominal.count - 4)
        return tell(body, "Error: Too few valid points to best fit the geometric element");
    const zPoint3d64f offset = 1. / count * sum;
    const auto spread = [&](z64f square, z64f mean) {
        return std::sqrt(std::abs(square / count - mean * mean));
    };
    if (std::max({spread(squares.x, offset.x), spread(squares.y, offset.y), spread(squares.z, offset.z)}) >=
        reach)
        return tell(body, jobMessage::noFit);

    reportCorners(body->ReportFileName, {corners.data(), corners.size()}, nominal, offset);
    Owned<zArrayList> points;
    TRY(makeList<zPoint3d32f>(points));
    TRY(zArrayList_Assign(points, body->lists.NominalPoints));
    for (const CmmPoint& corner : corners)
        if (corner.number >= 0)
            itemsOf<zPoint3d32f>(points.get())[corner.number] = toFloat(toDouble(corner.place) - offset);
    return useMeasured(body, points);
}

// ---- faces

// Moves the corners in which three measured faces meet. Faces that belong to no plane count for nothing.
zResult takeFaces(RvoInclinedPyramid* body, Items<const CmmFace> faces) {
    const z64f topWidth = body->settings.Parameter.PyramidTopWidth;
    Owned<zArrayList> points;
    TRY(makeList<zPoint3d32f>(points));
    TRY(zArrayList_Assign(points, body->lists.NominalPoints));
    const Items<zPoint3d32f> places = itemsOf<zPoint3d32f>(points.get());
    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(body->lists.CalibrationPlanes.get());
    Buffer<PlaneCorner> corners;
    TRY(corners.allocate(places.count));
    Buffer<const CmmFace*> slopes; // by the plane
    TRY(slopes.allocate(planes.count));
    for (const CmmFace& face : faces) {
        z64s nearest = -1;
        for (z64s i = 0; i < planes.count; ++i) {
            const RvoCalibPlane& plane = planes[i];
            if (std::abs(dot(plane.normal, face.normal)) <= 0.995) continue;
            if (std::abs(face.distanceTo(plane.point)) >= topWidth / 4) continue;
            if (nearest < 0 ||
                lengthOf(plane.point - face.centre) < lengthOf(planes[nearest].point - face.centre))
                nearest = i;
        }
        if (nearest < 0) continue;
        for (z32s i = 0; i < 4; ++i) corners[planes[nearest].vertexIndex[i]].add(face.normal, face.centre);
        if (planes[nearest].mode == slantedSide) slopes[nearest] = &face;
    }
    // At its foot, a pyramid's sides meet the slope that it stands on.
    for (z64s i = 0; i < places.count; ++i)
        for (z64s k = 0; k < planes.count && corners[i].count == 2; ++k)
            if (slopes[k] && std::abs(dot(planes[k].normal, toDouble(places[i]) - planes[k].point)) < 0.001)
                corners[i].add(slopes[k]->normal, slopes[k]->centre);
    zPoint3d64f shift = {}; // the mean of all corners that were measured
    z32s moved = 0;
    const auto move = [&](z64s i) {
        zPoint3d64f place;
        if (corners[i].count < 3 || !corners[i].sums.solve(&place)) return false;
        const zPoint3d64f away = place - toDouble(places[i]);
        if (std::max({std::abs(away.x), std::abs(away.y), std::abs(away.z)}) >= topWidth / 2) return false;
        places[i] = toFloat(place);
        shift += away;
        ++moved;
        return true;
    };
    Buffer<z8u> isOpen;
    TRY(isOpen.allocate(places.count));
    for (z64s i = 0; i < places.count; ++i) isOpen[i] = !move(i);
    // The others go along, so that no face leans. While the plate stands on its bottom, that can't be
    // reached.
    const zPoint3d64f together = 1. / std::max(moved, 1) * shift;
    for (const RvoCalibPlane& plane : planes)
        for (const z32s i : plane.vertexIndex)
            if (plane.mode == bottom && isOpen[i] && corners[i].count == 2)
                corners[i].add(plane.normal, plane.point + together);
    for (z64s i = 0; i < places.count; ++i)
        if (isOpen[i] && !move(i)) places[i] = toFloat(toDouble(places[i]) + together);
    return useMeasured(body, points);
}

}

zResult RvoInclinedPyramid_ImportPlans(RvoInclinedPyramid* body, const char* path, z32s) {
    CHECK(body);
    Owned<zTextFile> file(zTextFile_Open(path, "rt"));
    if (!file) return 0;
    body->settings.UsingInputPoints = 0;
    TRY(RvoInclinedPyramid_CreateCalibrationPlanes(body));
    Buffer<CmmPoint> points;
    TRY(readCmmPoints(file, RvoGeomCommon_Transform3d(body->settings.Parameter.CmmCoordinate), points));
    TRY(keepPlaces(body->PlaneElemPoints, points));
    Buffer<CmmFace> faces;
    for (std::span<const CmmPoint> rest(points.data(), size_t(points.size())); !rest.empty();) {
        CmmFace face;
        TRY(fitFace(cutGroup(rest), face));
        if (face.kind != CmmFace::None) TRY(faces.append(face));
    }
    if (faces.size() < leastFaces) return tell(body, jobMessage::fewPlanes, leastFaces);
    return takeFaces(body, {faces.data(), faces.size()});
}

zResult RvoInclinedPyramid_ImportVertex(RvoInclinedPyramid* body, const char* path, z32s kind, z32s unused) {
    CHECK(body);
    Owned<zTextFile> file(zTextFile_Open(path, "rt"));
    if (!file) return 0;
    Buffer<CmmPoint> corners;
    bool isRead = false;
    TRY(readCorners(file, kind, RvoGeomCommon_Transform3d(body->settings.Parameter.CmmCoordinate), corners,
                    isRead));
    if (!isRead) return RvoInclinedPyramid_ImportPlans(body, path, unused);
    body->settings.UsingInputPoints = 0;
    TRY(RvoInclinedPyramid_CreateCalibrationPlanes(body));
    return takeCorners(body, corners);
}

zResult RvoInclinedPyramid_ExportVertex(RvoInclinedPyramid* body, const char* path) {
    CHECK(body);
    return exportPoints(RvoInclinedPyramid_InputCmmPoints(body), path);
}

zResult RvoInclinedPyramid_SetReportFileName(RvoInclinedPyramid* body, const char* path) {
    CHECK(body);
    return zStrCopy(body->ReportFileName, sizeof body->ReportFileName, path);
}

DEFINE_GETTER(RvoInclinedPyramid, PlaneElemPoints, zArrayList*, PlaneElemPoints);
DEFINE_GETTER(RvoInclinedPyramid, UsingInputPoints, z32s, settings.UsingInputPoints);
