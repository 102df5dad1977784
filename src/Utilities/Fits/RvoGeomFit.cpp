// Planes and ellipses through points. All sums are taken about the points' centre: the fits don't depend on
// where the origin lies, and their digits shouldn't either.
#include "Utilities/Geometry/RvoGeomMath.x.h"

#include "Platform/Class.h"
#include "Utilities/Fits/NormalEquations.h"

#include <algorithm>
#include <limits>
#include <numbers>

// ---- planes

namespace {

// The lowest float marks a missing point, and one such coordinate is enough.
bool isValid(zPoint3d32f p) {
    constexpr z32f invalid = std::numeric_limits<z32f>::lowest();
    return p.x != invalid && p.y != invalid && p.z != invalid;
}

// Fits u = a + b v + c w to sums of squares and products; the normal is (1, -b, -c), not normalised.
struct PlaneAlong {
    // The determinant must stay the first member, since b and c divide by it and members are
    // initialised in this order. For u = 2 v with vv = ww = 2, vw = uw = 0 and uv = 4, it is 4, b
    // = 8 / 4 = 2 and c = 0.
    z64f determinant, b, c;
    PlaneAlong(z64f uv, z64f uw, z64f vv, z64f vw, z64f ww)
        : determinant(vv * ww - vw * vw),
          b((uv * ww - uw * vw) / determinant),
          c((uw * vv - uv * vw) / determinant) {}
};

}

zResult RvoGeomMath_CalculatePlane(const zArray1* points, z32s count, zPoint3d64f* normal,
                                   zPoint3d64f* centroid) {
    if (!normal || !centroid) return zFailure_BadArgument;
    const auto all = itemsOf<zPoint3d32f>(points);
    // A count beyond the array's end is cut to what is there.
    const Items<zPoint3d32f> used = {all.data, std::min<z64s>(all.count, count)};

    zPoint3d64f centre = {};
    z64s valid = 0;
    for (z64s i = 0; i < used.count; ++i)
        if (isValid(used[i])) centre += toDouble(used[i]), ++valid;
    // Success, but neither result is touched. Points on a line, further down, do set the centroid
    // and leave the normal. A caller that must tell these cases apart has to preset both.
    if (valid < 3) return 1;
    centre = 1.0 / z64f(valid) * centre;
    *centroid = centre;

    z64f xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0;
    for (z64s i = 0; i < used.count; ++i) {
        if (!isValid(used[i])) continue;
        const zPoint3d64f p = toDouble(used[i]) - centre;
        xx += p.x * p.x, xy += p.x * p.y, xz += p.x * p.z;
        yy += p.y * p.y, yz += p.y * p.z, zz += p.z * p.z;
    }
    // The axis that is the steepest to the plane serves as its height.
    const PlaneAlong x(xy, xz, yy, yz, zz), y(yz, xy, zz, xz, xx), z(xz, yz, xx, xy, yy);
    // The determinant is largest where the points spread most across the other two axes. Points at
    // one height z have xz = yz = zz = 0, so only that of z can be above 0, and the normal is (0,
    // 0, 1). For y the other two are z and x, in this order: hence y.c goes with x and y.b with z.
    const z64f steepest = std::max({x.determinant, y.determinant, z.determinant});
    const z64f extent = xx + yy + zz;
    // Determinants are fourth powers of a length, as is the squared extent, so the limit doesn't
    // depend on the unit. Coinciding points end here too, as 0 > 0 is false.
    if (!(steepest > 1e-14 * extent * extent)) return 1; // on a line, as far as floats can tell
    *normal = normalized(x.determinant == steepest   ? zPoint3d64f{1, -x.b, -x.c}
                         : y.determinant == steepest ? zPoint3d64f{-y.c, 1, -y.b}
                                                     : zPoint3d64f{-z.b, -z.c, 1});
    return 1;
}

// ---- ellipses

namespace {

// In this part z is no coordinate but the point's weight. Points at or below this limit don't take
// part.
constexpr z32f smallestWeight = 0.0001f;

// The points that take part, moved to their centre and scaled to about 1.
struct WeightedPoints {
    // A view of the caller's points: weights that rejectOutliers clears are missing from the next
    // pass.
    Items<zPoint3d32f> items;
    zPoint64f centre = {};
    z64f scale = 1;
    z64s count = 0;

