// Height maps of shafts, bores, balls and cones on a table, as a sensor sees them from above.
#pragma once

#include "Filtering/TestMaps.h"
#include "Utilities/Vector.h"

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

struct RoundShape {
    enum Kind { Shaft, Ball, Cone, Box } kind = Shaft;
    zPoint3d64f centre = {};          // mm; of a cone its apex
    z64f radius = 1;                  // mm; of a cone where it is as deep as high
    zPoint3d64f axis = {1, 0, 0};     // of a shaft
    z64f length = 10;                 // of a shaft, or twice the height of a box
    bool isHollow = false;            // sunk into the table instead of lying on it

    // The height at (x, y) and the slope there as the cosine; NaN beside it.
    z64f heightAt(z64f x, z64f y, z64f* cosine) const {
        const z64f side = isHollow ? -1 : 1;
        if (kind == Ball) {
            const z64f square = radius * radius - std::pow(x - centre.x, 2) - std::pow(y - centre.y, 2);
            if (!(square > 0)) return NAN;
            *cosine = std::sqrt(square) / radius;
            return centre.z + side * std::sqrt(square);
        }
        if (kind == Cone) {
            *cosine = std::sqrt(0.5);
            return centre.z - side * std::hypot(x - centre.x, y - centre.y) * radius;
        }
        if (kind == Box) {
            *cosine = 1;
            return std::abs(x - centre.x) < radius && std::abs(y - centre.y) < length / 2 ? centre.z : NAN;
        }
        // Points centre + (u, v, w) with |axis x (u, v, w)| = radius.
        const zPoint3d64f d = normalized(axis);
        const z64f u = x - centre.x, v = y - centre.y, flat = d.x * d.x + d.y * d.y;
        const z64f b = d.z * (d.x * u + d.y * v), across = d.x * v - d.y * u;
        const z64f c = across * across + d.z * d.z * (u * u + v * v) - radius * radius;
        const z64f root = b * b - flat * c;
        if (!(root > 0)) return NAN;
        const z64f w = (b + side * std::sqrt(root)) / flat;
        const zPoint3d64f from = {u, v, w};
        const z64f along = dot(from, d);
        if (std::abs(along) > length / 2) return NAN;
        *cosine = std::abs(w - along * d.z) / radius;
        return centre.z + w;
    }
};

struct RoundScene {
    z64s rows = 600, columns = 800;
    zPoint3d64f scale = {0.05, 0.05, 0.001};
    std::vector<RoundShape> shapes;
    z64f table = 0;              // its height, mm; NaN for none
    zPoint64f slope = {};        // of the table
    z64f noise = 2;              // steps
    z64f missing = 0, outliers = 0; // shares of the pixels
    unsigned seed = 1;

    // Surfaces steeper than 70 degrees aren't seen.
    void draw(const Map<z32s>& heights, const Map<z16s>& mask) const {
        std::mt19937 random(seed);
        std::normal_distribution<z64f> normal(0, 1);
        std::uniform_real_distribution<z64f> share(0, 1);
        for (z64s i = 0; i < rows * columns; ++i) {
            const z64f x = z64f(i % columns) * scale.x, y = z64f(i / columns) * scale.y;
            z64f height = table + slope.x * x + slope.y * y, cosine = 1;
            for (const RoundShape& shape : shapes) {
                z64f own = 1;
                const z64f z = shape.heightAt(x, y, &own);
                if (!(shape.isHollow ? z < height : z > height || (std::isnan(height) && !std::isnan(z)))) continue;
                height = z, cosine = own;
            }
            const bool isSeen = !std::isnan(height) && cosine > 0.342 && share(random) >= missing;
            z64f steps = height / scale.z + noise * normal(random);
            if (share(random) < outliers) steps += (share(random) - 0.5) * 4 / scale.z;
            heights.data[i] = isSeen ? z32s(std::lround(steps)) : 0;
            mask.data[i] = isSeen;
        }
    }
};
