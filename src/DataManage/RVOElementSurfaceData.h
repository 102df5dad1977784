// The data of a job: what its sensors and cameras delivered, and the maps made from it.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct RvoSensorConfig;

SXL_CLASS(RVOElementSurfaceData);

SXL_API zResult RVOElementSurfaceData_Construct(RVOElementSurfaceData** surface, zAlloc* allocator);
SXL_API zResult RVOElementSurfaceData_SetRvoSensorConfig(RVOElementSurfaceData* surface,
                                                         RvoSensorConfig* config);

SXL_API zResult RVOElementSurfaceData_Construct(RVOElementSurfaceData** surface, zAlloc* allocator);
SXL_API zResult RVOElementSurfaceData_SetJobQueue(RVOElementSurfaceData* surface, RvoJobQueue* queue);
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

// ---- the current sensor's current frame. Its maps stay its own; they are null when there are none.
SXL_API zArray2* RVOElementSurfaceData_HeightMap(RVOElementSurfaceData* surface); // z32s
SXL_API zArray2* RVOElementSurfaceData_MaskMap(RVOElementSurfaceData* surface);   // z16s, valid above 0
SXL_API zResult RVOElementSurfaceData_SetHeightMap(RVOElementSurfaceData* surface, zArray2* map); // takes it
SXL_API zResult RVOElementSurfaceData_SetMaskMap(RVOElementSurfaceData* surface, zArray2* map);   // takes it
SXL_API zResult RVOElementSurfaceData_SetNormalMap(RVOElementSurfaceData* surface, zArray2* map); // takes it
SXL_API zResult RVOElementSurfaceData_SetScale(RVOElementSurfaceData* surface, zPoint3d64f scale);
SXL_API zPoint3d64f RVOElementSurfaceData_Scale(RVOElementSurfaceData* surface, z32s sensor);
SXL_API zPoint3d64f RVOElementSurfaceData_Offset(RVOElementSurfaceData* surface, z32s sensor);

// ---- output slots 0 to 9 of the current sensor
SXL_API z32s RVOElementSurfaceData_SurfaceOutCount(RVOElementSurfaceData* surface);
SXL_API z32s RVOElementSurfaceData_SurfaceOutMode(RVOElementSurfaceData* surface, z32s slot);
SXL_API zBool RVOElementSurfaceData_SurfaceOutEnabled(RVOElementSurfaceData* surface, z32s slot);
SXL_API zResult RVOElementSurfaceData_SetOutputExists(RVOElementSurfaceData* surface, zBool exists,
                                                      z32s slot);
SXL_API zResult RVOElementSurfaceData_SetOutputOffset(RVOElementSurfaceData* surface, zPoint3d64f offset,
                                                      z32s slot);
// Fills the slot from the input heights less a correction of the current frame's size.
SXL_API zResult RVOElementSurfaceData_ResampleOutputCorrectionMap(RVOElementSurfaceData* surface,
                                                                  zArray2* correction, z32s slot);
// Writes a map of z32s into the slot's empty pixels whose label is at least `first` and below `end`.
SXL_API zResult RVOElementSurfaceData_OutputDifferenceMap(RVOElementSurfaceData* surface, zArray2* map,
                                                          zArray2* labels, z16s first, z16s end, z32s slot);
