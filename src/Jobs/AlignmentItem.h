// What jobs that align sensors have in common: addAlignmentItem is a row of their trees.
#pragma once

#include "InfoManage/Features/RVOElementFeature.h"
#include "InfoManage/Items/TransformItem.h"
#include "Jobs/JobTable.h"

// Of a mask of the bodies that a job offers.
constexpr z32s bodyBit(RvoCalibrationBodyType body) { return 1 << (body - 1); }

// It may refer to an item for each sensor or frame that the job may have.
inline zResult addAlignmentItem(RvoElement* element, RvoElementItem** made, RvoElementItem* parent,
                                const char* label, RvoTransformParams* tools, RvoGlobalParams* params) {
    TRY(RvoElement_CreateTransformItem(element, made, parent, label, RvoTransformParams_Command(tools), 0));
    RvoElementItem* const item = *made;
    const z32s references =
        std::max(RvoGlobalParams_FrameMaxCount(params), RvoGlobalParams_SensorMaxCount(params));
    TRY(RvoElementItem_ClearEditItems(item));
    TRY(RvoElementItem_SetRefItemCount(item, z16s(references)));
    TRY(setField<transformItem::pixelStep>(item, RvoTransformParams_PixelStep(tools)));
    if (RvoTransformParams_PixelStepEditable(tools))
        TRY(showField<transformItem::pixelStep>(item, RvoTransformParams_PixelStep(tools), offeredAndShown));
    return RvoTransformParams_UseVerifyIndicator(tools) ? RvoElement_AddFeatureVerifyIndicator(element, item)
                                                        : 1;
}
