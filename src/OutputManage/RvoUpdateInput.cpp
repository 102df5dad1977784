#include "OutputManage/RvoUpdateInput.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

struct RvoUpdateInput : zObject {
    RvoElementItem* item = nullptr; // these are the last run's
    RvoJobQueue* queue = nullptr;
    z32s sizeX = 0, sizeY = 0;
    z16s maskMinimum = 1, maskMaximum = 1024;
};
DEFINE_CLASS(RvoUpdateInput)

zResult RvoUpdateInput_Construct(RvoUpdateInput** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

zResult RvoUpdateInput_SetMaskRange(RvoUpdateInput* tool, z16s minimum, z16s maximum) {
    CHECK(tool);
    tool->maskMinimum = std::max<z16s>(minimum, 1);
    tool->maskMaximum = maximum;
    return 1;
}

// Pixels when the working maps have the input's size, else rows.
static zResult updateBand(RvoUpdateInput*, z64s, z64s) { return 1; }

zResult RvoUpdateInput_Run(RvoUpdateInput* tool, RvoElementItem* item) {
    CHECK(tool);
    CHECK(item);
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    if (RVOElementSurfaceData_DataType(surface) != 5 || !RVOElementSurfaceData_InputHeight(surface)) return 1;
    tool->item = item;
    tool->queue = RVOElementSurfaceData_JobQueue(surface);
    tool->sizeX = RVOElementSurfaceData_ImageSizeX(surface);
    tool->sizeY = RVOElementSurfaceData_ImageSizeY(surface);
    const z32s inputSizeX = RVOElementSurfaceData_InputSizeX(surface);
    const z32s inputSizeY = RVOElementSurfaceData_InputSizeY(surface);
    const bool isSameGrid = tool->sizeX == inputSizeX && tool->sizeY == inputSizeY;
    return runInBands(tool->queue, isSameGrid ? z64s(inputSizeX) * inputSizeY : inputSizeY,
                      [&](z64s begin, z64s end) { return updateBand(tool, begin, end); });
}
