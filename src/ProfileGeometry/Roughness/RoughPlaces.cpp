#include "ProfileGeometry/Roughness/RoughPlaces.h"

#include "Utilities/Median.h"

#include <cmath>

namespace {

constexpr z64f leastMean = 0.11; // of Sa, in places as large as the cut-off

struct Place {
    z64f pixels = 0;         // measured or not
    z64f count = 0, sum = 0; // of what was measured, and of how far it lies from the mean line
    z32f highest = 0, lowest = 0;
    z64f x = 0, y = 0; // of its middle, from 0 to 1 across the area
    z64f heights = 0;  // sum of how high it lies
    z64f squares = 0;  // of these heights

    z64f mean() const { return sum / count; }
    z64f height() const { return z64f(highest) - lowest; }
    z64f middle() const { return heights / count; }
    z64f deviation() const { return std::sqrt(std::max(squares / count - middle() * middle(), 0.0)); }
    bool isValley() const {
        constexpr z32f less = 0.5f;
        return highest < less * -lowest;
    }
    void add(const Place& other) {
        pixels += other.pixels;
        count += other.count;
        sum += other.sum;
        heights += other.heights;
        squares += other.squares;
        highest = std::max(highest, other.highest);
        lowest = std::min(lowest, other.lowest);
    }
};

Place measurePlace(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& region) {
    Place place = {.pixels = z64f(region.width() * region.height())};
    for (z64s y = region.y0; y < region.y1; ++y)
        for (z64s x = region.x0; x < region.x1; ++x) {
            if (!marks.at(y, x)) continue;
            const z32f height = heights.at(y, x);
            place.add({0, 1, std::abs(height), height, height, 0, 0, height, z64f(height) * height});
        }
    return place;
}

// Valleys that lie all over an area are texture, such as pores, and so is what is smooth between them.
class Spread {
public:
    void add(const Place& place, z64f weight) {
        sum_ += weight;
        x_ += weight * place.x, xx_ += weight * place.x * place.x;
        y_ += weight * place.y, yy_ += weight * place.y * place.y;
    }
    // The spread is a share of the area's length, squared: 1 / 12 when they lie evenly, more when they lie at
    // its ends.
    bool isEverywhere(z64f least = 0.055, z64f most = 0.14) const {
        if (!(sum_ > 0)) return false;
        const auto [smaller, larger] = std::minmax({variance(x_, xx_), variance(y_, yy_)});
        return smaller > least && larger < most;
    }

private:
    z64f variance(z64f sum, z64f squares) const { return squares / sum_ - sum * sum / sum_ / sum_; }

