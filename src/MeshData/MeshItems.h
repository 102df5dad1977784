// Items that the tools for meshes make in the mesh's element map. Without such a map these functions return 1
// and make nothing.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_API zResult RvoGeomBcd_CreateBoundingBoxElement(RvoGeomBcd* mesh, RvoElementItem** item,
                                                    RvoElementItem* source, z32s command, z32s intoMap);
SXL_API zResult RvoGeomBcd_CreatePlaneElement(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* source,
                                              z32s command, z32s intoMap);
SXL_API zResult RvoGeomBcd_CreateVolumeElement(RvoGeomBcd* mesh, RvoElementItem** item,
                                               RvoElementItem* source, z32s command, z32s intoMap);
SXL_API zResult RvoGeomBcd_CreateGroupSegmentSurface(RvoGeomBcd* mesh, RvoElementItem** group, z32s count,
                                                     z32s intoMap);
SXL_API zResult RvoGeomBcd_CreateGroupBorderContour(RvoGeomBcd* mesh, RvoElementItem** group, z32s count,
                                                    z32s intoMap);
