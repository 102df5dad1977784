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
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Maps/NoHeight.h"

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
    bool isDense = false;                 // nearly all points have neighbours

    // Selects the sensor. Gives -997 when it has no points, too few of them or no scale.
    zResult readRaw(RVOElementSurfaceData* surface, z32s sensor) {
        constexpr z32s fewest = 10;
        constexpr z64f smallestScale = 1e-9; // mm; less means that none is set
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

    // Neighbours whose heights differ by more than three times their distance belong to different surfaces.
    void setSteepest(zPoint3d64f spacing) {
        steepest =
            std::clamp(clampToInt32(3 * std::max(spacing.x, spacing.y) / std::abs(scale.z)), 2, 1 << 16);
        isDense = looksDense();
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

    // Whether all that is known beside a point lies far above or below it: no surface has such points. Nor
    // does one have a single point in the midst of a shadow. Two of them may lie side by side. Only a pair at
    // one height may be something, as the top of a pin is.
    bool isStray(z64s row, z64s index, zPoint3d32s point) const {
        constexpr z32s fewest = 3; // neighbours that tell
        const z64s column = index - (firstRow + row) * stride - firstColumn;
        const Beside beside = lookBeside(row, column, point);
        if (beside.near + beside.far == 0) return isDense && isAlone(row, column);
        if (beside.near > 1 || beside.far < fewest) return false;
        if (beside.near == 0) return !endsRoundSide(row, column, point);
        const zPoint3d32s partner = pointAt(beside.row, beside.column);
        const z32s level = steepest / 12; // a quarter of the points' distance
        return std::abs(partner.z - point.z) > level &&
               lookBeside(beside.row, beside.column, partner).near == 1 && !endsRoundSide(row, column, point);
    }
    // Calls visit(index) for the strays of a row, as forEach does for all points.
    template <class Visit> void forEachStray(z64s row, z64s begin, z64s end, Visit&& visit) const {
        constexpr z64s blockSize = 64;
        const z64s first = (firstRow + row) * stride + firstColumn;
        const auto visitIfLonely = [&](z64s column) {
            const zPoint3d32s point = pointAt(row, column);
            if (isValid(point) && isStray(row, first + column, point)) visit(first + column);
        };
        const auto visitFor = [&](auto&& heightAt) {
            for (z64s x = begin; x < end;) {
                if (x == 0 || x == columns - 1) {
                    visitIfLonely(x++);
                    continue;
                }
                // Most points have near ones on both sides: all of a block at once, vectorised.
                const z64s blockEnd = std::min({x + blockSize, end, columns - 1});
                decltype(heightAt(0)) around[blockSize + 2];
                for (z64s i = 0; i < blockEnd - x + 2; ++i) around[i] = heightAt(first + x - 1 + i);
                z8u isLonely[blockSize];
                z8u isAny = 0;
                for (z64s i = 0; i < blockEnd - x; ++i) {
                    isLonely[i] = (std::abs(around[i + 1] - around[i]) > steepest) |
                                  (std::abs(around[i + 1] - around[i + 2]) > steepest);
                    isAny |= isLonely[i];
                }
                for (z64s i = 0; isAny && i < blockEnd - x; ++i)
                    if (isLonely[i]) visitIfLonely(x + i);
                x = blockEnd;
            }
        };
        if (points) return visitFor([&](z64s i) { return z32s(points[i].z); });
        if (heights) return visitFor([&](z64s i) { return z32s(heights[i]); });
        constexpr z64s none = std::numeric_limits<z32s>::min();
        if (!mask) return visitFor([&](z64s i) { return z64s(workingHeights[i]); });
        visitFor([&](z64s i) { return mask[i] > 0 ? workingHeights[i] : none; });
    }

private:
    struct Beside {
        z32s near = 0, far = 0;   // neighbours on the point's surface, and others
        z64s row = 0, column = 0; // of the last near one
    };
    // Looks no further than to the second near one, which most points have in their row.
    Beside lookBeside(z64s row, z64s column, zPoint3d32s point) const {
        Beside beside;
        for (const z64s y : {row, row - 1, row + 1})
            for (z64s x = std::max<z64s>(column - 1, 0); x <= std::min(column + 1, columns - 1); ++x) {
                if (y < 0 || y >= rows || (y == row && x == column)) continue;
                const zPoint3d32s other = pointAt(y, x);
                if (!isValid(other)) continue;
                if (!isOnSurface(point, other)) {
                    ++beside.far;
                    continue;
                }
                beside.row = y;
                beside.column = x;
                if (++beside.near > 1) return beside;
            }
        return beside;
    }
    // Dark faces have few points, too, but more than one.
    bool isAlone(z64s row, z64s column) const {
        constexpr z64s reach = 3;
        for (z64s y = std::max<z64s>(row - reach, 0); y <= std::min(row + reach, rows - 1); ++y)
            for (z64s x = std::max<z64s>(column - reach, 0); x <= std::min(column + reach, columns - 1); ++x)
                if ((y != row || x != column) && isValid(pointAt(y, x))) return false;
        return true;
    }
    bool looksDense() const {
        constexpr z64s samples = 32;
        z32s count = 0, lonely = 0;
        for (z64s y = 0; y < samples; ++y)
            for (z64s x = 0; x < samples; ++x) {
                const z64s row = (2 * y + 1) * rows / (2 * samples),
                           column = (2 * x + 1) * columns / (2 * samples);
                const zPoint3d32s point = rows && columns ? pointAt(row, column) : zPoint3d32s{0, 0, missing};
                if (!isValid(point)) continue;
                const Beside beside = lookBeside(row, column, point);
                lonely += beside.near + beside.far == 0;
                ++count;
            }
        return 20 * lonely < count;
    }
    // The sides of balls and rods fall off more and more, up to 2.4 times as far with the last step.
    bool endsRoundSide(z64s row, z64s column, zPoint3d32s point) const {
        const auto heightAt = [&](z64s y, z64s x) {
            const bool isInside = x >= 0 && x < columns && y >= 0 && y < rows;
            const zPoint3d32s other = isInside ? pointAt(y, x) : zPoint3d32s{missing, missing, missing};
            return isValid(other) ? other.z : missing;
        };
        for (const z64s down : {-1, 0, 1})
            for (const z64s right : {-1, 0, 1}) {
                const z32s next = heightAt(row + down, column + right),
                           second = heightAt(row + 2 * down, column + 2 * right);
                if (next == missing || second == missing) continue;
                const z64s last = z64s(next) - point.z, before = z64s(second) - next;
                if (heightAt(row - down, column - right) == missing && last * before > 0 &&
                    std::abs(last) < 3 * std::abs(before))
                    return true;
            }
        return false;
    }
    // Clouds may have their points in any order: what lies far away tells nothing.
    bool isOnSurface(zPoint3d32s a, zPoint3d32s b) const {
        const z32s rise = std::abs(b.z - a.z);
        if (rise <= steepest || !points) return rise <= steepest;
        const z64f steepestThere =
            3 * std::hypot((b.x - a.x) * scale.x, (b.y - a.y) * scale.y) / std::abs(scale.z);
        return steepestThere > 2 * steepest && rise <= steepestThere;
    }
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