    z64f sum_ = 0, x_ = 0, y_ = 0, xx_ = 0, yy_ = 0;
};

// How much less the value of all places is without those where it is larger or smaller than chance makes it,
// which the other half of the places tells. Negative when it is more. Profiles have few places, which tell
// little of chance, and textures whose places differ more.
template <class Value>
zResult findExcess(const Buffer<Place>& places, bool isProfile, Value&& valueOf, z64f& excess) {
    constexpr z64f surelyMany = 8, leastSpread = 0.6; // of profiles: places, and deviations of one
    const z64f deviations =
        deviationFromMedian * (isProfile ? 3 * (1 + surelyMany / z64f(places.size())) : 2.5);
    Buffer<z64f> values;
    for (const Place& place : places) TRY(values.append(valueOf(place)));
    std::sort(values.begin(), values.end());
    const z64f usual = values[values.size() / 2], low = values[values.size() / 4],
               high = values[values.size() * 3 / 4];
    const z64f least = usual - deviations * (high - usual), most = usual + deviations * (usual - low);
    Spread valleys, smooth;
    for (const Place& place : places) {
        const z64f value = valueOf(place);
        if (value > most && place.isValley()) valleys.add(place, place.count * (value - usual));
        if (value < least) smooth.add(place, place.count * (usual - value));
    }
    const bool areValleysTexture = valleys.isEverywhere(), isSmoothTexture = smooth.isEverywhere();
    Place all, others;
    for (const Place& place : places) {
        const z64f value = valueOf(place);
        all.add(place);
        if (value > most ? areValleysTexture && place.isValley() : value >= least || isSmoothTexture)
            others.add(place);
    }
    excess = valueOf(all) > 0 ? 1 - valueOf(others) / valueOf(all) : 0;
    if (isProfile && std::abs(excess) * usual < leastSpread * deviationFromMedian * (high - low) / 2)
        excess = 0;
    return 1;
}

class PlaceGrid {
public:
    zResult measure(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                    const MapRegion& part, z64s rows, z64s columns) {
        rows_ = rows, columns_ = columns;
        TRY(places_.allocate(rows * columns));
        return runInBands(queue, rows, [&](z64s row) {
            for (z64s column = 0; column < columns; ++column)
                places_[row * columns + column] =
                    measurePlace(heights, marks,
                                 {z32s(part.x0 + column * part.width() / columns),
                                  z32s(part.y0 + row * part.height() / rows),
                                  z32s(part.x0 + (column + 1) * part.width() / columns),
                                  z32s(part.y0 + (row + 1) * part.height() / rows)});
        });
    }
    // So many of them in either direction make one.
    zResult join(z64s count, Buffer<Place>& joined) const {
        constexpr z64f leastMeasured = 0.25;
        joined.clear();
        for (z64s top = 0; top < rows_; top += count)
            for (z64s left = 0; left < columns_; left += count) {
                const z64f x = (z64f(left) + z64f(count) / 2) / z64f(columns_),
                           y = (z64f(top) + z64f(count) / 2) / z64f(rows_);
                Place place = {.x = x, .y = rows_ > 1 ? y : x};
                for (z64s row = top; row < std::min(top + count, rows_); ++row)
                    for (z64s column = left; column < left + count; ++column)
                        place.add(places_[row * columns_ + column]);
                if (place.count > leastMeasured * place.pixels) TRY(joined.append(place));
            }
        return 1;
    }
    Place all() const {
        Place sum;
        for (const Place& place : places_) sum.add(place);
        return sum;
    }
    // Means of bands that are half a cut-off wide and go across the whole area.
    zResult findBands(bool areRows, Buffer<z64f>& means) const {
        constexpr z64s width = 2;
        Buffer<Place> bands;
        TRY(bands.allocate((areRows ? rows_ : columns_) / width));
        for (z64s row = 0; row < rows_; ++row)
            for (z64s column = 0; column < columns_; ++column)
                bands[(areRows ? row : column) / width].add(places_[row * columns_ + column]);
        means.clear();
        for (const Place& band : bands)
            if (band.count > 0) TRY(means.append(band.mean()));
        return 1;
    }

private:
    Buffer<Place> places_;
    z64s rows_ = 0, columns_ = 0;
};

// Too much of an area may be smoother or rougher to tell which places are usual. But then its bands are of
// two kinds, and those of one lie side by side. Finds how much less the value is in most bands.
zResult findOtherPart(const Buffer<z64f>& bands, z64f& excess) {
    constexpr z64s fewest = 2;
    constexpr z64f clearly = 4.7; // deviations
    const z64s count = bands.size();
    Buffer<z64f> sorted;
    z64f sum = 0, squares = 0;
    for (const z64f band : bands) {
        TRY(sorted.append(band));
        sum += band, squares += band * band;
    }
    std::sort(sorted.begin(), sorted.end());
    z64f below = 0, least = HUGE_VAL, low = 0, high = 0;
    z64s lower = 0;
    for (z64s i = 1; i <= count - fewest; ++i) {
        below += sorted[i - 1];
        const z64f smooth = below / z64f(i), rough = (sum - below) / z64f(count - i),
                   rest = squares - smooth * below - rough * (sum - below);
        if (i < fewest || rest >= least) continue;
        least = rest, low = smooth, high = rough, lower = i;
    }
    excess = 0;
    if (lower == 0 || !(high - low > clearly * std::sqrt(std::max(least, 0.0) / z64f(count - 2)))) return 1;
    z64s borders = 0;
    for (z64s i = 1; i < count; ++i) borders += (bands[i] < sorted[lower]) != (bands[i - 1] < sorted[lower]);
    if (borders <= 2) excess = 1 - (2 * lower > count ? low : high) / (sum / z64f(count));
    return 1;
}

// A profile that runs over a rounded edge lies off its mean line there for longer than its texture does
// elsewhere. Finds how much less the mean, the height of a cut-off and that of all are without such ends.
struct RoughEnds {
    z64f ofMean = 0, ofHeight = 0, ofTotal = 0;

