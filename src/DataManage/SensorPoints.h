// What a sensor delivered, as points: a raw cloud, or a map of heights. For loops over millions of them.
//
//     SensorPoints input;
//     TRY(input.readRaw(surface, sensor)); // or readUniform(surface, stream)
//     const RvoTransform3D toCells = ... * input.toMillimetres();
//     for (z64s row = 0; row < input.rows; ++row)
//         input.forEach(row, 0, input.columns, [&](zPoint3d32s point, z64s index) {
//             const zPoint3d64f place = pointToOuter(toCells, {z64f(point.x), z64f(point.y), z64f(point.z)});
//         });
//
// Points count in raw units. Axes that run backwards have a negative scale, so that no loop needs to know.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/NoHeight.h"
#include "Utilities/RvoGeomTransform.h"

#include <algorithm>
#include <cmath>
#include <tuple>

struct SensorPoints {
    static constexpr z16s missing = noHeight;

    const zPoint3d16s* points = nullptr;  // or
    const z16s* heights = nullptr;        // or
    const z32s* workingHeights = nullptr; // of a working map: the lowest number where there is none,
    const z16s* mask = nullptr;           // or where this isn't above 0
    const z8u* intensities = nullptr;     // one for each, or null
    z64s firstColumn = 0, firstRow = 0;   // of the used part of the input
    z64s columns = 0, rows = 0;           // of that part
    z64s stride = 0;                      // columns of the whole input
    zPoint3d64f scale = {}, offset = {};  // a raw point p lies at p * scale + offset millimetres
    z32s steepest = 1 << 15;              // larger steps in raw z between neighbours are jumps
    z32s fewestBeside = 5;                // points that tell a stray: round parts end in fewer

    // Selects the sensor. Gives -997 when it has no points, too few of them or no scale.
    zResult readRaw(RVOElementSurfaceData* surface, z32s sensor) {
        constexpr z32s fewest = 10;
        constexpr z64f smallestScale = 1e-9;
        *this = {};
        TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
        points = RVOElementSurfaceData_RawSensorInput(surface, sensor);
        const z64s inputRows = RVOElementSurfaceData_RawSensorInputSizeY(surface, sensor);
        stride = RVOElementSurfaceData_RawSensorInputSizeX(surface, sensor);
        if (!points || stride < fewest || inputRows < fewest) return zFailure_NoInput;
        intensities = RVOElementSurfaceData_RawSensorPointIntensity(surface, sensor);
        usePart(RVOElementSurfaceData_RawSensorPartStartX(surface, sensor),
                RVOElementSurfaceData_RawSensorPartSizeX(surface, sensor),
                RVOElementSurfaceData_RawSensorPartStartY(surface, sensor),
                RVOElementSurfaceData_RawSensorPartSizeY(surface, sensor), inputRows);
        scale = RVOElementSurfaceData_RawSensorPCScale(surface, sensor);
        offset = RVOElementSurfaceData_RawSensorPCOffset(surface, sensor);
        if (!(scale.x >= smallestScale && scale.y >= smallestScale && scale.z >= smallestScale))
            return zFailure_NoInput;
        return reverseAsSet(surface, sensor);
    }
    // Turns the axes round that the sensor counts backwards. Selects the sensor.
    zResult reverseAsSet(RVOElementSurfaceData* surface, z32s sensor) {
        TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
        RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(surface);
        if (RvoSensorConfig_SensorXReversed(config, sensor)) reverseX();
        if (RVOElementSurfaceData_InvertY(surface)) reverseY();
        if (RvoSensorConfig_SensorZReversed(config, sensor)) reverseZ();
        return 1;
    }
    void reverseX() { std::tie(scale.x, offset.x) = std::pair(-scale.x, -offset.x); }
    void reverseY() { std::tie(scale.y, offset.y) = std::pair(-scale.y, -offset.y); }
    void reverseZ() { std::tie(scale.z, offset.z) = std::pair(-scale.z, -offset.z); }

