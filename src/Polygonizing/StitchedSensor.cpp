/*
 * Brings the points of several sensors onto one common map and turns what was spread there into
 * output. Marks for smeared, stray and covered points gather in a sensor's isHidden and its
 * weights in shares. StitchedSensor::samples reads both while it feeds a SampleSpreader, so they
 * have to be complete before spreading starts. The spreader's means then become an output slot or
 * a set of working maps, and heights stay in 1/16 steps until that last stage. Loops over rows run
 * in bands on the job queue, with each row writing its own entries.
 */
#include "Polygonizing/StitchedSensor.h"

#include "DataManage/Smears.h"
#include "DataManage/Strays.h"

namespace {
constexpr z32s motionAxis = RvoAxisSlot_Y;
}

z64f motionScaling(RvoSensorConfig* config) {
    return RvoSensorConfig_AxisUsed(config, motionAxis) ? scalingOfAxis(config, motionAxis) : 1;
}

// Scale and offset take the same factor because y in millimetres is raw y * scale + offset. Each
// call multiplies again, so call it once per sensor, after input is filled in. The coefficients
// are kept as a pointer, not copied, and have to stay in place until the last sample is taken.
void StitchedSensor::followMotion(RvoSensorConfig* config) {
    constexpr z32s correctsZ = 4;
    const z64f scaling = motionScaling(config);
    input.scale.y *= scaling;
    input.offset.y *= scaling;
    if (RvoSensorConfig_AxisCorrectionMode(config, motionAxis) & correctsZ)
        heightCorrection = RvoSensorConfig_AxisCorrectionCoeffsZ(config, motionAxis);
}

// The two turns C are added before the test, so opposite ones cancel: 10 and -9.8 leave 0.2, which
// passes. The tilt B is tested by itself.
bool hasStraightSeams(RvoSensorConfig* config, z32s sensor) {
    const RvoCoordinate rigid = RvoSensorConfig_SensorRigidCoordinate(config, sensor);
    return std::abs(RvoSensorConfig_SensorCoordinate(config, sensor).B) < 5 &&
           std::abs(RvoSensorConfig_PoseCoordinate(config, sensor).C + rigid.C) < 0.5;
}

zPoint3d64f wantedScale(RvoGlobalParams* params) {
    constexpr z64f unset = 1e-9; // mm
    const zPoint3d64f scale = RvoGlobalParams_WorkingScale(params);
    return {scale.x > unset ? scale.x : 0, scale.y > unset ? scale.y : 0, 0};
}

// An axis without a wish starts at the input's scale. Wanting 0.03 from an input of 0.1 gives a
// ratio of 3.3, so the scale doubles once to 0.06, where the ratio is 1.7. Both axes double
// together, which keeps their proportion but also coarsens an axis that was fine by itself. The
// lower bound `finest` keeps a tiny wish from making the loop long.
zPoint3d64f possibleScale(zPoint3d64f wanted, zPoint3d64f input) {
    constexpr z64f finest = 0.0001; // mm
    zPoint3d64f scale = input;
    if (wanted.x > 0) scale.x = std::max(wanted.x, finest);
    if (wanted.y > 0) scale.y = std::max(wanted.y, finest);
    while (std::max(input.x / scale.x, input.y / scale.y) >= 2) {
        scale.x *= 2;
        scale.y *= 2;
    }
    return scale;
}

zResult showScale(RvoGlobalParams* params, zPoint3d64f scale) {
    constexpr z64f same = 0.0001; // mm
    const zPoint3d64f wanted = wantedScale(params);
    const auto isOther = [](z64f wanted, z64f scale) {
        return wanted > 0 && std::abs(wanted - scale) > same;
    };
    // Differences up to `same` count as rounding. Returning here leaves the settings untouched and
    // not flagged as updated.
    if (!isOther(wanted.x, scale.x) && !isOther(wanted.y, scale.y)) return 1;
    if (wanted.x > 0) TRY(RvoGlobalParams_SetWorkingScaleX(params, scale.x));
    if (wanted.y > 0) TRY(RvoGlobalParams_SetWorkingScaleY(params, scale.y));
    return RvoGlobalParams_SetUpdated(params, 1);
}

