// The state of a matching that a host runs itself, step by step. RvoMeshMatching does all of it in one call.
//
// The template is kept as height maps, seen from six sides; the points of the mesh look for their places in
// them. Set up:
//
//     SetHeightMapCount 6, SetImageScale; SetLocalTransform and SetImageSize for each map; InitHeightmaps
//     RvoGeomBcd_SetMatchParams for the template and the mesh, RvoGeomBcd_FillProjectionPoints(template)
//     ExpandHeightmaps 2; SetToleranceMaximum, SetHistogramMax, SetMaxRepeat
//     RvoGeomBcd_VertexNormalBackSetup(mesh), ResetRepeat
//
// and, while GoOn says so:
//
//     ZeroHistogram, RvoGeomBcd_SetMachingPointPairs(mesh), RvoGeomBcd_SolveMatchingZYXParams(mesh)
//     CheckFitTolerance, UpdateWorldTransform
//     RvoGeomBcd_VertexNormalBackTransform(mesh, WorldTransform), IncreaseRepeat
//
// Workers sum up in slots of their own, 0 to 31. What ends in AfterID adds the used ones to slot 0, once.
//
// Maps come in pairs that share a frame, whose z axis is their depth: the even one keeps the highest points,
// the odd one the lowest. Numbers of maps and slots that there aren't give zero, or the identity, and change
// nothing.
#pragma once

#include "Platform/Accessors.h"
#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoJobQueue;
SXL_CLASS(RvoMeshParams);

SXL_API zResult RvoMeshParams_Construct(RvoMeshParams** params, zAlloc* allocator);
SXL_API zResult RvoMeshParams_SetJobQueue(RvoMeshParams* params, RvoJobQueue* queue); // borrowed, or null
SXL_API zResult RvoMeshParams_SetUsedJobCount(RvoMeshParams* params, z32s count);

#define FIELD(kind, in, ...) DECLARE_##kind(RvoMeshParams, , __VA_ARGS__)
#include "MeshData/Matching/RvoMeshParams.fields.h"

// ---- maps

SXL_API zResult RvoMeshParams_SetHeightMapCount(RvoMeshParams* params, z32s count); // 20 at most; new ones
SXL_API zResult RvoMeshParams_SetLocalTransform(RvoMeshParams* params, const RvoTransform3D* frame, z32s map);
SXL_API RvoTransform3D RvoMeshParams_LocalTransform(RvoMeshParams* params, z32s map);
// The same, with axes as long as a pixel takes.
SXL_API RvoTransform3D RvoMeshParams_ViewTransform(RvoMeshParams* params, z32s map);
SXL_API zResult RvoMeshParams_SetImageSize(RvoMeshParams* params, z32s columns, z32s rows, z32s map);
SXL_API z32s RvoMeshParams_ImageSizeX(RvoMeshParams* params, z32s map);
SXL_API z32s RvoMeshParams_ImageSizeY(RvoMeshParams* params, z32s map);
SXL_API zResult RvoMeshParams_InitHeightmaps(RvoMeshParams* params); // empty ones of these sizes
SXL_API zBool RvoMeshParams_ImageUsed(RvoMeshParams* params, z32s map);
SXL_API zArray2* RvoMeshParams_HeightMapArray(RvoMeshParams* params, z32s map); // z32f, mm
SXL_API zArray2* RvoMeshParams_IndexMapArray(RvoMeshParams* params, z32s map);  // z32s; 0: nothing there
SXL_API z32f* RvoMeshParams_HeightMap(RvoMeshParams* params, z32s map);         // their pixels, row by row
SXL_API z32s* RvoMeshParams_IndexMap(RvoMeshParams* params, z32s map);
// How many points of a slot fell on each map; then which maps have enough to be used.
SXL_API zResult RvoMeshParams_SetMapsIDCount(RvoMeshParams* params, z32s slot, const z32s* counts);
SXL_API zResult RvoMeshParams_SetValidPointCount(RvoMeshParams* params);
// Lets what is there grow by a pixel to all sides, so many times. Higher parts hide lower ones when they are
// more than 50 pixels above them; in odd maps the other way round.
SXL_API zResult RvoMeshParams_ExpandHeightmaps(RvoMeshParams* params, z32s passes);

