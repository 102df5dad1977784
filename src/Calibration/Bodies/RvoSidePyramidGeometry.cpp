// The corners, planes and mesh of a side pyramid.
#include "Calibration/Bodies/JoinedVertices.x.h"
#include "Calibration/Bodies/RvoSidePyramid.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

namespace {

struct SignedAxis {
    z32s axis; // 0 x, 1 y, 2 z
    z64f sign;

    zPoint3d64f direction() const {
        return {axis == 0 ? sign : 0, axis == 1 ? sign : 0, axis == 2 ? sign : 0};
    }
};
// The axes of the sides' frames, in the plate's frame, and the plate's corners around each side.
constexpr struct {
    SignedAxis x, y, z;
    z32s corners[4];
} sides[plateSides] = {
    {{2, -1}, {1, 1}, {0, 1}, {1, 2, 6, 5}}, {{0, 1}, {2, -1}, {1, 1}, {2, 3, 7, 6}},
    {{2, 1}, {1, 1}, {0, -1}, {0, 4, 7, 3}}, {{0, 1}, {2, 1}, {1, -1}, {0, 1, 5, 4}},
    {{0, 1}, {1, 1}, {2, 1}, {4, 5, 6, 7}},  {{0, -1}, {1, 1}, {2, -1}, {0, 3, 2, 1}},
};

}

SideGrid::SideGrid(const RvoSidePyramidParams& params, z32s side) {
    const z64f sizes[] = {params.PlateSizeX, params.PlateSizeY, params.PlateSizeZ};
    const z64f distances[] = {params.PyramidDistanceX, params.PyramidDistanceY, params.PyramidDistanceZ};
    const z32s counts[] = {params.PyramidCountX, params.PyramidCountY, params.PyramidCountZ};
    const auto& [x, y, z, corners] = sides[side];
    normalAxis = z.axis;
    normal = z.direction();
    frame = transformOf(x.direction(), y.direction(), normal, sizes[z.axis] / 2 * normal);
    halfX = sizes[x.axis] / 2;
    halfY = sizes[y.axis] / 2;
    distanceX = distances[x.axis];
    distanceY = distances[y.axis];
    pattern = params.SideUsed[side];
    pyramid = {params.PyramidTopWidth, params.PyramidBottomWidth, params.PyramidHeight};
    if (pattern <= 0 || counts[x.axis] <= 0 || counts[y.axis] <= 0) return;
    columns = counts[x.axis];
    rows = counts[y.axis];
}

bool SideGrid::hasPyramid(z32s column, z32s row) const {
    const bool atEndOfRow = column == 0 || column == columns - 1, atEndOfColumn = row == 0 || row == rows - 1;
    if (pattern == 2) return atEndOfRow || atEndOfColumn; // the border
    if (pattern == 3) return atEndOfRow != atEndOfColumn; // without its corners
    return true;
}

zPoint3d64f SideGrid::corner(z32s column, z32s row, z32s index) const {
    zPoint3d64f corner = middle(column, row) + pyramid.corner(index);
    if (!hasPyramid(column, row)) corner.z = 0;
    return pointToOuter(frame, corner);
}

bool isPossible(const RvoSidePyramidParams& params) {
    for (z32s side = 0; side < plateSides; ++side)
        if (1 + SideGrid(params, side).cells() * pyramidFaces > mostBodyPlanes) return false;
    return true;
}

// ---- corners

SideStarts startsOf(const RvoSidePyramidParams& params) {
    constexpr z32s plateCorners = 8;
    SideStarts starts;
    for (z32s side = 0; side < plateSides; ++side)
        starts.start[side + 1] = starts.start[side] + SideGrid(params, side).cells() * pyramidCorners;
    starts.start[plateSides + 1] = starts.pyramidCorners() + plateCorners;
    return starts;
}

static zResult refuseCounts(const RvoSidePyramid& body) {
    const RvoSidePyramidParams& params = body.settings.params;
    return refuseCounts(body.globalParams, {{params.PyramidCountX, "X Count"},
                                            {params.PyramidCountY, "Y Count"},
                                            {params.PyramidCountZ, "Z Count"}});
}

