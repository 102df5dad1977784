#pragma once

#include "InputManage/RvoElementPcd.h"
#include "Platform/Class.h"

struct RvoElementPcd : zObject {
    Buffer<zPoint3d32f> points; // until they are a height map
    z64f unitScale = 1;
    zPoint3d64f scale = {}, offset = {}, middle = {};
    RvoRegion3d region;
    Held<zArray2> heights; // z16s
};
