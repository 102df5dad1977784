// Replaces the outline between control points by an arc or by fitted polynomials.
#include "InfoManage/Items/DrawnPointItem.h"
#include "ProfileGeometry/RvoDrawingContour.x.h"
#include "Utilities/Geometry/PlaneVector.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <numbers>

namespace {

constexpr z32s mostTerms = 9;

// Samples of the outline: `end` lies beyond the last one where the span runs through the start of a closed
// contour.
struct Span {
    const ContourOutline& outline;
    z64s start = 0, end = 0;

    z64s length() const { return end - start; }
    zPoint64f at(z64s sample) const {
        const z64s count = outline.samples.count;
        const RvoProfilePoint& p = outline.samples[outline.isClosed ? (sample % count + count) % count
                                                                    : std::clamp<z64s>(sample, 0, count - 1)];
        return {p.x, p.y};
    }
};

// False unless the first two points are neighbours.
bool findSpan(Span& span, Items<RvoElementItem*> selected) {
    const RvoElementItemParams &p = selected[0]->block, &q = selected[1]->block;
    const RvoElementItemParams& last = selected[selected.count - 1]->block;
    if (drawnPoint::endSample.in(p) == drawnPoint::firstSample.in(q)) {
        span.start = drawnPoint::firstSample.in(p);
        span.end = drawnPoint::firstSample.in(last);
    } else if (drawnPoint::endSample.in(q) == drawnPoint::firstSample.in(p)) {
        span.start = drawnPoint::firstSample.in(last);
        span.end = drawnPoint::endSample.in(q);
    } else {
        return false;
    }
    const z64s count = span.outline.samples.count;
    if (std::min(span.start, span.end) < 0 || std::max(span.start, span.end) > count) return false;
    if (span.end < span.start && span.outline.isClosed) span.end += count;
    return span.length() > 1;
}

// An arc whose radius goes over from that at the start to that at the end.
zResult makeArc(Buffer<zPoint64f>& line, zPoint64f centre, z64f radius0, z64f radius1, z64f angle0,
                z64f angle1, z64f step) {
    const z64f count = std::max(radius0, radius1) * std::abs(angle1 - angle0) / step + 2;
    if (!(count < mostContourSamples)) return zFailure_BadArgument;
    for (z32s i = 0; i < z32s(count); ++i) {
        const z64f u = z64f(i) / (z32s(count) - 1), w0 = (1 - u) * (1 - u), w1 = u * u;
        const z64f radius = (radius0 * w0 + radius1 * w1) / (w0 + w1), angle = angle0 + u * (angle1 - angle0);
        TRY(line.append({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)}));
    }
    return 1;
}

// Leaves the outline and comes back to it in its direction.
zResult makeBlend(Buffer<zPoint64f>& line, const Span& span) {
    const zPoint64f a = span.at(span.start), b = span.at(span.end);
    constexpr z64s reach = 5; // samples for a tangent
    const bool hasBefore = span.outline.isClosed || span.start >= reach;
    const bool hasAfter = span.outline.isClosed || span.end + reach < span.outline.samples.count;
    const zPoint64f t0 =
        normalized(hasBefore ? a - span.at(span.start - reach) : span.at(reach) - span.at(0));
    const zPoint64f t1 = normalized(hasAfter ? span.at(span.end + reach) - b
                                             : span.at(span.outline.samples.count - 1) -
                                                   span.at(span.outline.samples.count - 1 - reach));
    const zPoint64f n0 = {t0.y, -t0.x}, n1 = {t1.y, -t1.x}, d = b - a;
    const z64f determinant = n0.x * n1.y - n1.x * n0.y;
    if (std::abs(determinant) < 1e-9) return 1;
    const z64f r0 = (d.x * n1.y - d.y * n1.x) / determinant, r1 = (d.x * n0.y - d.y * n0.x) / determinant;
    if (r0 == 0 || r1 == 0) return 1;
    const zPoint64f centre = {(a.x + r0 * n0.x + b.x + r1 * n1.x) / 2,
                              (a.y + r0 * n0.y + b.y + r1 * n1.y) / 2};
    const zPoint64f from = a - centre, to = b - centre;
    const z64f angle0 = std::atan2(from.y, from.x);
    z64f angle1 = std::atan2(to.y, to.x);
    const bool isCounterClockwise = from.x * t0.y - from.y * t0.x > 0;
    if (isCounterClockwise && angle1 < angle0) angle1 += 2 * std::numbers::pi;
    if (!isCounterClockwise && angle0 < angle1) angle1 -= 2 * std::numbers::pi;
    return makeArc(line, centre, std::abs(r0), std::abs(r1), angle0, angle1, span.outline.step);
}

