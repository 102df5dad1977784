// Height maps as surfaces in space, seen along the z axis of the screen, and the way back from a pixel to the
// point that it shows.
//
// Bands of map rows are drawn at the same time, and their parts of the surface may hide one another. Each
// pixel is therefore one word that is replaced as a whole: from the highest bits down its depth, a rank that
// lets the first one drawn win among equal depths, and its colour. The picture is the same for any number of
// bands.
#include "SurfaceGeometry/MapView/RvoSurfaceDraw.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <atomic>

namespace {

struct Vertex {
    z32s x, y;
    z32s depth;
    z32u colour;
    bool isThere = false;
};

class Canvas {
public:
    static constexpr z64u nothing = 0;

    zResult setUp(z64s width, z64s height, bool isShared) {
        width_ = width;
        height_ = height;
        isShared_ = isShared;
        return pixels_.allocate(width * height);
    }
    z64s width() const { return width_; }
    z64s height() const { return height_; }

    static z64u wordOf(z32s depth, z32u rank, z32u colour) {
        return z64u(z32u(depth) ^ 0x80000000) << 32 | rank << 24 | colour;
    }
    static z32s depthOf(z64u word) { return z32s(z32u(word >> 32) ^ 0x80000000); }

    bool isInside(z64s x, z64s y) const { return x >= 0 && y >= 0 && x < width_ && y < height_; }
    // Colours don't decide: words are compared without them.
    bool isInFront(z64s x, z64s y, z64u word) {
        return isAbove(word, std::atomic_ref(pixels_[y * width_ + x]).load(std::memory_order_relaxed));
    }
    void put(z64s x, z64s y, z64u word) {
        z64u& pixel = pixels_[y * width_ + x];
        if (!isShared_) {
            if (isAbove(word, pixel)) pixel = word;
            return;
        }
        const std::atomic_ref shared(pixel);
        z64u old = shared.load(std::memory_order_relaxed);
        while (isAbove(word, old) && !shared.compare_exchange_weak(old, word, std::memory_order_relaxed)) {
        }
    }

    // What is drawn from now on hides nothing of the same depth.
    void finishLayer() {
        for (z64u& pixel : pixels_)
            if (pixel != nothing) pixel |= z64u(255) << 24;
    }
    void copyTo(RvoSurfaceDraw* view) const {
        const Map<RvoDisplayMapRecord> display = mapOf<RvoDisplayMapRecord>(view->displayMap);
        z8u* const picture = mapOf<z8u>(view->picture).data;
        for (z64s i = 0; i < pixels_.size(); ++i) {
            display.data[i] = {};
            if (pixels_[i] != nothing) display.data[i].Depth = depthOf(pixels_[i]);
            putColour(picture + 3 * i, z32u(pixels_[i]));
        }
    }

private:
    static bool isAbove(z64u word, z64u other) { return word >> 24 > other >> 24; }

