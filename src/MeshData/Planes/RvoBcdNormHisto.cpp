/*
 * Splits a mesh into segments, measures the shape of each and hands the results to items. The
 * splitting functions leave a segment's number in the Value of its facets' records, and
 * SegmentShapes reads it back from there, so splitting has to come before measuring. Apply chooses
 * between planes and smooth surfaces by the level and creates a group with one surface per
 * segment. Run splits into planes and stores the shapes in an item that it is given, while
 * RunOnePlaneSegement places an item on a single plane. All of them overwrite Value and State of
 * the facets, so a new run replaces the segments of the one before.
 */
#include "MeshData/Planes/RvoBcdNormHisto.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/SurfaceItem.h"
#include "MeshData/MeshItems.h"
#include "MeshData/Planes/RvoMeshPlanes.x.h"
#include "MeshData/Selection/RvoBcdMaskBorder.h"
#include "Utilities/Fits/NormalEquations.h"

#include <algorithm>

// The settings stay from run to run. segmentCount belongs to the last run that got past its early
// returns: a call without a mesh leaves the earlier number.
struct RvoBcdNormHisto : zObject {
    z32s segmentLevel = 2;
    z32s segmentCount = 0;
    // 0 to 5 choose an axis in sideOf, other values use inputDirection. Negative values and those
    // above FacetSide::any select no facets.
    z32s searchDirection = FacetSide::any;
    zPoint3d64f inputDirection = {0, 0, 1};
    // When not 0, only facets with RvoBcdFlag_Marked in their State take part in the search for
    // planes.
    z32s usesMask = 0;
    // 1 and 2 are passed on as a PlaneChoice; with other values the largest plane is taken.
    z32s planeDetectionMode = 0;
    z32s histogramCount = 20480;
};
DEFINE_CLASS(RvoBcdNormHisto)

namespace {

constexpr z32s firstEdgeLevel = 5;

// ---- the segments' shapes

class SegmentShapes {
public:
    // The shapes are kept by reference and filled by measure, so they must outlive this object.
    SegmentShapes(RvoGeomBcd* mesh, Buffer<RvoBcdSegmentParams>& shapes)
        : vertices_(verticesOf(mesh)),
          facets_(facetsOf(mesh)),
          normals_(inUse<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh), z64u(facets_.count))),
          records_(inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets_.count))),
          shapes_(shapes) {}

    // The steps build on each other: findFrames sets the frames and the weights, turnFrames needs
    // the plane's normal as z axis, and describe needs the final axes. Sums are added to newly
    // allocated buffers without setting them first, so allocate has to give zeros.
    zResult measure(z32s count) {
        TRY(shapes_.allocate(count));
        TRY(frames_.allocate(count));
        TRY(findFrames());
        TRY(turnFrames());
        return describe();
    }

