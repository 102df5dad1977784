// Height maps that a line sensor would measure of a mesh. They go to the mesh's first height map and mask,
// with their scale and offset.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

// Of a sensor in a frame of the axes' move. 0 when the sensor can't measure or isn't shown.
SXL_API zResult RvoGeomBcd_CreateFrameHeightmap(RvoGeomBcd* mesh, z32s sensor, z32s frame);
// Of the sensor that moves along the path of the active item. 0 when there is no such item.
SXL_API zResult RvoGeomBcd_CreateMovingHeightmap(RvoGeomBcd* mesh);
