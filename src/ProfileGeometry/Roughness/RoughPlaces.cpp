#include "ProfileGeometry/Roughness/RoughPlaces.h"

#include "Utilities/Median.h"

#include <cmath>

namespace {

struct Place {
    z64f count = 0, sum = 0; // of pixels, and of how far they lie from the mean line
    z32f highest = 0, lowest = 0;
    z32s quarter = 0; // of the area, in which it lies

    z64f mean() const { return sum / count; }
    z64f height() const { return z64f(highest) - lowest; }
    bool isValley() const {
        constexpr z32f less = 0.5f;
        return highest < less * -lowest;
    }
    void add(const Place& other) {
        count += other.count;
        sum += other.sum;
        highest = std::max(highest, other.highest);
        lowest = std::min(lowest, other.lowest);
    }
};

Place measurePlace(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& region) {
    Place place;
    for (z64s y = region.y0; y < region.y1; ++y)
        for (z64s x = region.x0; x < region.x1; ++x) {
            if (!marks.at(y, x)) continue;
            const z32f height = heights.at(y, x);
            place.add({1, std::abs(height), height, height});
        }
    return place;
}

// How much less the value of all places is without those where it is larger than chance makes it. The smaller
// half of the places tells what chance does, since flaws hardly make any smoother.
template <class Value> zResult findExcess(const Buffer<Place>& places, Value&& valueOf, z64f& excess) {
    constexpr z64f deviations = 2.5, mostInOne = 0.5;
    Buffer<z64f> values;
    for (const Place& place : places) TRY(values.append(valueOf(place)));
    std::sort(values.begin(), values.end());
    const z64f usual = values[values.size() / 2], quarter = values[values.size() / 4];
    const z64f most = usual + deviations * deviationFromMedian * (usual - quarter);
    // Valleys in several quarters are texture, such as pores.
    z64f valleys[4] = {}, sum = 0;
    for (const Place& place : places)
        if (valueOf(place) > most && place.isValley()) {
            valleys[place.quarter] += place.count * (valueOf(place) - usual);
            sum += place.count * (valueOf(place) - usual);
        }
    const bool areEverywhere = *std::max_element(valleys, valleys + 4) < mostInOne * sum;
    Place all, others;
    for (const Place& place : places) {
        all.add(place);
        if (valueOf(place) <= most || (areEverywhere && place.isValley())) others.add(place);
    }
    excess = valueOf(all) > 0 ? 1 - valueOf(others) / valueOf(all) : 0;
    return 1;
}

// Their size is that of the places, in pixels.
struct Places {
    Buffer<Place> all;
    z64f width = 0, height = 0;

    zResult measure(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& part) {
        constexpr z64f fewest = 3; // in either direction
        constexpr z64f leastMeasured = 0.25;
        const z64s rows = z64s(std::max(z64f(part.height()) / height, fewest)),
                   columns = z64s(std::max(z64f(part.width()) / width, fewest));
        height = z64f(part.height()) / z64f(rows);
        width = z64f(part.width()) / z64f(columns);
        for (z64s row = 0; row < rows; ++row)
            for (z64s column = 0; column < columns; ++column) {
                const MapRegion region = {z32s(part.x0 + column * part.width() / columns),
                                          z32s(part.y0 + row * part.height() / rows),
                                          z32s(part.x0 + (column + 1) * part.width() / columns),
                                          z32s(part.y0 + (row + 1) * part.height() / rows)};
                Place place = measurePlace(heights, marks, region);
                place.quarter = z32s(2 * (2 * row / rows) + 2 * column / columns);
                if (place.count > leastMeasured * z64f(region.width() * region.height()))
                    TRY(all.append(place));
            }
        return 1;
    }
};

}

zResult findRoughPlaces(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& part,
                        zPoint3d64f cutOff, RoughPlaces& found) {
    constexpr z64f leastMean = 0.11, leastHeight = 0.3; // in places as large as the cut-off
    found = {};
    for (const z64f size : {1.0, 0.5, 0.25}) {
        Places places = {.width = size * cutOff.x, .height = size * cutOff.y};
        TRY(places.measure(heights, marks, part));
        if (places.all.empty()) return 1;
        z64f mean, height;
        TRY(findExcess(
            places.all, [](const Place& place) { return place.mean(); }, mean));
        TRY(findExcess(
            places.all, [](const Place& place) { return place.height(); }, height));
        const z64f chance =
            std::sqrt(cutOff.x / places.width * cutOff.y / places.height); // more in small ones
        if (mean > chance * leastMean) found.mean = std::max(found.mean, mean);
        if (height > chance * leastHeight) found.height = std::max(found.height, height);
    }
    return 1;
}
