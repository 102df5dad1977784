#include "MeshData/Matching/RvoGeomBcdMatching.h"

#include "MeshData/Matching/RvoMeshParams.x.h"
#include "Platform/Numbers.h"
#include "Utilities/Drawing/TriangleFill.h"
#include "Utilities/Fits/RigidFit.h"

#include <algorithm>

DEFINE_SETTER(RvoGeomBcd, MatchParams, RvoMeshParams*, MatchParams);
zBool RvoGeomBcd_HasMatchParams(RvoGeomBcd* mesh) { return RvoGeomBcd_MatchParams(mesh) != nullptr; }
DEFINE_GETTER(RvoGeomBcd, MatchParams, RvoMeshParams*, MatchParams);

namespace {

constexpr z32s sideCount = 6; // two for each axis

z64f componentOf(zPoint3d64f v, z32s axis) { return axis == 0 ? v.x : axis == 1 ? v.y : v.z; }

// A map as points find their way into it. Its outermost pixels stay empty.
struct MapView {
    MapView(RvoMeshParams* params, z32s index)
        : view(RvoMeshParams_ViewTransform(params, index)),
          isLow(index % 2 != 0),
          isUsed(RvoMeshParams_ImageUsed(params, index) != 0) {
        heights = mapOf<z32f>(RvoMeshParams_HeightMapArray(params, index));
        indexes = mapOf<z32s>(RvoMeshParams_IndexMapArray(params, index));
        isUsed = isUsed && heights && indexes;
    }

    // Column and row, and the depth in mm.
    zPoint3d64f placeOf(zPoint3d64f point) const {
        const zPoint3d64f place = pointToInner(view, point);
        return {place.x + z64f(heights.columns / 2), place.y + z64f(heights.rows / 2), place.z};
    }
    // Of the pixel, or -1.
    z64s pixelAt(z32s x, z32s y) const {
        const bool isInside = x >= 1 && x <= heights.columns - 2 && y >= 1 && y <= heights.rows - 2;
        return isInside ? y * heights.columns + x : -1;
    }
    z64s pixelOf(zPoint3d64f place) const { return pixelAt(roundInt32(place.x), roundInt32(place.y)); }

    RvoTransform3D view;
    Map<z32f> heights;
    Map<z32s> indexes;
    bool isLow, isUsed;
};

// The one of an axis that a direction belongs to: at least this much of it has to go along the axis.
z32s sideOf(zPoint3d64f normal, z32s axis, z64f least) {
    const z64f along = componentOf(normal, axis);
    return along > least ? 2 * axis : along < -least ? 2 * axis + 1 : -1;
}

zResult copyFaces(RvoGeomBcd* mesh, MatchTemplateFaces& faces) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    TRY(faces.vertices.allocate(vertices.count));
    TRY(faces.normals.allocate(facets.count));
    std::copy(vertices.begin(), vertices.end(), faces.vertices.begin());
    for (z64s i = 0; i < facets.count; ++i) {
        const RvoBcdFacet f = facets[i];
        if (!isValid(f, z32s(vertices.count))) continue;
        const zPoint3d64f a = toDouble(vertices[f.a]);
        faces.normals[i] =
            toFloat(normalized(cross(toDouble(vertices[f.b]) - a, toDouble(vertices[f.c]) - a)));
    }
    faces.around = {};
    return faces.around.setUp(facets, z32s(vertices.count));
}

}

// ---- the template

