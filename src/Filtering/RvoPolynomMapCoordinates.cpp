// Coordinate maps: from measured correspondences, and from other polynomials by sampling them on a grid.
#include "Filtering/RvoPolynomMap.x.h"

#include "Platform/Class.h"

#include <limits>

namespace {

// Fits x, y and perhaps z of the grid's pixels over the values that a pair of polynomials has there. Pixels
// count when their mask, if there is one, is valid.
struct Inversion {
    RvoPolynomial *x, *y;
    RvoPolynomial* z = nullptr;
    Map<z16s> mask = {};
};
// Swaps the roles of position and value: what the pair yields at a pixel becomes the sample's
// position, and the pixel's own coordinates become the values to fit. If pair.x is 2x, the pixel
// at x = 3 gives the value 3 at position 6, which leads to the inverse, 0.5x. The results are
// matched by order to values 0, 1 and 2, so they must be given as x, y, z; a shorter list fits
// just the first ones.
zResult invert(RvoPolynomMap* map, const PixelGrid& grid, const Inversion& pair,
               std::initializer_list<RvoPolynomial*> results) {
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        const z64f y = grid.y(row);
        // Along a row y is fixed, so each polynomial is reduced once to a form in x alone and
        // evaluated cheaply for the pixels.
        const PolynomialRow alongX(pair.x, y), alongY(pair.y, y), alongZ(pair.z, y);
        for (z64s i = 0; i < count; ++i) {
            const z64f x = grid.x(column + i * grid.stepX);
            block.x[i] = alongX(x);
            block.y[i] = alongY(x);
            block.values[0][i] = x;
            block.values[1][i] = y;
            block.weight[i] = 1;
        }
        if (pair.z)
            for (z64s i = 0; i < count; ++i) block.values[2][i] = alongZ(grid.x(column + i * grid.stepX));
        // Replaces the weight of 1 by 1 or 0. Unlike in fitValid, the size of a valid mark makes
        // no difference.
        if (pair.mask)
            for (z64s i = 0; i < count; ++i)
                block.weight[i] = map->isValid(pair.mask.at(row, column + i * grid.stepX));
    };
    SurfaceFit fit(map->order, z32s(results.size()));
    // The positions come from polynomials and don't lie on a regular grid, so the loader has to
    // fill block.x and block.y. Loaders for sumGrid leave these out.
    TRY(fit.sumScattered(map->queue, grid, load));
    return solveInto(fit, results);
}

// A list of samples as a single row.
PixelGrid listGrid(z64s count) { return {.x0 = 0, .y0 = 0, .x1 = count, .y1 = 1}; }

}

// ---- polynomials from polynomials

zResult RvoPolynomMap_ConvertPolynomialFunctions(RvoPolynomMap* map, zArray2* grid, RvoPolynomial* outX,
                                                 RvoPolynomial* outY, RvoPolynomial* x, RvoPolynomial* y) {
    CHECK(map, grid, x, y);
    map->output.set(nullptr, false);
    const z64f *px = RvoPolynomial_Coefficients(x), *py = RvoPolynomial_Coefficients(y);
    // A negative determinant of these coefficients means that the pair mirrors the plane. Scaling
    // y by -1 turns the sign: (1, 0) and (0, -1) give -1 before and 1 after. The caller's y stays
    // changed.
    if (px[1] * py[2] - px[2] * py[1] < 0) TRY(RvoPolynomial_ApplyScale(y, -1));
    PixelGrid pixels = sampled(squareGrid(map, grid), map->step);
    // Starts half a step in, so that samples sit in the middle of their cells: a step of 4 takes
    // pixels 2, 6, 10 and so on, a step of 1 still starts at 0.
    pixels.x0 = pixels.y0 = map->step / 2;
    return invert(map, pixels, {x, y}, {outX, outY});
}