    zResult find(const PlaceGrid& grid, z64s cutOff) {
        constexpr z64f clearly = 2; // times
        constexpr z64s fewest = 5;
        const z64s reach = cutOff * 3 / 4; // of an edge and of what the filter makes of it
        Buffer<Place> places;
        TRY(grid.join(1, places));
        const z64s count = places.size();
        if (count < 2 * reach + fewest) return 1;
        const auto farthest = [&](z64s begin, z64s end) {
            z64f most = 0;
            for (z64s i = begin; i < end; ++i) most = std::max(most, std::abs(places[i].middle()));
            return most;
        };
        const z64f usual = farthest(reach, count - reach);
        const z64s begin = farthest(0, reach) > clearly * usual ? reach : 0,
                   end = farthest(count - reach, count) > clearly * usual ? count - reach : count;
        if (end - begin == count) return 1;
        Place all, others;
        for (z64s i = 0; i < count; ++i) {
            all.add(places[i]);
            if (i >= begin && i < end) others.add(places[i]);
        }
        const auto meanHeight = [&](z64s first, z64s last) {
            z64f sum = 0, lengths = 0;
            for (; first + cutOff <= last; first += cutOff, ++lengths) {
                Place length;
                for (z64s i = first; i < first + cutOff; ++i) length.add(places[i]);
                sum += length.height();
            }
            return sum / lengths;
        };
        ofMean = 1 - others.mean() / all.mean();
        ofHeight = 1 - meanHeight(begin, end) / meanHeight(0, count);
        ofTotal = 1 - others.height() / all.height();
        return 1;
    }
};

// A texture rises and falls again and again. Where a profile does so only once, by most of its roughness and
// for longer than a place, that may be a dent or a groove. Finds how much less the roughness is within most
// places.
zResult findLoneWave(const PlaceGrid& grid, z64f& excess) {
    constexpr z64f clearly = 0.25, leastShare = 0.4, leastExcess = 0.25;
    constexpr z64s mostSides = 3; // of the mean line, as the filter leaves ridges beside a groove
    Buffer<Place> places;
    TRY(grid.join(1, places));
    z64f farthest = 0, wide = 0, last = 0;
    for (const Place& place : places) {
        farthest = std::max(farthest, std::abs(place.middle()));
        wide += std::abs(place.heights);
    }
    z64s sides = 1;
    Buffer<z64f> deviations;
    for (const Place& place : places) {
        TRY(deviations.append(place.deviation()));
        const z64f middle = place.middle();
        if (std::abs(middle) < clearly * farthest) continue;
        sides += middle * last < 0;
        last = middle;
    }
    const Place all = grid.all();
    const bool isLone = sides <= mostSides && wide > leastShare * all.sum;
    excess = isLone ? 1 - medianOf(deviations) / all.deviation() : 0;
    if (excess < leastExcess) excess = 0;
    return 1;
}

// How much higher the highest pixel is than the number of places and how they differ let expect: maxima are
// distributed as Gumbel says. 0 when such places lie all over the area, or when it is hardly higher.
template <class Value>
zResult findLoneExcess(const Buffer<Place>& places, z64f highest, z64f least, Value&& valueOf, z64f& excess) {
    constexpr z64f leastSpread = 0.04;
    constexpr z64f median = 0.3665, lowerQuartile = -0.3266, average = 0.5772; // of that distribution
    Buffer<z64f> values;
    for (const Place& place : places) TRY(values.append(valueOf(place)));
    std::sort(values.begin(), values.end());
    const z64s count = values.size();
    const z64f usual = values[count / 2], width = (usual - values[count / 4]) / (median - lowerQuartile),
               expected = usual + width * (std::log(z64f(count)) + average - median);
    Spread higher;
    for (const Place& place : places)
        if (valueOf(place) > expected) higher.add(place, valueOf(place) - usual);
    excess = highest > 0 && !higher.isEverywhere(leastSpread, HUGE_VAL) ? 1 - expected / highest : 0;
    if (excess < least) excess = 0;
    return 1;
}

// By how much less the mean height of all cut-offs is, when that of all together is less by `ofTotal`.
zResult findExcessOfMean(const PlaceGrid& grid, z64s cutOff, z64f ofTotal, z64f& excess) {
    Buffer<Place> places;
    TRY(grid.join(cutOff, places));
    const z64f highest = (1 - ofTotal) * grid.all().height();
    z64f heights = 0, others = 0;
    for (const Place& place : places) {
        heights += place.height();
        others += std::min(place.height(), highest);
    }
    if (heights > 0) excess = 1 - others / heights;
    return 1;
}

// Sp, Sv and Sz rest on two pixels.
zResult findLonePeaks(const PlaceGrid& grid, z64s size, DroppedParts& parts) {
    const z64f least = parts.lost() > 0 ? 0.15 : 0.3; // flaws leave rims
    Buffer<Place> places;
    TRY(grid.join(size, places));
    const Place all = grid.all();
    if (places.empty() || !(all.height() > 0)) return 1;
    TRY(findLoneExcess(
        places, all.highest, least, [](const Place& place) { return place.highest; }, parts.ofPeak));
    TRY(findLoneExcess(
        places, -all.lowest, least, [](const Place& place) { return -place.lowest; }, parts.ofValley));
    parts.ofHeight = (parts.ofPeak * all.highest - parts.ofValley * all.lowest) / all.height();
    return 1;
}

}