zResult RvoGeomBcd_FillProjectionPoints(RvoGeomBcd* mesh) {
    CHECK(mesh);
    constexpr z64f leastFacing = 0.2; // cosine to the side's axis
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    TRY(copyFaces(mesh, params->faces));
    const Items<zPoint3d32f> vertices = verticesOf(mesh),
                             normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const z64s count = std::min(vertices.count, normals.count);
    z32s counts[RvoMeshParams::mostMaps] = {};
    const z64s sides = std::min(params->HeightMapCount, sideCount);
    TRY(runInBands(mesh->JobQueue, sides, [&](z64s index) {
        const z32s side = z32s(index);
        const MapView map(params, side);
        for (z64s i = 0; map.isUsed && i < count; ++i) {
            if (sideOf(toDouble(normals[i]), side / 2, leastFacing) != side) continue;
            const zPoint3d64f place = map.placeOf(toDouble(vertices[i]));
            const z64s pixel = map.pixelOf(place);
            if (pixel < 0) continue;
            ++counts[side];
            const z32f depth = z32f(place.z), there = map.heights.data[pixel];
            if (map.indexes.data[pixel] > 0 && !(map.isLow ? depth < there : depth > there)) continue;
            map.heights.data[pixel] = depth;
            map.indexes.data[pixel] = z32s(i);
        }
    }));
    TRY(RvoMeshParams_SetUsedJobCount(params, 1));
    TRY(RvoMeshParams_SetMapsIDCount(params, 0, counts));
    return RvoMeshParams_SetValidPointCount(params);
}

zResult RvoGeomBcd_DrawProjectionMaps(RvoGeomBcd* mesh, z32s index) {
    CHECK(mesh);
    constexpr z64f leastFacing = 0.1, level = 0.9999; // cosines to the side's axis
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    const MapView map(params, index);
    if (!map.isUsed) return 1;
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const Items<RvoBcdVertexRecord> places = itemsOf<RvoBcdVertexRecord>(mesh->VertexMap);
    for (z64s i = 0; i < vertices.count; ++i) {
        const zPoint3d32f place = toFloat(map.placeOf(toDouble(vertices[i])));
        places[i].X = place.x, places[i].Y = place.y, places[i].Z = place.z;
    }
    mesh->ViewWidth = z32s(map.heights.columns);
    mesh->ViewHeight = z32s(map.heights.rows);
    params->mapAt(index)->hasFacets = true;

    const auto isFacing = [&](const RvoBcdFacet& f, z64f least) {
        if (!isValid(f, z32s(vertices.count))) return false;
        const zPoint3d64f a = toDouble(vertices[f.a]);
        const zPoint3d64f area = cross(toDouble(vertices[f.b]) - a, toDouble(vertices[f.c]) - a);
        return dot(area, axisZ(map.view)) > least * lengthOf(area);
    };
    // Wide for webs that may pass between the pixels' centres. A slope of such strips would become higher.
    const auto marginOf = [&](const RvoBcdFacet& f) {
        const RvoBcdVertexRecord &a = places[f.a], &b = places[f.b], &c = places[f.c];
        const z32f bx = b.X - a.X, by = b.Y - a.Y, cx = c.X - a.X, cy = c.Y - a.Y,
                   width = std::max(std::abs(bx), std::abs(cx)),
                   height = std::max(std::abs(by), std::abs(cy)), length = std::max(width, height);
        if (length < 2 || std::abs(bx * cy - cx * by) >= length || !isFacing(f, level)) return exactFill;
        return width > height ? FillMargin{exactFill.x, 0.5} : FillMargin{0.5, exactFill.y};
    };
    const auto rowsOf = [&](z64s i) -> PixelRange {
        const RvoBcdFacet f = facets[i];
        if (!isFacing(f, leastFacing)) return {};
        return TriangleFill::rowsOf(places[f.a].Y, places[f.b].Y, places[f.c].Y, marginOf(f),
                                    z32s(map.heights.rows));
    };
    return drawInBands(
        mesh->JobQueue, facets.count, z32s(map.heights.rows), rowsOf, [&](z64s i, PixelRange rows) {
            const auto cornerAt = [&](z32s vertex) {
                return zPoint3d64f{places[vertex].X, places[vertex].Y, places[vertex].Z};
            };
            const zPoint3d64f a = cornerAt(facets[i].a), b = cornerAt(facets[i].b), c = cornerAt(facets[i].c);
            const TrianglePlanes::Plane plane = TrianglePlanes(a, b, c).plane(a.z, b.z, c.z);
            const auto [low, high] = std::minmax({a.z, b.z, c.z});
            TriangleFill(a, b, c, marginOf(facets[i]))
                .eachSpan(z32s(map.heights.columns), rows, [&](z32s y, z32s x, z32s end) {
                    for (z64s pixel = y * map.heights.columns + x; x < end; ++x, ++pixel) {
                        const z32f depth = z32f(std::clamp(plane.at(x, y), low, high));
                        if (map.indexes.data[pixel] != 0 && !(depth > map.heights.data[pixel])) continue;
                        map.heights.data[pixel] = depth;
                        map.indexes.data[pixel] = z32s(i);
                    }
                });
        });
}

