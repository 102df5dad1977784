// Phases of gratings, and how even the distortion of a map is.
//
// A phase jumps by a period wherever it is full, but its slope doesn't. So a form is fitted to the slopes,
// and tells how many periods belong to each pixel.
#include "Filtering/RvoPolynomMap.x.h"

#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomMath.h"

namespace {

constexpr z32s phaseOrder = 4;
constexpr z32s slopeTerms = polynomialTermsOf(phaseOrder - 1);

// The whole periods in a difference. What is left is half a period at most.
z64f periodsIn(z64f difference, z64f period) {
    const z64f periods = std::trunc(difference / period), rest = difference - periods * period;
    return periods + (rest > period / 2) - (rest < -period / 2);
}
z64f wrapped(z64f difference, z64f period) { return difference - periodsIn(difference, period) * period; }

// The slope of a T[i](x) T[j](y), as factors of such terms of the next lower order:
//     T[n]' = n (2 T[n-1] + 2 T[n-3] + ...), where T[0] counts once
struct Slopes {
    z64f x[slopeTerms] = {}, y[slopeTerms] = {};

    Slopes(z32s i, z32s j, z64f unitX, z64f unitY) {
        for (z32s k = i - 1; k >= 0; k -= 2) x[polynomialTerm(k, j)] = (k > 0 ? 2 : 1) * i * unitX;
        for (z32s k = j - 1; k >= 0; k -= 2) y[polynomialTerm(i, k)] = (k > 0 ? 2 : 1) * j * unitY;
    }
};

// Fits all but the constant.
zResult fitSlopes(RvoPolynomMap* map, zArray2* phase, const Map<z16s>& mask, RvoPolynomial* polynomial,
                  z64f period, z32s code) {
    PixelGrid grid = sampled(centredGrid(map, phase), map->step);
    grid.x0 = grid.y0 = 1;
    --grid.x1;
    --grid.y1;
    SurfaceFit slopes(phaseOrder - 1, 2);
    zResult status = 1;
    TRY(withComponent(phase, code, [&](const auto& values) {
        const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
            for (z64s i = 0; i < count; ++i) {
                const z64s item = row * mask.columns + column + i * grid.stepX;
                const auto slope = [&](z64s next) {
                    const z64f here = values.read(item);
                    return (wrapped(here - values.read(item - next), period) +
                            wrapped(values.read(item + next) - here, period)) /
                           2;
                };
                const z16s* const mark = mask.data + item;
                block.weight[i] = mark[0] && mark[-1] && mark[1] && mark[-mask.columns] && mark[mask.columns];
                block.values[0][i] = slope(1) / grid.scaleX;
                block.values[1][i] = slope(mask.columns) / grid.scaleY;
            }
        };
        status = slopes.sumGrid(map->queue, grid, load);
    }));
    TRY(status);

    // Positions count in half widths of the map, so that the equations don't depend on its size.
    const z64f widthX = slopes.scaleX().halfWidth(), widthY = slopes.scaleY().halfWidth();
    const z64f unit = std::max(widthX, widthY);
    constexpr z32s terms = polynomialTermsOf(phaseOrder) - 1;
    Buffer<Slopes> slopesOf;
    for (z32s degree = 1; degree <= phaseOrder; ++degree)
        for (z32s j = 0; j <= degree; ++j)
            TRY(slopesOf.append(Slopes(degree - j, j, unit / widthX, unit / widthY)));
    NormalEquations<terms> equations;
    equations.set(terms, slopes.weight(), [&](z32s r, z32s c) {
        z64f sum = 0;
        for (z32s a = 0; a < slopeTerms; ++a)
            for (z32s b = 0; b < slopeTerms; ++b)
                sum += (slopesOf[r].x[a] * slopesOf[c].x[b] + slopesOf[r].y[a] * slopesOf[c].y[b]) *
                       slopes.product(a, b);
        return sum;
    });
    TRY(RvoPolynomial_SetOrder(polynomial, phaseOrder));
    if (!equations.isDetermined(0)) return 0;
    z64f factors[terms + 1] = {}, coefficients[polynomialTerms];
    for (z32s t = 0; t < terms; ++t)
        for (z32s a = 0; a < slopeTerms; ++a)
            factors[t + 1] += unit * (slopesOf[t].x[a] * slopes.valueProduct(a, 0) +
                                      slopesOf[t].y[a] * slopes.valueProduct(a, 1));
    equations.solve(factors + 1);
    expandChebyshev(slopes.scaleX(), slopes.scaleY(), phaseOrder, factors, coefficients);
    coefficients[0] = 0;
    return RvoPolynomial_SetCoefficients(polynomial, coefficients);
}