private:
    // Calls work(segment, point, weight, facet) for the middles of the facets' edges: means over them are
    // those over the surface, however large its facets are.
    template <class Work> void forEach(Work&& work) const {
        for (z64s i = 0; i < std::min(records_.count, normals_.count); ++i) {
            const z32s segment = records_[i].Value;
            const RvoBcdFacet& f = facets_[i];
            // Facets outside of the segments have -1 and drop out here.
            if (segment < 0 || segment >= shapes_.size() || !isValid(f, z32s(vertices_.count))) continue;
            const zPoint3d64f a = toDouble(vertices_[f.a]), b = toDouble(vertices_[f.b]),
                              c = toDouble(vertices_[f.c]);
            // With a third of the area for each, edge middles give exact integrals of polynomials
            // up to the second degree: enough for centres, plane fits and second moments, while
            // higher powers are approximations. For the corners (0,0), (1,0), (0,1) the mean of x
            // * x is (0.25 + 0.25 + 0) / 3 = 1/6, as over the whole triangle.
            for (const zPoint3d64f corners : {a + b, b + c, c + a})
                work(segment, 0.5 * corners, z64f(records_[i].Area) / 3, i);
        }
    }
    // The same with the point in the segment's frame.
    template <class Work> void forEachLocal(Work&& work) const {
        forEach([&](z32s segment, zPoint3d64f middle, z64f weight, z64s facet) {
            work(segment, pointToInner(frames_[segment], middle), weight, facet);
        });
    }

    // The least-squares plane, to the side that the facets face.
    zResult findFrames() {
        // Works in two rounds. The mean normal, weighted by area, gives a first frame at the
        // centre of the area; the fit in this frame then corrects its tilt. Starting near the
        // result keeps the slopes small and settles which side is up.
        Buffer<zPoint3d64f> centres, normals;
        Buffer<LinearFit<3>> fits;
        TRY(centres.allocate(frames_.size()));
        TRY(normals.allocate(frames_.size()));
        TRY(fits.allocate(frames_.size()));
        forEach([&](z32s segment, zPoint3d64f point, z64f weight, z64s facet) {
            centres[segment] += weight * point;
            normals[segment] += weight * toDouble(normals_[facet]);
            shapes_[segment].weight += weight;
            ++shapes_[segment].facetCount;
        });
        // forEach comes three times to each facet, once per edge: 12 facets were counted as 36.
        for (RvoBcdSegmentParams& shape : shapes_) shape.facetCount /= 3;
        const auto place = [&](z64s i, zPoint3d64f normal) {
            // The lower limit keeps a segment without area from dividing by 0; its sum is 0 too,
            // so its origin is that of the mesh.
            frames_[i] = withOrigin(RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z),
                                    1 / std::max(shapes_[i].weight, 1e-300) * centres[i]);
        };
        for (z64s i = 0; i < frames_.size(); ++i) {
            place(i, normalized(normals[i]));
            fits[i] = LinearFit<3>();
        }
        // Needs the first frames of all segments, as the points are taken relative to them.
        forEachLocal([&](z32s segment, zPoint3d64f p, z64f weight, z64s) {
            fits[segment].add({1, p.x, p.y}, p.z, weight);
        });
        for (z64s i = 0; i < frames_.size(); ++i) {
            // The fit is z = plane[0] + plane[1] * x + plane[2] * y, with the normal (-plane[1],
            // -plane[2], 1): its positive z keeps it on the side of the first one. plane[0] is not
            // needed, because a least-squares plane goes through the centre of its points, which
            // is the origin already. Where the fit has no solution, the first frame stays.
            z64f plane[3];
            if (fits[i].solve(plane))
                place(i, vectorToOuter(frames_[i], normalized({-plane[1], -plane[2], 1})));
        }
        return 1;
    }

    // The x axis comes to lie along the segment.
    zResult turnFrames() {
        struct Moments {
            z64f xx, xy, yy;
        };
        Buffer<Moments> moments;
        TRY(moments.allocate(frames_.size()));
        forEachLocal([&](z32s segment, zPoint3d64f p, z64f weight, z64s) {
            Moments& sum = moments[segment];
            sum.xx += weight * p.x * p.x;
            sum.xy += weight * p.x * p.y;
            sum.yy += weight * p.y * p.y;
        });
        // The main axis of the second moments. xx = 4, yy = 1, xy = 0 give the angle 0, and the
        // ratio sqrt((5 - 3) / (5 + 3)) = 0.5; with xx and yy exchanged, the angle is 90 degrees
        // and the ratio the same.
        for (z64s i = 0; i < frames_.size(); ++i) {
            const auto [xx, xy, yy] = moments[i];
            const z64f sum = xx + yy, difference = std::hypot(xx - yy, 2 * xy);
            // Multiplied from the right, the turn is about the segment's own z axis, so that
            // origin and plane stay as they are.
            frames_[i] = frames_[i] * aboutZ(std::atan2(2 * xy, xx - yy) / 2);
            // Rounding can make the difference slightly larger than the sum for narrow segments,
            // hence the limit before the root. Segments without extent are left out, as they would
            // divide 0 by 0.
            if (sum > 0)
                shapes_[i].widthRatio = std::sqrt(std::max(sum - difference, 0.0) / (sum + difference));
        }
        return 1;
    }

    // Sizes and moments in the final frames. The moments weight each place by its height over the
    // plane, so they describe the relief of the segment and not its outline.
    zResult describe() {
        struct Heights { // sums of the heights times powers of u and v
            z64f all, u, v, uu, uv, vv, uuu, uuv, uvv, vvv;
        };
        Buffer<Heights> heights;
        TRY(heights.allocate(frames_.size()));
        forEachLocal([&](z32s segment, zPoint3d64f p, z64f weight, z64s facet) {
            zPoint3d64f& size = shapes_[segment].size;
            for (const auto corner : facetCorners) {
                const zPoint3d64f q =
                    pointToInner(frames_[segment], toDouble(vertices_[facets_[facet].*corner]));
                // Twice the largest distance from the origin, so that a box centred there holds
                // all corners: x from -1 to 3 gives 6, not 4. It takes corners since the edge
                // middles would miss the ends.
                size = {std::max(size.x, 2 * std::abs(q.x)), std::max(size.y, 2 * std::abs(q.y)),
                        std::max(size.z, 2 * std::abs(q.z))};
            }
            const z64f u = p.x, v = p.y, g = p.z * weight;
            Heights& sum = heights[segment];
            // Absolute values, because heights above and below the fitted plane would cancel; the
            // other sums keep their signs.
            sum.all += std::abs(g);
            sum.u += u * g;
            sum.v += v * g;
            sum.uu += u * u * g;
            sum.uv += u * v * g;
            sum.vv += v * v * g;
            sum.uuu += u * u * u * g;
            sum.uuv += u * u * v * g;
            sum.uvv += u * v * v * g;
            sum.vvv += v * v * v * g;
        });
        for (z64s i = 0; i < frames_.size(); ++i) {
            RvoBcdSegmentParams& shape = shapes_[i];
            shape.coordinate = RvoGeomCommon_CoordinateParams(frames_[i]);
            const Heights& h = heights[i];
            if (!(h.all > 0)) continue; // flat
            // Both divisors leave a length: a segment twice as large in all directions gets about
            // twice the values n20 to n03, so these depend on size.
            const z64f third = h.all * (shape.weight + 0.001),
                       second = h.all * std::sqrt(shape.weight + 0.001);
            const z64f n20 = h.uu / second, n11 = h.uv / second, n02 = h.vv / second;
            const z64f n30 = h.uuu / third, n21 = h.uuv / third, n12 = h.uvv / third, n03 = h.vvv / third;
            // The combinations below are the seven classical moment invariants. They stay the same
            // when the frame turns about z, which matters because turnFrames finds the x axis only
            // up to half a turn. The last one changes its sign for a mirrored shape.
            const z64f p = n30 + n12, q = n21 + n03, r = n30 - 3 * n12, s = 3 * n21 - n03;
            const z64f cubeP = p * (p * p - 3 * q * q), cubeQ = q * (3 * p * p - q * q);
            shape.rho = std::hypot(h.u, h.v) / h.all;
            const z64f phi[] = {n20 + n02,
                                (n20 - n02) * (n20 - n02) + 4 * n11 * n11,
                                r * r + s * s,
                                p * p + q * q,
                                r * cubeP + s * cubeQ,
                                (n20 - n02) * (p * p - q * q) + 4 * n11 * p * q,
                                s * cubeP - r * cubeQ};
            std::copy(std::begin(phi), std::end(phi), shape.phi);
        }
        return 1;
    }

    Items<zPoint3d32f> vertices_;
    Items<RvoBcdFacet> facets_;
    Items<zPoint3d32f> normals_;
    Items<RvoBcdFacetDev> records_;
    Buffer<RvoBcdSegmentParams>& shapes_;
    // From the segments' coordinates to those of the mesh: origin in the centre of the area, z
    // along the normal, x along the segment once turnFrames is done.
    Buffer<RvoTransform3D> frames_;
};

