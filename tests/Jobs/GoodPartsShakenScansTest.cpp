// What vibration correction and the filters make of ordinary parts: never worse than the scan was.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Sweep.h"

namespace {

using std::numbers::pi;
using Height = std::function<z64f(z64f x, z64f y)>;

constexpr z32s kinds = 9;
Height drawForm(GoodPart& part, z32s kind) {
    const z64f step = part.between(0.5, 3), width = part.between(3, 8), edge = part.between(0.2, 0.6),
               place = part.between(-6, 6);
    const auto slope = [=](z64f inside) { return step * std::clamp(inside / edge, 0.0, 1.0); };
    switch (kind) {
    case 0:
        return [](z64f, z64f) { return 0; };
    case 1:
        return [=](z64f x, z64f) { return slope(x - place); }; // a shoulder
    case 2:
        return [=](z64f x, z64f) { return slope(width / 4 - std::abs(std::remainder(x, width))); }; // ribs
    case 3:
        return [=](z64f x, z64f) { return std::min(std::abs(x - place), 8.0); }; // a V-block
    case 4:
        return [=](z64f x, z64f) {
            return 0.3 * std::max(std::hypot(x - place, 1) - 1 + x - place, 0.0);
        };  // a bent sheet
    case 5: // a housing with a rounded pocket
        return [=](z64f x, z64f y) {
            const z64f u = std::max(std::abs(x) - width, 0.0), v = std::max(std::abs(y) - width / 2, 0.0),
                       inside = std::clamp(2 - std::hypot(u, v), 0.0, 2.0);
            return -std::sqrt(4 - (2 - inside) * (2 - inside));
        };
    case 6:
        return [=](z64f x, z64f) { return std::sqrt(900 - x * x) - 30; }; // a shaft
    case 7:                                                               // bosses
        return [=](z64f x, z64f y) {
            return slope(width / 3 - std::hypot(std::remainder(x, width), std::remainder(y, width)));
        };
    default:
        return [=](z64f x, z64f y) { return std::sqrt(40000 - x * x - y * y) - 200; }; // a dome
    }
}

// How far the heights of a job's map lie off the part, at some places; negative where there is none.
std::vector<z64f> errorsOf(const SimulatedScan& scan, RVOElementSurfaceData* surface) {
    const SimulatedSensor& sensor = scan.sensors[0];
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
    const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    const zPoint3d64f scale = RVOElementSurfaceData_Scale(surface, 0),
                      offset = RVOElementSurfaceData_Offset(surface, 0);
    constexpr z64s step = 3;
    std::vector<z64f> errors;
    for (z64s y = step; y < heights.rows - step; y += step)
        for (z64s x = step; x < heights.columns - step; x += step) {
            const z64f truth =
                scan.heightAt(sensor, (z64f(x) * scale.x + offset.x - sensor.offset().x) / sensor.pitch.x,
                              (z64f(y) * scale.y + offset.y - sensor.offset().y) / sensor.pitch.y);
            errors.push_back(mask.at(y, x) > 0 ? std::abs(heights.at(y, x) * scale.z + offset.z - truth)
                                               : -1);
        }
    return errors;
}

// Where both have heights. The few pixels at edges that belong to either side don't count.
void expectNoWorse(GoodPart& part, const std::vector<z64f>& before, const std::vector<z64f>& after,
                   z64f share) {
    struct Size {
        z64f usual = 0, large = 0; // root mean square of 98 in 100, and what these reach
    };
    const auto sizeOf = [&](const std::vector<z64f>& errors) {
        std::vector<z64f> seen;
        for (z64u i = 0; i < errors.size(); ++i)
            if (before[i] >= 0 && after[i] >= 0) seen.push_back(errors[i]);
        std::ranges::sort(seen);
        seen.resize(z64u(0.98 * z64f(seen.size())));
        Size size = {.large = seen.back()};
        for (const z64f error : seen) size.usual += error * error / z64f(seen.size());
        size.usual = std::sqrt(size.usual);
        return size;
    };
    const Size old = sizeOf(before), now = sizeOf(after);
    part.expect("usual error", now.usual, 0, share * old.usual);
    part.expect("large error", now.large, 0, 1.2 * old.large);
}

void drawScan(GoodPart& part) {
    SimulatedSensor& sensor = part.scan.sensors[0];
    sensor.pitch = {0.1, 0.1, 0.001};
    sensor.columns = 220, sensor.rows = 180;
    part.scan.add(Relief{drawForm(part, part.number % kinds), 30});
    part.scanAsUsual(1);
    if (part.happens(0.5)) // along the lines or across them
        part.scan.part = RvoGeomCommon_Transform3d({.A = part.between(-1, 1),
                                                    .B = part.between(-1, 1),
                                                    .C = 90. * part.oneOf(4) + part.between(-1, 1)});
}

TEST(GoodParts, ShakenScans) {
    measureGoodParts([](GoodPart& part) {
        drawScan(part);
        part.scan.noise = part.between(0.001, 0.005);
        const z64f height = part.happens(0.3) ? 0 : part.between(0.005, 0.04), period = part.between(0.8, 3),
                   rocking = part.between(-0.5, 0.5);
        part.scan.spoil = [=](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
            const z64u columns = z64u(sensor.columns);
            for (z64u i = 0; i < heights.size(); ++i)
                heights[i] += height * (1 + rocking * (2 * z64f(i % columns) / z64f(columns) - 1)) *
                              std::sin(2 * pi * z64f(i / columns) * sensor.pitch.y / period);
        };
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_VibrationCorrection), 1);
        job.start();
        part.scan.feed(job);
        const std::vector<z64f> before = errorsOf(part.scan, RvoElement_SurfaceData(job));
        ASSERT_EQ(RvoElement_Apply(job), 1);
        part.expect("vibration", height, height, 0);
        expectNoWorse(part, before, errorsOf(part.scan, RvoElement_SurfaceData(job)), 1.03);
        part.expectNoMessage(job.message());
    });
}

// Some points are reflections, and some of the surface is lost.
TEST(GoodParts, FilteredScans) {
    measureGoodParts([](GoodPart& part) {
        drawScan(part);
        part.scan.noise = part.between(0.002, 0.01);
        part.scan.spoil = spoilClusters;
        const bool removes = part.happens(0.6), smooths = part.happens(0.6), fills = part.happens(0.6);
        const z32s width = 2 + part.oneOf(2);
        part.scan.outliers = removes ? 0.01 : 0;
        const auto measure = [&](bool isFiltered) {
            MadeJob job;
            RvoGlobalParams_SetOutlierEliminating(job.params(), isFiltered && removes, width, 1);
            RvoGlobalParams_SetSmoothing(job.params(), isFiltered && smooths, width, 1);
            RvoGlobalParams_SetGapsFilling(job.params(), isFiltered && fills, 8, 1);
            part.scan.feed(job);
            return errorsOf(part.scan, RvoElement_SurfaceData(job));
        };
        const std::vector<z64f> before = measure(false), after = measure(true);
        const auto isLost = [](z64f error) { return error < 0; };
        part.expect("filters", removes + 2 * smooths + 4 * fills, 0, 9);
        expectNoWorse(part, before, after, 1.02);
        part.expect("gaps", z64f(std::ranges::count_if(after, isLost)), 0,
                    (fills ? 0.2 : 1) * z64f(std::ranges::count_if(before, isLost)));
    });
}

}