// ---- pairs

namespace {

void drop(RvoBcdVertexRecord& pair) { pair.Value = 0, pair.State = -1; }
bool isPaired(const RvoBcdVertexRecord& pair) { return pair.State > 0; }

struct PairPoints {
    Items<zPoint3d32f> points, normals;
    Items<RvoBcdVertexRecord> pairs;
    z64s count;

    PairPoints(RvoGeomBcd* mesh, bool isBackup)
        : points(itemsOf<zPoint3d32f>(isBackup ? mesh->VertexBack : RvoGeomBcd_Vertex(mesh))),
          normals(itemsOf<zPoint3d32f>(isBackup ? mesh->VertexNormalBack : RvoGeomBcd_VertexNormal(mesh))),
          pairs(itemsOf<RvoBcdVertexRecord>(mesh->VertexMap)),
          count(std::min({isBackup ? z64s(mesh->BackupVertexCount) : z64s(mesh->Core->VertexCount),
                          points.count, normals.count, pairs.count})) {}
};

// Looks in the maps for what is across from a point.
class PairSearch {
public:
    explicit PairSearch(RvoMeshParams* params)
        : params_(params), maps_{{params, 0}, {params, 1}, {params, 2},
                                 {params, 3}, {params, 4}, {params, 5}} {}

    // By the faces around the vertex in the pixel. Maps of facets have none: they give heights.
    void findFace(zPoint3d64f point, zPoint3d64f normal, RvoBcdVertexRecord& pair) const {
        eachMap(normal, [&](const MapView& map, z32s side) {
            const zPoint3d64f place = map.placeOf(point);
            const z64s pixel = map.pixelOf(place);
            if (pixel < 0 || map.indexes.data[pixel] <= 0) return;
            const z32s vertex = map.indexes.data[pixel];
            const MatchTemplateFaces& faces = params_->faces;
            if (params_->maps[side].hasFacets || vertex >= faces.vertices.size())
                return keepNearer(pair, vertex, heightAbove(map, place, normal, pixel), normal);
            constexpr z64f leastAlike = 0.5; // cosine: beyond an edge, faces look elsewhere
            zPoint3d64f face = {};
            z64f best = leastAlike;
            for (const z32s facet : faces.around.of(vertex)) {
                const zPoint3d64f other = toDouble(faces.normals[facet]);
                if (dot(other, normal) >= best) best = dot(other, normal), face = other;
            }
            if (face.x != 0 || face.y != 0 || face.z != 0)
                keepNearer(pair, vertex, dot(face, point - toDouble(faces.vertices[vertex])), face);
        });
    }
    void findHeight(zPoint3d64f point, zPoint3d64f normal, RvoBcdVertexRecord& pair) const {
        eachMap(normal, [&](const MapView& map, z32s) {
            const zPoint3d64f place = map.placeOf(point);
            tryPixel(map, place, normal, map.pixelOf(place), pair);
        });
    }
    void findNextTo(zPoint3d64f point, zPoint3d64f normal, RvoBcdVertexRecord& pair) const {
        eachMap(normal, [&](const MapView& map, z32s) {
            const zPoint3d64f place = map.placeOf(point);
            const z64s pixel = map.pixelAt(toInt32(place.x), toInt32(place.y)), below = map.heights.columns;
            if (pixel < 0) return;
            for (const z64s next : {pixel + 1, pixel + below, pixel + below + 1})
                tryPixel(map, place, normal, next, pair);
        });
    }

private:
    template <class Use> void eachMap(zPoint3d64f normal, Use&& use) const {
        constexpr z64f leastFacing = 0.55; // cosine: below 1 / sqrt(3), so that each normal has a side
        for (z32s axis = 0; axis < 3; ++axis)
            if (const z32s side = sideOf(normal, axis, leastFacing); side >= 0 && maps_[side].isUsed)
                use(maps_[side], side);
    }
    static z64f heightAbove(const MapView& map, zPoint3d64f place, zPoint3d64f normal, z64s pixel) {
        return (place.z - map.heights.data[pixel]) * dot(axisZ(map.view), normal);
    }
    static void tryPixel(const MapView& map, zPoint3d64f place, zPoint3d64f normal, z64s pixel,
                         RvoBcdVertexRecord& pair) {
        if (pixel >= 0 && map.indexes.data[pixel] > 0)
            keepNearer(pair, map.indexes.data[pixel], heightAbove(map, place, normal, pixel), normal);
    }
    static void keepNearer(RvoBcdVertexRecord& pair, z32s vertex, z64f deviation, zPoint3d64f normal) {
        if (isPaired(pair) && !(std::abs(deviation) < std::abs(pair.Value))) return;
        pair = {z32f(deviation), z32f(normal.x), z32f(normal.y), z32f(normal.z), vertex};
    }

