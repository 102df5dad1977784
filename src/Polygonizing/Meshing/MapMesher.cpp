/*
 * Adds a height map to a mesh as vertices and triangles. The vertices come first, one for each
 * pixel the mask keeps, and an index from pixel to vertex leads on to the facets, whose normals
 * need the finished positions. Both steps count by row, turn the counts into starts and then fill,
 * so that rows can be done side by side without sharing a slot. Where neighbouring pixels differ
 * much in height, a facet is left out if one of several maps has seen through its middle.
 */
#include "Polygonizing/Meshing/MapMesher.h"

namespace {

zResult addVertices(RvoJobQueue* queue, RvoGeomBcd* mesh, MeshedMap& map, Buffer<z32s>& index) {
    const z64s rows = map.mask.rows, columns = map.mask.columns;
    Buffer<z32s> first; // vertex of each row
    TRY(first.allocate(rows));
    TRY(runInBands(queue, rows, [&](z64s y) {
        const z16s* const row = map.mask.row(y);
        z32s count = 0;
        for (z64s x = 0; x < columns; ++x) count += row[x] > 0;
        first[y] = count;
    }));
    map.firstVertex = RvoGeomBcd_VertexCount(mesh);
    z64s next = map.firstVertex;
    // Counts become starts: 3, 0 and 2 with firstVertex 10 turn into 10, 13 and 13, and next ends
    // at 15. The test after each row keeps the following start within z32s.
    for (z32s& row : first) {
        const z32s count = std::exchange(row, z32s(next));
        next += count;
        if (next > std::numeric_limits<z32s>::max() / 2) return zFailure_BadArgument;
    }
    map.endVertex = z32s(next);
    const z32s count = map.endVertex - map.firstVertex;
    TRY(RvoGeomBcd_CheckVertexCount(mesh, count, count, 1));
    TRY(RvoGeomBcd_InitVertexBack(mesh));

    // Fetched after the calls that may grow the mesh, since growing could move the arrays.
    zPoint3d32f* const vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)).data;
    zPoint3d32f* const places = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh)).data;
    zRgb* const colours = map.intensities ? itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh)).data : nullptr;
    TRY(index.allocate(rows * columns));
    TRY(runInBands(queue, rows, [&](z64s y) {
        z32s vertex = first[y];
        for (z64s x = 0; x < columns; ++x) {
            // Must be the same test as in the count above, or rows would write into each other's
            // vertices.
            if (map.mask.at(y, x) <= 0) continue;
            const zPoint3d64f place = {z64f(x), z64f(y), z64f(map.heights.at(y, x))};
            index[y * columns + x] = vertex;
            // Pixel and raw height go here, the same point in world coordinates into vertices.
            places[vertex] = toFloat(place);
            vertices[vertex] = toFloat(pointToOuter(map.toWorld, place));
            if (colours) {
                const z8u grey = map.intensities.at(y, x);
                colours[vertex] = {grey, grey, grey, colours[vertex].unused};
            }
            ++vertex;
        }
    }));
    return RvoGeomBcd_SetVertexCount(mesh, map.endVertex);
}

// Finds the facets between the rows of a map: two for each cell a b, one where a pixel is missing.
//                                                              c d
struct FacetFinder {
    const MeshedMap& map;
    // A 0 is read as no vertex, so the vertices of a map have to begin above 0.
    const z32s* index;
    Items<MeshedMap> others;

    // Calls use(facet) for those between rows y and y + 1.
    template <class Use> void eachInRow(z64s y, Use&& use) const {
        const z64s columns = map.heights.columns;
        const z32s *upper = index + y * columns, *lower = upper + columns;
        const z32s *above = map.heights.row(y), *below = above + columns;
        const z64f jump = map.jump();
        for (z64s x = 0; x + 1 < columns; ++x) {
            const z32s a = upper[x], b = upper[x + 1], c = lower[x], d = lower[x + 1];
            const z64s ha = above[x], hb = above[x + 1], hc = below[x], hd = below[x + 1];
            const z64s step = std::max({ha, hb, hc, hd}) - std::min({ha, hb, hc, hd});
            if (a && b && c && d && step < map.maxStep && !(step > jump)) { // nearly all cells
                // All facets of the finder turn the same way round as c, a, b, so that their
                // normals agree on one side of the surface.
                use(RvoBcdFacet{c, a, b});
                use(RvoBcdFacet{b, d, c});
                continue;
            }
            // The middle of a triangle lies a third of a cell off one side and two thirds off the other.
            const auto offer = [&](z32s p, z32s q, z32s r, z64s hp, z64s hq, z64s hr, z64f right, z64f down) {
                // Each triangle is judged by its own three heights, so one can stay where the
                // whole cell fails. A difference of maxStep or more drops it; one above jump but
                // below maxStep drops it only if its middle is free.
                const auto [low, high] = std::minmax({hp, hq, hr});
                const zPoint3d64f middle = {z64f(x) + right / 3, z64f(y) + down / 3, z64f(hp + hq + hr) / 3};
                if (high - low < map.maxStep && !(high - low > jump && isFree(middle)))
                    use(RvoBcdFacet{p, q, r});
            };
            // With all four present the cut runs along b c, as above. With one missing the other
            // three make the facet, and with two missing there is none.
            if (b && c) {
                if (a) offer(c, a, b, hc, ha, hb, 1, 1);
                if (d) offer(b, d, c, hb, hd, hc, 2, 2);
            } else if (a && d) {
                if (b) offer(a, b, d, ha, hb, hd, 2, 1);
                if (c) offer(a, d, c, ha, hd, hc, 1, 2);
            }
        }
    }

private:
    // With fewer than two maps the answer is no, and the facet stays.
    bool isFree(zPoint3d64f place) const {
        return others.count > 1 && isSeenThrough(others, pointToOuter(map.toWorld, place));
    }
};

