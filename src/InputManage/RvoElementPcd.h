// The reader of point-cloud files (PCD), which makes a height map of the points.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_CLASS(RvoElementPcd);

SXL_API zResult RvoElementPcd_Construct(RvoElementPcd** pcd, zAlloc* allocator);
SXL_API zResult RvoElementPcd_Load(RvoElementPcd** pcd, const char* path); // 0 for a missing or unusable file
SXL_API zResult RvoElementPcd_SetUnitScale(RvoElementPcd* pcd, z64f scale); // of all lengths, before gridding

// A map has one height at each place: of points all around a part, leave out those of its lower side. 0 when
// the points tell no grid.
SXL_API zResult RvoElementPcd_CreateHeightMap16s(RvoElementPcd* pcd);

// Of the height map. Without `keep` the maps belong to the caller.
SXL_API zPoint3d64f RvoElementPcd_Scale(RvoElementPcd* pcd);
SXL_API zPoint3d64f RvoElementPcd_Offset(RvoElementPcd* pcd);
SXL_API RvoRegion3d RvoElementPcd_Region(RvoElementPcd* pcd);
SXL_API zPoint3d64f RvoElementPcd_Middle(RvoElementPcd* pcd); // in the file, of x = y = 0
SXL_API zArray2* RvoElementPcd_Heightmap16s(RvoElementPcd* pcd, zBool keep);
SXL_API zBool RvoElementPcd_HasIntensity(RvoElementPcd* pcd);
SXL_API zArray2* RvoElementPcd_IntensityMap8u(RvoElementPcd* pcd, zBool keep);