// On the side of the line between its ends on which the span lies.
zResult makeHalfCircle(Buffer<zPoint64f>& line, const Span& span) {
    const zPoint64f a = span.at(span.start), b = span.at(span.end), d = b - a;
    z64f side = 0;
    for (z64s i = span.start; i <= span.end; ++i)
        side += (span.at(i).x - a.x) * d.y - (span.at(i).y - a.y) * d.x;
    const z64f radius = std::hypot(d.x, d.y) / 2, angle = std::atan2(-d.y, -d.x);
    return makeArc(line, {(a.x + b.x) / 2, (a.y + b.y) / 2}, radius, radius, angle,
                   angle + (side > 0 ? std::numbers::pi : -std::numbers::pi), span.outline.step);
}

// Two coordinates as sums of the same terms of a parameter.
struct CurveFit {
    z32s terms;
    z64f matrix[mostTerms * mostTerms] = {}, inverse[mostTerms * mostTerms] = {};
    zPoint64f right[mostTerms] = {}, coefficients[mostTerms] = {};

    void add(const z64f* values, zPoint64f target, z64f weight) {
        for (z32s i = 0; i < terms; ++i) {
            for (z32s k = 0; k < terms; ++k) matrix[i * terms + k] += weight * values[i] * values[k];
            right[i].x += weight * values[i] * target.x;
            right[i].y += weight * values[i] * target.y;
        }
    }
    bool solve() {
        if (RvoGeomMath_Inverse(matrix, inverse, z32u(terms)) != 1) return false;
        for (z32s i = 0; i < terms; ++i)
            for (z32s k = 0; k < terms; ++k) {
                coefficients[i].x += inverse[i * terms + k] * right[k].x;
                coefficients[i].y += inverse[i * terms + k] * right[k].y;
            }
        return std::isfinite(coefficients[0].x + coefficients[0].y);
    }
    zPoint64f at(const z64f* values) const {
        zPoint64f sum = {};
        for (z32s i = 0; i < terms; ++i) {
            sum.x += coefficients[i].x * values[i];
            sum.y += coefficients[i].y * values[i];
        }
        return sum;
    }
};
void fillPowers(z64f* values, z64f t, z32s first, z32s count) {
    z64f power = first == 0 ? 1 : t;
    for (z32s i = 0; i < count; ++i, power *= t) values[i] = power;
}

// A polynomial from each end, through both ends; one goes over into the other.
zResult makeBridge(Buffer<zPoint64f>& line, const Span& span, z32s degree) {
    const zPoint64f ends[2] = {span.at(span.start), span.at(span.end)};
    CurveFit fits[2] = {{degree}, {degree}};
    z64f powers[mostTerms];
    for (z32s side = 0; side < 2; ++side) {
        const zPoint64f from = ends[side], to = ends[1 - side];
        for (z64s i = span.start; i <= span.end; ++i) {
            const z64f u = z64f(i - span.start) / span.length();
            fillPowers(powers, side ? 1 - u : u, 1, degree);
            for (z32s k = 0; k < degree; ++k)
                powers[k] += 1; // the sum of the coefficients leads to the far end
            const zPoint64f p = span.at(i);
            fits[side].add(powers, {p.x + to.x - 2 * from.x, p.y + to.y - 2 * from.y}, 1);
        }
        if (!fits[side].solve()) return 1;
    }
    for (z64s i = 0; i <= span.length(); ++i) {
        const z64f u = z64f(i) / span.length(), v = 1 - u, weight = u * u + v * v;
        fillPowers(powers, u, 1, degree);
        const zPoint64f first = fits[0].at(powers);
        fillPowers(powers, v, 1, degree);
        const zPoint64f second = fits[1].at(powers);
        TRY(line.append({((ends[0].x + first.x) * v * v + (ends[1].x + second.x) * u * u) / weight,
                         ((ends[0].y + first.y) * v * v + (ends[1].y + second.y) * u * u) / weight}));
    }
    return 1;
}