// ---- steps. The unknowns are the turns about x, y and z, and the shifts.

SXL_API zResult RvoMeshParams_ZeroMatrix(RvoMeshParams* params);
SXL_API z64f* RvoMeshParams_MatrixPoint(RvoMeshParams* params, z32s slot); // 6 x 6, from the diagonal on
SXL_API z64f* RvoMeshParams_VectorPoint(RvoMeshParams* params, z32s slot); // 6
SXL_API zResult RvoMeshParams_AddMatrixAfterID(RvoMeshParams* params);
SXL_API zResult RvoMeshParams_AddVectorAfterID(RvoMeshParams* params); // and counts and squared deviations
SXL_API zResult RvoMeshParams_FillMatrixTriangle(RvoMeshParams* params, z32s size); // mirrors slot 0
// Turns are about the middle of the template. Directions in which the mesh can slide stay as they were.
SXL_API zResult RvoMeshParams_CalculateImproveTransform(RvoMeshParams* params);
// The step that undoes a motion, while the run may go on.
SXL_API zResult RvoMeshParams_SetShiftImproveTransform(RvoMeshParams* params, const RvoTransform3D* motion);
SXL_API zResult RvoMeshParams_UpdateWorldTransform(RvoMeshParams* params); // puts the step behind the others

SXL_API zResult RvoMeshParams_SetSumDeltaID(RvoMeshParams* params, z32s slot, zPoint3d64f sum);
SXL_API zResult RvoMeshParams_SetSumCenterID(RvoMeshParams* params, z32s slot, zPoint3d64f sum);
SXL_API zResult RvoMeshParams_SetSumWeightID(RvoMeshParams* params, z32s slot, zPoint3d64f sum);
SXL_API zResult RvoMeshParams_SetSumCountID(RvoMeshParams* params, z32s slot, z32s count);
SXL_API zResult RvoMeshParams_SetSumDev2ID(RvoMeshParams* params, z32s slot, z64f sum);
SXL_API zResult RvoMeshParams_CalculateSumDisplacementAfterID(RvoMeshParams* params); // gives both centres
// Gives the standard deviation and, as so many of it, the tolerance.
SXL_API zResult RvoMeshParams_CalculateSumValuesAfterID(RvoMeshParams* params, z64f factor);

SXL_API zResult RvoMeshParams_ResetRepeat(RvoMeshParams* params); // and the transforms
SXL_API zResult RvoMeshParams_IncreaseRepeat(RvoMeshParams* params);
SXL_API zResult RvoMeshParams_CheckFitTolerance(RvoMeshParams* params); // six small steps end the run
SXL_API zBool RvoMeshParams_GoOn(RvoMeshParams* params);

// ---- the histogram, from -maximum to maximum. It is new and empty after each of these.

SXL_API zResult RvoMeshParams_SetHistogramMax(RvoMeshParams* params, z64f maximum);
SXL_API zResult RvoMeshParams_SetHistogramScale(RvoMeshParams* params, z64f width); // of a bin
SXL_API zResult RvoMeshParams_SetHistogramCount(RvoMeshParams* params, z32s bins);
SXL_API z64f RvoMeshParams_HistogramScale(RvoMeshParams* params);
SXL_API z32s* RvoMeshParams_HistogramPoint(RvoMeshParams* params, z32s slot); // the bins; null without any
SXL_API zResult RvoMeshParams_ZeroHistogram(RvoMeshParams* params);
// Gives the bands, and the standard deviation within the first. Slot 1 holds all counts afterwards, slot 0
// their running sums.
SXL_API zResult RvoMeshParams_CalculateHistogramAfterID(RvoMeshParams* params);
SXL_API zResult RvoMeshParams_Debug_ExportHistogram(RvoMeshParams* params, z32s repeat); // does nothing
