#include "OutputManage/RvoUpdateInput.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

struct RvoUpdateInput : zObject {};
DEFINE_CLASS(RvoUpdateInput)

zResult RvoUpdateInput_Construct(RvoUpdateInput** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

zResult RvoUpdateInput_SetMaskRange(RvoUpdateInput* tool, z16s, z16s) {
    CHECK(tool);
    return 1;
}

zResult RvoUpdateInput_Run(RvoUpdateInput* tool, RvoElementItem* item) {
    CHECK(tool, item);
    return 1;
}
