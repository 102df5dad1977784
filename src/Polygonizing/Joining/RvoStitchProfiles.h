// Makes one height map of the profiles that up to 16 line sensors take side by side while they, or the part,
// move along y.
//
// Set what the sensors deliver and what the map is to be, then call Setup and ask IsOK. Add the profiles as
// they come, those of each sensor in the order of the scan; CompleteMap makes the maps, which the Output
// functions copy. Reset begins the next scan.
//
// Profile p of a sensor lies at y = p * scale.y + offset.y + its position, and the map's middle at 0. Lengths
// are millimetres; a sensor beyond 15 changes nothing.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoJobQueue;
struct RvoSensorConfig;

SXL_CLASS(RvoStitchProfiles);

SXL_API zResult RvoStitchProfiles_Construct(RvoStitchProfiles** tool, zAlloc* allocator);

SXL_API zResult RvoStitchProfiles_SetSensorConfig(RvoStitchProfiles* tool, RvoSensorConfig* config);
SXL_API zResult RvoStitchProfiles_SetJobQueue(RvoStitchProfiles* tool, RvoJobQueue* queue);
SXL_API zResult RvoStitchProfiles_SetSensorCount(RvoStitchProfiles* tool, z32s count);
SXL_API zResult RvoStitchProfiles_SetInputScale(RvoStitchProfiles* tool, zPoint3d64f scale, z32s sensor);
SXL_API zResult RvoStitchProfiles_SetInputOffset(RvoStitchProfiles* tool, zPoint3d64f offset, z32s sensor);
SXL_API zResult RvoStitchProfiles_SetInputRange(RvoStitchProfiles* tool, zPoint3d64f range, z32s sensor);
SXL_API zResult RvoStitchProfiles_SetProfileCount(RvoStitchProfiles* tool, z32s points, z32s sensor);
SXL_API zResult RvoStitchProfiles_SetAffineCoordinate(RvoStitchProfiles* tool, RvoCoordinate coordinate,
                                                      z32s sensor); // where the sensor stands
SXL_API zResult RvoStitchProfiles_SetRigidCoordinate(RvoStitchProfiles* tool, RvoCoordinate coordinate,
                                                     z32s sensor); // no effect, nor has the pose
SXL_API zResult RvoStitchProfiles_SetPoseCoordinate(RvoStitchProfiles* tool, RvoCoordinate coordinate,
                                                    z32s sensor);
SXL_API zResult RvoStitchProfiles_SetReversedX(RvoStitchProfiles* tool, zBool reversed, z32s sensor);
SXL_API zResult RvoStitchProfiles_SetReversedY(RvoStitchProfiles* tool, zBool reversed, z32s sensor);
SXL_API zResult RvoStitchProfiles_SetOutputScale(RvoStitchProfiles* tool, zPoint3d64f scale);
SXL_API zResult RvoStitchProfiles_SetStepDistanceY(RvoStitchProfiles* tool, z64f step); // 0: Setup finds it
SXL_API zResult RvoStitchProfiles_SetScanLength(RvoStitchProfiles* tool, z32s profiles);
SXL_API zResult RvoStitchProfiles_SetInputDataType(RvoStitchProfiles* tool, z32s type); // no effect
SXL_API zResult RvoStitchProfiles_SetUseIntensity(RvoStitchProfiles* tool, zBool use);
SXL_API zBool RvoStitchProfiles_HasIntensity(RvoStitchProfiles* tool);

SXL_API zResult RvoStitchProfiles_Setup(RvoStitchProfiles* tool);
SXL_API zBool RvoStitchProfiles_IsOK(RvoStitchProfiles* tool);
SXL_API zResult RvoStitchProfiles_Reset(RvoStitchProfiles* tool);

// As many values as the sensor has points; -32768 where it saw nothing. Intensities may be missing. The
// points of a uniform profile are scale.x apart from offset.x on; raw points know their x, and 0 is none.
SXL_API zResult RvoStitchProfiles_AddUniformProfile(RvoStitchProfiles* tool, const z16s* heights,
                                                    const z8u* intensities, z32s sensor, z32s profile);
SXL_API zResult RvoStitchProfiles_AddRawProfile(RvoStitchProfiles* tool, const zPoint16s* points,
                                                const z8u* intensities, z32s sensor, z32s profile);
SXL_API zResult RvoStitchProfiles_CompleteMap(RvoStitchProfiles* tool);

SXL_API zResult RvoStitchProfiles_OutputHeightmap(RvoStitchProfiles* tool, zArray2** map); // the caller's
SXL_API zResult RvoStitchProfiles_OutputIntensity(RvoStitchProfiles* tool, zArray2** map); // the caller's
SXL_API zPoint3d64f RvoStitchProfiles_OutputScale(RvoStitchProfiles* tool);
SXL_API zPoint3d64f RvoStitchProfiles_OutputOffset(RvoStitchProfiles* tool);
