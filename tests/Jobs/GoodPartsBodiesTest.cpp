/*
 * Makes simulated scans of balls, shafts, bent sheets, rail crowns and stepped shafts of random
 * sizes, and checks what the measuring jobs find on them. A test draws the true sizes from its
 * GoodPart, adds the bodies to part.scan and feeds that scan to a job, whose values go to
 * part.expect beside the truth. The radius tests share two helpers, one of which takes the scan as
 * it is. What a test sets on the scan has to be complete before it is fed.
 */
#include "GoodParts.h"
#include "Jobs/JobTruth.h"
#include "MeshData/Meshes.h"
#include "Polygonizing/Unwrapping/TurnedPart.h"
#include "Sweep.h"

namespace {

// Feeds part.scan as it stands. A test that sets its own pose after scanAsUsual calls this one
// directly.
void measureScannedRadius(GoodPart& part, z32s command, z64f radius, z64f tolerance) {
    MadeJob job;
    EXPECT_EQ(RvoElement_AddItemWithCommand(job, command), 1);
    job.start();
    part.scan.feed(job);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    // A tenth of the noise widens the tolerance: with 0.002 and a noise of 0.01 it is 0.003.
    part.expect("Radius", job.value("Radius"), radius, tolerance + 0.1 * part.scan.noise);
    part.expectNoMessage(job.message());
}
void measureRadius(GoodPart& part, z32s command, z64f radius, z64f tolerance) {
    part.scanAsUsual();
    measureScannedRadius(part, command, radius, tolerance);
}

// Balls on a dark ground, on a table, or on a stem. Some are worn flat, on top or beside it.
TEST(GoodParts, Balls) {
    measureGoodParts([](GoodPart& part) {
        const z64f radius = part.between(3, 12);
        const z32s ground = part.oneOf(3);
        if (part.happens(0.3)) {
            // The flat lies at this share of the radius from the centre. At 22 degrees that is
            // 0.93, and the worn circle is 0.37 radii wide to each side.
            const z64f worn = std::cos(part.between(8, 22) * radiansPerDegree), lean = part.between(0, 0.3);
            part.scan.add(Relief{[=](z64f x, z64f y) {
                              // The root makes up for the slope of the flat, so its distance from
                              // the centre stays worn * radius whatever the lean.
                              const z64f away = std::hypot(x, y) / radius,
                                         flat = std::hypot(1, lean) * worn - lean * x / radius;
                              // Flanks steeper than about 72 degrees give no height. This also
                              // keeps the root's argument positive.
                              return away > 0.95 ? missed
                                                 : radius * std::min(std::sqrt(1 - away * away), flat);
                          }},
                          {.Z = radius});
        } else
            part.scan.add(Sphere{radius}, {.Z = radius});
        // The ball was raised by its radius, so it touches this plane at height 0. With ground 0
        // nothing is added below it.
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
        // It has the same axis and is thinner, so it shows only where it sticks out 5 mm at each
        // end. The radius to be found stays that of the thick part.
        if (hasShoulder) part.scan.add(Cylinder{0.6 * radius, length + 10}, {.Z = radius, .A = 90});
        if (hasTable) part.scan.add(Plane{});
        measureRadius(part, RvoCommand_CylinderFrame, radius, 0.003);
    });
}

// A sheet that is bent by 30 to 150 degrees, seen from outside or inside. Its flat faces begin where the bend
// ends, without an edge.
struct BentSheet {
    z64f radius, low, high; // from where to where it is bent

