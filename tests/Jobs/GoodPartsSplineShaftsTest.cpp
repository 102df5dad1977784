// Shafts: those with teeth and a ball that sensors are aligned with, and plain ones that they measure then,
// some of them with a keyway, some between jaws.
#include "Calibration/ShaftScene.h"
#include "GoodParts.h"
#include "Polygonizing/Unwrapping/TurnedPart.h"

#include "InfoManage/Items/TransformItem.h"

namespace {

void alignWithSplineShaft(GoodPart& part) {
    const auto about = [&](z64f most) { return part.between(-most, most); };
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_AlignSplineShaft), 1);
    ShaftScene scene;
    scene.shape = part.oneOf(3);
    constexpr struct {
        z32s count;
        z64f distance, radius; // of their middle lines from the axis, and their own
    } grooves[] = {{3, 16, 6}, {4, 15, 5}, {6, 15, 4}, {12, 15, 3}, {20, 14.2, 1.6}};
    const auto& [count, distance, radius] = grooves[part.oneOf(5)];
    scene.teeth.grooves = count, scene.teeth.atFirst = scene.teeth.atLast = {distance, radius};
    scene.ballRadius = part.between(7, 10);
    scene.tiltX = about(1), scene.tiltZ = about(1), scene.turn = part.between(0, 360);
    scene.besideAxis = {about(0.15), 0, about(0.15)};
    scene.askew = part.between(0, 4);
    for (z64f& angle : scene.angles) angle += about(8);
    scene.pitch = {0.25, 0.5, 0.001};
    scene.arrange(job, part.scan);
    part.scan.missing = part.between(0, 0.03);
    if (part.happens(0.3)) // a jaw at the shaft's end
        part.scan.add(Box{8, 12, 40}, {.X = 17, .Y = 72, .Z = 8});
    job.start();
    ShaftScene::feed(job, part.scan, part.scan.sensors, part.between(0, 3));
    RvoElement_Apply(job);
    // The result of Apply isn't asserted. A refusal shows in the uncertainty, and notMeasured is
    // then handed on in place of an error.
    const bool isAccepted = job.value("Uncertainty") != notMeasured;
    part.expect("sensors", isAccepted ? scene.errorOf(job, part.scan.sensors) : notMeasured, 0, 0.01);
    part.expectNoDoubt(job.message());
}

struct KeyedShaft { // along z; the keyway is closed at both ends
    Cylinder shaft;
    z64f width, depth, length;
    // Follows the line p + t * up. The keyway is a box around x = radius that reaches depth
    // inwards and outwards: with radius 10 and depth 2 its ground is at x = 8. Where the shaft's
    // surface lies within the box, the line goes on to t0, where it leaves the box below. With
    // depth 0 there is no room between t0 and t1, and the shaft is plain.
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        const z64f t = shaft.top(p, up);
        LinePart keyway;
        keyway.clip(p.x - shaft.radius, up.x, depth);
        keyway.clip(p.y, up.y, width / 2);
        keyway.clip(p.z, up.z, length / 2);
        return t > keyway.t0 && t < keyway.t1 ? keyway.t0 : t;
    }
};

void measureShaft(GoodPart& part) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_CylinderUnwrap), 1);
    cylinderUnwrapItem::mode.in(job.item(RvoItemType_Transform)->block) = 2;
    // Three sensors, 120 degrees apart, replace those the scan had.
    part.scan.sensors.clear();
    for (const z64f direction : {-90, 30, 150})
        part.scan.sensors.push_back(
            {.pose = besideAxis(direction), .columns = 230, .rows = 110, .pitch = {0.2, 0.2, 0.001}});
    part.scan.noise = part.between(0.001, 0.003), part.scan.missing = part.between(0, 0.03);
    const z64f radius = part.between(8, 18), length = part.between(24, 40);
    // Gives 30, 150 or 270 degrees, the last being the same as -90: the directions of the three
    // sensors. The keyway, at x = radius, is turned to within 15 degrees of one of them.
    const z64f towardsSensor = 30 + 120 * part.oneOf(3); // others don't see the ground of the keyway
    const RvoCoordinate place = {.X = part.between(-0.5, 0.5),
                                 .Y = part.between(-0.5, 0.5),
                                 .A = part.between(-1, 1),
                                 .C = towardsSensor + part.between(-15, 15)};
    const bool hasKeyway = part.happens(0.5);
    const z64f depth = hasKeyway ? part.between(0.1, 0.2) * radius : 0;
    part.scan.add(KeyedShaft{{radius, length}, part.between(0.2, 0.35) * radius, depth, 12}, place);
    // Each jaw is 12 thick with its middle 5.5 beyond the surface, so it reaches 0.5 into the
    // shaft and leaves no gap. Its upper end is level with the shaft's.
    if (part.happens(0.5))
        for (const z64f side : {-1, 1})
            part.scan.add(Box{12, 16, 8}, {.X = side * (radius + 5.5), .Z = length / 2 - 4});
    job.start();
    part.scan.feed(job, true);
    RvoElement_Apply(job);
    part.expect("radius", job.value("Radius"), radius, 0.003);
    // The ground of the keyway counts as a deviation from the cylinder, so its depth is what has
    // to come out, or 0 without a keyway.
    part.expect("cylindricity", job.value("Cylindricity"), depth, 0.03);
    part.expectNoMessage(job.message());
}

// Takes turns: even numbers align sensors with a spline shaft, odd ones measure a plain shaft.
TEST(GoodParts, Shafts) {
    measureGoodParts(
        [](GoodPart& part) { part.number % 2 == 0 ? alignWithSplineShaft(part) : measureShaft(part); });
}

}
