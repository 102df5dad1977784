// A block of four neighbouring points a b / d e gives two facets, split along its shorter diagonal, or one
// when only three of them have a vertex of their own. All facets run the same way round.
#include "MeshData/HeightMaps/RvoBcdPointCloud.h"

#include "MeshData/Repair/RvoGeomBcdSmooth.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Class.h"

#include "Platform/Numbers.h"
#include "Utilities/Maps/NoHeight.h"

namespace {

constexpr z32s noVertex = -1, noPoint = -2;
constexpr z32s fewestVertices = 11;

// ---- the vertices' numbers

// Every empty cell takes the vertex of a neighbour that has one: those of its row first.
void widen(Map<z32s> index) {
    const auto fill = [](z32s& empty, z32s neighbour) {
        if (empty < 0) empty = neighbour;
    };
    for (z64s r = 0; r < index.rows; ++r) {
        z32s* const row = index.row(r);
        for (z64s c = 1; c < index.columns; ++c) fill(row[c - 1], row[c]);
        for (z64s c = index.columns - 2; c >= 0; --c) fill(row[c + 1], row[c]);
    }
    for (z64s r = 1; r < index.rows; ++r)
        for (z64s c = 0; c < index.columns; ++c) fill(index.at(r - 1, c), index.at(r, c));
    for (z64s r = index.rows - 2; r >= 0; --r)
        for (z64s c = 0; c < index.columns; ++c) fill(index.at(r + 1, c), index.at(r, c));
}

// ---- facets

// Hands each block to quad(r, c) or to triangle(r, c, facet, cells), whose cells are numbered a, b, d, e.
template <class Quad, class Triangle>
void eachBlock(Map<z32s> index, z32s vertexCount, Quad&& quad, Triangle&& triangle) {
    constexpr z32s triangles[4][3] = {{0, 3, 1}, {0, 2, 3}, {0, 2, 1}, {1, 2, 3}};
    for (z64s r = 0; r + 1 < index.rows; ++r) {
        const z32s *upper = index.row(r), *lower = index.row(r + 1);
        for (z64s c = 0; c + 1 < index.columns; ++c) {
            const z32s block[4] = {upper[c], upper[c + 1], lower[c], lower[c + 1]};
            const auto facetOf = [&](const z32s(&cells)[3]) {
                return RvoBcdFacet{block[cells[0]], block[cells[1]], block[cells[2]]};
            };
            const bool isWhole = isValid(facetOf(triangles[0]), vertexCount) &&
                                 isValid(facetOf(triangles[1]), vertexCount) && block[1] != block[2];
            if (isWhole) {
                quad(r, c, block);
                continue;
            }
            for (const auto& cells : triangles)
                if (isValid(facetOf(cells), vertexCount)) {
                    triangle(r, c, facetOf(cells), cells);
                    break;
                }
        }
    }
}

// Adds facets to a mesh that has room for them.
class FacetBuilder {
public:
    FacetBuilder(RvoGeomBcd* mesh, z32f maxEdge)
        : vertices_(itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)).data),
          facets_(itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data),
          normals_(itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh)).data),
          maxEdge_(maxEdge) {}

    // `records` may be null: facets without deviations.
    void add(RvoBcdFacet facet, RvoBcdFacetDev* records, z32s deviation) {
        const zPoint3d32f p0 = vertices_[facet.a], p1 = vertices_[facet.b], p2 = vertices_[facet.c];
        if (!isNear(p0, p1) || !isNear(p0, p2) || !isNear(p1, p2)) return;
        const zPoint3d64f area = cross(toDouble(p1) - toDouble(p0), toDouble(p2) - toDouble(p0));
        const z64f length = lengthOf(area);
        if (!(length > 0)) return;
        facets_[count_] = facet;
        normals_[count_] = toFloat(1 / length * area);
        if (records) records[count_] = {deviation, RvoBcdFlag_HasDeviation, 0, z32f(length)};
        ++count_;
    }
    void addQuad(const z32s (&block)[4], RvoBcdFacetDev* records, z32s deviation) {
        const auto [a, b, d, e] = block;
        const bool isSplitFromA = distance(a, e) <= distance(b, d);
        add(isSplitFromA ? RvoBcdFacet{a, e, b} : RvoBcdFacet{a, d, b}, records, deviation);
        add(isSplitFromA ? RvoBcdFacet{a, d, e} : RvoBcdFacet{b, d, e}, records, deviation);
    }
    z32s count() const { return count_; }

