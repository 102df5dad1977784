/*
 * Spreads labels through connected pixels, numbers regions or keeps the largest ones, grows values
 * into neighbouring pixels, and narrows a range of heights by percentages. Labels spread in place
 * by sweeps along a row that also look at one neighbouring row; going through the rows upwards and
 * then downwards carries the highest positive label through a region, as far as the number of
 * passes allows. Numbering then uses the labels as indexes into an array of counts. Separate
 * regions therefore need different labels beforehand, and only labels below the number of pixels
 * take part.
 */
#include "Utilities/Maps/RvoGeomSegment.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/ConnectedAreas.h"

#include <algorithm>

// ---- spreading labels

namespace {

// A sweep goes along a row in steps of 1 or -1. Each pixel looks at the one before it and at the two beside
// these in the neighbouring row.

enum class Spread { Positive, Both };

// Which pixels may link: all of them, or those of one class.
struct AllLinked {
    // Has the same members as ClassLinked but constant answers, so that one sweep template serves
    // both without reading any classes.
    AllLinked rows(z64s, z64s) const { return *this; }
    bool leavesOut(z64s) const { return false; }
    bool inRow(z64s, z64s) const { return true; }
    bool toBeside(z64s, z64s) const { return true; }
};
// Links pixels of equal class only. The two row pointers are null until rows() returns a copy set
// to a pair of rows, and the tests below need that copy. Without withZero, pixels of class 0 keep
// their label.
template <class Class> struct ClassLinked {
    const Class* data;
    z64s columns;
    bool withZero;
    const Class *row = nullptr, *beside = nullptr;

    ClassLinked rows(z64s y, z64s other) const {
        return {data, columns, withZero, data + y * columns, data + other * columns};
    }
    bool leavesOut(z64s x) const { return !withZero && !row[x]; }
    bool inRow(z64s x, z64s other) const { return row[x] == row[other]; }
    bool toBeside(z64s x, z64s other) const { return row[x] == beside[other]; }
};

// The pixels from `first` to before `end`, of which the first one follows the column `before`. What a pixel
// takes from the one before it is that label, limited to a range; only this step has to wait for the last
// pixel.
template <Spread spread, class Linked>
void sweep(z32s* row, const z32s* beside, const Linked& links, z64s before, z64s first, z64s end, z64s step) {
    // The pixel at `before` is read but never changed here. A label of 0 stays 0, so background
    // stops the spreading. A pixel of 5 with 9 before it, 0 beside it and 7 diagonally becomes 9;
    // with Spread::Both, -3 next to -8 becomes -8, while positive neighbours can't win the
    // minimum.
    z32s last = row[before];
    for (z64s x = first; x != end; before = x, x += step) {
        const z32s own = row[x];
        // A neighbour that may not link is replaced by the pixel's own label, which changes
        // nothing in the maximum or minimum below.
        const z32s across = links.toBeside(x, x) ? beside[x] : own;
        const z32s diagonal = links.toBeside(x, before) ? beside[before] : own;
        const z32s linked = links.inRow(x, before) ? last : own;
        if (links.leavesOut(x))
            last = own;
        else if (own > 0)
            last = std::max(linked, std::max(own, std::max(across, diagonal)));
        else if (spread == Spread::Both && own < 0)
            last = std::min(linked, std::min(own, std::min(across, diagonal)));
        else
            last = own;
        row[x] = last;
    }
}

// The two sweeps along a row, from the right and from the left, between the columns x0 and x1.
template <Spread spread, class Linked>
void sweepBothWays(const Map<z32s>& labels, const Linked& links, z64s y, z64s other, z64s x0, z64s x1) {
    const Linked rows = links.rows(y, other);
    // Column x1 - 1 only starts this sweep and is updated by the second one; column x0 is the
    // other way round. Together they cover the whole row.
    sweep<spread>(labels.row(y), labels.row(other), rows, x1 - 1, x1 - 2, x0 - 1, -1);
    sweep<spread>(labels.row(y), labels.row(other), rows, x0, x0 + 1, x1, 1);
}

template <Spread spread, class Linked>
zResult linkWindow(const Map<z32s>& labels, const Linked& links, z64s x0, z64s y0, z64s x1, z64s y1,
                   z32s passes) {
    // The end columns and rows are exclusive and aren't clipped, so the window has to lie inside
    // the map. A window with fewer than two rows or columns stays as it is and still counts as
    // success.
    if (x1 - x0 < 2 || y1 - y0 < 2) return 1;
    for (z32s pass = 0; pass < passes; ++pass) {
        // Each row reads the one below after that has been updated, so a label can climb the whole
        // window in one pass; the next loop brings labels down in the same way. Winding regions,
        // where a label has to turn back several times, need more passes.
        for (z64s y = y1 - 2; y >= y0; --y) sweepBothWays<spread>(labels, links, y, y + 1, x0, x1);
        for (z64s y = y0 + 1; y < y1; ++y) sweepBothWays<spread>(labels, links, y, y - 1, x0, x1);
    }
    return 1;
}

}

