// What is done with a plane that was found in a height map.
#include "SurfaceGeometry/Planes/RvoSinglePlane.x.h"

#include "Filtering/RawHeights.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/LostLines.h"
#include "Utilities/Maps/RvoGeomSegment.h"

#include <algorithm>
#include <limits>

namespace {

constexpr z16s border = -1; // the mask of the trimmed border
constexpr z32s mostSimilar = 1 << 30;
constexpr z32s lowestHeight = std::numeric_limits<z32s>::min(),
               highestHeight = std::numeric_limits<z32s>::max();

// Pixels of the plane take over neighbours of similar height. Each sweep looks to one side.
class Growth {
public:
    Growth(const RvoSinglePlane* plane, z32s limit)
        : heights_(mapOf<z32s>(plane->heightMap)),
          mask_(mapOf<z16s>(plane->maskMap)),
          maskValue_(plane->maskValue),
          limit_(limit) {}

    zResult run(z32s passes) {
        TRY(seeds_.allocate(mask_.columns));
        for (z32s pass = 0; pass < passes; ++pass) {
            for (z64s y = 1; y < mask_.rows; ++y) growFrom(y, 1, -1);
            for (z64s y = mask_.rows - 2; y >= 0; --y) growFrom(y, 0, 1);
        }
        return 1;
    }

private:
    // Into the pixels beside those of a row from column `begin` on, and into the next row.
    void growFrom(z64s y, z64s begin, z64s side) {
        std::copy_n(mask_.row(y), mask_.columns, seeds_.data()); // what joins isn't a seed yet
        growInto(y, y, begin, side);
        growInto(y, y + side, begin, 0);
        growInto(y, y + side, begin, side);
    }
    void growInto(z64s y, z64s targetY, z64s begin, z64s side) {
        const z32s *heights = heights_.row(y), *others = heights_.row(targetY) + side;
        const z16s* seeds = seeds_.data();
        z16s* targets = mask_.row(targetY) + side;
        const z16s maskValue = maskValue_;
        const z32u reach = z32u(2 * limit_ - 1);
        for (z64s x = begin; x < mask_.columns - 1; ++x) {
            const bool isNear = z32u(heights[x]) - z32u(others[x]) + z32u(limit_ - 1) < reach;
            const bool joins = (seeds[x] == maskValue) & (targets[x] != 0) & isNear;
            targets[x] = joins ? maskValue : targets[x];
        }
    }

    Map<z32s> heights_;
    Map<z16s> mask_;
    z16s maskValue_;
    z32s limit_; // heights that differ by less are similar
    Buffer<z16s> seeds_;
};

// Marks the pixels without data that follow the border.
void trimRow(z16s* mask, z64s width) {
    mask[0] = mask[width - 1] = border;
    for (z64s x = 1; x < width && mask[x] == 0; ++x) mask[x] = border;
    for (z64s x = width - 2; x >= 0 && mask[x] == 0; --x) mask[x] = border;
}

// Continues the border into a row from the one beside it.
void trimFrom(const z16s* beside, z16s* mask, z64s width) {
    for (z64s x = 0; x < width; ++x) mask[x] = (mask[x] == 0) & (beside[x] < 0) ? border : mask[x];
}

// Of the heights, in steps.
z64f heightDeviation(const RvoSinglePlane* plane) {
    return plane->converted ? plane->deviation / (plane->scale.z * cosineOf(plane)) : plane->deviation;
}

// Replaces the heights and marks of the whole map. `change` gets the height above the plane and the mask.
struct Pixel {
    z32s height;
    z16s mask;
};
template <class Change> zResult subtract(const RvoSinglePlane* plane, Change&& change) {
    const Map<z32s> heights = mapOf<z32s>(plane->heightMap);
    const Map<z16s> mask = mapOf<z16s>(plane->maskMap);
    return runInBands(plane->jobQueue, mask.rows, [&](z64s y) {
        const z64f left = plane->plane.at(0, z64f(y)), slope = plane->plane.slopeX;
        z32s* row = heights.row(y);
        z16s* marks = mask.row(y);
        for (z32s x = 0; x < mask.columns; ++x) {
            const z32s above = clampToInt32(z64f(row[x]) - roundHeight(left + slope * x));
            const Pixel pixel = change(row[x], above, marks[x]);
            row[x] = pixel.height;
            marks[x] = pixel.mask;
        }
    });
}

}

zResult RvoSinglePlane_SearchMainSemiPlane(RvoSinglePlane* plane, zArray2* heightMap, zArray2* mask,
                                           z16s maskValue, z32s mode, z64f tolerance, z32s decisionRepeat,
                                           z32s fitRepeat, z64f factor) {
    CHECK(plane);
    plane->tolerance = tolerance;
    TRY(RvoSinglePlane_SetUpRegion(plane, heightMap, mask, mode, maskValue));
    TRY(RvoSinglePlane_CalHeightMapDecision(plane, decisionRepeat));
    TRY(RvoSinglePlane_CalHeightMap(plane, fitRepeat, factor));
    return RvoSinglePlane_ExpandSemiPlane(plane, 12, 5);
}

zResult RvoSinglePlane_AlignRegionMainPlane(RvoSinglePlane* plane, zArray2* heightMap, zArray2* mask,
                                            z16s maskValue, z32s mode, z32s align, z32s trim) {
    CHECK(plane);
    TRY(RvoSinglePlane_SetUpRegion(plane, heightMap, mask, mode, maskValue));
    TRY(RvoSinglePlane_CalHeightMapDecision(plane, 5));
    TRY(RvoSinglePlane_CalHeightMap(plane, 5, 5));
    if (trim) TRY(RvoSinglePlane_TrimBorderMaskmap(plane));
    if (align) TRY(RvoSinglePlane_AlignHeightmap(plane));
    return RvoSinglePlane_SetResults(plane, nullptr);
}

