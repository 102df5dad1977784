// The fits that tools build their own from, and the loops that feed them.
#include "Library.h"

#include "Utilities/BandSums.h"
#include "Utilities/Fits/ConicFit.h"
#include "Utilities/Fits/RobustFit.h"
#include "Utilities/Fits/RoundFit.h"
#include "Utilities/Signals/HistogramPeaks.h"

#include <numbers>
#include <random>
#include <vector>

namespace {

constexpr z64f degree = std::numbers::pi / 180;

Owned<RvoJobQueue> makeQueue(z64u workers) {
    Owned<RvoJobQueue> queue;
    // EXPECT and not ASSERT, because ASSERT can't be used in a function that returns a value.
    EXPECT_EQ(RvoJobQueue_Construct(queue.out(), workers, nullptr), 1);
    return queue;
}

}

TEST(RunInBands, VisitsEveryIndexOnceWithAndWithoutAQueue) {
    const Owned<RvoJobQueue> queue = makeQueue(3);
    // With three workers, the counts 0, 1 and 2 leave some of them without work.
    for (RvoJobQueue* workers : {queue.get(), static_cast<RvoJobQueue*>(nullptr)})
        for (const z64s count : {0, 1, 2, 100}) {
            std::vector<int> visits(z64u(count), 0);
            // runInBands takes a function of one index or of a range with an exclusive end. Both
            // run here, so each index ends up with 2 visits. The plain increments need no lock as
            // long as no index is given to two bands.
            EXPECT_EQ(runInBands(workers, count, [&](z64s i) { ++visits[z64u(i)]; }), 1);
            EXPECT_EQ(runInBands(workers, count,
                                 [&](z64s begin, z64s end) -> zResult {
                                     for (z64s i = begin; i < end; ++i) ++visits[z64u(i)];
                                     return 1;
                                 }),
                      1);
            EXPECT_EQ(visits, std::vector<int>(z64u(count), 2));
        }
}

TEST(LinearFit, FindsUnknownsOfAnyScaleWithTheSameBytesForAnyWorkers) {
    const z64f truth[] = {3e6, -0.25, 4e-7};
    // Terms and unknowns differ by many powers of ten, but the products stay close to each other:
    // 1e-6 * 3e6 = 3 and 1e6 * 4e-7 = 0.4. A solver that judged terms by their bare size would
    // drop the first unknown.
    const auto fitWith = [&](z64u workers) {
        LinearFit<3> fit;
        // The temporary queue lives until the whole call is over, so it outlasts the work done on
        // it.
        EXPECT_EQ(sumInBands(makeQueue(workers), 1000, fit,
                             [&](z64s begin, z64s end, LinearFit<3>& band) {
                                 for (z64s i = begin; i < end; ++i) {
                                     const z64f x = std::sin(z64f(i)), y = 1e6 * std::cos(2.0 * z64f(i));
                                     // Every tenth equation is off by 1e9 but has weight 0 and
                                     // must leave no trace. The other 900 have weight 2, which
                                     // gives the total of 1800.
                                     const z64f wrong = i % 10 ? 0 : 1e9; // without weight
                                     band.add({1e-6, x, y},
                                              1e-6 * truth[0] + x * truth[1] + y * truth[2] + wrong,
                                              i % 10 ? 2 : 0);
                                 }
                             }),
                  1);
        std::array<z64f, 3> found;
        EXPECT_TRUE(fit.solve(found.data()));
        EXPECT_EQ(fit.weight(), 1800);
        return found;
    };
    const auto found = fitWith(1);
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(found[i] / truth[i], 1, 1e-9) << i;
    // Sums of floating-point numbers depend on their order. Equal bytes for 1 and 5 workers thus
    // need bands that are cut and joined in the same way whatever the number of workers.
    EXPECT_EQ(fitWith(5), found);
}

