#include "Polygonizing/CylinderMap.h"

#include "Polygonizing/StitchedSensor.h"
#include "Utilities/AngleTable.h"
#include "Utilities/BandSums.h"

namespace {

constexpr zResult noInput = -997;
constexpr z64f unit = 1e-5; // mm: radii are added up as whole numbers
constexpr z64f largestRadius = 1e4;

}

struct CylinderMap::Extent {
    z64s points = 0, pairs = 0;
    z64f lowY = std::numeric_limits<z64f>::max(), highY = -lowY;
    z64f steps = 0; // sections between neighbours, added up

    void operator+=(const Extent& other) {
        points += other.points, pairs += other.pairs, steps += other.steps;
        lowY = std::min(lowY, other.lowY), highY = std::max(highY, other.highY);
    }
};

z64f CylinderMap::wrapped(z64f sections) const {
    return sections - std::round(sections / z64f(sectionCount)) * z64f(sectionCount);
}

zResult CylinderMap::addSensor(const SensorPoints& input, const RvoTransform3D& pose) {
    if (sensorCount == mostSensors) return zFailure_BadArgument;
    Sensor& sensor = sensors[sensorCount++];
    sensor.input = input;
    sensor.pose = pose;
    TRY(sensor.places.allocate(input.rows * input.columns));
    return sensor.states.allocate(input.rows * input.columns);
}

zResult CylinderMap::place(RvoJobQueue* queue, Sensor& sensor, const RvoTransform3D& axis) {
    const SensorPoints& input = sensor.input;
    const RvoTransform3D toAxis = rigidInverse(axis) * sensor.pose * input.toMillimetres();
    return runInBands(queue, input.rows, [&](z64s row) {
        Place* const places = sensor.places.data() + row * input.columns;
        std::fill_n(places, input.columns, Place{});
        const z64s first = (input.firstRow + row) * input.stride + input.firstColumn;
        input.forEach(row, 0, input.columns, [&](zPoint3d32s raw, z64s index) {
            const zPoint3d64f p = pointToOuter(toAxis, {z64f(raw.x), z64f(raw.y), z64f(raw.z)});
            const z64f radius = std::sqrt(p.x * p.x + p.z * p.z);
            const z32f section = turnsOf(z32f(-p.z), z32f(p.x)) * z32f(sectionCount);
            if (radius < largestRadius) places[index - first] = {section, z32f(p.y), z32f(radius)};
        });
    });
}

// A point is stray when hardly any of the pixels around it lies on its surface. Along a wall, two do.
zResult CylinderMap::markStrays(RvoJobQueue* queue, Sensor& sensor) {
    const z64s rows = sensor.input.rows, columns = sensor.input.columns;
    const Map<Place> places = {sensor.places.data(), rows, columns};
    return runInBands(queue, rows, [&](z64s row) {
        for (z64s column = 0; column < columns; ++column) {
            const z32f radius = places.at(row, column).radius;
            z32s neighbours = -1, close = -1; // without itself
            for (z64s y = std::max<z64s>(row - 1, 0); y <= std::min(row + 1, rows - 1); ++y)
                for (z64s x = std::max<z64s>(column - 1, 0); x <= std::min(column + 1, columns - 1); ++x) {
                    const z32f other = places.at(y, x).radius;
                    neighbours += other > 0;
                    close += (other > 0) & (std::abs(other - radius) <= tolerance);
                }
            sensor.states[row * columns + column] = radius > 0 && close * 5 < neighbours ? Stray : Good;
        }
    });
}

