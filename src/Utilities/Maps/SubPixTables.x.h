// What the two classes of sub-pixel weights have in common: the copies of the table, their building, the
// accessors.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <algorithm>

struct SubPixTables {
    static constexpr z32s maxCopies = 32;

    Owned<zArray1> copies[maxCopies]; // z16s, equal; each worker reads its own
    z32s count = 0;
    bool areOutdated = true;
    z16u WidthShift = 5;
    z16u WeightPow = 512; // reported only
    z16s MaxValue = 1024;

    zArray1* copyAt(z32s index) const { return index >= 0 && index < count ? copies[index].get() : nullptr; }
    bool areReady(z32s requested) const {
        return !areOutdated && count == std::clamp(requested, 1, maxCopies);
    }

    // Calls weight(dx, dy) with the distance between a cell and a sample, for the cells up to `reachX` and
    // `reachY` around it and all positions, which begin at the middle of the cell or, if `centred`, half a
    // cell before it.
    template <class Weight>
    zResult build(z32s requested, z32s reachX, z32s reachY, bool centred, Weight&& weight) {
        constexpr z64s mostWeights = 1 << 30;
        areOutdated = true;
        count = 0;
        for (Owned<zArray1>& copy : copies) copy.reset();
        const z64s cells = z64s(2 * reachX + 1) * (2 * reachY + 1);
        if (WidthShift > 15 || cells > mostWeights >> (2 * WidthShift)) return zFailure_BadArgument;

        const z32s width = 1 << WidthShift;
        const z32s middle = centred ? width / 2 : 0;
        TRY(makeArray<z16s>(copies[0], cells * width * width));
        z16s* next = itemsOf<z16s>(copies[0].get()).data;
        for (z32s y = 0; y < width; ++y)
            for (z32s x = 0; x < width; ++x)
                for (z32s j = -reachY; j <= reachY; ++j)
                    for (z32s i = -reachX; i <= reachX; ++i) {
                        const z64f value = weight(i - z64f(x - middle) / width, j - z64f(y - middle) / width);
                        *next++ = z16s(roundInt32(value));
                    }

        const z32s wanted = std::clamp(requested, 1, maxCopies);
        for (z32s copy = 1; copy < wanted; ++copy) {
            TRY(makeArray<z16s>(copies[copy], 0));
            TRY(zArray1_Assign(copies[copy], copies[0]));
        }
        count = wanted;
        areOutdated = false;
        return 1;
    }
};

// The functions that both classes have. Setting the weight at distance 0 sets Threshold to a part of it.
#define DEFINE_TABLES(Class, thresholdPart)                                                                  \
    DEFINE_CLASS(Class)                                                                                      \
    zResult Class##_Construct(Class** lut, zAlloc* allocator) { return construct(lut, allocator); }          \
    zResult Class##_CheckSetup(Class* lut, z32s copies) {                                                    \
        CHECK(lut);                                                                                          \
        return lut->areReady(copies) ? 1 : Class##_Setup(lut, copies);                                       \
    }                                                                                                        \
    zArray1* Class##_Data(Class* lut, z32s copy) {                                                           \
        CHECK(lut);                                                                                          \
        return lut->copyAt(copy);                                                                            \
    }                                                                                                        \
    SET_PARAMETER(Class, WidthShift)                                                                         \
    SET_PARAMETER(Class, WeightPow)                                                                          \
    GET_PARAMETER(Class, MaxValue)                                                                           \
    GET_PARAMETER(Class, Threshold)                                                                          \
    zResult Class##_SetMaxValue(Class* lut, z16s value) {                                                    \
        CHECK(lut);                                                                                          \
        if (lut->MaxValue != value) lut->areOutdated = true;                                                 \
        lut->MaxValue = value;                                                                               \
        lut->WeightPow = z16u(value / 2);                                                                    \
        lut->Threshold = z16s(value / thresholdPart);                                                        \
        return 1;                                                                                            \
    }                                                                                                        \
    zResult Class##_SetThreshold(Class* lut, z16s value) {                                                   \
        CHECK(lut);                                                                                          \
        lut->Threshold = value;                                                                              \
        return 1;                                                                                            \
    }

// The accessors of a parameter.
#define GET_PARAMETER(Class, Name)                                                                           \
    decltype(Class::Name) Class##_##Name(Class* lut) {                                                       \
        CHECK(lut);                                                                                          \
        return lut->Name;                                                                                    \
    }
#define SET_PARAMETER(Class, Name)                                                                           \
    GET_PARAMETER(Class, Name)                                                                               \
    zResult Class##_Set##Name(Class* lut, decltype(Class::Name) value) {                                     \
        CHECK(lut);                                                                                          \
        if (lut->Name != value) lut->areOutdated = true;                                                     \
        lut->Name = value;                                                                                   \
        return 1;                                                                                            \
    }
