#include "MeshData/Planes/DepthSteps.x.h"

#include "Platform/Numbers.h"
#include "Utilities/Fits/NormalEquations.h"

#include <algorithm>
#include <numbers>

namespace {

constexpr z64f finest = 0.05; // steps that matter, in distances between vertices

zPoint3d64f cornerOf(const SmoothFacets& smooth, const RvoBcdFacet& facet, z32s RvoBcdFacet::*corner) {
    return toDouble(smooth.vertices[facet.*corner]);
}

zPoint3d64f normalOf(const SmoothFacets& smooth, z64s facet) {
    const RvoBcdFacet& f = smooth.facets[facet];
    const zPoint3d64f a = cornerOf(smooth, f, &RvoBcdFacet::a);
    return normalized(
        cross(cornerOf(smooth, f, &RvoBcdFacet::b) - a, cornerOf(smooth, f, &RvoBcdFacet::c) - a));
}

// Rounding of coordinates, mm.
z64f roundingAt(const SmoothFacets& smooth, zPoint3d64f place) {
    return 1e-3 * smooth.spacing + 4e-7 * lengthOf(place);
}

}

// The normal that most facets share.
bool DepthSteps::findDirection(const SmoothFacets& smooth) {
    constexpr z64s candidates = 60, sampled = 2000;
    constexpr z64f leastShare = 0.1; // of the facets: in scans with fine depths, hardly any two are parallel
    const z64s count = smooth.facets.count, step = std::max<z64s>(count / sampled, 1);
    z64s most = 0, looked = 0;
    for (z64s i = 0; i < candidates; ++i) {
        const z64s candidate = i * count / candidates;
        if (!(smooth.areas[candidate] > 0)) continue;
        const zPoint3d64f normal = normalOf(smooth, candidate);
        const zPoint3d64f place = toDouble(smooth.vertices[smooth.facets[candidate].a]);
        const z64f tolerance = 2 * roundingAt(smooth, place) / smooth.spacing;
        z64s agreeing = 0, all = 0;
        zPoint3d64f sum = {};
        for (z64s k = 0; k < count; k += step) {
            if (!(smooth.areas[k] > 0)) continue;
            ++all;
            const zPoint3d64f other = normalOf(smooth, k);
            if (lengthOf(other - normal) > tolerance) continue;
            ++agreeing;
            sum += other;
        }
        if (agreeing <= most) continue;
        most = agreeing, looked = all;
        direction = normalized(sum);
        origin = place;
    }
    return z64f(most) > leastShare * z64f(looked);
}

// The smallest difference between neighbours of which all others are multiples.
zResult DepthSteps::findStep(const SmoothFacets& smooth) {
    constexpr z64s fewest = 20, sampled = 20'000;
    constexpr z64f mostOdd = 0.1, highest = 2.5; // share of the differences; in distances between vertices
    Buffer<z64f> jumps;
    const z64s stride = std::max<z64s>(smooth.facets.count / sampled, 1);
    const z64f rounding = roundingAt(smooth, origin);
    for (z64s i = 0; i < smooth.facets.count; i += stride) {
        if (!(smooth.areas[i] > 0)) continue;
        const RvoBcdFacet& f = smooth.facets[i];
        const zPoint3d64f a = cornerOf(smooth, f, &RvoBcdFacet::a);
        for (const auto corner : {&RvoBcdFacet::b, &RvoBcdFacet::c})
            if (const z64f jump = std::abs(dot(direction, cornerOf(smooth, f, corner) - a)); jump > rounding)
                TRY(jumps.append(jump));
    }
    if (jumps.size() < fewest) return 1;
    std::sort(jumps.begin(), jumps.end());
    const z64f smallest = jumps[jumps.size() / 20];
    const z64f* const end = std::upper_bound(jumps.begin(), jumps.end(), smallest + 2 * rounding);
    const z64f* const begin = std::lower_bound(jumps.begin(), jumps.end(), smallest - 2 * rounding);
    z64f sum = 0;
    for (const z64f* jump = begin; jump != end; ++jump) sum += *jump;
    const z64f unit = sum / z64f(end - begin);
    const z64s odd = std::count_if(jumps.begin(), jumps.end(), [&](z64f jump) {
        return std::abs(jump - unit * std::round(jump / unit)) > 2 * rounding + 0.02 * unit;
    });
    if (z64f(odd) < mostOdd * z64f(jumps.size()) && unit > finest * smooth.spacing &&
        unit < highest * smooth.spacing)
        step = unit;
    return 1;
}