namespace {

// Where a point lies along the direction that profiles have in the map, in cells from the map's edge.
struct AlongProfile {
    z64f x, y, z, constant;
    z64s cells;    // across the map
    z64f cellSize; // mm

    AlongProfile(const RvoTransform3D& m, const StitchGrid& grid) {
        const z64f length = std::hypot(m.r00, m.r10);
        // The direction in which raw x runs over the map, as a unit vector in cells. Where raw x
        // has no extent in the map, its columns serve instead.
        zPoint64f way = length > 0 ? zPoint64f{m.r00 / length, m.r10 / length} : zPoint64f{1, 0};
        // With way.x never negative, only the rows can reach below 0, and taking off min(rows, 0)
        // moves the lowest corner of the map to 0. For a way of (0.6, -0.8) and 100 columns by 50
        // rows, the extents are 60 and -40: the constant grows by 40 and there are 100 cells.
        if (way.x < 0) way = {-way.x, -way.y};
        const z64f columns = z64f(grid.columns) * way.x, rows = z64f(grid.rows) * way.y;
        x = way.x * m.r00 + way.y * m.r10;
        y = way.x * m.r01 + way.y * m.r11;
        z = way.x * m.r02 + way.y * m.r12;
        constant = way.x * m.tx + way.y * m.ty - std::min(rows, 0.0);
        // Taking off 1e-9 keeps a rounding error from adding a cell, and at least one cell remains
        // for `highest`.
        cells = std::max<z64s>(z64s(std::ceil(columns + std::abs(rows) - 1e-9)), 1);
        cellSize = std::hypot(way.x * grid.scale.x, way.y * grid.scale.y);
    }
    z64f at(zPoint3d32s point) const { return x * point.x + y * point.y + z * point.z + constant; }
};

}

zResult findSmears(RvoJobQueue* queue, const SensorPoints& input, const RvoTransform3D& toView,
                   Buffer<z8u>& isSmeared) {
    const SmearFinder finder(input, toView);
    if (!finder.canFind()) return 1;
    TRY(isSmeared.allocate(input.rows * input.columns));
    return runInBands(queue, input.rows, [&](z64s row) {
        finder.forEach(row, 0, input.columns,
                       [&](z64s column) { isSmeared[row * input.columns + column] = 1; });
    });
}

