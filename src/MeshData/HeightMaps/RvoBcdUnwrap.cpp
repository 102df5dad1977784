// A mesh unrolled from a cylinder: a column for each angle, a row for each step along the axis, and the
// radius.
#include "MeshData/HeightMaps/MeshHeights.x.h"
#include "MeshData/HeightMaps/RvoGeomBcdProjection.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/AngleTable.h"

#include <cmath>

zResult RvoGeomBcd_TransCylindricalUnwrapVertexMap32f(RvoGeomBcd* mesh, const zArray2*,
                                                      const RvoTransform3D* pose, z32s quarterTurn,
                                                      const zPoint3d64f* scale, const zPoint3d64f* offset) {
    CHECK(mesh);
    if (!pose || !scale || !offset) return zFailure_BadArgument;
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_DeleteVertexMap(mesh));
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdVertexRecord> records = itemsOf<RvoBcdVertexRecord>(mesh->VertexMap);
    return runInBands(mesh->JobQueue, mesh->JobQueueCount, 0, std::min(vertices.count, records.count),
                      [&](z64s begin, z64s end) -> zResult {
                          for (z64s i = begin; i < end; ++i) {
                              const zPoint3d32f p = toFloat(pointToInner(*pose, toDouble(vertices[i])));
                              records[i] = {0, turnsOf(p.y, p.x) * z32f(4 * quarterTurn),
                                            z32f((p.z - offset->y) / scale->y), std::hypot(p.x, p.y), -1};
                          }
                          return 1;
                      });
}

namespace {

z64s wrapped(z64s column, z64s columns) { return (column % columns + columns) % columns; }

// Takes a value into the range of the values around it: of the pairs at distance 1, 2 and 3.
template <class At> z32f withoutSpike(z32f value, const At& at) {
    for (z64s d = 1; d <= 3; ++d) value = std::clamp(value, std::min(at(-d), at(d)), std::max(at(-d), at(d)));
    return value;
}

}

// Makes points of the radii, without their spikes. Gives the largest radius.
static z32f placeRadii(const Map<zPoint3d32f>& map, Items<zPoint32f> angles) {
    const z32s columns = z32s(map.columns);
    for (z64s y = 0; y < map.rows; ++y)
        for (z64s x = 0; x < columns; ++x)
            map.at(y, x).x =
                withoutSpike(map.at(y, x).y, [&](z64s d) { return map.at(y, wrapped(x + d, columns)).y; });
    for (z64s y = 3; y < map.rows - 3; ++y)
        for (z64s x = 0; x < columns; ++x)
            map.at(y, x).z = withoutSpike(map.at(y, x).x, [&](z64s d) { return map.at(y + d, x).x; });
    z32f largest = 0;
    for (z64s y = 0; y < map.rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            zPoint3d32f& point = map.at(y, x);
            if (!(point.z > 0)) continue;
            largest = std::max(largest, point.z);
            point = {point.z * angles[x].x, -point.z * angles[x].y, point.z};
        }
    return largest;
}

zResult RvoGeomBcd_DrawMeshCylinderUnwrapPointCloud(RvoGeomBcd* mesh, zArray2* points, zArray2* normals,
                                                    const zArray2* directions, z64f* largestRadius) {
    CHECK(mesh);
    const Map<zPoint3d32f> map = mapOf<zPoint3d32f>(points), normalMap = mapOf<zPoint3d32f>(normals);
    const Items<zPoint32f> angles = itemsOf<zPoint32f>(directions); // cosine and sine of each column
    if (!map || normalMap.rows != map.rows || normalMap.columns != map.columns ||
        angles.count < map.columns || !largestRadius)
        return zFailure_BadArgument;
    const Items<RvoBcdVertexRecord> records =
        inUse<RvoBcdVertexRecord>(mesh->VertexMap, mesh->Core->VertexCount);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const Items<zPoint3d32f> facetNormals = itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh));
    const z32s columns = z32s(map.columns), rows = z32s(map.rows);

    TRY(drawInBands(
        mesh->JobQueue, std::min(facets.count, facetNormals.count), rows,
        [&](z64s i) -> PixelRange {
            const RvoBcdFacet f = facets[i];
            if (!isValid(f, z32s(records.count))) return {};
            return TriangleFill::rowsOf(records[f.a].Y, records[f.b].Y, records[f.c].Y, exactFill, rows);
        },
        [&](z64s i, PixelRange part) {
            const RvoBcdFacet f = facets[i];
            zPoint3d64f p[3];
            for (z32s k = 0; k < 3; ++k) {
                const RvoBcdVertexRecord& record = records[f.*facetCorners[k]];
                p[k] = {record.X, record.Y, record.Z};
            }
            const auto [first, last] = std::minmax({p[0].x, p[1].x, p[2].x});
            if (last - first > columns / 5) // across the seam: in one piece, beyond the last column
                for (zPoint3d64f& corner : p) corner.x += corner.x < columns / 10 ? columns : 0;
            const auto radii = TrianglePlanes(p[0], p[1], p[2]).plane(p[0].z, p[1].z, p[2].z);
            const z64f low = std::min({p[0].z, p[1].z, p[2].z}), high = std::max({p[0].z, p[1].z, p[2].z});
            TriangleFill(p[0], p[1], p[2], exactFill)
                .eachSpan(2 * columns, part, [&](z32s y, z32s x, z32s end) {
                    for (; x < end; ++x) {
                        const z32f radius = z32f(std::clamp(radii.at(x, y), low, high));
                        const z32s column = x % columns;
                        zPoint3d32f& point = map.at(y, column);
                        if (!(radius > point.x)) continue;
                        point = {radius, radius, radius};
                        normalMap.at(y, column) = facetNormals[i];
                    }
                });
        }));

    *largestRadius = placeRadii(map, angles);
    return 1;
}

// The filter gives 1 for a slope of 1 per pixel.
zResult RvoGeomBcd_CylindricalSurfaceDerivation(zArray2* points, const zPoint64f* step) {
    const Map<zPoint3d32f> map = mapOf<zPoint3d32f>(points);
    constexpr z64s reach = 4;
    constexpr z64f weights[] = {0, 0.3356, 0.2645, -0.161, 0.0296};
    if (!map || !step || map.rows < 2 * reach + 1) return zFailure_BadArgument;
    const z64f perColumn = step->x > 0 ? 1 / step->x : 1, perRow = step->y > 0 ? 1 / step->y : 1;
    for (z64s y = reach; y < map.rows - reach; ++y)
        for (z64s x = 0; x < map.columns; ++x) {
            z64f alongX = 0, alongY = 0;
            for (z64s d = 1; d <= reach && map.at(y, x).z > 0; ++d) {
                alongX += weights[d] * (map.at(y, wrapped(x + d, map.columns)).z -
                                        map.at(y, wrapped(x - d, map.columns)).z);
                alongY += weights[d] * (map.at(y + d, x).z - map.at(y - d, x).z);
            }
            map.at(y, x).x = z32f(perColumn * alongX);
            map.at(y, x).y = z32f(perRow * alongY);
        }
    const auto extend = [&](z64s y, z64s inwards) {
        for (z64s x = 0; x < map.columns; ++x) {
            zPoint3d32f& point = map.at(y, x);
            const zPoint3d32f &near = map.at(y + inwards, x), &far = map.at(y + 2 * inwards, x);
            if (point.z > 0) point = {2 * near.x - far.x, 2 * near.y - far.y, point.z};
        }
    };
    for (z64s i = reach - 1; i >= 0; --i) {
        extend(i, 1);
        extend(map.rows - 1 - i, -1);
    }
    return 1;
}