    explicit WeightedPoints(Items<zPoint3d32f> items_) : items(items_) {
        // The centre is the plain mean. It only serves the digits, so the weights needn't enter;
        // they count in the fit.
        for (const zPoint3d32f& p : items)
            if (p.z > smallestWeight) centre.x += p.x, centre.y += p.y, ++count;
        if (count == 0) return;
        centre = {centre.x / z64f(count), centre.y / z64f(count)};
        z64f squares = 0;
        // The scale is still 1 here, so these points are centred but not yet scaled. If all are
        // 100 from the centre, the scale becomes 100. If they coincide, it stays 1 and nothing is
        // divided by 0.
        each([&](zPoint64f p, z64f) { squares += p.x * p.x + p.y * p.y; });
        if (squares > 0) scale = std::sqrt(squares / z64f(count));
    }

    // Visitors get centred and scaled coordinates, so lengths and positions found from them have
    // to be converted back, as findSize does.
    template <class Visit> void each(Visit&& visit) const {
        for (const zPoint3d32f& p : items)
            if (p.z > smallestWeight) visit({(p.x - centre.x) / scale, (p.y - centre.y) / scale}, p.z);
    }
};

// Solves sum of x[i] terms[i] = value over the points, with their weights. terms(point, row) gives the value.
template <z32s n, class Terms> bool solve(const WeightedPoints& points, Terms&& terms, z64f (&solution)[n]) {
    LinearFit<n> fit;
    points.each([&](zPoint64f p, z64f weight) {
        z64f row[n];
        // Fills the row and returns the right-hand side in one call.
        const z64f value = terms(p, row);
        fit.add(row, value, weight);
    });
    return fit.solve(solution);
}

// The conic x^2 + B xy + C y^2 + ... = 0 through the points gives the axes' direction and the ratio of their
// coefficients.
bool findAxes(const WeightedPoints& points, z64f lowestRatio, z64f highestRatio, RvoFittedEllipse& ellipse) {
    z64f conic[5];
    const auto terms = [](zPoint64f p, z64f* row) {
        row[0] = p.x * p.y, row[1] = p.y * p.y, row[2] = p.x, row[3] = p.y, row[4] = 1;
        return -p.x * p.x;
    };
    if (!solve(points, terms, conic)) return false;
    // The coefficient of x^2 is fixed at 1, so that of y^2 must be positive for an ellipse.
    const z64f b = conic[0], c = conic[1];
    if (!(c > 0)) return false;
    // A circle has no direction: both arguments of the arc tangent would be mere noise around 0.
    const bool isCircle = std::abs(1 - c) < 1e-9 && std::abs(b) < 1e-9;
    const z64f angle = isCircle ? 0 : RvoGeomMath_Atan2(b, 1 - c) / 2;
    const z64f cosine = std::cos(angle), sine = std::sin(angle);
    // The coefficient of v^2 over that of u^2, once the axes are turned so that uv drops out. This
    // is the square of radiusA / radiusB: x^2 + 4 y^2 = 1 at angle 0 has ratio 4 and semi-axes 1
    // and 0.5. The limits therefore apply to the square as well: 5 allows axes of about 2.24 to 1.
    const z64f ratio = isCircle ? 1
                                : (sine * sine - b * sine * cosine + c * cosine * cosine) /
                                      (cosine * cosine + b * sine * cosine + c * sine * sine);
    if (!(ratio > lowestRatio && ratio < highestRatio)) return false;
    ellipse.angle = angle;
    ellipse.axisRatio = ratio;
    return true;
}

// Fits (u - U)^2 + ratio (v - V)^2 = R^2 in the ellipse's axes.
bool findSize(const WeightedPoints& points, RvoFittedEllipse& ellipse) {
    const z64f c = std::cos(ellipse.angle), s = std::sin(ellipse.angle), ratio = ellipse.axisRatio;
    z64f solution[3];
    // Multiplied out, the equation is linear in U, V and the constant R^2 - U^2 - ratio V^2, which
    // is the third unknown.
    const auto terms = [&](zPoint64f p, z64f* row) {
        const z64f u = p.x * c + p.y * s, v = p.y * c - p.x * s;
        row[0] = 2 * u, row[1] = 2 * ratio * v, row[2] = 1;
        return u * u + ratio * v * v;
    };
    if (!solve(points, terms, solution)) return false;
    // Recovers R^2 from that constant. With U = 3, V = 0 and R = 5 the constant is 16, and adding
    // 9 gives 25.
    const z64f u = solution[0], v = solution[1], square = solution[2] + u * u + ratio * v * v;
    if (!(square > 0)) return false;
    ellipse.radiusA = points.scale * std::sqrt(square);
    ellipse.radiusB = points.scale * std::sqrt(square / ratio);
    // Turns the centre back from the ellipse's axes, then undoes scale and shift. U and V below
    // are this final centre along those axes, from the original origin.
    ellipse.centerX = points.centre.x + points.scale * (c * u - s * v);
    ellipse.centerY = points.centre.y + points.scale * (s * u + c * v);
    ellipse.centerU = c * ellipse.centerX + s * ellipse.centerY;
    ellipse.centerV = c * ellipse.centerY - s * ellipse.centerX;
    return true;
}

bool findEllipse(Items<zPoint3d32f> items, z64f lowestRatio, z64f highestRatio, RvoFittedEllipse& ellipse) {
    const WeightedPoints points(items);
    // The conic has five unknowns, hence five points. findSize needs the angle and ratio that
    // findAxes stores, so the order matters.
    return points.count >= 5 && findAxes(points, lowestRatio, highestRatio, ellipse) &&
           findSize(points, ellipse);
}

// How far a point is off the ellipse, as a square: 0 on it, the smaller semi-axis squared at its centre.
struct Residual {
    z64f centerX, centerY, c, s, squareA, squareB;
    explicit Residual(const RvoFittedEllipse& e)
        : centerX(e.centerX),
          centerY(e.centerY),
          c(std::cos(e.angle)),
          s(std::sin(e.angle)),
          squareA(e.radiusA * e.radiusA),
          squareB(e.radiusB * e.radiusB) {}
    // With semi-axes 2 and 1 along x and y, the point (3, 0) from the centre gives (9 / 4 - 1) * 1
    // = 1.25.
    z64f operator()(zPoint3d32f p) const {
        const z64f x = p.x - centerX, y = p.y - centerY, u = x * c + y * s, v = y * c - x * s;
        return std::abs((u * u / squareA + v * v / squareB - 1) * std::min(squareA, squareB));
    }
};

// Each point that takes part counts alike, whatever its weight. It has to follow a successful
// findEllipse, which makes sure that count isn't 0.
void setResiduals(Items<zPoint3d32f> points, RvoFittedEllipse& ellipse) {
    const Residual residual(ellipse);
    z64f sum = 0, largest = 0;
    z64s count = 0;
    for (const zPoint3d32f& p : points) {
        if (!(p.z > smallestWeight)) continue;
        const z64f r = residual(p);
        sum += r;
        largest = std::max(largest, r);
        ++count;
    }
    ellipse.residualMean = std::sqrt(sum / z64f(count));
    ellipse.residualMaximum = std::sqrt(largest);
}

// Writes to the caller's points: a weight of 0 keeps the point out from then on. The factor
// applies to squares: with a mean of 0.5 and a factor of 1.6, points above 0.25 * 1.6 = 0.4 go.
void rejectOutliers(Items<zPoint3d32f> points, const RvoFittedEllipse& ellipse, z64f factor) {
    const Residual residual(ellipse);
    const z64f mean = ellipse.residualMean * ellipse.residualMean; // which is kept as a length
    for (zPoint3d32f& p : points)
        if (p.z > smallestWeight && residual(p) > mean * factor) p.z = 0;
}

void putLargerAxisFirst(RvoFittedEllipse& ellipse) {
    constexpr z64f half = std::numbers::pi / 2;
    if (ellipse.radiusB > ellipse.radiusA) {
        std::swap(ellipse.radiusA, ellipse.radiusB);
        ellipse.angle += half;
    }
    // An axis has no sense of direction, so half a turn changes nothing: 135 degrees become -45.
    if (ellipse.angle > half) ellipse.angle -= std::numbers::pi;
    if (ellipse.angle < -half) ellipse.angle += std::numbers::pi;
}

}

