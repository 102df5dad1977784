// The corners, planes and mesh of a pyramid grid, and which measured planes belong to it.
#include "Calibration/Bodies/RvoPyramidGrid.x.h"

#include "Platform/Class.h"

namespace {

using Settings = RvoPyramidGrid::Settings;

// ---- corners

// The pyramids lie in the middle of the plate.
z64f firstMiddle(z64f plate, z64f distance, z32s count) { return (plate - (z64f(count) - 1) * distance) / 2; }

}

zResult makeNominalCorners(const Settings& settings, Owned<zArrayList>& corners) {
    const RvoPyramidGridParams& size = settings.params;
    const z64f firstX = firstMiddle(size.PlateSizeX, size.PyramidDistanceX, size.PyramidCountX);
    const z64f firstY = firstMiddle(size.PlateSizeY, size.PyramidDistanceY, size.PyramidCountY);
    const PyramidSize pyramid = {size.PyramidTopWidth, size.PyramidBottomWidth, size.PyramidHeight};
    RvoCoordinate pose;
    pose.C = settings.pyramidRotation;
    TRY(makeList<zPoint3d32f>(corners, settings.pyramids() * pyramidCorners));
    for (z64s row = 0; row < settings.rows(); ++row)
        for (z64s column = 0; column < settings.columns(); ++column) {
            pose.X = firstX + size.PyramidDistanceX * z64f(column);
            pose.Y = firstY + size.PyramidDistanceY * z64f(row);
            const RvoTransform3D frame = RvoGeomCommon_Transform3d(pose);
            for (z32s i = 0; i < pyramidCorners; ++i)
                TRY(addPoint(corners, pointToOuter(frame, pyramid.corner(i))));
        }
    return 1;
}

namespace {

zResult updateCorners(RvoPyramidGrid* body, bool mayUseMeasured) {
    const RvoPyramidGridParams& size = body->settings.params;
    if (!body->settings.isPossible())
        return refuseCounts(body->globalParams,
                            {{size.PyramidCountX, "X Count"}, {size.PyramidCountY, "Y Count"}});
    const bool useMeasured = mayUseMeasured && body->settings.useInputPoints && body->cornersAreMeasured;
    if (useMeasured && body->hasAllCorners()) return 1;
    body->cornersAreMeasured = false;
    return makeNominalCorners(body->settings, body->corners);
}

// ---- mesh

// The top of a plate is cut into 2 x 2 cells for each pyramid. Around a pyramid, triangles connect the eight
// points at the border of its cells with the corners of its bottom.
enum Point : z32s { T00, T01, T02, T10, T11, T12, T20, T21, T22, P0, P1, P2, P3, P4, P5, P6, P7 }; // Tyx
constexpr Point straightRing[12][3] = {{T00, T01, P0}, {P0, T01, P1},  {T01, T02, P1}, {T02, T12, P1},
                                       {T12, P2, P1},  {T12, T22, P2}, {T22, T21, P2}, {T21, P3, P2},
                                       {T21, T20, P3}, {T20, T10, P3}, {T10, P0, P3},  {T10, T00, P0}};
// For pyramids that are turned clockwise. The other way round, each corner stands where this has the next
// one.
constexpr Point turnedRing[12][3] = {{T00, P1, P0},  {T00, T01, P1}, {T01, T02, P1}, {T02, P2, P1},
                                     {T02, T12, P2}, {T12, T22, P2}, {T22, P3, P2},  {T22, T21, P3},
                                     {T21, T20, P3}, {T20, P0, P3},  {T10, P0, T20}, {T10, T00, P0}};
constexpr Point pyramid[10][3] = {{P0, P1, P4}, {P1, P5, P4}, {P1, P2, P5}, {P2, P6, P5}, {P2, P3, P6},
                                  {P3, P7, P6}, {P0, P7, P3}, {P0, P4, P7}, {P4, P5, P6}, {P4, P6, P7}};

class GridMesh {
public:
    explicit GridMesh(RvoPyramidGrid* body)
        : body_(body),
          stepsX_(z32s(2 * body->settings.columns())),
          stepsY_(z32s(2 * body->settings.rows())),
          layer_((stepsX_ + 1) * (stepsY_ + 1)) {}