zResult addFacets(RvoJobQueue* queue, RvoGeomBcd* mesh, const MeshedMap& map, const z32s* index,
                  Items<MeshedMap> others) {
    const z64s cellRows = map.heights.rows - 1;
    if (cellRows < 1) return 1;
    const FacetFinder finder = {map, index, others};
    Buffer<z64s> first; // facet of each row
    TRY(first.allocate(cellRows));
    TRY(runInBands(queue, cellRows, [&](z64s y) {
        z64s count = 0;
        // The finder runs again below and must find the same facets, so nothing it reads may
        // change in between.
        finder.eachInRow(y, [&](RvoBcdFacet) { ++count; });
        first[y] = count;
    }));
    const z64s start = RvoGeomBcd_FacetCount(mesh);
    z64s next = start;
    // The start is stored before the count is added: 4, 0 and 6 from 1 on become 1, 5 and 5, with
    // next at 11.
    for (z64s& row : first) next += std::exchange(row, next);
    if (next > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;
    TRY(RvoGeomBcd_CheckFacetCount(mesh, z32s(next - start), z32s(next - start)));

    const zPoint3d32f* const vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)).data;
    RvoBcdFacet* const facets = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data;
    zPoint3d32f* const normals = itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh)).data;
    TRY(runInBands(queue, cellRows, [&](z64s y) {
        z64s i = first[y];
        finder.eachInRow(y, [&](RvoBcdFacet facet) {
            const zPoint3d32f p = vertices[facet.a], q = vertices[facet.b], r = vertices[facet.c];
            const zPoint3d32f e = {q.x - p.x, q.y - p.y, q.z - p.z}, f = {r.x - p.x, r.y - p.y, r.z - p.z};
            const zPoint3d32f n = {e.y * f.z - e.z * f.y, e.z * f.x - e.x * f.z, e.x * f.y - e.y * f.x};
            const z32f length = std::sqrt(n.x * n.x + n.y * n.y + n.z * n.z);
            const bool hasArea = length > 0;
            const z32f scale = hasArea ? 1 / length : 0;
            // A facet without area keeps its slot, emptied and with a zero normal, because the
            // starts of the rows already include it.
            facets[i] = hasArea ? facet : RvoBcdFacet{};
            normals[i++] = {n.x * scale, n.y * scale, n.z * scale};
        });
    }));
    return RvoGeomBcd_SetFacetCount(mesh, z32s(next));
}

}

bool isSeenThrough(Items<MeshedMap> maps, zPoint3d64f place) {
    return std::any_of(maps.begin(), maps.end(), [&](const MeshedMap& map) {
        const zPoint3d64f p = pointToOuter(map.toGrid, place);
        const Map<z32s>& heights = map.heights;
        // Keeps the three by three pixels read below within the map, and refuses a NaN.
        if (!(p.x >= 1 && p.y >= 1 && p.x < z64f(heights.columns - 2) && p.y < z64f(heights.rows - 2)))
            return false;
        const z16s* const valid = map.given ? map.given : map.mask.data;
        // The surface must lie below the place by more than the maps may disagree. With p.z = 500,
        // a mismatch of 0.02 and pitches of 0.1, 0.1 and 0.01 the limit is 500 - 0.07 / 0.01 =
        // 493, and all nine pixels must be valid and no higher.
        const z64f highest = p.z - (map.mismatch + std::max(map.pitch.x, map.pitch.y) / 2) / map.pitch.z;
        // Adding 0.5 rounds to the nearest pixel, as both coordinates are at least 1 here.
        const z64s middle = z64s(p.y + 0.5) * heights.columns + z64s(p.x + 0.5);
        for (const z64s row : {middle - heights.columns, middle, middle + heights.columns})
            for (z64s pixel = row - 1; pixel <= row + 1; ++pixel)
                if (valid[pixel] <= 0 || heights.data[pixel] > highest) return false;
        return true;
    });
}

// Also leaves the range of the new vertices in map, as firstVertex and endVertex.
zResult addMap(RvoJobQueue* queue, RvoGeomBcd* mesh, MeshedMap& map, Items<MeshedMap> others) {
    Buffer<z32s> index; // for each pixel: its vertex, or 0
    TRY(addVertices(queue, mesh, map, index));
    return addFacets(queue, mesh, map, index.data(), others);
}
