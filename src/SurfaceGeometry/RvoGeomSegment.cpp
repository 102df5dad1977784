#include "SurfaceGeometry/RvoGeomSegment.h"

#include "DataManage/OutputSlots.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.h"
#include "Filtering/ConnectedAreas.h"
#include "Filtering/MapRegion.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/SegmentationItem.h"
#include "SurfaceGeometry/PartBorders.h"
#include "SurfaceGeometry/PartSearch.h"
#include "SurfaceGeometry/RoundAreas.h"
#include "SurfaceGeometry/TableSearch.h"
#include "Utilities/BandSums.h"
#include "Utilities/NoHeight.h"
#include "Utilities/RVOElemUtilities.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>
#include <numbers>

struct RvoGeomSegment : zObject {};
DEFINE_CLASS(RvoGeomSegment, {zMethod_VInitClone, RvoGeomSegment_VInitClone},
             {zMethod_VSize, RvoGeomSegment_VSize})

namespace {

constexpr z32s highestLabel = 32767;

// ---- what is measured of a part. Places count in columns; rows are stretched to them.

struct Part {
    z64f pixels = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0; // sums
    z64f heights = 0, counted = 0;                         // those of the pixels that have one
    z64f centreX = 0, centreY = 0, angle = 0;              // of the ellipse with the same moments; radians
    z64f major = 0, minor = 0;                             // its axes
    z64f boxAngle = 0;               // of the box around it: the same, or its own for a part as wide as long
    z64f cosine = 1, sine = 0;       // of that
    z64f left = 1e30, right = -1e30; // its sides across the long axis, from the centre
    z64f low = 1e30, high = -1e30;   // and those along it
    z64s firstHeight = 0;            // in a list of all heights
    z32s top = 0;                    // all but a few pixels lie below
    bool isCut = false;              // it goes on beyond the surface that was seen

    void findEllipse() {
        centreX = x / pixels;
        centreY = y / pixels;
        const z64f a = xx / pixels - centreX * centreX, b = yy / pixels - centreY * centreY,
                   c = xy / pixels - centreX * centreY;
        const z64f root = std::hypot(a - b, 2 * c);
        major = 4 * std::sqrt(std::max((a + b + root) / 2, 0.0));
        minor = 4 * std::sqrt(std::max((a + b - root) / 2, 0.0));
        angle = root > 0 ? std::atan2(2 * c, a - b) / 2 : 0;
        if (angle < 0) angle += std::numbers::pi;
        turnBox(angle);
    }
    void turnBox(z64f to) {
        boxAngle = to;
        cosine = std::cos(to);
        sine = std::sin(to);
    }
    bool isSquare() const { return minor > 0.85 * major; }
    // From the centre, along the major axis and across it.
    zPoint64f placeOf(z64f column, z64f stretchedRow) const {
        const z64f u = column - centreX, v = stretchedRow - centreY;
        return {cosine * u + sine * v, cosine * v - sine * u};
    }
    z64f ellipseRadius(z64f direction) const {
        const z64f u = std::cos(direction - angle) / major,
                   v = std::sin(direction - angle) / std::max(minor, 1e-9);
        return 0.5 / std::hypot(u, v);
    }
};

struct Segmentation {
    RvoElementItem* item = nullptr;
    RVOElementSurfaceData* surface = nullptr;
    RvoJobQueue* queue = nullptr;
    zPoint3d64f scale = {}, offset = {};
    Owned<zArray2> heightMap, maskMap, labelMap; // copies; heights count from the ground
    z32s ground = 0;                             // how far it lies below height 0, steps
    FittedPlane lean;                            // of the table over the ground, steps
    bool isHighUp = false;                       // that table: it may as well be a part
    z64f tableHeight = 0;                        // from which heights don't count, mm
    Buffer<Part> parts;

    Map<z32s> heights() const { return mapOf<z32s>(heightMap); }
    Map<z16s> mask() const { return mapOf<z16s>(maskMap); }
    Map<z16s> labels() const { return mapOf<z16s>(labelMap); } // 1 for parts[0]
    z64f rowPitch() const { return scale.y / scale.x; }
    z64f slope() const { return std::hypot(lean.slopeX / scale.x, lean.slopeY / scale.y) * scale.z; }