    Buffer<z64u> pixels_;
    z64s width_ = 0, height_ = 0;
    bool isShared_ = false;
};

// The rank of a band's pixels: earlier bands win.
z32u rankOf(z64s band) { return z32u(254 - band); }

// ---- triangles

void fillTriangle(Canvas& canvas, const Vertex& a, const Vertex& b, const Vertex& c, z32u rank) {
    const TrianglePlanes planes(a, b, c);
    const auto planeOf = [&](z32s shift) {
        const auto component = [=](const Vertex& vertex) { return z64f(vertex.colour >> shift & 255); };
        return planes.plane(component(a), component(b), component(c));
    };
    const TrianglePlanes::Plane depth = planes.plane(a.depth, b.depth, c.depth);
    const TrianglePlanes::Plane blue = planeOf(0), green = planeOf(8), red = planeOf(16);
    const TriangleFill fill(a, b, c, exactFill);
    fill.eachSpan(z32s(canvas.width()), z32s(canvas.height()), [&](z32s y, z32s x, z32s end) {
        for (; x < end; ++x) {
            const z64u depthWord = Canvas::wordOf(roundInt32(depth.at(x, y)), rank, 0);
            if (!canvas.isInFront(x, y, depthWord)) continue;
            const auto byte = [=](const TrianglePlanes::Plane& plane) {
                return z32u(std::clamp(plane.at(x, y) + 0.5, 0.0, 255.0));
            };
            canvas.put(x, y, depthWord | byte(blue) | byte(green) << 8 | byte(red) << 16);
        }
    });
}

// Whether the pixels of two vertices touch.
bool areNear(const Vertex& a, const Vertex& b) {
    return (z32u(a.x - b.x + 1) <= 2) & (z32u(a.y - b.y + 1) <= 2);
}

// Between four neighbouring samples. Their own pixels are drawn already, which is enough for a triangle whose
// corners touch; most are like this when a large map is seen as a whole.
void fillCell(Canvas& canvas, const Vertex& p0, const Vertex& p1, const Vertex& p2, const Vertex& p3,
              z32u rank) {
    const auto fill = [&](const Vertex& a, const Vertex& b, const Vertex& c) {
        if (!(areNear(a, b) & areNear(b, c) & areNear(c, a))) fillTriangle(canvas, a, b, c, rank);
    };
    if (p0.isThere & p1.isThere & p2.isThere & p3.isThere) {
        fill(p0, p2, p1);
        fill(p2, p3, p1);
        return;
    }
    const Vertex* corners[4];
    z32s count = 0;
    for (const Vertex* corner : {&p0, &p2, &p1, &p3})
        if (corner->isThere) corners[count++] = corner;
    if (count == 3) fill(*corners[0], *corners[1], *corners[2]);
}

// ---- samples

// From a map's columns, rows and heights to pixels and depths.
class Projection {
public:
    Projection(const RvoSurfaceDraw* view, const RvoSensorFrameBaseParams& record) {
        const RvoTransform3D toShown = rigidInverse(view->frame.transform) * record.transform;
        const RvoTransform3D m =
            view->toPixels(view->isShown(record) ? view->spaceMatrix : view->spaceMatrix * toShown);
        start_ = pointToOuter(m, record.offset);
        perColumn_ = record.scale.x * axisX(m);
        perRow_ = record.scale.y * axisY(m);
        perHeight_ = record.scale.z * axisZ(m);
    }
    zPoint3d64f rowStart(z64s row) const { return start_ + z64f(row) * perRow_; }
    zPoint3d64f at(zPoint3d64f rowStart, z64s column, z32s height) const {
        return rowStart + z64f(column) * perColumn_ + z64f(height) * perHeight_;
    }

private:
    zPoint3d64f start_, perColumn_, perRow_, perHeight_;
};

}

zResult drawSpaceView(RvoSurfaceDraw* view) {
    const FrameMaps maps(view->frame);
    const SampleColours colours(view, view->frame);
    const Projection projection(view, view->frame);
    const ShownHeights range = view->display;
    Canvas canvas;
    TRY(canvas.setUp(view->viewWidth, view->viewHeight, view->bandCount() > 1));

    // Samples outside of the picture matter as far as their cells may reach into it.
    const z64f margin = 5 * std::max(view->frame.scale.x, view->frame.scale.y) / view->zoom + 1;
    const z64f right = view->viewWidth + margin, below = view->viewHeight + margin;
    BandRanges drawn(range);
    const z64s columns = maps.heights.columns;
    // A cell belongs to the band of its lower samples; the row above a band is projected once more for it.
    TRY(runInBands(
        view->queue(), view->bandCount(), 0, maps.heights.rows,
        [&](z64s begin, z64s end, z64s job) -> zResult {
            Buffer<Vertex> row, above;
            TRY(row.allocate(columns));
            TRY(above.allocate(columns));
            ShownHeights band = drawn[job];
            const z32u rank = rankOf(job);
            for (z64s y = std::max<z64s>(begin - 1, 0); y < end; ++y) {
                const zPoint3d64f start = projection.rowStart(y);
                const z32s* const heights = maps.heights.row(y);
                const z16s* const mask = maps.mask.row(y);
                std::swap(row, above);
                for (z64s x = 0; x < columns; ++x) {
                    Vertex& vertex = row[x];
                    vertex.isThere = false;
                    const zPoint3d64f place = projection.at(start, x, heights[x]);
                    if (mask[x] > 0 && place.x >= -margin && place.x < right && place.y >= -margin &&
                        place.y < below) {
                        vertex = {roundInt32(place.x), roundInt32(place.y), roundInt32(place.z),
                                  colours.of(y * columns + x, heights[x], mask[x] == brushMark), true};
                        if (heights[x] >= range.low && heights[x] < range.high) band.include(heights[x]);
                        if (canvas.isInside(vertex.x, vertex.y))
                            canvas.put(vertex.x, vertex.y, Canvas::wordOf(vertex.depth, rank, vertex.colour));
                    }
                    if (x > 0 && y >= begin && y > 0)
                        fillCell(canvas, above[x - 1], above[x], row[x - 1], vertex, rank);
                }
            }
            drawn[job] = band;
            return 1;
        }));
    canvas.copyTo(view);
    view->takeRange(drawn.all());
    return 1;
}

