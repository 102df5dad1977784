// The outline of a mark: what the edges around a bright region say about it, and the ellipse whose blurred
// picture fits the image best.
#pragma once

#include "Platform/Class.h"
#include "Utilities/ConicFit.h"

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
    void judge(const FittedConic& outline, OutlineEdges& edges) const;

    Map<z8u> image_;
    z64f leastSquare_;
    Buffer<Edge> edges_;
};

// Fits the picture of a blurred ellipse on ground of its own brightness to the pixels around an outline that
// is nearly right.
class PictureFit {
public:
    PictureFit(const Map<z8u>& image, z64f noise) : image_(image), noise_(noise) {}

    // Tells how far the image's outline strays from the ellipse, in pixels.
    zResult refine(FittedConic& outline, z64f* roughness, bool& isFound);

private:
    struct Pixel {
        z64f x, y, seen;
        z64f value;      // without what isn't the mark's
        z64f mirror = 0; // what lies behind a valley is the mark's mirror image: this many times as far out
    };
    struct Picture;
    zResult collect(const FittedConic& outline, z64f reach);
    void findValleys(const EllipseFrame& frame);
    bool step(Picture& picture, z64f* spread, z64f* change);
    z64f evenOut(const Picture& picture);
    z64f roughnessOf(const Picture& picture, z64f spread) const;

    Map<z8u> image_;
    z64f noise_; // of the image, in grey levels
    Buffer<Pixel> pixels_;
    Buffer<z32f> rests_;
};
