#include "MeshData/Matching/MissingPiece.x.h"

#include "Utilities/TriangleFill.h"

#include <algorithm>
#include <cmath>

namespace {

// The template as the sensor would see it, in cells.
class Outline {
public:
    zResult draw(RvoGeomBcd* mesh, zPoint3d64f view, z64f cell) {
        constexpr z64f most = 2000; // cells along either side
        tilt_ = RvoGeomCommon_TiltTransform3D(view.x, view.y, view.z);
        const Items<zPoint3d32f> vertices = verticesOf(mesh);
        low_ = {1e30, 1e30, 0};
        zPoint3d64f high = {-1e30, -1e30, 0};
        for (const zPoint3d32f& vertex : vertices) {
            const zPoint3d64f p = vectorToInner(tilt_, toDouble(vertex));
            if (!std::isfinite(p.x + p.y)) continue;
            low_ = {std::min(low_.x, p.x), std::min(low_.y, p.y), 0};
            high = {std::max(high.x, p.x), std::max(high.y, p.y), 0};
        }
        const z64f length = std::max(high.x - low_.x, high.y - low_.y);
        if (!(length > 0)) return 1; // no cells: it hides nothing
        cell_ = std::max(length / most, cell);
        low_ = low_ - zPoint3d64f{cell_, cell_, 0};
        columns_ = z32s((high.x - low_.x) / cell_) + 2;
        rows_ = z32s((high.y - low_.y) / cell_) + 2;
        TRY(cells_.allocate(z64s(columns_) * rows_));
        std::fill(cells_.begin(), cells_.end(), Cell());
        drawFacets(mesh, [](Cell& cell, z64f height, bool) {
            cell.bottom = std::min(cell.bottom, z32f(height));
            cell.top = std::max(cell.top, z32f(height));
        });
        measureInside();
        return 1;
    }

    // Models of assemblies have faces within their solids, and a scan may lie on one: where a pin is missing,
    // on the face below it. `isOn` becomes 1 for these points. Chamfers lie within the solid as well, and
    // sensors that lean look below it, but not far from its side.
    zResult findBuried(RvoGeomBcd* mesh, const Items<zPoint3d32f>& points, const Buffer<z32s>& across,
                       const Items<RvoBcdViewPoint>& deviations, z64f step, z64f thickness,
                       Buffer<z8u>& isOn) {
        const auto depthOf = [&](z64s i, z32s column, z32s row, z64f height) {
            z64f depth = 1e30; // the least around: where the template slants, it lies higher on one side
            for (const z32s y : {-1, 0, 1})
                for (const z32s x : {-1, 0, 1}) depth = std::min(depth, at(column + x, row + y).top - height);
            return depth > thickness && std::abs(deviations[i].Value * step) < near * depth ? depth : 0;
        };
        const auto eachPoint = [&](auto&& visit) {
            for (z64s i = 0; i < across.size(); ++i) {
                const zPoint3d64f p = toGrid(toDouble(points[i]));
                if (across[i] < 0 || !(p.x > 1 && p.y > 1 && p.x < columns_ - 2 && p.y < rows_ - 2)) continue;
                const z32s column = z32s(std::lround(p.x)), row = z32s(std::lround(p.y));
                if (const z64f depth = depthOf(i, column, row, p.z); depth > 0)
                    visit(i, column, row, p.z, depth);
            }
        };
        z64s count = 0;
        eachPoint([&](z64s, z32s column, z32s row, z64f height, z64f) {
            cells_[z64s(row) * columns_ + column].seen = z32f(height), ++count;
        });
        if (count == 0) return 1;
        drawFacets(mesh, [](Cell& cell, z64f height, bool isUp) {
            if (height > cell.seen) cell.solid += isUp ? 1 : -1;
        });
        eachPoint([&](z64s i, z32s column, z32s row, z64f, z64f depth) {
            const z32s reach = std::max(z32s(near * depth / cell_) + 1, 2);
            for (const z32s y : {-reach, 0, reach})
                for (const z32s x : {-reach, 0, reach}) {
                    const z32s atX = column + x, atY = row + y;
                    if (atX < 0 || atY < 0 || atX >= columns_ || atY >= rows_ || at(atX, atY).solid <= 0)
                        return;
                }
            isOn[i] = 1;
        });
        return 1;
    }
    // Pins and ribs too narrow for that are missing when what lies below is seen instead, and nowhere their
    // top. `isOn` becomes 1 for these points.
    zResult findNarrow(RvoGeomBcd* mesh, z64f thickness, Buffer<z8u>& isOn) {
        constexpr z32s share = 8; // one point in so many may lie beside the top
        const z32s count = z32s(isOn.size());
        Buffer<z8u> isLow, isInner;
        TRY(markLow(mesh, thickness, isLow));
        TRY(isInner.allocate(count));
        std::copy(isLow.begin(), isLow.end(), isInner.begin());
        eachEdge(mesh, count, 1, [&](z32s a, z32s b) {
            if (!isLow[a] || !isLow[b]) isInner[a] = isInner[b] = 0;
        });
        MeshParts groups;
        TRY(joinNeighbours(
            mesh, count, [&](z32s i) { return isLow[i] != 0; }, groups));
        Buffer<z32s> inner, beside;
        TRY(inner.allocate(count));
        TRY(beside.allocate(count));
        for (z32s i = 0; i < count; ++i) {
            if (!isLow[i]) continue;
            inner[groups.rootOf(i)] += isInner[i];
            beside[groups.rootOf(i)] += isBesideTop(toDouble(verticesOf(mesh)[i]));
        }
        for (z32s i = 0; i < count; ++i)
            if (const z32s root = groups.rootOf(i); isLow[i])
                isOn[i] |= inner[root] > 0 && share * beside[root] < groups.sizeOf(root);
        return 1;
    }
    zPoint3d64f topAt(zPoint3d64f point) const {
        const zPoint3d64f p = toGrid(point);
        const z32s column = std::clamp(z32s(std::lround(p.x)), 0, columns_ - 1),
                   row = std::clamp(z32s(std::lround(p.y)), 0, rows_ - 1);
        return vectorToOuter(tilt_, {low_.x + p.x * cell_, low_.y + p.y * cell_, at(column, row).top});
    }

