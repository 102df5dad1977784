// Poses of sensors and bodies from points on surfaces, against scenes whose truth is known.
#include "Library.h"

#include "Utilities/Fits/PoseFit.h"

#include <random>
#include <vector>

namespace {

// The normal has to be of length 1, because its product with an offset from the point is used as a
// distance.
struct Face {
    zPoint3d64f point, normal;
};
// A blunt pyramid without any symmetry.
const Face faces[] = {{{0, 0, 12}, {0, 0, 1}},
                      {{20, 0, 6}, normalized({1, 0.1, 1})},
                      {{-22, 0, 6}, normalized({-1, 0, 0.7})},
                      {{0, 15, 6}, normalized({0.2, 1, 0.8})},
                      {{0, -18, 6}, normalized({0, -1, 1.2})}};

constexpr auto poseOf = [](const z64f* values, Unknowns pose) {
    return RvoGeomCommon_GetZYX_Trans(PoseFit::poseAt(values, pose));
};

// Two sensors look at a pyramid on a turning table, in four frames.
class OnATable : public testing::Test {
protected:
    // The six members of a coordinate are later read as consecutive numbers from X on, in the
    // order in which the fit keeps its unknowns.
    static constexpr RvoCoordinate bodyTruth = {31, -12, 5, 2, -3, 17},
                                   sensorTruth[2] = {{10, 4, 90, 171, 12, 40}, {-25, 9, 80, 160, -20, -75}};

    static RvoTransform3D turnOf(z32s frame) { return aboutZ(frame * 55 * radiansPerDegree); }

    void SetUp() override {
        // Each call of add appends six unknowns: the body gets 0 to 5, the sensors 6 to 11 and 12
        // to 17. They start some millimetres and degrees off, apart from the body's Z and C, which
        // are already right.
        body = fit.add({28, -10, 5, 0, 0, 17}); // Z and C are given by the system
        for (const RvoCoordinate& sensor : sensorTruth)
            sensors.push_back(fit.add(
                {sensor.X + 4, sensor.Y - 5, sensor.Z + 6, sensor.A + 5, sensor.B - 4, sensor.C + 8}));
        scan(0.005, 1);
    }

    void scan(z64f noise, z32u seed) {
        constexpr z64s perFace = 200;
        std::mt19937 random(seed);
        std::normal_distribution<z64f> off(0, noise);
        std::uniform_real_distribution<z64f> spread(-8, 8);
        points.clear();
        for (z32s sensor = 0; sensor < 2; ++sensor)
            for (z32s frame = 0; frame < 4; ++frame)
                for (z32s face = 0; face < 5; ++face)
                    for (z64s i = 0; i < perFace; ++i) {
                        const auto [middle, normal] = faces[face];
                        const zPoint3d64f along = {spread(random), spread(random), spread(random)};
                        // Taking off the part of the random offset along the normal puts the point
                        // into the face. Then noise is added, and 3 mm more for every fiftieth
                        // point: 4 outliers among the 200 of a face.
                        const zPoint3d64f onBody =
                            middle + along + (off(random) + (i % 50 ? 0 : 3) - dot(along, normal)) * normal;
                        // The true poses carry the point from the body to the system and from
                        // there into the sensor, so the fit sees just what the sensor would
                        // measure.
                        const zPoint3d64f inSystem =
                            pointToOuter(turnOf(frame) * RvoGeomCommon_GetZYX_Trans(bodyTruth), onBody);
                        const RvoTransform3D pose = RvoGeomCommon_GetZYX_Trans(sensorTruth[sensor]);
                        points.push_back({.place = toFloat(pointToInner(pose, inSystem)), .surface = face});
                    }
        // Groups refer to stretches of points by address, and a growing vector may move its
        // contents. They are therefore made after the last point is in place.
        fit.groups.clear();
        constexpr z64u perScan = 5 * perFace;
        for (z32s sensor = 0; sensor < 2; ++sensor)
            for (z32s frame = 0; frame < 4; ++frame)
                ASSERT_EQ(fit.groups.append({.points = {&points[z64u(4 * sensor + frame) * perScan], perScan},
                                             .sensor = sensor,
                                             .frame = frame,
                                             .movedBy = {sensors[z64u(sensor)], body}}),
                          1);
    }

