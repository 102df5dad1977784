// The object, and what becomes a height map: arrays and images.
#include "SurfaceGeometry/Files/RvoSurfaceOmc.x.h"

#include "Platform/Class.h"
#include "Utilities/Maps/ArrayComponent.h"

#include <cmath>

DEFINE_CLASS(RvoSurfaceOmc)

zResult RvoSurfaceOmc_Construct(RvoSurfaceOmc** omc, zAlloc* allocator) { return construct(omc, allocator); }

zResult RvoSurfaceOmc_Setup(RvoSurfaceOmc* omc) {
    CHECK(omc);
    Owned<zArray2> heights, mask;
    TRY(makeMap<z32s>(heights, omc->height, omc->width));
    TRY(makeMap<z16s>(mask, omc->height, omc->width));
    omc->takeMaps(heights, mask);
    return 1;
}

DEFINE_GETTER(RvoSurfaceOmc, Data, zArray2*, heights);
DEFINE_GETTER(RvoSurfaceOmc, MaskMap, zArray2*, mask);
DEFINE_GETTER(RvoSurfaceOmc, Scale, zPoint3d64f, scale);
DEFINE_GETTER(RvoSurfaceOmc, DepthSizeX, z32s, width);
DEFINE_GETTER(RvoSurfaceOmc, DepthSizeY, z32s, height);
DEFINE_GETTER(RvoSurfaceOmc, ValidCount, z32s, validCount);
DEFINE_GETTER(RvoSurfaceOmc, MinZ, z32s, minZ);

zResult RvoSurfaceOmc_SetScale(RvoSurfaceOmc* omc, zPoint3d64f scale) {
    CHECK(omc);
    omc->scale = omc->pointScale = scale;
    return 1;
}
DEFINE_SETTER(RvoSurfaceOmc, DepthSizeX, z32s, width);
DEFINE_SETTER(RvoSurfaceOmc, DepthSizeY, z32s, height);

// ---- arrays

namespace {

constexpr z16s fullyValid = 3;

// Components of z64f, from this code on.
constexpr z32s firstDoubleCode = 28;
constexpr struct { z64s step, index; } doubleComponents[] = {{2, 0}, {2, 1}, {3, 0}, {3, 1}, {3, 2}, {1, 0}};

constexpr bool isCloud(z32s code) {
    return code >= RvoArrayValueCode_Point3d16s && code <= RvoArrayValueCode_Point3d64f;
}

// Whole numbers are heights, others millimetres. False when there is no height.
template <class T> bool toHeight(T value, z64f scale, z32s& height) {
    if constexpr (std::is_floating_point_v<T>) {
        const z32f narrow = z32f(value);
        const z64f exact = z64f(narrow) / scale;
        if (narrow == missingValue<z32f> || !std::isfinite(exact)) return false;
        height = z32s(std::clamp(std::round(exact), -2147483647.0, 2147483646.0));
    } else {
        if (sizeof(T) > 1 && value == missingValue<T>) return false;
        height = value;
    }
    return true;
}

template <class T>
HeightLimits convert(const T* values, z64s step, z64f scale, const RvoSurfaceOmc::Maps& maps) {
    HeightLimits limits;
    const z64s count = maps.count();
    for (z64s i = 0; i < count; ++i) {
        z32s height;
        if (!toHeight(values[i * step], scale, height)) continue;
        maps.heights.data[i] = height;
        maps.mask.data[i] = fullyValid;
        limits.include(height);
    }
    return limits;
}

}

zResult RvoSurfaceOmc_ConvertArray2(RvoSurfaceOmc* omc, const zArray2* map, z32s code) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps maps = omc->maps();
    if (zArray_Length(map, 0) != maps.heights.rows || zArray_Length(map, 1) != maps.heights.columns)
        return zFailure_BadArgument;
    TRY(zArray2_Zero(omc->heights));
    TRY(zArray2_Zero(omc->mask));

    HeightLimits limits;
    const z64s doubleCode = z64s(code) - firstDoubleCode;
    if (doubleCode >= 0 && doubleCode < z64s(std::size(doubleComponents))) {
        const auto [step, index] = doubleComponents[doubleCode];
        if (zArray_ItemSize(map) != step * z64s(sizeof(z64f))) return zFailure_BadArgument;
        const z64f* const values = static_cast<const z64f*>(zArray_Data(map)) + index;
        limits = convert(values, step, omc->scale.z, maps);
    } else if (!isCloud(code)) {
        TRY(withComponent(map, code, [&](auto values) {
            limits = convert(values.first, values.step, omc->scale.z, maps);
        }));
    }

    const z64s count = maps.count();
    for (z64s i = 0; i < count; ++i)
        if (maps.mask.data[i] == 0) maps.heights.data[i] = oneBelow(limits.low);
    omc->minZ = limits.low;
    omc->maxZ = limits.high;
    return 1;
}

