// Height maps as files and as packed bytes.
//
// Both hold a word for each pixel, its height with what is known of its validity in the lowest bits. Every
// second row is turned, so that the words run on from each row's end to the pixel beside it, and their
// differences are packed row by row.
#include "SurfaceGeometry/Files/RvoSurfaceOmc.x.h"

#include "Platform/Class.h"
#include "Platform/Load.h"
#include "Platform/zFile.h"
#include "Utilities/Files/ValueCode.h"

#include <cmath>

namespace {

// The words become their differences. `bytes` is larger than the `size` that is used of it.
zResult pack(Buffer<z32s>& words, z64s width, z64s height, Buffer<z8u>& bytes, z64s& size, z32s& passes) {
    if (words.empty()) return zFailure_BadArgument;
    turnOddRows(words.data(), width, height);
    passes = takeDifferences(words.data(), words.size());
    turnOddRows(words.data(), width, height);
    TRY(bytes.allocate(8 * words.size()));
    size = packValues(words.data(), words.size(), bytes.data());
    return size > 0 && size <= std::numeric_limits<z32s>::max() ? 1 : zFailure_BadArgument;
}

// Makes a map of words and an empty mask. Nothing is allocated for more pixels than the bytes can hold.
zResult unpack(Owned<zArray2>& words, Owned<zArray2>& mask, const z8u* bytes, z64s size, z64s width,
               z64s height, z32s passes) {
    if (width < 1 || height < 1 || !canHoldValues(size, width * height) || passes > maxDifferenceOrder)
        return zFailure_BadFormat;
    TRY(makeMap<z32s>(words, height, width));
    TRY(makeMap<z16s>(mask, height, width));
    z32s* const values = mapOf<z32s>(words).data;
    if (!unpackValues(bytes, size, values, width * height)) return zFailure_BadFormat;
    if (passes < 1) return 1;
    return RvoHuffmanCode_GetDifferenceMap(values, z32s(width), z32s(height), passes);
}

// Gives all pixels the lowest height but those that are masked and lie above it. Returns their number.
z32s clearInvalid(const RvoSurfaceOmc::Maps& maps, z32s lowest) {
    z32s validCount = 0;
    for (z64s i = 0; i < maps.count(); ++i) {
        const bool isValid = maps.mask.data[i] != 0 && maps.heights.data[i] > lowest;
        validCount += isValid;
        maps.heights.data[i] = isValid ? maps.heights.data[i] : lowest;
        maps.mask.data[i] = isValid ? maps.mask.data[i] : z16s(0);
    }
    return validCount;
}

// Whether a height survives in a word with this many bits behind it. One that doesn't is stored as invalid.
template <z32s bits> constexpr bool fits(z32s height) { return z32s(z32u(height) << bits) >> bits == height; }

// ---- files. All numbers are little-endian.

struct FileHead {
    char tag[20] = "TRV HMAP OMC5.4";
    z32f one1 = 1;
    z8u gap1[12] = {};
    z32f one2 = 1;
    z8u gap2[12] = {};
    z32f one3 = 1;
    z8u gap3[12] = {};
    z32f scaleX = 0, scaleY = 0, scaleZ = 0;
    z16s width = 0, height = 0;
    z8u gap4[20] = {};
    z32f lowest = 0, highest = 0; // not used: readers find them in the map
    z32s payloadSize = 0;
    z8u gap5[16] = {};
    z16s passes = 0;
    z8u gap6[8] = {};
    z16s one4 = 1;
    z8u gap7[800] = {};
};
static_assert(offsetof(FileHead, one3) == 52 && offsetof(FileHead, scaleX) == 68 &&
              offsetof(FileHead, width) == 80 && offsetof(FileHead, lowest) == 104 &&
              offsetof(FileHead, payloadSize) == 112 && offsetof(FileHead, passes) == 132 &&
              offsetof(FileHead, one4) == 142 && sizeof(FileHead) == 944);

constexpr z16s fullyValid = 3;

// Readers take the range of heights from the fully valid pixels, which a map that was read has as 1.
constexpr z32u flagOf(z16s mask) {
    const z32u flag = mask > 0 ? mask & 3 : 0;
    return flag == 1 ? fullyValid : flag;
}

}

zResult RvoSurfaceOmc_Save(RvoSurfaceOmc* omc, const char* path) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps maps = omc->maps();
    constexpr z64s longestSide = 32767;
    if (std::max(maps.heights.columns, maps.heights.rows) > longestSide) return zFailure_BadArgument;

    Buffer<z32s> words;
    TRY(words.allocate(maps.count()));
    for (z64s i = 0; i < maps.count(); ++i) {
        const z32s height = maps.heights.data[i];
        const z32u flag = fits<2>(height) ? flagOf(maps.mask.data[i]) : 0;
        const bool isInvalid = maps.mask.data[i] <= 0 || !fits<2>(height);
        words[i] = z32s(z32u(isInvalid ? omc->minZ : height) * 4 + flag);
    }

    FileHead head;
    head.scaleX = z32f(omc->scale.x);
    head.scaleY = z32f(omc->scale.y);
    head.scaleZ = z32f(omc->scale.z);
    head.width = z16s(maps.heights.columns);
    head.height = z16s(maps.heights.rows);
    Buffer<z8u> bytes;
    z64s size;
    z32s passes;
    TRY(pack(words, maps.heights.columns, maps.heights.rows, bytes, size, passes));
    head.payloadSize = z32s(size);
    head.passes = z16s(passes);

    return renewFile(path, [&](const char* newPath) -> zResult {
        Owned<zFile> file;
        TRY(zFile_Construct(file.out(), newPath, zFileMode_Create, nullptr));
        TRY(zStream_Write(file, &head, sizeof head));
        TRY(zStream_Write(file, bytes.data(), z64u(size)));
        return zStream_Flush(file);
    });
}