zResult findRoughPlaces(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                        const MapRegion& part, zPoint3d64f cutOff, bool countsHeight, DroppedParts& parts) {
    constexpr z64s finest = 4;          // in the largest places
    constexpr z64f fewest = 3;          // of those in either direction
    constexpr z64f leastHeight = 0.3;   // like the mean
    constexpr z64f leastSmoother = 0.4; // of profiles: most textures have a smoother place along a line
    z64f ofMean = 0, ofTotal = 0;
    const bool isProfile = cutOff.y == 0;
    const z64s rows = isProfile ? 1 : finest * z64s(std::max(z64f(part.height()) / cutOff.y, fewest)),
               columns = finest * z64s(std::max(z64f(part.width()) / cutOff.x, fewest));
    PlaceGrid grid;
    TRY(grid.measure(queue, heights, marks, part, rows, columns));
    Buffer<Place> places;
    for (z64s size = finest; size >= 1; size /= 2) {
        TRY(grid.join(size, places));
        if (places.empty()) break;
        z64f mean, range = 0;
        TRY(findExcess(
            places, isProfile, [](const Place& place) { return place.mean(); }, mean));
        if (isProfile && countsHeight)
            TRY(findExcess(
                places, isProfile, [](const Place& place) { return place.height(); }, range));
        const z64f width = z64f(part.width() * size) / z64f(columns) / cutOff.x,
                   height = isProfile ? 1 : z64f(part.height() * size) / z64f(rows) / cutOff.y;
        const z64f chance = std::sqrt(std::max(1 / (width * height), 1.0)); // more in small places
        if (isProfile && mean < 0 && mean > -leastSmoother) mean = 0;
        if (std::abs(mean) > chance * leastMean && std::abs(mean) > std::abs(ofMean)) ofMean = mean;
        if (range > chance * leastHeight) ofTotal = std::max(ofTotal, range);
    }
    for (const bool areRows : {false, true}) {
        if (isProfile || ofMean != 0) break;
        Buffer<z64f> bands;
        z64f excess;
        TRY(grid.findBands(areRows, bands));
        TRY(findOtherPart(bands, excess));
        if (std::abs(excess) > leastMean) ofMean = excess;
    }
    parts.isProfile = isProfile;
    if (ofMean < 0) ofTotal = 0; // of another place
    if (ofTotal > 0) TRY(findExcessOfMean(grid, finest, ofTotal, parts.ofHeight));
    if (isProfile && ofMean == 0) {
        TRY(findLoneWave(grid, ofMean));
        if (ofMean > 0 && countsHeight && ofTotal == 0) parts.ofHeight = ofTotal = ofMean;
    }
    if (isProfile && ofMean == 0 && ofTotal == 0) {
        constexpr z64f least = 0.15;
        RoughEnds ends;
        TRY(ends.find(grid, finest));
        if (ends.ofMean > least) ofMean = ends.ofMean;
        if (countsHeight && ends.ofHeight > least) parts.ofHeight = ends.ofHeight;
        if (countsHeight && ends.ofTotal > least) ofTotal = ends.ofTotal;
        if (ofMean != 0 || parts.ofHeight != 0 || ofTotal != 0) {
            parts.doubt = "an end that stands out";
            parts.hasDoubts = true;
        }
    }
    parts.ofMean = ofMean;
    parts.ofTotal = ofTotal;
    if (!isProfile && countsHeight) TRY(findLonePeaks(grid, finest, parts));
    parts.hasDoubts |= parts.ofMean != 0 || parts.ofHeight != 0 || parts.ofTotal != 0;
    return 1;
}