    template <class Work> void forEachPixel(Work&& work) { // work(part, y, x)
        const Map<z16s> map = labels();
        for (z64s y = 0; y < map.rows; ++y)
            for (z64s x = 0; x < map.columns; ++x)
                if (map.at(y, x) > 0) work(parts[map.at(y, x) - 1], y, x);
    }
};

// The value of the first part in the surface's mask. Other items have other ones, as far as there are enough.
z16s firstLabelFor(const RvoElementItem& item, z32s parts) {
    const z32s label = (z16s(item.block.ID) + 2) * 10 + 1;
    return label > 1 && label + parts <= highestLabel ? z16s(label) : z16s(11);
}

zResult takeMaps(Segmentation& run, bool& exists) {
    run.surface = RvoElementItem_Surface(run.item);
    CHECK(run.surface);
    const z32s sensor = RvoElementItem_SensorIndex(run.item);
    TRY(RVOElementSurfaceData_SetSensorIndex(run.surface, sensor));
    run.queue = RVOElementSurfaceData_JobQueue(run.surface);
    run.scale = RVOElementSurfaceData_Scale(run.surface, sensor);
    run.offset = RVOElementSurfaceData_Offset(run.surface, sensor);
    if (!(run.scale.x > 0 && run.scale.y > 0 && run.scale.z > 0)) return zFailure_BadArgument;
    const Map<z32s> given = mapOf<z32s>(RVOElementSurfaceData_HeightMap(run.surface));
    const Map<z16s> valid = mapOf<z16s>(RVOElementSurfaceData_MaskMap(run.surface));
    constexpr z64s smallest = 8;
    exists = given.rows >= smallest && given.columns >= smallest && valid;
    if (!exists) return 1;
    if (valid.rows != given.rows || valid.columns != given.columns) return zFailure_BadArgument;
    TRY(makeMap<z32s>(run.heightMap, given.rows, given.columns));
    TRY(makeMap<z16s>(run.maskMap, given.rows, given.columns));
    TRY(makeMap<z16s>(run.labelMap, given.rows, given.columns));
    run.ground = toInt32(std::clamp(run.offset.z / run.scale.z, -1e9, 1e9));
    const Map<z32s> copied = run.heights();
    const Map<z16s> marks = run.mask();
    return runInBands(run.queue, given.rows, [&](z64s y) {
        for (z64s x = 0; x < given.columns; ++x) {
            marks.at(y, x) = valid.at(y, x) > 0;
            copied.at(y, x) = clampToInt32(z64f(given.at(y, x)) + run.ground);
        }
    });
}

// ---- tables that lean

// Whether most of each side shows something. A part that lies alone in the field has nothing around it.
bool fillsField(const Map<z16s>& mask) {
    const auto isSeen = [&](z64s count, auto&& at) {
        z64s seen = 0;
        for (z64s i = 0; i < count; ++i) seen += at(i) > 0;
        return 2 * seen > count;
    };
    const z64s rows = mask.rows, columns = mask.columns;
    return isSeen(columns, [&](z64s x) { return mask.at(1, x); }) &&
           isSeen(columns, [&](z64s x) { return mask.at(rows - 2, x); }) &&
           isSeen(rows, [&](z64s y) { return mask.at(y, 1); }) &&
           isSeen(rows, [&](z64s y) { return mask.at(y, columns - 2); });
}

// A piece of a table that leans would be a part where it rises above `lowest`, and the volumes of all parts
// would be wrong. Then heights count from the table. When it leans less, they still count from 0, but what it
// rises and falls around its middle is taken off.
zResult levelTable(Segmentation& run, z32s lowest) {
    const Map<z32s> heights = run.heights();
    Table table;
    TRY(findTable(run.queue, heights, run.mask(), table));
    const z64f rise = table.highest - table.lowest;
    const bool isFlat = 2 * table.roughness < std::max<z64f>(lowest, rise / 4),
               isCut = table.lowest < lowest && table.highest > lowest, leans = isCut || 2 * rise > lowest;
    if (!table.isFound || !isFlat) return 1;
    if (!leans && (table.highest < lowest || fillsField(run.mask())))
        run.tableHeight = (table.lowest + table.highest) / 2 * run.scale.z;
    if (lowest < 0 || (!leans && rise < 1)) return 1;
    run.lean = table.plane;
    run.isHighUp = leans && table.lowest > lowest;
    if (!leans) run.lean.centre.z -= (table.lowest + table.highest) / 2;
    return runInBands(run.queue, heights.rows, [&](z64s y) {
        for (z64s x = 0; x < heights.columns; ++x)
            heights.at(y, x) = clampToInt32(heights.at(y, x) - std::round(run.lean.at(z64f(x), z64f(y))));
    });
}

// A sensor that looks down at an angle sees sides of the parts, and less of their tops.
bool isSeenFromAside(const Segmentation& run) {
    constexpr z64f steepest = 0.15, widest = 0.1; // of the part
    const z64f slope = run.slope();
    return slope > steepest || std::any_of(run.parts.begin(), run.parts.end(), [&](const Part& part) {
               return part.top * run.scale.z * slope > widest * part.minor * run.scale.x;
           });
}

zResult refuseLean(Segmentation& run) {
    const Map<z16s> labels = run.labels();
    std::fill_n(labels.data, labels.count(), z16s(0));
    run.parts.clear();
    TRY(RvoElementItem_SetMeasureStatus(run.item, 0));
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(run.item);
    return params ? RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                                    "\"%s\" was not measured: the surface has to be aligned "
                                                    "first, it leans by %.1f degrees.",
                                                    run.item->block.Label,
                                                    std::atan(run.slope()) * 180 / std::numbers::pi)
                  : 1;
}

