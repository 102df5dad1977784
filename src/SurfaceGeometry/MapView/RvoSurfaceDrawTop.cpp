// The range of heights, the colours of samples, and the view from above.
#include "SurfaceGeometry/MapView/RvoSurfaceDraw.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

// ---- the range

namespace {

// The heights without the lowest and the highest 2 %, widened by a tenth.
ShownHeights withoutExtremes(const FrameMaps& maps, ShownHeights all) {
    constexpr z32s binCount = 10000;
    const z64f binWidth = (z64f(all.high) - all.low) / binCount, binsPerUnit = 1 / binWidth;
    z32s bins[binCount] = {};
    z64s total = 0;
    for (z64s i = 0; i < maps.heights.count(); ++i) {
        if (maps.mask.data[i] <= 0) continue;
        const z64f place = (z64f(maps.heights.data[i]) - all.low) * binsPerUnit + 0.5;
        ++bins[z32s(std::min(std::max(place, 0.0), z64f(binCount - 1)))];
        ++total;
    }

    const z64s few = z64s(z64f(total) * 0.02 + 0.5), most = z64s(z64f(total) * 0.98 + 0.5);
    z32s first = 0, last = 0;
    z64s sum = 0;
    for (z32s bin = 0; bin < binCount; ++bin) {
        sum += bins[bin];
        if (sum <= few) first = bin;
        if (sum <= most) last = bin;
    }
    const z32s margin = (last - first) / 10;
    const auto heightOf = [=](z32s bin) { return roundInt32(bin * binWidth) + all.low; };
    return {heightOf(std::max(first - margin, 0)), heightOf(std::min(last + margin, binCount - 1))};
}

}

void RvoSurfaceDraw::findHeights() {
    scan = stampOfScan();
    ShownHeights range = {32767, -32767};
    z32s count = 0;
    const auto include = [&](const FrameMaps& maps) {
        for (z64s i = 0; i < maps.heights.count(); ++i) {
            if (maps.mask.data[i] <= 0) continue;
            range.include(maps.heights.data[i]);
            ++count;
        }
    };
    const FrameMaps maps(frame);
    include(maps);
    if (kind != ViewKind::Top && RvoSurfaceDraw_CheckReferenceExists(this) == 1)
        for (const RvoSensorFrameBaseParams& record : references())
            if (!isShown(record)) include(FrameMaps(record));

    validPointCount = count;
    constexpr z32s lowest = std::numeric_limits<z32s>::min(), highest = std::numeric_limits<z32s>::max();
    range = {std::max(range.low, lowest + 1) - 1, std::min(range.high, highest - 1) + 1};
    display = kind == ViewKind::Top ? withoutExtremes(maps, range) : range;
}

zResult RvoSurfaceDraw_UpdateDataRange(RvoSurfaceDraw* view) {
    CHECK(view);
    view->isResetDue = false;
    view->findHeights();
    return RvoSurfaceDraw_ResetDataRange(view);
}

// ---- colours

SampleColours::SampleColours(const RvoSurfaceDraw* view, const RvoSensorFrameBaseParams& shown) {
    const FrameMaps maps(shown);
    const auto fits = [&](auto intensity) {
        return intensity.rows == maps.heights.rows && intensity.columns == maps.heights.columns;
    };
    constexpr z32s grey = 1, colour = 2;
    if (view->showIntensity && shown.hasIntensity == grey && fits(mapOf<z8u>(shown.intensity)))
        grey_ = mapOf<z8u>(shown.intensity).data;
    if (view->showIntensity && shown.hasIntensity == colour && fits(mapOf<zRgb>(shown.intensity)))
        colour_ = mapOf<zRgb>(shown.intensity).data;

    const z8u* plain = mapOf<z8u>(RvoPalette_RgbArray(view->palette, paletteDepth)).data;
    const z8u* marked = mapOf<z8u>(RvoPalette_RgbMarkDepth(view->palette)).data;
    for (z32s i = 0; i < paletteEntries; ++i, plain += 3, marked += 3) {
        plain_[i] = word(plain[0], plain[1], plain[2]);
        marked_[i] = word(marked[0], marked[1], marked[2]);
    }
    low_ = view->colours.low;
    factor_ = (paletteEntries - 1) / std::max(z64f(view->colours.high) - low_, 1.0);
}

z32u SampleColours::markedColour(zRgb c) {
    if (c.blue <= c.green && c.blue <= c.red) return word(c.blue, c.green / 2, c.red / 2);
    if (c.green <= c.red && c.green <= c.blue) return word(c.blue / 2, c.green, c.red / 2);
    return word(c.blue / 2, c.green / 2, c.red);
}

