#include "Utilities/Names/RvoFeatureLabels.h"

#include "Platform/Class.h"

zResult SetNewLabelWithIndex(zText64& label, const char* text, z32s index) {
    if (index > 0)
        zStrPrintf(label, sizeof label, "%s%d", text, index);
    else
        zStrCopy(label, sizeof label, text);
    return 1;
}

zResult SetAxisAffineLabel(zText64& label, z32u axis, z32u angle) {
    constexpr const char* axes[] = {"X Affine", "Y Affine", "Z Affine", "R Affine"};
    return zStrPrintf(label, sizeof label, "%s %c", axis < 4 ? axes[axis] : "Affine",
                      angle < 3 ? "ABC"[angle] : 'A');
}