// ---- measuring

template <class Work> void visitBorder(Segmentation& run, Work&& work) { // work(part, y, x)
    const Map<z16s> labels = run.labels();
    const z64s columns = labels.columns;
    run.forEachPixel([&](Part& part, z64s y, z64s x) {
        if (y < 1 || x < 1 || y >= labels.rows - 1 || x >= columns - 1) return;
        const z16s* const label = &labels.at(y, x);
        const z64s around[] = {-columns - 1, -columns, -columns + 1, -1, 1,
                               columns - 1,  columns,  columns + 1};
        if (!std::all_of(std::begin(around), std::end(around),
                         [&](z64s step) { return label[step] == *label; }))
            work(part, y, x);
    });
}

// The moments of a part that is as wide as long don't tell how it is turned: its smallest box does.
zResult turnSquares(Segmentation& run) {
    constexpr z64s turns = 90; // one for each degree
    struct Extent {
        z32f left, right, low, high;
    };
    const z64f pitch = run.rowPitch();
    Buffer<z64s> first;
    Buffer<Extent> extents;
    TRY(first.allocate(run.parts.size() + 1));
    for (z64s i = 0; i < run.parts.size(); ++i)
        first[i + 1] = first[i] + (run.parts[i].isSquare() ? turns : 0);
    TRY(extents.allocate(first[run.parts.size()]));
    z64f cosines[turns], sines[turns];
    for (z64s i = 0; i < turns; ++i) {
        cosines[i] = std::cos(z64f(i) * std::numbers::pi / 180);
        sines[i] = std::sin(z64f(i) * std::numbers::pi / 180);
    }
    visitBorder(run, [&](Part& part, z64s y, z64s x) {
        if (!part.isSquare()) return;
        Extent* const extent = &extents[first[&part - run.parts.data()]];
        const z64f u = z64f(x) - part.centreX, v = z64f(y) * pitch - part.centreY;
        for (z64s i = 0; i < turns; ++i) {
            const z32f along = z32f(cosines[i] * u + sines[i] * v),
                       across = z32f(cosines[i] * v - sines[i] * u);
            extent[i] = {std::min(extent[i].left, along), std::max(extent[i].right, along),
                         std::min(extent[i].low, across), std::max(extent[i].high, across)};
        }
    });
    for (z64s i = 0; i < run.parts.size(); ++i) {
        Part& part = run.parts[i];
        if (!part.isSquare()) continue;
        const auto areaOf = [](const Extent& e) { return (e.right - e.left) * (e.high - e.low); };
        const Extent* const begin = &extents[first[i]];
        const Extent* const best = std::min_element(
            begin, begin + turns, [&](const Extent& a, const Extent& b) { return areaOf(a) < areaOf(b); });
        const bool isAcross = best->high - best->low > best->right - best->left;
        part.turnBox(z64f(best - begin + (isAcross ? turns : 0)) * std::numbers::pi / 180);
    }
    return 1;
}

