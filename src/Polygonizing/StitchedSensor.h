// What the tools that join several sensors in one map share: where a sensor's points land in it, which of
// them lie under others, and how much each sensor counts where several overlap.
#pragma once

#include "Calibration/System/SensorPlace.h"
#include "DataManage/OutputSlots.h"
#include "DataManage/SensorPoints.h"
#include "Utilities/Maps/SampleSpreader.h"

constexpr z32s mostSensors = 16;

// The cells of a map. Cell (i, j) has its centre at offset + (i * scale.x, j * scale.y).
struct StitchGrid {
    // Heights are added up in parts of the output's steps, so that their mean is right to half a step.
    static constexpr z32s heightParts = 16;

    z64s columns = 0, rows = 0;
    zPoint3d64f scale = {}, offset = {};

    // From millimetres to cells and parts of a step.
    RvoTransform3D fromMillimetres() const {
        const z64f z = heightParts / scale.z;
        return {1 / scale.x, 0, 0, -offset.x / scale.x, 0, 1 / scale.y, 0, -offset.y / scale.y,
                0,           0, z, -offset.z * z};
    }
    // What a surface rises by at most from cell to cell; more is a wall.
    z64f steepest() const {
        constexpr z64f riseOverRun = 3; // 72 degrees
        return riseOverRun * std::max(scale.x, scale.y) / scale.z * heightParts;
    }
};

// A sample's slopes from two ways along its surface, such as to the next points of its row and of its column,
// in cells and parts of a step.
inline void setSlopes(SampleSpreader::Sample& sample, zPoint3d64f a, zPoint3d64f b) {
    constexpr z64f steepest = 1 << 20;
    const z64f perArea = 1 / (a.x * b.y - a.y * b.x);
    const z64f x = (a.z * b.y - b.z * a.y) * perArea, y = (b.z * a.x - a.z * b.x) * perArea;
    if (!(std::abs(x) < steepest && std::abs(y) < steepest)) return; // seen from the side
    sample.slopeX = clampToInt32(std::floor(x + 0.5));
    sample.slopeY = clampToInt32(std::floor(y + 0.5));
}

struct StitchedSensor {
    SensorPoints input;
    z32s number = 0;
    RvoTransform3D pose = unitTransform;    // from its own frame to the common one
    z64f startX = 0, endX = 0;              // of its data, in the common frame
    Buffer<z8u> isHidden;                   // for each point of the used part; empty when all count
    Buffer<z32s> shares;                    // for each column of the map; empty when sensors count alike
    const z64f* heightCorrection = nullptr; // 5 coefficients of a polynomial in y, in millimetres, or null
    const z32s* highest = nullptr;          // for each cell of the map; points above don't count. Or null
    struct {
        z32s count = 1;
        z64f length = 0; // in raw units, of a pixel
    } partsX, partsY;    // as which each point counts

    // Where others see finer, this sensor's points would leave holes between them: each becomes as many as
    // theirs would be in its pixel. Lengths are mm.
    void fillPixels(zPoint3d64f spacing, zPoint3d64f usual) {
        const auto fill = [](auto& parts, z64f spacing, z64f usual, z64f scale) {
            constexpr z64f tolerated = 0.2; // of a pixel: weights reach over that
            constexpr z64f most = 50;       // a bound for what hosts set
            const z64f ratio = spacing / usual - tolerated;
            parts = {ratio > 1 ? toInt32(std::ceil(std::min(ratio, most))) : 1, spacing / std::abs(scale)};
        };
        fill(partsX, spacing.x, usual.x, input.scale.x);
        fill(partsY, spacing.y, usual.y, input.scale.y);
    }
    // Corrects the points as the calibration of the motion along y asks for it.
    void followMotion(RvoSensorConfig* config);
    RvoTransform3D toCells(const StitchGrid& grid) const {
        return grid.fromMillimetres() * pose * input.toMillimetres();
    }
    zPoint3d64f correct(zPoint3d32s point) const {
        zPoint3d64f p = {z64f(point.x), z64f(point.y), z64f(point.z)};
        if (heightCorrection) {
            const z64f *c = heightCorrection, y = p.y * input.scale.y + input.offset.y;
            p.z += (c[0] + (c[1] + (c[2] + (c[3] + c[4] * y) * y) * y) * y) / input.scale.z;
        }
        return p;
    }

