// Samples at any positions become a height map.
#include "SurfaceGeometry/Files/RvoSurfaceOmc.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/RvoArrayValue.h"
#include "Utilities/Maps/SampleSpreader.h"

#include <cmath>

namespace {

zResult setUp(SampleSpreader& spreader, RvoSurfaceOmc* omc, z64s width, z64s height) {
    if (!omc->weights) TRY(RvoSubPixEllipseLut_Construct(omc->weights.out(), nullptr));
    return spreader.setUp(omc->weights, width, height);
}

// Fills empty maps of the spreader's size and returns the range of heights.
HeightLimits writeMeans(const SampleSpreader& spreader, const RvoSurfaceOmc::Maps& maps, z16s valid,
                        z32s& validCount) {
    HeightLimits limits;
    validCount = 0;
    spreader.forEachMean([&](z64s i, z64s mean) {
        maps.heights.data[i] = z32s(mean);
        maps.mask.data[i] = valid;
        limits.include(maps.heights.data[i]);
        ++validCount;
    });
    return limits;
}

// Samples may be as far off as five pixels are wide.
constexpr z64f toleratedPixels = 5;

}

// ---- another spacing

zResult RvoSurfaceOmc_Resample(RvoSurfaceOmc* omc, zPoint3d64f scale) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps source = omc->maps();
    const auto newSize = [](z64f size) { return (z64s(roundInt32(size)) + 3) / 4 * 4; };
    const z64s width = newSize(z64f(source.heights.columns) * omc->scale.x / scale.x);
    const z64s height = newSize(z64f(source.heights.rows) * omc->scale.y / scale.y);
    const z64f tolerance = std::round(toleratedPixels * std::max(scale.x, scale.y) / omc->scale.z);
    if (width < 1 || height < 1 || std::isnan(tolerance)) return zFailure_BadArgument;

    SampleSpreader spreader;
    TRY(setUp(spreader, omc, width, height));
    const z64f stepX = omc->scale.x / scale.x, stepY = omc->scale.y / scale.y;
    spreader.spread(
        [&](auto&& visit) {
            z64f y = 0;
            for (z64s row = 0; row < source.heights.rows; ++row, y += stepY) {
                const z32s* const heights = source.heights.row(row);
                const z16s* const mask = source.mask.row(row);
                z64f x = 0;
                for (z64s column = 0; column < source.heights.columns; ++column, x += stepX)
                    if (mask[column] > 0) visit(x, y, heights[column]);
            }
        },
        [=](z64s mean, z64s sample) { return z64f(std::abs(mean - sample)) > tolerance; });

    Owned<zArray2> heights, mask;
    TRY(makeMap<z32s>(heights, height, width));
    TRY(makeMap<z16s>(mask, height, width));
    const RvoSurfaceOmc::Maps maps = {mapOf<z32s>(heights), mapOf<z16s>(mask)};
    writeMeans(spreader, maps, 1, omc->validCount);
    for (z64s i = 0; i < maps.count(); ++i)
        if (maps.mask.data[i] == 0) maps.heights.data[i] = omc->minZ;
    omc->takeMaps(heights, mask);
    omc->scale = scale;
    return 1;
}

// ---- clouds