    // Whether the template would hide the point from any side that a sensor may look from, and is thicker
    // than `thickness` above it.
    bool hides(zPoint3d64f point, z64f thickness) const {
        constexpr z32s edge = 2; // cells: it isn't known better
        constexpr z64f mostAskew =
            0.6; // how far sensors look below the part, for each mm that it lies higher
        const zPoint3d64f p = toGrid(point);
        const z32s column = z32s(std::lround(p.x)), row = z32s(std::lround(p.y));
        if (column < edge || row < edge || column >= columns_ - edge || row >= rows_ - edge) return false;
        const Cell& cell = at(column, row);
        if (cell.inside <= edge || cell.top - p.z < thickness) return false;
        z64f bottom = cell.bottom;
        for (z32s y = row - edge; y <= row + edge; ++y)
            for (z32s x = column - edge; x <= column + edge; ++x)
                bottom = std::max<z64f>(bottom, at(x, y).bottom);
        return cell.inside > edge + mostAskew * std::max(bottom - p.z, 0.0) / cell_;
    }

private:
    static constexpr z64f near = 0.25; // of the depth below the top

    struct Cell {
        z32f bottom = 1e30f, top = -1e30f; // heights of the template
        z32f inside = 0;                   // cells from where it ends
        z32f seen = 1e30f;                 // where the scan lies below the top
        z32s solid = 0;                    // above 0 when that is within the template
        bool isTopSeen = false;
    };
    // Which points lie below the template's top without a deviation that tells so.
    zResult markLow(RvoGeomBcd* mesh, z64f thickness, Buffer<z8u>& isLow) {
        const Items<zPoint3d32f> points = verticesOf(mesh);
        const auto deviations = itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
        const z64f step = RvoGeomBcd_Scale(mesh).z;
        TRY(isLow.allocate(points.count));
        for (z64s i = 0; i < points.count; ++i) {
            const zPoint3d64f p = toGrid(toDouble(points[i]));
            if (!(p.x > 1 && p.y > 1 && p.x < columns_ - 2 && p.y < rows_ - 2)) continue;
            Cell& cell = cells_[std::lround(p.y) * columns_ + std::lround(p.x)];
            const z64f depth = cell.top - p.z;
            isLow[i] = depth > thickness && std::abs(deviations[i].Value * step) < near * depth;
            cell.isTopSeen |= cell.inside > 0 && !isLow[i];
        }
        return 1;
    }
    // Whether the scan shows the top that the template has above the point, there or next to it.
    bool isBesideTop(zPoint3d64f point) const {
        const zPoint3d64f p = toGrid(point);
        const z32s column = z32s(std::lround(p.x)), row = z32s(std::lround(p.y));
        for (const z32s y : {-1, 0, 1})
            for (const z32s x : {-1, 0, 1}) {
                const Cell& next = at(column + x, row + y);
                if (next.isTopSeen && std::abs(next.top - at(column, row).top) < cell_) return true;
            }
        return false;
    }
    const Cell& at(z32s column, z32s row) const { return cells_[z64s(row) * columns_ + column]; }