zResult CylinderMap::measure(RvoJobQueue* queue, const Sensor& sensor, Extent& extent) const {
    const z64s columns = sensor.input.columns;
    return sumInBands(queue, sensor.input.rows, extent, [&](z64s begin, z64s end, Extent& band) {
        band = {};
        for (z64s row = begin; row < end; ++row) {
            const Place* last = nullptr;
            for (z64s i = row * columns; i < (row + 1) * columns; ++i) {
                const Place& place = sensor.places[i];
                const bool isGood = place.radius > 0 && sensor.states[i] == Good;
                if (isGood) {
                    ++band.points;
                    band.lowY = std::min<z64f>(band.lowY, place.y);
                    band.highY = std::max<z64f>(band.highY, place.y);
                    if (last) {
                        ++band.pairs;
                        band.steps += std::abs(wrapped(place.section - last->section));
                    }
                }
                last = isGood ? &place : nullptr;
            }
        }
    });
}

zPoint3d64f CylinderMap::stepAt(const Sensor& sensor, z64s index, z64s distance, z64s before,
                                z64s after) const {
    const Place& place = sensor.places[index];
    const auto isSurface = [&](z64s i) {
        return sensor.places[i].radius > 0 && sensor.states[i] != Stray &&
               std::abs(sensor.places[i].radius - place.radius) <= tolerance;
    };
    const bool hasLast = before > 0 && isSurface(index - distance);
    const bool hasNext = after > 0 && isSurface(index + distance);
    const Place& last = sensor.places[hasLast ? index - distance : index];
    const Place& next = sensor.places[hasNext ? index + distance : index];
    return {wrapped(next.section - last.section), (next.y - last.y) / rowStep, next.radius - last.radius};
}

// Sensors count less where they see the surface from the side.
SampleSpreader::Sample CylinderMap::sampleAt(const Sensor& sensor, z64s row, z64s column) const {
    const z64s rows = sensor.input.rows, columns = sensor.input.columns, index = row * columns + column;
    const Place& place = sensor.places[index];
    SampleSpreader::Sample sample = {.x = place.section,
                                     .y = (place.y - startY) / rowStep,
                                     .height = clampToInt32(place.radius / unit + 0.5)};
    zPoint3d64f across = stepAt(sensor, index, reach_, column - reach_ + 1, columns - column - reach_);
    zPoint3d64f along = stepAt(sensor, index, columns, row, rows - 1 - row);
    const z64f width =
        std::hypot(across.x * place.radius * 2 * std::numbers::pi / z64f(sectionCount), across.y * rowStep);
    const z64f seen = 2 * z64f(reach_) * std::abs(sensor.input.scale.x);
    const z64f facing = width > 0 ? std::min(seen / width, 1.0) : 0.2;
    sample.share = std::max(z32s(SampleSpreader::fullShare * facing * facing), 1);
    if (across.x == 0 && across.y == 0) across = {1, 0, 0};
    if (along.x == 0 && along.y == 0) along = {0, 1, 0};
    setSlopes(sample, {across.x, across.y, across.z / unit}, {along.x, along.y, along.z / unit});
    return sample;
}

zResult CylinderMap::markContradicted(RvoJobQueue* queue, Sensor& sensor, const z32s* means) {
    const z64s columns = sensor.input.columns;
    Buffer<z8u> states; // slopes are taken from the old ones meanwhile
    TRY(states.allocate(sensor.states.size()));
    TRY(runInBands(queue, sensor.input.rows, [&](z64s row) {
        for (z64s column = 0; column < columns; ++column) {
            const z64s i = row * columns + column;
            states[i] = sensor.states[i];
            if (!(sensor.places[i].radius > 0) || sensor.states[i] != Good) continue;
            const SampleSpreader::Sample sample = sampleAt(sensor, row, column);
            const z64f x = std::floor(sample.x + 0.5), y = std::floor(sample.y + 0.5);
            const z32s mean = means[z64s(y) * sectionCount + z64s(x) % sectionCount];
            const z64f atCentre =
                sample.height + sample.slopeX * (x - sample.x) + sample.slopeY * (y - sample.y);
            if (mean != SampleSpreader::noMean && std::abs(atCentre - mean) * unit > tolerance)
                states[i] = Contradicted;
        }
    }));
    std::swap(sensor.states, states);
    return 1;
}

