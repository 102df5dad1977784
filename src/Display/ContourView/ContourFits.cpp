#include "Display/ContourView/ContourFits.h"

#include "Utilities/NormalEquations.h"
#include "Utilities/RoundFit.h"

#include <algorithm>
#include <span>

using Points = std::span<zPoint64f>;

zResult ContourPoints::add(const PlaneContour& contour, const ContourStretch& stretch) {
    const z64s before = points.size();
    zResult status = 1;
    contour.forEach(stretch, [&](z64s i) {
        if (status == 1) status = points.append(placeOf(contour.samples[i]));
    });
    TRY(status);
    return points.size() > before ? ends.append(points.size()) : 1;
}

namespace {

zPoint64f meanOf(std::span<const zPoint64f> points) {
    zPoint64f sum = {};
    for (const zPoint64f p : points) sum = sum + p;
    return 1 / z64f(points.size()) * sum;
}

// Keeps those that belong, in their order.
template <class Belongs> Points keep(Points points, Belongs&& belongs) {
    const auto end = std::remove_if(points.begin(), points.end(), [&](zPoint64f p) { return !belongs(p); });
    return {points.begin(), end};
}

template <class Value> z64f meanOver(Points points, Value&& value) {
    z64f sum = 0;
    for (const zPoint64f p : points) sum += value(p);
    return sum / z64f(points.size());
}

// ---- lines

// The longest extent of the points.
zPoint64f principalAxis(Points points, zPoint64f centre) {
    z64f xx = 0, xy = 0, yy = 0;
    for (const zPoint64f p : points) {
        const zPoint64f d = p - centre;
        xx += d.x * d.x;
        xy += d.x * d.y;
        yy += d.y * d.y;
    }
    const z64f angle = 0.5 * std::atan2(2 * xy, xx - yy);
    return {std::cos(angle), std::sin(angle)};
}

// From the start of each stretch to its end. Opposite sides of a closed contour run in opposite directions:
// the longest stretch says which way counts. Closed stretches lead nowhere.
zPoint64f mainDirection(const ContourPoints& given, Points points, zPoint64f centre) {
    const auto wayOf = [&](z64s i) {
        return given.points[given.ends[i] - 1] - given.points[i > 0 ? given.ends[i - 1] : 0];
    };
    zPoint64f longest = {}, sum = {};
    for (z64s i = 0; i < given.ends.size(); ++i)
        if (lengthOf(wayOf(i)) > lengthOf(longest)) longest = wayOf(i);
    for (z64s i = 0; i < given.ends.size(); ++i) sum = sum + (dot(wayOf(i), longest) < 0 ? -1 : 1) * wayOf(i);
    const z64f extent = std::sqrt(meanOver(points, [&](zPoint64f p) { return dot(p - centre, p - centre); }));
    return lengthOf(sum) > extent ? normalized(sum) : principalAxis(points, centre);
}

}

bool fitLine(ContourPoints& given, ContourLine* line) {
    constexpr z64u fewestToChoose = 10;
    constexpr z32s rounds = 3;
    constexpr z64f strayFactor = 2.5;
    Points points = {given.points.data(), z64u(given.points.size())};
    if (points.size() < 2) return false;
    const zPoint64f origin = meanOf(points), main = mainDirection(given, points, origin);
    z64f start = 0, slope = 0;
    const auto miss = [&](zPoint64f p) {
        return cross(main, p - origin) - start - slope * dot(main, p - origin);
    };
    line->spread = 0;
    for (z32s round = 0; round < rounds; ++round) {
        LinearFit<2> fit;
        for (const zPoint64f p : points) fit.add({1, dot(main, p - origin)}, cross(main, p - origin));
        z64f unknowns[2];
        if (!fit.solve(unknowns)) return false;
        start = unknowns[0];
        slope = unknowns[1];
        if (points.size() < fewestToChoose || round == rounds - 1) break;
        line->spread = std::sqrt(meanOver(points, [&](zPoint64f p) { return miss(p) * miss(p); }));
        points = keep(points, [&](zPoint64f p) { return std::abs(miss(p)) <= strayFactor * line->spread; });
        if (points.size() < 2) return false;
    }

    const zPoint64f across = {-main.y, main.x};
    zPoint64f direction = normalized(main + slope * across);
    const bool isSteep = std::abs(direction.y) > std::abs(direction.x);
    if ((isSteep ? direction.y : direction.x) < 0) direction = -1 * direction;
    const auto along = [&](zPoint64f p) { return dot(main, p - origin); };
    const auto [first, last] = std::ranges::minmax_element(points, {}, along);
    const z64f middle = (along(*first) + along(*last)) / 2;
    line->direction = direction;
    line->centre = origin + middle * main + (start + slope * middle) * across;
    line->length = (along(*last) - along(*first)) * std::hypot(1, slope);
    const auto side = [&](zPoint64f p) { return cross(direction, p - line->centre); };
    const auto [right, left] = std::ranges::minmax_element(points, {}, side);
    line->straightness = side(*left) - side(*right);
    return line->length > 0;
}