// A single fit, which leaves the points as they are and sets no residuals.
RvoFittedEllipse fitEllipse(Items<zPoint3d32f> points, z64f lowestRatio, z64f highestRatio) {
    RvoFittedEllipse ellipse;
    ellipse.isValid = findEllipse(points, lowestRatio, highestRatio, ellipse);
    if (ellipse.isValid) putLargerAxisFirst(ellipse);
    return ellipse;
}

RvoFittedEllipse RvoGeomMath_BestFitEllipse(zArray1* points, z32s passes, z32f rejectionFactor) {
    RvoFittedEllipse ellipse;
    const auto items = itemsOf<zPoint3d32f>(points);
    // Outliers go between passes, not after the last, so the residuals belong to the points that
    // made the result. One pass or fewer means one fit without rejection. A later pass that finds
    // no ellipse ends the whole fit without a valid result.
    for (z32s pass = 1;; ++pass) {
        if (!findEllipse(items, 0.2, 5, ellipse)) return ellipse;
        setResiduals(items, ellipse);
        if (pass >= passes) break;
        // The lower bound keeps a small factor from discarding points near the mean residual in
        // every pass.
        rejectOutliers(items, ellipse, std::max(rejectionFactor, 1.6f));
    }
    putLargerAxisFirst(ellipse);
    ellipse.isValid = 1;
    return ellipse;
}
