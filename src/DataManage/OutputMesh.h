// A map of points as the mesh that a job gives out. It faces the side from which columns turn to rows the
// short way counter-clockwise.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "MeshData/RvoBcdPointCloud.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"

struct MeshGrid {
    Owned<zArray2> points;  // zPoint3d32f
    Owned<zArray2> indexes; // z32s: the number of each point's vertex, or -1
    z32s vertexCount = 0;
    const z8u* intensities = nullptr; // of the points, or null
    z64f width = 0;                   // of a cell, mm
    z64f heightStep = 0;              // mm
};

inline zResult outputMesh(RVOElementSurfaceData* surface, MeshGrid& grid) {
    const z32s columns = z32s(zArray_Length(grid.points, 1)), rows = z32s(zArray_Length(grid.points, 0));
    RvoGeomBcdSettings settings;
    settings.vertexCount = grid.vertexCount;
    settings.DigResolution = z32f(grid.heightStep / 5);
    settings.LateralScale = z32f(grid.width);
    settings.scale = {settings.LateralScale, settings.LateralScale, settings.DigResolution};
    settings.fieldSize = {columns, rows};
    settings.ImageSizeX = columns;
    settings.ImageSizeY = rows;
    settings.DataInitMode = RvoBcdContent_FacetNormals | RvoBcdContent_VertexNormals;
    if (grid.intensities) settings.DataInitMode |= RvoBcdContent_VertexColours;
    settings.sortMode = 1;
    Owned<RvoGeomBcd> mesh;
    TRY(RvoGeomBcd_Construct(mesh.out(), settings, nullptr));
    TRY(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, grid.points, grid.indexes, grid.intensities, nullptr, 1));
    TRY(RvoGeomBcd_SetJobQueue(mesh, RVOElementSurfaceData_JobQueue(surface)));
    TRY(RvoGeomBcd_InversSurface(mesh));
    TRY(RvoGeomBcd_UpdateNormal(mesh));
    return RVOElementSurfaceData_SetBcdFile(surface, mesh.release(), 1);
}