// ---- circles

namespace {

bool solveCircle(std::span<const zPoint64f> points, ContourCircle& circle) {
    if (points.size() < 3) return false;
    const zPoint64f origin = meanOf(points);
    RoundSums<2> sums;
    for (const zPoint64f p : points) sums.add({p.x - origin.x, p.y - origin.y});
    FittedRound<2> round;
    if (!sums.solve(&round)) return false;
    circle.centre = origin + zPoint64f{round.centre[0], round.centre[1]};
    circle.radius = round.radius;
    return true;
}

z64f missOf(const ContourCircle& circle, zPoint64f p) {
    return std::abs(lengthOf(p - circle.centre) - circle.radius);
}

z64f medianMiss(const ContourCircle& circle, Points points, Buffer<z64f>& misses) {
    for (z64u i = 0; i < points.size(); ++i) misses[z64s(i)] = missOf(circle, points[i]);
    z64f* const middle = misses.begin() + points.size() / 2;
    std::nth_element(misses.begin(), middle, misses.begin() + points.size());
    return *middle;
}

// How far the points bulge from their chord.
z64f heightOf(const ContourCircle& circle, std::span<const zPoint64f> points) {
    z64f chord = 0;
    for (const zPoint64f p : points) chord = std::max(chord, lengthOf(p - points[0]));
    return chord * chord / (8 * circle.radius);
}

// A straight line also lies on a circle, a huge one: the points have to bulge more than they scatter.
bool isBent(const ContourCircle& circle, std::span<const zPoint64f> points) {
    const z64f height = heightOf(circle, points);
    return height > std::max(circle.spread, std::sqrt(8 * circle.radius * height) * 0.00001);
}

// Edges and chamfers in the place of an arc run beside it for a while, on one side and then on the other.
bool isRound(const ContourCircle& circle, std::span<const zPoint64f> points) {
    constexpr z64u parts = 8;
    constexpr z64f most = 0.025; // of the height; edges with a chamfer have 0.033
    z64f squares = 0;
    for (z64u i = 0; i < parts; ++i) {
        const z64u first = i * points.size() / parts, end = (i + 1) * points.size() / parts;
        z64f sum = 0;
        for (z64u j = first; j < end; ++j) sum += lengthOf(points[j] - circle.centre) - circle.radius;
        if (end > first) squares += sum * sum / z64f((end - first) * (end - first));
    }
    return std::sqrt(squares / parts) < most * heightOf(circle, points);
}

// The angle that the points run through, in radians.
z64f sweptAngle(const ContourCircle& circle, Points points) {
    z64f sum = 0;
    for (z64u i = 1; i < points.size(); ++i) {
        const zPoint64f a = points[i - 1] - circle.centre, b = points[i] - circle.centre;
        sum += std::atan2(cross(a, b), dot(a, b));
    }
    return std::abs(sum);
}

// Of a picked arc only the ends may belong to something else.
Points trimEnds(const ContourCircle& circle, Points points, z64f limit) {
    const auto belongs = [&](zPoint64f p) { return missOf(circle, p) <= limit; };
    const auto first = std::find_if(points.begin(), points.end(), belongs);
    auto end = points.end();
    while (end > first && !belongs(end[-1])) --end;
    return {first, end};
}

}