private:
    bool isNear(zPoint3d32f p, zPoint3d32f q) const {
        return std::abs(q.x - p.x) < maxEdge_ && std::abs(q.y - p.y) < maxEdge_ &&
               std::abs(q.z - p.z) < maxEdge_;
    }
    z32f distance(z32s from, z32s to) const { // squared
        const zPoint3d32f p = vertices_[from], q = vertices_[to];
        const z32f x = q.x - p.x, y = q.y - p.y, z = q.z - p.z;
        return x * x + y * y + z * z;
    }

    const zPoint3d32f* vertices_;
    RvoBcdFacet* facets_;
    zPoint3d32f* normals_;
    z32f maxEdge_;
    z32s count_ = 0;
};

// The mean of a map over some cells of a block, in steps of the mesh. Maps of a full turn are repeated.
class Deviations {
public:
    Deviations(const zArray2* map, z32f step) : map_(mapOf<z32f>(map)), step_(step) {}

    template <z64u count> z32s mean(z64s r, z64s c, const z32s (&cells)[count]) const {
        if (map_.count() == 0) return 0;
        z32f sum = 0;
        for (const z32s cell : cells)
            sum += map_.at(std::min(r + cell / 2, map_.rows - 1), (c + cell % 2) % map_.columns);
        return roundInt32(sum / z32f(count) / step_);
    }

private:
    Map<z32f> map_;
    z32f step_;
};

// Widens the map of the vertices' numbers and makes the facets from it.
zResult buildFacets(RvoGeomBcd* mesh, Map<z32s> index, z32s passes, const zArray2* deviationMap) {
    for (z32s pass = 0; pass < passes; ++pass) widen(index);
    const z32s vertexCount = RvoGeomBcd_VertexCount(mesh);
    z64s count = 0;
    eachBlock(
        index, vertexCount, [&](auto&&...) { count += 2; }, [&](auto&&...) { ++count; });
    if (count > std::numeric_limits<z32s>::max() - 2) return zFailure_BadArgument;
    mesh->Params.facetCount = z32s(count) + 2;
    TRY(RvoGeomBcd_InitFacetArrays(mesh));
    TRY(RvoGeomBcd_InitFacetNormal(mesh));
    mesh->FacetNormalState = 0;
    mesh->Params.DataInitMode |= RvoBcdContent_FacetNormals;

    RvoBcdFacetDev* records = nullptr;
    if (deviationMap) {
        TRY(zArray1_Zero(RvoGeomBcd_FacetDev(mesh)));
        records = itemsOf<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh)).data;
    }
    const Deviations deviations(deviationMap, mesh->Params.DigResolution);
    const z32f scale = mesh->Params.LateralScale;
    FacetBuilder builder(mesh, std::clamp(mesh->GridEdgeLimit, 25 * scale, 2500 * scale));
    eachBlock(
        index, vertexCount,
        [&](z64s r, z64s c, const z32s(&block)[4]) {
            builder.addQuad(block, records, deviations.mean(r, c, {0, 1, 2, 3}));
        },
        [&](z64s r, z64s c, RvoBcdFacet facet, const z32s(&cells)[3]) {
            builder.add(facet, records, deviations.mean(r, c, cells));
        });
    return RvoGeomBcd_SetFacetCount(mesh, builder.count());
}

