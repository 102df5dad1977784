// Images as cameras see them: sharp patterns, seen through a lens, with uneven light, blur, gamma and noise.
#pragma once

#include "Maps.h"
#include "Utilities/SeededRandom.h"

#include <algorithm>
#include <cmath>
#include <numbers>

struct ImageScene {
    z64s rows = 480, columns = 640;
    z64f blur = 1;    // standard deviation, pixels
    z64f noise = 0;   // standard deviation, grey levels
    z64f gamma = 1;   // of the camera: 2.2 makes dark parts brighter
    z64f falloff = 0; // the share of the light that the corners lack, on one side only for `isOneSided`
    bool isOneSided = false;
    z32s samples = 6; // of a pixel, in each direction
    z32u seed = 1;

    // brightness(x, y) gives 0 to 255 at any place; pixel centres lie at whole numbers. Pixels of 16 bits
    // have 257 levels for one.
    template <class Pixel = z8u, class Brightness> Owned<zArray2> render(Brightness&& brightness) const {
        std::vector<z64f> light(z64u(rows * columns));
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                z64f sum = 0;
                for (z32s i = 0; i < samples * samples; ++i)
                    sum += brightness(z64f(x) + (i % samples + 0.5) / samples - 0.5,
                                      z64f(y) + (i / samples + 0.5) / samples - 0.5);
                light[z64u(y * columns + x)] = sum / (samples * samples) * lightAt(z64f(x), z64f(y));
            }
        smooth(light, columns, 1, rows, columns);
        smooth(light, rows, columns, columns, 1);
        constexpr long white = std::numeric_limits<Pixel>::max();
        return mapFrom<Pixel>(rows, columns, [&](z64s y, z64s x) {
            const z64s at = y * columns + x;
            const z64f value = 255 * std::pow(light[z64u(at)] / 255, 1 / gamma) + noise * randomNormal(at);
            return Pixel(std::clamp(std::lround(value * (white / 255)), 0l, white));
        });
    }

private:
    z64f lightAt(z64f x, z64f y) const {
        const z64f u = 2 * x / z64f(columns) - 1, v = 2 * y / z64f(rows) - 1;
        return 1 - falloff * (isOneSided ? (u + 1) / 2 : (u * u + v * v) / 2);
    }
    z64f randomNormal(z64s at) const {
        return std::sqrt(-2 * std::log(1 - randomAt(seed, 2 * z64u(at)))) *
               std::cos(2 * std::numbers::pi * randomAt(seed, 2 * z64u(at) + 1));
    }
    void smooth(std::vector<z64f>& light, z64s length, z64s step, z64s lines, z64s lineStep) const {
        if (blur <= 0) return;
        const z64s reach = z64s(std::ceil(4 * blur));
        std::vector<z64f> weights, line;
        line.resize(z64u(length));
        z64f total = 0;
        for (z64s i = -reach; i <= reach; ++i) {
            weights.push_back(std::exp(-z64f(i * i) / (2 * blur * blur)));
            total += weights.back();
        }
        for (z64s l = 0; l < lines; ++l) {
            z64f* first = light.data() + l * lineStep;
            for (z64s i = 0; i < length; ++i) line[z64u(i)] = first[i * step];
            for (z64s i = 0; i < length; ++i) {
                z64f sum = 0;
                for (z64s k = -reach; k <= reach; ++k)
                    sum += weights[z64u(k + reach)] * line[z64u(std::clamp<z64s>(i + k, 0, length - 1))];
                first[i * step] = sum / total;
            }
        }
    }
};
