// Meshes from grids of points. Four neighbours make two facets, three make one; facets across a step of the
// surface are left out.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

// The mesh has its settings: room for the vertices, LateralScale, and by DataInitMode what it is to receive:
// vertex colours from `intensity` and deviations of the facets from `deviationMap` (z32f), which may be null.
// `indexMap` (z32s) has the number of each point's vertex, or a negative one. Each of the `gapFill` passes
// widens it by a cell, in place.
SXL_API zResult RvoGeomBcd_PolygonizeFromPoint3d32f(RvoGeomBcd* mesh, zArray2* points, zArray2* indexMap,
                                                    const z8u* intensity, zArray2* deviationMap,
                                                    z32s gapFill);

// Grids of zPoint3d16s; a coordinate of -32768 marks a point without data. 0 for fewer than 11 vertices.
// Every second row and column is used. `orientation`, 0 to 7, says which axis of the points is which.
SXL_API zResult RvoGeomBcd_PolygonizeFromPoint3d16sArray(RvoGeomBcd* mesh, zArray2* points, z64f lateralScale,
                                                         z64f pointScale, z32s orientation);
// The window at (x0, y0) of rows of `stride` points; `intensity` has a byte for each point of the window, or
// is null. Coordinates are multiplied by `scale` and moved by `offset`, after y has changed its sign. Points
// with too few neighbours are left out. With `reduce`, steps between the points that are used come from
// `stepNumerator`.
SXL_API zResult RvoGeomBcd_PolygonizeFromPoint3d16sPoints(RvoGeomBcd* mesh, const zPoint3d16s* points,
                                                          const z8u* intensity, const z64f* scale,
                                                          const z64f* offset, z32s x0, z32s y0, z32s width,
                                                          z32s height, z32s stride, z64f spacingX,
                                                          z64f spacingY, z32s reduce, z32s stepNumerator,
                                                          z32s densityLevel);