zResult RvoGeomCommon_LinkSegmentMap(zArray2* labels, z32s x0, z32s y0, z32s x1, z32s y1, z32s passes,
                                     z32s negatives) {
    const Map<z32s> map = mapOf<z32s>(labels);
    if (!map) return zFailure_BadArgument;
    return negatives ? linkWindow<Spread::Both>(map, AllLinked{}, x0, y0, x1, y1, passes)
                     : linkWindow<Spread::Positive>(map, AllLinked{}, x0, y0, x1, y1, passes);
}

zResult RvoGeomCommon_LinkMaskSegmentMap(zArray2* labels, const zArray2* mask, z32s x0, z32s y0, z32s x1,
                                         z32s y1, z32s passes, z32s withUnmasked) {
    const Map<z32s> map = mapOf<z32s>(labels);
    const Map<z16s> masks = mapOf<z16s>(mask);
    // Classes are looked up with the column and row of the label, hence the equal sizes.
    if (!map || masks.rows != map.rows || masks.columns != map.columns) return zFailure_BadArgument;
    const ClassLinked<z16s> links{masks.data, masks.columns, withUnmasked != 0};
    return linkWindow<Spread::Both>(map, links, x0, y0, x1, y1, passes);
}

zResult RvoGeomCommon_LinkCirclarMapX(zArray2* labels, z32s y0, z32s y1, z32s passes) {
    const Map<z32s> map = mapOf<z32s>(labels);
    if (!map) return zFailure_BadArgument;
    const z64s width = map.columns;
    const auto link = [&](z64s y, z64s other) {
        z32s *row = map.row(y), *beside = map.row(other);
        sweep<Spread::Positive>(row, beside, AllLinked{}, width - 1, width - 2, -1, -1);
        // Begins at column 0 with the last column as the pixel before it. This is where labels
        // cross the seam.
        sweep<Spread::Positive>(row, beside, AllLinked{}, width - 1, 0, width, 1);
    };
    // Without columns, the sweeps would read in front of the row.
    for (z32s pass = 0; pass < passes && width > 0; ++pass) {
        for (z64s y = y1 - 2; y >= y0; --y) link(y, y + 1);
        for (z64s y = y0 + 1; y < y1; ++y) link(y, y - 1);
    }
    return 1;
}

zResult RvoGeomCommon_LinkCirclarMapY(zArray2* labels, z32s x0, z32s x1, z32s passes) {
    const Map<z32s> map = mapOf<z32s>(labels);
    if (!map) return zFailure_BadArgument;
    // The columns aren't a circle here, and a strip narrower than two is left alone, as in
    // linkWindow.
    if (x1 - x0 < 2) return 1;
    const z64s height = map.rows;
    const auto link = [&](z64s y, z64s other) {
        sweepBothWays<Spread::Positive>(map, AllLinked{}, y, other, x0, x1);
    };
    for (z32s pass = 0; pass < passes && height > 0; ++pass) {
        // With 4 rows this visits 0, 3, 2, 1, 0, which look at the rows 1, 0, 3, 2, 1. Row 0 is
        // thus up to date when row 3 looks across the seam, and it takes part again at the end.
        for (z64s y = height; y >= 0; --y) link(y % height, (y + 1) % height); // row 0 first and last
        for (z64s y = 0; y < height; ++y) link(y, (y + height - 1) % height);
    }
    return 1;
}

// ---- numbering and selecting regions

