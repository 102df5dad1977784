// Height maps and point clouds in data trees: dumps of what a job received, and the way to read them again.
//
// Maps that are written stay the caller's; maps that are read belong to the caller.
#pragma once

#include "Platform/zDataTree.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoArrayedDataItem;

// ---- files of one map. `heights` and `intensity`, which may be null, hold width * height values.

SXL_API zResult RvoDebugSurfaceIO_ExportHeightMapTozDat(const z16s* heights, const z8u* intensity,
                                                        z32s sensorIndex, z32s frameIndex, z32s width,
                                                        z32s height, zPoint3d64f scale, zPoint3d64f offset,
                                                        RvoCoordinate coordinate, const char* fileName);
// An .omc file of the heights and their scale alone.
SXL_API zResult RvoDebugSurfaceIO_ExportHeightMapToOmc(const z16s* heights, const z8u* intensity,
                                                       z32s sensorIndex, z32s frameIndex, z32s width,
                                                       z32s height, zPoint3d64f scale, zPoint3d64f offset,
                                                       RvoCoordinate coordinate, const char* fileName);
// Both write the same. `data` is a map of points; `intensity` may be null.
SXL_API zResult RvoDebugSurfaceIO_ExportPointCloudTozDat(const zArray2* data, const zArray2* intensity,
                                                         z32s format, z32s sensorIndex, z32s frameIndex,
                                                         z32s sensorCount, zPoint3d64f scale,
                                                         zPoint3d64f offset, RvoCoordinate coordinate,
                                                         const char* fileName);
SXL_API zResult RvoDebugSurfaceIO_ExportPointCloudToPcfs(const zArray2* data, const zArray2* intensity,
                                                         z32s format, z32s sensorIndex, z32s frameIndex,
                                                         z32s sensorCount, zPoint3d64f scale,
                                                         zPoint3d64f offset, RvoCoordinate coordinate,
                                                         const char* fileName);

// Old files have no coordinate and no intensity; both stay as they are then.
SXL_API zResult RvoDebugSurfaceIO_ImportHeightMapFromzDat(zArray2** heightMap, zArray2** intensity,
                                                          z32s* format, zPoint3d64f* scale,
                                                          zPoint3d64f* offset, RvoCoordinate* coordinate,
                                                          z32s* sensorIndex, z32s* frameIndex,
                                                          z32s* sensorCount, const char* fileName);
// A DIGITAL SURF file. `unitScale` is its unit of length in millimetres; with 1, the file names it.
SXL_API zResult RvoDebugSurfaceIO_ImportHeightMapFromzSurf(zArray2** heightMap, zPoint3d64f* scale,
                                                           zPoint3d64f* offset, z64f unitScale,
                                                           const char* fileName);

// ---- trees of many maps

SXL_API zResult RvoDebugSurfaceIO_WriteArrayedDataToDataTree(zDataTree* tree, const RvoArrayedDataItem* item);
// Fills the item of the sensor and frame that it names. 1 when its data map is there.
SXL_API zBool RvoDebugSurfaceIO_ReadDataFromDataTree(const zDataTree* tree, RvoArrayedDataItem* item);

// One value of a sensor in a frame. Files without a level for sensors, or frames, hold sensor, or frame, 0.
// 0 when there is none.
SXL_API zBool RvoDebugSurfaceIO_ReadDataTreeInteger32Item(const zDataTree* tree, zDataItem* parent,
                                                          const char* name, z32s frameIndex, z32s sensorIndex,
                                                          z32s* value);
SXL_API zBool RvoDebugSurfaceIO_ReadDataTreeFloat64Item(const zDataTree* tree, zDataItem* parent,
                                                        const char* name, z32s frameIndex, z32s sensorIndex,
                                                        z64f* value);
// `object` is the address of a handle.
SXL_API zBool RvoDebugSurfaceIO_ReadDataTreeObjectItem(const zDataTree* tree, zDataItem* parent,
                                                       const char* name, z32s frameIndex, z32s sensorIndex,
                                                       void* object);
