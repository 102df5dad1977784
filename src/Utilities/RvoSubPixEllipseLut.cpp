#include "Utilities/RvoSubPixEllipseLut.h"

#include "Utilities/SubPixTables.x.h"

#include <cmath>
#include <numbers>

struct RvoSubPixEllipseLut : zObject, SubPixTables {
    z32f SigmaX = 1;
    z32f SigmaY = 1;
    z16u ThickX = 2;
    z16u ThickY = 2;
    z16s Threshold = 256;
};
DEFINE_CLASS(RvoSubPixEllipseLut)

zResult RvoSubPixEllipseLut_Construct(RvoSubPixEllipseLut** lut, zAlloc* allocator) {
    return construct(lut, allocator);
}

zResult RvoSubPixEllipseLut_Setup(RvoSubPixEllipseLut* lut, z32s copies) {
    CHECK(lut);
    const z64f sigmaX = lut->SigmaX, sigmaY = lut->SigmaY, maximum = lut->MaxValue;
    return lut->build(copies, lut->ThickX, lut->ThickY, true, [=](z64f dx, z64f dy) {
        const z64f x = dx / sigmaX, y = dy / sigmaY;
        return maximum * std::exp(-(x * x + y * y) * std::numbers::ln2);
    });
}

zResult RvoSubPixEllipseLut_CheckSetup(RvoSubPixEllipseLut* lut, z32s copies) {
    CHECK(lut);
    return lut->areReady(copies) ? 1 : RvoSubPixEllipseLut_Setup(lut, copies);
}

zArray1* RvoSubPixEllipseLut_Data(RvoSubPixEllipseLut* lut, z32s copy) {
    CHECK(lut);
    return lut->copyAt(copy);
}

SET_PARAMETER(RvoSubPixEllipseLut, SigmaX)
SET_PARAMETER(RvoSubPixEllipseLut, SigmaY)
SET_PARAMETER(RvoSubPixEllipseLut, ThickX)
SET_PARAMETER(RvoSubPixEllipseLut, ThickY)
SET_PARAMETER(RvoSubPixEllipseLut, WidthShift)
SET_PARAMETER(RvoSubPixEllipseLut, WeightPow)
GET_PARAMETER(RvoSubPixEllipseLut, MaxValue)
GET_PARAMETER(RvoSubPixEllipseLut, Threshold)

zResult RvoSubPixEllipseLut_SetMaxValue(RvoSubPixEllipseLut* lut, z16s value) {
    CHECK(lut);
    lut->setMaxValue(value);
    lut->Threshold = z16s(value / 3);
    return 1;
}

zResult RvoSubPixEllipseLut_SetThreshold(RvoSubPixEllipseLut* lut, z16s value) {
    CHECK(lut);
    lut->Threshold = value;
    return 1;
}