// Unknown 2 always comes together with unknown 0, and nothing tells of unknown 3.
TEST(LinearFit, NamesWhatTheEquationsLeaveOpen) {
    // Room for 8 unknowns, of which 4 are in use. One fit gets all terms, the other just those
    // named by index, and both must come to the same result.
    LinearFit<8> full(4), sparse(4);
    for (int i = 0; i < 20; ++i) {
        const z64f terms[] = {1.0 + i, std::cos(i), 2 * (1.0 + i), 0}, value = 5 * terms[0] - terms[1];
        const z32s indexes[] = {0, 1, 2};
        full.add(terms, value);
        sparse.add(indexes, terms, 3, value);
    }
    for (LinearFit<8>* fit : {&full, &sparse}) {
        z64f found[4];
        EXPECT_FALSE(fit->solve(found));
        // Solving fails as a whole, yet what is determined can be used. Of the coupled pair the
        // first unknown takes the full 5, the later one is left open at 0.
        for (z32s i = 0; i < 4; ++i) EXPECT_EQ(fit->isDetermined(i), i < 2) << i;
        EXPECT_NEAR(found[0], 5, 1e-9);
        EXPECT_NEAR(found[1], -1, 1e-9);
        EXPECT_EQ(found[2], 0);
        // The terms of unknown 2 are twice those of unknown 0. Equal shares of the 5 are therefore
        // 2.5 for unknown 0 and 1.25 for unknown 2, as 2.5 + 2 * 1.25 = 5.
        fit->solve(found, 1e-6); // damped, the two share what they can't split
        EXPECT_NEAR(found[0] + 2 * found[2], 5, 1e-4);
        EXPECT_NEAR(found[0], 2.5, 1e-4);
    }
}

// Unknowns 1 and 3 have nearly the same terms, 0 and 4 have nothing to do with others, 2 is in no equation.
TEST(LinearFit, JoinsSmallerFitsAndTellsHowMuchUnknownsBlurEachOther) {
    LinearFit<2> alike, apart;
    for (const z64f slant : {-0.1, 0.1}) alike.add({1, 1 + slant}, 5 + 3 * (1 + slant));
    apart.add({3, 0}, 6), apart.add({0, 5}, 35);
    LinearFit<5> all;
    // Unknown 0 of a small fit goes to the first index listed, unknown 1 to the second. The
    // equations 3 * x = 6 and 5 * x = 35 thus give unknowns 0 and 4 the values 2 and 7.
    const z32s alikeAt[] = {1, 3}, apartAt[] = {0, 4};
    all.add(alikeAt, alike), all.add(apartAt, apart);
    z64f found[5];
    EXPECT_FALSE(all.solve(found));
    // Looseness is the diagonal of the normal matrix times that of its inverse, 1 for an unknown
    // on its own. The alike pair has the matrix 2, 2, 2, 2.02 with determinant 0.04, so unknown 1
    // gets 2 * 2.02 / 0.04 = 101.
    const z64f truth[] = {2, 5, 0, 3, 7}, looseness[] = {1, 101, HUGE_VAL, 101, 1};
    for (z32s i = 0; i < 5; ++i) {
        EXPECT_NEAR(found[i], truth[i], 1e-9) << i;
        // Infinity needs an exact comparison, since the difference of two infinities is not a
        // number.
        if (i == 2)
            EXPECT_EQ(all.looseness(i), looseness[i]);
        else
            EXPECT_NEAR(all.looseness(i), looseness[i], 1e-6) << i;
    }
    EXPECT_EQ(all.squareOf(4), 25);
    EXPECT_EQ(all.weight(), 4);
}