    zResult run(RvoJobQueue* queue = nullptr) {
        return fit.run(
            queue,
            [&](const PointGroup& group, const z64f* values) {
                // Leads from the sensor to the system and then back into the body as it stood in
                // that frame. The faces can thus stay fixed in the coordinates of the body.
                return rigidInverse(turnOf(group.frame) * poseOf(values, body)) *
                       poseOf(values, group.movedBy[0]);
            },
            [](const BodyPoint& point, zPoint3d64f place, Miss* miss) {
                // The scan has noted the face of each point, so no search is needed. The distance
                // has a sign, positive on the side the normal points to.
                const Face& face = faces[point.surface];
                *miss = {.distance = dot(face.normal, place - face.point), .away = face.normal};
                return 1;
            });
    }

    std::vector<BodyPoint> points;
    PoseFit fit;
    Unknowns body;
    std::vector<Unknowns> sensors;
};

}

TEST_F(OnATable, SensorsAndTheBodyAreFoundAmongOutliersWithTheSameBytesForAnyWorkers) {
    fit.outlierRate = 4, fit.outlierRounds = 6;
    // Z and C of the body are held at their true values, as otherwise everything could rise or
    // turn together.
    fit.isHeld[body.first + 2] = fit.isHeld[body.first + 5] = true;
    ASSERT_EQ(run(), 1);
    const z64f* truth[] = {&bodyTruth.X, &sensorTruth[0].X, &sensorTruth[1].X};
    for (z32s i = 0; i < fit.count; ++i) {
        // Index 13, for example, is value 1 of the third pose, the Y of sensor 1. The remainder
        // makes angles a full turn apart equal.
        EXPECT_NEAR(std::remainder(fit.values[i] - truth[i / 6][i % 6], 360), 0, 5 * fit.uncertainty[i]) << i;
        EXPECT_LT(fit.uncertainty[i], 0.002) << i;
    }
    EXPECT_NEAR(fit.deviation, 0.005, 0.0003);
    EXPECT_NEAR(fit.deviationOf(1), 0.005, 0.0003);

    const std::vector<z64f> found(fit.values, fit.values + fit.count);
    fit = {};
    // SetUp appends to this list, so it is emptied for the second start. The seed is the same, and
    // so are the points.
    sensors.clear();
    SetUp();
    fit.outlierRate = 4, fit.outlierRounds = 6;
    fit.isHeld[body.first + 2] = fit.isHeld[body.first + 5] = true;
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 5, nullptr), 1);
    ASSERT_EQ(run(queue), 1);
    // The first run had no queue and this one has five workers, yet the values must be equal to
    // the last bit.
    EXPECT_EQ(std::vector<z64f>(fit.values, fit.values + fit.count), found);
}

// All can turn about the table's axis together, or lie higher.
TEST_F(OnATable, WhatThePointsCantTellIsRefusedAndNamed) {
    EXPECT_EQ(run(), 0);
    // On failure loose is the index of an unknown that stays open, and -1 means that there is
    // none. Holding the height alone isn't enough here, as the common turn is still free.
    EXPECT_GE(fit.loose, 0);
    fit.isHeld[body.first + 2] = true;
    EXPECT_EQ(run(), 0);
    fit.isHeld[body.first + 5] = true;
    const z64f turn = fit.values[body.first + 5];
    EXPECT_EQ(run(), 1);
    EXPECT_EQ(fit.loose, -1);
    // A held value must come out exactly as it went in.
    EXPECT_EQ(fit.values[body.first + 5], turn);
}

TEST_F(OnATable, NothingComesOfNoPointsBrokenOnesOrTooManyUnknowns) {
    const std::vector<z64f> start(fit.values, fit.values + fit.count);
    // One coordinate that is not a number makes the whole run fail, and the starting values must
    // survive that.
    points[3].place.x = NAN;
    EXPECT_EQ(run(), 0);
    EXPECT_EQ(std::vector<z64f>(fit.values, fit.values + fit.count), start);
    fit.groups.clear();
    EXPECT_EQ(run(), 0);
    while (fit.count <= PoseFit::mostUnknowns) fit.add({0, 0, 0, 0, 0, 0});
    // Too many unknowns are a bad argument, which is told apart from the 0 for points that give no
    // result.
    EXPECT_EQ(run(), zFailure_BadArgument);
}