// ---- from above. What the pixels show is computed again only when the view has moved.

zResult RvoSurfaceDraw_UpdatePixelMap(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->isReady()) return 1;
    const RvoTransform3D& m = view->topMatrix;
    const zPoint3d64f scale = view->frame.scale, offset = view->frame.offset;
    const z64s rows = view->rows, columns = view->columns;
    const std::array<z64f, 13> from = {m.r00,      m.r01,      m.r10,        m.r11,    m.tx,
                                       m.ty,       scale.x,    scale.y,      offset.x, offset.y,
                                       view->zoom, z64f(rows), z64f(columns)};
    const auto seen = mapOf<SeenPoint>(view->seenPoints);
    if (seen.rows == view->viewHeight && seen.columns == view->viewWidth && from == view->seenFrom) return 1;
    TRY(makeMap<SeenPoint>(view->seenPoints, view->viewHeight, view->viewWidth));
    view->seenFrom = from;

    const Map<SeenPoint> points = mapOf<SeenPoint>(view->seenPoints);
    const z64f stepX = m.r00 * view->zoom / scale.x, stepY = m.r10 * view->zoom / scale.y;
    return runInBands(view->queue(), view->bandCount(), 0, points.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z64f down = z64f(y - view->viewHeight / 2) * view->zoom;
            const z64f startX = (m.r01 * down + m.tx - offset.x) / scale.x;
            const z64f startY = (m.r11 * down + m.ty - offset.y) / scale.y;
            for (z64s x = 0; x < points.columns; ++x) {
                const z64f right = z64f(x - view->viewWidth / 2);
                const z64f mapX = startX + right * stepX, mapY = startY + right * stepY;
                SeenPoint& point = points.at(y, x);
                if (!(mapX > 0 && mapX < z64f(columns - 2) && mapY > 0 && mapY < z64f(rows - 2))) {
                    point = {-1, 0, 0};
                    continue;
                }
                const z64s partX = z64s(mapX * SeenPoint::steps + 0.5);
                const z64s partY = z64s(mapY * SeenPoint::steps + 0.5);
                point = {partY / SeenPoint::steps * columns + partX / SeenPoint::steps,
                         partX % SeenPoint::steps, partY % SeenPoint::steps};
            }
        }
        return 1;
    });
}

// Between the valid ones of four samples.
static z32s heightAt(SeenPoint point, const z32s* heights, const z16s* mask, z64s columns) {
    constexpr z64s steps = SeenPoint::steps;
    const z32s* const h = heights + point.sample;
    const z16s* const valid = mask + point.sample;
    const auto between = [](z64s first, z64s second, z64s part) {
        return (first * (steps - part) + second * part) / steps;
    };
    if (valid[1] > 0 && valid[columns] > 0 && valid[columns + 1] > 0)
        return z32s(between(between(h[0], h[1], point.right),
                            between(h[columns], h[columns + 1], point.right), point.below));
    if (valid[1] > 0) return z32s(between(h[0], h[1], point.right));
    if (valid[columns] > 0) return z32s(between(h[0], h[columns], point.below));
    return h[0];
}

zResult drawTopView(RvoSurfaceDraw* view) {
    TRY(RvoSurfaceDraw_UpdatePixelMap(view));
    const Map<SeenPoint> points = mapOf<SeenPoint>(view->seenPoints);
    const Map<RvoDisplayMapRecord> display = mapOf<RvoDisplayMapRecord>(view->displayMap);
    const Map<z8u> picture = mapOf<z8u>(view->picture);
    const FrameMaps maps(view->frame);
    const SampleColours colours(view, view->frame);
    const ShownHeights range = view->display;

    BandRanges drawn(range);
    TRY(runInBands(
        view->queue(), view->bandCount(), 0, points.rows, [&](z64s begin, z64s end, z64s job) -> zResult {
            ShownHeights band = drawn[job];
            for (z64s i = begin * points.columns; i < end * points.columns; ++i) {
                const SeenPoint point = points.data[i];
                display.data[i] = {};
                const z16s mask = point.sample < 0 ? z16s(0) : maps.mask.data[point.sample];
                if (mask <= 0) {
                    putColour(picture.data + 3 * i, 0);
                    continue;
                }
                const z32s height = heightAt(point, maps.heights.data, maps.mask.data, maps.heights.columns);
                if (height >= range.low && height < range.high) band.include(height);
                display.data[i].Depth = height;
                putColour(picture.data + 3 * i, colours.of(point.sample, height, mask == brushMark));
            }
            drawn[job] = band;
            return 1;
        }));
    view->takeRange(drawn.all());
    return 1;
}
