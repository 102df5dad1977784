// The surface normals of a frame, which several tools start from.
#pragma once

#include "Platform/zBase.h"

struct RVOElementSurfaceData;

// The normal map (zPoint3d16s) of the current frame. It describes all valid pixels, whichever tool asked for
// it first; when there is none yet it is made, and it stays the surface data's.
zResult findFrameNormals(RVOElementSurfaceData* surface, zArray2** normals);
