// Finds the nearest point on the facets of a mesh.
#pragma once

#include "MeshData/RvoGeomBcdCore.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoGeomBcd;
struct RvoJobQueue;

struct NearestPoint {
    zPoint3d64f point;
    zPoint3d64f normal; // of the facet, of length 1
    z64f squaredDistance;
    z32s facet; // -1: there is none
};

// Points that follow each other in a mesh. Searched together, they share most of the way.
struct PointBatch {
    static constexpr z32s most = 12;

    struct Member {
        zPoint3d64f point, normal;
        NearestPoint nearest;
    } members[most];
    z32s count = 0;
    z64f length = 0;   // of the way through the members
    z64f farthest = 0; // distance of the last batch's members from their nearest points

    void clear() { count = 0, length = 0; }
    // `start` is the facet of an earlier search for about the same point, or -1. False when the batch is
    // full, or when the point lies elsewhere, as at the end of a row.
    bool add(zPoint3d64f point, zPoint3d64f normal, z32s start = -1) {
        const z64f step = count > 0 ? lengthOf(point - members[count - 1].point) : 0;
        if (count == most || (count > 1 && step > 4 * length)) return false;
        length += step;
        members[count++] = {point, normal, {.facet = start}};
        return true;
    }
};

class SurfaceIndex {
public:
    // Facets without an area are left out. The mesh has to stay as it is while its index is in use.
    // `sortsByNormals` pays when many points far away look for facets that face alike.
    zResult build(RvoGeomBcd* mesh, bool sortsByNormals = true);
    zResult build(RvoJobQueue* queue, Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets,
                  bool sortsByNormals = true);
    bool empty() const { return runs_.empty(); }
    z64f extent() const { return extent_; } // the mesh's diagonal
    // Whether the point lies in the box around the mesh, or up to `margin` beside that.
    bool hasInBox(zPoint3d64f p, z64f margin) const {
        return p.x > low_.x - margin && p.x < high_.x + margin && p.y > low_.y - margin &&
               p.y < high_.y + margin && p.z > low_.z - margin && p.z < high_.z + margin;
    }

    // Only facets count whose normal is within 60 degrees of `normal`, or all when it is zero. False when
    // there is none nearer than the limit.
    bool find(zPoint3d64f p, zPoint3d64f normal, z64f limit, NearestPoint* nearest) const;
    void find(PointBatch& batch, z64f limit) const;
    // Whether the point lies outside (1) or inside (-1) of the surface about the point that was found for it;
    // 0 when it is beyond the border of an open surface.
    z32s sideOf(zPoint3d64f p, const NearestPoint& nearest) const;
    // Whether it hides a place from a sensor that looks from `view`, which may be 0: from all sides.
    bool hides(zPoint3d64f p, zPoint3d64f view) const;

private:
    static constexpr z32s lanes = 8, mostLevels = 12;
    struct Run {    // of facets that follow each other in the mesh
        z32u place; // along the curve
        z32s first, count;
    };
    struct Triangle {
        zPoint3d64f a, b, c, area; // the cross product of its edges
    };
    struct Box {
        static constexpr z32f far = std::numeric_limits<z32f>::infinity();
        z32f low[3] = {far, far, far}, high[3] = {-far, -far, -far};

        static Box of(zPoint3d64f p);
        void include(const Box& other) {
            for (z32s axis = 0; axis < 3; ++axis) {
                low[axis] = std::min(low[axis], other.low[axis]);
                high[axis] = std::max(high[axis], other.high[axis]);
            }
        }
        z32f squaredDistanceTo(const Box& other) const;
    };
    using Lanes [[gnu::vector_size(lanes * sizeof(z32f)), gnu::aligned(sizeof(z32f))]] = z32f;
    struct Boxes { // missing ones are endlessly far away
        Lanes low[3], high[3];

        void set(z32s lane, const Box& box);
        Box whole() const;
        template <class Use> void eachNear(const Box& box, z32f reach, Use&& use) const;
    };
    struct NearFacets;
    struct Search;

    template <class Use> void eachRun(z64s block, Use&& use) const;
    zResult makeRuns(RvoJobQueue* queue);
    zResult makeBoxes(RvoJobQueue* queue, bool sortsByNormals);
    Triangle triangleOf(z32s facet) const;
    Box boxOf(z32s facet) const;
    Box boxOf(const Run& run) const;
    Box normalsOf(const Run& run) const;

    z32f reachOf(z64f limit, const Box& box) const;
    // Whether some facet in that lane of a group of boxes may count for the normal.
    bool mayFace(z64s group, z32s lane, zPoint3d64f normal) const;
    template <class Look>
    bool eachRunNear(const Box& box, const z32f& reach, Look&& look, zPoint3d64f normal = {}) const;
    template <class Look>
    void eachNear(const Box& box, const z32f& reach, Look&& look, zPoint3d64f normal = {}) const;
    template <class Visit> void eachAt(zPoint3d64f p, Visit&& visit) const;
    bool collect(const PointBatch& batch, z64f limit, NearFacets& near) const;
    void lookAt(z32s facet, Search& search) const;
    void lookAround(z32s start, Search& search) const;

    Items<zPoint3d32f> vertices_ = {};
    Items<RvoBcdFacet> facets_ = {};
    Buffer<Run> runs_;      // those that lie close together follow each other
    Buffer<Boxes> boxes_;   // around eight runs, then around eight such groups, up to the one around all
    Buffer<Boxes> normals_; // the same around the normals in each of them, or empty
    z64s levels_[mostLevels] = {};
    z32s levelCount_ = 0;
    z64f extent_ = 0;
    zPoint3d64f low_ = {}, high_ = {};
};
