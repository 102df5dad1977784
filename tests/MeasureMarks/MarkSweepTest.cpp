// Marks and boards in scans with intensities, on parts and scans as they really are.
#include "Sweep.h"

#include "MeasureMarks/ImageScene.h"
#include "Utilities/RvoMark.h"

namespace {

// How bright the part is at a place, 0 to 1, and seen by a pixel of this size.
using Pattern = std::function<z64f(z64f x, z64f y, z64f pixel)>;

// Each sensor's map with the brightness of what it shows.
class BrightScan {
public:
    explicit BrightScan(Pattern pattern) : pattern_(std::move(pattern)) {}

    void feed(SweptJob& job) {
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        const z32s count = z32s(job.scan.sensors.size());
        RvoGlobalParams_SetSensorCount(job.params(), count);
        heights_.clear(), greys_.clear();
        heights_.reserve(z64u(count)), greys_.reserve(z64u(count));
        for (z32s s = 0; s < count; ++s) {
            const SimulatedSensor& sensor = job.scan.sensors[z64u(s)];
            ASSERT_EQ(RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(job), s, sensor.pose),
                      1);
            heights_.push_back(job.scan.heightsOf(s));
            greys_.push_back(greysOf(job.scan, sensor, heights_.back()));
            ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights_.back().data(),
                                                                   greys_.back().data(), 1, 0, s),
                      1);
            ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInputInfos(
                          surface, sensor.pitch, sensor.offset(), z32u(sensor.columns), z32u(sensor.rows), s),
                      1);
        }
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
    }

private:
    std::vector<z8u> greysOf(const SimulatedScan& scan, const SimulatedSensor& sensor,
                             const std::vector<z16s>& heights) const {
        std::vector<z8u> greys;
        for (z64u i = 0; i < heights.size(); ++i) {
            const z64u column = i % z64u(sensor.columns), row = i / z64u(sensor.columns);
            const zPoint3d64f seen = {sensor.offset().x + z64f(column) * sensor.pitch.x, 0,
                                      heights[i] * sensor.pitch.z};
            const zPoint3d64f at = pointToInner(scan.part, pointToOuter(sensor.frameOf(z64f(row)), seen));
            const z64f noise = 4 * (randomAt(5, i) - 0.5);
            const bool isSeen = heights[i] != SimulatedScan::noHeight;
            greys.push_back(
                isSeen
                    ? z8u(40 + 160 * pattern_(at.x, at.y, std::max(sensor.pitch.x, sensor.pitch.y)) + noise)
                    : z8u(0));
        }
        return greys;
    }

    Pattern pattern_;
    std::vector<std::vector<z16s>> heights_;
    std::vector<std::vector<z8u>> greys_;
};

// Of an edge that a pixel sees this far inside it.
z64f shareOf(z64f inside, z64f pixel) { return std::clamp(0.5 + inside / pixel, 0.0, 1.0); }

SimulatedScan plate() {
    SimulatedScan scan;
    scan.sensors[0].columns = 260, scan.sensors[0].rows = 240;
    scan.noise = 0.002;
    scan.add(Plane{});
    return scan;
}

TEST(MarkSweep, MarksOfScans) {
    constexpr z64f pitch = 6, radius = 1.5;
    const auto nearest = [](z64f x) { return pitch * std::clamp(std::round(x / pitch), -1.0, 1.0); };
    BrightScan scan([=](z64f x, z64f y, z64f pixel) {
        return shareOf(radius - std::hypot(x - nearest(x), y - nearest(y)), pixel);
    });
    Sweep sweep(plate());
    sweep.run([&](SweptJob& job) {
        RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_MarkerDetection);
        job.apply([&] { scan.feed(job); });
        const auto misses = [&](auto&& countOf) {
            return [&](RvoElementItem* own) {
                z64f result = 0;
                for (const RvoMark& mark : itemsOf<RvoMark>(RvoElementItem_ExtraParams(own))) {
                    const zPoint3d64f at = pointToInner(job.place(), {mark.markX, mark.markY, mark.markZ});
                    countOf(result, lengthOf(at - zPoint3d64f{nearest(at.x), nearest(at.y), 0}));
                }
                return result;
            };
        };
        job.expect("centres", item, misses([](z64f& most, z64f miss) { most = std::max(most, miss); }), 0,
                   0.02);
    });
}

TEST(MarkSweep, BoardsOfScans) {
    constexpr z64f square = 3;
    BrightScan scan([=](z64f x, z64f y, z64f pixel) {
        constexpr z64f halfX = 3.5, halfY = 3.5; // squares
        if (std::abs(x) > halfX * square || std::abs(y) > halfY * square) return 0.0;
        const auto wave = [&](z64f at) { // -1 or 1, with a ramp over the edges
            const z64f part = at / square + 0.5, toEdge = part - std::round(part);
            const z64f sign = z64s(std::round(part) + 1000) % 2 ? 1 : -1;
            return sign * std::clamp(2 * toEdge * square / pixel, -1.0, 1.0);
        };
        return 0.5 + 0.5 * wave(x) * wave(y);
    });
    Sweep sweep(plate());
    sweep.run([&](SweptJob& job) {
        RvoElementItem* const item = job.add(RvoItemType_Checkerboard, RvoCommand_Checkerboard);
        RvoElementItem_SetSensitivity1(item, 1);
        job.apply([&] { scan.feed(job); });
        job.expect("square", item, RvoElementItem_DimensionZ, square, 0.01);
    });
}

}
