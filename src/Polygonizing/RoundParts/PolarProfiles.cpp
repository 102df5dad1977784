// A point counts for the columns and rows around it. Where the points of a profile are further apart than
// columns, others are put between neighbours, so that no column in view stays empty.
#include "Polygonizing/RoundParts/PolarProfiles.x.h"

#include "DataManage/OutputSlots.h"
#include "Utilities/Maps/NoHeight.h"
#include "Utilities/Maps/SampleSpreader.h"

#include <numbers>

namespace {

constexpr z64f pi = std::numbers::pi;
constexpr z32s parts = 16; // of a step, in the sums

// Sensors count most in the direction that they look from, and least at the part's sides.
zResult shareColumns(PolarSensor& sensor, zPoint3d64f view, z32s columns) {
    constexpr z64f least = 0.05; // else nobody would fill what is seen from the side
    const z64f direction = std::atan2(view.z, view.x);
    TRY(sensor.shares.allocate(columns));
    for (z32s c = 0; c < columns; ++c) {
        // Squared below, so a column seen head-on counts 9, one at 60 degrees 2.25, and those at
        // the side or behind 0.0225.
        const z64f facing = 3 * std::max(std::cos(direction - 2 * pi * c / columns), least);
        sensor.shares[c] = z32f(facing * facing);
    }
    return 1;
}

}

zResult PolarProfiles::setUp(bool isPlacedByPose) {
    constexpr z64s mostCells = 1 << 28;
    // Stays false on each way out before the end, so that add and completeMap refuse to work with
    // a half-made set-up. Settings that don't fit are no failure: the call returns 1, and isReady
    // tells.
    isReady = false;
    output.reset();
    intensities.reset();
    centre = sums = {};
    const bool fits = sensorCount > 0 && sensorCount <= mostSensors && columns > 0 && rows > 0 &&
                      z64s(columns) * rows <= mostCells && outputScale.x > 0 && outputScale.y > 0 &&
                      outputScale.z > 0;
    if (!fits) return 1;
    TRY(cells.allocate(z64s(columns) * rows));
    TRY(centres.allocate(rows));
    TRY(makeMap<zPoint16s>(output, rows, columns));
    if (usesIntensity) TRY(makeMap<z8u>(intensities, rows, columns));
    TRY(fitWeights(weights, 1, stepY / outputScale.y));
    TRY(RvoSubPixLut_Setup(weights, 1));

    for (z32s s = 0; s < sensorCount; ++s) {
        PolarSensor& sensor = sensors[s];
        RvoTransform3D placed = RvoGeomCommon_SetAffineMatrix(sensor.affine);
        // The pose replaces only the position; the axes still come from the affine coordinate.
        if (isPlacedByPose)
            placed = transformOf(axisX(placed), axisY(placed), axisZ(placed), positionOf(sensor.pose));
        TRY(shareColumns(sensor, axisZ(placed), columns));
        const zPoint3d64f z = axisZ(placed),
                          along = {0, sensor.reversedY ? -sensor.offset.y : sensor.offset.y, 0};
        const zPoint3d64f origin = originOf(placed) + sensor.offset.z * z + along;
        const RvoTransform3D toMillimetres =
            transformOf((sensor.reversedX ? -sensor.scale.x : sensor.scale.x) * axisX(placed),
                        {0, sensor.scale.y, 0}, sensor.scale.z * z, origin);
        // From millimetres to steps, with half the ring added to y: where input and output steps
        // are equal and no offset moves it, profile 10 lands in row 60 of 100.
        sensor.toGrid =
            RvoTransform3D{1 / outputScale.x, 0, 0, 0, 0, 1 / outputScale.y, 0, z64f(rows / 2), 0, 0,
                           1 / outputScale.z, 0} *
            toMillimetres;
    }
    isReady = true;
    return 1;
}

zResult PolarProfiles::reset() {
    // Allocating again is what empties the cells. The centre, its ring and the output map stay as
    // they were.
    if (!cells.empty()) TRY(cells.allocate(cells.size()));
    return intensities ? zArray2_Zero(intensities) : 1;
}

// ---- profiles

bool PolarProfiles::place(const PolarSensor& sensor, zPoint16s raw, z32s of, zPoint3d64f& point) const {
    if (raw.x == 0 || raw.y == noHeight) return false;
    point = pointToOuter(sensor.toGrid, {z64f(raw.x), z64f(of), z64f(raw.y)});
    return true;
}

