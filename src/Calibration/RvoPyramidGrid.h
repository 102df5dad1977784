// A calibration body: a plate with a grid of pyramids.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoPyramidGrid);

SXL_API zResult RvoPyramidGrid_Construct(RvoPyramidGrid** body, zAlloc* allocator);
SXL_API zResult RvoPyramidGrid_Clone(RvoPyramidGrid* source,
                                     RvoPyramidGrid** body); // `body` is set on success only
SXL_API zResult RvoPyramidGrid_LoadXmlFile(RvoPyramidGrid* body, const char* path);
SXL_API zResult RvoPyramidGrid_StoreXmlFile(RvoPyramidGrid* body, const char* path);
SXL_API z32s RvoPyramidGrid_LoadFromFile(RvoPyramidGrid* body); // settings: whether the job reads
SXL_API z32s RvoPyramidGrid_SaveToFile(RvoPyramidGrid* body);   // and writes the body's file
SXL_API zResult RvoPyramidGrid_CreateCalibrationPlanes(RvoPyramidGrid* body);
