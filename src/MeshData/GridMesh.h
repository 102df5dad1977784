// Meshes that are made from a grid of pixels or points.
#pragma once

#include "MeshData/RvoGeomBcdSettings.h"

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