// Takes off the ends of the box where only a few pixels stick out.
zResult trimBoxes(Segmentation& run) {
    const z64f pitch = run.rowPitch();
    Buffer<z64s> first; // of each part's counts along the major axis, then of those across it
    Buffer<z32s> counts;
    TRY(first.allocate(2 * run.parts.size() + 1));
    for (z64s i = 0; i < run.parts.size(); ++i) {
        const Part& part = run.parts[i];
        first[2 * i + 1] = first[2 * i] + z64s(part.right - part.left) + 1;
        first[2 * i + 2] = first[2 * i + 1] + z64s(part.high - part.low) + 1;
    }
    TRY(counts.allocate(first[2 * run.parts.size()]));
    run.forEachPixel([&](Part& part, z64s row, z64s column) {
        const zPoint64f place = part.placeOf(z64f(column), z64f(row) * pitch);
        const z64s* const start = &first[2 * (&part - run.parts.data())];
        ++counts[start[0] + z64s(place.x - part.left)];
        ++counts[start[1] + z64s(place.y - part.low)];
    });
    const auto trim = [&](z64s from, z64s end, z64f& low, z64f& high) {
        const z64s most = (end - from) / 10;
        const z32s enough = *std::max_element(&counts[from], counts.data() + end) / 12;
        for (z64s i = 0; i < most && counts[from + i] < enough; ++i) low += 1;
        for (z64s i = 0; i < most && counts[end - 1 - i] < enough; ++i) high -= 1;
    };
    for (z64s i = 0; i < run.parts.size(); ++i) {
        Part& part = run.parts[i];
        trim(first[2 * i], first[2 * i + 1], part.left, part.right);
        trim(first[2 * i + 1], first[2 * i + 2], part.low, part.high);
    }
    return 1;
}

zResult measureTops(Segmentation& run) {
    constexpr z64f share = 0.995;
    z64s total = 0;
    for (Part& part : run.parts) {
        part.firstHeight = total;
        total += z64s(part.counted);
        part.counted = 0;
    }
    Buffer<z32s> all;
    TRY(all.allocate(total));
    const Map<z32s> heights = run.heights();
    run.forEachPixel([&](Part& part, z64s y, z64s x) {
        const z32s height = heights.at(y, x);
        if (height != 0) all[part.firstHeight + z64s(part.counted)] = height, part.counted += 1;
    });
    for (Part& part : run.parts) {
        if (part.counted < 1) continue;
        z32s* const first = &all[part.firstHeight];
        z32s* const top = first + z64s((part.counted - 1) * share);
        std::nth_element(first, top, first + z64s(part.counted));
        part.top = *top;
    }
    return 1;
}

zResult measureParts(Segmentation& run) {
    const z64f pitch = run.rowPitch();
    const Map<z32s> heights = run.heights();
    run.forEachPixel([&](Part& part, z64s row, z64s column) {
        const z64f x = z64f(column), y = z64f(row) * pitch, height = heights.at(row, column);
        part.pixels += 1;
        part.x += x;
        part.y += y;
        part.xx += x * x;
        part.xy += x * y;
        part.yy += y * y;
        part.heights += height;
        part.counted += height != 0; // filled holes have none
    });
    for (Part& part : run.parts) part.findEllipse();
    TRY(turnSquares(run));
    run.forEachPixel([&](Part& part, z64s row, z64s column) {
        const zPoint64f place = part.placeOf(z64f(column), z64f(row) * pitch);
        part.left = std::min(part.left, place.x);
        part.right = std::max(part.right, place.x);
        part.low = std::min(part.low, place.y);
        part.high = std::max(part.high, place.y);
    });
    TRY(trimBoxes(run));
    return measureTops(run);
}

