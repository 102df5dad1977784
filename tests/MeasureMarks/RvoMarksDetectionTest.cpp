#include "MeasureMarks/ImageScene.h"

#include "MeasureMarks/RvoMarksDetection.h"

#include <functional>

namespace {

// Rows of discs on a plate, seen from the side: every place that an affine view gives them.
struct Plate {
    z64f radius = 13, pitch = 50; // pixels, before the plate is tilted
    z64f turn = 0.3, tilt = 0;    // degrees for the tilt
    z64f ground = 25, disc = 210, around = 10;
    z32s count = 7;

    zPoint64f onPlate(z64f x, z64f y) const {
        const z64f u = x * std::cos(turn) + y * std::sin(turn), v = y * std::cos(turn) - x * std::sin(turn);
        return {u, v / std::cos(tilt * std::numbers::pi / 180)};
    }
    zPoint64f inImage(z64f u, z64f v) const {
        v *= std::cos(tilt * std::numbers::pi / 180);
        return {u * std::cos(turn) - v * std::sin(turn), v * std::cos(turn) + u * std::sin(turn)};
    }
    z64f brightness(z64f x, z64f y) const {
        const zPoint64f p = onPlate(x, y);
        const z64f half = z64f(count) / 2, column = std::round(p.x / pitch), row = std::round(p.y / pitch);
        if (std::max(std::abs(p.x), std::abs(p.y)) > (half + 0.4) * pitch) return around;
        if (std::max(std::abs(column), std::abs(row)) > half) return ground;
        return std::hypot(p.x - column * pitch, p.y - row * pitch) < radius ? disc : ground;
    }
};

class MarksDetectionTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoMarksDetection_Construct(detector.out(), nullptr), 1); }

    Items<RvoMark> find(zArray2* image) {
        EXPECT_EQ(RvoMarksDetection_RunCameraImage(detector, image, marks.out()), 1);
        return itemsOf<RvoMark>(marks.get());
    }

    Owned<RvoMarksDetection> detector;
    Owned<zArrayList> marks;
};

TEST_F(MarksDetectionTest, FindsTheCentresOfAllMarksAsCamerasSeeThem) {
    struct {
        const char* name;
        Plate plate;
        ImageScene scene;
        z64f error, radiusError; // pixels, on average
    } const cases[] = {
        {"sharp", {}, {.blur = 0.5}, 0.01, 0.02},
        {"blurred, tilted", {.tilt = 45}, {.blur = 3, .falloff = 0.5}, 0.02, 0.05},
        {"noise", {.tilt = 45}, {.blur = 1, .noise = 5, .falloff = 0.5}, 0.025, 0.05},
        {"noise, blurred", {}, {.blur = 3, .noise = 5, .falloff = 0.5, .isOneSided = true}, 0.05, 0.1},
        {"grey part", {.ground = 80}, {.blur = 2, .noise = 3, .gamma = 2.2, .falloff = 0.4}, 0.03, 1},
        {"small, crowded", {.radius = 7, .pitch = 23, .count = 13}, {.blur = 2, .noise = 5}, 0.04, 0.1},
    };
    for (const auto& [name, plate, scene, error, radiusError] : cases) {
        SCOPED_TRACE(name);
        const z64f x0 = 320.3, y0 = 240.4;
        const auto image = scene.render([&](z64f x, z64f y) { return plate.brightness(x - x0, y - y0); });
        const Items<RvoMark> found = find(image);
        EXPECT_EQ(found.count, plate.count * plate.count);
        z64f errors = 0, radii = 0;
        for (const RvoMark& mark : found) {
            const zPoint64f p = plate.onPlate(mark.markX - x0, mark.markY - y0);
            const zPoint64f truth = plate.inImage(std::round(p.x / plate.pitch) * plate.pitch,
                                                  std::round(p.y / plate.pitch) * plate.pitch);
            errors += std::hypot(mark.markX - x0 - truth.x, mark.markY - y0 - truth.y);
            radii += std::abs(mark.radius - plate.radius);
        }
        EXPECT_LT(errors / z64f(found.count), error);
        EXPECT_LT(radii / z64f(found.count), radiusError);
    }
}

TEST_F(MarksDetectionTest, TakesNothingElseForAMark) {
    const auto inBox = [](z64f x, z64f y, z64f width, z64f height) {
        return std::abs(x) < width / 2 && std::abs(y) < height / 2;
    };
    const auto disc = [](z64f x, z64f y) { return std::hypot(x, y) < 14; };
    struct {
        const char* name;
        std::function<bool(z64f x, z64f y)> isBright;
    } const cases[] = {
        {"nothing", [&](z64f, z64f) { return false; }},
        {"bar", [&](z64f x, z64f y) { return inBox(x, y, 30, 12); }},
        {"square", [&](z64f x, z64f y) { return inBox(x, y, 24, 24); }},
        {"triangle", [&](z64f x, z64f y) { return y > -8 && y < 16 - 1.7 * std::abs(x); }},
        {"cross", [&](z64f x, z64f y) { return inBox(x, y, 30, 12) || inBox(x, y, 12, 30); }},
        {"half a disc", [&](z64f x, z64f y) { return disc(x, y) && x < 0; }},
        {"a quarter covered", [&](z64f x, z64f y) { return disc(x, y) && x < 7; }},
        {"ring", [&](z64f x, z64f y) { return disc(x, y) && std::hypot(x, y) > 9; }},
    };
    for (const auto& [name, isBright] : cases) {
        const ImageScene scene{.rows = 200, .columns = 300, .noise = 4};
        const auto image = scene.render([&](z64f x, z64f y) {
            const z64f column = std::round(x / 60) * 60, row = std::round(y / 60) * 60;
            const z64f turn = column + row, c = std::cos(turn), s = std::sin(turn);
            const bool isInside = column > 0 && row > 0 && column < 280 && row < 180;
            x -= column, y -= row;
            return isInside && isBright(x * c + y * s, y * c - x * s) ? 210.0 : 40.0;
        });
        EXPECT_EQ(find(image).count, 0) << name;
    }
}

}
