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

// Balls on a dark ground, on a table, or on a stem. Some are worn flat, on top or beside it.
TEST(GoodParts, Balls) {
    measureGoodParts([](GoodPart& part) {
        const z64f radius = part.between(3, 12);
        const z32s ground = part.oneOf(3);
        if (part.happens(0.3)) {
            const z64f worn = std::cos(part.between(8, 22) * radiansPerDegree), lean = part.between(0, 0.3);
            part.scan.add(Relief{[=](z64f x, z64f y) {
                              const z64f away = std::hypot(x, y) / radius,
                                         flat = std::hypot(1, lean) * worn - lean * x / radius;
                              return away > 0.95 ? missed
                                                 : radius * std::min(std::sqrt(1 - away * away), flat);
                          }},
                          {.Z = radius});
        } else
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