// ---- from the sensor: samples as small squares, coloured by their depth

zResult drawSensorView(RvoSurfaceDraw* view) {
    Canvas canvas;
    TRY(canvas.setUp(view->viewWidth, view->viewHeight, view->bandCount() > 1));
    BandRanges drawn(view->display);

    const auto drawFrame = [&](const RvoSensorFrameBaseParams& record) -> zResult {
        const FrameMaps maps(record);
        const SampleColours colours(view, record);
        const Projection projection(view, record);
        return runInBands(
            view->queue(), view->bandCount(), 0, maps.heights.rows,
            [&](z64s begin, z64s end, z64s job) -> zResult {
                ShownHeights band = drawn[job];
                for (z64s y = begin; y < end; ++y) {
                    const zPoint3d64f start = projection.rowStart(y);
                    for (z64s x = 0; x < maps.heights.columns; ++x) {
                        if (maps.mask.at(y, x) <= 0) continue;
                        const zPoint3d64f place = projection.at(start, x, maps.heights.at(y, x));
                        const z32s px = roundInt32(place.x), py = roundInt32(place.y);
                        if (!canvas.isInside(px, py) || !canvas.isInside(px + 1, py + 1)) continue;
                        const z32s depth = roundInt32(place.z);
                        band.include(depth);
                        const z64u word = Canvas::wordOf(
                            depth, rankOf(job), colours.of(y * maps.heights.columns + x, depth, false));
                        for (const zPoint32s at : {zPoint32s{0, 0}, {1, 0}, {1, 1}, {0, 1}})
                            canvas.put(px + at.x, py + at.y, word);
                    }
                }
                drawn[job] = band;
                return 1;
            });
    };

    TRY(drawFrame(view->frame));
    if (RvoSurfaceDraw_CheckReferenceExists(view) == 1)
        for (const RvoSensorFrameBaseParams& record : view->references()) {
            if (view->isShown(record)) continue;
            canvas.finishLayer();
            TRY(drawFrame(record));
        }
    canvas.copyTo(view);
    view->takeRange(drawn.all());
    return 1;
}

// ---- from pixels back to points

zPoint3d64f RvoSurfaceDraw_PixelToLocal(RvoSurfaceDraw* view, z32s x, z32s y, z32s flat) {
    CHECK(view);
    const Map<RvoDisplayMapRecord> display = mapOf<RvoDisplayMapRecord>(view->displayMap);
    const bool isInside = x >= 0 && y >= 0 && x < display.columns && y < display.rows;
    const z32s seen = !flat && isInside ? display.at(y, x).Depth : RvoDisplayMapRecord::nothing;
    const z64f z = seen == RvoDisplayMapRecord::nothing ? 0 : seen * view->frame.scale.z;
    const zPoint3d64f screen = {(x - view->viewWidth / 2) * view->zoom,
                                (y - view->viewHeight / 2) * view->zoom, z};
    return pointToOuter(view->screenToMap(), screen);
}

zPoint3d64f RvoSurfaceDraw_PixelToWorld(RvoSurfaceDraw* view, z32s x, z32s y, z32s flat) {
    CHECK(view);
    return pointToOuter(view->frame.transform, RvoSurfaceDraw_PixelToLocal(view, x, y, flat));
}
