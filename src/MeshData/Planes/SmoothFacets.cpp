#include "MeshData/Planes/SmoothFacets.x.h"

#include "Utilities/Median.h"

namespace {

constexpr z32s passes = 5;
constexpr z32f everything = 1e6f;

// Fades out towards `reach`.
z32f weightOf(z32f turn, z32f reach) {
    const z32f rest = 1 - turn * turn / (reach * reach);
    return turn < reach ? rest * rest : 0;
}

}

zResult SmoothFacets::setUp(RvoJobQueue* queue, Items<zPoint3d32f> allVertices,
                            Items<RvoBcdFacet> allFacets) {
    vertices = allVertices;
    facets = allFacets;
    TRY(around.setUp(facets, z32s(vertices.count)));
    TRY(normals.allocate(facets.count));
    TRY(middles.allocate(facets.count));
    TRY(areas.allocate(facets.count));
    TRY(turns.allocate(facets.count));
    TRY(runInBands(queue, facets.count, [&](z64s i) {
        const RvoBcdFacet f = facets[i];
        if (!isValid(f, z32s(vertices.count))) return;
        const zPoint3d64f a = toDouble(vertices[f.a]), b = toDouble(vertices[f.b]),
                          c = toDouble(vertices[f.c]);
        const zPoint3d64f area = cross(b - a, c - a);
        const z32f size = z32f(lengthOf(area) / 2);
        if (!std::isfinite(size)) return;
        areas[i] = size;
        normals[i] = toFloat(normalized(area));
        middles[i] = toFloat(1 / 3. * (a + b + c));
    }));
    TRY(findNoise(queue));
    TRY(smoothNormals(queue));
    return smoothMiddles(queue);
}

zResult SmoothFacets::smoothNormals(RvoJobQueue* queue) {
    Buffer<zPoint3d32f> next;
    Buffer<z32f> samples;
    TRY(next.allocate(facets.count));
    TRY(samples.reserve(facets.count));
    for (z32s pass = 0; pass < passes; ++pass) {
        samples.clear();
        for (z64s i = 0; i < facets.count; ++i) {
            if (!(areas[i] > 0)) continue;
            const Items<const z32s> others = around.of(facets[i].a);
            const z32s other = others[others[0] == i && others.count > 1];
            if (const z32f turn = turnBetween(normals[i], normals[other]); turn >= 0)
                TRY(samples.append(turn));
        }
        constexpr z32f leastReach = 0.035f; // 2 degrees
        const z32f reach = isNoisy ? everything : std::max(6 * medianOf(samples), leastReach);
        TRY(runInBands(queue, facets.count, [&](z64s i) {
            if (!(areas[i] > 0)) return;
            const zPoint3d32f own = normals[i];
            zPoint3d32f sum = {};
            forEachNeighbour(i, [&](z32s neighbour) {
                const zPoint3d32f other = normals[neighbour];
                const z32f weight = weightOf(turnBetween(own, other), reach);
                sum = {sum.x + weight * other.x, sum.y + weight * other.y, sum.z + weight * other.z};
            });
            next[i] = toFloat(normalized(toDouble(sum)));
        }));
        std::swap(normals, next);
    }
    TRY(runInBands(queue, facets.count, [&](z64s i) {
        if (!(areas[i] > 0)) return;
        forEachNeighbour(i, [&](z32s neighbour) {
            const z32f turn = turnBetween(normals[i], normals[neighbour]);
            if (turn < sharp) turns[i] = std::max(turns[i], turn);
        });
    }));
    samples.clear();
    for (z64s i = 0; i < facets.count; ++i)
        if (areas[i] > 0) TRY(samples.append(turns[i]));
    usualTurn = medianOf(samples);
    return 1;
}

// Each middle moves along its normal, to the mean height of the neighbours: a third of the noise stays.
zResult SmoothFacets::smoothMiddles(RvoJobQueue* queue) {
    Buffer<zPoint3d32f> next;
    TRY(next.allocate(facets.count));
    const z32f reach = isNoisy ? everything : std::max(8 * usualTurn, 0.035f);
    TRY(runInBands(queue, facets.count, [&](z64s i) {
        if (!(areas[i] > 0)) return;
        const zPoint3d64f normal = toDouble(normals[i]), own = toDouble(middles[i]);
        z64f sum = 0, weights = 0;
        forEachNeighbour(i, [&](z32s neighbour) {
            const z64f weight = weightOf(turnBetween(normals[i], normals[neighbour]), reach);
            sum += weight * dot(normal, toDouble(middles[neighbour]) - own);
            weights += weight;
        });
        next[i] = toFloat(own + sum / weights * normal);
    }));
    std::swap(middles, next);
    return 1;
}

// How far vertices lie off the middles around them; the median leaves out edges.
zResult SmoothFacets::findNoise(RvoJobQueue* queue) {
    constexpr z32f unknown = -1;
    Buffer<z32f> values;
    TRY(values.allocate(vertices.count));
    TRY(runInBands(queue, vertices.count, [&](z64s i) {
        const zPoint3d64f own = toDouble(vertices[i]);
        zPoint3d64f sum = {}, normal = {};
        z64s uses = 0;
        for (const z32s facet : around.of(z32s(i))) {
            for (const auto corner : facetCorners) sum += toDouble(vertices[facets[facet].*corner]) - own;
            normal += toDouble(normals[facet]);
            ++uses;
        }
        const z64f distance = uses > 0 ? std::abs(dot(sum, normalized(normal))) / z64f(2 * uses) : unknown;
        values[i] = std::isfinite(distance) ? z32f(distance) : unknown;
    }));
    TRY(values.resize(std::remove(values.begin(), values.end(), unknown) - values.begin()));
    constexpr z64f ofSixNeighbours = 1.0801; // sqrt(1 + 1 / 6)
    noise = medianOf(values) * deviationFromMedian / ofSixNeighbours;
    values.clear();
    for (const z32f area : areas)
        if (area > 0) TRY(values.append(area));
    spacing = std::sqrt(2 * medianOf(values));
    isNoisy = noise > 0.13 * spacing;
    return 1;
}
