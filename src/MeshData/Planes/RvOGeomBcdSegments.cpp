// Splits a mesh into smooth surfaces with edges between them.
//
// The edge distance of two normals is (1 - cosine of their angle) * 1000. A facet is flat when none of its
// corners' normals is farther from its own than a threshold. Flat facets that share vertices form a region;
// the large regions are the segments, numbered by area, and grow into what lies between them.
//
// While this runs, the mesh's records mean:
//
//     view point   Value    segment, or -1
//                  X        area of the region that is labelled with this vertex
//                  Y        segment of that region, or -1
//                  Z        largest edge distance to a facet
//                  State    label of the region; in the end inSegment or 0
//     facet        Value    segment, or -1
//                  State    label; in the end as for vertices
//                  Index    largest Z of its corners
//
// Areas count in those of the smallest facet.
#include "MeshData/RvoGeomBcd.x.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <limits>

namespace {

constexpr z32s inSegment = 9;
constexpr z32s smallestRegion = 20;

struct Surface {
    Items<zPoint3d32f> vertexNormals;
    Items<RvoBcdViewPoint> points;
    Items<RvoBcdFacet> facets;
    const zPoint3d32f* normals;
    RvoBcdFacetDev* records;

    bool has(z64s i) const { return isValid(facets[i], z32s(points.count)); }
    bool isFlat(z64s i, z32s threshold) const { return has(i) && records[i].Index < threshold; }
    RvoBcdViewPoint& corner(z64s i, z32s RvoBcdFacet::*index) const { return points[facets[i].*index]; }
    z32s edgeDistance(z64s i, z32s RvoBcdFacet::*index) const {
        const zPoint3d32f a = vertexNormals[facets[i].*index], b = normals[i];
        return roundInt32((1 - (a.x * b.x + a.y * b.y + a.z * b.z)) * 1000);
    }
};

// 0 for a mesh without data.
zResult surfaceOf(RvoGeomBcd* mesh, Surface& surface) {
    if (!hasData(*mesh->Core)) return 0;
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh));
    const Items<RvoBcdFacetDev> records = itemsOf<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    const z64u vertices = mesh->Core->VertexCount;
    surface = {inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), vertices),
               inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), vertices), facetsOf(mesh), normals.data,
               records.data};
    const bool isComplete = surface.vertexNormals.count == surface.points.count && surface.points.count > 0 &&
                            std::min(normals.count, records.count) >= surface.facets.count;
    return isComplete ? 1 : zFailure_NoMemory;
}

// Forwards and backwards in turns, so that results travel in both directions. Stops after a round in which
// pass(i, number of the pass) was false for all facets.
template <class Pass> void sweep(z64s facets, z32s rounds, Pass&& pass) {
    bool isChanged = true;
    for (z32s round = 0; round < rounds && isChanged; ++round) {
        isChanged = false;
        for (z64s i = 0; i < facets; ++i) isChanged |= pass(i, 2 * round);
        for (z64s i = facets - 1; i >= 0; --i) isChanged |= pass(i, 2 * round + 1);
    }
}

struct Segment {
    z32s area;
    z32s number;
};

// How many of the segments, sorted by area, cover 95 % of it. Others that are almost as large as the last one
// stay with it.
z64s countLarge(const Buffer<Segment>& segments) {
    z64s total = 0, sum = 0;
    for (const Segment& segment : segments) total += segment.area;
    const z64s limit = toInt64(0.95 * z64f(total) + 0.5);
    z64s last = 0;
    for (z64s i = 0; i < segments.size(); ++i) {
        sum += segments[i].area;
        if (sum <= limit) last = i;
    }
    while (last + 1 < segments.size() && segments[last + 1].area >= 0.9 * segments[last].area) ++last;
    return std::min(last + 1, segments.size());
}

}

zResult RvoGeomBcd_SetVertexInitialValue(RvoGeomBcd* mesh) {
    CHECK(mesh);
    Surface s;
    TRY(surfaceOf(mesh, s));
    for (z32s i = 0; i < s.points.count; ++i) s.points[i] = {0, 0, -1, -1, i};
    return 1;
}

zResult RvoGeomBcd_SetFacetEdgeDispanceValue(RvoGeomBcd* mesh) {
    CHECK(mesh);
    Surface s;
    TRY(surfaceOf(mesh, s));
    z32f& smallestArea = mesh->JobRecords[0].deviationMinimum;
    smallestArea = std::numeric_limits<z32f>::max();
    for (z64s i = 0; i < s.facets.count; ++i) {
        if (!s.has(i)) continue;
        for (const auto corner : facetCorners)
            s.corner(i, corner).Z = std::max(s.corner(i, corner).Z, s.edgeDistance(i, corner));
        smallestArea = std::min(smallestArea, s.records[i].Area);
    }
    for (z64s i = 0; i < s.facets.count; ++i) {
        if (!s.has(i)) continue;
        const RvoBcdViewPoint &a = s.points[s.facets[i].a], &b = s.points[s.facets[i].b],
                              &c = s.points[s.facets[i].c];
        s.records[i].Index = std::max({a.Z, b.Z, c.Z});
        s.records[i].State = z32u(std::max({a.State, b.State, c.State}));
    }
    return 1;
}