// Vertices that several cells share keep the grey value of the last one.
zResult colourVertices(RvoGeomBcd* mesh, Map<z32s> index, const z8u* intensity) {
    if (!intensity || !(mesh->Params.DataInitMode & RvoBcdContent_VertexColours)) return 1;
    TRY(RvoGeomBcd_InitVertexTexture(mesh, mesh->Params.TextureMode));
    const Items<zRgb> colours = inUse<zRgb>(RvoGeomBcd_VertexTexture(mesh), mesh->Core->VertexCount);
    for (z64s i = 0; i < index.count(); ++i) {
        const z32s vertex = index.data[i];
        if (vertex < 0 || vertex >= colours.count) continue;
        colours[vertex] = {intensity[i], intensity[i], intensity[i], colours[vertex].unused};
    }
    return 1;
}

zResult smooth(RvoGeomBcd* mesh) { return RvoGeomBcd_SmoothFast(mesh, 2, 0.75, 0); }

// ---- grids of 16-bit points

bool isMeasured(zPoint3d16s p) { return p.x != noHeight && p.y != noHeight && p.z != noHeight; }

void startGrid(RvoGeomBcd* mesh, z32s columns, z32s rows, z64f lateralScale, z64f scaleX, z64f scaleY,
               z64f unit) {
    RvoGeomBcdSettings& settings = mesh->Params;
    settings.fieldSize = {columns, rows};
    settings.ImageSizeX = columns;
    settings.ImageSizeY = rows;
    settings.vertexCount = settings.facetCount = 0;
    settings.DataInitMode = 0;
    settings.DigResolution = z32f(unit / 5);
    settings.LateralScale = z32f(lateralScale);
    settings.scale = {z32f(scaleX), z32f(scaleY), settings.DigResolution};
}

// Empty vertices for those that the map has numbered. 0 when they are too few.
zResult makeVertices(RvoGeomBcd* mesh, z32s count) {
    mesh->Params.vertexCount = count;
    if (count < fewestVertices) return 0;
    TRY(RvoGeomBcd_InitVertexArray(mesh));
    TRY(zArray1_Zero(RvoGeomBcd_Vertex(mesh)));
    return RvoGeomBcd_SetVertexCount(mesh, count);
}

// Every `stepY`-th row from `first` on, and of each every `stepX`-th column, up to as far from the other
// ends.
struct Sampling {
    z64s first, stepX, stepY;

    template <class Use> void each(Map<z32s> index, Use&& use) const {
        for (z64s r = first; r < index.rows - first; r += stepY)
            for (z64s c = first; c < index.columns - first; c += stepX) use(r, c, index.at(r, c));
    }
};

// Which of the point's coordinates a vertex gets, and with which sign.
struct Orientation {
    z16s zPoint3d16s::*x;
    z16s zPoint3d16s::*y;
    z32s signX, signY, signZ;
};
constexpr Orientation orientations[] = {
    {&zPoint3d16s::x, &zPoint3d16s::y, 1, 1, -1},  {&zPoint3d16s::x, &zPoint3d16s::y, 1, -1, 1},
    {&zPoint3d16s::x, &zPoint3d16s::y, -1, 1, 1},  {&zPoint3d16s::x, &zPoint3d16s::y, -1, -1, -1},
    {&zPoint3d16s::y, &zPoint3d16s::x, 1, 1, 1},   {&zPoint3d16s::y, &zPoint3d16s::x, 1, -1, -1},
    {&zPoint3d16s::y, &zPoint3d16s::x, -1, 1, -1}, {&zPoint3d16s::y, &zPoint3d16s::x, -1, -1, 1},
};

zResult verticesFromArray(RvoGeomBcd* mesh, Map<zPoint3d16s> points, Map<z32s> index, z64f unit,
                          z32s orientation) {
    constexpr Sampling sampling = {1, 2, 2};
    const Orientation& o = orientations[orientation >= 0 && orientation < 8 ? orientation : 1];
    z32s count = 0;
    std::fill_n(index.data, index.count(), noVertex);
    sampling.each(index, [&](z64s r, z64s c, z32s& vertex) {
        if (isMeasured(points.at(r, c))) vertex = count++;
    });
    TRY(makeVertices(mesh, count));
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    sampling.each(index, [&](z64s r, z64s c, z32s vertex) {
        const zPoint3d16s p = points.at(r, c);
        if (vertex >= 0)
            vertices[vertex] = toFloat(
                unit * zPoint3d64f{z64f(o.signX * p.*o.x), z64f(o.signY * p.*o.y), z64f(o.signZ * p.z)});
    });
    return 1;
}