namespace {

// Counts the pixels of each label from `first` to below the number of pixels.
void countLabels(const Items<z32s>& labels, z32s first, z32s* counts) {
    // Adds to the counts without clearing them. The label is the index, so `counts` needs one
    // entry for each pixel, and labels outside of the range are passed over.
    for (const z32s label : labels)
        if (label >= first && label < labels.count) ++counts[label];
}

}

z32s RvoGeomCommon_SegmentMap(zArray2* labels, zArray2* counts, const zArray2* classes, z32s passes) {
    const Map<z32s> map = mapOf<z32s>(labels);
    const Map<z8u> kinds = mapOf<z8u>(classes);
    if (!map || kinds.rows != map.rows || kinds.columns != map.columns) return zFailure_BadArgument;
    // Labels up to the number of pixels less one serve as indexes into the counts.
    if (itemsOf<z32s>(counts).count < map.count()) return zFailure_BadArgument;
    TRY(zArray2_Zero(counts));

    const z64s height = map.rows, width = map.columns;
    const ClassLinked<z8u> links{kinds.data, width, true};
    const auto fromRight = [&](z64s y, z64s other) {
        sweep<Spread::Positive>(map.row(y), map.row(other), links.rows(y, other), width - 1, width - 2, -1,
                                -1);
    };
    const auto fromLeft = [&](z64s y, z64s other) {
        sweep<Spread::Positive>(map.row(y), map.row(other), links.rows(y, other), 0, 1, width, 1);
    };
    for (z32s pass = 0; pass < passes; ++pass) {
        // All rows are swept from the right before any is swept from the left, unlike in
        // linkWindow. When the passes are too few to settle a region, this order affects how far
        // its labels get.
        for (z64s y = height - 2; y >= 0; --y) fromRight(y, y + 1);
        for (z64s y = height - 2; y >= 0; --y) fromLeft(y, y + 1);
        for (z64s y = 1; y < height; ++y) fromRight(y, y - 1);
        for (z64s y = 1; y < height; ++y) fromLeft(y, y - 1);
    }

    const Items<z32s> pixels = itemsOf<z32s>(labels);
    const Items<z32s> numbers = itemsOf<z32s>(counts);
    // Counting from 0 gives pixels with label 0 a segment number too.
    countLabels(pixels, 0, numbers.data);
    z32s segments = 0;
    // The counts turn into new numbers in place, so the caller gets these back instead of pixel
    // counts. If only the labels 3 and 7 occur, entry 3 becomes 0, entry 7 becomes 1, the others
    // -1, and the result is 2. The order of the labels is kept.
    for (z64s label = 0; label < pixels.count; ++label) numbers[label] = numbers[label] ? segments++ : -1;
    for (z32s& label : pixels)
        if (label >= 0 && label < pixels.count) label = numbers[label];
    return segments;
}

zResult RvoGeomCommon_FindMaxSegment(zArray2* map, z16s value, z16s replacement, z32s) {
    const Map<z16s> values = mapOf<z16s>(map);
    if (!values) return zFailure_BadArgument;
    ConnectedAreas areas;
    TRY(areas.find(values.rows, values.columns, [&](z64s y, z64s x) { return values.at(y, x) == value; }));
    z64s largest = -1, pixels = 1; // single ones are none
    // The strict comparison keeps the first of equally large areas. If all are single pixels,
    // `largest` stays -1 and every one of them is replaced below.
    for (z64s area = 0; area < areas.count(); ++area)
        if (areas.size(area) > pixels) largest = area, pixels = areas.size(area);
    areas.forEachStretch(0, values.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
        if (area != largest) std::fill(values.row(y) + begin, values.row(y) + end, replacement);
    });
    return 1;
}