// ---- segments, as the values of the facets

FacetSide sideOf(const RvoBcdNormHisto* tool) {
    // The position in the list is the search direction: 3 means -x, for example.
    constexpr zPoint3d64f axes[] = {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}};
    const z32s order = tool->searchDirection;
    const bool isAxis = order >= 0 && z64u(order) < std::size(axes);
    return {order, isAxis ? axes[order] : normalized(tool->inputDirection)};
}

// None for search directions that there aren't.
zResult selectFacets(const RvoBcdNormHisto* tool, RvoGeomBcd* mesh, Buffer<z8u>& facets) {
    // Reads the marks in State, which the callers overwrite later, so this has to come first.
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), mesh->Core->FacetCount);
    const bool isKnown = tool->searchDirection >= 0 && tool->searchDirection <= FacetSide::any;
    TRY(facets.allocate(records.count));
    for (z64s i = 0; i < records.count; ++i)
        facets[i] = isKnown && (!tool->usesMask || records[i].State & RvoBcdFlag_Marked);
    return 1;
}

// Clears State, including the marks: another run with usesMask finds no facets unless they are
// marked again.
zResult splitIntoPlanes(const RvoBcdNormHisto* tool, RvoGeomBcd* mesh, z32s* count) {
    PlanarSegments planes;
    Buffer<z8u> isUsed;
    TRY(selectFacets(tool, mesh, isUsed));
    const FacetSide side = sideOf(tool);
    // Level 1 gives 0, level 2 gives 0.025 and level 4 gives 0.075. Run comes here with higher
    // levels too, and the share goes on growing with them.
    const z64f leastShare = 0.025 * (tool->segmentLevel - 1);
    TRY(planes.find(
        mesh, [&](z64s facet, zPoint3d64f normal) { return isUsed[facet] && side(normal); }, leastShare));
    *count = z32s(planes.segments.size());
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), mesh->Core->FacetCount);
    for (z64s i = 0; i < records.count; ++i) {
        records[i].Value = planes.segmentOf(i);
        records[i].State = 0;
    }
    return 1;
}

