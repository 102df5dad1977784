// Operations on whole lists of points, on lines, maps and series of poses, and the eight orientations of a
// grid.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

// ---- lists of points. A missing list is fine.

// Lists of zPoint3d64f, to the outer frame or, for the inverse, to the inner one.
SXL_API zResult RvoGeomCommon_TransformPointArrayList(zArrayList* points, const RvoTransform3D& transform,
                                                      z32u inverse);
SXL_API zResult RvoGeomCommon_TransformVectorArrayList(zArrayList* vectors, const RvoTransform3D& transform,
                                                       z32u inverse);
// The first `count` items of arrays of zPoint3d32f, to the inner frame.
SXL_API zResult RvoGeomCommon_PointTransform(zArray1* points, const RvoTransform3D& transform, z32u count);
SXL_API zResult RvoGeomCommon_VectorTransform(zArray1* vectors, const RvoTransform3D& transform, z32u count);
SXL_API zResult RvoGeomCommon_PointScaling(zArray1* points, z32f scale, z32u count);
SXL_API zPoint3d64f RvoGeomCommon_TransFormCoordPosition(const RvoTransform3D& transform,
                                                         zPoint3d64f position);
SXL_API zPoint3d64f RvoGeomCommon_TransFormCoordPositionT(const RvoTransform3D& transform,
                                                          zPoint3d64f position);

// ---- orientations of a grid: bit 0 of a mode from 0 to 3 mirrors y, bit 1 x; 4 to 7 also exchange the axes.

SXL_API zResult RvoGeomCommon_SetRotationTransform(RvoTransform3D* transform, z32u mode, z32u isRightHanded);
SXL_API zPoint3d32f RvoGeomCommon_ChangeOutputPosition(zPoint3d32f position, z32s mode); // back again
// Their modes 6 and 7 are the transforms of 7 and 6.
SXL_API RvoCoordinate RvoGeomCommon_ChangeTransform6Position(RvoCoordinate record, z32u mode);
SXL_API zPoint3d64f RvoGeomCommon_ChangeVectorOrientation(zPoint3d64f vector, z32s mode);

// ---- smoothing with the kernel (1, weight, 1) / (weight + 2). Ends and borders stay; `work` takes the shape
// of what is smoothed.

SXL_API zResult RvoGeomCommon_SmoothLine32F(zArray1* line, zArray1* work, z32u weight,
                                            z32s rounds); // twice a round
SXL_API zResult RvoGeomCommon_SmoothMap32f(zArray2* map, zArray2* work, z32u weight, z32s rounds);

// ---- series of poses

// Replaces components of a series of records by their least-squares polynomial of degree 1 to 8. The mask
// selects them: bit 0 for X, 1 for Y ... 5 for C. A record's Mode holds its time index here, a signed number;
// the polynomials run over that times `scale`. 0 when there are too few records, and all stay as they are.
SXL_API zResult RvoGeomCommon_Transform6fdPolyn(RvoCoordinate* records, z32s count, z64f scale, z32s order,
                                                z32u mask);

// ---- two sets of 21 coefficients as 252 printable characters

SXL_API zResult RvoGeomCommon_SetPolyn5F32ToString(char* text, const z32f* first, const z32f* second);
SXL_API zResult RvoGeomCommon_GetPolyn5F32FromString(z32f* first, z32f* second, const char* text);