zResult DepthSteps::findLevels(const SmoothFacets& smooth) {
    TRY(levels.allocate(smooth.vertices.count));
    TRY(means.allocate(smooth.vertices.count));
    constexpr z64f farthest = 1e9; // of stray points
    for (z64s i = 0; i < levels.size(); ++i) {
        const z64f height = dot(direction, toDouble(smooth.vertices[i]) - origin) / step;
        levels[i] = roundInt32(std::isfinite(height) ? std::clamp(height, -farthest, farthest) : farthest);
    }
    z64s single = 0, inside = 0;
    for (z64s i = 0; i < levels.size(); ++i) {
        z64f sum = 0;
        z64s corners = 0, same = 0, next = 0;
        for (const z32s facet : smooth.around.of(z32s(i)))
            for (const auto corner :
                 facetCorners) { // each neighbour comes twice, this one as often as facets
                const z32s level = levels[smooth.facets[facet].*corner];
                sum += level;
                ++corners;
                same += level == levels[i];
                next += std::abs(level - levels[i]) == 1;
            }
        means[i] = corners > 0 ? z32f(sum / z64f(corners)) : z32f(levels[i]);
        const z64s facets = corners / 3;
        inside += facets >= 5;
        single += facets >= 5 && same <= facets + 2 && next >= 2 * facets - 2;
    }
    isBlurred = 10'000 * single > inside && single > 3;
    return 1;
}

// How often the borders between neighbouring levels turn, from one facet to the next.
z64f DepthSteps::jaggedShare(const SmoothFacets& smooth) const {
    constexpr z64f straight = 0.05; // sine: borders that turn by less than 3 degrees go straight on
    z64s turns = 0, all = 0;
    const auto levelOf = [&](z32s vertex) { return levels[vertex]; };
    // From one corner on its level to the other one, in a facet that has an odd corner.
    const auto borderOf = [&](const RvoBcdFacet& f, zPoint3d64f* along) {
        const z32s corners[] = {f.a, f.b, f.c};
        for (z32s i = 0; i < 3; ++i) {
            const z32s odd = corners[i], one = corners[(i + 1) % 3], other = corners[(i + 2) % 3];
            if (levelOf(one) != levelOf(other) || std::abs(levelOf(odd) - levelOf(one)) != 1) continue;
            *along = normalized(toDouble(smooth.vertices[one]) - toDouble(smooth.vertices[other]));
            return odd;
        }
        return -1;
    };
    for (z64s i = 0; i < smooth.facets.count; ++i) {
        const RvoBcdFacet& f = smooth.facets[i];
        zPoint3d64f along, next;
        if (!(smooth.areas[i] > 0)) continue;
        const z32s odd = borderOf(f, &along);
        if (odd < 0) continue;
        const auto has = [](const RvoBcdFacet& g, z32s vertex) {
            return g.a == vertex || g.b == vertex || g.c == vertex;
        };
        for (const z32s neighbour : smooth.around.of(odd)) {
            const RvoBcdFacet& g = smooth.facets[neighbour];
            if (neighbour == i || has(g, f.a) + has(g, f.b) + has(g, f.c) != 2 || borderOf(g, &next) < 0)
                continue;
            ++all;
            turns += lengthOf(cross(along, next)) > straight;
        }
    }
    return all > 0 ? z64f(turns) / z64f(all) : 0;
}

zResult DepthSteps::find(const SmoothFacets& smooth) {
    constexpr z64f leastJagged = 0.06; // share of turns: the steps of a part itself have straight borders
    step = 0;
    if (smooth.facets.count < 200 || !findDirection(smooth)) return 1;
    TRY(findStep(smooth));
    if (step == 0) return 1;
    TRY(findLevels(smooth));
    if (jaggedShare(smooth) < leastJagged) step = 0;
    return 1;
}

// With the precision t = 1 / noise and the surface h(x, y), the chance of a level is that of a normal
// distribution between t (level - 1/2 - h) and t (level + 1/2 - h). Its logarithm is concave in t and in the
// factors of t h: Newton's method finds the best ones from anywhere.
namespace {

constexpr z32s most = RoundedSurface::parabolic;
constexpr z64f mostPrecise = 20; // about
using Terms = z64f[most + 1];    // of h, and the precision

struct Chance {
    z64f value, low, high, densityLow, densityHigh; // its ends, and the densities there by `value`