// How many points around a cell exceed half of its neighbourhood, from a table of sums.
class Density {
public:
    static constexpr z64s radius = 8, side = 2 * radius + 1;

    zResult prepare(Map<z32s> index, z32s level) {
        columns_ = index.columns + 1;
        threshold_ = side * side / 2 + side * level;
        TRY(sums_.allocate(columns_ * (index.rows + 1)));
        for (z64s r = 0; r < index.rows; ++r) {
            z32s inRow = 0;
            for (z64s c = 0; c < index.columns; ++c) {
                inRow += index.at(r, c) != noPoint;
                sums_[(r + 1) * columns_ + c + 1] = sums_[r * columns_ + c + 1] + inRow;
            }
        }
        return 1;
    }
    z32s points() const { return sums_[sums_.size() - 1]; }
    z64s excess(z64s r, z64s c) const {
        const z32s *above = &sums_[(r - radius) * columns_ + c], *below = above + side * columns_;
        return below[radius + 1] - below[-radius] - above[radius + 1] + above[-radius] - threshold_;
    }

private:
    Buffer<z32s> sums_;
    z64s columns_ = 0;
    z64s threshold_ = 0;
};

struct PointWindow {
    const zPoint3d16s* points; // the first one
    z64s stride;
    zPoint3d64f scale, offset;

    zPoint3d16s at(z64s r, z64s c) const { return points[r * stride + c]; }
};

zResult verticesFromWindow(RvoGeomBcd* mesh, const PointWindow& window, Map<z32s> index, z32s stepNumerator,
                           bool reduce, z32s densityLevel) {
    for (z64s r = 0; r < index.rows; ++r)
        for (z64s c = 0; c < index.columns; ++c)
            index.at(r, c) = isMeasured(window.at(r, c)) ? noVertex : noPoint;
    Density density;
    TRY(density.prepare(index, densityLevel));

    Sampling sampling = {Density::radius + 1, 1, 1};
    if (reduce && density.points() > 0) {
        const z64f ratio = std::sqrt(std::abs(z64f(mesh->Params.scale.y) / mesh->Params.scale.x));
        const z64f step = z64f(stepNumerator) / density.points();
        sampling.stepX = std::max(roundInt32(step * ratio), 1);
        sampling.stepY = std::max(roundInt32(step / ratio), 1);
    }
    z32s count = 0;
    sampling.each(index, [&](z64s r, z64s c, z32s& vertex) {
        if (vertex == noVertex && density.excess(r, c) > 0) vertex = count++;
    });
    TRY(makeVertices(mesh, count));
    TRY(RvoGeomBcd_InitViewPoint(mesh));
    TRY(zArray1_Zero(mesh->ViewPoint));
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const Items<RvoBcdViewPoint> records = itemsOf<RvoBcdViewPoint>(mesh->ViewPoint.get());
    sampling.each(index, [&](z64s r, z64s c, z32s vertex) {
        if (vertex < 0) return;
        const zPoint3d16s p = window.at(r, c);
        vertices[vertex] = toFloat(
            zPoint3d64f{p.x * window.scale.x, -p.y * window.scale.y, p.z * window.scale.z} + window.offset);
        records[vertex].State = z32s(density.excess(r, c));
    });
    return RvoGeomBcd_SetStepXY(mesh, z32s(sampling.stepX), z32s(sampling.stepY));
}

}

