// Brings the profiles of line sensors into the machine's frame. Each of eight sensors has its mounting; up to
// three linear axes move them, and a rotary one turns the part about the machine's z axis.
//
// Points go by their x and z: a profile lies in its sensor's plane. Lengths are millimetres, angles degrees.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_CLASS(RvoXyzrTransform);

SXL_API zResult RvoXyzrTransform_Construct(RvoXyzrTransform** transform, zAlloc* allocator);

// Two angles: the tilts of the profile's z axis towards y and towards x. Fails for a sensor that there isn't.
SXL_API zResult RvoXyzrTransform_SetSensorParams(RvoXyzrTransform* transform, const zPoint3d64f* translation,
                                                 const z64f* angles, z32s sensor);
// Two angles: how far the direction is from the z axis, and about it from the x axis. At `zero` the axis adds
// nothing. An axis takes part once it is set.
SXL_API zResult RvoXyzrTransform_SetAxisX_Params(RvoXyzrTransform* transform, const z64f* angles, z64f zero);
SXL_API zResult RvoXyzrTransform_SetAxisY_Params(RvoXyzrTransform* transform, const z64f* angles, z64f zero);
SXL_API zResult RvoXyzrTransform_SetAxisZ_Params(RvoXyzrTransform* transform, const z64f* angles, z64f zero);
SXL_API zResult RvoXyzrTransform_SetAxisR_Params(RvoXyzrTransform* transform, z64f zero);

// With the axes at x, y, z and r. The identity for a sensor that there isn't.
SXL_API RvoTransform3D RvoXyzrTransform_TransformMatrix(RvoXyzrTransform* transform, z64f x, z64f y, z64f z,
                                                        z64f r, z32s sensor);

// Moves the points of a profile: zPoint3d64f, zPoint3d32f, zPoint3d32s or zPoint3d16s. Missing points, with a
// coordinate of the lowest number, stay.
//
// Integers are moved as the numbers that they are. What they become counts in steps of `Scale` from `Offset`:
// for 32 bits those of SetScale, for 16 bits no finer than these, and as wide as the profile needs.
SXL_API zResult RvoXyzrTransform_TransformProfile(RvoXyzrTransform* transform, zArray1* profile, z64f x,
                                                  z64f y, z64f z, z64f r, z32s sensor);
SXL_API zResult RvoXyzrTransform_SetScale(RvoXyzrTransform* transform, zPoint3d64f scale);
SXL_API zPoint3d64f RvoXyzrTransform_Scale(RvoXyzrTransform* transform);
SXL_API zPoint3d64f RvoXyzrTransform_Offset(RvoXyzrTransform* transform);
SXL_API zResult RvoXyzrTransform_SetOffset(RvoXyzrTransform* transform, zPoint3d64f offset); // no effect
