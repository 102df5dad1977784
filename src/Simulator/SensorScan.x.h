// What one sensor sees: its grid, the surface in it, and what its camera can't see.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Numbers.h"
#include "Simulator/RvoSimulator.x.h"
#include "Utilities/SeededRandom.h"

// Takes the sensor's range, camera and directions, and the x axis with this many columns.
void setUpAcross(const RvoSimulator* simulator, z32s sensor, z32s columns, RvoSimulatorGrid& grid);
// Takes the rows from start to end, as far as 10000 of them go, and mirrors axes that run the other way.
// False when there are none.
bool setUpAlong(RvoSimulatorGrid& grid, z64f start, z64f end, z64f pitch);

// The grid of a linear scan or an area sensor. 0 when it would have 16 rows or columns at most.
zResult setUpGrid(const RvoSimulator* simulator, z32s sensor, bool areAllOnAxes, RvoSimulatorGrid& grid);
// `body` takes the scene to where it lies in the scan.
void setUpTransforms(const RvoSimulator* simulator, z32s sensor, const RvoTransform3D& body,
                     RvoSimulatorSlot& slot);
zResult makeSlotMaps(RvoSimulatorSlot& slot);
zResult renderSensor(RvoSimulator* simulator, RvoSimulatorSlot& slot); // by its grid and transforms

// Bodies that are formulas, not meshes (DrawnSurfaces.cpp). They lie in the plane of the sensor's grid.
void drawBallGrid(const RvoSimulator* simulator, RvoSimulatorSlot& slot);
void drawRoughnessStandard(RvoSimulator* simulator, RvoSimulatorSlot& slot);
inline bool isDrawnByFormula(const RvoSimulator* simulator) {
    const RvoGeomBcd* const scene = simulator->bcdFile.get(); // may also be a part from a file
    const z32s body = RvoGlobalParams_CalibrationBodyType(simulator->globalParams);
    return scene && scene->IsPlaced &&
           (body == RvoCalibrationBodyType_RoughnessStandard || body == RvoCalibrationBodyType_BallGrid);
}

// The body's pose, as long as the scene doesn't carry it.
inline RvoTransform3D bodyTransform(const RvoSimulator* simulator) {
    const RvoGeomBcd* scene = simulator->bcdFile.get();
    return scene && scene->IsPlaced ? unitTransform
                                    : RvoGeomCommon_Transform3d(simulator->parameter.BodyCoordinate);
}

// From a lit point, the camera's sight line descends row by row; what lies below it is hidden.
struct SightLine {
    bool towardsLater;  // rows; or towards earlier ones
    z64f startDescents; // how far below the point the line is in the next row, in descents
    z64f tolerance;     // steps around the line in which points are lost at random; 0 for none
};

// Of the sensor, from the lowest to the highest: parts from files have smooth faces. Those of simulated
// bodies are rough themselves.
inline z64f sensorNoise(const RvoSimulator* simulator) {
    const RvoGeomBcd* const scene = simulator->bcdFile.get();
    return scene && !scene->IsPlaced ? std::max(simulator->parameter.NoiseLevel, 0.0) : 0;
}

// Drops what lies outside of the Z range or in a shadow, measures the rest, adds the noise, and gives pixels
// without data the lowest height. descentOf(x, height) is what the line descends from row to row.
template <class DescentOf>
zResult finishSlot(RvoSimulator* simulator, RvoSimulatorSlot& slot, const SightLine& line,
                   const DescentOf& descentOf) {
    const Map<z32s> heights = mapOf<z32s>(slot.Range);
    const Map<z16s> mask = mapOf<z16s>(slot.ScanIntensity);
    const RvoSimulatorGrid& grid = slot.grid;
    const z32s low = roundInt32(grid.zMinimum / grid.pitch.z),
               high = roundInt32(grid.zMaximum / grid.pitch.z);
    const bool hasCamera = grid.camera.Z > grid.zMaximum; // else there is nothing to tell a shadow from
    const z64s rows = heights.rows, step = line.towardsLater ? 1 : -1;

    struct Range {
        z32s low = std::numeric_limits<z32s>::max(), high = std::numeric_limits<z32s>::min();
    };
    Range measured[64];
    const z64s strips = std::min<z64s>(std::size(measured), heights.columns);
    const auto finishColumn = [&](z64s x, Range& range) {
        const auto isLit = [&](z64s y) { return mask.at(y, x) > 0; };
        for (z64s i = 0; i < rows; ++i) {
            const z64s y = line.towardsLater ? i : rows - 1 - i;
            const z32s height = heights.at(y, x);
            if (!isLit(y) || height <= low || height >= high) {
                mask.at(y, x) = 0;
                continue;
            }
            range = {std::min(range.low, height), std::max(range.high, height)};
            if (!hasCamera) continue;
            const z64f descent = descentOf(x, height);
            z64f offset = -line.startDescents * descent;
            const z64s reach = line.towardsLater ? rows - y - 2 : y - 2;
            for (z64s m = 1; m < reach; ++m, offset -= descent) {
                const z64s q = y + m * step;
                const z64f above = z64f(heights.at(q, x)) - height;
                if (isLit(q) && above > std::trunc(offset)) break;
                const z64f off = std::abs(above - offset);
                if (off < line.tolerance &&
                    line.tolerance - off <
                        line.tolerance * randomAt(simulator->seed, z64u(q * heights.columns + x)))
                    continue;
                mask.at(q, x) = 0;
            }
        }
    };
    const z64s workers = simulator->jobQueue ? RvoJobQueue_ThreadCount(simulator->jobQueue) : 1;
    const auto finishStrips = [&](z64s begin, z64s end) -> zResult {
        for (z64s strip = begin; strip < end; ++strip)
            for (z64s x = heights.columns * strip / strips; x < heights.columns * (strip + 1) / strips; ++x)
                finishColumn(x, measured[strip]);
        return 1;
    };
    TRY(runInBands(simulator->jobQueue, std::min(strips, 4 * workers), 0, strips, finishStrips));

    Range all;
    for (const Range& range : measured) all = {std::min(all.low, range.low), std::max(all.high, range.high)};
    slot.isEmpty = all.low > all.high;
    if (slot.isEmpty) all = {32767, -32767};
    const z64f noise = sensorNoise(simulator);
    slot.lowest = all.low * grid.pitch.z - noise / 2;
    slot.highest = all.high * grid.pitch.z + noise / 2;
    const z64f steps = std::min(noise / grid.pitch.z, 1e9);
    const z32s half = toInt32(std::ceil(steps / 2));
    const z64f middle = half - steps / 2 + 0.5; // positive numbers are rounded faster
    const auto noiseAt = [=, seed = simulator->seed](z64s i) {
        return steps > 0 ? z32s(randomAt(seed, z64u(i)) * steps + middle) - half : 0;
    };
    return runInBands(simulator->jobQueue, workers, 0, rows, [=](z64s begin, z64s end) -> zResult {
        for (z64s i = begin * heights.columns; i < end * heights.columns; ++i)
            heights.data[i] = mask.data[i] > 0 ? heights.data[i] + noiseAt(i) : all.low;
        return 1;
    });
}
