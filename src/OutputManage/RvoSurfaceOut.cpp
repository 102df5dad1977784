#include "OutputManage/RvoSurfaceOut.h"

#include "Platform/Class.h"

struct RvoSurfaceOut : zObject {};
DEFINE_CLASS(RvoSurfaceOut)

zResult RvoSurfaceOut_Construct(RvoSurfaceOut** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}