// Re-expresses a polynomial in x and y as one in factor * u and factor * v, by sampling all three
// on a grid of the given size. The factor applies to the positions only: with polynomial 3x, u = x
// and factor 2, the pixel at x = 1 gives the value 3 at position 2, so the result is 1.5u.
zResult RvoPolynomMap_PolynFromPolynCoord(RvoPolynomMap* map, RvoPolynomial* out, RvoPolynomial* polynomial,
                                          RvoPolynomial* u, RvoPolynomial* v, z64f factor, z32s columns,
                                          z32s rows) {
    CHECK(map, polynomial, u, v);
    const PixelGrid grid = sampled(centredGrid(map, rows, columns, map->xyScale, map->xyScale), map->step);
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        const z64f y = grid.y(row);
        const PolynomialRow values(polynomial, y), alongU(u, y), alongV(v, y);
        for (z64s i = 0; i < count; ++i) {
            const z64f x = grid.x(column + i * grid.stepX);
            block.x[i] = factor * alongU(x);
            block.y[i] = factor * alongV(x);
            block.values[0][i] = values(x);
            block.weight[i] = 1;
        }
    };
    SurfaceFit fit(map->order);
    TRY(fit.sumScattered(map->queue, grid, load));
    return solveInto(fit, {out});
}

zResult RvoPolynomMap_ChangePolynCoordX(RvoPolynomMap* map, RvoPolynomial* out, RvoPolynomial* changedX,
                                        z32s columns, z32s rows) {
    CHECK(map, changedX);
    const PixelGrid grid = sampled(centredGrid(map, rows, columns, map->xyScale, map->xyScale), map->step);
    // Stands for y itself: order 1 with the coefficient 1 on the y term. Paired with changedX it
    // makes invert fit the old x over the changed x and an unchanged y.
    Owned<RvoPolynomial> sameY;
    TRY(RvoPolynomial_Construct(sameY.out(), nullptr));
    TRY(RvoPolynomial_SetOrder(sameY, 1));
    TRY(RvoPolynomial_AddItem(sameY, polynomialTerm(0, 1), 1));
    return invert(map, grid, {changedX, sameY}, {out});
}

zResult RvoPolynomMap_PolynMapFromZParaXY(RvoPolynomMap* map, zArray2* points, RvoPolynomial* outX,
                                          RvoPolynomial* outY, RvoPolynomial* x, RvoPolynomial* y) {
    CHECK(map, points, x, y);
    // Overwrites the map's step, and the 4 stays for later calls that sample by it. The points
    // give only the size of the grid; their values aren't read.
    map->step = 4;
    return invert(map, sampled(withinRange(map, centredGrid(map, points)), map->step), {x, y}, {outX, outY});
}

zResult RvoPolynomMap_ValidPolynXYZ(RvoPolynomMap* map, zArray2* mask, RvoPolynomial* outX,
                                    RvoPolynomial* outY, RvoPolynomial* outZ, RvoPolynomial* x,
                                    RvoPolynomial* y, RvoPolynomial* z) {
    CHECK(map, mask, x, y, z);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!marks) return zFailure_BadArgument;
    // Neither the step nor the range applies here, so each pixel with a valid mark takes part.
    return invert(map, offsetGrid(map, mask), {x, y, z, marks}, {outX, outY, outZ});
}

// ---- from correspondences

zResult RvoPolynomMap_PolynMapXY32s(RvoPolynomMap* map, RvoPolynomial* x, RvoPolynomial* y, zArray2* gridX,
                                    zArray2* gridY, const zPoint3d64f* scale, z64f factorY, z32s order) {
    CHECK(map);
    const Map<z32s> measuredX = mapOf<z32s>(gridX), measuredY = mapOf<z32s>(gridY);
    if (!scale || !measuredX || !hasSizeOf(measuredY, gridX)) return zFailure_BadArgument;
    // The order must be set before the SurfaceFit is built, because the fit takes it from the map
    // in its constructor. It stays set afterwards.
    TRY(RvoPolynomMap_SetOrder(map, order));
    const zPoint3d64f step = *scale;
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        for (z64s i = 0; i < count; ++i) {
            block.values[0][i] = measuredX.at(row, column + i) * step.z;
            block.values[1][i] = measuredY.at(row, column + i) * factorY;
            block.weight[i] = 1;
        }
    };
    SurfaceFit fit(map->order, 2);
    TRY(fit.sumGrid(map->queue, centredGrid(map, measuredX.rows, measuredX.columns, step.x, step.y), load));
    return solveInto(fit, {x, y});
}

