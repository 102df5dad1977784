#include "VolumeGeometry/RvoGeomVoxel.h"

#include "Platform/Class.h"

struct RvoGeomVoxel : zObject {};
DEFINE_CLASS(RvoGeomVoxel)

zResult RvoGeomVoxel_Construct(RvoGeomVoxel** voxel, zAlloc* allocator) {
    return construct(voxel, allocator);
}

zResult RvoGeomVoxel_Run(RvoGeomVoxel* voxel, void*) {
    CHECK(voxel);
    return 1;
}