    // A map is read as it lies: its columns and rows are the raw x and y. usePart takes a part of it.
    zResult readUniform(RVOElementSurfaceData* surface, z32s stream) {
        *this = {};
        heights = RVOElementSurfaceData_UniformStreamInput(surface, stream);
        if (!heights) return zFailure_NoInput;
        intensities = RVOElementSurfaceData_UniformStreamInputIntensity(surface, stream);
        stride = columns = RVOElementSurfaceData_UniformStreamInputSizeX(surface, stream);
        rows = RVOElementSurfaceData_UniformStreamInputSizeY(surface, stream);
        scale = RVOElementSurfaceData_UniformStreamInputScale(surface, stream);
        offset = RVOElementSurfaceData_UniformStreamInputOffset(surface, stream);
        return columns > 0 && rows > 0 && scale.x > 0 && scale.y > 0 && scale.z > 0 ? 1 : zFailure_NoInput;
    }

    // The working maps of the selected frame, as they lie. Gives -997 when there are none.
    zResult readWorking(RVOElementSurfaceData* surface) {
        *this = {};
        const Map<z32s> given = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
        const Map<z16s> valid = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
        const Map<z8u> grey = mapOf<z8u>(RVOElementSurfaceData_IntensityMap(surface));
        const z32s sensor = RVOElementSurfaceData_SensorIndex(surface);
        if (!given || valid.rows != given.rows || valid.columns != given.columns) return zFailure_NoInput;
        workingHeights = given.data;
        mask = valid.data;
        if (grey.count() == given.count()) intensities = grey.data;
        stride = columns = given.columns;
        rows = given.rows;
        scale = RVOElementSurfaceData_Scale(surface, sensor);
        offset = RVOElementSurfaceData_Offset(surface, sensor);
        return 1;
    }

    // A map of heights that lie in its own frame, such as a working map with its mask.
    static SensorPoints ofMap(const Map<z32s>& map, const Map<z16s>& valid, zPoint3d64f scale) {
        SensorPoints points;
        points.workingHeights = map.data;
        points.mask = valid.data;
        points.columns = points.stride = map.columns;
        points.rows = map.rows;
        points.scale = scale;
        points.setSteepest(scale);
        return points;
    }

    // Neighbours whose heights differ by more than three times their distance belong to different surfaces.
    void setSteepest(zPoint3d64f spacing) {
        steepest =
            std::clamp(clampToInt32(3 * std::max(spacing.x, spacing.y) / std::abs(scale.z)), 2, 1 << 16);
    }

    // What of the part lies in the input.
    void usePart(z64s column, z64s columnCount, z64s row, z64s rowCount, z64s inputRows) {
        firstColumn = std::clamp<z64s>(column, 0, stride);
        firstRow = std::clamp<z64s>(row, 0, inputRows);
        columns = std::clamp<z64s>(column + columnCount, firstColumn, stride) - firstColumn;
        rows = std::clamp<z64s>(row + rowCount, firstRow, inputRows) - firstRow;
    }

    RvoTransform3D toMillimetres() const {
        return {scale.x, 0, 0, offset.x, 0, scale.y, 0, offset.y, 0, 0, scale.z, offset.z};
    }

    // Calls visit(point, index) for the valid points of a row of the part, from column `begin` of it to
    // `end` - 1. Intensities have the same index.
    template <class Visit> void forEach(z64s row, z64s begin, z64s end, Visit&& visit) const {
        const z64s first = (firstRow + row) * stride + firstColumn;
        if (points) {
            for (z64s i = first + begin; i < first + end; ++i) {
                const zPoint3d16s point = points[i];
                if (point.x != missing && point.y != missing && point.z != missing)
                    visit(zPoint3d32s{point.x, point.y, point.z}, i);
            }
            return;
        }
        const auto visitMap = [&]<class T>(const T* map) {
            const z32s y = z32s(firstRow + row);
            for (z64s i = first + begin; i < first + end; ++i)
                if (map[i] != std::numeric_limits<T>::min())
                    visit(zPoint3d32s{z32s(firstColumn + i - first), y, map[i]}, i);
        };
        if (heights) return visitMap(heights);
        if (!mask) return visitMap(workingHeights);
        const z32s y = z32s(firstRow + row);
        for (z64s i = first + begin; i < first + end; ++i)
            if (mask[i] > 0) visit(zPoint3d32s{z32s(firstColumn + i - first), y, workingHeights[i]}, i);
    }
    bool showsAnything() const {
        bool isSeen = false;
        for (z64s row = 0; row < rows && !isSeen; ++row)
            forEach(row, 0, columns, [&](zPoint3d32s, z64s) { isSeen = true; });
        return isSeen;
    }
    static bool isValid(zPoint3d32s p) { return p.x != missing && p.y != missing && p.z != missing; }
    // Of the part. z is `missing` where there is none.
    zPoint3d32s pointAt(z64s row, z64s column) const {
        return at((firstRow + row) * stride + firstColumn + column,
                  {z32s(firstColumn + column), z32s(firstRow + row)});
    }

