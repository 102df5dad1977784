/*
 * Draws images of a line grid with a known turn, distortion, noise and gaps, lets the tool fit
 * polynomials to them and measures how far these are from the truth. Board tells where a pixel
 * lies on the board; run draws the image from it, starts the tool and fills Found, whose errors
 * the tests then limit. The seed is fixed, so equal boards give equal images. The last test needs
 * no board and checks which FFT sizes are accepted.
 */
#include "Maps.h"

#include "SurfaceGeometry/Patterns/RvoFftSurface.h"
#include "Utilities/Fits/RvoPolynomial.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <random>

namespace {

// A board whose lines lie 0.25 mm apart.
constexpr z64f spacing = 0.25;

struct Board {
    z64f turn = 0;    // in degrees
    z64f missing = 0; // the share of the pixels
    z64f noise = 0;
    bool hasBlackGaps = false;
    z64f bow = 0; // distortion: mm at the corners
    z64f contrast = 60;
    z64f pitch = 20; // pixels from line to line
    z64s rows = 800, columns = 1000;

    z64f pixel() const { return spacing / pitch; }

    // Where a pixel of the map lies on the board.
    zPoint64f at(z64f column, z64f row) const {
        const z64f x = (column - z64f(columns / 2)) * pixel(), y = (row - z64f(rows / 2)) * pixel();
        const z64f angle = turn * radiansPerDegree, c = std::cos(angle), s = std::sin(angle);
        // The stretch grows with the square of the distance, so the shift grows with its cube. A
        // corner of the default image is 8 mm from the middle, where r is 1.28. A bow of 0.1
        // stretches by 1.6 % there, which shifts the corner by 0.13 mm, half a line.
        const z64f r = (x * x + y * y) / 50, stretch = 1 + bow / 8 * r;
        // The two offsets keep the lines off the middle of the image, so their phase has to be
        // found too.
        return {(c * x + s * y) * stretch + 0.07, (c * y - s * x) * stretch + 0.03};
    }
};

struct Found {
    zResult status;
    bool hasLines;
    z64f error = 0, backError = 0; // the worst, in mm
    z64f determinant = 0;
};

Found run(const Board& board) {
    std::mt19937 random(3);
    std::normal_distribution<z64f> normal(0, 1);
    std::uniform_real_distribution<z64f> chance(0, 1);
    // Comes before the image, which reads the black gaps from it. Without black gaps a missing
    // pixel keeps its grey value, and just the mask tells.
    auto mask =
        mapFrom<z16s>(board.rows, board.columns, [&](z64s, z64s) { return chance(random) >= board.missing; });
    const Map<z16s> valid = mapOf<z16s>(mask);
    auto image = mapFrom<zPoint3d32f>(board.rows, board.columns, [&](z64s y, z64s x) {
        const auto shareOf = [&](z64f p) { // of a line in a pixel
            // A line is a fifth of the spacing wide, and its edge runs over one pixel. At the
            // default pitch the share is 1 up to 0.01875 mm from the middle of the line, 0.5 at
            // 0.025 and 0 from 0.03125.
            return std::clamp(0.5 + (0.1 * spacing - std::abs(std::remainder(p, spacing))) / board.pixel(),
                              0.0, 1.0);
        };
        const zPoint64f p = board.at(z64f(x), z64f(y));
        const z64f share = std::max(shareOf(p.x), shareOf(p.y));
        const z64f light = 150 - 40 * z64f(x) / z64f(board.columns);
        const z64f grey = light - share * board.contrast + board.noise * normal(random);
        return zPoint3d32f{
            board.hasBlackGaps && !valid.at(y, x) ? 0 : z32f(std::clamp(std::round(grey), 0.0, 255.0))};
    });
    const z64f pixel = board.pixel();
    Owned<RvoPolynomial> polynomials[4];
    // EXPECT here and below, as ASSERT can't stand in a function that returns a value.
    for (auto& polynomial : polynomials) EXPECT_EQ(RvoPolynomial_Construct(polynomial.out(), nullptr), 1);
    Owned<RvoFftSurface> tool;
    EXPECT_EQ(RvoFftSurface_Construct(tool.out(), nullptr), 1);
    RvoFftSurface_SetPolynOrder(tool, 5);
    RvoFftSurface_SetMinFrequence(tool, 5);
    RvoFftSurface_SetRange(tool, 0, 0, z32s(board.columns), z32s(board.rows));
    // Braces evaluate from left to right, so the success is read after the run. Polynomials 0 and
    // 1 lead from the image to the board, 2 and 3 back.
    Found found = {RvoFftSurface_RunGridMap(tool, image, mask, polynomials[0], polynomials[1], polynomials[2],
                                            polynomials[3], {pixel, pixel, 1}),
                   RvoFftSurface_ProcessSuccess(tool) != 0};
    if (found.status != 1) return found;

    // The grid looks the same after quarter turns and whole lines.
    const auto value = [&](z32s p, z64f x, z64f y) { return RvoPolynomial_Value(polynomials[p], x, y); };
    const z64f step = 0.1;
    // Differences over 0.1 mm at the middle give the directions of the found axes. The determinant
    // is 1 for a plain turn and -1 for a mirrored one.
    const z64f xx = value(0, step, 0) - value(0, 0, 0), xy = value(0, 0, step) - value(0, 0, 0);
    const z64f yx = value(1, step, 0) - value(1, 0, 0), yy = value(1, 0, step) - value(1, 0, 0);
    found.determinant = (xx * yy - xy * yx) / (step * step);
    const z64f c = std::cos(board.turn * radiansPerDegree), s = std::sin(board.turn * radiansPerDegree);
    // Compares how far the found x axis goes along the board's x and along its y. If y wins, the
    // result is a quarter turn away from the board, and sense tells which way. Otherwise sense
    // tells a half turn from none.
    const bool isQuarter = std::abs(xx * c + xy * s) < std::abs(xy * c - xx * s);
    const z64f sense = isQuarter ? (xy * c - xx * s > 0 ? 1 : -1) : (xx * c + xy * s > 0 ? 1 : -1);
    const auto expected = [&](zPoint64f p) {
        return isQuarter ? zPoint64f{sense * p.y, -sense * p.x} : zPoint64f{sense * p.x, sense * p.y};
    };
    const z64f first = board.contrast < 0 ? spacing / 2 : 0; // bright lines lie halfway
    // The distance to the nearest whole line: 0.251 counts as 0.001 when first is 0.
    const auto rest = [&](z64f d) { return std::abs(std::remainder(d - first, spacing)); };
    for (z64s y = 0; y < board.rows; y += 20)
        for (z64s x = 0; x < board.columns; x += 20) {
            const z64f px = z64f(x - board.columns / 2) * pixel, py = z64f(y - board.rows / 2) * pixel;
            const zPoint64f truth = expected(board.at(z64f(x), z64f(y)));
            const z64f bx = value(0, px, py), by = value(1, px, py);
            found.error = std::max({found.error, rest(bx - truth.x), rest(by - truth.y)});
            found.backError =
                std::max({found.backError, std::abs(value(2, bx, by) - px), std::abs(value(3, bx, by) - py)});
        }
    return found;
}

// A fifth of the pixels is missing and black. Between 22.5 and 45 degrees the families change places.
TEST(FftSurfaceTest, MeasuresTheDistortionOfTheImage) {
    for (const z64f turn : {0.0, 10.0, 22.0, -23.0, -43.0}) {
        const Found found = run({.turn = turn, .missing = 0.2, .noise = 5, .hasBlackGaps = true, .bow = 0.1});
        SCOPED_TRACE(turn);
        ASSERT_EQ(found.status, 1);
        EXPECT_TRUE(found.hasLines);
        // About a third of a pixel, which is 0.0125 mm wide here.
        EXPECT_LT(found.error, 0.004);
        EXPECT_LT(found.backError, 0.0005);
        EXPECT_NEAR(found.determinant, 1, 0.002); // and no mirror
    }
}

// The phases alone are up to a quarter of a line off near the border.
TEST(FftSurfaceTest, MeasuresCoarseGridsUpToTheBorder) {
    for (const z64f lines : {6, 8, 11, 19}) // across the image
        for (const z64f turn : {0.0, 12.0, 35.0})
            for (const bool isBent : {false, true}) { // whose lines are bright, the others' black
                SCOPED_TRACE(testing::Message() << lines << " lines, turned by " << turn << ", " << isBent);
                // A corner is 640 pixels from the middle. Dividing by its square in mm makes the
                // bow below stretch by 20 / 8 / 50, or 5 %, at the corners for each pitch. With 8
                // lines a corner is 1.6 mm out and shifts by 0.08 mm, a third of a line.
                const z64f pitch = 800 / lines, corner = 640 * spacing / pitch;
                const Found found = run({.turn = turn,
                                         .missing = 0.02,
                                         .noise = 3,
                                         .bow = isBent ? 20 / (corner * corner) : 0,
                                         .contrast = isBent ? -60.0 : 160.0,
                                         .pitch = pitch});
                ASSERT_EQ(found.status, 1);
                EXPECT_TRUE(found.hasLines);
                EXPECT_LT(found.error, 0.01 * spacing);
                EXPECT_LT(found.backError, 0.003 * spacing);
            }
}

TEST(FftSurfaceTest, RefusesGridsWithTooFewLines) {
    // A pitch of 230 pixels leaves 3.5 lines over the rows and 4.3 over the columns, fewer than
    // the 5 that run sets.
    for (const z64f turn : {0.0, 12.0}) EXPECT_FALSE(run({.turn = turn, .bow = 0.5, .pitch = 230}).hasLines);
}

TEST(FftSurfaceTest, KnowsABlankBoard) {
    // What remains is noise and a light that falls from 150 to 110 across the image, and neither
    // may pass for lines.
    EXPECT_FALSE(run({.noise = 5, .contrast = 0}).hasLines);
    EXPECT_TRUE(run({.turn = 5, .noise = 5, .contrast = 5}).hasLines); // as faint as the noise
}

TEST(FftSurfaceTest, RefusesOtherSizes) {
    Owned<RvoFftSurface> tool;
    ASSERT_EQ(RvoFftSurface_Construct(tool.out(), nullptr), 1);
    const auto normals = mapFrom<zPoint3d16s>(150, 120, [](z64s y, z64s x) {
        return zPoint3d16s{z16s(x / 10 % 2 ? 300 : -300), z16s(y / 10 % 2 ? 300 : -300), 0};
    });
    // 32 and 65536 are powers of two like the 64 accepted below, so that alone isn't enough for a
    // size.
    for (const z32s size : {-1, 0, 32, 100, 65536}) {
        RvoFftSurface_SetFftSize(tool, size);
        EXPECT_EQ(RvoFftSurface_RunCheckerBoard(tool, normals, nullptr, nullptr, nullptr, {1, 1, 1}),
                  zFailure_BadArgument)
            << size;
    }
    RvoFftSurface_SetFftSize(tool, 64);
    EXPECT_EQ(RvoFftSurface_RunCheckerBoard(tool, normals, nullptr, nullptr, nullptr, {1, 1, 1}), 1);
}

}
