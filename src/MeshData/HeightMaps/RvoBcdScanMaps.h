// Height maps that a line sensor would measure of a mesh. They go to the mesh's first height map and mask,
// with their scale and offset.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoGeomBcd;
struct RvoSensorConfig;

// Of a sensor in a frame of the axes' move. 0 when the sensor can't measure or isn't shown.
SXL_API zResult RvoGeomBcd_CreateFrameHeightmap(RvoGeomBcd* mesh, z32s sensor, z32s frame);
// Of the sensor that moves along the path of the active item. 0 when there is no such item.
SXL_API zResult RvoGeomBcd_CreateMovingHeightmap(RvoGeomBcd* mesh);

// ---- such a map as a mesh file. Its facets face the sensor. Without a map nothing happens.

// Of a sensor that has moved along the configuration's path: a row for each of its entries.
SXL_API zResult RvoGeomBcd_ExportRobotBcd(RvoSensorConfig* config, const char* path, zArray2* heights,
                                          zArray2* mask, const zPoint3d64f* scale, const zPoint3d64f* offset,
                                          z32s sensor);
// Every pixel is placed by the transform.
SXL_API zResult RvoGeomBcd_ExportFrameBcd(const char* path, zArray2* heights, zArray2* mask,
                                          const RvoTransform3D* transform, const zPoint3d64f* scale,
                                          const zPoint3d64f* offset);
