#include "MeasureMarks/MarkOutline.x.h"

#include "Utilities/Median.h"
#include "Utilities/Vector.h"

#include <algorithm>
#include <numbers>

namespace {

constexpr z64s kernelReach = 4;
constexpr z64f leastBlur = 0.3;    // pixels
constexpr z64f usualLight = 0.002; // by which the brightness changes from pixel to pixel

struct Bounds {
    z64s left, top, right, bottom; // the last two are behind it
};
Bounds boundsOf(const FittedConic& outline, z64f reach, const Map<z8u>& image, z64s border) {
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

z64u sectorOf(z64f x, z64f y) {
    return z64u((std::atan2(y, x) / (2 * std::numbers::pi) + 1) * markSectors) % markSectors;
}

}

// ---- edges

// A derivative that smooths along its own line; 1 on a ramp of slope 1.
OutlineFinder::Gradient OutlineFinder::gradientAt(z64s x, z64s y) const {
    const z8u* p = &image_.at(y, x);
    const auto along = [p](z64s step) {
        const auto difference = [&](z64s distance) { return p[distance * step] - p[-distance * step]; };
        return (30 * difference(4) - 165 * difference(3) + 271 * difference(2) + 345 * difference(1)) /
               1024.0;
    };
    const z64f gx = along(1), gy = along(image_.columns);
    return {gx, gy, 1 + gx * gx + gy * gy};
}

// Edges that fall across the outline, from its centre up to a third farther: codes lie around marks.
zResult OutlineFinder::collect(const FittedConic& outline) {
    edges_.clear();
    const EllipseFrame frame(outline);
    const z64f margin = std::min(outline.major / 3 + 2, 10.0);
    const Bounds bounds = boundsOf(outline, margin, image_, kernelReach);
    for (z64s y = bounds.top; y < bounds.bottom; ++y)
        for (z64s x = bounds.left; x < bounds.right; ++x) {
            const zPoint64f place = frame.place(z64f(x), z64f(y));
            if (frame.distance(place) > margin) continue;
            const Gradient gradient = gradientAt(x, y);
            if (gradient.square <= leastSquare_) continue;
            const zPoint64f fall = frame.turn(-gradient.x, -gradient.y), normal = frame.normal(place);
            if (fall.x * normal.x + fall.y * normal.y <= 0.4 * std::sqrt(gradient.square)) continue;
            const z64f weight = gradient.square / 1000;
            TRY(edges_.append({z64f(x) - outline.centreX, z64f(y) - outline.centreY, weight * weight}));
        }
    return 1;
}

// Leaves out what lies farther off than the others.
bool OutlineFinder::fit(FittedConic& outline, OutlineEdges& edges) {
    const z64f startX = outline.centreX, startY = outline.centreY;
    for (z32s round = 0; round < 3; ++round) {
        ConicSums sums;
        for (const Edge& edge : edges_) sums.add(edge.x, edge.y, edge.weight);
        FittedConic fitted;
        if (edges_.size() <= 10 || !sums.solve(&fitted) || !(fitted.major < 5 * fitted.minor)) return false;
        const EllipseFrame frame(fitted);
        z64f squares = 0;
        for (const Edge& edge : edges_) {
            const z64f distance = frame.distance(frame.place(edge.x, edge.y));
            squares += edge.weight * distance * distance;
        }
        edges.residual = std::sqrt(squares / sums.weight());
        outline = fitted;
        if (!(edges.residual < 10)) return false;
        const auto isFar = [&](const Edge& edge) {
            return std::abs(frame.distance(frame.place(edge.x, edge.y))) > 3 * edges.residual;
        };
        edges_.shorten(std::remove_if(edges_.begin(), edges_.end(), isFar) - edges_.begin());
    }
    for (Edge& edge : edges_) edge = {edge.x + startX, edge.y + startY, edge.weight};
    outline.centreX += startX;
    outline.centreY += startY;
    return true;
}

void OutlineFinder::judge(const FittedConic& outline, OutlineEdges& edges) const {
    const EllipseFrame frame(outline);
    const Bounds bounds = boundsOf(outline, 3, image_, kernelReach);
    for (z64s y = bounds.top; y < bounds.bottom; ++y)
        for (z64s x = bounds.left; x < bounds.right; ++x) {
            const zPoint64f place = frame.place(z64f(x), z64f(y));
            const z64f radius = frame.radius(place);
            if (radius <= std::max(outline.major / 2, 2.0) || radius >= outline.major + 3) continue;
            const Gradient gradient = gradientAt(x, y);
            if (gradient.square <= leastSquare_) continue;
            const zPoint64f fall = frame.turn(-gradient.x, -gradient.y), normal = frame.normal(place);
            const z64f agreement = (fall.x * normal.x + fall.y * normal.y) / std::sqrt(gradient.square);
            if (agreement > 0.4) edges.alignedSum += gradient.square;
            if (agreement < -0.2) edges.opposedSum += gradient.square;
        }

    // Each edge counts in its sector and, less, in the two at either side.
    constexpr z64f shares[] = {1, 4, 6, 4, 1};
    z64f deviations[markSectors] = {}, weights[markSectors] = {}, sum = 0;
    for (const Edge& edge : edges_) {
        const zPoint64f place = frame.place(edge.x, edge.y);
        const z64u sector = sectorOf(place.x, place.y);
        for (z64u i = 0; i < std::size(shares); ++i) {
            const z64u near = (sector + i + markSectors - 2) % markSectors;
            deviations[near] += shares[i] * edge.weight * frame.distance(place);
            weights[near] += shares[i] * edge.weight;
        }
    }
    for (z64u i = 0; i < markSectors; ++i) {
        sum += weights[i];
        edges.sectorWeight[i] = z32f(weights[i]);
        edges.sectorDeviation[i] = weights[i] > 0 ? z32f(std::abs(deviations[i] / weights[i])) : 5.0f;
    }
    edges.weakSectors =
        z32s(std::count_if(weights, std::end(weights), [&](z64f w) { return w < sum / 10 / markSectors; }));
    edges.strength = sum / (outline.major + outline.minor);
    std::sort(edges.sectorDeviation, std::end(edges.sectorDeviation), std::greater());
    std::sort(edges.sectorWeight, std::end(edges.sectorWeight), std::greater());
}

zResult OutlineFinder::find(FittedConic& outline, OutlineEdges& edges, bool& isFound) {
    TRY(collect(outline));
    isFound = fit(outline, edges);
    if (isFound) judge(outline, edges);
    return 1;
}

// ---- the picture

// The outline is  p x^2 + 2 q x y + r y^2 = 1  about its centre. Across it the brightness falls from
// `dark` + `step` to `dark` like the integral of a Gauss curve, and everywhere it is that times the light,
// which is a plane: so it stays through any gamma.
struct PictureFit::Picture {
    static constexpr z32s unknowns = 10;
    z64f x = 0, y = 0, p = 0, q = 0, r = 0;
    z64f blur = 1.2;
    z64f dark = 0, step = 0, lightX = 0, lightY = 0;