    zResult build() {
        TRY(makeList<zPoint3d32f>(body_->lists.vertices));
        TRY(body_->lists.renew());
        if (stepsX_ == 0) return 1; // no pyramid, no cells
        const RvoPyramidGridParams& size = body_->settings.params;
        for (const z64f z : {-size.PlateSizeZ, 0.0})
            for (z32s j = 0; j <= stepsY_; ++j)
                for (z32s i = 0; i <= stepsX_; ++i)
                    TRY(addPoint(body_->lists.vertices,
                                 {size.PlateSizeX * i / stepsX_, size.PlateSizeY * j / stepsY_, z}));
        for (const zPoint3d32f& corner : itemsOf<zPoint3d32f>(body_->corners))
            TRY(zArrayList_Add(body_->lists.vertices, &corner));
        TRY(addPlate());
        for (z32s row = 0; 2 * row < stepsY_; ++row)
            for (z32s column = 0; 2 * column < stepsX_; ++column) TRY(addPyramidAt(column, row));
        return 1;
    }

private:
    z32s bottom(z32s i, z32s j) const { return j * (stepsX_ + 1) + i; }
    z32s top(z32s i, z32s j) const { return layer_ + bottom(i, j); }

    zResult add(z32s a, z32s b, z32s c) {
        return body_->lists.add({{a, b, c}}, itemsOf<zPoint3d32f>(body_->lists.vertices).data);
    }
    // Counter-clockwise, cut from the first corner to the third.
    zResult addQuad(z32s a, z32s b, z32s c, z32s d) {
        TRY(add(a, b, c));
        return add(a, c, d);
    }

    zResult addPlate() { // all but the top
        for (z32s j = 0; j < stepsY_; ++j)
            for (z32s i = 0; i < stepsX_; ++i)
                TRY(addQuad(bottom(i, j + 1), bottom(i + 1, j + 1), bottom(i + 1, j), bottom(i, j)));
        for (z32s j = 0; j < stepsY_; ++j) {
            TRY(addQuad(bottom(stepsX_, j + 1), top(stepsX_, j + 1), top(stepsX_, j), bottom(stepsX_, j)));
            TRY(addQuad(bottom(0, j), top(0, j), top(0, j + 1), bottom(0, j + 1)));
        }
        for (z32s i = 0; i < stepsX_; ++i) {
            TRY(addQuad(bottom(i, stepsY_), top(i, stepsY_), top(i + 1, stepsY_), bottom(i + 1, stepsY_)));
            TRY(addQuad(bottom(i, 0), bottom(i + 1, 0), top(i + 1, 0), top(i, 0)));
        }
        return 1;
    }

    zResult addPyramidAt(z32s column, z32s row) {
        const z32s first = 2 * layer_ + (row * (stepsX_ / 2) + column) * pyramidCorners;
        const auto addAll = [&](const auto& triangles, z32s turn) -> zResult { // of the bottom's corners
            const auto vertex = [&](Point point) {
                if (point < P0) return top(2 * column + point % 3, 2 * row + point / 3);
                return first + (point < P4 ? (point - P0 + turn) % 4 : point - P0);
            };
            for (const Point(&points)[3] : triangles)
                TRY(add(vertex(points[0]), vertex(points[1]), vertex(points[2])));
            return 1;
        };
        const z64f rotation = body_->settings.pyramidRotation;
        if (std::abs(rotation) < 10)
            TRY(addAll(straightRing, 0));
        else
            TRY(addAll(turnedRing, rotation > 0 ? 3 : 0));
        return addAll(pyramid, 0);
    }

    RvoPyramidGrid* body_;
    z32s stepsX_, stepsY_;
    z32s layer_; // points of the plate's top, and of its bottom
};

}

zResult RvoPyramidGrid_CreateMeshNetwork(RvoPyramidGrid* body) {
    CHECK(body);
    TRY(updateCorners(body, true));
    return GridMesh(body).build();
}

// ---- planes

