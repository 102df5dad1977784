// From a block back to the factory's grids.
#include "Calibration/Sensors/StereoCalibration.h"
#include "Calibration/Sensors/StereoPoints.h"

#include <array>

namespace {

class GridWriter {
public:
    GridWriter(RvoJobQueue* queue, const RvoQbCalibrationParams& block)
        : queue_(queue), block_(block), view_(block), frame_(RvoGeomCommon_Transform3d(block.sensorFrame)) {
        const z64f margin = (z64f(block.heightMax) - block.heightMin) / block.disparityLevels / 10;
        low_ = block.heightMin - margin, high_ = block.heightMax + margin;
    }

    zResult writeDisparity(PointGrid& grid) {
        const z64f first = z64f(block_.disparityMin) / block_.DisparityDStep;
        return write(grid, block_.DisparityYCount, block_.DisparityXCount, block_.disparityLevels,
                     block_.disparityMin, block_.DisparityDStep, [&](z64s row, z64s column) {
                         const zPoint64f cell = disparityCell(block_, row, column);
                         zPoint64f place;
                         const bool isSeen = placeOf(0, cell, place);
                         const zPoint64f plane = isSeen ? view_.planeOf(0, place) : zPoint64f{};
                         return [=, this](z64s level, zPoint3d64f& point) {
                             zPoint64f other;
                             if (!isSeen || !placeOf(1, {cell.x + first + z64f(level), cell.y}, other))
                                 return false;
                             point = view_.between(plane, view_.planeOf(1, other));
                             return correct(point, block_.correctionZ);
                         };
                     });
    }

    zResult writePhase(PointGrid& grid, z32s camera) {
        const z64f first = z64f(block_.phaseMin) / block_.PhasePStep;
        return write(grid, block_.PhaseYCount, block_.PhaseXCount, block_.phaseLevels, block_.phaseMin,
                     block_.PhasePStep, [&, camera](z64s row, z64s column) {
                         zPoint64f place;
                         const bool isSeen = placeOf(camera, phaseCell(block_, row, column), place);
                         const zPoint64f plane = isSeen ? view_.planeOf(camera, place) : zPoint64f{};
                         const std::array<z64f, 3> phase = {block_.phase1[camera].at(plane.x, plane.y),
                                                            block_.phase2[camera].at(plane.x, plane.y),
                                                            block_.phase3[camera].at(plane.x, plane.y)};
                         return [=, this](z64s level, zPoint3d64f& point) {
                             z64f height;
                             if (!isSeen || !heightOfPhase(phase.data(), first + z64f(level), height))
                                 return false;
                             point = view_.atHeight(camera, plane, height);
                             return correct(point, block_.phaseCorrection[camera]);
                         };
                     });
    }

private:
    bool placeOf(z32s camera, zPoint64f grid, zPoint64f& place) const {
        return sensorPlaceOf(block_.cameras[camera], block_.toPixelX[camera].at(grid.x, grid.y),
                             block_.toPixelY[camera].at(grid.x, grid.y), place);
    }
    // False beyond the calibrated heights.
    bool correct(zPoint3d64f& point, const LayeredPolynomial& height) const {
        if (!(point.z >= low_ && point.z <= high_)) return false;
        const z64f layer = block_.layerOf(point.z);
        point = pointToOuter(frame_, {point.x + block_.correctionX.at(point.x, point.y, layer),
                                      point.y + block_.correctionY.at(point.x, point.y, layer),
                                      point.z + height.at(point.x, point.y, layer)});
        return true;
    }

