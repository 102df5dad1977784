#include "Utilities/RvoSubPixLut.h"

#include "Platform/Class.h"
#include "Utilities/SubPixTables.x.h"

struct RvoSubPixLut : zObject, SubPixTables {
    z32f Sigma = 2;
    z16u Thick = 2;
    z16s Threshold = 512;
};
DEFINE_TABLES(RvoSubPixLut, 2)
SET_PARAMETER(RvoSubPixLut, Sigma)
SET_PARAMETER(RvoSubPixLut, Thick)

zResult RvoSubPixLut_Setup(RvoSubPixLut* lut, z32s copies) {
    CHECK(lut);
    const z64f sigma = lut->Sigma, maximum = lut->MaxValue;
    return lut->build(copies, lut->Thick, lut->Thick, false,
                      [=](z64f dx, z64f dy) { return maximum / (1 + sigma * (dx * dx + dy * dy)); });
}
