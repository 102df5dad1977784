#include "Utilities/Maps/RvoSubPixLut.h"

#include "Platform/Class.h"
#include "Utilities/Maps/SubPixTables.x.h"

#include <cmath>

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
    const z64f sigma = lut->Sigma, maximum = lut->MaxValue, reach = std::max<z64f>(lut->Thick, 1);
    return lut->build(copies, lut->Thick, lut->Thick, false, [=](z64f dx, z64f dy) {
        // Without the slope down to 0 the cells left of a sample and above it would weigh more: the table
        // reaches further there.
        const z64f squared = dx * dx + dy * dy;
        return maximum / (1 + sigma * squared) * std::clamp(2 * (1 - std::sqrt(squared) / reach), 0.0, 1.0);
    });
}