zResult hideCovered(RvoJobQueue* queue, StitchedSensor& sensor, const StitchGrid& grid) {
    constexpr z64f toleratedCells = 10; // how far below its cell's highest a point may lie
    constexpr z32s nothing = std::numeric_limits<z32s>::min();
    const SensorPoints& input = sensor.input;
    const AlongProfile along(sensor.toCells(grid), grid);
    const z32s tolerance = std::min(clampToInt32(toleratedCells * along.cellSize / grid.scale.z), 32767);
    // With a negative z scale, larger raw values lie lower. Flipping the sign lets the passes
    // below treat larger as higher in both cases.
    const z32s upwards = input.scale.z < 0 ? -1 : 1;
    // A buffer that findSmears filled is kept, so its marks count here too. Entries nobody marked
    // are read as 0 below, which relies on allocate clearing a new buffer.
    if (sensor.isHidden.empty()) TRY(sensor.isHidden.allocate(input.rows * input.columns));
    return runInBands(queue, input.rows, [&](z64s begin, z64s end) -> zResult {
        // One buffer per band, so bands don't disturb each other. It is refilled for every row, as
        // points are compared within their own row.
        Buffer<z32s> highest;
        TRY(highest.allocate(along.cells));
        for (z64s row = begin; row < end; ++row) {
            z8u* const isHidden = sensor.isHidden.data() + row * input.columns;
            // Index of the row's first used point in the whole input. With a stride of 100,
            // firstRow 2, firstColumn 10 and row 3 it is 510, so index 515 belongs to entry 5 of
            // the row's marks.
            const z64s first = (input.firstRow + row) * input.stride + input.firstColumn;
            // Calls work(height, cell, index) for the points that land in the map.
            const auto forEach = [&](auto&& work) {
                input.forEach(row, 0, input.columns, [&](zPoint3d32s point, z64s index) {
                    const z64f cell = along.at(point);
                    if (cell >= 0 && cell < z64f(along.cells))
                        work(point.z * upwards, z64s(cell), index - first);
                });
            };
            // Strays have to be marked before the highest points are sought, or one in the air
            // would hide the surface below it.
            forEachStray(input, row, 0, input.columns, [&](z64s index) { isHidden[index - first] = 1; });
            std::fill(highest.begin(), highest.end(), nothing);
            forEach([&](z32s height, z64s cell, z64s i) {
                if (isHidden[i]) return;
                highest[cell] = std::max(highest[cell], height);
            });
            // Needs the finished first pass. A point that isn't hidden has already raised its own
            // cell there, so `nothing` never gets into the subtraction, which it would overflow.
            forEach([&](z32s height, z64s cell, z64s i) {
                if (!isHidden[i]) isHidden[i] = height < highest[cell] - tolerance;
            });
            // Applies where the used part reaches the real end of a row; the border of a cropped
            // part is an ordinary point. Being marked last, the end points have still taken part
            // in covering others.
            if (input.firstColumn == 0) isHidden[0] = 1;
            if (input.firstColumn + input.columns == input.stride) isHidden[input.columns - 1] = 1;
        }
        return 1;
    });
}

static zResult addSensors(RvoJobQueue* queue, SampleSpreader& spreader, Items<StitchedSensor> sensors,
                          const StitchGrid& grid) {
    for (StitchedSensor& sensor : sensors)
        TRY(spreader.add(queue, sensor.input.rows, sensor.input.columns, sensor.samples(grid)));
    return 1;
}

// The surface has to be known from all sensors before any sample is added, so that one sensor's
// points can be dropped under another's. The limit follows from the grid: cells of 0.5 mm with
// height steps of 0.25 mm give a steepest rise of 96, and 97 is passed on.
zResult spreadSharply(RvoJobQueue* queue, SampleSpreader& spreader, Items<StitchedSensor> sensors,
                      const StitchGrid& grid) {
    for (StitchedSensor& sensor : sensors)
        TRY(spreader.findSurface(queue, sensor.input.rows, sensor.input.columns, sensor.samples(grid, true)));
    TRY(spreader.keepToSurface(queue, clampToInt32(grid.steepest()) + 1));
    return addSensors(queue, spreader, sensors, grid);
}

zResult spreadSensors(RvoJobQueue* queue, SampleSpreader& spreader, Items<StitchedSensor> sensors,
                      const StitchGrid& grid, Layers layers) {
    // Comes before hideCovered, which leaves marked points out when it seeks the highest ones. A
    // smear in the air would otherwise hide real surface.
    for (StitchedSensor& sensor : sensors) TRY(findSmears(queue, sensor.input, sensor.pose, sensor.isHidden));
    if (layers == Layers::Uncovered || layers == Layers::TopView)
        for (StitchedSensor& sensor : sensors) TRY(hideCovered(queue, sensor, grid));
    const bool isSharp = layers == Layers::Sharp || layers == Layers::TopView;
    return (isSharp ? spreadSharply : addSensors)(queue, spreader, sensors, grid);
}

