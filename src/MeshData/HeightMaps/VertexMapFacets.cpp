// Facets of vertex maps, as whoever draws them column by column needs them.
#include "MeshData/HeightMaps/RvoGeomBcdProjection.h"
#include "Platform/Class.h"

#include <algorithm>
#include <utility>

namespace {

struct FacetOnMap {
    struct Corner {
        RvoBcdVertexRecord record;
        z32s vertex;
    };

    FacetOnMap(const RvoBcdVertexRecord* map, const RvoBcdFacet& f)
        : corners{{map[f.a], f.a}, {map[f.b], f.b}, {map[f.c], f.c}} {}

    template <class T> std::pair<T, T> rangeOf(T RvoBcdVertexRecord::*field) const {
        return std::minmax({corners[0].record.*field, corners[1].record.*field, corners[2].record.*field});
    }
    bool isOnMap(z32s firstColumn, z32s firstRow, z32s endColumn, z32s endRow) const {
        const auto [left, right] = rangeOf(&RvoBcdVertexRecord::X);
        const auto [top, bottom] = rangeOf(&RvoBcdVertexRecord::Y);
        const auto [lowest, highest] = rangeOf(&RvoBcdVertexRecord::State);
        const bool isInside = right >= z32f(firstColumn) && left < z32f(endColumn) &&
                              bottom >= z32f(firstRow) && top < z32f(endRow);
        // On a curved path, corners far apart don't tell what lies between them.
        const z64s mostRows = (z64s(endRow) - firstRow) / 5;
        return lowest >= -1 && isInside && (highest < 0 || bottom - top <= z32f(mostRows));
    }
    bool isWide(z64s columns) const {
        const auto [left, right] = rangeOf(&RvoBcdVertexRecord::X);
        return right - left > z32f(columns / 5);
    }
    // What lies behind the seam goes on beyond the last column.
    void moveAcrossSeam(z32s columns) {
        for (Corner& corner : corners)
            if (corner.record.X < z32f(columns / 10)) corner.record.X += z32f(columns);
    }
    // Equal columns keep the facet's order.
    void sort() {
        for (const z32s i : {0, 1, 0})
            if (corners[i + 1].record.X < corners[i].record.X) std::swap(corners[i], corners[i + 1]);
    }
    void give(RvoBcdVertexRecord* a, RvoBcdVertexRecord* b, RvoBcdVertexRecord* c) {
        sort();
        *a = corners[0].record;
        *b = corners[1].record;
        *c = corners[2].record;
    }

    Corner corners[3];
};

}

z32s RvoGeomCommon_OrderVertexMapTriangle(RvoBcdVertexRecord* a, RvoBcdVertexRecord* b, RvoBcdVertexRecord* c,
                                          RvoBcdVertexRecord* map, const RvoBcdFacet* facet, z32s firstColumn,
                                          z32s firstRow, z32s endColumn, z32s endRow, z32s check) {
    if (!a || !b || !c || !map || !facet) return 0;
    FacetOnMap found(map, *facet);
    if (check == RvoBcdFacetCheck_Map && !found.isOnMap(firstColumn, firstRow, endColumn, endRow)) return 0;
    if (check == RvoBcdFacetCheck_Seam) {
        const z64s columns = z64s(endColumn) - firstColumn;
        if (found.isWide(columns)) {
            found.moveAcrossSeam(endColumn);
            for (const FacetOnMap::Corner& corner : found.corners) map[corner.vertex].X = corner.record.X;
        }
        if (found.isWide(columns)) return 0;
    }
    found.give(a, b, c);
    return 1;
}

z32s RvoGeomCommon_OrderVertexMapTriangleWithTexture(RvoBcdVertexRecord* a, RvoBcdVertexRecord* b,
                                                     RvoBcdVertexRecord* c, zRgb* colourA, zRgb* colourB,
                                                     zRgb* colourC, const zRgb* colours,
                                                     const RvoBcdVertexRecord* map, const RvoBcdFacet* facet,
                                                     z32s firstColumn, z32s firstRow, z32s endColumn,
                                                     z32s endRow, z32s check) {
    if (!a || !b || !c || !colourA || !colourB || !colourC || !colours || !map || !facet) return 0;
    FacetOnMap found(map, *facet);
    if (check && !found.isOnMap(firstColumn, firstRow, endColumn, endRow)) return 0;
    found.give(a, b, c);
    *colourA = colours[found.corners[0].vertex];
    *colourB = colours[found.corners[1].vertex];
    *colourC = colours[found.corners[2].vertex];
    return 1;
}

z32s RvoGeomCommon_OrderCylinderVertexMapTriangle(RvoBcdVertexRecord* a, RvoBcdVertexRecord* b,
                                                  RvoBcdVertexRecord* c, const RvoBcdVertexRecord* map,
                                                  const RvoBcdFacet* facet, z32s columns) {
    if (!a || !b || !c || !map || !facet) return 0;
    FacetOnMap found(map, *facet);
    if (found.isWide(columns)) found.moveAcrossSeam(columns);
    found.give(a, b, c);
    return 1;
}