zResult PolarProfiles::add(const zPoint16s* points, const z8u* given, z32s index, z32s of) {
    constexpr z64f widest = 4; // distances between points of one surface, in points
    if (!isReady) return 0;
    if (!points || index < 0 || index >= sensorCount) return 1;
    const PolarSensor& sensor = sensors[index];
    profile = of;
    hasIntensities = usesIntensity && given;
    const bool isSpread = hasCentre();
    // In output steps: with points 0.05 apart and steps of 0.01, gaps of up to 20 steps are
    // filled.
    const z64f jump = widest * std::abs(sensor.scale.x) / outputScale.x;
    zPoint3d64f last = {};
    bool hasLast = false;
    for (z32s i = 0; i < sensor.points; ++i) {
        zPoint3d64f point;
        if (!place(sensor, points[i], of, point)) {
            hasLast = false;
            continue;
        }
        // Summed before the centre is taken off, and even while none is known, since the centre is
        // found from these sums.
        sums.x += point.x;
        sums.z += point.z;
        ++sums.points;
        if (!isSpread) continue;
        const zPoint3d64f seen = {point.x - centre.x, point.y, point.z - centre.z};
        const z64f intensity = hasIntensities ? given[i] : 0;
        if (const z64f distance = std::hypot(seen.x - last.x, seen.z - last.z); hasLast && distance <= jump) {
            // The width of a column at this radius; it is 0 right in the middle, where nothing is
            // put between. With columns 2 steps wide and points 6 steps apart, 3 points go in, at
            // 1/4, 1/2 and 3/4 of the way.
            const z64f column = 2 * pi * std::hypot(seen.x, seen.z) / columns;
            const z32s between = column > 0 ? std::min(toInt32(distance / column), columns) : 0;
            for (z32s k = 1; k <= between; ++k)
                spread(sensor, last + z64f(k) / (between + 1) * (seen - last), intensity);
        }
        spread(sensor, seen, intensity);
        last = seen;
        hasLast = true;
    }
    return 1;
}

// Other columns get the point's distance in their own direction, so that round parts keep their radius.
void PolarProfiles::spread(const PolarSensor& sensor, zPoint3d64f point, z64f intensity) {
    const z64f radius = std::hypot(point.x, point.z);
    const z64f angle = std::atan2(point.z, point.x), column = angle / (2 * pi) * columns;
    const z64f left = std::floor(column), top = std::floor(point.y);
    // Written as a negation so that NaN is turned away too, before the cast to an integer.
    if (!(std::abs(top) < 1e9)) return;
    const z32s reach = RvoSubPixLut_Thick(weights), across = 2 * reach + 1;
    const z32s positions = 1 << RvoSubPixLut_WidthShift(weights);
    const auto positionOf = [&](z64f fraction) {
        // Rounding can lift a fraction to 1, which would read the weights of the next position.
        return std::min(z32s(fraction * positions), positions - 1);
    };
    // The table has a block of across * across weights for each position within a cell, ordered by
    // y first. With 16 positions and a reach of 1, fractions of 0.5 in y and 0.25 in the column
    // start at (8 * 16 + 4) * 9 = 1188.
    const z16s* weight =
        itemsOf<z16s>(RvoSubPixLut_Data(weights, 0)).data +
        z64s(positionOf(point.y - top) * positions + positionOf(column - left)) * across * across;
    const z64f turn = 2 * pi / columns, start = (left - reach) * turn;
    const z64f stepCos = std::cos(turn), stepSin = std::sin(turn);
    const z64f startX = radius * parts * std::cos(start), startZ = radius * parts * std::sin(start);
    for (z32s j = -reach; j <= reach; ++j) {
        const z64s row = z64s(top) + j;
        z64f x = startX, z = startZ;
        for (z32s i = -reach; i <= reach; ++i, ++weight) {
            // Rows before the start of the ring are dropped, while those beyond its end wrap
            // round.
            if (row >= 0 && *weight > 0) {
                // Angles run from -180 to 180 degrees, so columns can be negative: of 360, column
                // -91 becomes 269.
                const z64s c = ((z64s(left) + i) % columns + columns) % columns;
                Cell& cell = cells[rowOf(row) * columns + c];
                const z64s share = toInt32(*weight * sensor.shares[c] + 0.5);
                cell.x += roundInt32(x) * share;
                cell.z += roundInt32(z) * share;
                cell.weight += share;
                // Kept without the sensor's share, so that convert measures all sensors against
                // the same threshold.
                cell.coverage += *weight;
                cell.intensity += z64s(intensity) * share;
            }
            // Turns the vector by one column, which saves a cosine and a sine for each cell. It
            // has to run for skipped cells too, to stay in step with i.
            const z64f turned = x * stepCos - z * stepSin;
            z = x * stepSin + z * stepCos;
            x = turned;
        }
    }
}