    // Columns, rows, and mm of height.
    zPoint3d64f toGrid(zPoint3d64f point) const {
        const zPoint3d64f p = vectorToInner(tilt_, point);
        return {(p.x - low_.x) / cell_, (p.y - low_.y) / cell_, p.z};
    }
    // work(cell, height, whether the facet looks up) for each cell below or above a facet.
    template <class Work> void drawFacets(RvoGeomBcd* mesh, Work&& work) {
        const Items<zPoint3d32f> vertices = verticesOf(mesh);
        for (const RvoBcdFacet& f : facetsOf(mesh))
            if (isValid(f, z32s(vertices.count)))
                drawFacet(toGrid(toDouble(vertices[f.a])), toGrid(toDouble(vertices[f.b])),
                          toGrid(toDouble(vertices[f.c])), work);
    }
    template <class Work> void drawFacet(zPoint3d64f a, zPoint3d64f b, zPoint3d64f c, Work& work) {
        const TrianglePlanes planes(a, b, c);
        if (!planes.hasArea()) return;
        const auto heights = planes.plane(a.z, b.z, c.z);
        const auto [low, high] = std::minmax({a.z, b.z, c.z});
        const bool isUp = cross(b - a, c - a).z > 0;
        TriangleFill(a, b, c, exactFill).eachSpan(columns_, rows_, [&](z32s row, z32s column, z32s end) {
            for (; column < end; ++column)
                work(cells_[z64s(row) * columns_ + column], std::clamp(heights.at(column, row), low, high),
                     isUp);
        });
    }
    // There and back over the cells, each from those before it.
    void measureInside() {
        constexpr z32f aslant = 1.414f;
        const z64s count = cells_.size();
        for (Cell& cell : cells_) cell.inside = cell.top >= cell.bottom ? 1e30f : 0;
        for (const z32s way : {1, -1})
            for (z64s i = way > 0 ? 0 : count - 1; i >= 0 && i < count; i += way) {
                const auto take = [&](z64s step, z32f length) {
                    const z64s other = i - way * step;
                    const z32f before = other < 0 || other >= count ? 0 : cells_[other].inside;
                    cells_[i].inside = std::min(cells_[i].inside, before + length);
                };
                take(1, 1), take(columns_, 1), take(columns_ - 1, aslant), take(columns_ + 1, aslant);
            }
    }

    RvoTransform3D tilt_ = unitTransform;
    zPoint3d64f low_ = {};
    z64f cell_ = 1;
    z32s columns_ = 0, rows_ = 0;
    Buffer<Cell> cells_;
};

}

zResult MissingPiece::find(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, const MatchTemplate& reference,
                           zPoint3d64f view, const Buffer<z32s>& across) {
    constexpr z32s fewest = 6;      // points: fewer may be strays
    constexpr z64f thinnest = 0.01; // of the size
    if (!isJoined(mesh) || lengthOf(view) == 0) return 1;
    z64f spacing = 0;
    TRY(findSpacing(mesh, spacing));
    Outline outline;
    TRY(outline.draw(templateMesh, view, spacing));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const z64f thickness = thinnest * reference.size;
    Buffer<z8u> isBehind;
    TRY(isBehind.allocate(vertices.count));
    TRY(runInBands(mesh->JobQueue, across.size(), [&](z64s i) {
        isBehind[i] = across[i] < 0 && outline.hides(toDouble(vertices[i]), thickness);
    }));
    TRY(outline.findBuried(templateMesh, vertices, across,
                           itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh)), RvoGeomBcd_Scale(mesh).z,
                           thickness, isBehind));
    TRY(outline.findNarrow(mesh, thickness, isBehind));
    if (std::count(isBehind.begin(), isBehind.end(), 1) < fewest) return 1;
    MeshParts pieces;
    TRY(pieces.setUp(z32s(vertices.count)));
    for (const RvoBcdFacet& f : facetsOf(mesh))
        if (isValid(f, z32s(vertices.count)) && isBehind[f.a] && isBehind[f.b] && isBehind[f.c])
            pieces.join(f);
    pieces.count();
    z32s largest = 0;
    for (z32s i = 0; i < z32s(vertices.count); ++i)
        if (pieces.sizeOf(i) > pieces.sizeOf(largest)) largest = i;
    if (pieces.sizeOf(largest) < fewest) return 1;
    isFound = true;
    zPoint3d64f sum = {};
    for (z32s i = 0; i < z32s(vertices.count); ++i)
        if (pieces.rootOf(i) == largest) sum += outline.topAt(toDouble(vertices[i]));
    place = 1.0 / pieces.sizeOf(largest) * sum;
    return 1;
}