    // pointsOf(row, column) gives a function for the levels of a cell. Levels without a point between others
    // get a mark.
    template <class PointsOf>
    zResult write(PointGrid& grid, z64s rows, z64s columns, z64s levels, z32s firstValue, z32u step,
                  PointsOf&& pointsOf) {
        constexpr z64s mostPoints = z64s(1) << 26;
        if (rows < 1 || columns < 1 || levels < 1 || rows > mostPoints || columns > mostPoints / rows ||
            levels > mostPoints / (rows * columns))
            return zFailure_BadFormat;
        Buffer<zPoint3d32f> points;
        TRY(points.allocate(rows * columns * levels));
        TRY(grid.cells.make(rows, columns));
        const Map<zPoint32s> cells = grid.cells.map();
        TRY(runInBands(queue_, rows, [&](z64s row) {
            for (z64s column = 0; column < columns; ++column) {
                const auto pointAt = pointsOf(row, column);
                zPoint3d32f* const to = points.data() + (row * columns + column) * levels;
                z64s first = levels, last = -1;
                for (z64s level = 0; level < levels; ++level) {
                    zPoint3d64f point;
                    const bool isThere = pointAt(level, point);
                    to[level] = isThere
                                    ? zPoint3d32f{z32f(point.x), z32f(point.y), z32f(-point.z)}
                                    : zPoint3d32f{PointGrid::noPoint, PointGrid::noPoint, PointGrid::noPoint};
                    if (!isThere) continue;
                    first = std::min(first, level);
                    last = level;
                }
                cells.at(row, column) =
                    last < first ? zPoint32s{PointGrid::emptyCell, PointGrid::emptyCell}
                                 : zPoint32s{z32s(firstValue + first * step), z32s(last + 1 - first)};
            }
        }));
        z64s count = 0;
        for (z64s i = 0; i < cells.count(); ++i) count += std::max(cells.data[i].y, 0);
        for (StoredArray<z32f>* array : {&grid.x, &grid.y, &grid.z}) TRY(array->make(count));
        z64s next = 0;
        for (z64s i = 0; i < cells.count(); ++i) {
            const zPoint32s cell = cells.data[i];
            if (cell.y < 1) continue;
            const zPoint3d32f* from = points.data() + i * levels + (cell.x - firstValue) / z64s(step);
            for (z32s level = 0; level < cell.y; ++level, ++from, ++next)
                grid.x.items()[next] = from->x, grid.y.items()[next] = from->y,
                grid.z.items()[next] = from->z;
        }
        return 1;
    }

    RvoJobQueue* const queue_;
    const RvoQbCalibrationParams& block_;
    const StereoView view_;
    const RvoTransform3D frame_;
    z64f low_, high_;
};

}

zResult fillStereoFile(RvoJobQueue* queue, StereoFile& file) {
    RvoQbCalibrationParams& block = file.block;
    // Steps divide, and pools are files like any other.
    for (const z32u step :
         {block.DisparityXStep, block.DisparityYStep, block.DisparityDStep, block.PhasePStep})
        if (step < 1 || step > INT16_MAX) return zFailure_BadFormat;
    if (!(block.heightMax > block.heightMin) || block.disparityLevels < 1) return zFailure_BadFormat;
    const z32u rows = block.ProjectionYCount, columns = block.ProjectionXCount;
    const StereoCamera& first = block.cameras[0];
    if (!first.hasPicture() || rows < 1 || columns < 1 || rows > z32u(first.height) ||
        columns > z32u(first.width))
        return zFailure_BadFormat;

    for (z32s camera = 0; camera < 2; ++camera) {
        TRY(file.projectionX[camera].make(rows, columns));
        TRY(file.projectionY[camera].make(rows, columns));
        const Map<z32s> x = file.projectionX[camera].map(), y = file.projectionY[camera].map();
        const z64f stepX = block.cameras[0].pixelX * block.ProjectionXStep,
                   stepY = block.cameras[0].pixelY * block.ProjectionYStep;
        TRY(runInBands(queue, rows, [&](z64s row) {
            const z64f v = z64f(row - z64s(rows) / 2) * stepY;
            for (z64s column = 0; column < z64s(columns); ++column) {
                const z64f u = z64f(column - z64s(columns) / 2) * stepX;
                x.at(row, column) = roundInt32(block.toGridX[camera].at(u, v));
                y.at(row, column) = roundInt32(block.toGridY[camera].at(u, v));
            }
        }));
    }
    GridWriter writer(queue, block);
    TRY(writer.writeDisparity(file.disparity));
    for (z32s camera = 0; camera < 2; ++camera) TRY(writer.writePhase(file.phase[camera], camera));
    block.DisparityCount = z32u(file.disparity.x.items().count);
    for (z32s camera = 0; camera < 2; ++camera)
        block.PhaseCount[camera] = z32u(file.phase[camera].x.items().count);
    return 1;
}