zResult RvoSinglePlane_ExpandSemiPlane(RvoSinglePlane* plane, z64f factor, z32s passes) {
    CHECK(plane);
    const z32s limit = std::min(clampToInt32(plane->deviation * factor), mostSimilar);
    return limit > 0 ? Growth(plane, limit).run(passes) : 1;
}

zResult RvoSinglePlane_TrimBorderMaskmap(RvoSinglePlane* plane) {
    CHECK(plane);
    const Map<z16s> mask = mapOf<z16s>(plane->maskMap);
    if (mask.count() == 0) return 1;
    std::fill_n(mask.row(0), mask.columns, border);
    std::fill_n(mask.row(mask.rows - 1), mask.columns, border);
    for (z64s y = 0; y < mask.rows; ++y) trimRow(mask.row(y), mask.columns);
    for (z64s y = 1; y < mask.rows; ++y) trimFrom(mask.row(y - 1), mask.row(y), mask.columns);
    for (z64s y = mask.rows - 2; y > 0; --y) trimFrom(mask.row(y + 1), mask.row(y), mask.columns);
    return 1;
}

zResult RvoSinglePlane_AlignHeightmap(RvoSinglePlane* plane) {
    CHECK(plane);
    if (!plane->success) return 1;
    const z16s maskValue = plane->maskValue;
    const z32s most = clampToInt32(heightDeviation(plane) * plane->outlierRate);
    const z32s low = plane->mode == RvoPlaneChoice_Bottom ? -most : lowestHeight,
               high = plane->mode == RvoPlaneChoice_Top ? most : highestHeight;
    return subtract(plane, [=](z32s height, z32s above, z16s mask) -> Pixel {
        if (mask < 0) return {0, maskValue};
        if (mask == 0) return {height, mask};
        if (above > high) return {high, maskValue};
        if (above < low) return {low, maskValue};
        return {above, mask};
    });
}

zResult RvoSinglePlane_SubtractPlane(RvoSinglePlane* plane, z64f lower, z64f upper) {
    CHECK(plane);
    if (!plane->success) return 1;
    // Limits within the noise, or of a single step, don't count.
    const z64f scale = plane->scale.z, noise = 5 * heightDeviation(plane) * scale;
    const z32s top = upper > noise ? clampToInt32(upper / scale) : 0;
    const z32s bottom = lower < -noise ? clampToInt32(lower / scale) : 0;
    const z32s high = top > 1 ? top : highestHeight, low = bottom < -1 ? bottom : lowestHeight;
    return subtract(plane, [=](z32s, z32s above, z16s mask) -> Pixel {
        return mask == 0 || above > high || above < low ? Pixel{0, 0} : Pixel{above, mask};
    });
}

// ---- the largest part. On glossy faces most pixels may be missing, and those that are left hardly touch.

namespace {

// How many missing pixels usually lie between two of the face: by its neighbours, as all else that is missing
// lies beside it.
z64s findUsualGap(const Map<z16s>& mask, z16s mark) {
    z64f missing = 0, seen = 0;
    for (z64s y = 0; y + 1 < mask.rows; ++y)
        for (z64s x = 0; x + 1 < mask.columns; ++x) {
            if (mask.at(y, x) != mark) continue;
            const z32s lost = (mask.at(y, x + 1) == 0) + (mask.at(y + 1, x) == 0);
            missing += lost, seen += 2 - lost;
        }
    constexpr z64f widest = 10; // pixels; where 80 % of a face are missing, it is 8
    return std::lround(std::min(2 * missing / std::max(seen, 1.0), widest));
}

// Marks the missing pixels between two with the mark that lie at most `widest` apart along a line.
void markBetween(const Map<z16s>& mask, z16s mark, z64s widest, const Map<z16s>& bridged) {
    const auto bridgeLine = [&](z64s first, z64s step, z64s count) {
        z64s last = -1;
        for (z64s i = 0; i < count; ++i) {
            const z16s own = mask.data[first + i * step];
            if (own == mark && last >= 0 && i - last - 1 <= widest)
                for (z64s gap = last + 1; gap < i; ++gap) bridged.data[first + gap * step] = mark;
            if (own) last = own == mark ? i : -1;
        }
    };
    for (z64s y = 0; y < mask.rows; ++y) bridgeLine(y * mask.columns, 1, mask.columns);
    for (z64s x = 0; x < mask.columns; ++x) bridgeLine(x, mask.columns, mask.rows);
}

}

zResult RvoSinglePlane_CheckSegment(RvoSinglePlane* plane) {
    CHECK(plane);
    constexpr z64s mostLostLines = 3; // side by side; between two plates there may be a gap as well
    if (!plane->useOneSegment || !plane->success) return 1;
    const Map<z16s> mask = mapOf<z16s>(plane->maskMap);
    const z16s mark = plane->maskValue;
    Owned<zArray2> made;
    TRY(makeMap<z16s>(made, mask.rows, mask.columns));
    TRY(zArray2_Assign(made, plane->maskMap));
    const Map<z16s> bridged = mapOf<z16s>(made);
    bridgeLostLines(bridged, mask, mostLostLines);
    if (const z64s gap = findUsualGap(mask, mark)) markBetween(mask, mark, gap, bridged);
    TRY(RvoGeomCommon_FindMaxSegment(made, mark, 0, 2));
    for (z64s i = 0; i < mask.count(); ++i)
        if (mask.data[i] == mark && bridged.data[i] != mark) mask.data[i] = plane->maxMask;
    return 1;
}
