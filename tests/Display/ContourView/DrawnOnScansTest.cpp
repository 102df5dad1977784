// What a user has drawn on one part, on scans of the next ones as they are: with lost pixels and strays, the
// part anywhere on the table, or another one of its kind.
#include "Display/ContourView/ContourHost.h"
#include "SimulatedScan.h"

#include "ElementTree/RVOElementIO.h"
#include "Utilities/Geometry/PlaneVector.h"

namespace {

void measure(ContourHost& host, SimulatedScan scan) {
    scan.noise = 0.005;
    scan.feed(host.job);
    ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(host.job, 0, 0, 0), 1);
    ASSERT_EQ(RvoElement_AttachElementMapToBcdFile(host.job), 1);
    RvoGlobalParams_ResetErrorMessage(host.job.params());
    ASSERT_EQ(RvoElement_Apply(host.job), 1);
}

// ---- plates with four edges, none parallel to another, three bores, and slanting walls, cut along the table

struct Plate {
    struct Bore {
        zPoint64f at;
        z64f radius;
    };
    zPoint64f corners[4] = {{-31, -18}, {28, -21}, {30, 19}, {-28, 22}};
    Bore bores[3] = {{{-17, 3}, 4.1}, {{4, -9}, 2.6}, {{17, 8}, 3.3}};

    // Another one of its kind: everything is off by up to so much.
    Plate varied(z64f most) const {
        Plate other = *this;
        z64u next = 0;
        const auto vary = [&](z64f& value) { value += most * (2 * randomAt(3, next++) - 1); };
        for (zPoint64f& corner : other.corners) vary(corner.x), vary(corner.y);
        for (Bore& bore : other.bores) vary(bore.at.x), vary(bore.at.y), vary(bore.radius);
        return other;
    }
    zPoint64f edge(z32s i) const { return corners[(i + 1) % 4] - corners[i]; }
    z64f fromEdge(z32s i, zPoint64f p) const { return cross(normalized(edge(i)), p - corners[i]); }
    z64f angleAt(z32s i) const {
        const zPoint64f a = edge(i), b = -1 * edge((i + 3) % 4);
        return std::atan2(cross(a, b), dot(a, b)) / radiansPerDegree;
    }
    Relief relief(z32s missingBore) const { // the outlines lie 1 mm below the top
        return Relief([=, plate = *this](z64f x, z64f y) {
            z64f inside = 100;
            for (z32s i = 0; i < 4; ++i) inside = std::min(inside, plate.fromEdge(i, {x, y}));
            for (z32s i = 0; i < 3; ++i)
                if (i != missingBore)
                    inside = std::min(inside,
                                      lengthOf(zPoint64f{x, y} - plate.bores[i].at) - plate.bores[i].radius);
            return std::clamp(2 * inside - 1, -6.0, 0.0);
        });
    }
};

}