// A face 200 mm above the origin, on which some points belong to another one or lie anywhere.
TEST(RobustFit, LeavesOutNeighboursAndStrays) {
    constexpr struct {
        z64f noise, neighbours, away, strays, tolerance; // mm, and shares of the points
    } scenes[] = {{0, 0, 0, 0, 1e-9},        {0.01, 0, 0, 0, 0.001},       {0.01, 0.2, 0.1, 0, 0.001},
                  {0.01, 0.2, 5, 0, 0.001},  {0.01, 0, 0, 0.1, 0.001},     {0.01, 0.2, -1, 0.05, 0.001},
                  {0, 0.2, 0.1, 0.05, 1e-6}, {1e-4, 0.1, 40, 0.05, 0.0001}};
    for (const auto& [noise, neighbours, away, strays, tolerance] : scenes) {
        SCOPED_TRACE(std::to_string(noise) + " " + std::to_string(neighbours) + " " + std::to_string(away));
        std::mt19937 random(5);
        std::normal_distribution<z64f> normal;
        std::uniform_real_distribution<z64f> any;
        std::vector<zPoint3d64f> points;
        z64f good = 0;
        for (int i = 0; i < 5000; ++i) {
            // x runs from -5 to 15. A share of 0.2 for the neighbours takes all points with x
            // above 11, at one end of the face, where they would tilt a plain least-squares fit.
            const z64f x = 20 * any(random) - 5, y = 10 * any(random), kind = any(random);
            z64f z = 200 + 0.3 * x - 0.1 * y + noise * normal(random);
            if (x > 15 - 20 * neighbours)
                z += away;
            else if (kind < strays)
                z += 100 * (any(random) - 0.5);
            else
                ++good;
            points.push_back({x, y, z});
        }
        RobustFit<3> fit;
        ASSERT_TRUE(fit.run([&](auto&& add) {
            // The terms 1, x and y make the found values the height at the origin and the two
            // slopes.
            for (const zPoint3d64f& p : points) add({1, p.x, p.y}, p.z);
        }));
        EXPECT_NEAR(fit.values[0], 200, 3 * tolerance);
        EXPECT_NEAR(fit.values[1], 0.3, tolerance);
        EXPECT_NEAR(fit.values[2], -0.1, tolerance);
        // The small constant is for the scenes without noise, where a purely relative limit would
        // be 0.
        EXPECT_NEAR(fit.deviation, noise, 0.05 * noise + 1e-6);
        EXPECT_NEAR(fit.weight, good, 0.01 * good);
    }
    // The second equation is twice the first, which leaves one unknown open.
    RobustFit<2> open;
    EXPECT_FALSE(open.run([](auto&& add) { add({1, 2}, 3), add({2, 4}, 6); }));
}

// Arcs and caps down to 40 degrees, far from the origin, with noise of 1 % of the radius. A fit with a fixed
// quadratic term reads the short ones 10 % and more too small.
TEST(RoundFit, FindsCirclesAndSpheresFromPartsOfThem) {
    std::mt19937 random(3);
    std::normal_distribution<z64f> noise(0, 0.5);
    for (const z64f span : {360, 90, 60, 40}) {
        SCOPED_TRACE(span);
        RoundSums<2> circle;
        RoundSums<3> sphere;
        constexpr int count = 40'000;
        for (int i = 0; i < count; ++i) {
            // The arc lies evenly about the x axis. For the sphere the same angle is the tilt from
            // z, while the turn winds the points round the cap.
            const z64f angle = (z64f(i) / count - 0.5) * span * degree, turn = i * 2.4;
            const z64f r = 50 + noise(random);
            circle.add({200 + r * std::cos(angle), -80 + r * std::sin(angle)});
            sphere.add({10 + r * std::sin(angle) * std::cos(turn),
                        -300 + r * std::sin(angle) * std::sin(turn), -40 + r * std::cos(angle)});
        }
        FittedRound<2> c;
        ASSERT_TRUE(circle.solve(&c));
        // Shorter arcs tell less: the limit is 0.02 for a full circle, 0.16 for 90 degrees and
        // 0.02 * 27 = 0.54 for 40.
        const z64f tolerance = 0.02 * std::pow(360 / span, 1.5);
        EXPECT_NEAR(c.radius, 50, tolerance);
        EXPECT_NEAR(c.centre[0], 200, tolerance);
        // Across the arc's middle line the centre stays well fixed. Along it, an error of the
        // centre can be made up for by the radius, so that direction gets the wider limit.
        EXPECT_NEAR(c.centre[1], -80, 0.05);
        FittedRound<3> s;
        ASSERT_TRUE(sphere.solve(&s));
        EXPECT_NEAR(s.radius, 50, tolerance);
        EXPECT_NEAR(s.centre[0], 10, 0.05);
        EXPECT_NEAR(s.centre[1], -300, 0.05);
        EXPECT_NEAR(s.centre[2], -40, tolerance);
    }
}

