#include "Utilities/Maps/RvoSubPixEllipseLut.h"

#include "Platform/Class.h"
#include "Utilities/Maps/SubPixTables.x.h"

#include <cmath>
#include <numbers>

struct RvoSubPixEllipseLut : zObject, SubPixTables {
    z32f SigmaX = 1;
    z32f SigmaY = 1;
    z16u ThickX = 2;
    z16u ThickY = 2;
    z16s Threshold = 256;
};
DEFINE_TABLES(RvoSubPixEllipseLut, 3)
SET_PARAMETER(RvoSubPixEllipseLut, SigmaX)
SET_PARAMETER(RvoSubPixEllipseLut, SigmaY)
SET_PARAMETER(RvoSubPixEllipseLut, ThickX)
SET_PARAMETER(RvoSubPixEllipseLut, ThickY)

zResult RvoSubPixEllipseLut_Setup(RvoSubPixEllipseLut* lut, z32s copies) {
    CHECK(lut);
    const z64f sigmaX = lut->SigmaX, sigmaY = lut->SigmaY, maximum = lut->MaxValue;
    return lut->build(copies, lut->ThickX, lut->ThickY, true, [=](z64f dx, z64f dy) {
        const z64f x = dx / sigmaX, y = dy / sigmaY;
        return maximum * std::exp(-(x * x + y * y) * std::numbers::ln2);
    });
}
