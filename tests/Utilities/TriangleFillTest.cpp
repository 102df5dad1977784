#include "Utilities/Drawing/TriangleFill.h"

#include "Library.h"

#include <random>
#include <vector>

namespace {

constexpr z32s width = 40, height = 30;

std::vector<z32s> covered(zPoint64f a, zPoint64f b, zPoint64f c, FillMargin margin = exactFill) {
    std::vector<z32s> pixels(width * height);
    TriangleFill(a, b, c, margin).eachSpan(width, height, [&](z32s y, z32s begin, z32s end) {
        for (z32s x = begin; x < end; ++x) ++pixels[z64u(y * width + x)];
    });
    return pixels;
}

// The distance by which a point lies within a triangle; below 0 outside of it.
z64f depthIn(const zPoint64f (&corners)[3], z64f x, z64f y) {
    z64f least = 1e9, area = 0;
    for (int i = 0; i < 3; ++i) {
        const zPoint64f p = corners[i], q = corners[(i + 1) % 3], r = corners[(i + 2) % 3];
        const z64f length = std::hypot(q.x - p.x, q.y - p.y);
        area = (q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x);
        const z64f side = (q.x - p.x) * (y - p.y) - (q.y - p.y) * (x - p.x);
        least = std::min(least, (area > 0 ? side : -side) / length);
    }
    return least;
}

TEST(TriangleFillTest, CoversThePixelsInside) {
    std::mt19937 random(5);
    std::uniform_real_distribution<z64f> x(-20, 60), y(-20, 50);
    for (int round = 0; round < 2000; ++round) {
        const zPoint64f corners[] = {{x(random), y(random)}, {x(random), y(random)}, {x(random), y(random)}};
        const std::vector<z32s> pixels = covered(corners[0], corners[1], corners[2]);
        z32s wrong = 0;
        for (z32s i = 0; i < width * height; ++i) {
            const z64f depth = depthIn(corners, i % width, i / width);
            if (std::abs(depth) > 0.0015) wrong += pixels[z64u(i)] != (depth > 0);
        }
        ASSERT_EQ(wrong, 0) << round;
    }
}

// Corners that miss their pixels by as much as floats do, in x or in y.
TEST(TriangleFillTest, KeepsTheBorderOfAGrid) {
    std::mt19937 random(1);
    std::uniform_real_distribution<z64f> off(-1e-4, 1e-4);
    for (int round = 0; round < 100; ++round) {
        const auto corner = [&](z64f x, z64f y) { return zPoint64f{x + off(random), y + off(random)}; };
        const zPoint64f a = corner(3, 2), b = corner(9, 2), c = corner(9, 8), d = corner(3, 8);
        const std::vector<z32s> lower = covered(a, b, c), upper = covered(a, c, d);
        for (z32s i = 0; i < width * height; ++i) {
            const z32s x = i % width, y = i / width;
            const bool isInside = x >= 3 && x <= 9 && y >= 2 && y <= 8;
            ASSERT_EQ(lower[z64u(i)] || upper[z64u(i)], isInside) << x << ' ' << y << " round " << round;
        }
    }
}

TEST(TriangleFillTest, DrawsLinesAndNothingFromNoNumbers) {
    const auto count = [](const std::vector<z32s>& pixels) {
        return std::count(pixels.begin(), pixels.end(), 1);
    };
    EXPECT_EQ(count(covered({5, 3}, {5, 9}, {5, 7})), 7);
    EXPECT_EQ(count(covered({5, 3}, {8, 3}, {6, 3})), 4);
    EXPECT_EQ(count(covered({1, 1}, {4, 4}, {2, 2})), 4);
    EXPECT_EQ(count(covered({6, 6}, {6, 6}, {6, 6})), 1);
    EXPECT_EQ(count(covered({5.5, 3}, {5.5, 9}, {5.5, 7})), 0);
    EXPECT_EQ(count(covered({-5, 3}, {-2, 9}, {-1, 7})), 0);
    EXPECT_EQ(count(covered({NAN, 3}, {8, 3}, {6, 9})), 0);
    EXPECT_EQ(count(covered({1, 3}, {8, INFINITY}, {6, 9})), 0);
    EXPECT_EQ(count(covered({-1e9, -1e9}, {1e9, -1e9}, {0, 1e9})), width * height);
}

TEST(TriangleFillTest, DrawsTheSameWithAnyNumberOfWorkers) {
    std::vector<z32s> expected;
    for (z64u workers : {0, 1, 3, 8}) {
        Owned<RvoJobQueue> queue;
        if (workers) {
            ASSERT_EQ(RvoJobQueue_Construct(queue.out(), workers, nullptr), 1);
        }
        std::mt19937 random(3);
        std::vector<TriangleFill> triangles;
        const auto corner = [&] { return zPoint64f{z64f(random() % 60) - 10, z64f(random() % 50) - 10}; };
        for (int i = 0; i < 200; ++i) triangles.emplace_back(corner(), corner(), corner(), exactFill);
        std::vector<z32s> last(width * height);
        ASSERT_EQ(drawInBands(
                      queue, 200, height, [&](z64s i) { return triangles[z64u(i)].rows(height); },
                      [&](z64s i, PixelRange rows) {
                          triangles[z64u(i)].eachSpan(width, rows, [&](z32s y, z32s begin, z32s end) {
                              for (z32s x = begin; x < end; ++x) last[z64u(y * width + x)] = z32s(i);
                          });
                      }),
                  1);
        if (expected.empty()) expected = last;
        EXPECT_EQ(last, expected) << workers;
    }
}

}
