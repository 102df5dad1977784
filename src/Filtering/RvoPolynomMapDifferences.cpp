// What is left of maps when a fitted form or background is taken away, and gaps filled from it.
#include "Filtering/RvoPolynomMap.x.h"

#include "Platform/Class.h"

namespace {

// Subtracts the polynomial from the heights that `keep` accepts; the others become 0.
template <class Keep>
zResult subtractForm(RvoPolynomMap* map, zArray2* heightMap, RvoPolynomial* polynomial, Keep&& keep) {
    const Map<z32s> heights = mapOf<z32s>(heightMap);
    if (!heights) return zFailure_BadArgument;
    const PixelGrid grid = offsetGrid(map, heightMap);
    const z64f perHeight = map->scale.z;
    return alongRows(map, grid, polynomial, [&](z64s y, const PolynomialRow& form) {
        z32s* const row = heights.row(y);
        for (z64s x = 0; x < heights.columns; ++x) {
            const z32s rest = lowered(row[x], roundHeight(form(grid.x(x)) / perHeight));
            row[x] = keep(y, x) ? rest : 0;
        }
    });
}

// Fits the pixels whose mask is above 0.
zResult fitMarked(RvoPolynomMap* map, const PixelGrid& grid, zArray2* array, const Map<z16s>& mask,
                  RvoPolynomial* polynomial, z32s code) {
    return fitComponent(map, grid, array, code, polynomial, [&](const auto& values, z64s item) {
        return Sample{values.read(item), z64f(mask.data[item] > 0)};
    });
}

}

zResult RvoPolynomMap_DrawPolynomialDifference32s(RvoPolynomMap* map, zArray2* heights,
                                                  RvoPolynomial* polynomial) {
    CHECK(map, heights, polynomial);
    return subtractForm(map, heights, polynomial, [](z64s, z64s) { return true; });
}

zResult RvoPolynomMap_DrawValidPolynomialDifference32s(RvoPolynomMap* map, zArray2* heights, zArray2* mask,
                                                       RvoPolynomial* polynomial) {
    CHECK(map, heights, polynomial);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!hasSizeOf(marks, heights)) return zFailure_BadArgument;
    return subtractForm(map, heights, polynomial, [&](z64s y, z64s x) { return marks.at(y, x) >= 1; });
}

zResult RvoPolynomMap_MapDifference(RvoPolynomMap* map, zArray2* array, zArray2* mask,
                                    RvoPolynomial* polynomial, z32s code) {
    CHECK(map, array);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!hasSizeOf(marks, array)) return zFailure_BadArgument;
    map->step = 1;
    const PixelGrid grid = squareGrid(map, array);
    TRY(fitMarked(map, grid, array, marks, polynomial, code));
    return onPixels(map, grid, array, code, polynomial, [&](const auto& values, z64s item, z64f p) {
        if (marks.data[item] > 0) values.write(item, z32f(values.read(item) - p));
    });
}

zResult RvoPolynomMap_MapFillGaps(RvoPolynomMap* map, zArray2* array, z32s x0, z32s y0, z32s x1, z32s y1,
                                  z32s order, z32s code) {
    CHECK(map, array);
    map->xyScale = 0.01;
    map->scale = {0.01, 0.01, 0.001};
    map->step = 1;
    TRY(RvoPolynomMap_SetOrder(map, order));
    TRY(needOutput(map));
    const PixelGrid grid = within(squareGrid(map, array), {x0, y0, x1, y1});
    map->range = {z32s(grid.x0), z32s(grid.y0), z32s(grid.x1), z32s(grid.y1)};
    RvoPolynomial* const form = map->output.get();
    TRY(fitComponent(map, grid, array, code, form, [](const auto& values, z64s item) {
        const z32f value = values.readValid(item);
        return Sample{value, z64f(value != missingValue<z32f>)};
    }));
    return onPixels(map, grid, array, code, form, [](const auto& values, z64s item, z64f p) {
        if (values.readValid(item) == missingValue<z32f>) values.write(item, z32f(p));
    });
}

zResult RvoPolynomMap_NormalizeGridImage(RvoPolynomMap* map, zArray2* image, RvoPolynomial* polynomial,
                                         z64f* contrast, z32s code, z32s inverted) {
    CHECK(map, image);
    if (!contrast) return zFailure_BadArgument;
    TRY(RvoPolynomMap_SetXyScale(map, map->xyScale));
    TRY(RvoPolynomMap_PolynMap(map, image, polynomial, code));

    const PixelGrid grid = withinRange(map, offsetGrid(map, image));
    Buffer<Extent> rows;
    TRY(rows.allocate(zArray_Length(image, 0)));
    std::fill(rows.begin(), rows.end(), Extent{1e6, -1e6});
    const z64s columns = zArray_Length(image, 1);
    const z64f gain = inverted ? -1024 : 1024;
    TRY(onPixels(map, grid, image, code, polynomial, [&](const auto& values, z64s item, z64f background) {
        rows[item / columns].add(background);
        values.write(item, z32f((values.read(item) - background) * gain / (background + 100)));
    }));
    Extent range{1e6, -1e6};
    for (const Extent& row : rows) range += row;
    *contrast = (range.high - range.low) / (std::abs(range.high + range.low) + 1);
    return 1;
}

zResult RvoPolynomMap_NormilzeTextureMap(RvoPolynomMap* map, zArray2* texture, zArray2* mask) {
    CHECK(map, texture);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!hasSizeOf(marks, texture)) return zFailure_BadArgument;
    map->step = 1;
    map->xyScale = 0.01;
    TRY(needOutput(map));
    const PixelGrid grid = squareGrid(map, texture);
    RvoPolynomial* const background = map->output.get();
    TRY(fitMarked(map, grid, texture, marks, background, RvoArrayValueCode_8u));
    return onPixels(map, grid, texture, RvoArrayValueCode_8u, background,
                    [&](const auto& values, z64s item, z64f p) {
                        const z32f grey = z32f(values.read(item) - p + 128);
                        if (marks.data[item] > 0) values.write(item, std::clamp(grey, 0.0f, 255.0f));
                    });
}
