// A checker board as a camera or a scanner sees it, with what stands between the board and its image.
#pragma once

#include "Maps.h"

#include <cmath>
#include <numbers>
#include <random>

struct BoardView {
    z64s rows = 800, columns = 1000;
    z64f square = 60;                 // pixels, where the board is nearest to the middle
    z64f squaresX = 12, squaresY = 9; // of the board; the middle of the image is the middle of the board
    z64f turn = 0, tilt = 0, tiltAxis = 30; // degrees
    z64f aspect = 1;                        // height of a pixel over its width
    z64f distance = 2500; // of the camera, in pixels; 0: as a scanner sees it, from everywhere
    z64f barrel = 0;      // by which the image's corner moves in, as a share
    z64f blur = 1, noise = 0, gamma = 1;
    z64f dark = 40, bright = 200, rim = 230, around = 110; // grey values
    z64f fall = 0;             // share of the light that is lost from left to right
    z64s clutter = 0;          // rectangles around the board
    z64f covered = 0;          // share of the image's width, from the right
    zPoint64f mark = {-1, -1}; // the square (column, row) with a bright disc, and the disc's radius
    z64f markRadius = 0;
    z32u seed = 1;

    // Where a pixel lies on the board: squares from the board's upper left corner.
    zPoint64f boardAt(z64f column, z64f row) const {
        constexpr z64f degrees = std::numbers::pi / 180;
        z64f x = column - z64f(columns - 1) / 2, y = (row - z64f(rows - 1) / 2) * aspect;
        const z64f corner = std::hypot(z64f(columns), z64f(rows)) / 2;
        const z64f wider = 1 + barrel * (x * x + y * y) / (corner * corner);
        x *= wider, y *= wider;
        const z64f ax = std::cos(tiltAxis * degrees), ay = std::sin(tiltAxis * degrees);
        const z64f cosine = std::cos(tilt * degrees), sine = std::sin(tilt * degrees);
        // Square to the axis, the board leans away.
        z64f along = x * ax + y * ay, across = y * ax - x * ay;
        const z64f nearer = distance > 0 ? 1 / (1 - across / distance * sine / cosine) : 1;
        along *= nearer;
        across *= nearer / cosine;
        const z64f px = along * ax - across * ay, py = along * ay + across * ax;
        const z64f c = std::cos(turn * degrees), s = std::sin(turn * degrees);
        return {(px * c + py * s) / square + squaresX / 2, (py * c - px * s) / square + squaresY / 2};
    }

    Owned<zArray2> image() const {
        constexpr z64s fine = 4; // samples along each side of a pixel
        std::mt19937 random(seed);
        const auto upTo = [&](z64f most) { return std::uniform_real_distribution<z64f>(0, most)(random); };
        struct Box {
            z64f x, y, c, s, width, height, grey;
        };
        std::vector<Box> boxes;
        for (z64s i = 0; i < clutter; ++i) {
            const z64f angle = upTo(3.14);
            boxes.push_back({upTo(z64f(columns)), upTo(z64f(rows)), std::cos(angle), std::sin(angle),
                             10 + upTo(150), 10 + upTo(100), upTo(255)});
        }
        const auto greyAt = [&](z64f x, z64f y) {
            if (x > (1 - covered) * z64f(columns)) return 90.0;
            const zPoint64f at = boardAt(x, y);
            constexpr z64f rimWidth = 0.8;
            if (at.x < -rimWidth || at.y < -rimWidth || at.x > squaresX + rimWidth ||
                at.y > squaresY + rimWidth) {
                z64f grey = around;
                for (const Box& box : boxes) {
                    const z64f dx = x - box.x, dy = y - box.y;
                    if (std::abs(dx * box.c + dy * box.s) < box.width / 2 &&
                        std::abs(dy * box.c - dx * box.s) < box.height / 2)
                        grey = box.grey;
                }
                return grey;
            }
            if (at.x < 0 || at.y < 0 || at.x > squaresX || at.y > squaresY) return rim;
            if (std::hypot(at.x - mark.x - 0.5, at.y - mark.y - 0.5) < markRadius) return bright;
            // 0 in even squares, 1 in odd ones; a sample on an edge sees some of both.
            const auto shareOf = [&](z64f position) {
                const z64f nearest = std::round(position);
                const z64f beyond = std::clamp((position - nearest) * square * fine + 0.5, 0.0, 1.0);
                return z64s(nearest) % 2 ? beyond : 1 - beyond;
            };
            const z64f a = shareOf(at.x), b = shareOf(at.y);
            return dark + (bright - dark) * (a * (1 - b) + b * (1 - a));
        };
        std::vector<z64f> light(z64u(rows * columns));
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                z64f sum = 0;
                for (z64s i = 0; i < fine * fine; ++i)
                    sum += greyAt(z64f(x) + (z64f(i % fine) + 0.5) / fine - 0.5,
                                  z64f(y) + (z64f(i / fine) + 0.5) / fine - 0.5);
                light[z64u(y * columns + x)] = sum / (fine * fine) * (1 - fall * z64f(x) / z64f(columns));
            }
        smooth(light);
        std::normal_distribution<z64f> normal;
        return mapFrom<z8u>(rows, columns, [&](z64s y, z64s x) {
            const z64f grey =
                255 * std::pow(light[z64u(y * columns + x)] / 255, gamma) + noise * normal(random);
            return z8u(std::clamp(grey + 0.5, 0.0, 255.0));
        });
    }

private:
    void smooth(std::vector<z64f>& light) const {
        const z64s reach = z64s(std::ceil(4 * blur));
        if (reach == 0) return;
        std::vector<z64f> weights;
        z64f total = 0;
        for (z64s i = -reach; i <= reach; ++i) weights.push_back(std::exp(-z64f(i * i) / (2 * blur * blur)));
        for (const z64f weight : weights) total += weight;
        const std::vector<z64f> lines = light;
        std::vector<z64f> half(light.size());
        for (const bool isVertical : {false, true}) {
            const std::vector<z64f>& from = isVertical ? half : lines;
            std::vector<z64f>& to = isVertical ? light : half;
            for (z64s y = 0; y < rows; ++y)
                for (z64s x = 0; x < columns; ++x) {
                    z64f sum = 0;
                    for (z64s i = -reach; i <= reach; ++i) {
                        const z64s r = isVertical ? std::clamp<z64s>(y + i, 0, rows - 1) : y;
                        const z64s c = isVertical ? x : std::clamp<z64s>(x + i, 0, columns - 1);
                        sum += weights[z64u(i + reach)] * from[z64u(r * columns + c)];
                    }
                    to[z64u(y * columns + x)] = sum / total;
                }
        }
    }
};
