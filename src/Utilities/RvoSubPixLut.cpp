#include "Utilities/RvoSubPixLut.h"

#include "Utilities/SubPixTables.x.h"

struct RvoSubPixLut : zObject, SubPixTables {
    z32f Sigma = 2;
    z16u Thick = 2;
    z16s Threshold = 512;
};
DEFINE_CLASS(RvoSubPixLut)

zResult RvoSubPixLut_Construct(RvoSubPixLut** lut, zAlloc* allocator) { return construct(lut, allocator); }

zResult RvoSubPixLut_Setup(RvoSubPixLut* lut, z32s copies) {
    CHECK(lut);
    const z64f sigma = lut->Sigma, maximum = lut->MaxValue;
    return lut->build(copies, lut->Thick, lut->Thick, false,
                      [=](z64f dx, z64f dy) { return maximum / (1 + sigma * (dx * dx + dy * dy)); });
}

zResult RvoSubPixLut_CheckSetup(RvoSubPixLut* lut, z32s copies) {
    CHECK(lut);
    return lut->areReady(copies) ? 1 : RvoSubPixLut_Setup(lut, copies);
}

zArray1* RvoSubPixLut_Data(RvoSubPixLut* lut, z32s copy) {
    CHECK(lut);
    return lut->copyAt(copy);
}

SET_PARAMETER(RvoSubPixLut, Sigma)
SET_PARAMETER(RvoSubPixLut, Thick)
SET_PARAMETER(RvoSubPixLut, WidthShift)
SET_PARAMETER(RvoSubPixLut, WeightPow)
GET_PARAMETER(RvoSubPixLut, MaxValue)
GET_PARAMETER(RvoSubPixLut, Threshold)

zResult RvoSubPixLut_SetMaxValue(RvoSubPixLut* lut, z16s value) {
    CHECK(lut);
    lut->setMaxValue(value);
    lut->Threshold = z16s(value / 2);
    return 1;
}

zResult RvoSubPixLut_SetThreshold(RvoSubPixLut* lut, z16s value) {
    CHECK(lut);
    lut->Threshold = value;
    return 1;
}