    RvoMeshParams* params_;
    MapView maps_[sideCount];
};

// Counts a pair. Those beyond the histogram are dropped.
void countPair(const RvoMeshParams& params, z32s* bins, RvoBcdVertexRecord& pair) {
    const z32s bin = roundInt32((pair.Value - params.histogramMin) / params.HistogramScale);
    if (bins && bin >= 0 && bin < params.HistogramCount)
        ++bins[bin];
    else
        drop(pair);
}

bool isWithinBand(const RvoMeshParams& params, const RvoBcdVertexRecord& pair) {
    return pair.Value >= params.HistogramTolMin && pair.Value <= params.HistogramTolMax;
}

// Calls work(begin, end, slot) for 32 slices, so that sums don't depend on the number of workers.
template <class Work> zResult runInSlots(RvoGeomBcd* mesh, z64s count, Work&& work) {
    TRY(RvoMeshParams_SetUsedJobCount(mesh->MatchParams, matchSlots));
    return runInSlices(mesh->JobQueue, mesh, count,
                       [&](z64s begin, z64s end, const RvoGeomBcdJobRecord& record) {
                           work(begin, end, z32s(&record - mesh->JobRecords));
                       });
}

}

zResult RvoGeomBcd_SetMachingPointPairs(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    const PairPoints all(mesh, true);
    const PairSearch search(params);
    TRY(runInSlots(mesh, all.count, [&](z64s begin, z64s end, z32s slot) {
        z64f squares = 0;
        z32s count = 0;
        for (z64s i = begin; i < end; ++i) {
            RvoBcdVertexRecord& pair = all.pairs[i];
            drop(pair);
            search.findFace(toDouble(all.points[i]), toDouble(all.normals[i]), pair);
            if (!isPaired(pair) || !(std::abs(pair.Value) < params->ToleranceMaximum)) {
                drop(pair);
                continue;
            }
            squares += pair.Value * pair.Value;
            ++count;
            countPair(*params, RvoMeshParams_HistogramPoint(params, slot), pair);
        }
        params->slots[slot].SumDev2 = squares;
        params->slots[slot].SumCount = count;
    }));
    TRY(RvoMeshParams_CalculateHistogramAfterID(params));
    const PairReach reach(*params);
    const z64f always = std::max(reach.first, reach.last);
    return runInBands(mesh->JobQueue, all.count, [&](z64s i) {
        RvoBcdVertexRecord& pair = all.pairs[i];
        if (isPaired(pair) && !isWithinBand(*params, pair) && std::abs(pair.Value) > always) drop(pair);
    });
}