namespace {

template <class T> constexpr bool isMissing(T value) {
    if constexpr (std::is_floating_point_v<T>)
        return !std::isfinite(value) || value == std::numeric_limits<T>::lowest();
    else
        return value == std::numeric_limits<T>::min();
}

// Whole numbers count in units of the point scale, others are millimetres. Their extent sets the map's
// spacing. The largest height in millimetres sets the unit of the heights, so that these have 16 bits.
template <class Point> void spreadPoints(RvoSurfaceOmc* omc, Items<Point> points, SampleSpreader& spreader) {
    using T = decltype(Point::x);
    constexpr bool isWhole = !std::is_floating_point_v<T>;
    constexpr T lowest = std::numeric_limits<T>::lowest(), highest = std::numeric_limits<T>::max();
    T minX = highest, maxX = lowest, minY = highest, maxY = lowest;
    z64f depth = 0;
    for (const Point& point : points) {
        if (isMissing(point.x) || isMissing(point.y) || isMissing(point.z)) continue;
        minX = std::min(minX, point.x);
        maxX = std::max(maxX, point.x);
        minY = std::min(minY, point.y);
        maxY = std::max(maxY, point.y);
        depth = std::max(depth, std::abs(z64f(point.z)));
    }
    if (maxX < minX) return;

    constexpr z64f finestSpacing = 1e-6, finestHeight = 1e-8, // mm
        largestHeight = 32000;                                // steps
    const zPoint3d64f unit = isWhole ? omc->pointScale : zPoint3d64f{1, 1, 1};
    zPoint3d64f& scale = omc->scale;
    scale.x = std::max((z64f(maxX) - z64f(minX)) * unit.x / omc->width, finestSpacing);
    scale.y = std::max((z64f(maxY) - z64f(minY)) * unit.y / omc->height, finestSpacing);
    if (!isWhole) scale.z = std::max(depth / largestHeight, finestHeight);

    const z64f pixelsX = unit.x / scale.x, pixelsY = unit.y / scale.y;
    const z64f tolerance = std::round(isWhole ? toleratedPixels / std::min(pixelsX, pixelsY)
                                              : toleratedPixels * std::max(scale.x, scale.y) / scale.z);
    spreader.spread(
        [&](auto&& visit) {
            for (const Point& point : points) {
                if (isMissing(point.z)) continue;
                visit((z64f(point.x) - z64f(minX)) * pixelsX, (z64f(point.y) - z64f(minY)) * pixelsY,
                      isWhole ? z32s(point.z) : roundInt32(z64f(point.z) / scale.z));
            }
        },
        // Where surfaces lie over one another, the upper one stays.
        [=](z64s mean, z64s sample) { return z64f(mean - sample) > tolerance; });
}

zResult convertCloud(RvoSurfaceOmc** omc, const zArray2* points, zPoint3d64f scale, z64s width, z64s height,
                     z32s code) {
    return construct(omc, nullptr, [&](RvoSurfaceOmc& made) -> zResult {
        made.scale = made.pointScale = scale;
        made.width = z32s(width);
        made.height = z32s(height);
        TRY(RvoSurfaceOmc_Setup(&made));
        return RvoSurfaceOmc_ConvertPointArray(&made, points, code);
    });
}

}

zResult RvoSurfaceOmc_ConvertPointArray(RvoSurfaceOmc* omc, const zArray2* points, z32s code) {
    CHECK(omc);
    const RvoSurfaceOmc::Maps maps = omc->maps();
    SampleSpreader spreader;
    TRY(setUp(spreader, omc, maps.heights.columns, maps.heights.rows));
    const auto spread = [&]<class Point>(Items<Point> items) -> zResult {
        if (!items.data && points) return zFailure_BadArgument;
        spreadPoints(omc, items, spreader);
        return 1;
    };
    if (code == RvoArrayValueCode_Point3d16s) TRY(spread(itemsOf<zPoint3d16s>(points)));
    if (code == RvoArrayValueCode_Point3d32s) TRY(spread(itemsOf<zPoint3d32s>(points)));
    if (code == RvoArrayValueCode_Point3d32f) TRY(spread(itemsOf<zPoint3d32f>(points)));
    if (code == RvoArrayValueCode_Point3d64f) TRY(spread(itemsOf<zPoint3d64f>(points)));

    TRY(zArray2_Zero(omc->heights));
    TRY(zArray2_Zero(omc->mask));
    z32s validCount;
    const HeightLimits limits = writeMeans(spreader, maps, 3, validCount);
    omc->minZ = oneBelow(limits.low);
    omc->maxZ = limits.high;
    for (z64s i = 0; i < maps.count(); ++i)
        if (maps.mask.data[i] == 0) maps.heights.data[i] = omc->minZ;
    return 1;
}

zResult RvoSurfaceOmc_Array2Point3dToOmc(RvoSurfaceOmc** omc, const zArray2* points, zPoint3d64f scale,
                                         z32s code) {
    const auto [height, width] = std::minmax({zArray_Length(points, 0), zArray_Length(points, 1)});
    return convertCloud(omc, points, scale, width, height, code);
}

zResult RvoSurfaceOmc_Array2Point3dToOmcRoi(RvoSurfaceOmc** omc, const zArray2* points, zPoint3d64f scale,
                                            RvoRegion3d region, z32s code) {
    const auto sideOf = [](z64f size, z64f spacing) { return roundInt32(size / spacing) / 4 * 4; };
    TRY(convertCloud(omc, points, scale, sideOf(region.size.x, scale.x), sideOf(region.size.y, scale.y),
                     code));
    return RvoSurfaceOmc_UpdateValidRange(*omc);
}
