// A scan that is compared with another one: where its pixels lie, and which pixel sees a place.
#pragma once

#include "Polygonizing/StitchedSensor.h"
#include "Utilities/NormalEquations.h"
#include "Utilities/PlaneFit.h"

// A pixel of a scan, and where it lies in the common frame.
struct ScanPixel {
    z64s row, column;
};
struct ScanPatch {
    zPoint3d64f middle, normal; // towards the sensor
    z64f roughness;             // mm, root mean square beside the plane
};

class ComparedScan {
public:
    explicit ComparedScan(const StitchedSensor& sensor)
        : sensor_(sensor),
          input_(sensor.input),
          toCommon_(sensor.pose * input_.toMillimetres()),
          toRaw_(RvoGeomCommon_Affine_T(toCommon_)),
          up_(normalized(axisZ(sensor.pose))) {
        constexpr z64s samples = 32;
        LinearFit<3> columns, rows;
        forSamples({0, 0}, {input_.rows, input_.columns}, samples, [&](ScanPixel pixel) {
            const zPoint3d32s point = input_.pointAt(pixel.row, pixel.column);
            if (!SensorPoints::isValid(point)) return;
            const z64f place[] = {1, z64f(point.x), z64f(point.y)};
            columns.add(&place[0], z64f(pixel.column));
            rows.add(&place[0], z64f(pixel.row));
        });
        isKnown_ = columns.solve(column_) && rows.solve(row_);
    }

    z64s rows() const { return input_.rows; }
    z64s columns() const { return input_.columns; }
    zPoint3d64f up() const { return up_; }
    bool isInside(ScanPixel pixel) const {
        return pixel.row >= 0 && pixel.row < rows() && pixel.column >= 0 && pixel.column < columns();
    }
    bool isKnown() const { return isKnown_; } // else it shows too little, or points in no order
    z64f pitch() const {
        return std::max(std::abs(input_.scale.x / column_[1]), std::abs(input_.scale.y / row_[2]));
    }
    z64f width() const { return z64f(columns()) * std::abs(input_.scale.x / column_[1]); }

    // Calls visit(pixel) for up to `samples` rows and columns between two corners. They aren't quite
    // straight: every fifth row may be missing.
    template <class Visit>
    static void forSamples(ScanPixel begin, ScanPixel end, z64s samples, Visit&& visit) {
        constexpr z64s bend = 3;
        const z64s height = end.row - begin.row, width = end.column - begin.column;
        const z64s rows = std::min(samples, height), columns = std::min(samples, width);
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x)
                visit(ScanPixel{
                    begin.row + std::min((2 * y + 1) * height / (2 * rows) + x % bend, height - 1),
                    begin.column + std::min((2 * x + 1) * width / (2 * columns) + y % bend, width - 1)});
    }

    bool findPlace(ScanPixel pixel, zPoint3d64f& place) const {
        const zPoint3d32s point = input_.pointAt(pixel.row, pixel.column);
        if (!SensorPoints::isValid(point)) return false;
        place = pointToOuter(toCommon_, sensor_.correct(point));
        return true;
    }
    // The pixel that sees a place, or would. Clouds have their points only roughly in columns and rows.
    bool findPixel(zPoint3d64f place, ScanPixel& pixel) const {
        constexpr z32s mostSteps = 8;
        const zPoint3d64f raw = pointToOuter(toRaw_, place);
        constexpr z64f half = 0.51; // right between two pixels, either will do
        const auto inPixels = [&](const z64f* fit, z64f constant, z64f x, z64f y) {
            const z64f pixels = constant * fit[0] + x * fit[1] + y * fit[2];
            return std::abs(pixels) < half ? 0 : toInt32(std::floor(pixels + 0.5));
        };
        pixel = {inPixels(row_, 1, raw.x, raw.y), inPixels(column_, 1, raw.x, raw.y)};
        for (z32s step = 0; step < mostSteps; ++step) {
            if (!isInside(pixel)) return false;
            const zPoint3d32s point = input_.pointAt(pixel.row, pixel.column);
            if (!SensorPoints::isValid(point)) return !input_.points;
            const z64f x = raw.x - point.x, y = raw.y - point.y;
            const ScanPixel way = {inPixels(row_, 0, x, y), inPixels(column_, 0, x, y)};
            if (way.row == 0 && way.column == 0) return true;
            pixel = {pixel.row + way.row, pixel.column + way.column};
        }
        return false;
    }
    // The surface around a pixel, over or under a place near it.
    bool findPatch(ScanPixel pixel, zPoint3d64f place, ScanPatch& patch) const {
        constexpr z64s reach = 3, fewest = 20;
        constexpr z64f leastFacing = 0.35; // cosine; walls seen from the side are unsure
        const zPoint3d64f raw = pointToOuter(toRaw_, place);
        zPoint3d64f points[(2 * reach + 1) * (2 * reach + 1)];
        z64s count = 0;
        PlaneSums sums;
        for (z64s row = pixel.row - reach; row <= pixel.row + reach; ++row)
            for (z64s column = pixel.column - reach; column <= pixel.column + reach; ++column) {
                if (!isInside({row, column})) continue;
                const zPoint3d32s point = input_.pointAt(row, column);
                if (!SensorPoints::isValid(point)) continue;
                const zPoint3d64f p = sensor_.correct(point) - raw;
                sums.add(p);
                points[count++] = p;
            }
        FittedPlane plane;
        if (count < fewest || !sums.solve({}, &plane)) return false;
        z64f squares = 0;
        for (const zPoint3d64f p : Items<zPoint3d64f>{points, count})
            squares += (p.z - plane.at(p.x, p.y)) * (p.z - plane.at(p.x, p.y));
        patch.roughness = std::sqrt(squares / z64f(count)) * std::abs(input_.scale.z);
        patch.middle = pointToOuter(toCommon_, {raw.x, raw.y, raw.z + plane.at(0, 0)});
        patch.normal = normalized(cross(vectorToOuter(toCommon_, {1, 0, plane.slopeX}),
                                        vectorToOuter(toCommon_, {0, 1, plane.slopeY})));
        const z64f facing = dot(patch.normal, up_);
        if (facing < 0) patch.normal = -patch.normal;
        return std::abs(facing) > leastFacing;
    }

private:
    const StitchedSensor& sensor_;
    const SensorPoints& input_;
    RvoTransform3D toCommon_, toRaw_;
    zPoint3d64f up_;
    z64f column_[3], row_[3]; // of a point, from its raw x and y
    bool isKnown_ = false;
};

// The part of a scan that may show the same as another one.
struct SharedPart {
    ScanPixel begin, end = {0, 0};

    SharedPart(const ComparedScan& scan, const ComparedScan& other) : begin{scan.rows(), scan.columns()} {
        constexpr z64s samples = 40;
        const z64s rows = scan.rows() / samples + 1, columns = scan.columns() / samples + 1;
        ComparedScan::forSamples({0, 0}, {scan.rows(), scan.columns()}, samples, [&](ScanPixel pixel) {
            zPoint3d64f place;
            ScanPixel seen;
            if (!scan.findPlace(pixel, place) || !other.findPixel(place, seen)) return;
            begin = {std::min(begin.row, std::max<z64s>(pixel.row - rows, 0)),
                     std::min(begin.column, std::max<z64s>(pixel.column - columns, 0))};
            end = {std::max(end.row, std::min(pixel.row + rows, scan.rows())),
                   std::max(end.column, std::min(pixel.column + columns, scan.columns()))};
        });
    }
};