zResult RvoGeomBcd_SearchDifferencePointPairs(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    TRY(RvoGeomBcd_InitViewPoint(mesh));
    const PairPoints all(mesh, false);
    const PairSearch search(params);
    TRY(runInSlots(mesh, all.count, [&](z64s begin, z64s end, z32s slot) {
        for (z64s i = begin; i < end; ++i) {
            RvoBcdVertexRecord& pair = all.pairs[i];
            const zPoint3d64f point = toDouble(all.points[i]), normal = toDouble(all.normals[i]);
            drop(pair);
            search.findHeight(point, normal, pair);
            if (!isPaired(pair)) continue;
            if (!isWithinBand(*params, pair)) search.findNextTo(point, normal, pair);
            countPair(*params, RvoMeshParams_HistogramPoint(params, slot), pair);
        }
    }));
    TRY(RvoMeshParams_CalculateHistogramAfterID(params));
    const Items<RvoBcdViewPoint> views = itemsOf<RvoBcdViewPoint>(mesh->ViewPoint);
    const z64f step = RvoGeomBcd_Scale(mesh).z;
    return runInBands(mesh->JobQueue, std::min(all.count, views.count), [&](z64s i) {
        RvoBcdVertexRecord& pair = all.pairs[i];
        const bool isWide =
            isPaired(pair) && pair.Value > params->HistogramTolMin2 && pair.Value < params->HistogramTolMax2;
        views[i].X = isWide ? pair.State : -1;
        if (isWide) views[i].Y = step > 0 ? roundInt32(pair.Value / step) : 0;
        if (isPaired(pair) && !isWithinBand(*params, pair)) drop(pair);
    });
}

zResult RvoGeomBcd_CopyDeviation32s(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    TRY(RvoGeomBcd_InitViewPoint(mesh));
    TRY(RvoGeomBcd_InitVertexCurvature(mesh));
    mesh->Params.DeviationContent = RvoBcdDeviation_Template;
    const Items<RvoBcdVertexRecord> pairs = itemsOf<RvoBcdVertexRecord>(mesh->VertexMap);
    const Items<RvoBcdViewPoint> views = itemsOf<RvoBcdViewPoint>(mesh->ViewPoint);
    const Items<z32f> values = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    const z64f step = RvoGeomBcd_Scale(mesh).z;
    const z64s all = std::min({z64s(mesh->Core->VertexCount), pairs.count, views.count, values.count});
    TRY(runInSlots(mesh, all, [&](z64s begin, z64s end, z32s slot) {
        z64f squares = 0;
        z32s count = 0;
        for (z64s i = begin; i < end; ++i) {
            const RvoBcdVertexRecord& pair = pairs[i];
            values[i] = pair.Value;
            views[i].Value = step > 0 ? roundInt32(pair.Value / step) : 0;
            views[i].State = pair.State;
            if (!isPaired(pair)) continue;
            squares += pair.Value * pair.Value;
            ++count;
        }
        params->slots[slot].SumDev2 = squares;
        params->slots[slot].SumCount = count;
    }));
    return RvoMeshParams_CalculateSumValuesAfterID(params, 2.6);
}

// ---- steps

zResult RvoGeomBcd_SolveMatchingZYXParams(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    if (!params->Success) return 1;
    const PairPoints all(mesh, true);
    const zPoint3d64f centre = params->centre();
    TRY(RvoMeshParams_ZeroMatrix(params));
    TRY(runInSlots(mesh, all.count, [&](z64s begin, z64s end, z32s index) {
        MatchSlot& slot = params->slots[index];
        slot.SumCount = 0;
        slot.SumDev2 = 0;
        for (z64s i = begin; i < end; ++i) {
            const RvoBcdVertexRecord& pair = all.pairs[i];
            if (!isPaired(pair)) continue;
            const zPoint3d64f n = {pair.X, pair.Y, pair.Z}, turn = cross(toDouble(all.points[i]) - centre, n);
            const z64f row[] = {turn.x, turn.y, turn.z, n.x, n.y, n.z};
            for (z32s r = 0; r < 6; ++r) {
                for (z32s c = r; c < 6; ++c) slot.matrix[6 * r + c] += row[r] * row[c];
                slot.vector[r] -= row[r] * pair.Value;
            }
            slot.SumDev2 += pair.Value * pair.Value;
            ++slot.SumCount;
        }
    }));
    return RvoMeshParams_CalculateImproveTransform(params);
}

