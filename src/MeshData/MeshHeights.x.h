// Draws a surface into a height map, as it is seen along the z axis: the highest facet wins, and of equal
// ones the first. Its corners come as columns, rows and heights in steps.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"
#include "Utilities/TriangleFill.h"

struct MeshHeightMap {
    Map<z32s> heights;
    Map<z16s> mask;                                       // 0 where nothing was drawn
    z64f ceiling = std::numeric_limits<z64f>::infinity(); // nothing above it is seen

    z32s columns() const { return z32s(heights.columns); }
    z32s rows() const { return z32s(heights.rows); }
    explicit operator bool() const {
        return heights && mask && heights.rows == mask.rows && heights.columns == mask.columns;
    }
};

// What a facet leaves in the mask.
struct FacetShade {
    z16s sign = 0;      // 0: it isn't drawn
    z64f values[3]{};   // at the corners
    bool isEven = true; // the first value counts for all of it

    // By the cosine between the facet's normal and the direction to the viewer: 1 to 255. Facets up to the
    // limit are seen at too steep an angle, and get negative values.
    static FacetShade ofCosine(z32f cosine, z32f limit) {
        if (cosine == 0 && limit >= 0) return {};
        const z64f value = limit <= 0 ? 1 : std::trunc(std::abs(cosine) * 254 + 1);
        return {z16s(cosine > limit ? 1 : -1), {value}};
    }
    // By the grey values of vertex colours: 2 to 255.
    static FacetShade ofColours(z32f cosine, z32f limit, const zRgb& a, const zRgb& b, const zRgb& c) {
        if (cosine == 0 && limit >= 0) return {};
        const auto grey = [](const zRgb& colour) { return (colour.red + colour.green + colour.blue) / 3.0; };
        return {z16s(cosine > limit ? 1 : -1), {grey(a), grey(b), grey(c)}, false};
    }
};

inline void drawFacet(const MeshHeightMap& map, const zPoint3d64f (&corners)[3], const FacetShade& shade,
                      PixelRange rows) {
    const auto& [a, b, c] = corners;
    constexpr z64f most = 2147483600;
    const z64f low = std::max(std::min({a.z, b.z, c.z}), -most),
               high = std::min(std::max({a.z, b.z, c.z}), most);
    if (!(low <= high)) return;
    const TrianglePlanes planes(a, b, c);
    const z64f mean = (a.z + b.z + c.z) / 3;
    const auto height = planes.hasArea() ? planes.plane(a.z, b.z, c.z) : planes.plane(mean, mean, mean);
    const auto draw = [&](const auto& maskAt) {
        TriangleFill(a, b, c, exactFill).eachSpan(map.columns(), rows, [&](z32s y, z32s x, z32s end) {
            z32s* const heights = map.heights.row(y);
            z16s* const mask = map.mask.row(y);
            const z64f start = height.at(0, y);
            for (; x < end; ++x) {
                const z64f z = std::min(std::max(start + height.perX * x, low), high);
                const z32s step = z32s(z + std::copysign(0.5, z));
                const bool wins = ((mask[x] == 0) | (heights[x] < step)) & (z < map.ceiling);
                heights[x] = wins ? step : heights[x];
                mask[x] = wins ? maskAt(x, y) : mask[x];
            }
        });
    };
    if (shade.isEven) {
        const z16s value = z16s(shade.sign * z32s(shade.values[0]));
        draw([=](z32s, z32s) { return value; });
    } else {
        const auto grey = planes.plane(shade.values[0], shade.values[1], shade.values[2]);
        draw([&](z32s x, z32s y) {
            return z16s(shade.sign * z32s(std::clamp(grey.at(x, y), 2.0, 255.0) + 0.5));
        });
    }
}

// cornersOf(facet, corners) places a facet, or returns false; shadeOf(facet) shades it. Facets that name
// vertices that there aren't have to be left out.
template <class CornersOf, class ShadeOf>
zResult drawFacets(RvoJobQueue* queue, z64s count, const MeshHeightMap& map, const CornersOf& cornersOf,
                   const ShadeOf& shadeOf) {
    return drawInBands(
        queue, count, map.rows(),
        [&](z64s facet) -> PixelRange {
            zPoint3d64f corners[3];
            if (!cornersOf(facet, corners)) return {};
            const auto& [a, b, c] = corners;
            if (!(std::max({a.x, b.x, c.x}) > -1 && std::min({a.x, b.x, c.x}) < map.columns())) return {};
            return TriangleFill::rowsOf(a.y, b.y, c.y, exactFill, map.rows());
        },
        [&](z64s facet, PixelRange rows) {
            const FacetShade shade = shadeOf(facet);
            zPoint3d64f corners[3];
            if (shade.sign && cornersOf(facet, corners)) drawFacet(map, corners, shade, rows);
        });
}

// The same for a mesh: `toMap` takes its vertices to columns, rows and
// steps, `viewer` points to where it is seen from.
zResult drawMesh(RvoGeomBcd* mesh, RvoJobQueue* queue, const MeshHeightMap& map, const RvoTransform3D& toMap,
                 zPoint3d64f viewer, z32f limit);

// By the mesh's vertex map.
zResult drawVertexMap(RvoGeomBcd* mesh, const MeshHeightMap& map, zPoint3d64f viewer, z32f limit);

// Shades the facets of a mesh by its colours, when it has any, or else by their direction.
class MeshShading {
public:
    MeshShading(RvoGeomBcd* mesh, zPoint3d64f viewer, z32f limit, bool useColours);
    FacetShade operator()(z64s facet) const { // a valid one
        const RvoBcdFacet f = facets_[facet];
        const zPoint3d64f a = toDouble(vertices_[f.a]);
        const zPoint3d64f area = cross(toDouble(vertices_[f.b]) - a, toDouble(vertices_[f.c]) - a);
        const z64f size = lengthOf(area);
        const z32f cosine = size > 0 ? z32f(dot(viewer_, area) / size) : 0;
        return colours_.data
                   ? FacetShade::ofColours(cosine, limit_, colours_[f.a], colours_[f.b], colours_[f.c])
                   : FacetShade::ofCosine(cosine, limit_);
    }

private:
    Items<zPoint3d32f> vertices_;
    Items<RvoBcdFacet> facets_;
    Items<zRgb> colours_;
    zPoint3d64f viewer_;
    z32f limit_;
};
