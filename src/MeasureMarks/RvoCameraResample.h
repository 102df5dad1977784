// The model of one calibrated camera, and meshes textured with its images.
#pragma once

#include "Platform/zImage.h"

struct RVOElementSurfaceData;
struct RvoSensorConfig;
struct RvoGeomBcd;

SXL_CLASS(RvoCameraResample);

SXL_API zResult RvoCameraResample_Construct(RvoCameraResample** resample, zAlloc* allocator);
SXL_API zResult RvoCameraResample_SetSurface(RvoCameraResample* resample, RVOElementSurfaceData* surface);
SXL_API zResult RvoCameraResample_SetSensorConfig(RvoCameraResample* resample, RvoSensorConfig* config);
SXL_API zResult RvoCameraResample_SetToleranceZ(RvoCameraResample* resample, z64f tolerance); // mm

// Reads the model of a camera, 0 to 7, from the sensor configuration.
SXL_API zResult RvoCameraResample_Setup(RvoCameraResample* resample, z32s camera);
SXL_API zBool RvoCameraResample_CameraUsed(RvoCameraResample* resample); // it is calibrated

// Gives the vertices that the camera sees, and that have none yet, texture coordinates, and assembles the
// texture from the camera's frames. `rowOffset` is the row at which it will stand in the mesh's whole
// texture.
SXL_API zResult RvoCameraResample_AddMeshTexture(RvoCameraResample* resample, RvoGeomBcd* mesh,
                                                 z32s rowOffset);
SXL_API z32s RvoCameraResample_ImageSizeX(RvoCameraResample* resample);
SXL_API z32s RvoCameraResample_ImageSizeY(RvoCameraResample* resample);
// The texture, or null. With `handOver` the caller owns it, else the resampler does.
SXL_API zResult RvoCameraResample_OutputImage(RvoCameraResample* resample, zImage** image, zBool handOver);
SXL_API zResult RvoCameraResample_Run(RvoCameraResample* resample, void* unused); // does nothing