// The middle of the points since the last time; and, from the line through those of the last profiles, where
// the part will be in the next one.
void PolarProfiles::trackCentre() {
    constexpr z32s window = 20;
    if (sums.points > 0) {
        const z64f count = z64f(sums.points);
        centre = {std::round(sums.x / count), std::round(sums.z / count), sums.points};
        centres[rowOf(profile)] = centre;
    }
    // A straight line fitted by least squares, each profile weighted by its points, and read at t
    // = 0, the next profile. With equal weights, centres of 10 at t = -2 and 12 at t = -1 give 14.
    z64f s = 0, st = 0, stt = 0, sx = 0, stx = 0, sz = 0, stz = 0; // times from the next profile on
    for (z32s t = -window - 1; t < 0; ++t) {
        const Centre& found = centres[rowOf(z64s(profile) + 1 + t)];
        const z64f w = z64f(found.points);
        s += w;
        st += w * t;
        stt += w * t * t;
        sx += w * found.x;
        stx += w * t * found.x;
        sz += w * found.z;
        stz += w * t * found.z;
    }
    // Points in a single profile define no line; the centre then stays their mean.
    if (const z64f determinant = s * stt - st * st; std::abs(determinant) > 1e-9) {
        centre.x = std::round((stt * sx - st * stx) / determinant);
        centre.z = std::round((stt * sz - st * stz) / determinant);
    }
    sums = {};
}

// ---- output

void PolarProfiles::convert(z64s firstRow, z64s rowCount) {
    constexpr z32s largest = 32766;
    const z64s threshold = RvoSubPixLut_Threshold(weights);
    const Map<zPoint16s> map = mapOf<zPoint16s>(output);
    const Map<z8u> greys = mapOf<z8u>(intensities);
    for (z64s i = firstRow * columns; i < (firstRow + rowCount) * columns; ++i) {
        Cell& cell = cells[i];
        const bool isSeen = cell.coverage > threshold && cell.weight > 0;
        const auto mean = [&](z64s sum) {
            // Means stay within 32766 either way, so none can be mistaken for noHeight. A sum of
            // 48120 over a weight of 30 is 1604 sixteenths, hence 100 steps.
            return z16s(clampAround0(roundInt32(z64f(sum) / z64f(cell.weight) / parts), largest));
        };
        map.data[i] = isSeen ? zPoint16s{mean(cell.x), mean(cell.z)} : zPoint16s{noHeight, noHeight};
        if (greys && hasIntensities) greys.data[i] = isSeen ? z8u(cell.intensity / cell.weight) : 0;
        // Emptied at once, as the ring uses the row again for later profiles.
        cell = {};
    }
}

zResult PolarProfiles::completeMap() {
    if (!isReady) return 0;
    outputProfile = profile + rows / 2; // where the last one lies
    if (!waits()) convert(0, rows);
    if (hasFixedCentre) trackCentre();
    return 1;
}

zPoint16s* PolarProfiles::outputRow(z64s row) const {
    return isReady && row >= 0 && row < rows ? mapOf<zPoint16s>(output).row(row) : nullptr;
}

zResult PolarProfiles::copyHeights(zArray2** map) const {
    if (!map) return zFailure_BadArgument;
    *map = nullptr;
    Owned<zArray2> made;
    TRY(makeMap<z16s>(made, rows, columns));
    // Copies columns * rows single values, while an output cell holds two: with 4 columns and 6
    // rows, the 24 values are the pairs of rows 0 to 2.
    TRY(zMemCopy(zArray_Data(made), zArray_Data(output), z64u(columns) * z64u(rows) * sizeof(z16s)));
    *map = made.release();
    return 1;
}
