// Hollows below a face: combustion chambers, and bowls, dishes and trays.
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "Sweep.h"
#include "VolumeGeometry/Chamber/Chambers.h"

namespace {

// The sensor's light comes `angle` degrees aslant along the rows: it doesn't reach the foot of steeper walls.
void shade(const SimulatedSensor& sensor, Heights& heights, z64f angle) {
    // How far a ray falls for each mm along the row: 5.67 for 10 degrees.
    const z64f steepness = 1 / std::tan(angle * radiansPerDegree);
    z64f shadow = missed;
    spoilEach(sensor, heights, [&](z32s column, z32s, z64f& height) {
        // The shadow starts anew in each row, which relies on the columns being visited in rising
        // order.
        if (column == 0) shadow = missed;
        // This sum is the same all along a ray, so a point lies in shadow if an earlier one in its
        // row had a greater sum.
        const z64f lit = height + steepness * column * sensor.pitch.x;
        // One pixel of slack keeps points on the border. At 10 degrees and 0.4 mm pixels, an
        // upright wall 12 deep hides the first 4 columns after its edge.
        if (lit < shadow - steepness * sensor.pitch.x) height = missed;
        shadow = std::max(shadow, lit);
    });
}

TEST(GoodParts, Chambers) {
    measureGoodParts([](GoodPart& part) {
        const z64f size = part.between(0.8, 1.05);
        Chamber chamber = {.radius = 38 * size, .depth = part.between(10, 15) * size};
        const z64f steepest =
            std::atan((chamber.depth - 1) / chamber.radius) * degreesPerRadian; // up to the deck
        // The roof may rise by at most depth - 1 over the radius. For a depth of 10 and a radius
        // of 38 that is 13.3 degrees; deeper chambers are held to 18. The bound stays above 5 for
        // all sizes drawn here.
        chamber.roofAngle = part.between(5, std::min(steepest, 18.));
        chamber.wallAngle = part.between(65, 85);
        // 0 gives neither valves nor plug, 1 the two valves, 2 the valves and a plug.
        const z32s valves = part.oneOf(3); // else it comes with them in their seats, or is a mould
        if (valves > 0)
            chamber.valves = {{17 * size, -5 * size, 29 * size, part.between(0, 0.1)},
                              {-17 * size, -5 * size, 26 * size, part.between(0, 0.1)}};
        if (valves > 1) chamber.plugs = {{10 * size, 24 * size, 10}};
        const z64f light = part.happens(0.3) ? part.between(8, 16) : 0;
        // The field is 96 mm wide and the largest chamber about 80, which leaves deck on all
        // sides. The map made below has the same 240 by 240 pixels.
        part.scan.sensors[0].columns = part.scan.sensors[0].rows = 240;
        part.scan.sensors[0].pitch = {0.4, 0.4, 0.001};
        part.scanAsUsual();
        const z64f turned = part.between(-3, 3); // it lies in a fixture
        part.scan.part = RvoGeomCommon_Transform3d({.X = part.between(-2, 2),
                                                    .Y = part.between(-2, 2),
                                                    .Z = part.between(-20, 20),
                                                    .A = part.between(0, 2),
                                                    .B = part.between(0, 360),
                                                    .C = turned});
        if (light > 0)
            part.scan.spoil = [=](const SimulatedSensor& sensor, Heights& heights) {
                shade(sensor, heights, light);
            };
        // The chamber is held by reference, so it must live, unchanged, until the heights have
        // been taken.
        part.scan.add(Relief{[&](z64f x, z64f y) { return chamber.height(x, y, false); }});

        Owned<RvoVolumeCheckAlg> alg;
        ASSERT_EQ(RvoVolumeCheckAlg_Construct(alg.out(), nullptr, nullptr), 1);
        setUpChamber(alg, chamber, part.scan.sensors[0].pitch);
        // 500 pixels of 0.2 mm make 100 mm, a little more than the scan's 96.
        RvoVolumeCheckAlg_SetOutputSizeX(alg, 500);
        RvoVolumeCheckAlg_SetOutputSizeY(alg, 500);
        RvoVolumeCheckAlg_SetOutputScale(alg, {0.2, 0.2, 1});
        RvoVolumeCheckAlg_SetOutlierFilterWindow(alg, 5);
        const std::vector<z16s> heights = part.scan.heightsOf(0);
        Owned<zArray2> map;
        // The map must have as many pixels as the scan has heights, since the copy below doesn't
        // check its room.
        ASSERT_EQ(makeMap<z16s>(map, 240, 240), 1);
        std::copy(heights.begin(), heights.end(), mapOf<z16s>(map.get()).data);
        ASSERT_EQ(RvoVolumeCheckAlg_SetInputData(alg, map), 1);
        const bool isMeasured = RvoVolumeCheckAlg_Run(alg) == 1;
        const z64f truth = chamber.volume(0.25);
        // Shaded chambers have a name of their own and 1 % of tolerance instead of 0.4 %, as part
        // of their ground is missing.
        part.expect(light > 0 ? "volume, in shadow" : "volume",
                    isMeasured ? RvoVolumeCheckAlg_Volume(alg) : notMeasured, truth,
                    (light > 0 ? 0.01 : 0.004) * truth);
    });
}

// Depths below a face with a bowl, a dish with a flat ground or a tray of 0.3 to 8 mm. Some faces are bowed,
// some parts smaller than the scan or end at one of its sides, which shows the table below them or nothing.
// A clamp may stand at the other side.
TEST(GoodParts, Bowls) {
    measureGoodParts([](GoodPart& part) {
        const z32s kind = part.oneOf(3);
        const z64f radius = part.between(8, 18),
                   depth = part.happens(0.3) ? part.between(0.3, 2) : part.between(2, 8),
                   wall = std::tan(part.between(30, 80) * radiansPerDegree), length = part.between(0, 8);
        // HUGE_VAL turns off a rim, an end or a clamp, since no coordinate gets beyond it. The
        // ends and clamps begin 21 mm or more from the middle and so stay clear of the widest
        // bowl, 18.
        const z64f bow = part.happens(0.3) ? part.between(0.02, 0.1) : 0,
                   rim = part.happens(0.3) ? part.between(2, 8) : HUGE_VAL, below = part.between(1, 4),
                   ground = part.happens(0.5) ? -depth - below : missed,
                   end = part.happens(0.3) ? part.between(21, 25) : HUGE_VAL,
                   clampAt = part.happens(0.3) ? -part.between(21, 23) : -HUGE_VAL,
                   clampHeight = part.between(0.5, 6);
        const auto fromMiddle = [=](z64f x, z64f y) {
            // The distance from the middle or, for a tray, from a line reaching length to both
            // sides: with length 5 the point (7, 0) is 2 away.
            return std::hypot(std::max(std::abs(x) - length * (kind == 2), 0.), y);
        };
        const auto heightAt = [=](z64f x, z64f y) {
            // Both shapes are 0 at the radius and outside it. A dish with radius 10, wall 1 and
            // depth 3 slopes down until 7 from the middle and is flat from there.
            return kind == 0 ? std::min(depth * ((x * x + y * y) / (radius * radius) - 1), 0.) // a parabola
                             : std::clamp(wall * (fromMiddle(x, y) - radius), -depth, 0.);
        };
        SimulatedScan& scan = part.scan;
        scan.sensors[0].columns = 300, scan.sensors[0].rows = 260;
        scan.sensors[0].pitch = {0.2, 0.2, 0.001};
        scan.add(Relief{[=](z64f x, z64f y) {
            // The field reaches 30 mm to each side, so the face is bowed by the full amount at its
            // borders.
            const z64f share = x / 30;
            // The clamp comes first, as it also stands where there would be ground.
            if (y < clampAt) return clampHeight;
            return fromMiddle(x, y) > radius + rim || y > end ? ground : heightAt(x, y) + bow * share * share;
        }});
        part.scanAsUsual();
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_VolumeBowl), 1);
        job.start();
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        z64f volume = 0;
        constexpr z64f step = 0.1;
        // The heights are 0 or less, hence the minus. The bow is left out: the volume counts from
        // the bowed face, not from a plane. The square holds the longest tray, which reaches 26
        // mm.
        for (z64f y = -30; y < 30; y += step)
            for (z64f x = -30; x < 30; x += step) volume -= step * step * heightAt(x, y);
        part.expect("volume", job.value("Volume"), volume, 0.01 * volume);
        // The lowest point is an extreme among many noisy ones, so the noise counts six times.
        part.expect("lowest depth", job.value("Lowest Depth"), -depth, 0.01 * depth + 6 * scan.noise);
        part.expectNoMessage(job.message());
    });
}

}