// On entry `count` is the number of segments wanted, on return the number kept. The labels are
// spread first, so they have to be set before the call; afterwards the map holds only the new
// numbers and 0.
zResult RvoGeomCommon_FindMaxSegment32s(zArray2* labels, z32s firstLabel, z32s* count, z32s wrap) {
    const Items<z32s> pixels = itemsOf<z32s>(labels);
    if (!pixels.data || !count) return zFailure_BadArgument;
    const z32s width = z32s(zArray_Length(labels, 1)), height = z32s(zArray_Length(labels, 0));
    Buffer<z32s> numbers; // the pixels of each label, then its new number
    TRY(numbers.allocate(pixels.count));

    if (wrap == 1)
        RvoGeomCommon_LinkCirclarMapX(labels, 0, height, 2);
    else if (wrap == 2)
        RvoGeomCommon_LinkCirclarMapY(labels, 0, width, 2);
    else
        RvoGeomCommon_LinkSegmentMap(labels, 0, 0, width, height, 2, 0);
    // Label 0 is background and must not compete for the largest segment.
    countLabels(pixels, 1, numbers.data());

    struct Segment {
        z32s pixels, label;
    };
    Buffer<Segment> segments;
    const z32s most = numbers.empty() ? 0 : *std::max_element(numbers.begin(), numbers.end());
    // The bar rises with the largest segment: 8000000 pixels give 800, and below 5010000 it stays
    // at 500. A segment must have more pixels than this.
    const z32s threshold = std::max(most / 10000, 500);
    for (z64s label = 1; label < numbers.size(); ++label) {
        if (numbers[label] > threshold) TRY(segments.append({numbers[label], z32s(label)}));
        // From here on the entry means the new number, and -1 marks a segment that isn't kept.
        numbers[label] = -1;
    }

    // The largest ones first. The exchanges settle the order of equal ones, so no other sorting does; only
    // the wanted ones need their place.
    const z64s found = segments.size(), kept = std::clamp<z64s>(*count, 0, found);
    for (z64s i = 0; i < kept; ++i)
        for (z64s j = i + 1; j < found; ++j)
            if (segments[i].pixels < segments[j].pixels) std::swap(segments[i], segments[j]);
    // The largest one gets firstLabel: with firstLabel 1, three wanted and two found, the labels
    // are 1 and 2 and `count` becomes 2.
    for (z64s i = 0; i < kept; ++i) numbers[segments[i].label] = firstLabel + z32s(i);
    *count = z32s(kept);

    for (z32s& label : pixels) {
        const z32s number = label > width && label < pixels.count ? numbers[label] : -1;
        // A firstLabel of at least 1 keeps the chosen segments apart from the cleared pixels.
        label = number >= firstLabel ? number : 0;
    }
    return 1;
}

// ---- growing and shrinking

namespace {

// One pass. take(from, to) lets the pixel `to` take over its neighbour's value, if it is to.
template <class Take>
void growOnce(z64s rows, z64s columns, bool alongRows, bool acrossRows, const Take& take) {
    // Works in place, so each step sees what the step before has written, and a value can run
    // along a whole row, and from there over the rows below and above, in a single pass. What
    // arrives from another row spreads sideways only in the next pass, because a row's own steps
    // come first.
    for (z64s y = 0; y < rows; ++y) {
        const z64s row = y * columns;
        if (alongRows) {
            for (z64s i = row + 1; i < row + columns; ++i) take(i, i - 1);
            for (z64s i = row + columns - 2; i >= row; --i) take(i, i + 1);
        }
        if (acrossRows && y > 0)
            for (z64s i = row; i < row + columns; ++i) take(i, i - columns);
    }
    if (!acrossRows) return;
    for (z64s y = rows - 2; y >= 0; --y)
        for (z64s i = y * columns; i < (y + 1) * columns; ++i) take(i, i + columns);
}

}

zResult RvoGeomCommon_ExpandSegment(zArray2* map, z16s grow, z16s target, z32s passes) {
    const Map<z16s> pixels = mapOf<z16s>(map);
    if (!pixels) return zFailure_BadArgument;
    z16s* const p = pixels.data;
    // Only pixels of `target` change, so all other values act as walls: with grow 1 and target 0,
    // a map of the single row 1 0 0 5 0 becomes 1 1 1 5 0.
    for (z32s pass = 0; pass < passes; ++pass)
        growOnce(pixels.rows, pixels.columns, true, true,
                 [=](z64s from, z64s to) { p[to] = p[to] == target && p[from] == grow ? grow : p[to]; });
    return 1;
}

zResult RvoGeomCommon_ShrinkWeightMap(zArray2* weights, z32s threshold, z32s passesX, z32s passesY) {
    const Map<z32s> pixels = mapOf<z32s>(weights);
    if (!pixels) return zFailure_BadArgument;
    z32s* const p = pixels.data;
    // Both directions share the passes: passesX 3 and passesY 1 work both ways in the first pass
    // and along the rows alone in the other two.
    for (z32s pass = 0; pass < std::max(passesX, passesY); ++pass)
        growOnce(pixels.rows, pixels.columns, pass < passesX, pass < passesY, [=](z64s from, z64s to) {
            p[to] = p[to] >= threshold && p[from] < threshold ? p[from] : p[to];
        });
    return 1;
}

