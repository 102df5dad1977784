// What the stitchers for round parts have in common. Line sensors look at a part from several sides; each
// profile that they take together becomes a row of a map whose columns are directions about the part's
// middle.
//
// Columns count from the x axis towards z, `SetOutputProfileCount` of them for a full turn. Rows form a ring
// of `SetOutputScanLength`: profile p lies in row p plus half the ring. A cell holds where the part's surface
// lies, seen from the middle, in steps of the output scale; (-32768, -32768) where nobody saw it.
//
// The middle is fixed at first at the frame's origin, or unknown until it has been found (SetUseFixCenter).
// Until then profiles only help to find it. It follows a part that drifts.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoJobQueue;
struct RvoSensorConfig;

// Sensors beyond 15 change nothing. Of a raw point, x counts along the profile and y is the height; 0 for x,
// or -32768 for y, is no point. Rigid coordinates have no effect.
#define DECLARE_POLAR_PROFILES(Name)                                                                         \
    SXL_CLASS(Name);                                                                                         \
    SXL_API zResult Name##_Construct(Name** tool, zAlloc* allocator);                                        \
    SXL_API zResult Name##_SetSensorConfig(Name* tool, RvoSensorConfig* config);                             \
    SXL_API zResult Name##_SetJobQueue(Name* tool, RvoJobQueue* queue);                                      \
    SXL_API zResult Name##_SetSensorCount(Name* tool, z32s count);                                           \
    SXL_API zResult Name##_SetInputScale(Name* tool, zPoint3d64f scale, z32s sensor);                        \
    SXL_API zResult Name##_SetInputOffset(Name* tool, zPoint3d64f offset, z32s sensor);                      \
    SXL_API zResult Name##_SetProfileCount(Name* tool, z32s points, z32s sensor);                            \
    SXL_API zResult Name##_SetAffineCoordinate(Name* tool, RvoCoordinate coordinate, z32s sensor);           \
    SXL_API zResult Name##_SetRigidCoordinate(Name* tool, RvoCoordinate coordinate, z32s sensor);            \
    SXL_API zResult Name##_SetPoseCoordinate(Name* tool, RvoCoordinate coordinate, z32s sensor);             \
    SXL_API zResult Name##_SetReversedX(Name* tool, zBool reversed, z32s sensor);                            \
    SXL_API zResult Name##_SetReversedY(Name* tool, zBool reversed, z32s sensor);                            \
    SXL_API zResult Name##_SetdelayLength(Name* tool, z32s profiles);                                        \
    SXL_API zResult Name##_SetOutputProfileCount(Name* tool, z32s columns);                                  \
    SXL_API zResult Name##_SetOutputScanLength(Name* tool, z32s rows);                                       \
    SXL_API zResult Name##_SetOutputScale(Name* tool, zPoint3d64f scale);                                    \
    SXL_API zResult Name##_SetStepDistanceY(Name* tool, z64f step);                                          \
    SXL_API zResult Name##_SetUseIntensity(Name* tool, zBool use);                                           \
    SXL_API zBool Name##_HasIntensity(Name* tool);                                                           \
    SXL_API zResult Name##_Setup(Name* tool);                                                                \
    SXL_API zBool Name##_IsOK(Name* tool);                                                                   \
    SXL_API zResult Name##_SetUseFixCenter(Name* tool, z32s unused, zBool fixed);                            \
    SXL_API zResult Name##_Reset(Name* tool);                                                                \
    SXL_API zResult Name##_Add(Name* tool, const zPoint16s* points, const z8u* intensities, z32s sensor,     \
                               z32s profile);                                                                \
    SXL_API void* Name##_OutputProfile(Name* tool); /* the current row, of zPoint16s */                      \
    SXL_API z64f Name##_PositionY(Name* tool);      /* and where it lies */                                  \
    /* The first W x H values of the map's cells: x and z in turn, of its first half. */                     \
    SXL_API zResult Name##_OutputHeightmap(Name* tool, zArray2** map); /* the caller's */                    \
    SXL_API zResult Name##_OutputIntensity(Name* tool, zArray2** map); /* the caller's */                    \
    SXL_API zPoint3d64f Name##_OutputScale(Name* tool);                                                      \
    SXL_API zPoint3d64f Name##_OutputOffset(Name* tool)