// The valid pixel next to the centre, or the centre when there is none.
zPoint32s findAnchor(const Map<z16s>& mask) {
    const z64s centreX = mask.columns / 2, centreY = mask.rows / 2;
    z64s x = centreX, y = centreY, nearest = std::numeric_limits<z64s>::max();
    if (mask.at(centreY, centreX)) return {z32s(x), z32s(y)};
    for (z64s row = 0; row < mask.rows; ++row)
        for (z64s column = 0; column < mask.columns; ++column) {
            const z64s dx = column - centreX, dy = row - centreY, distance = dx * dx + dy * dy;
            if (!mask.at(row, column) || distance >= nearest) continue;
            nearest = distance;
            x = column;
            y = row;
        }
    return {z32s(x), z32s(y)};
}

}

zResult RvoPolynomMap_Derivative3orderMap(RvoPolynomMap* map, zArray2* phase, zArray2* mask,
                                          RvoPolynomial* polynomial, z32f period, z32s code) {
    CHECK(map, phase, polynomial);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!hasSizeOf(marks, phase) || marks.count() == 0 || !(period > 0)) return zFailure_BadArgument;
    TRY(fitSlopes(map, phase, marks, polynomial, period, code));

    // One pixel says which period the phase starts in, the mean of all the exact height of the form.
    const PixelGrid grid = sampled(centredGrid(map, phase), map->step);
    const zPoint32s anchor = findAnchor(marks);
    const z64f anchorPhase = RvoGeomCommon_Array2Value(phase, anchor.y, anchor.x, code);
    TRY(RvoPolynomial_SetOffset(
        polynomial, anchorPhase - RvoPolynomial_Value(polynomial, grid.x(anchor.x), grid.y(anchor.y))));
    struct Mean {
        z64f sum;
        z64s count;
    };
    Buffer<Mean> rows;
    TRY(rows.allocate(marks.rows));
    TRY(onPixels(map, grid, phase, code, polynomial, [&](const auto& values, z64s item, z64f p) {
        if (!marks.data[item]) return;
        Mean& row = rows[item / marks.columns];
        row.sum += wrapped(values.read(item) - p, period);
        ++row.count;
    }));
    Mean all = {};
    for (const Mean& row : rows) {
        all.sum += row.sum;
        all.count += row.count;
    }
    if (all.count == 0) return 0;
    TRY(RvoPolynomial_AddItem(polynomial, 0, all.sum / z64f(all.count)));
    return onPixels(map, grid, phase, code, polynomial, [&](const auto& values, z64s item, z64f p) {
        const z64f value = values.read(item);
        values.write(item, marks.data[item] ? z32f(value - periodsIn(value - p, period) * period) : 0);
    });
}

zResult RvoPolynomMap_DistortionSymmetry(RvoPolynomMap* map, zArray2* array, RvoPolynomial* polynomial,
                                         z64f* spread, z32s code) {
    CHECK(map, array, polynomial);
    if (!spread) return zFailure_BadArgument;
    *spread = 0;
    constexpr z32s sectorCount = 360;
    struct Sectors {
        z64f sums[sectorCount], counts[sectorCount];

        void operator+=(const Sectors& other) {
            for (z32s i = 0; i < sectorCount; ++i) {
                sums[i] += other.sums[i];
                counts[i] += other.counts[i];
            }
        }
    } sectors = {};
    const PixelGrid grid = sampled(squareGrid(map, array), map->step);
    const z64f size = z64f(std::min(grid.x1, grid.y1)) * map->xyScale;
    zResult status = 1;
    TRY(withComponent(array, code, [&](const auto& values) {
        status = sumInBands(map->queue, grid.rows(), sectors, [&](z64s begin, z64s end, Sectors& band) {
            for (z64s row = begin * grid.stepY; row < end * grid.stepY; row += grid.stepY) {
                const z64f y = grid.y(row);
                const PolynomialRow form(polynomial, y);
                for (z64s column = 0; column < grid.x1; column += grid.stepX) {
                    const z64f x = grid.x(column), radius = std::sqrt(x * x + y * y);
                    const z64s item = row * grid.x1 + column;
                    const z32f residual = z32f(values.read(item) - form(x));
                    values.write(item, residual);
                    if (!(radius > size * 0.05 && radius < size * 0.5)) continue;
                    const z32s sector = toInt32(RvoGeomMath_Atan2InDeg(y, x) + 360) % sectorCount;
                    band.sums[sector] += std::abs(residual);
                    ++band.counts[sector];
                }
            }
        });
    }));
    TRY(status);
    Extent means{10000, -10000};
    for (z32s i = 0; i < sectorCount; ++i)
        if (sectors.counts[i] > 0) means.add(sectors.sums[i] / sectors.counts[i]);
    *spread = std::max(means.high - means.low, 0.0);
    return 1;
}

// ---- the scale of a grating

namespace {

enum GrooveFlag : z8u { Rejected, Used, Excluded };

struct Grooves {
    Map<zPoint3d32f> points;
    Map<z8u> flags;