zResult RvoSurfaceOmc_ReadFile(RvoSurfaceOmc* omc, const char* path) {
    CHECK(omc);
    if (!zFile_Exists(path)) return 0;
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), path, zFileMode_Read, nullptr));
    FileHead head;
    TRY(zStream_Read(file, &head, sizeof head));
    if (!std::isfinite(head.scaleX) || !std::isfinite(head.scaleY) || !std::isfinite(head.scaleZ))
        return zFailure_BadFormat;
    Owned<zArray1> bytes;
    TRY(readArray<z8u>(bytes, file, head.payloadSize));

    Owned<zArray2> heights, mask;
    TRY(unpack(heights, mask, itemsOf<z8u>(bytes.get()).data, head.payloadSize, head.width, head.height,
               head.passes));
    const RvoSurfaceOmc::Maps maps = {mapOf<z32s>(heights), mapOf<z16s>(mask)};
    HeightLimits limits = {32767, -32767};
    for (z64s i = 0; i < maps.count(); ++i) {
        const z32s word = maps.heights.data[i];
        const z16s flag = word & 3;
        maps.heights.data[i] = word >> 2;
        maps.mask.data[i] = flag == fullyValid ? z16s(1) : flag;
        if (flag == fullyValid) limits.include(word >> 2);
    }

    omc->minZ = limits.low - 1;
    omc->maxZ = limits.high;
    omc->validCount = clearInvalid(maps, omc->minZ);
    omc->scale = {head.scaleX, head.scaleY, head.scaleZ};
    omc->takeMaps(heights, mask);
    return 1;
}

zResult RvoSurfaceOmc_Load(RvoSurfaceOmc** omc, const char* path) {
    return construct(omc, nullptr, [&](RvoSurfaceOmc& made) { return RvoSurfaceOmc_ReadFile(&made, path); });
}

zResult RvoSurfaceOmc_SaveArray2ToOmc(const zArray2* map, const char* path, zPoint3d64f scale, z32s code) {
    if (!map) return 1;
    Owned<RvoSurfaceOmc> omc;
    TRY(RvoSurfaceOmc_Array2ToOmc(omc.out(), map, scale, code));
    return RvoSurfaceOmc_Save(omc, path);
}

zResult RvoSurfaceOmc_SaveImageToOmc(const zImage* image, const char* path) {
    if (!image) return 1;
    Owned<RvoSurfaceOmc> omc;
    TRY(RvoSurfaceOmc_ImageToOmc(omc.out(), image));
    return RvoSurfaceOmc_Save(omc, path);
}

// ---- packed maps

zResult RvoSurfaceOmc_Park(zArray1** packed, const zArray2* heights, const zArray2* mask, z32s* level) {
    if (!packed || !level) return zFailure_BadArgument;
    const auto height = mapOf<z32s>(heights);
    const auto valid = mapOf<z16s>(mask);
    if (valid.columns != height.columns || valid.rows != height.rows) return zFailure_BadArgument;

    // An invalid pixel repeats the height before it, which makes the differences small.
    Buffer<z32s> words;
    TRY(words.allocate(height.count()));
    for (z64s i = 0; i < height.count(); ++i) {
        const bool isValid = valid.data[i] > 0 && fits<1>(height.data[i]);
        const z32s stored = isValid ? height.data[i] : i > 0 ? height.data[i - 1] : 0;
        words[i] = z32s(z32u(stored) * 2 + isValid);
    }

    Buffer<z8u> bytes;
    z64s size;
    z32s passes;
    TRY(pack(words, height.columns, height.rows, bytes, size, passes));
    Owned<zArray1> made;
    TRY(makeArray<z8u>(made, size));
    TRY(zMemCopy(zArray_Data(made), bytes.data(), z64u(size)));
    *packed = made.release();
    *level = passes;
    return 1;
}

zResult RvoSurfaceOmc_UnPark(zArray2** heights, zArray2** mask, const void* packed, z32s width, z32s height,
                             z32s level) {
    if (!packed) return 1;
    if (!heights || !mask) return zFailure_BadArgument;
    const auto bytes = itemsOf<z8u>(packed);
    Owned<zArray2> newHeights, newMask;
    TRY(unpack(newHeights, newMask, bytes.data, bytes.count, width, height, level));

    const RvoSurfaceOmc::Maps maps = {mapOf<z32s>(newHeights), mapOf<z16s>(newMask)};
    z32s lowest = 32767;
    for (z64s i = 0; i < maps.count(); ++i) {
        const z32s word = maps.heights.data[i];
        maps.heights.data[i] = word >> 1;
        maps.mask.data[i] = word & 1;
        if (word & 1) lowest = std::min(lowest, word >> 1);
    }
    clearInvalid(maps, lowest - 1);
    *heights = newHeights.release();
    *mask = newMask.release();
    return 1;
}