    explicit Picture(const FittedConic& outline) {
        const z64f c = std::cos(outline.angle), s = std::sin(outline.angle);
        const z64f a = 1 / (outline.major * outline.major), b = 1 / (outline.minor * outline.minor);
        p = a * c * c + b * s * s;
        q = (a - b) * s * c;
        r = a * s * s + b * c * c;
    }
    bool isEllipse() const { return p > 0 && r > 0 && p * r > q * q; }
    FittedConic outline() const {
        const z64f mean = (p + r) / 2, bend = std::hypot((p - r) / 2, q);
        return {x, y, 1 / std::sqrt(mean - bend), 1 / std::sqrt(mean + bend),
                bend > 1e-12 * mean ? std::atan2(-2 * q, r - p) / 2 : 0};
    }

    // The value at a pixel, and its derivatives by all unknowns in their order.
    z64f at(z64f px, z64f py, z64f (&by)[unknowns]) const {
        const z64f dx = px - x, dy = py - y;
        const z64f gx = p * dx + q * dy, gy = q * dx + r * dy; // half the gradient of the conic
        const z64f slope = std::max(std::sqrt(gx * gx + gy * gy), 1e-9);
        const z64f conic = std::max(gx * dx + gy * dy, 0.0), radius = std::sqrt(conic);
        const z64f distance = conic > 1e-9 ? (radius - 1) * radius / slope : -1e3; // the centre is far inside
        // Blur draws curved edges inward.
        const z64f bend = std::min(radius * conic * (p * r - q * q) / (slope * slope * slope), 1.0);
        const z64f t = distance / blur + bend * blur / 2;
        const z64f curve = std::exp(-t * t / 2), inside = shareInside(t, curve);
        const z64f light = 1 + lightX * px + lightY * py, value = dark + step * inside;
        const z64f fall = -light * step * curve * std::numbers::inv_sqrtpi / (std::numbers::sqrt2 * blur);
        const z64f across = fall / slope;
        by[0] = -across * gx;
        by[1] = -across * gy;
        by[2] = across * dx * dx / 2;
        by[3] = across * dx * dy;
        by[4] = across * dy * dy / 2;
        by[5] = fall * (bend * blur - t);
        by[6] = light;
        by[7] = light * inside;
        by[8] = value * px;
        by[9] = value * py;
        return light * value;
    }
    void move(const z64f (&by)[unknowns]) {
        z64f* const values[] = {&x, &y, &p, &q, &r, &blur, &dark, &step, &lightX, &lightY};
        for (z32s i = 0; i < unknowns; ++i) *values[i] += by[i];
    }

private:
    // The integral of the Gauss curve from t on, within 1e-7; `curve` is exp(-t^2 / 2).
    static z64f shareInside(z64f t, z64f curve) {
        const z64f k = 1 / (1 + 0.2316419 * std::abs(t));
        const z64f tail =
            curve * k *
            (0.127414796 + k * (-0.142248368 + k * (0.7107068705 + k * (-0.7265760135 + k * 0.5307027145))));
        return t > 0 ? tail : 1 - tail;
    }
};

// Coordinates count from the outline's centre. Inside there is more to see of the light.
zResult PictureFit::collect(const FittedConic& outline, z64f reach) {
    constexpr z64f deeper = 6;
    pixels_.clear();
    const EllipseFrame frame(outline);
    const Bounds bounds = boundsOf(outline, reach, image_, 0);
    for (z64s y = bounds.top; y < bounds.bottom; ++y)
        for (z64s x = bounds.left; x < bounds.right; ++x) {
            const z64f distance = frame.distance(frame.place(z64f(x), z64f(y)));
            if (distance <= reach && distance >= -reach - deeper)
                TRY(pixels_.append({z64f(x) - outline.centreX, z64f(y) - outline.centreY,
                                    z64f(image_.at(y, x)), z64f(image_.at(y, x))}));
        }
    findValleys(frame);
    return rests_.resize(pixels_.size());
}

// Codes, rings and other grounds lie around some marks: on their sides the pixels end in the middle of the
// dark valley before them.
void PictureFit::findValleys(const EllipseFrame& frame) {
    constexpr z64f rise = 0.08; // of the mark's step
    constexpr z64s farthest = 17;
    struct Mean {
        z64f sum = 0, count = 0;
        void add(z64f value) { sum += value, ++count; }
        z64f grey() const { return sum / std::max(count, 1.0); }
    } means[markSectors][farthest], inside; // for each pixel of distance
    for (const Pixel& pixel : pixels_) {
        const zPoint64f place = frame.turn(pixel.x, pixel.y);
        const z64f distance = frame.distance(place);
        if (distance < 0) inside.add(pixel.seen);
        for (z64u i = 0; distance >= 0 && i < 3; ++i)
            means[(sectorOf(place.x, place.y) + i + markSectors - 1) % markSectors]
                 [std::min(z64s(distance), farthest - 1)]
                     .add(pixel.seen);
    }
    z64f valleys[markSectors];
    for (z64u sector = 0; sector < markSectors; ++sector) {
        z64f darkest = 255;
        valleys[sector] = farthest;
        for (z64s i = 0; i < farthest; ++i) {
            const Mean& mean = means[sector][i];
            if (mean.count == 0) continue;
            darkest = std::min(darkest, mean.grey());
            const z64f limit = darkest + rise * (inside.grey() - darkest);
            if (mean.grey() <= limit) continue;
            z64f places = 0, weights = 0;
            for (z64s k = 0; k < i; ++k) {
                if (means[sector][k].count == 0) continue;
                const z64f weight = std::max(limit - means[sector][k].grey(), 0.0);
                places += weight * (z64f(k) + 0.5);
                weights += weight;
            }
            valleys[sector] = places / weights;
            break;
        }
    }
    const auto isBehind = [&](Pixel& pixel) {
        const zPoint64f place = frame.turn(pixel.x, pixel.y);
        const z64f valley = valleys[sectorOf(place.x, place.y)], distance = frame.distance(place);
        const z64f length = std::hypot(pixel.x, pixel.y);
        if (valley < farthest && length > 0) pixel.mirror = 1 + 2 * (valley - distance) / length;
        return distance > valley + 0.5;
    };
    pixels_.shorten(std::remove_if(pixels_.begin(), pixels_.end(), isBehind) - pixels_.begin());
}

// One step of the fit. Pixels that the picture doesn't explain count less: those far beyond `spread`, which
// becomes the standard deviation of the others.
bool PictureFit::step(Picture& picture, z64f* spread, z64f* change) {
    LinearFit<Picture::unknowns> fit;
    for (z64s i = 0; i < pixels_.size(); ++i) {
        const Pixel& pixel = pixels_[i];
        z64f by[Picture::unknowns];
        const z64f rest = pixel.value - picture.at(pixel.x, pixel.y, by);
        const z64f off = rest / (4 * *spread), weight = 1 / (1 + off * off);
        rests_[i] = z32f(std::abs(rest));
        fit.add(by, rest, weight * weight);
    }
    // Light changes slowly. Small blurred marks can't tell how it does from where they are.
    const z64f certainty = std::pow(std::max(*spread, 3.0) / usualLight, 2); // the picture isn't exact either
    fit.add({0, 0, 0, 0, 0, 0, 0, 0, 1, 0}, -picture.lightX, certainty);
    fit.add({0, 0, 0, 0, 0, 0, 0, 0, 0, 1}, -picture.lightY, certainty);
    *spread = std::max(deviationFromMedian * medianOf(rests_), 0.7);

    z64f move[Picture::unknowns];
    if (!fit.solve(move, 1e-6)) return false;
    *change = std::hypot(move[0], move[1]);
    const z64f limit = std::min(1.0, 1 / std::max(*change, 1e-9));
    for (z64f& part : move) part *= limit;
    picture.move(move);
    picture.blur = std::clamp(picture.blur, leastBlur, 8.0);
    return picture.isEllipse();
}

// Two grounds, a shadow or a gleam on one side of the mark aren't in the picture, and would draw its outline
// to that side. Takes from the pixels what those before and behind the outline are off there, and returns the
// largest change.
z64f PictureFit::evenOut(const Picture& picture) {
    constexpr z64f beside = 0.05; // the outline itself says nothing of its sides
    constexpr z64f shares[] = {1, 4, 6, 4, 1};
    struct Side {
        z64f sum = 0, weight = 0, squares = 0;
    } sides[markSectors][2];
    const auto sectorAt = [&](const Pixel& pixel) {
        return sectorOf(pixel.x - picture.x, pixel.y - picture.y);
    };
    for (z64s i = 0; i < pixels_.size(); ++i) {
        const Pixel& pixel = pixels_[i];
        z64f by[Picture::unknowns];
        rests_[i] = z32f(pixel.seen - picture.at(pixel.x, pixel.y, by));
        const z64f inside = by[7] / by[6];
        if (pixel.mirror > 0) {
            picture.at(pixel.mirror * pixel.x, pixel.mirror * pixel.y, by);
            rests_[i] -= z32f(picture.step * by[7]);
        }
        for (z64u k = 0; (inside < beside || inside > 1 - beside) && k < std::size(shares); ++k) {
            Side& side = sides[(sectorAt(pixel) + k + markSectors - 2) % markSectors][inside > 0.5];
            side.sum += shares[k] * rests_[i];
            side.weight += shares[k];
            side.squares += shares[k] * shares[k];
        }
    }
    z64f off[markSectors][2] = {}, usual[2] = {}; // the picture has the usual brightness already
    for (z64u i = 0; i < markSectors; ++i)
        for (const z64u k : {0, 1}) {
            const Side& side = sides[i][k];
            if (side.weight == 0) continue;
            const z64f mean = side.sum / side.weight;
            const z64f chance = 4 * noise_ * noise_ * side.squares / (side.weight * side.weight);
            off[i][k] = mean * std::max(1 - chance / std::max(mean * mean, 1e-9), 0.0);
            usual[k] += off[i][k] / markSectors;
        }
    z64f change = 0;
    for (z64s i = 0; i < pixels_.size(); ++i) {
        Pixel& pixel = pixels_[i];
        z64f by[Picture::unknowns];
        const z64f value = picture.at(pixel.x, pixel.y, by), inside = by[7] / by[6];
        const auto& [outer, inner] = off[sectorAt(pixel)];
        const z64f even = value + rests_[i] - inside * (inner - usual[1]) - (1 - inside) * (outer - usual[0]);
        change = std::max(change, std::abs(even - pixel.value));
        pixel.value = even;
    }
    return change;
}

// How far the image's outline lies beside the picture's, as a root mean square over its sectors: by more
// than noise accounts for.
z64f PictureFit::roughnessOf(const Picture& picture, z64f spread) const {
    z64f shifts[markSectors] = {}, weights[markSectors] = {};
    for (const Pixel& pixel : pixels_) {
        z64f by[Picture::unknowns];
        const z64f rest = pixel.value - picture.at(pixel.x, pixel.y, by);
        const z64f fall = std::sqrt(by[0] * by[0] + by[1] * by[1]); // of the brightness across the outline
        const z64u sector = sectorOf(pixel.x - picture.x, pixel.y - picture.y);
        shifts[sector] += rest * fall;
        weights[sector] += fall * fall;
    }
    z64f squares = 0;
    for (z64u i = 0; i < markSectors; ++i)
        if (weights[i] > 0)
            squares += (shifts[i] * shifts[i] / weights[i] - 2 * spread * spread) / weights[i];
    return std::sqrt(std::max(squares / markSectors, 0.0));
}

zResult PictureFit::refine(FittedConic& outline, z64f* roughness, bool& isFound) {
    isFound = false;
    Picture picture(outline);
    const EllipseFrame frame(outline);
    z64f spread = 0;
    for (const z32s round : {0, 1}) {
        const z64f wanted = round == 0 ? 5 : std::clamp(4 * picture.blur + 1.5, 3.0, 16.0);
        TRY(collect(outline, wanted));
        if (pixels_.size() < 3 * Picture::unknowns) return 1;
        if (round == 0) {
            z64f sums[2] = {}, counts[2] = {};
            for (const Pixel& pixel : pixels_) {
                const bool isInside = frame.distance(frame.turn(pixel.x, pixel.y)) < 0;
                sums[isInside] += pixel.value;
                ++counts[isInside];
            }
            if (counts[0] < 1 || counts[1] < 1) return 1;
            picture.dark = sums[0] / counts[0];
            picture.step = sums[1] / counts[1] - picture.dark;
            spread = std::max(picture.step / 4, 1.0);
        }
        z64f change = 1;
        for (z32s i = 0; i < 8 && change > (round == 0 ? 0.05 : 2e-3); ++i)
            if (!step(picture, &spread, &change)) return 1;
    }
    constexpr z64f slight = 0.02; // of the mark's step
    for (z32s round = 0; round < 8 && evenOut(picture) > slight * picture.step; ++round) {
        z64f change = 1;
        for (z32s i = 0; i < 4 && change > 2e-3; ++i)
            if (!step(picture, &spread, &change)) return 1;
    }
    // What noise doesn't explain belongs to the surface: rough ones have no marks.
    *roughness = roughnessOf(picture, std::min(spread, 1.5 * noise_ + 0.7));
    constexpr z64f pixelSteps = 0.2, noSteps = 0.5; // of outlines that were drawn, which no lens has blurred
    *roughness -= pixelSteps * std::clamp((noSteps - picture.blur) / (noSteps - leastBlur), 0.0, 1.0);
    isFound = picture.step > 0 && spread <= 2 * noise_ + 0.1 * picture.step + 2;
    FittedConic fitted = picture.outline();
    fitted.centreX += outline.centreX;
    fitted.centreY += outline.centreY;
    outline = fitted;
    return 1;
}