// Mask and search direction play no part here. The level must be at least firstEdgeLevel, or the
// angle would not be positive.
zResult splitAtEdges(RvoGeomBcd* mesh, z32s level, z32s* count) {
    // Level 5 gives 5 degrees, level 20 and above 80. As edge distances these are 4 and 826, so
    // higher levels join surfaces across sharper bends.
    const z64f degrees = 5 * (std::min(level, 20) - firstEdgeLevel + 1);
    // The edge distances compare facet normals with vertex normals, so these must be up to date
    // first.
    TRY(RvoGeomBcd_SetVertexNormal(mesh, 1));
    TRY(RvoGeomBcd_CreateEdgeSegmentSurfaces(mesh, std::cos(degrees * radiansPerDegree)));
    *count = RvoGeomBcd_SegmentCount(mesh);
    return 1;
}

// ---- results

zResult store(RvoElementItem* item, const Buffer<RvoBcdSegmentParams>& shapes, bool asTemplate) {
    // Without shapes the item still gets its list, an empty one.
    const z32s count = z32s(shapes.size());
    TRY(asTemplate ? RvoElementItem_CreateReferenceExtraType(item, RvoItemDataType_Bytes168, count)
                   : RvoElementItem_CreateExtraType(item, RvoItemDataType_Bytes168, count));
    // Fetched only after the call above has created it.
    zArrayList* const list =
        asTemplate ? RvoElementItem_ReferenceExtraParams(item) : RvoElementItem_ExtraParams(item);
    for (const RvoBcdSegmentParams& shape : shapes) TRY(zArrayList_Add(list, &shape));
    return 1;
}

z32u colourOf(RvoGeomBcd* mesh, z64s segment) {
    constexpr z32s bar = 4;
    const Map<z8u> colours = mapOf<z8u>(RvoPalette_RgbArray(RvoGeomBcd_Palette(mesh), bar));
    // The columns are bytes, three for each of 256 colours. A smaller palette gives opaque black.
    if (colours.columns < 3 * 256) return 0xFF000000;
    // Colours repeat: segment 256 looks like segment 0.
    const z8u* const colour = colours.data + 3 * (segment % 256);
    // The first byte of the triple goes lowest: 255, 128, 0 becomes 0xFF0080FF.
    return 0xFF000000 | z32u(colour[2]) << 16 | z32u(colour[1]) << 8 | colour[0];
}

// Without an element map there is nowhere to put them.
zResult addItems(RvoGeomBcd* mesh, const Buffer<RvoBcdSegmentParams>& shapes, z32s level) {
    RvoElementItem* group = nullptr;
    TRY(RvoGeomBcd_CreateGroupSegmentSurface(mesh, &group, z32s(shapes.size()), 1));
    if (!group) return 1;
    TRY(surfaceItem::segmentLevel.offer(group, level));
    const Items<RvoElementItem*> surfaces = referencesOf(*group);
    // The surface at i belongs to segment i, which is also the index of its shape and colour.
    for (z64s i = 0; i < std::min(surfaces.count, shapes.size()); ++i) {
        if (!surfaces[i]) continue;
        const RvoBcdSegmentParams& shape = shapes[i];
        RvoElementItemParams& block = surfaces[i]->block;
        block.Dimension = shape.size;
        block.Coordinate = shape.coordinate;
        // The area of the segment, in the field for the deviation.
        block.Deviation = shape.weight;
        block.PixelCount = shape.facetCount;
        block.Color = colourOf(mesh, i);
        // rho comes first, then phi, and widthRatio in the last place, written after the copy so
        // that it stays.
        z64f moments[9] = {shape.rho};
        std::copy(std::begin(shape.phi), std::end(shape.phi), moments + 1);
        moments[8] = shape.widthRatio;
        TRY(RvoElementItem_SetMomentParams(surfaces[i], moments));
    }
    TRY(RvoGeomBcd_CreateGroupMaskBorder(mesh, group));
    return store(group, shapes, false);
}

