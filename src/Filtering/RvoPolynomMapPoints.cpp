// Fits over lists and maps of points.
#include "Filtering/RvoPolynomMap.x.h"

#include "Platform/Class.h"

namespace {

bool isComplete(zPoint3d32f point) {
    return point.x != missingValue<z32f> && point.y != missingValue<z32f> && point.z != missingValue<z32f>;
}

// load(i, block, slot) writes sample i of `count`.
template <class Load>
zResult fitList(RvoPolynomMap* map, z32s order, z64s count, RvoPolynomial* polynomial, Load&& load) {
    SurfaceFit fit(order);
    const PixelGrid list = {.x0 = 0, .y0 = 0, .x1 = count, .y1 = 1};
    TRY(fit.sumScattered(map->queue, list, [&](z64s, z64s first, z64s samples, SampleBlock& block) {
        for (z64s i = 0; i < samples; ++i) load(first + i, block, i);
    }));
    return solveInto(fit, {polynomial});
}

zResult fitPoints(RvoPolynomMap* map, z32s order, const Items<zPoint3d32f>& points,
                  RvoPolynomial* polynomial) {
    return fitList(map, order, points.count, polynomial, [&](z64s item, SampleBlock& block, z64s slot) {
        const zPoint3d32f point = points[item];
        block.x[slot] = point.x;
        block.y[slot] = point.y;
        block.values[0][slot] = point.z;
        block.weight[slot] = isComplete(point);
    });
}

}

zResult RvoPolynomMap_PolynArray1Point3D(RvoPolynomMap* map, zArray1* points, RvoPolynomial* polynomial,
                                         z32s planeFirst) {
    CHECK(map, polynomial);
    const Items<zPoint3d32f> list = itemsOf<zPoint3d32f>(points);
    if (planeFirst) {
        TRY(fitPoints(map, 1, list, polynomial));
        for (zPoint3d32f& point : list)
            if (isComplete(point)) point.z -= z32f(RvoPolynomial_Value(polynomial, point.x, point.y));
    }
    return fitPoints(map, map->order, list, polynomial);
}

zResult RvoPolynomMap_PolynWeightedPoint3D(RvoPolynomMap* map, zArray2* points, RvoPolynomial* polynomial) {
    CHECK(map);
    const Map<zPoint3d32f> pixels = mapOf<zPoint3d32f>(points);
    if (!pixels) return zFailure_BadArgument;
    const PixelGrid grid = squareGrid(map, points);
    SurfaceFit fit(map->order);
    TRY(sumPixels(map, sampled(grid, map->step), pixels.columns, fit, [&](z64s item) {
        const zPoint3d32f point = pixels.data[item];
        return Sample{point.z, point.y > 0 ? point.y : 0};
    }));
    TRY(solveInto(fit, {polynomial}));
    return alongRows(map, grid, polynomial, [&](z64s y, const PolynomialRow& form) {
        for (z64s x = 0; x < pixels.columns; ++x) pixels.at(y, x).z = z32f(form(grid.x(x)));
    });
}

// Points that were made from fewer lines than the map has repeat their value from pixel to pixel. Their
// weights are put together on the line that is fitted.
zResult RvoPolynomMap_PolynWeightedValidPoint3D(RvoPolynomMap* map, zArray2* points, zArray2* mask,
                                                RvoPolynomial* polynomial, z8u bits, z32s isX) {
    CHECK(map);
    const Map<zPoint3d32f> pixels = mapOf<zPoint3d32f>(points);
    const Map<z8u> marks = mapOf<z8u>(mask);
    if (!pixels || !hasSizeOf(marks, points)) return zFailure_BadArgument;
    PixelGrid grid = squareGrid(map, points);
    (isX ? grid.y0 : grid.x0) = 1;
    (isX ? grid.y1 : grid.x1) -= 1;
    (isX ? grid.stepY : grid.stepX) = 3;
    const auto sumCoordinate = [&](z32f zPoint3d32f::*coordinate, z64s neighbour, SurfaceFit& fit) {
        return sumPixels(map, grid, pixels.columns, fit, [&](z64s item) {
            const zPoint3d32f* const point = pixels.data + item;
            if (!(marks.data[item] & bits)) return Sample{0, 0};
            z64f weight = point->z;
            for (const zPoint3d32f* next : {point - neighbour, point + neighbour})
                if (next->*coordinate == point->*coordinate) weight += next->z;
            return Sample{point->*coordinate, weight * weight};
        });
    };
    SurfaceFit fit(map->order);
    TRY(isX ? sumCoordinate(&zPoint3d32f::x, pixels.columns, fit) : sumCoordinate(&zPoint3d32f::y, 1, fit));
    return solveInto(fit, {polynomial});
}

zResult RvoPolynomMap_Deformation(RvoPolynomMap* map, zArray1* samples, RvoPolynomial* x, RvoPolynomial* y,
                                  RvoPolynomial* z) {
    CHECK(map);
    const Items<RvoDeformationSample> list = itemsOf<RvoDeformationSample>(samples);
    struct Component {
        RvoPolynomial* polynomial;
        z64f RvoDeformationSample::*deviation;
    };
    for (const Component& component :
         {Component{x, &RvoDeformationSample::deviationX}, Component{y, &RvoDeformationSample::deviationY},
          Component{z, &RvoDeformationSample::deviationZ}}) {
        const z32s order = RvoPolynomial_Order(component.polynomial);
        if (order < 1) continue;
        TRY(RvoPolynomMap_SetOrder(map, order));
        TRY(fitList(map, order, list.count, component.polynomial,
                    [&](z64s item, SampleBlock& block, z64s slot) {
                        const RvoDeformationSample& sample = list[item];
                        block.x[slot] = sample.x;
                        block.y[slot] = sample.y;
                        block.values[0][slot] = sample.*component.deviation;
                        block.weight[slot] = sample.isUsed != 0;
                    }));
    }
    return 1;
}