TEST(DrawnOnScansTest, PlatesAnywhere) {
    struct Scan {
        z64f turn;
        zPoint64f shift;
        z32s missingBore = -1;
        z64f variation = 0;                     // mm
        bool hasJaw = false, hasShadow = false; // over a third of it
        z64f lost = 0.01;                       // of the pixels
        RvoTransform3D pose() const {
            RvoTransform3D pose = aboutZ(turn * radiansPerDegree);
            pose.tx = shift.x, pose.ty = shift.y;
            return pose;
        }
    };
    ContourHost host;
    RvoElementItem_SetDimension(host.section, {95, 95, 0});
    RvoElementItem_SetCoordinate(host.section, {.Z = -1});
    const auto run = [&](const Plate& plate, const Scan& next) {
        SimulatedScan scan;
        scan.sensors[0].columns = scan.sensors[0].rows = 900;
        scan.missing = next.lost, scan.outliers = next.lost > 0 ? 0.005 : 0, scan.outlierSize = 1.5;
        scan.part = next.pose();
        scan.add(plate.relief(next.missingBore));
        if (next.hasJaw) scan.add(Box{8, 30, 10}, {.X = 33, .Y = 0});
        if (next.hasShadow)
            scan.spoil = [](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
                for (z64u i = 0; i < heights.size(); ++i)
                    if (z32s(i) % sensor.columns > 570) heights[i] = missed;
            };
        measure(host, scan);
    };
    const Plate taught;
    run(taught, {.lost = 0});
    ASSERT_EQ(host.show(), 1);
    std::vector<RvoElementItem*> bores, edges;
    for (const auto& [at, radius] : taught.bores) {
        host.pick(RvoDrawMode_PickSegment, {{at.x + radius, at.y}});
        bores.push_back(host.make(RvoDrawMode_CircleFromPicks).at(0));
    }
    for (z32s i = 0; i < 4; ++i) {
        const zPoint64f start = taught.corners[i];
        host.pick(RvoDrawMode_PickShorter, {start + 0.15 * taught.edge(i), start + 0.85 * taught.edge(i)});
        edges.push_back(host.make(RvoDrawMode_LineFromEachPick).at(0));
    }

    struct Value {
        RvoElemFeature* feature;
        z32s bores[2]; // that it needs
        std::function<z64f(const Plate&)> truth;
    };
    std::vector<Value> values;
    for (z32s i = 0; i < 3; ++i) {
        const z32s other = (i + 1) % 3;
        RvoElementItem *const bore = bores[z64u(i)], *const next = bores[z64u(other)];
        values.push_back({host.dimension(RvoDrawMode_Diameter, {bore}, {700, 300}),
                          {i, i},
                          [=](const Plate& p) { return 2 * p.bores[i].radius; }});
        values.push_back({host.dimension(RvoDrawMode_PointDistance, {bore, next}, {500, 300}),
                          {i, other},
                          [=](const Plate& p) { return lengthOf(p.bores[i].at - p.bores[other].at); }});
        values.push_back({host.dimension(RvoDrawMode_PointLineDistance, {bore, edges[z64u(i)]}, {500, 300}),
                          {i, i},
                          [=](const Plate& p) { return p.fromEdge(i, p.bores[i].at); }});
    }
    for (const z32s i : {1, 2}) { // the label stands between the two edges
        const zPoint32s corner = host.pixelAt(taught.corners[i].x, taught.corners[i].y);
        const zPoint32s label = {corner.x - 100, corner.y + (i == 1 ? -100 : 100)};
        values.push_back({host.dimension(RvoDrawMode_Angle, {edges[z64u(i - 1)], edges[z64u(i)]}, label),
                          {-1, -1},
                          [=](const Plate& p) { return p.angleAt(i); }});
    }

    for (const Scan& next : {Scan{3, {2, -1}},
                             {-15, {-3, 1}, 2},
                             {.turn = 1, .lost = 0.2},
                             {40, {1, 2}},
                             {90, {}, 0},
                             {-128, {3, 3}},
                             {180, {-2, 2}},
                             {2, {1, 1}, -1, 1},
                             {177, {1, 1}, -1, 1}}) {
        SCOPED_TRACE(testing::Message() << next.turn << " " << next.variation);
        const Plate plate = taught.varied(next.variation);
        run(plate, next);
        for (const Value& value : values) {
            const bool isThere =
                std::ranges::count(value.bores, next.missingBore) == 0 || next.missingBore < 0;
            ASSERT_EQ(RvoElemFeature_IsMeasured(value.feature) != 0, isThere)
                << RvoElemFeature_Name(value.feature) << RvoGlobalParams_ErrorMessage(host.job.params());
            if (!isThere) continue;
            EXPECT_NEAR(RvoElemFeature_Value(value.feature), value.truth(plate), 0.01)
                << RvoElemFeature_Name(value.feature);
        }
    }

    // Held by a jaw at an edge; partly in the shadow; another plate, which has only its edges in common with
    // it.
    const Plate other = {{{-33, -15}, {31, -22}, {26, 23}, {-24, 17}},
                         {{{-12, -8}, 2.2}, {{9, 6}, 4.6}, {{20, -10}, 3}}};
    for (const auto& [plate, next, least, most] : {std::tuple{taught, Scan{.turn = 3, .hasJaw = true}, 8, 9},
                                                   {taught, Scan{.turn = 100, .hasShadow = true}, 4, 10},
                                                   {other, Scan{5}, 0, 6}}) {
        run(plate, next);
        z32s found = 0;
        for (const Value& value : values) {
            if (!RvoElemFeature_IsMeasured(value.feature)) continue;
            EXPECT_NEAR(RvoElemFeature_Value(value.feature), value.truth(plate), 0.01)
                << RvoElemFeature_Name(value.feature);
            ++found;
        }
        EXPECT_GE(found, least);
        EXPECT_LE(found, most);
    }
}

