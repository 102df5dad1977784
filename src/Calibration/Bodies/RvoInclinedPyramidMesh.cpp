// The mesh of an inclined pyramid plate.
//
// Lines midway between the pyramids divide the plate, its walls and the frustum's top into cells, and the
// slanted sides into strips, one around each pyramid. Every part brings its own vertices; those at the same
// place become one in the end, which closes the mesh.
#include "Calibration/Bodies/JoinedVertices.x.h"
#include "Calibration/Bodies/RvoInclinedPyramid.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

namespace {

class PlateMesh {
public:
    PlateMesh(const RvoInclinedPyramidParams& plate, BodyFacets& facets)
        : plate_(plate), rows_(rowsOf(plate)), facets_(facets) {}

    zResult build() {
        const z64f bottom = -plate_.PlateSizeZ / 2, x = plate_.PlateSizeX, y = plate_.PlateSizeY;
        TRY(addGrid(x, y, bottom, {{0, 3, 2}, {0, 1, 3}}));
        TRY(addGrid(plate_.BaseTopSizeX, plate_.BaseTopSizeY,
                    bottom + plate_.PlateSizeZ + plate_.BaseTopHeight, {{0, 2, 3}, {0, 3, 1}}));
        for (z32s side = 0; side < 4; ++side) TRY(addWall(side));
        RvoTransform3D frames[4];
        frameSides(formOf(plate_), frames);
        for (z32s side = 0; side < 4; ++side)
            for (z32s i = 0; i < rows_.count(side); ++i) TRY(addStrip(frames[side], side, i));
        return 1;
    }

    // Moves the vertices toward zero onto a grid and joins those that meet.
    zResult join(zArrayList* vertices) {
        constexpr z64f steps = 100000; // in the plate's length: coarser than what 32-bit floats round
        const z64f step = plate_.PlateSizeX / steps;
        Buffer<zPoint3d32s> places;
        TRY(places.reserve(points_.size()));
        for (const zPoint3d32f& p : points_)
            TRY(places.append({toInt32(p.x / step), toInt32(p.y / step), toInt32(p.z / step)}));
        return joinVertices(places, itemsOf<BodyFacet>(facets_.Facet.get()), [&](z32s point) {
            const zPoint3d32s& place = places[point];
            return addPoint(vertices, {place.x * step, place.y * step, place.z * step});
        });
    }

private:
    // Line i along x or y of an area of this size. The first and the last one are its borders.
    static z64f line(z32s i, z32s count, z64f size, z64f start, z64f distance) {
        return i == 0 ? -size / 2 : i == count ? size / 2 : start + (i - 0.5) * distance;
    }
    z64f lineX(z32s i, z64f size) const {
        return line(i, rows_.countX, size, rows_.startX(), rows_.distanceX);
    }
    z64f lineY(z32s i, z64f size) const {
        return line(i, rows_.countY, size, rows_.startY(), rows_.distanceY);
    }

    // Facets of points of their own.
    zResult add(std::span<const zPoint3d32f> points, std::span<const BodyFacet> facets) {
        const z32s first = z32s(points_.size());
        for (const zPoint3d32f& point : points) TRY(points_.append(point));
        for (const auto& [corner] : facets)
            TRY(facets_.add({first + corner[0], first + corner[1], first + corner[2]}, points_.data()));
        return 1;
    }

    // The corners of a cell: 1 is beside 0 along y, 2 along x.
    zResult addGrid(z64f sizeX, z64f sizeY, z64f z, const BodyFacet (&facets)[2]) {
        for (z32s j = 0; j < rows_.countY; ++j)
            for (z32s i = 0; i < rows_.countX; ++i) {
                zPoint3d32f cell[4];
                for (z32s k = 0; k < 4; ++k)
                    cell[k] = toFloat({lineX(i + k / 2, sizeX), lineY(j + k % 2, sizeY), z});
                TRY(add(cell, facets));
            }
        return 1;
    }

    // The cells of the plate's side wall.
    zResult addWall(z32s side) {
        for (z32s i = 0; i < rows_.count(side); ++i) {
            zPoint3d32f cell[4];
            for (z32s k = 0; k < 4; ++k) {
                const bool isUpper = (k % 2 == 1) == (side == 0 || side == 3);
                cell[k] =
                    place(side, i + k / 2, false, isUpper ? plate_.PlateSizeZ / 2 : -plate_.PlateSizeZ / 2);
            }
            constexpr BodyFacet facets[] = {{0, 1, 2}, {1, 3, 2}};
            TRY(add(cell, facets));
        }
        return 1;
    }

    // On a border of the plate, or of the frustum's top, where a line of the side meets it.
    zPoint3d32f place(z32s side, z32s line, bool isInner, z64f z) const {
        const z64f x = isInner ? plate_.BaseTopSizeX : plate_.PlateSizeX;
        const z64f y = isInner ? plate_.BaseTopSizeY : plate_.PlateSizeY;
        const z64f sign = side < 2 ? -0.5 : 0.5;
        return toFloat(side % 2 ? zPoint3d64f{lineX(line, x), sign * y, z}
                                : zPoint3d64f{sign * x, lineY(line, y), z});
    }

    // A pyramid and what surrounds it of its side. Each corner of the strip is next to one of the pyramid's
    // foot.
    zResult addStrip(const RvoTransform3D& frame, z32s side, z32s index) {
        constexpr struct {
            bool isInner;
            z32s line;
        } corners[4][4] = {{{false, 0}, {true, 0}, {true, 1}, {false, 1}},
                           {{false, 0}, {false, 1}, {true, 1}, {true, 0}},
                           {{true, 0}, {false, 0}, {false, 1}, {true, 1}},
                           {{true, 0}, {true, 1}, {false, 1}, {false, 0}}};
        constexpr BodyFacet facets[] = {{0, 1, 4},  {1, 5, 4},   {1, 2, 5},  {5, 2, 6},
                                        {6, 2, 3},  {6, 3, 7},   {7, 3, 0},  {0, 4, 7}, // around
                                        {4, 5, 8},  {5, 9, 8},   {5, 6, 9},  {6, 10, 9},
                                        {6, 7, 10}, {7, 11, 10}, {7, 4, 11}, {4, 8, 11},
                                        {8, 9, 10}, {8, 10, 11}}; // the top
        const z64f low = plate_.PlateSizeZ / 2, high = low + plate_.BaseTopHeight;
        zPoint3d32f points[12], pyramid[8];
        for (z32s i = 0; i < 4; ++i) {
            const auto& corner = corners[side][i];
            points[i] = place(side, index + corner.line, corner.isInner, corner.isInner ? high : low);
        }
        placePyramid(plate_, frame, side, index, pyramid);
        std::copy_n(pyramid, 8, points + 4);
        return add(points, facets);
    }

    const RvoInclinedPyramidParams& plate_;
    SideRows rows_;
    BodyFacets& facets_;
    Buffer<zPoint3d32f> points_;
};

}

zResult RvoInclinedPyramid_CreateMeshNetwork(RvoInclinedPyramid* body) {
    CHECK(body);
    if (!(body->settings.Parameter.PlateSizeX > 0)) return zFailure_BadArgument;
    TRY(RvoInclinedPyramid_CreateCalibrationPlanes(body));
    TRY(makeList<zPoint3d32f>(body->lists.Vertex));
    TRY(body->lists.renew());
    PlateMesh mesh(body->settings.Parameter, body->lists);
    TRY(mesh.build());
    return mesh.join(body->lists.Vertex);
}
