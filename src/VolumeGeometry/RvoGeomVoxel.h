// Holds the settings of a grid of voxels for hosts. Nothing fills it.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoGeomVoxel);

SXL_API zResult RvoGeomVoxel_Construct(RvoGeomVoxel** voxel, zAlloc* allocator);
SXL_API zResult RvoGeomVoxel_Run(RvoGeomVoxel* voxel, void* argument); // nothing to do