zResult RvoGeomCommon_ExpandHeightIndexMask32f(zArray2* heights, zArray2* indexes, zArray2* mask, z32f limit,
                                               z32s passes) {
    const Map<z32f> height = mapOf<z32f>(heights);
    const Items<z32s> index = itemsOf<z32s>(indexes);
    const Items<z16s> masks = itemsOf<z16s>(mask);
    if (!height || index.count < height.count() || masks.count < height.count()) return zFailure_BadArgument;
    z32f* const h = height.data;
    z32s* const v = index.data;
    z16s* const m = masks.data;
    for (z32s pass = 0; pass < passes; ++pass)
        growOnce(height.rows, height.columns, true, true, [=](z64s from, z64s to) {
            // Decided once, before the height and index that it depends on are overwritten, so
            // that all three maps take the same neighbour. An indexed pixel fills one without an
            // index, or covers one that is lower by more than the limit: with limit 0.5, 2.0
            // replaces 1.4 but not 1.6.
            const bool takes = v[from] > 0 && (v[to] <= 0 || h[from] - h[to] > limit);
            h[to] = takes ? h[from] : h[to];
            v[to] = takes ? v[from] : v[to];
            m[to] = takes ? m[from] : m[to];
        });
    return 1;
}

// ---- a range of heights

zResult RvoGeomCommon_FindHeightmapNewLimit(const zArray2* heights, const zArray2* mask, z16s maskValue,
                                            z32s* low, z32s* high, z64f lowPercentage, z64f highPercentage) {
    const Items<z32s> values = itemsOf<z32s>(heights);
    const Items<z16s> masks = itemsOf<z16s>(mask);
    if (!low || !high || masks.count < values.count) return zFailure_BadArgument;
    z64s lowest = *low, highest = *high;
    // A range at least 2 wide on entry is used as given; otherwise it comes from the heights whose
    // mask matches.
    if (highest - lowest < 2) {
        z32s least = std::numeric_limits<z32s>::max(), most = std::numeric_limits<z32s>::min();
        for (z64s i = 0; i < values.count; ++i) {
            least = std::min(least, masks[i] == maskValue ? values[i] : least);
            most = std::max(most, masks[i] == maskValue ? values[i] : most);
        }
        if (least > most) return 1; // there is no such height
        lowest = least;
        highest = most;
    }

    // A range of 20000 gets 5000 bins and scale 0.25, so a height 400 above the lowest falls into
    // bin 100. A range of 300 gets one bin for each height, and equal limits still get one bin.
    const z64s range = highest - lowest, bins = std::clamp<z64s>(range, 1, 5000);
    const z64f scale = range > bins ? z64f(bins) / z64f(range) : 1.0;
    Buffer<z32s> counts;
    TRY(counts.allocate(bins));
    for (z64s i = 0; i < values.count; ++i) {
        if (masks[i] != maskValue) continue;
        const z32s bin = toInt32(z64f(values[i] - lowest) * scale);
        // Leaves out heights beyond a given range. The highest height itself falls just behind the
        // last bin, unless the range is 0.
        if (bin >= 0 && bin < bins) ++counts[bin];
    }
    // Now each bin holds the number of heights up to and including it, as the search below needs.
    for (z64s bin = 1; bin < bins; ++bin) counts[bin] += counts[bin - 1];

    const z64f total = counts[bins - 1];
    const z32s lowCount = toInt32(total * lowPercentage / 100),
               highCount = toInt32(total * highPercentage / 100);
    z64s lowBin = 0, highBin = 0;
    // Finds the last bin still below the lower share and the last one not above the upper share.
    // Running counts of 10, 40, 90, 100 with 50 and 95 percent give the bins 1 and 2. Bin 0 is the
    // result when no later one qualifies.
    for (z64s bin = 1; bin < bins; ++bin) {
        if (counts[bin] < lowCount) lowBin = bin;
        if (counts[bin] <= highCount) highBin = bin;
    }
    *low = toInt32(z64f(lowBin) / scale + z64f(lowest));
    *high = toInt32(z64f(highBin) / scale + z64f(lowest));
    return 1;
}