// Pieces of a broken rim are no other bores that look alike.
TEST(DrawnOnScansTest, BoresTaughtWithLostPixels) {
    for (z32s seed = 1; seed < 9; ++seed) {
        SCOPED_TRACE(seed);
        ContourHost host;
        RvoElementItem_SetDimension(host.section, {45, 45, 0});
        RvoElementItem_SetCoordinate(host.section, {.Z = -1});
        const auto run = [&](z64f radius) {
            SimulatedScan scan;
            scan.sensors[0].columns = scan.sensors[0].rows = 300;
            scan.seed = z64u(seed);
            scan.missing = 0.03;
            scan.add(Relief([=](z64f x, z64f y) {
                return std::clamp(2 * std::min(std::hypot(x, y) - radius, 12 - std::abs(x)) - 1, -6.0, 0.0);
            }));
            measure(host, scan);
        };
        run(4);
        ASSERT_EQ(host.show(), 1);
        host.pick(RvoDrawMode_PickSegment, {{4, 0}});
        RvoElementItem* const bore = host.make(RvoDrawMode_CircleFromPicks).at(0);
        RvoElemFeature* const diameter = host.dimension(RvoDrawMode_Diameter, {bore}, {700, 300});
        run(4.4);
        ASSERT_TRUE(RvoElemFeature_IsMeasured(diameter));
        EXPECT_NEAR(RvoElemFeature_Value(diameter), 8.8, 0.02);
    }
}

// A slot and a bead beside it, cut upright.
TEST(DrawnOnScansTest, SlotsWithGapsAndStrays) {
    struct Scan {
        const char* what;
        z32s lostColumns; // side by side
        z64f missing = 0, strays = 0;
        z64f width = 8; // of the slot
    };
    ContourHost host;
    RvoElementItem_SetDimension(host.section, {44, 20, 0});
    RvoElementItem_SetCoordinate(
        host.section, RvoGeomCommon_CoordinateParams(transformOf({1, 0, 0}, {0, 0, 1}, {0, -1, 0})));
    const auto run = [&](const Scan& next, z32s seed) {
        SimulatedScan scan;
        scan.sensors[0].columns = 500, scan.sensors[0].rows = 50;
        scan.sensors[0].pitch = {0.08, 0.4, 0.001};
        scan.seed = z64u(seed);
        scan.missing = next.missing, scan.outliers = next.strays, scan.outlierSize = 1.5;
        scan.add(Relief([=](z64f x, z64f) {
            const z64f square = 25 - (x - 8) * (x - 8);
            return std::abs(x + 10) < next.width / 2 ? -3 : square > 9 ? std::sqrt(square) - 3 : 0;
        }));
        scan.spoil = [=](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
            for (z64u i = 0; i < heights.size(); ++i)
                if ((z32s(i) % sensor.columns + 13 * seed) % 60 < next.lostColumns) heights[i] = missed;
        };
        measure(host, scan);
    };
    run({"taught", 5}, 1); // the picks lead over gaps
    ASSERT_EQ(host.show(), 1);
    host.pick(RvoDrawMode_PickShorter, {{-19, 0}, {-14.5, 0}, {-13.5, -3}, {-6.5, -3}, {-5, 0}, {3, 0}});
    const auto lines = host.make(RvoDrawMode_LineFromEachPick);
    ASSERT_EQ(lines.size(), 9); // each with its marking points
    host.pick(RvoDrawMode_PickShorter, {{4.5, 0.57}, {11.5, 0.57}});
    RvoElementItem* const bead = host.make(RvoDrawMode_CircleFromPicks).at(0);
    const struct {
        RvoElemFeature* feature;
        z64f truth, tolerance;
    } values[] = {
        {host.dimension(RvoDrawMode_LineDistance, {lines[0], lines[3]}, {300, 300}), 3, 0.02},
        {host.dimension(RvoDrawMode_LineDistance, {lines[6], lines[0]}, {400, 300}), 0, 0.02},
        {host.dimension(RvoDrawMode_PointLineDistance, {bead, lines[6]}, {600, 300}), 3, 0.03},
        {host.dimension(RvoDrawMode_Diameter, {bead}, {700, 300}), 10, 0.04}, // 3 deviations of its noise
    };
    for (const Scan& next : {Scan{"whole", 0},
                             {"lost pixels", 0, 0.01},
                             {"many lost pixels", 0, 0.2},
                             {"lost columns", 1},
                             {"shadows", 12},
                             {"strays", 0, 0, 0.005},
                             {"many strays", 0, 0, 0.02},
                             {"all of it", 2, 0.01, 0.005}})
        for (z32s seed = 1; seed < 5; ++seed) {
            SCOPED_TRACE(testing::Message() << next.what << " " << seed);
            run(next, seed);
            for (const auto& [feature, truth, tolerance] : values) {
                ASSERT_TRUE(RvoElemFeature_IsMeasured(feature)) << RvoElemFeature_Name(feature);
                EXPECT_NEAR(RvoElemFeature_Value(feature), truth, tolerance) << RvoElemFeature_Name(feature);
            }
        }

    // The walls of a wider one, where the way between their ends may lead round a corner.
    run({"whole", 0}, 1);
    host.pick(RvoDrawMode_PickShorter, {{-14, -0.5}, {-14, -2.5}, {-6, -2.5}, {-6, -0.5}});
    const auto walls = host.make(RvoDrawMode_LineFromEachPick);
    RvoElemFeature* const width =
        host.dimension(RvoDrawMode_LineDistance, {walls.at(0), walls.at(3)}, {400, 500});
    z32s found = 0;
    for (z32s seed = 1; seed < 9; ++seed) {
        run({"wider", 0, 0.01, 0.005, 10}, seed);
        if (!RvoElemFeature_IsMeasured(width)) continue;
        EXPECT_NEAR(RvoElemFeature_Value(width), 10, 0.12) << seed; // a pixel and a half
        ++found;
    }
    EXPECT_GE(found, 4);
}