    Chance(z64f scaledHeight, z64f precision, z32s level)
        : low(precision * (level - 0.5) - scaledHeight), high(low + precision) {
        constexpr z64f root = std::numbers::sqrt2, least = 1e-280; // divides the densities
        const auto densityAt = [](z64f z) {
            return std::exp(-0.5 * z * z) / std::sqrt(2 * std::numbers::pi);
        };
        value = low > 0 ? std::erfc(low / root) - std::erfc(high / root)
                        : std::erfc(-high / root) - std::erfc(-low / root);
        value = std::max(value / 2, least);
        densityLow = densityAt(low) / value;
        densityHigh = densityAt(high) / value;
    }
};

void findTerms(const RoundedPoint& p, z64f (&terms)[most]) {
    const z64f all[most] = {1, p.x, p.y, p.x * p.x, p.x * p.y, p.y * p.y};
    std::copy_n(all, most, terms);
}

z64f scaledHeightAt(const RoundedPoint& p, const Terms& scaled, z32s terms) {
    z64f place[most], sum = 0;
    findTerms(p, place);
    for (z32s i = 0; i < terms; ++i) sum += scaled[i] * place[i];
    return sum;
}

// The equations of Newton's step. The last unknown is the precision; the others are the factors of the
// surface times `unit`: 1, or the precision.
LinearFit<most + 1> equationsAt(const Buffer<RoundedPoint>& points, const Terms& scaled, z32s terms,
                                z64f unit) {
    LinearFit<most + 1> fit(terms + 1);
    const z64f precision = scaled[most];
    for (const RoundedPoint& p : points) {
        const z64f height = scaledHeightAt(p, scaled, terms);
        const Chance chance(height, precision, p.level);
        z64f place[most];
        Terms high, low, gradient;
        findTerms(p, place);
        for (z32s i = 0; i < terms; ++i) {
            high[i] = low[i] = -unit * place[i];
            gradient[i] = (chance.densityHigh - chance.densityLow) * high[i];
        }
        const z64f middle = p.level - (unit == 1 ? 0 : height / precision);
        high[terms] = middle + 0.5;
        low[terms] = middle - 0.5;
        gradient[terms] = chance.densityHigh * high[terms] - chance.densityLow * low[terms];
        fit.add(&gradient[0], 1);
        fit.add(&high[0], 0, chance.high * chance.densityHigh);
        fit.add(&low[0], 0, -chance.low * chance.densityLow);
    }
    Terms sharpness = {}; // levels may have sharp borders
    sharpness[terms] = 1 / mostPrecise;
    fit.add(&sharpness[0], -precision / mostPrecise);
    return fit;
}

z64f likelihoodOf(const Buffer<RoundedPoint>& points, const Terms& scaled, z32s terms) {
    const z64f precision = scaled[most];
    z64f sum = -0.5 * precision * precision / mostPrecise / mostPrecise;
    for (const RoundedPoint& p : points)
        sum += std::log(Chance(scaledHeightAt(p, scaled, terms), precision, p.level).value);
    return sum;
}

}

z64f RoundedSurface::at(z64f x, z64f y) const {
    return factors[0] + factors[1] * x + factors[2] * y + factors[3] * x * x + factors[4] * x * y +
           factors[5] * y * y;
}

bool RoundedSurface::fit(const Buffer<RoundedPoint>& points, z32s terms) {
    constexpr z32s mostSteps = 40;
    constexpr z64f enough = 0.01; // of the likelihood's logarithm
    Terms scaled = {};
    scaled[most] = 1 / std::clamp(noise, 0.1, 2.);
    for (z32s i = 0; i < terms; ++i) scaled[i] = scaled[most] * factors[i];
    z64f best = likelihoodOf(points, scaled, terms);
    for (z32s step = 0; step < mostSteps; ++step) {
        Terms change, next = {};
        if (!equationsAt(points, scaled, terms, 1).solve(change, 1e-9)) return false;
        z64f likelihood = -HUGE_VAL;
        for (z64f part = 1; part > 1e-4; part /= 2) {
            for (z32s i = 0; i < terms; ++i) next[i] = scaled[i] + part * change[i];
            next[most] = scaled[most] + part * change[terms];
            if (next[most] > 0 && (likelihood = likelihoodOf(points, next, terms)) >= best) break;
        }
        if (!(likelihood >= best)) break;
        std::copy_n(next, most + 1, scaled);
        if (likelihood - std::exchange(best, likelihood) < enough) break;
    }
    noise = 1 / scaled[most];
    for (z32s i = 0; i < most; ++i) factors[i] = i < terms ? noise * scaled[i] : 0;
    LinearFit<most + 1> equations = equationsAt(points, scaled, terms, scaled[most]);
    Terms ignored;
    if (!equations.solve(ignored)) return false;
    uncertainty = std::sqrt(equations.looseness(1) / equations.squareOf(1) +
                            equations.looseness(2) / equations.squareOf(2));
    return std::isfinite(uncertainty);
}

LevelFrame::LevelFrame(const DepthSteps& steps, zPoint3d64f around, z64f size)
    : tilt(RvoGeomCommon_TiltTransform3D(steps.direction.x, steps.direction.y, steps.direction.z)),
      origin(around - dot(steps.direction, around - steps.origin) * steps.direction),
      unit(size),
      step(steps.step) {}

RoundedSurface LevelFrame::surfaceOf(const MeshPlane& plane) const {
    const zPoint3d64f centre = vectorToInner(tilt, plane.centre - origin),
                      normal = vectorToInner(tilt, plane.normal);
    RoundedSurface surface;
    surface.factors[1] = -normal.x / normal.z * unit / step;
    surface.factors[2] = -normal.y / normal.z * unit / step;
    surface.factors[0] =
        centre.z / step - surface.factors[1] * centre.x / unit - surface.factors[2] * centre.y / unit;
    return surface;
}

MeshPlane LevelFrame::planeOf(const RoundedSurface& surface, z64f x, z64f y) const {
    const z64f slope = step / unit;
    return {origin + vectorToOuter(tilt, {x * unit, y * unit, surface.at(x, y) * step}),
            vectorToOuter(tilt, normalized({-surface.factors[1] * slope, -surface.factors[2] * slope, 1}))};
}