zResult findRange(RvoJobQueue* queue, Map<z32s> heights, MeanRange& range) {
    Buffer<MeanRange> rows;
    TRY(rows.allocate(heights.rows));
    TRY(runInBands(queue, heights.rows, [&](z64s y) {
        MeanRange row = {.low = std::numeric_limits<z32s>::max(), .high = SampleSpreader::noMean};
        for (const z32s height : Items<z32s>{heights.row(y), heights.columns}) {
            const bool isKnown = height != SampleSpreader::noMean;
            row.low = isKnown ? std::min(row.low, height) : row.low;
            // Needs no test for unknown heights: `high` starts at noMean, so another noMean can't
            // change it. A row without heights keeps count 0.
            row.high = std::max(row.high, height);
            row.count += isKnown;
        }
        rows[y] = row;
    }));
    range = {};
    for (const MeanRange& row : rows) range.include(row);
    return 1;
}

zResult makeOutput(RvoJobQueue* queue, const SampleSpreader& spreader, const StitchGrid& grid,
                   bool hasIntensity, OutputMap& output) {
    Owned<zArray2> heights;
    MeanRange range;
    output.scale = grid.scale;
    output.offset = grid.offset;
    TRY(makeMap<z32s>(heights, grid.rows, grid.columns));
    if (hasIntensity) TRY(makeMap<z8u>(output.intensities, grid.rows, grid.columns));
    TRY(spreader.writeMeans(queue, mapOf<z32s>(heights), mapOf<z8u>(output.intensities), range));
    return packHeights(queue, mapOf<z32s>(heights), SampleSpreader::noMean, range.low, range.high, output,
                       StitchGrid::heightParts);
}

zResult makeWorkingMaps(RvoJobQueue* queue, const SampleSpreader& spreader, const StitchGrid& grid,
                        bool hasIntensity, WorkingMaps& maps) {
    MeanRange range;
    TRY(makeMap<z32s>(maps.heights, grid.rows, grid.columns));
    TRY(makeMap<z16s>(maps.mask, grid.rows, grid.columns));
    if (hasIntensity) TRY(makeMap<z8u>(maps.intensities, grid.rows, grid.columns));
    TRY(spreader.writeMeans(queue, mapOf<z32s>(maps.heights), mapOf<z8u>(maps.intensities), range));
    const Items<z32s> heights = itemsOf<z32s>(maps.heights.get());
    const Items<z16s> mask = itemsOf<z16s>(maps.mask.get());
    return runInBands(queue, heights.count, [&](z64s i) {
        // The mask has to be taken first, since the next line overwrites noMean. A height of 36
        // parts becomes 2 steps with mask 1, so a real height of 0 still differs from an empty
        // cell.
        mask[i] = heights[i] != SampleSpreader::noMean;
        heights[i] = mask[i] ? roundInt32(z64f(heights[i]) / StitchGrid::heightParts) : 0;
    });
}

namespace {

struct Columns {
    z64s begin, end;
};
// The end is used as exclusive. Either one may lie outside the map, so the drawing loops clamp
// them.
Columns columnsOf(const StitchedSensor& sensor, const StitchGrid& grid) {
    const auto columnAt = [&](z64f x) { return z64s(toInt32((x - grid.offset.x) / grid.scale.x)); };
    return {columnAt(sensor.startX), columnAt(sensor.endX)};
}

// From nearly 0 at the edges to 1 in the middle.
void drawTent(z64f* weights, Columns sensor, z64s columns) {
    // The added 2 keeps weights above 0 up to the edge, which matters because shareColumns takes a
    // weight above 0 as "this sensor sees the column". For columns 0 to 10, half is 6 and the
    // middle 5, so column 0 gets 1/6.
    const z64f half = std::max(1.0, z64f(sensor.end - sensor.begin + 2) / 2);
    const z64s middle = (sensor.begin + sensor.end) / 2;
    for (z64s c = std::max<z64s>(sensor.begin, 0); c < std::min(sensor.end, columns); ++c)
        weights[c] = 1 - z64f(std::abs(c - middle)) / half;
}

// Up to the columns `alone` that no other sensor sees.
void drawRamps(z64f* weights, Columns sensor, Columns alone, z64s columns) {
    // Changes only columns that the sensor shares with others, as its own have weight 1 and unseen
    // ones 0. A ramp never lowers the tent. With the sensor starting at 0 and its own columns at
    // 4, the left ramp runs from 0.2 in column 0 to 0.8 in column 3.
    const auto raise = [&](z64s begin, z64s end, z64s top, z64s length) {
        for (z64s c = std::max<z64s>(begin, 0); c < std::min(end, columns); ++c)
            if (weights[c] > 0 && weights[c] < 1)
                weights[c] = std::max(weights[c], 1 - z64f(std::abs(c - top)) / z64f(length));
    };
    if (alone.begin >= alone.end) return;
    raise(sensor.begin, alone.begin, alone.begin, alone.begin - sensor.begin + 1);
    raise(alone.end, sensor.end, alone.end - 1, sensor.end - alone.end + 2);
}

}

