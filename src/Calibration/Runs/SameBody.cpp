#include "Calibration/Runs/SameBody.h"

#include "Calibration/Runs/CalibrationTool.h"
#include "InfoManage/Job/CalibrationReport.h"

namespace {

// What a sensor saw, in cells across its view.
class CellView {
public:
    zResult read(RVOElementSurfaceData* surface, const SensorScan& scan) {
        constexpr z64s samples = 400'000;
        const zPoint64f size = {std::abs(scan.scale.x) * z64f(scan.labels.columns),
                                std::abs(scan.scale.y) * z64f(scan.labels.rows)};
        start_ = {std::min(scan.offset.x, scan.offset.x + scan.scale.x * z64f(scan.labels.columns)),
                  std::min(scan.offset.y, scan.offset.y + scan.scale.y * z64f(scan.labels.rows))};
        cell_ = {size.x / across, size.y / across};
        TRY(cells_.allocate(across * across));
        std::fill(cells_.begin(), cells_.end(), Cell{});
        SensorPoints input;
        TRY(readUnfilled(surface, scan, &input)); // what is no body was taken out of the map
        const RvoTransform3D toMillimetres = input.toMillimetres();
        const z64s step = z64s(std::sqrt(z64f(input.rows * input.columns) / samples)) + 1;
        for (z64s row = 0; row < input.rows; row += step)
            for (z64s column = 0; column < input.columns; column += step) {
                const zPoint3d32s raw = input.pointAt(row, column);
                if (SensorPoints::isValid(raw))
                    add(pointToOuter(toMillimetres, {z64f(raw.x), z64f(raw.y), z64f(raw.z)}));
            }
        return 1;
    }
    z64f cellSize() const { return std::max(cell_.x, cell_.y); }

    // Calls visit(place) for each cell that shows a single surface.
    template <class Visit> void forSurfaces(z64f thickest, Visit&& visit) const {
        for (const Cell& cell : cells_)
            if (cell.count >= fewest && cell.high - cell.low < thickest) visit(1 / cell.count * cell.sum);
    }
    // How deep below that place it saw something, all around it. Less than nothing where it didn't.
    z64f depthBelow(zPoint3d64f place) const {
        const z64f x = (place.x - start_.x) / cell_.x, y = (place.y - start_.y) / cell_.y;
        if (!(x >= 1 && y >= 1 && x < across - 1 && y < across - 1)) return -1;
        z64f depth = HUGE_VAL;
        for (const z64s down : {-1, 0, 1})
            for (const z64s right : {-1, 0, 1}) {
                const Cell& cell = cells_[(z64s(y) + down) * across + z64s(x) + right];
                if (cell.count < fewest) return -1;
                depth = std::min(depth, place.z - cell.sum.z / cell.count);
            }
        return depth;
    }

private:
    static constexpr z64s across = 64;
    static constexpr z64f fewest = 5; // points in a cell
    struct Cell {
        zPoint3d64f sum = {};
        z64f count = 0, low = HUGE_VAL, high = -HUGE_VAL;
    };
    void add(zPoint3d64f place) {
        const z64f x = (place.x - start_.x) / cell_.x, y = (place.y - start_.y) / cell_.y;
        if (!(x >= 0 && y >= 0 && x < across && y < across)) return;
        Cell& cell = cells_[z64s(y) * across + z64s(x)];
        cell.sum += place, ++cell.count;
        cell.low = std::min(cell.low, place.z), cell.high = std::max(cell.high, place.z);
    }

    Buffer<Cell> cells_;
    zPoint64f start_ = {0, 0}, cell_ = {0, 0}; // mm
};

// What a sensor sees beside its body can't stand where another one looks through, at what lies behind.
bool seesThrough(const CellView& view, const CellView& other, const RvoTransform3D& toOther) {
    constexpr z64f cells = 3, fewest = 15, leastShare = 0.005;
    const z64f depth = cells * std::max(view.cellSize(), other.cellSize());
    z64f seen = 0, through = 0;
    view.forSurfaces(depth, [&](zPoint3d64f place) {
        const z64f below = other.depthBelow(pointToOuter(toOther, place));
        ++seen, through += below > depth;
    });
    return through >= fewest && through > leastShare * seen;
}

// By how many mm a sensor stands otherwise beside another one than before. Angles may have been set by hand
// since, and are rough.
z64f displacement(const RvoTransform3D& was, const RvoTransform3D& otherWas, const RvoTransform3D& is,
                  const RvoTransform3D& otherIs) {
    constexpr z64f least = 10, ofDistance = 0.25;                                    // the former in mm
    if (lengthOf(originOf(was)) == 0 || lengthOf(originOf(otherWas)) == 0) return 0; // set back
    const zPoint3d64f before = originOf(RvoGeomCommon_Affine_T(was) * otherWas),
                      now = originOf(RvoGeomCommon_Affine_T(is) * otherIs);
    const z64f moved = lengthOf(now - before);
    return moved > least + ofDistance * std::max(lengthOf(before), lengthOf(now)) ? moved : 0;
}

}

zResult doubtSameBody(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                      const Buffer<RvoTransform3D>& toBody, zText256& doubt) {
    doubt[0] = 0;
    RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(surface);
    const auto configured = [&](z64s i) {
        return RvoSensorConfig_SensorTransformMatrix(config, scans[i].sensor);
    };
    const auto wasAligned = [&](z64s i) {
        return RvoSensorConfig_SensorCalibTimeStamp(config, scans[i].sensor) != 0;
    };
    const z64s count = std::min<z64s>(scans.size(), CalibrationTool::mostSensors);
    CellView views[CalibrationTool::mostSensors];
    for (z64s i = 0; i < count; ++i) TRY(views[i].read(surface, scans[i]));
    for (z64s i = 0; i < count; ++i)
        for (z64s other = 0; other < count; ++other) {
            if (i == other) continue;
            const z32s first = scans[i].sensor + 1, second = scans[other].sensor + 1;
            if (seesThrough(views[i], views[other], RvoGeomCommon_Affine_T(toBody[other]) * toBody[i]))
                return zStrPrintf(doubt, sizeof doubt, calibrationError::seesThrough, second, first);
            if (!wasAligned(i) || !wasAligned(other)) continue;
            if (const z64f moved = displacement(configured(i), configured(other), toBody[i], toBody[other]);
                moved > 0)
                return zStrPrintf(doubt, sizeof doubt, calibrationError::displaced, second, moved, first);
        }
    return 1;
}