zResult RvoGeomBcd_ExpandFacetEdgeSurface(RvoGeomBcd* mesh, z32s iterations, z32s threshold) {
    CHECK(mesh);
    Surface s;
    TRY(surfaceOf(mesh, s));
    sweep(s.facets.count, iterations, [&](z64s i, z32s) {
        if (!s.isFlat(i, threshold)) return false;
        z32s label = z32s(s.records[i].State);
        for (const auto corner : facetCorners) label = std::max(label, s.corner(i, corner).State);
        const bool isChanged = label > z32s(s.records[i].State);
        s.records[i].State = z32u(label);
        for (const auto corner : facetCorners) s.corner(i, corner).State = label;
        return isChanged;
    });

    const z32f smallestArea = mesh->JobRecords[0].deviationMinimum;
    for (z64s i = 0; i < s.facets.count; ++i) {
        const z64s label = z32s(s.records[i].State);
        if (!s.isFlat(i, threshold) || label < 1 || label >= s.points.count) continue;
        const z64s area = s.points[label].X + z64s(roundInt32(s.records[i].Area / smallestArea));
        s.points[label].X = z32s(std::clamp<z64s>(area, 0, std::numeric_limits<z32s>::max()));
    }
    mesh->SegmentCount = 0;
    for (RvoBcdViewPoint& point : s.points) {
        const bool isLarge = point.X > smallestRegion;
        point = {-1, isLarge ? point.X : 0, isLarge ? mesh->SegmentCount++ : -1, point.Z, 0};
    }
    return 1;
}

zResult RvoGeomBcd_SortSegment(RvoGeomBcd* mesh, z32s minimumArea) {
    CHECK(mesh);
    Surface s;
    TRY(surfaceOf(mesh, s));
    Buffer<Segment> segments;
    Buffer<z32s> newNumbers;
    TRY(segments.allocate(std::max(mesh->SegmentCount, 0)));
    TRY(newNumbers.allocate(segments.size()));
    const auto isSegment = [&](const RvoBcdViewPoint& point) {
        return point.X > minimumArea && point.Y >= 0 && point.Y < segments.size();
    };
    for (z32s i = 0; i < segments.size(); ++i) segments[i].number = i;
    for (const RvoBcdViewPoint& point : s.points)
        if (isSegment(point)) segments[point.Y].area = point.X;

    // Segments of equal area get their order from this way of sorting.
    for (z64s i = 0; i < segments.size(); ++i)
        for (z64s j = i + 1; j < segments.size(); ++j)
            if (segments[j].area > segments[i].area) std::swap(segments[i], segments[j]);
    const z64s count = countLarge(segments);
    for (z32s i = 0; i < segments.size(); ++i) newNumbers[segments[i].number] = i < count ? i : -1;

    for (RvoBcdViewPoint& point : s.points) {
        point.Y = isSegment(point) ? newNumbers[point.Y] : -1;
        if (point.Y < 0) point.X = 0;
    }
    mesh->SegmentCount = z32s(count);
    return 1;
}

zResult RvoGeomBcd_FillEdgeSegmentSurfaces(RvoGeomBcd* mesh, z32s threshold) {
    CHECK(mesh);
    Surface s;
    TRY(surfaceOf(mesh, s));
    for (z64s i = 0; i < s.facets.count; ++i) {
        RvoBcdFacetDev& record = s.records[i];
        const z32u label = record.State;
        if (!s.isFlat(i, threshold) || label >= z64u(s.points.count)) {
            record.Value = -1;
            record.State = 0;
            continue;
        }
        record.Value = s.points[label].Y;
        record.State = inSegment;
        for (const auto corner : facetCorners) {
            s.corner(i, corner).Value = record.Value;
            s.corner(i, corner).State = inSegment;
        }
    }
    return 1;
}

zResult RvoGeomBcd_ExpandEdgeSegmentBorder(RvoGeomBcd* mesh, z32s iterations, z32s threshold) {
    CHECK(mesh);
    Surface s;
    TRY(surfaceOf(mesh, s));
    sweep(s.facets.count, iterations, [&](z64s i, z32s pass) {
        if (s.records[i].Value >= 0 || !s.has(i)) return false;
        const z32s distances[] = {s.edgeDistance(i, &RvoBcdFacet::a), s.edgeDistance(i, &RvoBcdFacet::b),
                                  s.edgeDistance(i, &RvoBcdFacet::c)};
        const z32s nearest = std::min({distances[0], distances[1], distances[2]});
        if (!(nearest < threshold * (1 + pass / 20.0))) return false;
        for (z32s k = 0; k < 3; ++k) {
            const z32s segment = s.corner(i, facetCorners[k]).Value;
            if (distances[k] != nearest || segment < 0) continue;
            s.records[i].Value = segment;
            s.records[i].State = inSegment;
            for (const auto corner : facetCorners) {
                RvoBcdViewPoint& point = s.corner(i, corner);
                if (point.Value >= 0) continue;
                point.Value = segment;
                point.State = inSegment;
            }
            return true;
        }
        return false;
    });
    return 1;
}

zResult RvoGeomBcd_CreateEdgeSegmentSurfaces(RvoGeomBcd* mesh, z64f cosine) {
    CHECK(mesh);
    const z32s threshold = roundInt32((1 - cosine) * 1000);
    TRY(RvoGeomBcd_SetVertexInitialValue(mesh));
    TRY(RvoGeomBcd_SetFacetEdgeDispanceValue(mesh));
    TRY(RvoGeomBcd_ExpandFacetEdgeSurface(mesh, 1000, threshold));
    TRY(RvoGeomBcd_SortSegment(mesh, smallestRegion));
    TRY(RvoGeomBcd_FillEdgeSegmentSurfaces(mesh, threshold));
    TRY(RvoGeomBcd_ExpandEdgeSegmentBorder(mesh, 10, threshold));

    RvoGeomBcdJobRecord* records = mesh->JobRecords;
    records[0].rangeMinimum = 0;
    records[0].rangeMaximum = mesh->SegmentCount;
    std::fill(records + 1, records + mesh->JobQueueCount, records[0]);
    mesh->DeviationAutoRange = 0;
    mesh->ViewImageMode = RvoBcdImageMode_Segments;
    return 1;
}