TEST(RoundFit, RefusesPlanesLinesAndTooFewPoints) {
    RoundSums<3> plane;
    RoundSums<2> line, two;
    for (int i = 0; i < 100; ++i) {
        plane.add({z64f(i % 10), z64f(i / 10), 0.3 * (i % 10) + 7});
        line.add({z64f(i), 3.0 * i + 1});
    }
    // Any number of circles pass through two points.
    two.add({1, 2}), two.add({3, 5});
    FittedRound<3> sphere;
    FittedRound<2> circle;
    EXPECT_FALSE(plane.solve(&sphere));
    EXPECT_FALSE(line.solve(&circle));
    EXPECT_FALSE(two.solve(&circle));
    EXPECT_FALSE(RoundSums<3>().solve(&sphere));
}

TEST(ConicFit, FindsEllipsesInAnyDirection) {
    for (const z64f angle : {-89.0, -45.0, 0.0, 30.0, 90.0})
        for (const z64f minor : {5.0, 19.0}) {
            SCOPED_TRACE(angle);
            ConicSums sums;
            const z64f c = std::cos(angle * degree), s = std::sin(angle * degree);
            // The last point is at 199 * 0.02 = 3.98 radians, 63 % of the way round. The points
            // are exact, so their weights of 1 to 3 must not move the result.
            for (int i = 0; i < 200; ++i) { // a bit more than half of it
                const z64f u = 20 * std::cos(i * 0.02), v = minor * std::sin(i * 0.02);
                sums.add(7 + c * u - s * v, -3 + s * u + c * v, 1 + i % 3);
            }
            FittedConic found;
            ASSERT_TRUE(sums.solve(&found));
            EXPECT_NEAR(found.centreX, 7, 1e-6);
            EXPECT_NEAR(found.centreY, -3, 1e-6);
            EXPECT_NEAR(found.major, 20, 1e-6);
            EXPECT_NEAR(found.minor, minor, 1e-6);
            // An axis has no front end, so angles half a turn apart are the same: -90 would do as
            // well as 90.
            EXPECT_NEAR(std::remainder(found.angle - angle * degree, std::numbers::pi), 0, 1e-6);
        }
}

TEST(ConicFit, RefusesWhatIsNoEllipse) {
    ConicSums hyperbola, line, four;
    for (int i = 1; i < 100; ++i) {
        // The product of x and y is 1 all along, which is one branch of a hyperbola.
        hyperbola.add(i * 0.1, 10.0 / i);
        line.add(i, 2 * i);
    }
    // Four points are too few, since an ellipse has five unknowns.
    for (const z64f x : {1, 2, 3, 5}) four.add(x, x * x);
    FittedConic found;
    for (const ConicSums* sums : {&hyperbola, &line, &four}) EXPECT_FALSE(sums->solve(&found));
}

TEST(HistogramPeaks, SplitsAHistogramAtItsValleys) {
    z32s bins[120] = {}, modes[120];
    // The middle peak has less than a third of the height of the others. Odd bins get 3 more in
    // all, 1 from each pass of the inner loop, and this ripple must not be taken for valleys.
    for (int i = 0; i < 119; ++i)
        for (const z64f top : {20, 50, 90})
            bins[i] += z32s((top == 50 ? 300 : 1000) * std::exp(-(i - top) * (i - top) / 50)) + i % 2;
    findModes(bins, 120, 5, modes);
    for (const int top : {20, 50, 90})
        for (int i = top - 8; i <= top + 8; ++i) EXPECT_EQ(modes[i], modes[top]) << i;
    // Modes are numbered from left to right.
    EXPECT_LT(modes[20], modes[50]);
    EXPECT_LT(modes[50], modes[90]);
}