// The reverse direction of RvoPolynomMap_PolynMapXY32s: measurements are the positions and node
// indices the values. The indices count from the first node, not from the centre, so column 3 with
// a scale.z of 2 gives 6.
zResult RvoPolynomMap_BackPolynMapXY32s(RvoPolynomMap* map, RvoPolynomial* x, RvoPolynomial* y,
                                        zArray2* gridX, zArray2* gridY, const zPoint3d64f* scale,
                                        z64f factorY, z32s order) {
    CHECK(map);
    const Map<z32s> measuredX = mapOf<z32s>(gridX), measuredY = mapOf<z32s>(gridY);
    if (!scale || !measuredX || !hasSizeOf(measuredY, gridX)) return zFailure_BadArgument;
    TRY(RvoPolynomMap_SetOrder(map, order));
    const zPoint3d64f step = *scale;
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        for (z64s i = 0; i < count; ++i) {
            block.x[i] = measuredX.at(row, column + i) * step.x;
            block.y[i] = measuredY.at(row, column + i) * step.y;
            block.values[0][i] = z64f(column + i) * step.z;
            block.values[1][i] = z64f(row) * factorY;
            block.weight[i] = 1;
        }
    };
    SurfaceFit fit(map->order, 2);
    // The grid only says which nodes to visit, as the loader works out the positions itself.
    TRY(fit.sumScattered(map->queue, centredGrid(map, gridX), load));
    return solveInto(fit, {x, y});
}

zResult RvoPolynomMap_PolynMapXYPoint32f(RvoPolynomMap* map, RvoPolynomial* x, RvoPolynomial* y,
                                         zArray1* targets, zArray1* sources, z32s order) {
    CHECK(map);
    const Items<zPoint32f> to = itemsOf<zPoint32f>(targets), from = itemsOf<zPoint32f>(sources);
    // Pairs are formed by index up to the number of targets; surplus sources are ignored.
    if (from.count < to.count) return zFailure_BadArgument;
    TRY(RvoPolynomMap_SetOrder(map, order));
    const auto load = [&](z64s, z64s first, z64s count, SampleBlock& block) {
        for (z64s i = 0; i < count; ++i) {
            block.x[i] = from[first + i].x;
            block.y[i] = from[first + i].y;
            block.values[0][i] = to[first + i].x;
            block.values[1][i] = to[first + i].y;
            block.weight[i] = 1;
        }
    };
    SurfaceFit fit(map->order, 2);
    TRY(fit.sumScattered(map->queue, listGrid(to.count), load));
    return solveInto(fit, {x, y});
}

zResult RvoPolynomMap_PolynFromGridPoints(RvoPolynomMap* map, zArray2* points, RvoPolynomial* x,
                                          RvoPolynomial* y, z64f originColumn, z64f originRow) {
    CHECK(map);
    const Map<zPoint64f> nodes = mapOf<zPoint64f>(points);
    if (!nodes) return zFailure_BadArgument;
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        // The marker is the most negative double, not min(), which is the smallest positive one. A
        // node with the marker in either coordinate gets weight 0.
        constexpr z64f missing = std::numeric_limits<z64f>::lowest();
        for (z64s i = 0; i < count; ++i) {
            const zPoint64f node = nodes.at(row, column + i);
            block.x[i] = node.x;
            block.y[i] = node.y;
            // Indices are relative to the given origin: column 12 with an originColumn of 10
            // becomes 2.
            block.values[0][i] = z64f(column + i) - originColumn;
            block.values[1][i] = z64f(row) - originRow;
            block.weight[i] = node.x != missing && node.y != missing;
        }
    };
    SurfaceFit fit(map->order, 2);
    TRY(fit.sumScattered(map->queue, centredGrid(map, points), load));
    return solveInto(fit, {x, y});
}