    // Its arc has so many pixels or more.
    BentSheet(GoodPart& part, z64f fewest) {
        // The arc's slopes run from steepest - angle to steepest. Half the sheets lie evenly; the
        // others lean to one side as far as 1.1 radians (63 degrees) allow. A bend of 60 degrees
        // then starts level and ends at 60, while one of 150 keeps 75 on both sides.
        const z64f angle = part.between(30, 150) * radiansPerDegree, pitch = part.between(0.05, 0.2),
                   side = part.happens(0.5) ? 1 : -1,
                   steepest = std::max(angle / 2, part.happens(0.5) ? std::min(angle, 1.1) : 0);
        // The arc is radius * angle long. For 20 pixels of 0.2 mm at 30 degrees the radius must be
        // 7.6 or more. If fewest went above 26, this bound could pass the upper one of 10.
        radius = part.between(std::max(fewest * pitch / angle, 1.0), 10);
        low = radius * std::sin(steepest - angle), high = radius * std::sin(steepest);
        part.scan.sensors[0].pitch = {pitch, pitch, 0.001};
        // The sheet is copied into the relief, which then doesn't depend on where this object
        // lives.
        part.scan.add(Relief{[=, *this](z64f x, z64f) {
            // Within the arc, end equals x and z is the circle's height. Beyond it the height
            // follows the tangent: with radius 5 and end 3, z is 4, and at x = 7 it has dropped to
            // 1. As no slope exceeds 75 degrees, z can't become 0.
            const z64f end = std::clamp(x, low, high), z = std::sqrt(radius * radius - end * end);
            return side * (z - (x - end) * end / z);
        }});
    }
};

TEST(GoodParts, BentSheets) {
    measureGoodParts([](GoodPart& part) {
        const BentSheet sheet(part, 20);
        measureRadius(part, RvoCommand_CylinderFrame, sheet.radius, 0.01 * sheet.radius);
    });
}

// Small bends want a box that is about as wide. Drawn by hand, it shows some of the flat faces.
TEST(GoodParts, BendsInBoxes) {
    const Hardship usual{.name = "usual"};
    measureGoodParts([&](GoodPart& part) {
        const BentSheet sheet(part, 12);
        part.scanAsUsual();
        SweptJob job(usual, part.scan, nullptr);
        // Below 1 the box cuts off some of the arc, above 1 it takes in flat faces. It is centred
        // between low and high because a leaning bend isn't centred at x = 0.
        const z64f width = part.between(0.9, 1.4) * (sheet.high - sheet.low);
        RvoElementItem* const bend =
            job.add(RvoItemType_Cylinder, RvoCommand_CylinderDetect,
                    {job.region((sheet.low + sheet.high) / 2, 0, width, 100 * part.scan.sensors[0].pitch.x)});
        job.apply();
        // The item holds a diameter, hence the half.
        part.expect("Radius",
                    RvoElementItem_IsMeasured(bend) ? RvoElementItem_Dimension(bend).x / 2 : notMeasured,
                    sheet.radius, 0.01 * sheet.radius);
        part.expectNoMessage(job.message);
    });
}

// The crown of a rail: an arc of 15 to 40 degrees, in whole scans and in single profiles, which come as equal
// rows.
TEST(GoodParts, SlightCrowns) {
    measureGoodParts([](GoodPart& part) {
        // The arc is 10 mm long, about as wide as the field of 400 * 0.025 mm: 15 degrees give a
        // radius of 38.2, 40 degrees one of 14.3.
        const z64f radius = 10 / (part.between(15, 40) * radiansPerDegree);
        const bool isProfile = part.happens(0.5);
        part.scan.sensors = {{.columns = 400, .rows = isProfile ? 50 : 300, .pitch = {0.025, 0.025, 0.0005}}};
        part.scanAsUsual();
        // Set after scanAsUsual so that this slight tilt is the pose that counts.
        part.scan.part = RvoGeomCommon_Transform3d({.A = part.between(-2, 2), .C = part.between(-2, 2)});
        part.scan.add(Relief{[=](z64f x, z64f) { return std::sqrt(radius * radius - x * x) - radius; }, 6});
        if (isProfile)
            part.scan.spoil = [](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
                // Each row is copied from the one before, starting with the second. Going upwards
                // spreads the first row over all 50.
                for (size_t i = sensor.columns; i < heights.size(); ++i)
                    heights[i] = heights[i - sensor.columns];
            };
        measureScannedRadius(part, RvoCommand_CylinderFrame, radius, 0.005 * radius);
    });
}

// Two journals and a collar, with chamfers.
struct SteppedShaft {
    // The radii are those of the first journal, the collar and the second journal, along x from 0
    // to length.
    z64f length, radii[3], chamfer;
    z64f ends[2]; // of the collar