zResult RvoPyramidGrid_CreateCalibrationPlanes(RvoPyramidGrid* body) {
    CHECK(body);
    const Settings& settings = body->settings;
    TRY(updateCorners(body, body->lastFileWasRead));
    TRY(makeList<RvoCalibPlane>(body->lists.planes, 1 + settings.pyramids() * pyramidFaces));
    const zPoint3d64f middle = {settings.params.PlateSizeX / 2, settings.params.PlateSizeY / 2, 0};
    const Items<zPoint3d32f> corners = itemsOf<zPoint3d32f>(body->corners);
    std::fill(std::begin(body->faceNormals), std::end(body->faceNormals), zPoint3d64f{});

    RvoCalibPlane plane;
    plane.normal = body->faceNormals[0] = {0, 0, 1};
    TRY(zArrayList_Add(body->lists.planes, &plane));
    for (z64s i = 0; i < settings.pyramids(); ++i)
        for (plane.mode = 1; plane.mode <= pyramidFaces; ++plane.mode) {
            FaceFit face(2);
            for (z32s k = 0; k < 4; ++k) {
                plane.vertexIndex[k] = z32s(i * pyramidCorners) + cornersOfFace[plane.mode - 1][k];
                face.add(corners[plane.vertexIndex[k]]);
            }
            plane.normal = body->faceNormals[plane.mode] = face.normal();
            plane.point = face.centre() - middle;
            ++plane.planeIndex;
            plane.column = z16s(i % settings.columns());
            plane.row = z16s(i / settings.columns());
            TRY(zArrayList_Add(body->lists.planes, &plane));
        }
    return 1;
}

// ---- measured planes

namespace {

PyramidPlanes planesOf(const RvoPyramidGrid* body) {
    return {itemsOf<RvoCalibPlane>(body->lists.planes), body->faceNormals,
            body->settings.params.PlateSizeX + body->settings.params.PlateSizeY};
}

}

zResult RvoPyramidGrid_SetPlaneIndex(RvoPyramidGrid* body, RvoCalibPlaneParams* measured, z64f x, z64f y) {
    CHECK(body);
    if (!measured) return zFailure_BadArgument;
    if (measured->mode <= 0) return 1;
    const PyramidPlanes nominal = planesOf(body);
    const RvoCalibPlane* const match =
        nearestPlane(nominal.planes, nominal.reach * nominal.reach, [&](const RvoCalibPlane& plane) {
            return plane.mode > 0 && dot(plane.normal, measured->normal) > 0.99
                       ? squaredDistance(plane.point.x - x, plane.point.y - y)
                       : notThisPlane;
        });
    if (!match) return 1;
    measured->planeIndex = match->planeIndex;
    measured->mode = match->mode;
    return 1;
}

zResult RvoPyramidGrid_OrderPlaneIndex(RvoPyramidGrid* body, zArrayList* measured, z32s, RvoTransform3D* pose,
                                       z32s estimateY) {
    CHECK(body, measured);
    if (!pose) return zFailure_BadArgument;
    if (!body->lists.planes) TRY(RvoPyramidGrid_CreateCalibrationPlanes(body));
    const PyramidPlanes nominal = planesOf(body);
    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(measured);
    nominal.findModes(planes, rigidInverse(tiltOfBase(planes)), 0.99, [](auto&...) {});
    if (estimateY) nominal.meanShiftY(planes, &pose->ty);

    RvoTransform3D shift = unitTransform; // the pose's turn doesn't count
    shift.tx = pose->tx, shift.ty = pose->ty, shift.tz = pose->tz;
    MeanPoint faceError, baseError;
    for (RvoCalibPlane& plane : planes) {
        const zPoint3d64f place = plane.point + originOf(shift);
        if (plane.mode == 0)
            baseError.add(place - nominal.planes[0].point);
        else if (isPyramidFace(plane.mode))
            if (const RvoCalibPlane* match = nominal.match(plane, shift)) faceError.add(place - match->point);
    }
    pose->tx -= faceError.mean().x;
    pose->ty -= faceError.mean().y;
    pose->tz -= baseError.mean().z;
    return 1;
}