// A gear blank, cut upright: on the next ones the hub is higher than the rest tells, or has a sharp edge. The
// faces beside the chamfer then lie nearer to where it was than the chamfer itself.
TEST(DrawnOnScansTest, ChamfersOfOtherHubs) {
    ContourHost host;
    RvoElementItem_SetDimension(host.section, {44, 24, 0});
    RvoElementItem_SetCoordinate(
        host.section, RvoGeomCommon_CoordinateParams(transformOf({1, 0, 0}, {0, 0, 1}, {0, -1, 0})));
    const auto run = [&](z64f hub, z64f chamfer, z64f shift) {
        SimulatedScan scan;
        scan.sensors[0].columns = 900, scan.sensors[0].rows = 40;
        scan.sensors[0].pitch = {0.05, 0.2, 0.001};
        scan.part.tx = shift;
        scan.add(Relief([=](z64f x, z64f) {
            const z64f r = std::abs(x);
            return r < 6 ? std::min(hub, hub - chamfer + 6 - r) : r < 14 ? 2 : r < 18 ? 3 : -3;
        }));
        measure(host, scan);
    };
    run(4, 0.5, 0);
    ASSERT_EQ(host.show(), 1);
    host.pick(RvoDrawMode_PickShorter, {{-5, 4}, {5, 4}, {5.56, 3.94}, {5.94, 3.56}});
    const auto lines = host.make(RvoDrawMode_LineFromEachPick);
    const zPoint32s corner = host.pixelAt(5.5, 4);
    RvoElemFeature* const angle =
        host.dimension(RvoDrawMode_Angle, {lines.at(0), lines.at(3)}, {corner.x + 60, corner.y + 20});
    for (const auto& [hub, chamfer, shift] : {std::tuple{4.0, 0.5, 0.0}, {4.3, 0.5, 0.0}, {4.0, 0.5, 1.0}}) {
        run(hub, chamfer, shift);
        ASSERT_TRUE(RvoElemFeature_IsMeasured(angle)) << hub << " " << shift;
        EXPECT_NEAR(RvoElemFeature_Value(angle), 45, 2) << hub << " " << shift;
    }
    run(4, 0, 0);
    EXPECT_FALSE(RvoElemFeature_IsMeasured(angle)) << RvoElemFeature_Value(angle);
}