    // The ends are shares of length, so length must stay declared before them: members are
    // initialized in that order.
    explicit SteppedShaft(GoodPart& part)
        : length(part.between(30, 50)),
          radii{part.between(4, 7), part.between(8, 10), part.between(4, 7)},
          chamfer(part.between(0.3, 1)),
          ends{part.between(0.3, 0.4) * length, part.between(0.5, 0.6) * length} {}
    z64f radiusAt(z64f x) const {
        const z64f collar = std::max(ends[0] - x, x - ends[1]); // how far beside it
        // Near the shaft's ends the chamfer takes off what is left of it: 0.2 from the end, a
        // chamfer of 0.5 lowers the radius by 0.3.
        const z64f journal = radii[x < ends[0] ? 0 : 2] - std::max(chamfer - std::min(x, length - x), 0.0);
        return collar > 0 ? journal : std::min(radii[1], radii[1] - chamfer - collar);
    }
    // Around the z axis, centred.
    Owned<RvoGeomBcd> drawing() const {
        // With 120 corners the facets lie at most 0.0034 mm inside a circle of radius 10, well
        // within the tolerance of the median.
        constexpr z32s corners = 120;
        // The same outline as in radiusAt, so change both together. Two points with one x make an
        // upright shoulder, and the points at radius 0 close the ends.
        const std::vector<zPoint64f> profile = {{0, 0},
                                                {0, radii[0] - chamfer},
                                                {chamfer, radii[0]},
                                                {ends[0], radii[0]},
                                                {ends[0], radii[1] - chamfer},
                                                {ends[0] + chamfer, radii[1]},
                                                {ends[1] - chamfer, radii[1]},
                                                {ends[1], radii[1] - chamfer},
                                                {ends[1], radii[2]},
                                                {length - chamfer, radii[2]},
                                                {length, radii[2] - chamfer},
                                                {length, 0}};
        std::vector<zPoint3d32f> vertices;
        std::vector<RvoBcdFacet> facets;
        for (const auto [x, radius] : profile)
            for (z32s i = 0; i < corners; ++i) {
                const z64f turn = 2 * std::numbers::pi * i / corners;
                vertices.push_back(
                    toFloat({radius * std::cos(turn), radius * std::sin(turn), x - length / 2}));
            }
        for (z32s ring = 0; ring + corners < z32s(vertices.size()); ring += corners)
            for (z32s i = 0; i < corners; ++i) {
                const z32s a = ring + i, b = ring + (i + 1) % corners;
                // All points of the first ring coincide on the axis, as do those of the last. The
                // triangle that would have two corners there is left out at either end.
                if (ring > 0) facets.push_back({a, b, a + corners});
                if (ring + 2 * corners < z32s(vertices.size()))
                    facets.push_back({b, b + corners, a + corners});
            }
        Owned<RvoGeomBcd> mesh = meshOf(vertices, facets);
        EXPECT_EQ(RvoGeomBcd_UpdateNormal(mesh), 1);
        return mesh;
    }
};

// Half of them have worn where a bearing was.
TEST(GoodParts, ShaftsAgainstTheirDrawing) {
    measureGoodParts([](GoodPart& part) {
        constexpr RvoCoordinate lying = {.A = 90};
        const SteppedShaft shaft(part);
        const z64f wear = part.happens(0.5) ? part.between(0.1, 0.4) : 0, pitch = 0.3;
        // The middle of the second journal, which is at least 12 mm long. The worn band of 3 mm to
        // each side therefore stays clear of the collar and the chamfer.
        const z64f worn = 0.5 * (shaft.ends[1] + shaft.length);
        const auto radiusAt = [=](z64f, z64f z) {
            const z64f x = z + shaft.length / 2;
            return shaft.radiusAt(x) - (std::abs(x - worn) < 3 ? wear : 0);
        };
        part.scan.add(TurnedPart{radiusAt, -shaft.length / 2, shaft.length / 2, 11}, lying);
        // The axis lies at height 0 here, and the shaft rests on its collar, the thickest part.
        if (part.happens(0.5)) part.scan.add(Plane{}, {.Z = -shaft.radii[1]});
        part.scan.sensors = {{.columns = 200, .rows = 200, .pitch = {pitch, pitch, 0.001}}};
        // The pose must be settled before drawn is built on it. There the rightmost transform acts
        // first: the drawing is laid down, put slightly off, then moved with the part.
        part.scanAsUsual();

        // The drawing lies about where the part does.
        const RvoTransform3D drawn = part.scan.part *
                                     RvoGeomCommon_Transform3d({.X = part.between(-1, 1),
                                                                .Y = part.between(-1, 1),
                                                                .A = part.between(-2, 2),
                                                                .C = part.between(-3, 3)}) *
                                     RvoGeomCommon_Transform3d(lying);
        MadeJob job;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_MeshTemplateMatching), 1);
        job.start();
        Owned<RvoGeomBcd> drawing = shaft.drawing();
        for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(drawing)))
            p = toFloat(pointToOuter(drawn, toDouble(p)));
        // The mesh is handed over here, so drawing can't be used afterwards.
        RvoElement_SetTemplateBcdFile(job, drawing.release(), 1);
        part.scan.feed(job);
        ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(job, 0, 0, 0), 1);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        const z64f noise = part.scan.noise;
        // Wear covers 6 mm of a shaft of 30 or more, too little to shift the median. It shows in
        // the minimum instead.
        part.expect("50 %", job.value("Deviation (50 %)"), 0, 0.01 + noise);
        part.expect("least", job.value("Minimum"), -wear - 3 * noise, pitch / 2);
        part.expect("most", job.value("Maximum"), 3 * noise, pitch / 2);
        part.expectNoMessage(job.message());
    });
}

}