zResult RvoGeomBcd_PolygonizeFromPoint3d32f(RvoGeomBcd* mesh, zArray2* points, zArray2* indexMap,
                                            const z8u* intensity, zArray2* deviationMap, z32s gapFill) {
    CHECK(mesh);
    const Items<zPoint3d32f> from = itemsOf<zPoint3d32f>(points);
    const Map<z32s> index = mapOf<z32s>(indexMap);
    RvoGeomBcdSettings& settings = mesh->Params;
    if (!index || from.count < index.count() || settings.vertexCount < 0) return zFailure_BadArgument;
    settings.TextureMode = 1;
    mesh->GridEdgeLimit = settings.LateralScale * (gapFill == 0 ? 1000 : gapFill == 1 ? 250 : 25);
    TRY(RvoGeomBcd_InitVertexArray(mesh));
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    std::fill(vertices.begin(), vertices.end(), zPoint3d32f{});
    if (settings.DataInitMode & RvoBcdContent_TextureUV) TRY(RvoGeomBcd_InitTextureUV(mesh));
    for (z64s i = 0; i < index.count(); ++i)
        if (index.data[i] >= 0 && index.data[i] < vertices.count) vertices[index.data[i]] = from[i];
    TRY(RvoGeomBcd_SetVertexCount(mesh, settings.vertexCount));

    const bool hasDeviations = settings.DataInitMode & RvoBcdContent_VertexCurvature;
    TRY(buildFacets(mesh, index, gapFill, hasDeviations ? deviationMap : nullptr));
    TRY(smooth(mesh));
    TRY(colourVertices(mesh, index, intensity));
    mesh->VertexCurvatureState = 1;
    return measureRange(mesh);
}

zResult RvoGeomBcd_PolygonizeFromPoint3d16sArray(RvoGeomBcd* mesh, zArray2* points, z64f lateralScale,
                                                 z64f pointScale, z32s orientation) {
    CHECK(mesh);
    const Map<zPoint3d16s> from = mapOf<zPoint3d16s>(points);
    if (!from) return zFailure_BadArgument;
    Owned<zArray2> indexMap;
    TRY(makeMap<z32s>(indexMap, from.rows, from.columns));
    const Map<z32s> index = mapOf<z32s>(indexMap);
    startGrid(mesh, z32s(from.columns), z32s(from.rows), lateralScale, lateralScale, lateralScale,
              pointScale);
    TRY(verticesFromArray(mesh, from, index, pointScale, orientation));
    TRY(buildFacets(mesh, index, 10, nullptr));
    return smooth(mesh);
}

zResult RvoGeomBcd_PolygonizeFromPoint3d16sPoints(RvoGeomBcd* mesh, const zPoint3d16s* points,
                                                  const z8u* intensity, const z64f* scale, const z64f* offset,
                                                  z32s x0, z32s y0, z32s width, z32s height, z32s stride,
                                                  z64f spacingX, z64f spacingY, z32s reduce,
                                                  z32s stepNumerator, z32s densityLevel) {
    CHECK(mesh);
    if (!points || !scale || !offset || x0 < 0 || y0 < 0 || width < 1 || height < 1 || width > stride - x0)
        return zFailure_BadArgument;
    Owned<zArray2> indexMap;
    TRY(makeMap<z32s>(indexMap, height, width));
    const Map<z32s> index = mapOf<z32s>(indexMap);
    const PointWindow window = {points + z64s(y0) * stride + x0,
                                stride,
                                {scale[0], scale[1], scale[2]},
                                {offset[0], offset[1], offset[2]}};
    startGrid(mesh, width, height, std::sqrt(std::abs(spacingX * spacingY)), spacingX, spacingY, scale[2]);
    if (intensity) {
        mesh->Params.DataInitMode |= RvoBcdContent_VertexColours;
        mesh->Params.TextureMode = 1; // grey
    }
    TRY(verticesFromWindow(mesh, window, index, stepNumerator, reduce, densityLevel));
    TRY(buildFacets(mesh, index, std::min(8, std::max(mesh->StepX, mesh->StepY) + 1), nullptr));
    TRY(colourVertices(mesh, index, intensity));
    return smooth(mesh);
}
