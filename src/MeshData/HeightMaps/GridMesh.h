// Meshes that are made from a grid of pixels or points.
#pragma once

#include "MeshData/RvoGeomBcd.h"
#include "MeshData/RvoGeomBcdSettings.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/Vector.h"

#include <cmath>

// `parts`: how finely heights are stored, in parts of a step.
inline RvoGeomBcdSettings gridSettings(z64s columns, z64s rows, zPoint3d64f scale, z32s parts = 5) {
    RvoGeomBcdSettings settings;
    settings.DigResolution = z32f(scale.z / parts);
    settings.LateralScale = z32f(scale.x);
    settings.scale = {z32f(scale.x), z32f(std::abs(scale.y)), settings.DigResolution};
    settings.fieldSize = {z32s(columns), z32s(rows)};
    settings.ImageSizeX = z32s(columns);
    settings.ImageSizeY = z32s(rows);
    settings.DataInitMode = RvoBcdContent_FacetNormals | RvoBcdContent_VertexNormals;
    settings.sortMode = 1;
    return settings;
}

// Facets made from a grid face the side from which columns turn to rows the short way clockwise. This turns
// them to the sensor, which lies in the direction towards(row) from each row. `numbers` are the vertices'.
template <class Towards> zResult turnToSensor(RvoGeomBcd* mesh, const zArray2* numbers, Towards&& towards) {
    const Map<z32s> vertex = mapOf<z32s>(numbers);
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    z64f facing = 0;
    for (z64s row = 1; row < vertex.rows; ++row) {
        const z32s *last = vertex.row(row - 1), *own = vertex.row(row);
        zPoint3d64f area = {};
        for (z64s column = 1; column < vertex.columns; ++column) {
            const z32s a = last[column - 1], b = last[column], c = own[column - 1];
            if (a < 0 || b < 0 || c < 0) continue;
            const zPoint3d64f corner = toDouble(points[a]);
            area += cross(toDouble(points[c]) - corner, toDouble(points[b]) - corner);
        }
        facing += dot(area, towards(row));
    }
    if (facing >= 0) return 1;
    TRY(RvoGeomBcd_InversSurface(mesh));
    return RvoGeomBcd_UpdateNormal(mesh);
}