// One polynomial, held in place by the outline on both sides.
zResult makeSmooth(Buffer<zPoint64f>& line, const Span& span, z32s degree) {
    constexpr z64s margin = 5;
    constexpr z32s passes = 20;
    Buffer<zPoint64f> points;
    Buffer<z64f> way;
    for (z64s i = span.start - margin; i <= span.end + margin; ++i) {
        if (!span.outline.isClosed && (i < 0 || i >= span.outline.samples.count)) continue;
        const zPoint64f p = span.at(i), step = points.empty() ? zPoint64f{} : p - points[points.size() - 1];
        TRY(way.append((way.empty() ? 0 : way[way.size() - 1]) + std::hypot(step.x, step.y)));
        TRY(points.append(p));
    }
    const z64s first = std::min(margin, span.outline.isClosed ? margin : span.start),
               last = first + span.length();
    const z64f total = way[way.size() - 1];
    if (!(total > 0)) return 1;
    z64f powers[mostTerms];
    for (z32s pass = 0; pass < passes; ++pass) {
        CurveFit fit = {degree + 1};
        for (z64s i = 0; i < points.size(); ++i) {
            fillPowers(powers, way[i] / total, 0, degree + 1);
            fit.add(powers, points[i], i > first && i < last ? 1 : z64f(span.length()));
        }
        if (!fit.solve()) return 1;
        for (z64s i = first + 1; i < last; ++i) {
            fillPowers(powers, way[i] / total, 0, degree + 1);
            points[i] = fit.at(powers);
        }
    }
    for (z64s i = first; i <= last; ++i) TRY(line.append(points[i]));
    return 1;
}

}

zResult editSpan(ContourOutline& outline, Items<RvoElementItem*> selected, z32s command) {
    Span span{outline};
    if (outline.samples.count < 2 || !(outline.step > 0) || !findSpan(span, selected)) return 1;
    Buffer<zPoint64f> line;
    if (command == RvoCommand_PointVertexRound)
        TRY(makeBlend(line, span));
    else if (command == RvoCommand_PointVertexHalfCircle)
        TRY(makeHalfCircle(line, span));
    else if (command < RvoCommand_PointVertexSmooth3)
        TRY(makeBridge(line, span, command - RvoCommand_PointVertexBridge2 + 2));
    else
        TRY(makeSmooth(line, span, command - RvoCommand_PointVertexSmooth3 + 3));
    if (line.size() < 2) return 1;

    if (!outline.isClosed) TRY(outline.keep(0, span.start));
    zPoint64f last = line[0];
    for (const zPoint64f& place : line) {
        if (!outline.canDraw(last, place)) continue;
        TRY(outline.draw(last, place));
        last = place;
    }
    TRY(outline.keep(span.end, outline.samples.count + (outline.isClosed ? span.start : 0)));

    if (outline.isClosed) { // begins at the first control point
        const RvoElementItemParams& start = outline.points[0]->block;
        const auto distance = [&](const RvoProfilePoint& p) {
            return std::hypot(p.x - drawnPoint::x.in(start), p.y - drawnPoint::y.in(start));
        };
        Buffer<RvoProfilePoint>& drawn = outline.drawn;
        RvoProfilePoint* const nearest = std::min_element(
            drawn.begin(), drawn.end(),
            [&](const RvoProfilePoint& a, const RvoProfilePoint& b) { return distance(a) < distance(b); });
        std::rotate(drawn.begin(), nearest, drawn.end());
    }
    for (RvoElementItem* point : selected)
        if (point) TRY(RvoElementItem_SetCommand(point, command));
    return outline.commit();
}