zResult shareColumns(Items<StitchedSensor> sensors, const StitchGrid& grid, bool ownColumnsRise,
                     bool& isShared) {
    constexpr z64f leastShare = 0.01; // so that cells which one sensor barely sees have a height
    const z64s columns = grid.columns;
    Buffer<z64f> weights; // a row for each sensor
    TRY(weights.allocate(sensors.count * columns));
    const auto weightsOf = [&](z64s sensor) { return weights.data() + sensor * columns; };
    for (z64s s = 0; s < sensors.count; ++s) drawTent(weightsOf(s), columnsOf(sensors[s], grid), columns);

    z64s single = 0, multiple = 0;
    Buffer<Columns> alone;
    TRY(alone.allocate(sensors.count));
    // An empty range, which drawRamps skips for a sensor without columns of its own. Otherwise it
    // grows to span the first to the last own column, even if shared ones lie between.
    for (Columns& part : alone) part = {columns, 0};
    for (z64s c = 0; c < columns; ++c) {
        z64s count = 0, only = 0;
        for (z64s s = 0; s < sensors.count; ++s)
            if (weightsOf(s)[c] > 0) {
                ++count;
                only = s;
            }
        multiple += count > 1;
        if (count != 1) continue;
        ++single;
        weightsOf(only)[c] = 1;
        alone[only] = {std::min(alone[only].begin, c), c + 1};
    }

    z64f least = 0; // share of a sensor at its very edge
    if (ownColumnsRise) {
        for (z64s s = 0; s < sensors.count; ++s)
            drawRamps(weightsOf(s), columnsOf(sensors[s], grid), alone[s], columns);
    } else {
        const z64f count = z64f(sensors.count);
        // For two sensors with 30 shared and 90 single columns this is 30 / 90 / 1 * 2 / 3 = 0.22,
        // so `least` is about 0.05. It reaches 1, and sharing ends, once shared columns are 1.5
        // times the single ones.
        const z64f overlap = z64f(multiple) / z64f(single) / (count - 1) * count / 3;
        least = overlap * overlap;
    }
    isShared = least < 1; // not if it is no number: nothing is seen by one sensor alone
    for (StitchedSensor& sensor : sensors) TRY(sensor.shares.allocate(isShared ? columns : 0));
    if (!isShared) return 1;

    for (z64s c = 0; c < columns; ++c) {
        z64f most = 0;
        for (z64s s = 0; s < sensors.count; ++s) most = std::max(most, weightsOf(s)[c]);
        for (z64s s = 0; s < sensors.count; ++s) {
            // Weights are taken relative to the strongest sensor in the column, which thus gets
            // the full share. A sensor at half of that, with `least` 0.04, gets 0.04 + 0.25 * 0.96
            // = 0.28. In a column that no tent covers, every sensor counts fully.
            const z64f part = most > 0 ? weightsOf(s)[c] / most : 1;
            const z64f share = part > 0 ? least + part * part * (1 - least) : 0;
            sensors[s].shares[c] = roundInt32(std::max(share, leastShare) * SampleSpreader::fullShare);
        }
    }
    return 1;
}