// Where a side of the surface shows ground, it ends with the field of view, and a part that lies there with
// it. Without ground it may as well end with the part.
zResult findCutParts(Segmentation& run) {
    constexpr z32s band = 2;         // pixels
    constexpr z64s leastGround = 10; // one in as many of them
    const Map<z16s> labels = run.labels(), mask = run.mask();
    const MapRegion seen = measuredPart(mask, {0, 0, z32s(mask.columns), z32s(mask.rows)});
    if (seen.width() < band || seen.height() < band) return 1;
    Buffer<z32s> counts;
    const auto lookAt = [&](const MapRegion& side) -> zResult {
        z64s ground = 0;
        TRY(counts.allocate(run.parts.size()));
        for (z64s y = side.y0; y < side.y1; ++y)
            for (z64s x = side.x0; x < side.x1; ++x)
                if (const z16s label = labels.at(y, x); label > 0)
                    ++counts[label - 1];
                else
                    ground += mask.at(y, x) > 0;
        if (leastGround * ground < side.width() * side.height()) return 1;
        for (z64s i = 0; i < run.parts.size(); ++i) run.parts[i].isCut |= counts[i] > 2 * band;
        return 1;
    };
    TRY(lookAt({seen.x0, seen.y0, seen.x0 + band, seen.y1}));
    TRY(lookAt({seen.x1 - band, seen.y0, seen.x1, seen.y1}));
    TRY(lookAt({seen.x0, seen.y0, seen.x1, seen.y0 + band}));
    return lookAt({seen.x0, seen.y1 - band, seen.x1, seen.y1});
}

// Whoever has moved the table since the heights were set to 0 on it gets wrong volumes, or no parts.
zResult tellTableHeight(const Segmentation& run) {
    constexpr z64f tolerated = 0.02; // of the lowest part
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(run.item);
    const z64f lowest = segmentationItem::offsetHeight.in(run.item->block);
    if (std::abs(run.tableHeight) <= tolerated * std::abs(lowest) || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "\"%s\": the table lies at %.2f mm, but the heights of parts count from 0.", run.item->block.Label,
        run.tableHeight);
}

// A face that lies at the limit counts here and there, as noise has it. So does the line where a slope
// crosses it, but that fills no tile.
zResult tellTornFaces(const Segmentation& run, z32s lowest, z64f fewestPixels) {
    const Map<z32s> heights = run.heights();
    const Map<z16s> mask = run.mask();
    constexpr z64s side = 16, fewest = 24; // of a tile, and of its pixels
    const z64f steep = run.scale.x / run.scale.z;
    const auto tornIn = [&](z64s row, z64s column) {
        z64s torn = 0;
        for (z64s y = row; y < std::min(row + side, heights.rows); ++y)
            for (z64s x = std::max<z64s>(column, 1); x < std::min(column + side, heights.columns - 1); ++x) {
                const z32s* const own = &heights.at(y, x);
                const bool isHigh = *own >= lowest;
                if (isHigh == (own[-1] >= lowest) || isHigh == (own[1] >= lowest)) continue;
                const z16s* const seen = &mask.at(y, x);
                torn += seen[-1] > 0 && seen[0] > 0 && seen[1] > 0 &&
                        std::abs(z64f(own[-1]) - *own) < steep && std::abs(z64f(own[1]) - *own) < steep;
            }
        return torn;
    };
    z64s torn = 0;
    TRY(sumInBands(run.queue, (heights.rows + side - 1) / side, torn, [&](z64s begin, z64s end, z64s& sum) {
        for (z64s row = begin * side; row < end * side; row += side)
            for (z64s column = 0; column < heights.columns; column += side)
                if (const z64s count = tornIn(row, column); count >= fewest) sum += count;
    }));
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(run.item);
    if (8 * z64f(torn) <= std::max(fewestPixels, 100.0) || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "\"%s\": a face lies just at the height of %.2f mm from which parts count. Only pieces of it count.",
        run.item->block.Label, segmentationItem::offsetHeight.in(run.item->block));
}