    // Gives the points of a part of a row to SampleSpreader; for its findSurface, heights will do.
    auto samples(const StitchGrid& grid, bool heightsOnly = false) const {
        return [this, heightsOnly, m = toCells(grid), last = grid.columns - 1, lastRow = grid.rows - 1,
                steepest = clampToInt32(grid.steepest())](z64s row, z64s begin, z64s end, auto&& add) {
            const z8u* const hidden = isHidden.empty() ? nullptr : isHidden.data() + row * input.columns;
            const z64s first = (input.firstRow + row) * input.stride + input.firstColumn;
            input.forEach(row, begin, end, [&](zPoint3d32s point, z64s index) {
                if (hidden && hidden[index - first]) return;
                const zPoint3d64f place = pointToOuter(m, correct(point));
                SampleSpreader::Sample sample = {place.x, place.y, nearest(place.z)};
                if (highest) {
                    const z64s x = std::clamp<z64s>(nearest(place.x), 0, last),
                               y = std::clamp<z64s>(nearest(place.y), 0, lastRow);
                    if (sample.height > highest[y * (last + 1) + x]) return;
                }
                const bool isWhole = partsX.count * partsY.count == 1;
                if (heightsOnly && isWhole) return add(sample);
                if (input.intensities) sample.intensity = input.intensities[index];
                if (!shares.empty()) sample.share = shares[std::clamp<z64s>(nearest(place.x), 0, last)];
                setSlopes(sample, m, input.stepAcross(row, index, point), input.stepAlong(row, index, point));
                if (std::max(std::abs(sample.slopeX), std::abs(sample.slopeY)) > steepest)
                    sample.slopeX = sample.slopeY = 0; // a wall, which a leaning sensor sees from the side
                isWhole ? add(sample) : addParts(sample, m, add);
            });
        };
    }

private:
    template <class Add>
    void addParts(const SampleSpreader::Sample& sample, const RvoTransform3D& m, Add&& add) const {
        const auto middleOf = [](const auto& parts, z32s i) {
            return ((i + 0.5) / parts.count - 0.5) * parts.length;
        };
        for (z32s j = 0; j < partsY.count; ++j)
            for (z32s i = 0; i < partsX.count; ++i) {
                const zPoint3d64f way = vectorToOuter(m, {middleOf(partsX, i), middleOf(partsY, j), 0});
                SampleSpreader::Sample part = sample;
                part.x += way.x;
                part.y += way.y;
                part.height = nearest(sample.height + sample.slopeX * way.x + sample.slopeY * way.y);
                add(part);
            }
    }
    static z32s nearest(z64f value) { return clampToInt32(std::floor(value + 0.5)); } // without branches
    static void setSlopes(SampleSpreader::Sample& sample, const RvoTransform3D& m, zPoint3d32s across,
                          zPoint3d32s along) {
        const auto inCells = [&](zPoint3d32s step) {
            return vectorToOuter(m, {z64f(step.x), z64f(step.y), z64f(step.z)});
        };
        ::setSlopes(sample, inCells(across), inCells(along));
    }
};

// What y of the raw points is multiplied by, when the motion's scale was corrected.
z64f motionScaling(RvoSensorConfig* config);
// Seams between tilted or turned sensors don't run along columns.
bool hasStraightSeams(RvoSensorConfig* config, z32s sensor);
// The output's scale that the user wants; 0 where he leaves it to the tool.
zPoint3d64f wantedScale(RvoGlobalParams* params);
// What it can be: more than half of the input's.
zPoint3d64f possibleScale(zPoint3d64f wanted, zPoint3d64f input);
// In the settings, where he wants one.
zResult showScale(RvoGlobalParams* params, zPoint3d64f scale);

// Marks the points that smeared edges show in the air. The buffer stays as it is when there can't be any.
zResult findSmears(RvoJobQueue* queue, const SensorPoints& input, const RvoTransform3D& toView,
                   Buffer<z8u>& isSmeared);

// Points of a row that lie much deeper than another one which lands in the same cells along it were seen
// beside an edge, or through a part. What lies more than the width of 10 cells below is hidden. So are
// strays, which would hide the surface under them, and the first and the last point of a row.
zResult hideCovered(RvoJobQueue* queue, StitchedSensor& sensor, const StitchGrid& grid);

// How surfaces that lie over one another are told apart.
enum class Layers {
    Mixed,     // they aren't
    Uncovered, // what lies under others in a sensor's profile was hidden before
    Sharp,     // a cell shows the highest one that it holds, never a height between them
    TopView    // both
};
zResult spreadSensors(RvoJobQueue* queue, SampleSpreader& spreader, Items<StitchedSensor> sensors,
                      const StitchGrid& grid, Layers layers);
// The same for Layers::Sharp, but leaves all points hidden that are.
zResult spreadSharply(RvoJobQueue* queue, SampleSpreader& spreader, Items<StitchedSensor> sensors,
                      const StitchGrid& grid);

// Of all heights but SampleSpreader::noMean.
zResult findRange(RvoJobQueue* queue, Map<z32s> heights, MeanRange& range);

// What was spread on the grid, for an output slot.
zResult makeOutput(RvoJobQueue* queue, const SampleSpreader& spreader, const StitchGrid& grid,
                   bool hasIntensity, OutputMap& output);

// What was spread on the grid, as the working maps of a sensor: heights in whole steps, and 0 with mask 0
// where there is none.
struct WorkingMaps {
    Owned<zArray2> heights, mask, intensities; // z32s, z16s, and z8u or none
};
zResult makeWorkingMaps(RvoJobQueue* queue, const SampleSpreader& spreader, const StitchGrid& grid,
                        bool hasIntensity, WorkingMaps& maps);

// Sensors that stand side by side count less towards their edges, so that no seam shows where they overlap.
// Gives them their shares. `ownColumnsRise`: shares rise towards the columns that a sensor sees alone.
// False when the sensors overlap so much that they had better count alike; they get no shares then.
zResult shareColumns(Items<StitchedSensor> sensors, const StitchGrid& grid, bool ownColumnsRise,
                     bool& isShared);