zResult buildNominalPoints(RvoSidePyramid* body) {
    const RvoSidePyramidParams& params = body->settings.params;
    if (!isPossible(params)) return refuseCounts(*body);
    Owned<zArrayList> points, valid;
    TRY(makeList<zPoint3d32f>(points));
    TRY(makeList<z8u>(valid));
    const auto add = [&](zPoint3d64f point, bool isThere) -> zResult {
        const z8u flag = isThere;
        TRY(addPoint(points, point));
        return zArrayList_Add(valid, &flag);
    };
    for (z32s side = 0; side < plateSides; ++side) {
        const SideGrid grid(params, side);
        for (z32s row = 0; row < grid.rows; ++row)
            for (z32s column = 0; column < grid.columns; ++column)
                for (z32s i = 0; i < pyramidCorners; ++i)
                    TRY(add(grid.corner(column, row, i), grid.hasPyramid(column, row)));
    }
    const z64f x = params.PlateSizeX / 2, y = params.PlateSizeY / 2;
    for (const z64f z : {-params.PlateSizeZ / 2, params.PlateSizeZ / 2})
        for (const zPoint3d64f corner : {zPoint3d64f{-x, -y, z}, {x, -y, z}, {x, y, z}, {-x, y, z}})
            TRY(add(corner, true));

    body->lists.nominal = std::move(points);
    body->lists.valid = std::move(valid);
    body->nominalStarts = startsOf(params);
    return 1;
}

zResult RvoSidePyramid_ResetImportParameter(RvoSidePyramid* body) {
    CHECK(body);
    body->planesAreBuilt = false;
    return buildNominalPoints(body);
}

// ---- planes

namespace {

zResult buildPlanes(RvoSidePyramid* body, z32s side, const zPoint3d32f* points) {
    const SideGrid grid(body->settings.params, side);
    const z64s first = body->nominalStarts.start[side];
    const auto addPlane = [&](RvoCalibPlane& plane, const FaceFit& fit) {
        plane.point = fit.centre();
        plane.normal = fit.normal();
        if (dot(plane.normal, grid.normal) < 0) plane.normal = -plane.normal;
        return zArrayList_Add(body->planes[side], &plane);
    };
    TRY(makeList<RvoCalibPlane>(body->planes[side], 1 + grid.cells() * pyramidFaces));
    std::fill_n(body->faceNormals[side], 1 + pyramidFaces, zPoint3d64f{});

    RvoCalibPlane plane;
    FaceFit base(grid.normalAxis);
    for (z32s i = 0; i < 4; ++i) {
        plane.vertexIndex[i] = z32s(body->nominalStarts.pyramidCorners()) + sides[side].corners[i];
        if (body->plateCornersAreMeasured) base.add(points[plane.vertexIndex[i]]);
    }
    // Nobody can measure the foot of a pyramid that isn't there.
    const auto isRaised = [&](z64s cell) {
        return grid.hasPyramid(z32s(cell % grid.columns), z32s(cell / grid.columns));
    };
    bool anyIsRaised = false;
    for (z64s cell = 0; cell < grid.cells(); ++cell) anyIsRaised |= isRaised(cell);
    for (z64s cell = 0; cell < grid.cells(); ++cell)
        for (z32s i = 0; i < 4; ++i)
            if (isRaised(cell) || !anyIsRaised) base.add(points[first + cell * pyramidCorners + i]);
    TRY(addPlane(plane, base));

    for (z32s cell = 0; cell < grid.cells(); ++cell)
        for (plane.mode = 1; plane.mode <= pyramidFaces; ++plane.mode) {
            FaceFit face(grid.normalAxis);
            for (z32s i = 0; i < 4; ++i) {
                plane.vertexIndex[i] = z32s(first) + cell * pyramidCorners + cornersOfFace[plane.mode - 1][i];
                face.add(points[plane.vertexIndex[i]]);
            }
            ++plane.planeIndex;
            plane.column = z16s(cell % grid.columns);
            plane.row = z16s(cell / grid.columns);
            TRY(addPlane(plane, face));
            if (grid.hasPyramid(plane.column, plane.row)) body->faceNormals[side][plane.mode] = plane.normal;
        }
    return 1;
}

}

zResult RvoSidePyramid_CreateCalibrationPlanes(RvoSidePyramid* body) {
    CHECK(body);
    body->planesAreBuilt = false;
    TRY(buildNominalPoints(body));
    const zPoint3d32f* const points = itemsOf<zPoint3d32f>(RvoSidePyramid_VertexElemPoints(body)).data;
    for (z32s side = 0; side < plateSides; ++side) {
        body->planes[side].reset();
        if (body->isUsed(side)) TRY(buildPlanes(body, side, points));
    }
    body->planesAreBuilt = true;
    return 1;
}

// ---- mesh