zResult RvoPolynomMap_PolynMapFromPoint3dXY(RvoPolynomMap* map, zArray2* points, RvoPolynomial* x,
                                            RvoPolynomial* y) {
    CHECK(map);
    const Map<zPoint3d32f> targets = mapOf<zPoint3d32f>(points);
    if (!targets) return zFailure_BadArgument;
    const PixelGrid grid = sampled(withinRange(map, centredGrid(map, points)), map->step);
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        for (z64s i = 0; i < count; ++i) {
            // `i` counts samples, not pixels, hence the factor stepX.
            const zPoint3d32f target = targets.at(row, column + i * grid.stepX);
            block.values[0][i] = target.x;
            block.values[1][i] = target.y;
            block.weight[i] = 1;
        }
    };
    SurfaceFit fit(map->order, 2);
    TRY(fit.sumGrid(map->queue, grid, load));
    return solveInto(fit, {x, y});
}

zResult RvoPolynomMap_BidirectionPolynMapFromXY(RvoPolynomMap* map, zArray2* points, RvoPolynomial* x,
                                                RvoPolynomial* y, RvoPolynomial* backX,
                                                RvoPolynomial* backY) {
    // The forward fit has to come first, since the backward one samples the x and y it produces.
    // It uses the step that the map has on entry, while the second fit sets 4, so a repeated call
    // runs both with 4.
    TRY(RvoPolynomMap_PolynMapFromPoint3dXY(map, points, x, y));
    return RvoPolynomMap_PolynMapFromZParaXY(map, points, backX, backY, x, y);
}

zResult RvoPolynomMap_Point3d16sXY(RvoPolynomMap* map, zArray2* points, zArray2* labels, z16s labelX,
                                   z16s labelY, const zPoint3d64f* spacing, const zPoint3d64f* offset,
                                   RvoPolynomial* x, RvoPolynomial* y) {
    CHECK(map);
    const Map<zPoint3d16s> values = mapOf<zPoint3d16s>(points);
    const Map<z16s> marks = mapOf<z16s>(labels);
    if (!spacing || !offset || !values || !hasSizeOf(marks, points)) return zFailure_BadArgument;
    PixelGrid grid = centredGrid(map, values.rows, values.columns, spacing->x, spacing->y);
    // The offset given by the caller places the grid; the map's own offset and scale play no part.
    grid.originX = offset->x;
    grid.originY = offset->y;
    const auto sumLabelled = [&](z16s label, SurfaceFit& fit) {
        return sumPixels(map, grid, values.columns, fit, [&](z64s item) {
            const zPoint3d16s point = values.data[item];
            // The measured value is point.y and its weight point.z, for both labels. A negative z
            // counts as 0, as does a pixel with another label.
            return Sample{z64f(point.y), marks.data[item] == label ? std::max<z64f>(point.z, 0) : 0};
        });
    };
    SurfaceFit fitX(map->order), fitY(map->order);
    TRY(sumLabelled(labelX, fitX));
    if (labelY != labelX) TRY(sumLabelled(labelY, fitY)); // what feeds x doesn't feed y

    TRY(RvoPolynomial_SetOrder(x, z16s(map->order)));
    TRY(RvoPolynomial_SetOrder(y, z16s(map->order)));
    z64f coefficientsX[polynomialTerms], coefficientsY[polynomialTerms];
    // Both fits are solved before any coefficients are written, so a failure in one doesn't leave
    // x updated and y not. The orders of both have already been set by then.
    if (!fitX.solve(0, coefficientsX) || !fitY.solve(0, coefficientsY)) return 0;
    TRY(RvoPolynomial_SetCoefficients(x, coefficientsX));
    return RvoPolynomial_SetCoefficients(y, coefficientsY);
}
