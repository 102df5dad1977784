// The outline of a mark: what the edges around a bright region say about it, and the ellipse whose blurred
// picture fits the image best.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Fits/ConicFit.h"

#include <algorithm>
#include <numbers>

constexpr z64u markSectors = 24; // of 15 degrees, from the major axis on

// A conic's own frame: u along the major axis, v across it.
class EllipseFrame {
public:
    explicit EllipseFrame(const FittedConic& ellipse)
        : ellipse_(ellipse),
          cos_(std::cos(ellipse.angle)),
          sin_(std::sin(ellipse.angle)),
          square_(ellipse.major * ellipse.major / (ellipse.minor * ellipse.minor)) {}

    zPoint64f turn(z64f x, z64f y) const { return {x * cos_ + y * sin_, y * cos_ - x * sin_}; }
    zPoint64f place(z64f x, z64f y) const { return turn(x - ellipse_.centreX, y - ellipse_.centreY); }
    // The major axis of the ellipse of this shape through a place.
    z64f radius(zPoint64f place) const { return std::sqrt(place.x * place.x + square_ * place.y * place.y); }
    // From the outline, along the ray from the centre.
    z64f distance(zPoint64f place) const {
        const z64f r = radius(place);
        return r > 0 ? (r - ellipse_.major) * std::sqrt(place.x * place.x + place.y * place.y) / r
                     : -ellipse_.minor;
    }
    zPoint64f normal(zPoint64f place) const { // outward; zero at the centre
        const z64f x = place.x, y = square_ * place.y, length = std::sqrt(x * x + y * y);
        return length > 0 ? zPoint64f{x / length, y / length} : zPoint64f{};
    }

private:
    FittedConic ellipse_;
    z64f cos_, sin_, square_;
};

// The pixels around an outline.
struct Bounds {
    z64s left, top, right, bottom; // the last two are behind it
};
inline Bounds boundsOf(const FittedConic& outline, z64f reach, const Map<z8u>& image, z64s border) {
    const z64f c = std::cos(outline.angle), s = std::sin(outline.angle);
    const z64f width = std::hypot(outline.major * c, outline.minor * s) + reach;
    const z64f height = std::hypot(outline.major * s, outline.minor * c) + reach;
    const auto clamped = [&](z64f value, z64s size) {
        return z64s(std::clamp(value, z64f(border), z64f(std::max(size - border, border))));
    };
    return {clamped(std::ceil(outline.centreX - width), image.columns),
            clamped(std::ceil(outline.centreY - height), image.rows),
            clamped(std::floor(outline.centreX + width) + 1, image.columns),
            clamped(std::floor(outline.centreY + height) + 1, image.rows)};
}

inline z64u sectorOf(z64f x, z64f y) {
    return z64u((std::atan2(y, x) / (2 * std::numbers::pi) + 1) * markSectors) % markSectors;
}

struct OutlineEdges {
    z64f residual = 0;                      // root mean square distance from the outline, pixels
    z64f strength = 0;                      // weight of the edges for each pixel of both half axes
    z64f alignedSum = 0, opposedSum = 0;    // of edges that fall outward, and of those that rise
    z32f sectorDeviation[markSectors] = {}; // mean distances, the largest first
    z32f sectorWeight[markSectors] = {};    // the largest first
    z32s weakSectors = 0;
};

// Fits the ellipse to the edges around it, and says how well they support it. False when there is no ellipse.
class OutlineFinder {
public:
    // Edges rise by more than `leastRise` grey levels from pixel to pixel.
    OutlineFinder(const Map<z8u>& image, z64f leastRise)
        : image_(image), leastSquare_(1 + leastRise * leastRise) {}

    zResult find(FittedConic& outline, OutlineEdges& edges, bool& isFound);

private:
    struct Edge {
        z64f x, y; // from where the outline's centre was at first
        z64f weight;
    };
    struct Gradient {
        z64f x, y, square;
    };
    Gradient gradientAt(z64s x, z64s y) const;
    zResult collect(const FittedConic& outline);
    bool fit(FittedConic& outline, OutlineEdges& edges);
    void describeEdges(const FittedConic& outline, OutlineEdges& edges) const;

    Map<z8u> image_;
    z64f leastSquare_;
    Buffer<Edge> edges_;
};

// Fits the picture of a blurred ellipse on ground of its own brightness to the pixels around an outline that
// is nearly right.
class PictureFit {
public:
    PictureFit(const Map<z8u>& image, z64f noise) : image_(image), noise_(noise) {}

    // `isMark`: the image shows such an ellipse there.
    zResult refine(FittedConic& outline, bool& isMark);

private:
    struct Pixel {
        z64f x, y, seen;
        z64u sector = 0;
        z64f mirror = 0; // what lies behind a valley is the mark's mirror image: this many times as far out
    };
    struct Picture;
    struct Sector;
    static bool isSaturated(const Pixel& pixel) { return pixel.seen >= 254; } // it is at least as bright
    zResult collect(const FittedConic& outline, z64f reach);
    void findValleys(const EllipseFrame& frame);
    bool start(Picture& picture, const EllipseFrame& frame) const;
    z64f addPixels(const Picture& picture, z64f spread, Sector (&sectors)[markSectors]);
    bool step(Picture& picture, z64f* spread, z64f* change);
    bool settle(Picture& picture, z64f* spread, z32s mostSteps, z64f leastChange);
    bool leaveOutWorst(const Picture& picture, z64f noise);
    bool isBlot(const Picture& picture) const;

    Map<z8u> image_;
    z64f noise_; // of the image, in grey levels
    Buffer<Pixel> pixels_;
    Buffer<z32f> rests_;
    bool isLeftOut_[markSectors] = {};
};