namespace {

// A cap of a ball, whose place and radius belong to the surface. Nothing else moves.
struct Ball {
    explicit Ball(z64f span, z64f noise, z32u seed) {
        std::mt19937 random(seed);
        std::normal_distribution<z64f> off(0, noise);
        constexpr z32s count = 400;
        for (z32s i = 0; i < count; ++i) {
            // The square root spreads the points evenly over the cap's area; equal steps in tilt
            // would crowd them at the top. The span is the largest tilt in radians.
            const z64f tilt = span * std::sqrt((i + 0.5) / count), turn = 2.4 * i, r = 10 + off(random);
            points.push_back(
                {.place = {z32f(3 + r * std::sin(tilt) * std::cos(turn)),
                           z32f(-2 + r * std::sin(tilt) * std::sin(turn)), z32f(5 + r * std::cos(tilt))}});
        }
        ball = fit.add({2, 0, 7, 8}); // place and radius
        // As the group refers to the points, it is added once the list is complete.
        EXPECT_EQ(fit.groups.append({.points = points, .movedBy = {ball}}), 1);
    }
    zResult run() {
        return fit.run(
            nullptr, [](const PointGroup&, const z64f*) { return unitTransform; },
            [&](const BodyPoint&, zPoint3d64f place, Miss* miss) {
                // A point 10.5 from the centre of a ball of radius 10 is 0.5 away. Moving the
                // centre towards the point by a small step shortens this by the same amount, and
                // so does a larger radius. Hence the derivatives are minus the outward direction
                // and -1.
                const zPoint3d64f arm = place - zPoint3d64f{fit.values[0], fit.values[1], fit.values[2]},
                                  out = normalized(arm);
                *miss = {lengthOf(arm) - fit.values[3], out, ball, {-out.x, -out.y, -out.z, -1}};
                return 1;
            });
    }
    std::vector<BodyPoint> points;
    PoseFit fit;
    Unknowns ball;
};

}

TEST(PoseFit, UncertaintiesAreWhatValuesScatterBy) {
    constexpr z64f truth[] = {3, -2, 5, 10};
    constexpr z32s scans = 200;
    z64f squares[4] = {}, uncertainty[4] = {};
    for (z32s scan = 0; scan < scans; ++scan) {
        Ball scene(0.8, 0.01, z32u(scan));
        ASSERT_EQ(scene.run(), 1);
        for (z32s i = 0; i < 4; ++i) {
            // Dividing in the loop makes these sums the mean square error and the mean
            // uncertainty.
            squares[i] += std::pow(scene.fit.values[i] - truth[i], 2) / scans;
            uncertainty[i] += scene.fit.uncertainty[i] / scans;
        }
    }
    // The root of the mean square error over 200 scans with different noise must match the
    // uncertainty that single fits report, within a fifth.
    for (z32s i = 0; i < 4; ++i) EXPECT_NEAR(std::sqrt(squares[i]) / uncertainty[i], 1, 0.2) << i;
}

// On a flat cap the radius and the ball's height can hardly be told apart: each step gains next to nothing.
TEST(PoseFit, EndsInTheSamePlaceFromWhereverItStarts) {
    // The same seed gives both scenes the same points, so they differ in nothing but the start.
    Ball near(0.15, 0.01, 4), far(0.15, 0.01, 4);
    const z64f wrong[] = {1, 1, -20, 30};
    std::copy_n(wrong, 4, far.fit.values);
    ASSERT_EQ(near.run(), 1);
    ASSERT_EQ(far.run(), 1);
    for (z32s i = 0; i < 4; ++i)
        EXPECT_NEAR(near.fit.values[i], far.fit.values[i], 0.1 * near.fit.uncertainty[i]) << i;
}

// So small a cap leaves the radius open by a few tenths, unless it is known.
TEST(PoseFit, WhatIsKnownBeforeCountsWhereThePointsTellLess) {
    Ball open(0.05, 0.002, 1), known(0.05, 0.002, 1), sure(0.8, 0.002, 1);
    for (Ball* scene : {&known, &sure}) {
        scene->fit.noise = 0.002;
        // The radius expected is deliberately not the true 10, so the result shows which side has
        // won.
        scene->fit.expected[3] = 10.1;
        scene->fit.spread[3] = 0.1;
    }
    ASSERT_EQ(open.run(), 1);
    EXPECT_GT(open.fit.uncertainty[3], 0.2);
    ASSERT_EQ(known.run(), 1);
    // The points alone leave the radius open by more than 0.2. Against a spread of 0.1 they have
    // less than a quarter of the weight, and the value stays close to 10.1.
    EXPECT_NEAR(known.fit.values[3], 10.1, 0.05);
    EXPECT_NEAR(known.fit.uncertainty[3], 0.1, 0.01);
    ASSERT_EQ(sure.run(), 1);
    // The wide cap fixes the radius far better than the expectation does, so the points prevail.
    EXPECT_NEAR(sure.fit.values[3], 10, 0.005);
}
