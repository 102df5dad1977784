/*
 * Builds simulated height maps of balls, bars, grooves and planes, runs the search for round
 * surfaces on them and compares the result with the known shapes. A test calls look, which clears
 * the scene, then adds shapes, then calls find, which turns the scan into heights and a mask and
 * fills arcs and surfaces. The map views, the marking and the truth from seen all read the sensor
 * as it was for that find, so it mustn't change in between.
 */
#include "SurfaceGeometry/RoundShapes/RowCircles.cpp"

#include "SimulatedScan.h"

#include <cstring>

namespace {

struct RowCircles : testing::Test {
    SimulatedScan scan;
    Buffer<RowArc> arcs;
    Buffer<RoundSurface> surfaces;
    std::vector<z32s> heights;
    std::vector<z16s> mask;

    void look(zPoint3d64f pitch, z32s columns, z32s rows, const RvoCoordinate& main = {}) {
        scan = {};
        scan.sensors[0] = {.columns = columns, .rows = rows, .pitch = pitch, .main = main};
        scan.noise = 0.005, scan.missing = 0.2, scan.outliers = 0.02;
    }
    Map<z32s> heightMap() { return {heights.data(), scan.sensors[0].rows, scan.sensors[0].columns}; }
    Map<z16s> maskMap() { return {mask.data(), scan.sensors[0].rows, scan.sensors[0].columns}; }
    // Gaps become 0 and measured pixels 1 in the mask, so marks of an earlier markRoundSurface are
    // gone after each call. A failing ASSERT leaves just this helper, and the test that called it
    // goes on.
    void find(z64f least, RvoJobQueue* queue = nullptr) {
        const std::vector<z16s> seen = scan.heightsOf(0);
        heights.assign(seen.begin(), seen.end());
        mask.resize(seen.size());
        for (z64u i = 0; i < seen.size(); ++i) mask[i] = seen[i] != SimulatedScan::noHeight;
        const SimulatedSensor& sensor = scan.sensors[0];
        ASSERT_EQ(findRoundSurfaces(queue, heightMap(), maskMap(), sensor.pitch, sensor.offset(), least, 20,
                                    arcs, surfaces),
                  1);
    }
    z64s ballsOf(z64f radius, z64f way) const {
        return std::count_if(surfaces.begin(), surfaces.end(),
                             [&](const RoundSurface& surface) { return surface.isBall(radius, way); });
    }
    // Where the sensor has a place of the part in its own plane: the row is y.
    zPoint3d64f seen(const zPoint3d64f& place, z64f firstRow, z64f lastRow) const {
        const auto at = [&](z64f row) { return pointToInner(scan.sensors[0].frameOf(row), place); };
        // Halves the range of rows until the place lies in the sensor's plane, where y is 0. The
        // end whose y has the same sign as the middle moves there, so y must change its sign once
        // between the two rows. Sixty halvings bring 2000 rows down to about 2e-15 of a row.
        for (z32s i = 0; i < 60; ++i) {
            const z64f middle = (firstRow + lastRow) / 2;
            ((at(middle).y > 0) == (at(firstRow).y > 0) ? firstRow : lastRow) = middle;
        }
        return {at(firstRow).x, firstRow, at(firstRow).z};
    }
    void expectBall(const RoundSurface& ball, const zPoint3d64f& truth, z64f radius, z64f tolerance) {
        EXPECT_NEAR(ball.top, truth.y, 0.3);
        EXPECT_NEAR(ball.x, truth.x, tolerance);
        EXPECT_NEAR(ball.z, truth.z, tolerance);
        EXPECT_NEAR(ball.radius, radius, tolerance);
    }
};

TEST_F(RowCircles, FindBallsBesideBarsFromSensorsThatStandAskew) {
    struct {
        const char* name;
        void (*addBar)(SimulatedScan&);
        z64f rowPitch = 0.2;
        z64f y = -5;
    } const scenes[] = {
        {"stem",
         [](SimulatedScan& scan) {
             scan.add(Cylinder{6, 90}, {.X = -4, .Z = 1, .A = 90, .B = 90});
         }},
        {"beside",
         [](SimulatedScan& scan) {
             scan.add(Cylinder{8, 90}, {.X = 14, .Z = -2, .A = 90, .B = 90});
         }},
        {"across",
         [](SimulatedScan& scan) {
             scan.add(Cylinder{6, 90}, {.Y = -5, .Z = 1, .A = 90});
         }},
        {"on a table, far rows",
         [](SimulatedScan& scan) {
             scan.add(Box{90, 90, 2}, {.Z = -10});
         },
         0.8},
        {"cut off",
         [](SimulatedScan& scan) {
             scan.add(Box{20, 90, 20}, {.X = 19});
         },
         0.2, -17},
    };
    for (const auto& scene : scenes)
        for (const z64f lean : {1., 5., 15.}) {
            SCOPED_TRACE(testing::Message() << scene.name << ", " << lean << " degrees");
            // The scan stays 40 mm long at each pitch: 200 rows at 0.2 and 50 at 0.8.
            look({0.2, scene.rowPitch, 0.001}, 220, z32s(40 / scene.rowPitch),
                 {.A = lean, .B = -lean / 2, .C = -lean});
            const zPoint3d64f centre = {-4, scene.y, 1};
            scan.add(Sphere{10}, {.X = centre.x, .Y = centre.y, .Z = centre.z});
            scene.addBar(scan);
            find(2);
            // Must end the test when there is no ball, as the loop below would then run past the
            // last surface.
            ASSERT_EQ(ballsOf(10, scene.rowPitch), 1);
            z64s ball = 0;
            while (!surfaces[ball].isBall(10, scene.rowPitch)) ++ball;
            expectBall(surfaces[ball], seen(centre, -1000, 1000), 10, 0.01);

            // Its pixels, and none beside them.
            const SimulatedSensor& sensor = scan.sensors[0];
            markRoundSurface(arcs, ball, heightMap(), sensor.pitch, sensor.offset(), 7, maskMap());
            z64s marked = 0, wrong = 0, missed = 0;
            for (z32s row = 0; row < sensor.rows; ++row)
                for (z32s column = 0; column < sensor.columns; ++column) {
                    // Takes the pixel back to the part: x from its column, y 0 in the sensor's
                    // plane, z from its height, then through the frame of its row. The distance
                    // from the ball's centre tells without the search whether the pixel is on the
                    // ball. The 0.02 is four times the noise set in look.
                    const zPoint3d64f place = {sensor.offset().x + column * sensor.pitch.x, 0,
                                               heightMap().at(row, column) * sensor.pitch.z};
                    const zPoint3d64f arm = pointToOuter(sensor.frameOf(row), place) - centre;
                    const bool isOnIt = std::abs(std::sqrt(dot(arm, arm)) - 10) < 0.02;
                    const z16s label = maskMap().at(row, column);
                    marked += label == 7;
                    wrong += label == 7 && !isOnIt;
                    missed += label == 1 && isOnIt;
                }
            // A pixel covers 0.2 by rowPitch mm, so the limit stands for 160 mm^2 at either pitch,
            // about half of the 314 mm^2 that the ball covers seen from above. That is 4000 pixels
            // at 0.2 and 1000 at 0.8.
            EXPECT_GT(marked, 800 / scene.rowPitch);
            EXPECT_LT(wrong, marked / 100);
            // Pixels of the other shape that happen to lie within 0.02 mm of the sphere count as
            // missed too.
            EXPECT_LT(missed, marked / 20);
        }
}

TEST_F(RowCircles, FindTheGroovesOfAShaft) {
    // From -83 degrees for groove -3 to 97 for groove 3. These two lie at the sides of the shaft,
    // and the test expects just the five from -53 to 67.
    const auto angleOf = [](z32s groove) { return (7 + 30 * groove) * radiansPerDegree; };
    look({0.05, 0.1, 0.001}, 600, 40, {.A = 2, .C = 3});
    scan.add(Relief{[&](z64f x, z64f) {
        if (std::abs(x) >= 14) return missed;
        z64f z = std::sqrt(14 * 14 - x * x);
        for (z32s i = -3; i <= 3; ++i) { // hollows of 3 mm around places 15 mm from the axis
            // Where the shaft's height lies inside the circle of a hollow, the lower side of that
            // circle replaces it. More than 3 mm beside its middle, half is 0 and the strict
            // comparison keeps the height.
            const z64f away = x - 15 * std::sin(angleOf(i)), middle = 15 * std::cos(angleOf(i));
            const z64f half = std::sqrt(std::max(9 - away * away, 0.0));
            if (std::abs(z - middle) < half) z = middle - half;
        }
        return z;
    }});
    find(1.5);
    std::vector<RoundSurface> grooves;
    // Hollows have a negative radius. With 40 rows, more than 30 arcs mean a groove that was
    // followed over most of the scan.
    for (const RoundSurface& surface : surfaces)
        if (surface.radius < 0 && surface.arcs > 30) grooves.push_back(surface);
    ASSERT_EQ(grooves.size(), 5u);
    // The sine rises from -53 to 67 degrees, so the order by x is that of the groove numbers.
    std::sort(grooves.begin(), grooves.end(),
              [](const RoundSurface& a, const RoundSurface& b) { return a.x < b.x; });
    for (z32s i = -2; i <= 2; ++i) {
        const RoundSurface& groove = grooves[z64u(i + 2)];
        EXPECT_NEAR(groove.radius, -3, 0.02);
        EXPECT_FALSE(groove.isBall(3, 0.1));
        const zPoint3d64f middle = pointToOuter(scan.sensors[0].frameOf(groove.top), {groove.x, 0, groove.z});
        EXPECT_NEAR(middle.x, 15 * std::sin(angleOf(i)), 0.02);
        EXPECT_NEAR(middle.z, 15 * std::cos(angleOf(i)), 0.02);
    }
}

// One ball passes the sensor twice as the table turns. A shaft beside the axis never looks like a ball.
TEST_F(RowCircles, FindBallsOnATurningTable) {
    for (const z64f turn : {0.2, 0.5}) {
        SCOPED_TRACE(turn);
        // The rows cover 440 degrees, a full turn and 80 more: 2200 rows at 0.2 and 880 at 0.5.
        look({0.2, 0.2, 0.001}, 250, z32s(440 / turn));
        SimulatedSensor& sensor = scan.sensors[0];
        sensor.turn = turn;
        sensor.table = {.X = 1, .Z = -20, .A = 90}; // its axis lies along x
        sensor.pose = {.X = 3, .Z = 2, .A = 3, .B = 20};
        const zPoint3d64f centre = {5, 30, 0};
        scan.add(Sphere{10}, {.X = centre.x, .Y = centre.y, .Z = centre.z});
        scan.add(Cylinder{7, 60}, {.Y = 2, .Z = -19, .A = 90});
        find(3);
        ASSERT_EQ(ballsOf(10, 0), 2);
        std::vector<const RoundSurface*> balls;
        for (const RoundSurface& surface : surfaces)
            if (surface.isBall(10, 0)) balls.push_back(&surface);
        for (const RoundSurface* ball : balls) {
            // Looks 20 degrees to each side of the ball, 100 rows at 0.2 or 40 at 0.5. A range of
            // a whole turn would hold more than one change of sign, and the halving in seen could
            // end at the wrong one.
            expectBall(*ball, seen(centre, ball->top - 100 * 0.2 / turn, ball->top + 100 * 0.2 / turn), 10,
                       0.03);
            EXPECT_LT(ball->bendZ, 0); // the axis lies below it
        }
        EXPECT_NEAR(std::abs(balls[0]->top - balls[1]->top) * turn, 360, 0.1);
    }
}

TEST_F(RowCircles, AreTheSameForAnyNumberOfWorkers) {
    look({0.2, 0.3, 0.001}, 200, 100);
    scan.add(Sphere{10}, {.Z = 1});
    scan.add(Cylinder{6, 90}, {.A = 90, .B = 90});
    find(2);
    const Buffer<RowArc> alone = std::move(arcs);
    ASSERT_GT(alone.size(), 90);
    arcs = {};
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 5, nullptr), 1);
    find(2, queue);
    ASSERT_EQ(arcs.size(), alone.size());
    // Compares bytes, so the order of the arcs and any padding in RowArc must match as well. This
    // needs heightsOf to give the same noise on both calls.
    EXPECT_EQ(std::memcmp(arcs.data(), alone.data(), z64u(arcs.size()) * sizeof(RowArc)), 0);
}

// Planes, noise alone, and maps that don't go together.
TEST_F(RowCircles, FindNothingWhereNothingIsRound) {
    look({0.2, 0.2, 0.001}, 200, 80, {.A = 5});
    scan.noise = 0.03;
    scan.add(Box{25, 90, 5}, {.X = 3, .A = 8});
    scan.add(Box{90, 90, 5}, {.Z = -9, .A = 1});
    // find expects a result of 1 here too: finding nothing is a success, unlike the two refused
    // calls below.
    find(2);
    EXPECT_EQ(surfaces.size(), 0);
    // The mask has 79 rows, the heights have 80.
    EXPECT_NE(findRoundSurfaces(nullptr, heightMap(), {mask.data(), 79, 200}, {0.2, 0.2, 0.001}, {}, 2, 20,
                                arcs, surfaces),
              1);
    EXPECT_NE(
        findRoundSurfaces(nullptr, heightMap(), maskMap(), {0.2, 0.2, 0.001}, {}, 0, 20, arcs, surfaces), 1);
}

}
