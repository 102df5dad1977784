// Pictures of checker boards by a camera whose lens, place and pose are known.
#pragma once

#include "Library.h"
#include "Utilities/Fits/PoseFit.h"
#include "Utilities/SeededRandom.h"

#include <cmath>
#include <numbers>
#include <vector>

// A direction x / z, y / z with length r appears at r (1 + radial[0] r^2 + radial[1] r^4) times the constant,
// and a little beside that when the lens' parts aren't centred.
struct SceneCamera {
    z32s width = 960, height = 720;
    z64f pixel = 0.005;            // mm
    z64f constant = 900;           // pixels, as the following
    zPoint64f middle = {494, 351}; // where the axis meets the sensor
    z64f radial[2] = {-0.328, 0.08};
    zPoint64f askew = {0, 0};

    zPoint64f pixelOf(zPoint3d64f point) const {
        const z64f x = point.x / point.z, y = point.y / point.z, square = x * x + y * y;
        const z64f size = constant * (1 + (radial[0] + radial[1] * square) * square);
        const zPoint64f beside = besideOf(x, y);
        return {middle.x + size * x + constant * beside.x, middle.y + size * y + constant * beside.y};
    }
    zPoint64f directionOf(zPoint64f seen) const {
        const zPoint64f slope = {(seen.x - middle.x) / constant, (seen.y - middle.y) / constant};
        zPoint64f found = straightened(slope.x, slope.y);
        for (z32s i = 0; i < 3 && (askew.x != 0 || askew.y != 0); ++i) {
            const zPoint64f beside = besideOf(found.x, found.y);
            found = straightened(slope.x - beside.x, slope.y - beside.y);
        }
        return found;
    }

private:
    zPoint64f besideOf(z64f x, z64f y) const {
        return {askew.x * (3 * x * x + y * y) + 2 * askew.y * x * y,
                askew.y * (3 * y * y + x * x) + 2 * askew.x * x * y};
    }
    zPoint64f straightened(z64f x, z64f y) const {
        z64f r = std::hypot(x, y);
        const z64f wanted = r;
        for (z32s i = 0; i < 4; ++i) {
            const z64f s = r * r, miss = r * (1 + (radial[0] + radial[1] * s) * s) - wanted;
            r -= miss / (1 + (3 * radial[0] + 5 * radial[1] * s) * s);
        }
        return wanted > 0 ? zPoint64f{x * r / wanted, y * r / wanted} : zPoint64f{x, y};
    }
};

// A board of 14 x 10 squares with a white rim, on grey.
struct SceneBoard {
    RvoTransform3D pose = unitTransform; // to the camera, whose z leads away from it; in mm from the middle
    z64f square = 20;
    zPoint64f squares = {14, 10};
    z64f stretch = 1; // the height of a square over its width
    z64f bow = 0;     // mm by which its left and right edges lie behind the middle
    bool hasMark = false;
    zPoint64f mark = {7.5, 4.5}; // squares from the corner

    static SceneBoard at(zPoint3d64f place, z64f tilt, z64f direction, z64f turn) { // degrees
        SceneBoard board;
        const z64f a = direction * radiansPerDegree;
        board.pose = aboutZ(a) * aboutY(tilt * radiansPerDegree) * aboutZ(turn * radiansPerDegree - a);
        board.pose.tx = place.x, board.pose.ty = place.y, board.pose.tz = place.z;
        return board;
    }
};

// A pixel gets what a blurred picture has at its middle: edges are soft by `blur` pixels.
inline std::vector<z8u> pictureOf(RvoJobQueue* queue, const SceneCamera& camera, const SceneBoard& board,
                                  z64u seed, z64f noise = 2, z64f blur = 0.7) {
    std::vector<z8u> pixels(z64u(camera.width) * z64u(camera.height));
    const RvoTransform3D& pose = board.pose;
    const zPoint3d64f normal = axisZ(pose), origin = originOf(pose);
    const auto soft = [](z64f beyond, z64f width) { // 0 to 1 over an edge
        const z64f t = std::clamp(0.5 + beyond / (4 * width), 0.0, 1.0);
        return t * t * (3 - 2 * t);
    };
    runInBands(queue, camera.height, [&](z64s row) {
        for (z32s column = 0; column < camera.width; ++column) {
            const zPoint64f slope = camera.directionOf({z64f(column), z64f(row)});
            const zPoint3d64f ray = {slope.x, slope.y, 1};
            z64f depth = dot(normal, origin) / dot(normal, ray);
            zPoint3d64f on = pointToInner(pose, depth * ray);
            for (z32s i = 0; i < 3 && board.bow > 0; ++i) {
                const z64f side = 2 * on.x / board.square / board.squares.x;
                depth += (board.bow * side * side - on.z) / dot(normal, ray);
                on = pointToInner(pose, depth * ray);
            }
            const z64f x = on.x / board.square + board.squares.x / 2,
                       y = on.y / board.square / board.stretch + board.squares.y / 2;
            // Pixels a square, along the board's axes.
            const auto size = [&](zPoint3d64f axis) {
                const zPoint64f to = camera.pixelOf(depth * ray + 0.5 * axis),
                                from = camera.pixelOf(depth * ray - 0.5 * axis);
                return std::hypot(to.x - from.x, to.y - from.y) * board.square;
            };
            constexpr z64f rim = 1;
            z64f grey = 110;
            const bool isNear = x > -rim - 0.5 && y > -rim - 0.5 && x < board.squares.x + rim + 0.5 &&
                                y < board.squares.y + rim + 0.5;
            if (isNear) {
                const z64f width = blur * std::numbers::sqrt2, sizeX = size(axisX(pose)),
                           sizeY = size(axisY(pose));
                const auto within = [&](z64f margin) {
                    const auto between = [&](z64f at, z64f end, z64f pixelsPerSquare) {
                        return soft((at + margin) * pixelsPerSquare, width) *
                               soft((end + margin - at) * pixelsPerSquare, width);
                    };
                    return between(x, board.squares.x, sizeX) * between(y, board.squares.y, sizeY);
                };
                const auto wave = [&](z64f at, z64f pixelsPerSquare) {
                    const z64f nearest = std::round(at);
                    const z64f side = 2 * soft((at - nearest) * pixelsPerSquare, width) - 1;
                    return z64s(nearest) % 2 ? side : -side;
                };
                z64f pattern = 120 + 80 * wave(x, sizeX) * wave(y, sizeY);
                if (board.hasMark) { // a bright disc in a dark square
                    const z64f off = std::hypot(x - board.mark.x, y - board.mark.y);
                    pattern += soft((0.2 - off) * (sizeX + sizeY) / 2, width) * (200 - pattern);
                }
                const z64f onBoard = within(0), onRim = within(rim);
                grey = 110 + (230 - 110) * onRim + (pattern - 230) * onBoard;
            }
            const z64u i = z64u(row) * z64u(camera.width) + z64u(column);
            const z64f chance = std::sqrt(-2 * std::log(1 - randomAt(seed, 2 * i))) *
                                std::cos(2 * std::numbers::pi * randomAt(seed, 2 * i + 1));
            pixels[i] = z8u(std::clamp(grey + noise * chance + 0.5, 0.0, 255.0));
        }
    });
    return pixels;
}