// With a tool of its own.
template <class Run> zResult runOnce(Run&& run) {
    Owned<RvoBcdNormHisto> tool;
    TRY(RvoBcdNormHisto_Construct(tool.out(), nullptr));
    return run(tool.get());
}

}

zResult RvoBcdNormHisto_Construct(RvoBcdNormHisto** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}
zResult RvoBcdNormHisto_SetSegmentLevel(RvoBcdNormHisto* tool, z32s level) {
    CHECK(tool);
    // Everything below 2 becomes 1, so leastShare is never negative.
    tool->segmentLevel = level < 2 ? 1 : level;
    return 1;
}
DEFINE_GETTER(RvoBcdNormHisto, SegmentLevel, z32s, segmentLevel);
DEFINE_GETTER(RvoBcdNormHisto, SegmentCount, z32s, segmentCount);

zResult RvoBcdNormHisto_Apply(RvoBcdNormHisto* tool, RvoGeomBcd* mesh) {
    CHECK(tool);
    if (!mesh) return 1;
    // Set before the check for data, so that an empty mesh leaves 0 and not the count of an
    // earlier one.
    tool->segmentCount = 0;
    if (!hasData(*mesh->Core)) return 1;
    const z32s level = tool->segmentLevel;
    Buffer<RvoBcdSegmentParams> shapes;
    TRY(level < firstEdgeLevel ? splitIntoPlanes(tool, mesh, &tool->segmentCount)
                               : splitAtEdges(mesh, level, &tool->segmentCount));
    // The count must be that of the split just made: facets with higher numbers would be left out
    // of the measurement.
    TRY(SegmentShapes(mesh, shapes).measure(tool->segmentCount));
    return addItems(mesh, shapes, level);
}

zResult RvoBcdNormHisto_Run(RvoBcdNormHisto* tool, RvoGeomBcd* mesh, RvoElementItem* item,
                            z32s templateMode) {
    CHECK(tool);
    if (!mesh || !item) return 1;
    // A result that is there already is kept, and the mesh's records are not touched.
    if (templateMode ? RvoElementItem_TemplateExists(item) : RvoElementItem_IsMeasured(item)) return 1;
    const z32s level = surfaceItem::segmentLevel.of(item);
    // A level in the item takes precedence over the tool's, and remains set in the tool
    // afterwards.
    if (level > 0) TRY(RvoBcdNormHisto_SetSegmentLevel(tool, level));
    tool->segmentCount = 0;
    Buffer<RvoBcdSegmentParams> shapes;
    if (hasData(*mesh->Core)) {
        // Planes at every level, unlike in Apply: from level 5 on, the two give different
        // segments.
        TRY(splitIntoPlanes(tool, mesh, &tool->segmentCount));
        TRY(SegmentShapes(mesh, shapes).measure(tool->segmentCount));
    }
    // Also reached for a mesh without data, which gives an empty list.
    return store(item, shapes, templateMode != 0);
}

