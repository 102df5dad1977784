// What vibration correction and the filters make of ordinary parts: never worse than the scan was.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Sweep.h"

namespace {

using std::numbers::pi;
using Height = std::function<z64f(z64f x, z64f y)>;

// Waves of its own, most of which run in about one direction. Straight ones couldn't be told from vibration.
Height drawCasting(GoodPart& part) {
    struct Wave {
        z64f x, y, phase;
    };
    std::vector<Wave> waves;
    // Directions are drawn within spread to either side of x. A small spread leaves the waves
    // nearly parallel, while pi / 2 lets them run anywhere.
    const z64f height = part.between(0.005, 0.025), spread = part.between(0.25, pi / 2);
    for (z32s i = 0; i < 8; ++i) {
        const z64f angle = part.between(-spread, spread), turns = 2 * pi / part.between(1.5, 8);
        waves.push_back({turns * std::cos(angle), turns * std::sin(angle), part.between(0, 2 * pi)});
    }
    return [=](z64f x, z64f y) {
        z64f sum = 0;
        for (const Wave& wave : waves) sum += height * std::sin(wave.x * x + wave.y * y + wave.phase);
        return sum;
    };
}

// The last one, kinds, is the count and has to stay last: part.number % kinds picks the form, so
// ten parts in a row show each form once.
enum Kind : z32s { plate, shoulder, ribs, vBlock, bentSheet, housing, shaft, bosses, dome, casting, kinds };

// Whether lines may show hardly anything but flanks and rims. Then motion may stay.
bool hidesMotion(z32s kind) {
    return kind == ribs || kind == vBlock || kind == housing || kind == bosses || kind == casting;
}

Height drawForm(GoodPart& part, z32s kind) {
    const z64f step = part.between(0.5, 3), width = part.between(3, 8), edge = part.between(0.2, 0.6),
               place = part.between(-6, 6);
    // A flank: 0 outside, then rising over the width of edge to the full step. With step 2 and
    // edge 0.4, a point 0.1 inside is 0.5 high.
    const auto slope = [=](z64f inside) { return step * std::clamp(inside / edge, 0.0, 1.0); };
    switch (kind) {
    case plate:
        return [](z64f, z64f) { return 0; };
    case shoulder:
        return [=](z64f x, z64f) { return slope(x - place); };
    case ribs:
        // The remainder is the signed distance to the nearest multiple of width. With width 4 a
        // rib reaches 1 to either side of 0, 4, 8 and so on, flanks included.
        return [=](z64f x, z64f) { return slope(width / 4 - std::abs(std::remainder(x, width))); };
    case vBlock:
        return [=](z64f x, z64f) { return std::min(std::abs(x - place), 8.0); };
    case bentSheet:
        // Flat up to place, as the sum is below 0 there and gets cut. Beyond it the slope starts
        // at 0.3 and nears 0.6.
        return [=](z64f x, z64f) { return 0.3 * std::max(std::hypot(x - place, 1) - 1 + x - place, 0.0); };
    case housing: // with a rounded pocket
        return [=](z64f x, z64f y) {
            // u and v tell how far a point lies outside a rectangle of 2 * width by width, so
            // inside is 2 within it and falls to 0 at a distance of 2.
            const z64f u = std::max(std::abs(x) - width, 0.0), v = std::max(std::abs(y) - width / 2, 0.0),
                       inside = std::clamp(2 - std::hypot(u, v), 0.0, 2.0);
            // The wall is a quarter circle of radius 2: 0 at the rim, -1.73 at 1 inside it, -2 on
            // the ground.
            return -std::sqrt(4 - (2 - inside) * (2 - inside));
        };
    case shaft:
        return [=](z64f x, z64f) { return std::sqrt(900 - x * x) - 30; };
    case bosses:
        return [=](z64f x, z64f y) {
            return slope(width / 3 - std::hypot(std::remainder(x, width), std::remainder(y, width)));
        };
    case dome:
        return [=](z64f x, z64f y) { return std::sqrt(40000 - x * x - y * y) - 200; };
    default:
        return drawCasting(part);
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
            // Goes from the map's pixels to the scan's coordinates and on to the sensor's columns
            // and rows. These needn't be whole, so the map may have another scale than the sensor.
            const z64f truth =
                scan.heightAt(sensor, (z64f(x) * scale.x + offset.x - sensor.offset().x) / sensor.pitch.x,
                              (z64f(y) * scale.y + offset.y - sensor.offset().y) / sensor.pitch.y);
            // A magnitude can't be negative, which leaves -1 free to mark a missing height.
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
    // Pairs places by index, so both lists must come from maps of the same size. A place that
    // either one lacks is left out of both sizes; otherwise filling a gap would change which
    // places are compared.
    const auto sizeOf = [&](const std::vector<z64f>& errors) {
        std::vector<z64f> seen;
        for (z64u i = 0; i < errors.size(); ++i)
            if (before[i] >= 0 && after[i] >= 0) seen.push_back(errors[i]);
        // Sorted first, so that the cut drops the largest errors: of 4000 the worst 80 go, and the
        // last one left is the largest that counts.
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

// How high the scanner is at each y: it stands still, shakes, clearly or less than the noise, or was knocked.
struct Motion {
    std::function<z64f(z64f y)> heightAt;
    bool isClear;
};
// Needs the scan's noise to be set already, because the faint motion takes its amplitude from it.
Motion drawMotion(GoodPart& part) {
    const z64f turns = 2 * pi / part.between(0.8, 2), start = part.between(-8, 4),
               fading = part.between(2, 6), high = part.between(0.01, 0.04), low = part.scan.noise;
    const Motion all[] = {
        {[](z64f) { return 0; }, false},
        {[=](z64f y) { return high * std::sin(turns * y); }, true},
        {[=](z64f y) { return low * std::sin(turns * y); }, false},
        {[=](z64f y) {
             // The distance since the knock. It is 0 before that, which makes the sine 0, too, and
             // the scanner stands still. After a distance of fading, the swing has shrunk to 1 /
             // e, about 37 in 100.
             const z64f after = std::max(y - start, 0.0);
             return 2 * high * std::exp(-after / fading) * std::sin(turns * after);
         },
         true},
    };
    const z32s motion = part.oneOf(std::size(all));
    part.expect("motion", motion, motion, 0);
    return all[motion];
}

TEST(GoodParts, ShakenScans) {
    measureGoodParts([](GoodPart& part) {
        drawScan(part);
        part.scan.noise = part.between(0.001, 0.005);
        const Motion motion = drawMotion(part);
        const z64f rocking = part.between(-0.5, 0.5);
        // Refers to locals of this body, so the scan may only be fed while they live. Rocking
        // moves one side more than the other: with 0.5 and 220 columns the factor runs from 0.5 in
        // the first column over 1 in column 110 to 1.495 in the last.
        part.scan.spoil = [&](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
            const z64u columns = z64u(sensor.columns);
            for (z64u i = 0; i < heights.size(); ++i)
                heights[i] += (1 + rocking * (2 * z64f(i % columns) / z64f(columns) - 1)) *
                              motion.heightAt(sensor.offset().y + z64f(i / columns) * sensor.pitch.y);
        };
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_VibrationCorrection), 1);
        job.start();
        part.scan.feed(job);
        // Has to be read between feeding and applying: the map still holds the motion now, and the
        // item changes it afterwards.
        const std::vector<z64f> before = errorsOf(part.scan, RvoElement_SurfaceData(job));
        ASSERT_EQ(RvoElement_Apply(job), 1);
        // Only a clear motion on a form that shows it has to shrink. In all other cases the usual
        // error may grow by 3 in 100.
        expectNoWorse(part, before, errorsOf(part.scan, RvoElement_SurfaceData(job)),
                      motion.isClear && !hidesMotion(part.number % kinds) ? 0.7 : 1.03);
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
        // One bit for each filter, so removing and filling give 5. The sum is at most 7 and the
        // tolerance 9, so this can't fail.
        part.expect("filters", removes + 2 * smooths + 4 * fills, 0, 9);
        expectNoWorse(part, before, after, 1.02);
        // With filling, at most a fifth of the lost places may stay lost, 10 of 50 for example.
        // Without it, their number mustn't grow.
        part.expect("gaps", z64f(std::ranges::count_if(after, isLost)), 0,
                    (fills ? 0.2 : 1) * z64f(std::ranges::count_if(before, isLost)));
    });
}

}
