// The data of a job: what its sensors and cameras delivered, and the maps made from it.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct RvoSensorConfig;

SXL_CLASS(RVOElementSurfaceData);

SXL_API zResult RVOElementSurfaceData_Construct(RVOElementSurfaceData** surface, zAlloc* allocator);
SXL_API zResult RVOElementSurfaceData_SetRvoSensorConfig(RVOElementSurfaceData* surface,
                                                         RvoSensorConfig* config);

SXL_API RvoSensorConfig* RVOElementSurfaceData_RvoSensorConfig(RVOElementSurfaceData* surface); // not owned
SXL_API RvoJobQueue* RVOElementSurfaceData_JobQueue(RVOElementSurfaceData* surface);            // not owned

// ---- raw frames of the cameras 0 to 7. The samples stay the caller's.
SXL_API zResult RVOElementSurfaceData_SetCameraImageBuffer(RVOElementSurfaceData* surface, void* samples,
                                                           z32u width, z32u height, z32u pixelFormat,
                                                           z32u colourFilter, z32s camera, z32s frame,
                                                           z32u padding);
SXL_API void* RVOElementSurfaceData_CameraImageBuffer(RVOElementSurfaceData* surface, z32s camera,
                                                      z32s frame);
SXL_API z32u RVOElementSurfaceData_CameraImageSizeX(RVOElementSurfaceData* surface, z32s camera);
SXL_API z32u RVOElementSurfaceData_CameraImageSizeY(RVOElementSurfaceData* surface, z32s camera);
SXL_API z32u RVOElementSurfaceData_CameraPixelFormat(RVOElementSurfaceData* surface, z32s camera);
SXL_API z32u RVOElementSurfaceData_CameraCfa(RVOElementSurfaceData* surface, z32s camera);
SXL_API z32u RVOElementSurfaceData_CameraPaddingSize(RVOElementSurfaceData* surface, z32s camera);
SXL_API z32s RVOElementSurfaceData_CameraFrameCount(RVOElementSurfaceData* surface);