zResult RvoSurfaceOmc_Array2ToOmc(RvoSurfaceOmc** omc, const zArray2* map, zPoint3d64f scale, z32s code) {
    if (isCloud(code)) return RvoSurfaceOmc_Array2Point3dToOmc(omc, map, scale, code);
    return construct(omc, nullptr, [&](RvoSurfaceOmc& made) -> zResult {
        made.scale = made.pointScale = scale;
        made.width = z32s(zArray_Length(map, 1));
        made.height = z32s(zArray_Length(map, 0));
        TRY(RvoSurfaceOmc_Setup(&made));
        return RvoSurfaceOmc_ConvertArray2(&made, map, code);
    });
}

zResult RvoSurfaceOmc_Array2ToOmcRoi(RvoSurfaceOmc** omc, const zArray2* map, zPoint3d64f scale,
                                     RvoRegion3d region, z32s code) {
    if (isCloud(code)) return RvoSurfaceOmc_Array2Point3dToOmcRoi(omc, map, scale, region, code);
    return RvoSurfaceOmc_Array2ToOmc(omc, map, scale, code);
}

// ---- images

zResult RvoSurfaceOmc_ConvertImage(RvoSurfaceOmc* omc, const zImage* image) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps maps = omc->maps();
    if (zImage_Height(image) != maps.heights.rows || zImage_Width(image) != maps.heights.columns)
        return zFailure_BadArgument;
    TRY(zArray2_Zero(omc->heights));
    TRY(zArray2_Zero(omc->mask));

    const auto convertRows = [&]<class Pixel>(const Pixel*, auto&& brightness) {
        for (z64s y = 0; y < maps.heights.rows; ++y) {
            const Pixel* const pixels = static_cast<const Pixel*>(zImage_Row(image, y));
            for (z64s x = 0; x < maps.heights.columns; ++x) {
                maps.heights.at(y, x) = brightness(pixels[x]);
                maps.mask.at(y, x) = fullyValid;
            }
        }
    };
    if (zImage_PixelType(image) == xxz8u_type)
        convertRows(static_cast<const z8u*>(nullptr), [](z8u grey) { return grey; });
    else if (zImage_PixelType(image) == xxzRgb_type)
        convertRows(static_cast<const zRgb*>(nullptr),
                    [](zRgb colour) { return (colour.blue + colour.green + colour.red) / 3; });
    omc->minZ = 0;
    omc->maxZ = 255;
    return 1;
}

zResult RvoSurfaceOmc_ImageToOmc(RvoSurfaceOmc** omc, const zImage* image) {
    return construct(omc, nullptr, [&](RvoSurfaceOmc& made) -> zResult {
        made.scale = made.pointScale = {1, 1, 1};
        made.width = z32s(zImage_Width(image));
        made.height = z32s(zImage_Height(image));
        TRY(RvoSurfaceOmc_Setup(&made));
        return RvoSurfaceOmc_ConvertImage(&made, image);
    });
}

// ---- valid pixels

zResult RvoSurfaceOmc_NormalizeValidArea(RvoSurfaceOmc* omc, z32s promote) {
    CHECK(omc);
    for (z16s& mask : itemsOf<z16s>(omc->mask.get())) {
        if (promote && isValidPixel(mask))
            mask |= fullyValid;
        else if (!promote && (mask & fullyValid) != fullyValid)
            mask = 0;
    }
    return 1;
}

zResult RvoSurfaceOmc_UpdateValidRange(RvoSurfaceOmc* omc) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps maps = omc->maps();
    HeightLimits limits;
    for (z64s i = 0; i < maps.count(); ++i)
        if (isValidPixel(maps.mask.data[i])) limits.include(maps.heights.data[i]);
    omc->minZ = oneBelow(limits.low);
    omc->maxZ = limits.high;
    return 1;
}

zResult RvoSurfaceOmc_SetValidRange(RvoSurfaceOmc* omc, z32s low, z32s high) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps maps = omc->maps();
    omc->minZ = oneBelow(low);
    omc->maxZ = high;
    for (z64s i = 0; i < maps.count(); ++i) {
        z32s& height = maps.heights.data[i];
        z16s& mask = maps.mask.data[i];
        const bool isInside = height >= low && height <= high;
        if (isInside != isValidPixel(mask)) mask = isInside;
        if (mask == 0) height = omc->minZ;
    }
    return 1;
}