bool fitCircle(ContourPoints& given, ContourCircle* circle) {
    constexpr z64u fewest = 21, fewestLeft = 4;
    constexpr z32s rounds = 5, choices = 20;
    constexpr z64f pi = 3.141592653589793;
    const Points all = {given.points.data(), z64u(given.points.size())};
    Buffer<z64f> misses;
    if (all.size() < fewest || misses.allocate(given.points.size()) != 1) return false;
    Points points = all;
    const auto miss = [&](zPoint64f p) { return missOf(*circle, p); };
    bool isArc = false;
    for (z32s round = 0; round < rounds; ++round) {
        if (points.size() < fewestLeft || !solveCircle(points, *circle)) return false;
        if (round == 0) {
            isArc = given.ends.size() == 1 && sweptAngle(*circle, points) < pi;
            // Something else than a circle would look like one without its corners.
            if (!isArc && medianMiss(*circle, points, misses) > circle->radius / 20) return false;
        }
        circle->spread = meanOver(points, miss);
        const z64u before = points.size();
        if (isArc)
            points = trimEnds(*circle, points, 1.5 * circle->spread);
        else
            points = keep(points, [&](zPoint64f p) { return miss(p) <= 1.8 * circle->spread; });
        if (points.size() == before) break;
    }
    if (points.size() < fewestLeft) return false;

    // Strays within an arc: each time, all of its points may come back.
    Buffer<zPoint64f> chosen;
    Points left = points;
    if (isArc) {
        if (chosen.allocate(z64s(points.size())) != 1) return false;
        for (z32s choice = 0; choice < choices; ++choice) {
            const z64f limit = 5 * medianMiss(*circle, points, misses) + 0.00001;
            const z64u before = choice > 0 ? left.size() : 0;
            const auto end = std::copy_if(points.begin(), points.end(), chosen.begin(),
                                          [&](zPoint64f p) { return miss(p) <= limit; });
            left = {chosen.begin(), end};
            if (!solveCircle(left, *circle)) return false;
            if (left.size() == before) break;
        }
        circle->spread = meanOver(left, miss);
    }
    const auto distance = [&](zPoint64f p) { return lengthOf(p - circle->centre); };
    const auto [nearest, farthest] = std::ranges::minmax_element(left, {}, distance);
    circle->roundness = distance(*farthest) - distance(*nearest);
    return isBent(*circle, left) && (!isArc || isRound(*circle, left));
}

bool fitCircleThrough(std::span<const zPoint64f> points, ContourCircle* circle) {
    if (points.size() < 3) return false;
    const zPoint64f first = points[0];
    const zPoint64f farthest =
        *std::ranges::max_element(points, {}, [=](zPoint64f p) { return lengthOf(p - first); });
    const z64f same = 1e-6 * lengthOf(farthest - first);
    const bool hasThird = std::ranges::any_of(
        points, [=](zPoint64f p) { return lengthOf(p - first) > same && lengthOf(p - farthest) > same; });
    if (!hasThird || !solveCircle(points, *circle)) return false;
    circle->spread = circle->roundness = 0;
    return isBent(*circle, points);
}

// ---- areas

bool measureArea(const ContourPoints& given, ContourArea* area) {
    const Buffer<zPoint64f>& points = given.points;
    if (points.size() < 3) return false;
    const zPoint64f start = points[0];
    zPoint64f low = start, high = start, moment = {};
    area->area = 0;
    for (z64s i = 1; i < points.size(); ++i) { // triangles with the start
        const zPoint64f a = points[i - 1] - start, b = points[i] - start;
        const z64f part = cross(a, b) / 2;
        area->area += part;
        moment = moment + part / 3 * (a + b);
        low = {std::min(low.x, points[i].x), std::min(low.y, points[i].y)};
        high = {std::max(high.x, points[i].x), std::max(high.y, points[i].y)};
    }
    if (area->area == 0) return false;
    area->centroid = start + 1 / area->area * moment;
    area->size = high - low;
    return true;
}
