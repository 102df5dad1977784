// A calibration body: a plate with a grid of pyramids.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoPyramidGrid);

struct RvoPyramidGridParams {
    z64f PlateSizeX = 65, PlateSizeY = 90, PlateSizeZ = 5;
    z64f PyramidTopWidth = 5, PyramidBottomWidth = 15, PyramidHeight = 5.03;
    z64f PyramidDistanceX = 25, PyramidDistanceY = 25;
    z32s PyramidCountX = 3, PyramidCountY = 3;
    z32s DisplayParameter = 0, ParameterEditable = 0;
    z32s LoadFromFile = 0, LoadFromFileEditable = 0;
    z32s SaveToFile = 0, SaveToFileEditable = 0;
};
static_assert(sizeof(RvoPyramidGridParams) == 96);

SXL_API zResult RvoPyramidGrid_Construct(RvoPyramidGrid** body, zAlloc* allocator);
SXL_API zResult RvoPyramidGrid_Clone(RvoPyramidGrid* source,
                                     RvoPyramidGrid** body); // `body` is set on success only
SXL_API zResult RvoPyramidGrid_LoadXmlFile(RvoPyramidGrid* body, const char* path);
SXL_API zResult RvoPyramidGrid_StoreXmlFile(RvoPyramidGrid* body, const char* path);
SXL_API z32s RvoPyramidGrid_LoadFromFile(RvoPyramidGrid* body); // settings: whether the job reads
SXL_API z32s RvoPyramidGrid_SaveToFile(RvoPyramidGrid* body);   // and writes the body's file
SXL_API zResult RvoPyramidGrid_CreateCalibrationPlanes(RvoPyramidGrid* body);
SXL_API RvoPyramidGridParams* RvoPyramidGrid_PyramidParameter(RvoPyramidGrid* body); // to be changed in place