// A rib across a casting looks like a bar between two others.
zResult tellPieces(const Segmentation& run, z32s leaning) {
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(run.item);
    if (leaning == 0 || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "\"%s\": %d of %d parts touch others at a step along much of their outline. They may be pieces of "
        "one part.",
        run.item->block.Label, leaning, z32s(run.parts.size()));
}

zResult tellCutParts(const Segmentation& run) {
    const z64s count = std::ranges::count(run.parts, true, &Part::isCut);
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(run.item);
    if (count == 0 || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "\"%s\": %d of %d parts lie partly outside of the surface and have "
        "no size.",
        run.item->block.Label, z32s(count), z32s(run.parts.size()));
}

// ---- contours: a radius for each of many directions from the centre

struct Ray {
    z64f weight = 0, radius = 0;
};

// Adds the border pixels to the rays near them.
void collectBorder(Segmentation& run, const Buffer<z64s>& firstRay, Buffer<Ray>& rays) {
    const z64f pitch = run.rowPitch();
    visitBorder(run, [&](Part& part, z64s y, z64s x) {
        const z64s index = &part - run.parts.data(), first = firstRay[index],
                   count = firstRay[index + 1] - first;
        const z64f u = z64f(x) - part.centreX, v = z64f(y) * pitch - part.centreY,
                   distance = std::hypot(u, v);
        const z64f direction = std::atan2(v, u);
        if (count < 3 || distance < part.ellipseRadius(direction) / 2) return; // in a hole
        const z64f place = direction / (2 * std::numbers::pi) * z64f(count) + z64f(count);
        const z64s reach = z64s(z64f(count) / std::numbers::pi / (distance + 0.1) + 1);
        for (z64s i = z64s(place) - reach; i <= z64s(place) + reach; ++i) {
            const z64f away = z64f(i) - place, weight = 1 / (1 + 4 * away * away);
            Ray& ray = rays[first + (i % count + count) % count];
            ray.weight += weight;
            ray.radius += weight * distance;
        }
    });
}

// Makes the contour, in pixels with the radius as z: the ellipse, or the border smoothed `passes` times.
zResult makeContour(const Segmentation& run, const Part& part, Ray* rays, z64s count, bool isRefined,
                    z32s passes, Owned<zArray1>& contour) {
    const auto directionOf = [=](z64s i) { return 2 * std::numbers::pi * z64f(i) / z64f(count); };
    Buffer<z64f> radii, old; // how far the border lies outside of the ellipse
    TRY(radii.allocate(count));
    TRY(old.allocate(count));
    if (isRefined) {
        z64s last = count - 1;
        while (last > 0 && rays[last].weight <= 0) --last;
        for (z64s i = 0; i < count; ++i) {
            if (rays[i].weight > 0) last = i;
            if (rays[last].weight > 0)
                radii[i] = rays[last].radius / rays[last].weight - part.ellipseRadius(directionOf(last));
        }
        for (z32s pass = 0; pass < 2 * passes; ++pass) {
            std::swap(radii, old);
            for (z64s i = 0; i < count; ++i)
                radii[i] = (old[(i + count - 1) % count] + old[i] + old[(i + 1) % count]) / 3;
        }
    }
    TRY(makeArray<zPoint3d32f>(contour, count));
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(contour.get());
    for (z64s i = 0; i < count; ++i) {
        const z64f direction = directionOf(i), radius = radii[i] + part.ellipseRadius(direction);
        const z64f x = part.centreX + radius * std::cos(direction),
                   y = (part.centreY + radius * std::sin(direction)) / run.rowPitch();
        points[i] = {z32f(std::clamp(x, 0.0, z64f(run.labels().columns - 1))),
                     z32f(std::clamp(y, 0.0, z64f(run.labels().rows - 1))), z32f(radius)};
    }
    return 1;
}

// ---- results

zResult addItem(RvoElement* element, RvoElementItem* parent, const char* name, z32s number, z32s type,
                RvoElementItem** item) {
    char label[64];
    TRY(RVOElemUtilities_SetItemLabel(RvoElementItem_Label(parent), name, label, sizeof label, number));
    TRY(RvoElement_AddElementItem(element, item, label, type));
    TRY(RvoElementItem_SetDynamic(*item, 1));
    (*item)->block.SensorIndex = parent->block.SensorIndex;
    return RvoElementItem_SetItemUsed(*item, 1);
}