zResult CylinderMap::build(RvoJobQueue* queue, const RvoTransform3D& axis) {
    constexpr z64f mostCells = 1 << 28;
    constexpr z64s leastWeight = 10;
    Extent extent;
    bool hasIntensity = sensorCount > 0;
    for (z32s s = 0; s < sensorCount; ++s) {
        TRY(place(queue, sensors[s], axis));
        TRY(markStrays(queue, sensors[s]));
        TRY(measure(queue, sensors[s], extent));
        hasIntensity = hasIntensity && sensors[s].input.intensities;
    }
    const z64f rows = std::floor((extent.highY - extent.lowY) / rowStep + 0.5) + 1;
    if (extent.points == 0 || sectionCount < 1 || !(rows * z64f(sectionCount) <= mostCells)) return noInput;
    rowCount = z64s(rows);
    startY = extent.lowY;

    const z64f step = extent.pairs > 0 ? extent.steps / z64f(extent.pairs) : 1;
    reach_ = std::clamp<z64s>(z64s(0.5 / std::max(step, 0.1)), 1, 4);
    const z64f width = std::clamp(2 * step, 1.0, std::min(100.0, std::max(1.0, z64f(sectionCount) / 8)));
    Owned<RvoSubPixEllipseLut> weights;
    TRY(RvoSubPixEllipseLut_Construct(weights.out(), nullptr));
    TRY(RvoSubPixEllipseLut_SetThickX(weights, z16u(width + 0.5)));
    TRY(RvoSubPixEllipseLut_SetThickY(weights, 1));
    TRY(RvoSubPixEllipseLut_SetSigmaX(weights, z32f(std::max(0.5, 0.45 * step))));
    TRY(RvoSubPixEllipseLut_SetSigmaY(weights, 0.5f));
    SampleSpreader spreader;
    TRY(spreader.setUp(weights, sectionCount, rowCount,
                       {.hasIntensity = hasIntensity, .hasShares = true, .isRing = true}));
    spreader.setThreshold(leastWeight);

    const auto samplesOf = [&](const Sensor& sensor, z8u state) {
        return [this, &sensor, state, hasIntensity](z64s row, z64s begin, z64s end, auto&& add) {
            const z64s first = row * sensor.input.columns;
            const z64s input = (sensor.input.firstRow + row) * sensor.input.stride + sensor.input.firstColumn;
            for (z64s column = begin; column < end; ++column) {
                if (!(sensor.places[first + column].radius > 0) || sensor.states[first + column] != state)
                    continue;
                SampleSpreader::Sample sample = sampleAt(sensor, row, column);
                if (hasIntensity)
                    sample.intensity = std::max<z32s>(sensor.input.intensities[input + column], 2);
                add(sample);
            }
        };
    };
    for (z32s s = 0; s < sensorCount; ++s)
        TRY(spreader.add(queue, sensors[s].input.rows, sensors[s].input.columns,
                         samplesOf(sensors[s], Good)));

    Buffer<z32s> means;
    MeanRange range;
    TRY(means.allocate(rowCount * sectionCount));
    TRY(spreader.writeMeans(queue, {means.data(), rowCount, sectionCount}, {}, range));
    for (z32s s = 0; s < sensorCount; ++s) TRY(markContradicted(queue, sensors[s], means.data()));
    for (z32s s = 0; s < sensorCount; ++s)
        TRY(spreader.remove(
            queue, sensors[s].input.rows, sensors[s].input.columns, samplesOf(sensors[s], Contradicted),
            [](z32s, z32s) { return true; }, means.data()));

    TRY(radii.allocate(rowCount * sectionCount));
    TRY(intensities.allocate(hasIntensity ? rowCount * sectionCount : 0));
    return spreader.forEachMean(queue, [&](z64s cell, z32s radius, z32s intensity) {
        radii[cell] = z32f(radius * unit);
        if (hasIntensity) intensities[cell] = z8u(std::clamp(intensity, 2, 255));
    });
}
