// At places all over a scan, planes are laid through the pixels around them, in both scans. The gap is the
// median of their distances: most even places are seen by both.
#include "Polygonizing/ScanGaps.h"

#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Fits/PlaneFit.h"
#include "Utilities/Median.h"

namespace {

struct Pixel {
    z64s row, column;
};

class Scan {
public:
    explicit Scan(const StitchedSensor& sensor)
        : sensor_(sensor),
          input_(sensor.input),
          toCommon_(sensor.pose * input_.toMillimetres()),
          toRaw_(RvoGeomCommon_Affine_T(toCommon_)),
          up_(normalized(axisZ(sensor.pose))) {
        LinearFit<3> columns, rows;
        forSamples([&](Pixel pixel, zPoint3d32s point) {
            const z64f place[] = {1, z64f(point.x), z64f(point.y)};
            columns.add(&place[0], z64f(pixel.column));
            rows.add(&place[0], z64f(pixel.row));
        });
        isKnown_ = columns.solve(column_) && rows.solve(row_);
    }

    zPoint3d64f up() const { return up_; }
    bool isKnown() const { return isKnown_; } // else it shows too little, or points in no order
    z64f pitch() const {
        return std::max(std::abs(input_.scale.x / column_[1]), std::abs(input_.scale.y / row_[2]));
    }
    z64f width() const { return z64f(input_.columns) * std::abs(input_.scale.x / column_[1]); }
    zPoint3d64f placeOf(zPoint3d32s point) const { return pointToOuter(toCommon_, sensor_.correct(point)); }

    // Calls visit(pixel, point) for up to 40 rows and columns. They aren't quite straight: every fifth row
    // may be missing.
    template <class Visit> void forSamples(Visit&& visit) const {
        constexpr z64s most = 40, bend = 3;
        const z64s rows = std::min(most, input_.rows), columns = std::min(most, input_.columns);
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                const Pixel pixel = {
                    std::min((2 * y + 1) * input_.rows / (2 * rows) + x % bend, input_.rows - 1),
                    std::min((2 * x + 1) * input_.columns / (2 * columns) + y % bend, input_.columns - 1)};
                const zPoint3d32s point = input_.pointAt(pixel.row, pixel.column);
                if (SensorPoints::isValid(point)) visit(pixel, point);
            }
    }

    struct Patch {
        zPoint3d64f middle, normal; // towards the sensor
        z64f roughness;             // mm, root mean square beside the plane
    };
    // The surface above or below a place. False when there is too little of it.
    bool findPatch(zPoint3d64f place, Patch& patch) const {
        constexpr z64s reach = 2, fewest = 12; // pixels
        const zPoint3d64f raw = pointToOuter(toRaw_, place);
        Pixel middle;
        if (!findPixel(raw, middle)) return false;
        zPoint3d64f points[(2 * reach + 1) * (2 * reach + 1)];
        z64s count = 0;
        PlaneSums sums;
        for (z64s row = middle.row - reach; row <= middle.row + reach; ++row)
            for (z64s column = middle.column - reach; column <= middle.column + reach; ++column) {
                if (!isInside({row, column})) continue;
                const zPoint3d32s point = input_.pointAt(row, column);
                if (SensorPoints::isValid(point)) sums.add(points[count++] = sensor_.correct(point) - raw);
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
        if (dot(patch.normal, up()) < 0) patch.normal = -patch.normal;
        return true;
    }

private:
    bool isInside(Pixel pixel) const {
        return pixel.row >= 0 && pixel.row < input_.rows && pixel.column >= 0 &&
               pixel.column < input_.columns;
    }
    // The pixel that sees a place, or would. Clouds have their points only roughly in columns and rows.
    bool findPixel(zPoint3d64f raw, Pixel& pixel) const {
        constexpr z32s mostSteps = 8;
        const auto inPixels = [](const z64f* fit, z64f constant, z64f x, z64f y) {
            return toInt32(std::floor(constant * fit[0] + x * fit[1] + y * fit[2] + 0.5));
        };
        pixel = {inPixels(row_, 1, raw.x, raw.y), inPixels(column_, 1, raw.x, raw.y)};
        for (z32s step = 0; step < mostSteps; ++step) {
            if (!isInside(pixel)) return false;
            const zPoint3d32s point = input_.pointAt(pixel.row, pixel.column);
            if (!SensorPoints::isValid(point)) return !input_.points;
            const z64f x = raw.x - point.x, y = raw.y - point.y;
            const Pixel way = {inPixels(row_, 0, x, y), inPixels(column_, 0, x, y)};
            if (way.row == 0 && way.column == 0) return true;
            pixel = {pixel.row + way.row, pixel.column + way.column};
        }
        return false;
    }

    const StitchedSensor& sensor_;
    const SensorPoints& input_;
    RvoTransform3D toCommon_, toRaw_;
    zPoint3d64f up_;          // towards the sensor
    z64f column_[3], row_[3]; // of a point, from its raw x and y
    bool isKnown_ = false;
};

}

zResult WidestGap::compare(const StitchedSensor& scan, const StitchedSensor& other) {
    constexpr z64s fewest = 50;
    constexpr z64f ofWidth = 1. / 700, ofPixel = 1. / 6; // calibrated sensors bend a little
    constexpr z64f leastFacing = 0.5;                    // cosine: what lies steeper is unsure
    const Scan first(scan), second(other);
    if (!first.isKnown() || !second.isKnown()) return 1;
    const z64f least = std::max(ofWidth * std::max(first.width(), second.width()),
                                ofPixel * std::max(first.pitch(), second.pitch()));
    Buffer<z64f> gaps;
    zResult status = 1;
    first.forSamples([&](Pixel, zPoint3d32s point) {
        const zPoint3d64f place = first.placeOf(point);
        Scan::Patch here, there;
        if (status != 1 || !second.findPatch(place, there) || !first.findPatch(place, here)) return;
        const bool isEven = std::max(here.roughness, there.roughness) < least;
        if (isEven && dot(here.normal, second.up()) > leastFacing &&
            dot(there.normal, first.up()) > leastFacing)
            status = gaps.append(std::abs(dot(there.middle - here.middle, here.normal)));
    });
    TRY(status);
    if (gaps.size() < fewest) return 1;
    if (const z64f gap = medianOf(gaps); gap > std::max(least, width))
        *this = {gap, scan.number, other.number};
    return 1;
}

zResult WidestGap::compare(RvoJobQueue* queue, Items<const StitchedSensor> scans) {
    constexpr z64s partners = 4;
    const auto isBeside = [=](z64s way) { return way <= partners || way >= scans.count - partners; };
    Buffer<WidestGap> gaps;
    TRY(gaps.allocate(scans.count));
    TRY(runInBands(queue, scans.count, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i)
            for (z64s j = 0; j < i; ++j)
                if (isBeside(i - j)) TRY(gaps[i].compare(scans[j], scans[i]));
        return 1;
    }));
    for (const WidestGap& gap : gaps)
        if (gap.width > width) *this = gap;
    return 1;
}

zResult WidestGap::tellOfSensors(RvoGlobalParams* params) const {
    if (!(width > 0) || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "Sensors %d and %d see the same surface %.*f mm apart: align the sensors first.", first + 1,
        second + 1, decimals(), width);
}