    // Along the surface from a point's neighbours before it to those behind it, in its row or in its column.
    // At jumps and borders one side has to do, and alone it is the axis. At edges the flatter side counts:
    // nothing lies above a step's top.
    zPoint3d32s stepAcross(z64s row, z64s index, zPoint3d32s point) const {
        const z64s column = index - (firstRow + row) * stride - firstColumn;
        return step(point, index, 1, column, columns - 1 - column, {1, 0, 0});
    }
    zPoint3d32s stepAlong(z64s row, z64s index, zPoint3d32s point) const {
        return step(point, index, stride, row, rows - 1 - row, {0, 1, 0});
    }

private:
    zPoint3d32s at(z64s index, zPoint3d32s onMap) const {
        if (points) return {points[index].x, points[index].y, points[index].z};
        if (heights) return {onMap.x, onMap.y, heights[index]};
        const z32s height = workingHeights[index];
        const bool isKnown = mask ? mask[index] > 0 : height != std::numeric_limits<z32s>::min();
        return {onMap.x, onMap.y, isKnown ? height : missing};
    }
    static zPoint3d32s from(zPoint3d32s a, zPoint3d32s b) { return {b.x - a.x, b.y - a.y, b.z - a.z}; }
    zPoint3d32s step(zPoint3d32s point, z64s index, z64s distance, z64s before, z64s after,
                     zPoint3d32s axis) const {
        if (before > 0 && after > 0) {
            const zPoint3d32s last = at(index - distance, {point.x - axis.x, point.y - axis.y});
            const zPoint3d32s next = at(index + distance, {point.x + axis.x, point.y + axis.y});
            const z32s up = next.z - point.z, down = point.z - last.z;
            if (isValid(last) && isValid(next) && std::abs(up) < steepest && std::abs(down) < steepest &&
                isStraight(up - down, 1))
                return from(last, next);
        }
        return stepInGaps(point, index, distance, before, after, axis);
    }
    bool isStraight(z64s bend, z64s pixels) const { return 6 * std::abs(bend) < steepest * pixels; }
    zPoint3d32s stepInGaps(zPoint3d32s point, z64s index, z64s distance, z64s before, z64s after,
                           zPoint3d32s axis) const {
        // The nearest valid neighbour within the surface, as a way from the point.
        const auto find = [&](z64s sign, z64s available, z64s& pixels) {
            for (pixels = 1; pixels <= std::min<z64s>(available, 3); ++pixels) {
                const z32s way = z32s(sign * pixels);
                const zPoint3d32s next =
                    at(index + way * distance, {point.x + way * axis.x, point.y + way * axis.y});
                if (!isValid(next)) continue;
                if (std::abs(next.z - point.z) >= steepest * pixels) break;
                return from(point, next);
            }
            pixels = 0;
            return zPoint3d32s{};
        };
        z64s back, ahead;
        const zPoint3d32s last = find(-1, before, back), next = find(1, after, ahead);
        if (!back && !ahead) return axis;
        if (!back) return next;
        if (!ahead) return from(last, {});
        const z64s up = next.z * back, down = -last.z * ahead; // as if both were as far away
        if (isStraight(up - down, back * ahead)) return from(last, next);
        zPoint3d32s way = std::abs(up) < std::abs(down) ? next : from(last, {});
        if ((up > 0) != (down > 0)) way.z = 0; // on a rib
        return way;
    }
};