zResult findStitches(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& part,
                     zPoint3d64f cutOff, DroppedParts& parts) {
    constexpr z64f leastHeight = 0.1; // of Sz
    constexpr z64f muchLess = 0.3;    // than the largest jump
    constexpr z64f leastShare = 0.01;
    struct Line {
        z64f sum = 0, count = 0;
        z32f highest = 0, lowest = 0;
        bool isNearJump = false;
    };
    for (const bool areRows : {false, true}) {
        const z64f reach = areRows ? cutOff.y : cutOff.x;
        Buffer<Line> lines;
        TRY(lines.allocate(areRows ? part.height() : part.width()));
        for (z64s y = part.y0; y < part.y1; ++y)
            for (z64s x = part.x0; x < part.x1; ++x) {
                if (!marks.at(y, x)) continue;
                const z32f height = heights.at(y, x);
                Line& line = lines[areRows ? y - part.y0 : x - part.x0];
                line.sum += height, ++line.count;
                line.highest = std::max(line.highest, height), line.lowest = std::min(line.lowest, height);
            }
        const z64f enough = z64f(areRows ? part.width() : part.height()) / 4; // round areas have short ends
        const auto jumpAt = [&](z64s i) {
            const Line &a = lines[i - 1], &b = lines[i];
            return std::min(a.count, b.count) > enough ? std::abs(b.sum / b.count - a.sum / a.count) : 0;
        };
        z64f largest = 0;
        for (z64s i = 1; i < lines.size(); ++i) largest = std::max(largest, jumpAt(i));
        z64f last = -HUGE_VAL;
        bool areLone = true;
        for (z64s i = 1; i < lines.size() && areLone; ++i) {
            if (jumpAt(i) <= muchLess * largest) continue;
            areLone = z64f(i) - last >= reach;
            last = z64f(i);
            for (z64s k = 0; k < lines.size(); ++k)
                lines[k].isNearJump |= std::abs(z64f(k) + 0.5 - last) < reach / 2;
        }
        if (!areLone) continue;
        Line all, others;
        for (const Line& line : lines)
            for (Line* const sum : {&all, &others}) {
                if (sum == &others && line.isNearJump) continue;
                sum->highest = std::max(sum->highest, line.highest);
                sum->lowest = std::min(sum->lowest, line.lowest);
                ++sum->count;
            }
        const z64f height = z64f(all.highest) - all.lowest;
        if (!(largest > leastHeight * height)) continue;
        parts.doubt = areRows ? "a step between two rows" : "a step between two columns";
        const z64f share = 1 - (z64f(others.highest) - others.lowest) / height;
        const bool isKnown = 2 * others.count > all.count; // else too little is left to compare with
        if (isKnown && share > leastShare) parts.ofHeight = std::max(parts.ofHeight, share);
        parts.hasDoubts = true;
    }
    return 1;
}

zResult findPits(const Map<z32s>& scanned, const Map<z16s>& scannedMarks, const Map<z32f>& heights,
                 const Map<z16s>& marks, const MapRegion& part, z64f pixel, DroppedParts& parts) {
    constexpr z64s widest = 8;  // between heights that count
    constexpr z64f clearly = 4; // deviations of chance
    constexpr z64f deepest = 3; // pixels: far deeper ones aren't seen
    struct Sum {
        z64f count = 0, sum = 0;
    } kept, deep, high;
    for (z64s y = part.y0; y < part.y1; ++y) {
        z64s last = part.x1;
        for (z64s x = part.x0; x < part.x1; ++x) {
            if (!marks.at(y, x)) continue;
            ++kept.count, kept.sum += std::abs(heights.at(y, x));
            const auto smoothAt = [&](z64s i) { return z64f(scanned.at(y, i)) - heights.at(y, i); };
            for (z64s i = last + 1; i < x && x - last <= widest; ++i) {
                if (scannedMarks.at(y, i) <= 0) continue;
                const z64f smooth = std::lerp(smoothAt(last), smoothAt(x), z64f(i - last) / z64f(x - last)),
                           height = scanned.at(y, i) - smooth, rise = height - heights.at(y, i);
                if (std::abs(rise) > deepest * pixel) continue;
                Sum& side = rise < 0 ? deep : high;
                ++side.count, side.sum += std::abs(height);
            }
            last = x;
        }
    }
    const z64f pits = deep.count - high.count;
    if (!(kept.sum > 0) || !(pits > clearly * std::sqrt(deep.count + high.count))) return 1;
    parts.ofPits = (kept.sum + deep.sum - high.sum) / (kept.count + pits) / (kept.sum / kept.count) - 1;
    return 1;
}