zResult addVolume(const Segmentation& run, const Part& part, RvoElement* element, Owned<zArray1>& contour) {
    const zPoint3d64f &scale = run.scale, &offset = run.offset;
    const z64f degrees = part.angle * 180 / std::numbers::pi, pixelArea = scale.x * scale.y;
    const z8u display = run.item->block.DisplayMode;
    RvoElementItem* volume = nullptr;
    TRY(addItem(element, run.item, "Volume", RvoElementItem_RefItemCount(run.item) + 1, RvoItemType_Volume,
                &volume));
    volume->block.Coordinate = {
        .X = part.centreX * scale.x + offset.x,
        .Y = part.centreY * scale.x + offset.y,
        .A = part.pixels * pixelArea,
        .B = part.counted > 0 ? part.heights / part.counted * part.pixels * pixelArea * scale.z : 0,
        .C = degrees};
    volume->block.Dimension = {part.major * scale.x, part.minor * scale.x, part.top * scale.z};
    TRY(RvoElementItem_SetMeasureStatus(volume, !part.isCut));
    if (contour) {
        TRY(RvoElementItem_SetProfileData(volume, contour.release(), RvoItemDataType_zPoint3d32f));
        if (display == RvoDisplayMode_Outline || display == RvoDisplayMode_Profile) {
            TRY(RvoElementItem_CreateContourFromProfile(volume, &scale, &offset,
                                                        display == RvoDisplayMode_Outline ? 10 : 1));
            volume->block.DisplayMode = display;
        }
    }
    TRY(RvoElementItem_AddChildItem(run.item, volume));

    RvoElementItem* region = nullptr;
    TRY(addItem(element, volume, "Region", 0, RvoItemType_Region, &region));
    TRY(RvoElementItem_SetCommand(region, RvoCommand_RegionAround));
    const z64f along = (part.left + part.right) / 2, across = (part.low + part.high) / 2;
    region->block.Coordinate = {
        .X = (part.centreX + part.cosine * along - part.sine * across) * scale.x + offset.x,
        .Y = (part.centreY + part.sine * along + part.cosine * across) * scale.x + offset.y,
        .Z = offset.z,
        .C = part.boxAngle * 180 / std::numbers::pi};
    region->block.Dimension = {(part.right - part.left + 1) * scale.x, (part.high - part.low + 1) * scale.x,
                               part.top * scale.z};
    TRY(RvoElementItem_SetMeasureStatus(region, 1));
    TRY(RvoElementItem_AddChildItem(volume, region));
    TRY(RvoElementItem_SetRefItemCount(volume, 1));
    if (display == RvoDisplayMode_Region) {
        region->block.DisplayMode = RvoDisplayMode_Region;
        TRY(RvoElementItem_CreateRegionRectangle(region));
    }
    return RvoElementItem_SetRefItemCount(run.item, z32s(referencesOf(*run.item).count));
}

zResult writeVolumes(Segmentation& run, RvoElement* element) {
    const RvoElementItemParams& block = run.item->block;
    const z32s passes =
        toInt32(std::clamp(segmentationItem::smoothing.in(block) / run.scale.x / 2 + 1, 0.0, 500.0));
    Buffer<z64s> firstRay;
    TRY(firstRay.allocate(run.parts.size() + 1));
    for (z64s i = 0; i < run.parts.size(); ++i) {
        const Part& part = run.parts[i];
        firstRay[i + 1] = firstRay[i] + z64s(part.minor * std::numbers::pi + (part.major - part.minor) * 2);
    }
    Buffer<Ray> rays;
    TRY(rays.allocate(firstRay[run.parts.size()] + 1));
    if (segmentationItem::followsBorder.in(block)) collectBorder(run, firstRay, rays);
    for (z64s i = 0; i < run.parts.size(); ++i) {
        Owned<zArray1> contour;
        const z64s count = firstRay[i + 1] - firstRay[i];
        if (count >= 3)
            TRY(makeContour(run, run.parts[i], &rays[firstRay[i]], count,
                            segmentationItem::followsBorder.in(block) != 0, passes, contour));
        TRY(addVolume(run, run.parts[i], element, contour));
    }
    return 1;
}