namespace {

// Around the middle of a cell lie the corners of the cell, 0 to 3, and then those of the pyramid.
constexpr z32s cellPoints = 4 + pyramidCorners;
constexpr BodyFacet cellFacets[] = {{{0, 1, 4}},  {{1, 5, 4}},  {{1, 2, 5}},  {{5, 2, 6}},   {{6, 2, 3}},
                                    {{6, 3, 7}},  {{7, 3, 0}},  {{0, 4, 7}},  {{4, 5, 8}},   {{5, 9, 8}},
                                    {{5, 6, 9}},  {{6, 10, 9}}, {{6, 7, 10}}, {{7, 11, 10}}, {{7, 4, 11}},
                                    {{4, 8, 11}}, {{8, 9, 10}}, {{8, 10, 11}}};
constexpr BodyFacet plainFacets[] = {{{0, 1, 2}}, {{0, 2, 3}}};

// Adds a rectangle of a side, with z = 0.
zResult addRectangle(zArrayList* points, const SideGrid& grid, z64f left, z64f bottom, z64f right, z64f top) {
    for (const zPoint3d64f corner :
         {zPoint3d64f{left, bottom, 0}, {right, bottom, 0}, {right, top, 0}, {left, top, 0}})
        TRY(addPoint(points, pointToOuter(grid.frame, corner)));
    return 1;
}

// Cells end half-way between pyramids, and at the ends of the side.
zResult addCell(zArrayList* points, const SideGrid& grid, z32s column, z32s row) {
    const zPoint3d64f middle = grid.middle(column, row);
    TRY(addRectangle(points, grid, column == 0 ? -grid.halfX : middle.x - grid.distanceX / 2,
                     row == 0 ? -grid.halfY : middle.y - grid.distanceY / 2,
                     column == grid.columns - 1 ? grid.halfX : middle.x + grid.distanceX / 2,
                     row == grid.rows - 1 ? grid.halfY : middle.y + grid.distanceY / 2));
    for (z32s i = 0; i < pyramidCorners; ++i) TRY(addPoint(points, grid.corner(column, row, i)));
    return 1;
}

template <z64u count>
zResult addFacets(BodyFacets& facets, zArrayList* points, z64s first, const BodyFacet (&pattern)[count]) {
    for (BodyFacet facet : pattern) {
        for (z32s& corner : facet.corners) corner += z32s(first);
        TRY(facets.add(facet, itemsOf<zPoint3d32f>(points).data));
    }
    return 1;
}

// Makes one vertex of those at the same place. It stays where the first of them is.
zResult mergeVertices(RvoSidePyramid::Lists& lists, z64f step) {
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(lists.vertices);
    Buffer<zPoint3d32s> places;
    TRY(places.reserve(points.count));
    for (const zPoint3d32f& point : points) {
        const zPoint3d64f place = 1 / step * toDouble(point);
        TRY(places.append({roundInt32(place.x), roundInt32(place.y), roundInt32(place.z)}));
    }
    Owned<zArrayList> vertices;
    TRY(makeList<zPoint3d32f>(vertices));
    TRY(joinVertices(places, itemsOf<BodyFacet>(lists.Facet),
                     [&](z32s point) { return zArrayList_Add(vertices, &points[point]); }));
    lists.vertices = std::move(vertices);
    return 1;
}

}

zResult RvoSidePyramid_CreateMeshNetwork(RvoSidePyramid* body) {
    CHECK(body);
    const RvoSidePyramidParams& params = body->settings.params;
    if (!isPossible(params)) return refuseCounts(*body);
    RvoSidePyramid::Lists& lists = body->lists;
    TRY(makeList<zPoint3d32f>(lists.vertices));
    TRY(lists.renew());
    for (z32s side = 0; side < plateSides; ++side) {
        const SideGrid grid(params, side);
        z64s first = zArrayList_Count(lists.vertices);
        if (grid.cells() == 0) {
            TRY(addRectangle(lists.vertices, grid, -grid.halfX, -grid.halfY, grid.halfX, grid.halfY));
            TRY(addFacets(lists, lists.vertices, first, plainFacets));
        }
        for (z32s row = 0; row < grid.rows; ++row)
            for (z32s column = 0; column < grid.columns; ++column, first += cellPoints) {
                TRY(addCell(lists.vertices, grid, column, row));
                TRY(addFacets(lists, lists.vertices, first, cellFacets));
            }
    }
    constexpr z64f steps = 100000; // in the plate's length: coarser than what 32-bit floats round
    return mergeVertices(lists, params.PlateSizeX / steps);
}