    // Calls work(point, flag) for the pixels of some columns.
    template <class Work> void onColumns(z64s begin, z64s end, Work&& work) const {
        for (z64s y = 0; y < points.rows; ++y)
            for (z64s x = begin; x < end; ++x) work(points.at(y, x), flags.at(y, x));
    }
    template <class Work> void onAll(Work&& work) const { onColumns(0, points.columns, work); }

    // The mean of the second component of the flagged pixels, and `factor` standard deviations around it.
    struct Band {
        z64f mean = 0, width = 0;
        bool isEmpty = true;

        bool holds(z32f value) const { return value >= mean - width && value <= mean + width; }
    };
    Band bandOf(GrooveFlag flag, z64s begin, z64s end, z64f factor) const {
        z64f sum = 0, squares = 0, count = 0;
        onColumns(begin, end, [&](zPoint3d32f point, z8u is) {
            if (is != flag) return;
            sum += point.y;
            ++count;
        });
        if (count == 0) return {};
        const z64f mean = sum / count;
        onColumns(begin, end, [&](zPoint3d32f point, z8u is) {
            if (is == flag) squares += (point.y - mean) * (point.y - mean);
        });
        return {mean, std::sqrt(squares / count) * factor, false};
    }
    Band plausibleBand(GrooveFlag flag) const {
        Band band = bandOf(flag, 0, points.columns, 3);
        band.width = std::min(band.width, std::abs(band.mean) / 2);
        return band;
    }

    // False when no pixel can be used.
    bool select() const {
        onAll([](zPoint3d32f, z8u& flag) { flag = flag ? Excluded : Rejected; });
        const Band first = plausibleBand(Rejected);
        if (first.isEmpty) return false;
        onAll([&](zPoint3d32f point, z8u& flag) {
            flag = flag == Rejected && first.holds(point.y) ? Used : Excluded;
        });
        const Band second = plausibleBand(Used);
        if (second.isEmpty) return false;
        onAll([&](zPoint3d32f point, z8u& flag) {
            if (flag == Used && !second.holds(point.y)) flag = Rejected;
        });
        // Column by column, with ever narrower bands. A rejected pixel can come back.
        for (const z64f factor : {3.0, 2.8, 2.6, 2.4, 2.2, 2.0})
            for (z64s x = 0; x < points.columns; ++x) {
                const Band band = bandOf(Used, x, x + 1, factor);
                onColumns(x, x + 1, [&](zPoint3d32f point, z8u& flag) {
                    if (flag != Excluded) flag = !band.isEmpty && band.holds(point.y) ? Used : Rejected;
                });
            }
        return true;
    }
};

}

zResult RvoPolynomMap_GroovePhaseScalingX(RvoPolynomMap* map, zArray2* points, zArray2* flags,
                                          RvoPolynomial* polynomial, z64f pitch, z64f* rejected) {
    CHECK(map, polynomial);
    const Grooves grooves = {mapOf<zPoint3d32f>(points), mapOf<z8u>(flags)};
    if (!rejected || !grooves.points || !hasSizeOf(grooves.flags, points)) return zFailure_BadArgument;
    *rejected = 0;
    if (!grooves.select()) return 0;
    z64f count = 0;
    grooves.onAll([&](zPoint3d32f, z8u flag) { count += flag == Rejected; });
    *rejected = 100 * count / z64f(grooves.points.count());

    constexpr z32s order = 3;
    const PixelGrid grid = squareGrid(map, points);
    const UnitScale scale(Extent{grid.x(0), grid.x(grid.x1 - 1)});
    LineSums sums = {};
    for (z64s x = 0; x < grid.x1; ++x) {
        const Chebyshev position(scale(grid.x(x)), 2 * order);
        grooves.onColumns(x, x + 1, [&](zPoint3d32f point, z8u flag) {
            if (flag == Used && point.y != 0) sums.add(position, order, 1, -std::abs(pitch) / point.y);
        });
    }
    z64f factors[order + 1], powers[highestOrder + 1][highestOrder + 1];
    if (!sums.solve(order, factors)) return 0;
    scale.expand(order, powers);
    TRY(RvoPolynomial_SetOrder(polynomial, order));
    TRY(RvoPolynomial_Zero(polynomial));
    for (z32s n = 0; n <= order; ++n)
        for (z32s i = 0; i <= n; ++i)
            TRY(RvoPolynomial_AddItem(polynomial, polynomialTerm(i, 0), factors[n] * powers[n][i]));
    return alongRows(map, grid, polynomial, [&](z64s y, const PolynomialRow& scaleAt) {
        for (z64s x = 0; x < grid.x1; ++x) {
            zPoint3d32f& point = grooves.points.at(y, x);
            const z64f factor = scaleAt(grid.x(x));
            point = {z32f(factor), point.z, z32f(factor * point.z)};
        }
    });
}