zResult RvoBcdNormHisto_RunOnePlaneSegement(RvoBcdNormHisto* tool, RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(tool);
    if (!mesh || !item) return 1;
    MeshPlane plane;
    Buffer<z8u> isInPlane;
    bool isFound = false;
    tool->segmentCount = 0;
    if (hasData(*mesh->Core)) {
        const bool isOutermost = tool->planeDetectionMode == 1 || tool->planeDetectionMode == 2;
        const auto choice = isOutermost ? PlaneChoice(tool->planeDetectionMode) : PlaneChoice::Largest;
        // isInPlane holds the candidates when it goes into selectPlane and the facets of the
        // chosen plane when it comes back.
        TRY(selectFacets(tool, mesh, isInPlane));
        TRY(selectPlane(mesh, choice, sideOf(tool), isInPlane, plane, isFound));
    }
    // The records of the mesh still have their earlier values at this point.
    if (!isFound) return RvoElementItem_SetMeasureStatus(item, 0);
    tool->segmentCount = 1;

    // With RvoBcdFlag_Marked set, a later run with usesMask searches within this plane alone.
    constexpr z32u mark = 256 | RvoBcdFlag_Marked;
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(isInPlane.size()));
    for (z64s i = 0; i < records.count; ++i) {
        // The plane becomes segment 0, the only one that measure(1) takes in.
        records[i].Value = isInPlane[i] ? 0 : -1;
        records[i].State = isInPlane[i] ? mark : 0;
    }
    Buffer<RvoBcdSegmentParams> shapes;
    TRY(SegmentShapes(mesh, shapes).measure(1));
    // The plane keeps away from its border, and from outliers.
    const zPoint3d64f x = axisX(RvoGeomCommon_Transform3d(shapes[0].coordinate)), z = plane.normal;
    // x comes from the fit to all facets and need not be perpendicular to the plane's normal. y is
    // made perpendicular to both, and cross(y, z) then gives an x that lies in the plane. The
    // centre moves along z onto the plane: one that is 0.3 above it goes down by 0.3.
    const zPoint3d64f centre = positionOf(shapes[0].coordinate), y = normalized(cross(z, x));
    const RvoTransform3D frame = transformOf(cross(y, z), y, z, centre - plane.above(centre) * z);
    TRY(RvoElementItem_SetDimension(item, {shapes[0].size.x, shapes[0].size.y, 0}));
    TRY(RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(frame)));
    return RvoElementItem_SetMeasureStatus(item, 1);
}

// ---- settings

DEFINE_SETTER(RvoBcdNormHisto, SearchDirection, z32s, searchDirection);
DEFINE_SETTER(RvoBcdNormHisto, UseSurfaceMask, z32s, usesMask);
DEFINE_SETTER(RvoBcdNormHisto, PlaneDetectionMode, z32s, planeDetectionMode);
DEFINE_SETTER(RvoBcdNormHisto, InputDirection, const zPoint3d64f*, inputDirection);
zResult RvoBcdNormHisto_SetHistoCount(RvoBcdNormHisto* tool, z32s count) {
    CHECK(tool);
    // The result is 80 times a power of 4. 20480 / 80 = 256 takes four steps and gives 20480
    // again; 1000 / 80 = 12 takes two and gives 1280. Counts below 160, negative ones too, give
    // 80.
    tool->histogramCount = 80;
    for (z32s rest = count / 80; rest > 1; rest /= 4) tool->histogramCount *= 4;
    return 1;
}
DEFINE_GETTER(RvoBcdNormHisto, HistoCount, z32s, histogramCount);
zResult RvoBcdNormHisto_SetSmoothNormalRepeatMaximum(RvoBcdNormHisto* tool, z32s) { return tool != nullptr; }
zResult RvoBcdNormHisto_SetMaxExpandRepeatMaximum(RvoBcdNormHisto* tool, z32s) { return tool != nullptr; }
zResult RvoBcdNormHisto_SetShowResult(RvoBcdNormHisto* tool, z32s) { return tool != nullptr; }
zResult RvoBcdNormHisto_Setup(RvoBcdNormHisto* tool) { return tool != nullptr; }
zResult RvoBcdNormHisto_DebugFacemapCount(RvoBcdNormHisto* tool, z32s) { return tool != nullptr; }

// ---- alone

zResult RvoGeomMesh_ApplySegmentation(RvoGeomBcd* mesh, z32s segmentLevel, z32s) {
    // The new tool has its defaults, so facets of all directions count and marks are ignored.
    return runOnce([&](RvoBcdNormHisto* tool) -> zResult {
        TRY(RvoBcdNormHisto_SetSegmentLevel(tool, segmentLevel));
        return RvoBcdNormHisto_Apply(tool, mesh);
    });
}
zResult RvoGeomMesh_RunSegmentation(RvoGeomBcd* mesh, RvoElementItem* item, z32s templateMode, z32s) {
    // The level is the item's own, or the default of 2 when the item has none above 0.
    return runOnce(
        [&](RvoBcdNormHisto* tool) { return RvoBcdNormHisto_Run(tool, mesh, item, templateMode); });
}