// The first output shows which part each pixel belongs to, if it has that mode.
zResult writeIndexes(const Segmentation& run) {
    if (!RVOElementSurfaceData_SurfaceOutEnabled(run.surface, 0) ||
        RVOElementSurfaceData_SurfaceOutMode(run.surface, 0) != RvoSurfaceOutputType_Mask)
        return 1;
    const Map<z16s> output = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(run.surface, 0)),
                    labels = run.labels();
    if (output.rows != labels.rows || output.columns != labels.columns) return 1;
    std::transform(labels.data, labels.data + labels.count(), output.data,
                   [](z16s label) { return label > 0 ? z16s(label - 1) : noHeight; });
    return 1;
}

// The job's heights stay as they came, for the tools behind this one.
zResult writeMask(Segmentation& run) {
    const z16s first = firstLabelFor(*run.item, z32s(run.parts.size()));
    const Map<z16s> labels = run.labels(), mask = run.mask();
    TRY(runInBands(run.queue, labels.count(), [&](z64s i) {
        if (labels.data[i] > 0) mask.data[i] = z16s(first - 1 + labels.data[i]);
    }));
    return RVOElementSurfaceData_SetMaskMap(run.surface, run.maskMap.release());
}

zResult runSegmentation(Segmentation& run, RvoElement* element) {
    const RvoElementItemParams& block = run.item->block;
    bool exists = false;
    TRY(RvoElementItem_SetRefItemCount(run.item, 0));
    TRY(takeMaps(run, exists));
    if (!exists) return 1;
    const Map<z16s> seen = run.mask();
    const bool isEmpty = std::find(seen.data, seen.data + seen.count(), 1) == seen.data + seen.count();
    TRY(RvoElementItem_SetMeasureStatus(run.item, !isEmpty)); // also when there is no part
    const z64f fewest = segmentationItem::minimumArea.in(block) / run.scale.x / run.scale.y;
    const PartSearch search = {.lowest = clampToInt32(segmentationItem::offsetHeight.in(block) / run.scale.z),
                               .furrowGain = segmentationItem::jumpGain.in(block),
                               .stepGain = segmentationItem::peakGain.in(block),
                               .fewestPixels = toInt64(std::clamp(fewest, 0.0, 1e18)),
                               .mostParts = highestLabel - 11,
                               .scale = run.scale};
    z32s count = 0;
    TRY(levelTable(run, search.lowest));
    TRY(tellTornFaces(run, search.lowest, fewest));
    TRY(findParts(run.queue, run.heightMap, run.mask(), search, run.labels(), &count));
    z32s leaning = 0;
    TRY(joinEnclosedParts(run.queue, run.heights(), toInt64(8 * run.scale.x / run.scale.z), run.labels(),
                          count, leaning));
    TRY(run.parts.allocate(count));
    std::fill(run.parts.begin(), run.parts.end(), Part{});
    TRY(leaveOutSides(run.heights(), run.lean, run.scale, count, run.labels()));
    TRY(measureParts(run));
    if (isSeenFromAside(run) || (run.isHighUp && run.parts.empty())) {
        TRY(refuseLean(run));
        return writeIndexes(run);
    }
    TRY(writeIndexes(run));
    TRY(findCutParts(run));
    TRY(tellTableHeight(run));
    TRY(tellPieces(run, leaning));
    TRY(tellCutParts(run));
    if (element) TRY(writeVolumes(run, element));
    return writeMask(run);
}

}

zResult RvoGeomSegment_Construct(RvoGeomSegment** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}
zResult RvoGeomSegment_VInitClone(RvoGeomSegment*, RvoGeomSegment*, zAlloc*) { return zFailure_CannotClone; }
z64s RvoGeomSegment_VSize(RvoGeomSegment*) { return sizeof(RvoGeomSegment); }

zResult RvoGeomSegment_RunVolumeDetection(RvoGeomSegment* tool, RvoElement* element, RvoElementItem* item) {
    CHECK(tool);
    CHECK(item);
    Segmentation run{.item = item};
    return runSegmentation(run, element);
}
