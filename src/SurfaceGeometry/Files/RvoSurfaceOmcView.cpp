// Height maps in colours, alone and as plots with a colour scale.
#include "SurfaceGeometry/Files/RvoSurfaceOmc.x.h"

#include "Display/PlotScale.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Platform/Pixels.h"
#include "Utilities/Maps/RvoArrayValue.h"
#include "Utilities/Names/RvoGeomUnits.h"

namespace {

constexpr z64s colourCount = 256;

// From the 5 % to the 95 % point of the valid heights, with a margin, but within the height limits.
DepthRange automaticRange(const RvoSurfaceOmc* omc) {
    constexpr z64s binCount = 2560;
    const z64s low = omc->minZ, high = omc->maxZ;
    const auto toRange = [=](z64s first, z64s last) {
        return DepthRange{z64f(first) * omc->scale.z, z64f(last) * omc->scale.z};
    };
    const z64f binsPerUnit = z64f(binCount) / z64f(high - low + 1);
    z64s bins[binCount] = {};
    z64s total = 0;
    const RvoSurfaceOmc::Maps maps = omc->maps();
    for (z64s i = 0; i < maps.count(); ++i) {
        const z64s height = maps.heights.data[i];
        if (!isValidPixel(maps.mask.data[i]) || height < low || height > high) continue;
        ++bins[std::min(z64s(z64f(height - low) * binsPerUnit), binCount - 1)];
        ++total;
    }
    if (total == 0) return toRange(low, high);

    const z64s few = z64s(z64f(total) * 0.05), most = z64s(z64f(total) * 0.95);
    z64s first = 0, last = 0, sum = 0;
    for (z64s bin = 0; bin < binCount; ++bin) {
        sum += bins[bin];
        if (sum < few) first = bin;
        if (sum <= most) last = bin;
    }
    const z64s margin = z64s(z64f(last - first) * 0.15);
    const auto heightOf = [=](z64s bin) { return low + z64s(z64f(bin) / binsPerUnit); };
    return toRange(std::max(heightOf(first - margin), low), std::min(heightOf(last + margin), high));
}

// Makes the picture. The view's range is what its colours cover.
zResult draw(RvoSurfaceOmc* omc, Owned<zImage>& image, const zArray1* colours, DepthRange range, bool flip) {
    const auto words = itemsOf<z32u>(colours);
    if (words.count < colourCount) return zFailure_BadArgument;
    zArgb table[colourCount];
    for (z64s i = 0; i < colourCount; ++i) RvoGeomCommon_SetArgbValue(&table[i], words[i]);

    const RvoSurfaceOmc::Maps maps = omc->maps();
    TRY(zImage_Construct(image.out(), xxzArgb_type, maps.heights.columns, maps.heights.rows, nullptr));
    constexpr z64f finestHeight = 1e-9; // mm; depths are divided by it
    omc->scale.z = std::max(omc->scale.z, finestHeight);
    const auto heightOf = [=](z64f depth) { return z64s(toInt32(depth / omc->scale.z)); };
    omc->viewRange = range;
    if (heightOf(range.high) - heightOf(range.low) < 2) TRY(RvoSurfaceOmc_SetViewDepthRange(omc));

    const z64s low = heightOf(omc->viewRange.low),
               span = std::max<z64s>(heightOf(omc->viewRange.high) - low + 1, 1);
    const z64f colourFactor = z64f(colourCount) / z64f(span);
    const Map<zArgb> pixels = pixelsOf<zArgb>(image);
    for (z64s y = 0; y < pixels.rows; ++y) {
        const z32s* const heights = maps.heights.row(y);
        const z16s* const mask = maps.mask.row(y);
        zArgb* const row = pixels.row(flip ? pixels.rows - 1 - y : y);
        for (z64s x = 0; x < pixels.columns; ++x) {
            const z64f place = std::clamp(z64f(heights[x] - low) * colourFactor, 0.0, z64f(colourCount - 1));
            row[x] = table[isValidPixel(mask[x]) ? z32s(place) : 0];
        }
    }
    return 1;
}

}