namespace {

// In which the normals, each with its weight, hold a body least.
zPoint3d64f freeDirection(const zPoint3d64f (&sums)[3]) {
    z64f matrix[] = {sums[0].x, sums[0].y, sums[0].z, sums[1].x, sums[1].y,
                     sums[1].z, sums[2].x, sums[2].y, sums[2].z},
         vectors[9];
    if (RvoGeomMath_JacobiEigen(matrix, vectors, 1e-12, 3, 1000) != 1) return {};
    const z32s least = matrix[0] <= matrix[4] && matrix[0] <= matrix[8] ? 0 : matrix[4] <= matrix[8] ? 1 : 2;
    return {vectors[least], vectors[3 + least], vectors[6 + least]};
}

}

zResult RvoGeomBcd_SolveMatchingShiftParams(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    if (!params->Success) return 1;
    const PairPoints all(mesh, true);
    const z64f deviation = params->StdDeviation + 1e-6;
    const auto eachPair = [&](auto&& use) {
        for (z64s i = 0; i < all.count; ++i)
            if (const RvoBcdVertexRecord& pair = all.pairs[i]; isPaired(pair))
                use(zPoint3d64f{pair.X, pair.Y, pair.Z}, pair.Value, pair.Value / deviation);
    };
    zPoint3d64f sums[3] = {};
    eachPair([&](zPoint3d64f n, z64f, z64f rate) { // those that fit
        const z64f weight = std::pow(1 + 4 * rate * rate, -4);
        sums[0] += weight * n.x * n;
        sums[1] += weight * n.y * n;
        sums[2] += weight * n.z * n;
    });
    const zPoint3d64f free = freeDirection(sums);
    z64f sum = 0, squares = 0, weights = 0;
    eachPair([&](zPoint3d64f n, z64f value, z64f rate) { // those that don't, yet
        constexpr z64f farthest = 2.8; // deviations: what lies farther off is no part of the shift
        if (std::abs(rate) >= farthest) return;
        const z64f share = 4 * rate * rate / (1 + 4 * rate * rate), weight = share * share,
                   along = dot(n, free);
        sum += weight * value * along;
        squares += weight * along * along;
        weights += weight;
    });
    constexpr z64f leastHold = 0.001; // mean squared cosine: with less, noise alone would shift the part far
    const zPoint3d64f shift = squares > leastHold * weights ? -sum / squares * free : zPoint3d64f{};
    const RvoTransform3D motion = {1, 0, 0, shift.x, 0, 1, 0, shift.y, 0, 0, 1, shift.z};
    return RvoMeshParams_SetShiftImproveTransform(params, &motion);
}

zResult RvoGeomBcd_CheckMachingPointDisplacement(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    if (!params->Success) return 1;
    const PairPoints all(mesh, true);
    TRY(runInSlots(mesh, all.count, [&](z64s begin, z64s end, z32s index) {
        MatchSlot& slot = params->slots[index] = {};
        for (z64s i = begin; i < end; ++i) {
            RvoBcdVertexRecord& pair = all.pairs[i];
            if (!isPaired(pair) || !(std::abs(pair.Value) < params->Tolerance)) {
                pair.State = -1;
                continue;
            }
            const zPoint3d64f point = toDouble(all.points[i]),
                              way = pair.Value * zPoint3d64f{pair.X, pair.Y, pair.Z};
            const zPoint3d32f target = toFloat(point - way);
            pair.X = target.x, pair.Y = target.y, pair.Z = target.z;
            slot.SumCenter += point;
            slot.SumDelta += way;
            slot.SumWeight += {1, 1, 1};
            ++slot.SumCount;
        }
    }));
    return RvoMeshParams_CalculateSumDisplacementAfterID(params);
}

zResult RvoGeomBcd_SolveImprovmentMatrix(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoMeshParams* const params = mesh->MatchParams;
    if (!params) return 0;
    if (!params->Success) return 1;
    const PairPoints all(mesh, true);
    Buffer<zPoint3d64f> targets, points;
    for (z64s i = 0; i < all.count; ++i) {
        const RvoBcdVertexRecord& pair = all.pairs[i];
        if (!isPaired(pair)) continue;
        TRY(targets.append({pair.X, pair.Y, pair.Z}));
        TRY(points.append(toDouble(all.points[i])));
    }
    params->Success = points.size() >= 3 &&
                      fitRigid(&params->ImproveTransform, points.data(), targets.data(), points.size()) == 1;
    return 1;
}
