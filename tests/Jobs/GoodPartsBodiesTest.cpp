#include "GoodParts.h"
#include "Jobs/JobTruth.h"

namespace {

void measureRadius(GoodPart& part, z32s command, z64f radius, z64f tolerance) {
    part.scanAsUsual();
    MadeJob job;
    EXPECT_EQ(RvoElement_AddItemWithCommand(job, command), 1);
    job.start();
    part.scan.feed(job);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    part.expect("Radius", job.value("Radius"), radius, tolerance + 0.1 * part.scan.noise);
    part.expectNoMessage(job.message());
}

// Balls on a dark ground, on a table, or on a stem.
TEST(GoodParts, Balls) {
    measureGoodParts([](GoodPart& part) {
        const z64f radius = part.between(3, 12);
        const z32s ground = part.oneOf(3);
        part.scan.add(Sphere{radius}, {.Z = radius});
        if (ground == 1) part.scan.add(Plane{});
        if (ground == 2) part.scan.add(Cylinder{0.4 * radius, 2 * radius}, {});
        measureRadius(part, RvoCommand_SphereAccuracy, radius, 0.002);
    });
}

// Shafts that lie on a dark ground or on a table, whole or longer than the field.
TEST(GoodParts, Shafts) {
    measureGoodParts([](GoodPart& part) {
        const z64f radius = part.between(3, 10), length = part.happens(0.5) ? 100 : part.between(15, 30);
        const bool hasTable = part.happens(0.5), hasShoulder = part.happens(0.3);
        part.scan.add(Cylinder{radius, length}, {.Z = radius, .A = 90});
        if (hasShoulder) part.scan.add(Cylinder{0.6 * radius, length + 10}, {.Z = radius, .A = 90});
        if (hasTable) part.scan.add(Plane{});
        measureRadius(part, RvoCommand_CylinderFrame, radius, 0.003);
    });
}

}