zResult RvoSurfaceOmc_SetViewDepthRange(RvoSurfaceOmc* omc) {
    CHECK(omc);
    omc->viewRange = automaticRange(omc);
    return 1;
}

zResult RvoSurfaceOmc_UpdateViewImage(RvoSurfaceOmc* omc, zImage** image, const zArray1* colours, z64f low,
                                      z64f high, z32s flip) {
    CHECK(omc);
    if (!image) return zFailure_BadArgument;
    Owned<zImage> drawn;
    TRY(draw(omc, drawn, colours, {low, high}, flip != 0));
    *image = drawn.release();
    return 1;
}

// ---- plots. Places are computed in pixels of the map and drawn in millimetres.

namespace {

constexpr z64s barHeight = 40;

// All colours from left to right.
zResult drawBar(Owned<zImage>& bar, const zArray1* colours, z64s width) {
    const auto words = itemsOf<z32u>(colours);
    TRY(zImage_Construct(bar.out(), xxzArgb_type, width, barHeight, nullptr));
    const Map<zArgb> pixels = pixelsOf<zArgb>(bar);
    for (z64s y = 0; y < pixels.rows; ++y)
        for (z64s x = 0; x < width; ++x)
            RvoGeomCommon_SetArgbValue(&pixels.at(y, x), words[x * words.count / width]);
    return 1;
}

constexpr AxisLabels unitLabels = {"%s x 10^9",    "%s x 10^6",    "%s x 10^3 ",  "%s",
                                   "%s x 10^ -3 ", "%s x 10^ -6 ", "%s x 10^ -9 "};

}

zResult RvoSurfaceOmc_PlotViewImage(RvoSurfaceOmc* omc, zPlot** plot, const zArray1* colours, z64f low,
                                    z64f high, z32s withScale, const char* unit, z32s flip,
                                    const zArrayList* line) {
    CHECK(omc);
    if (!plot) return zFailure_BadArgument;
    Owned<zPlot> made;
    Owned<zImage> image;
    Owned<zGraphic> picture;
    TRY(zPlot_Construct(made.out(), nullptr));
    TRY(draw(omc, image, colours, {low, high}, flip != 0));
    TRY(zGraphic_Construct(picture.out(), nullptr));

    const z64s width = zImage_Width(image), height = zImage_Height(image);
    const z32f pixelX = z32f(omc->scale.x), pixelY = z32f(omc->scale.y);
    TRY(zGraphic_DrawImage32f(picture, image, {0, 0, z32f(width) * pixelX, z32f(height) * pixelY}));
    if (withScale) {
        const z64s length = (width + height) * 3 / 8;
        const zRect32f place = {z32f((width - length) / 2) * pixelX, -3 * barHeight * pixelY,
                                z32f(length) * pixelX, barHeight * pixelY};
        Owned<zImage> bar;
        Owned<zGraphic> scale;
        TRY(drawBar(bar, colours, length));
        TRY(zGraphic_DrawImage32f(picture, bar, place));
        TRY(zGraphic_Construct(scale.out(), nullptr));
        RvoScaleRange ticks;
        fitScaleRange(ticks, omc->viewRange.low, omc->viewRange.high, unit, unitLabels);
        TRY(drawPlotScale(scale, {place, pixelX, pixelY, 20, 3}, ticks));
        TRY(addLayer(made, "image", picture));
        TRY(addLayer(made, "scale", scale));
    } else {
        TRY(addLayer(made, "image", picture));
    }

    if (line) {
        constexpr z32u red = 0xFFFF0000;
        Owned<zGraphic> drawing;
        TRY(zGraphic_Construct(drawing.out(), nullptr));
        const z32s pen = zGraphic_AddPen(drawing, red, 2);
        if (pen < 1) return pen;
        const auto points = itemsOf<zPoint32f>(line);
        TRY(zGraphic_DrawPolyline32f(drawing, pen, points.data, points.count));
        TRY(addLayer(made, "", drawing));
    }
    TRY(zPlot_SetWorld(made, 0, 0, z32f(width + 12) * pixelX, z32f(height) * pixelY));
    TRY(zPlot_SetTitles(made, "Image", "X", "Y"));
    *plot = made.release();
    return 1;
}
