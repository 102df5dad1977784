// How much of a body may lie beyond the flat lids on its large holes, or be missing below them.
//
// The surface around a hole tells: it goes on as it comes up to the lid, straight as on both sides of an edge
// or a corner, or round as on a ball. The walls of cups and tubes go on to the lid that faces this one, and
// those of a bore through the body at most; else nobody knows where they end. Where a floor shows through the
// hole, the lid belongs there: only the walls between them were not seen.
#pragma once

#include "MeshData/MeshParts.x.h"

#include "Utilities/Vector.h"

#include <algorithm>

struct BeyondLid {
    z64f seen = 0; // up to surfaces that show through holes: certain, as far as walls are straight
    z64f volume = 0;
    z64f gaps = 0;     // up to lids that face each other; negative where the body is hollow
    z64f openEnds = 0; // area where walls may go on any distance
    z64f inside = 0;   // behind openings, as far as their walls are straight, which weren't seen
};

class BeyondLids {
public:
    // Of a closed surface. Its lids come last, each with all its facets around its middle, their corner a.
    zResult setUp(Items<zPoint3d32f> points, Items<RvoBcdFacet> facets, z64s firstLid, z64f low, z64f high);
    // All lids together, between both heights.
    zResult find(BeyondLid& found);
    // Whether the vertex belongs to a floor that showed through a hole, which has been counted there.
    bool isFloor(z32s vertex) { return std::ranges::find(floors_, parts_.rootOf(vertex)) != floors_.end(); }

private:
    struct Side { // a part of the lid's border
        zPoint3d64f place = {}, along = {}, inwards = {};
        z64f length = 0;
        zPoint3d64f normal = {};          // of the surface at the border
        zPoint3d64f close = {}, far = {}; // of what lies close to it and further off, as long as it is large
        z64f closeDistance = 0, farDistance = 0; // times the area
        z64f slope = 0; // radians, at the border; positive when the surface rises above the lid
        z64f bend = 0;  // by how much it falls for each unit of length
        bool isSteep = false;
    };
    struct Facing {        // the surface that a lid faces
        z64f distance = 0; // 0: none
        bool isLid = false;
        bool isEqual = false; // and about as large
    };
    struct Ray { // through the lid, along its normal
        zPoint3d64f from = {};
        Facing above = {HUGE_VAL}, below = {HUGE_VAL};
        z64f seen = HUGE_VAL; // height of the next surface of another part that faces as the lid does
        z64f backAbove = HUGE_VAL, backBelow = HUGE_VAL; // distances to what faces the other way
        z32s seenPart = -1, backPart = -1;               // the latter below
    };
    struct Height {
        z64f surface = 0, gap = 0;
        z64f openEnd = 0; // share
    };
    // Meshes keep neighbours together, so that most blocks of facets can be left out.
    struct Block {
        zPoint3d64f centre;
        z64f radius;
    };
    static constexpr z64s blockSize = 256;
    // Calls visit(facet) for those before `end` in blocks that reach as near as this to the lid's middle, or
    // to its axis.
    template <class Visit> void eachNear(z64s end, z64f distance, bool toAxis, Visit&& visit) const {
        for (z64s block = 0; block < blocks_.size() && block * blockSize < end; ++block) {
            zPoint3d64f off = blocks_[block].centre - middle_;
            if (toAxis) off = off - dot(off, normal_) * normal_;
            if (lengthOf(off) > 1.000001 * (distance + blocks_[block].radius)) continue; // rounded
            for (z64s i = block * blockSize; i < std::min((block + 1) * blockSize, end); ++i) visit(i);
        }
    }
    zPoint3d64f at(z32s vertex) const { return toDouble(points_[vertex]) - middle_; }
    z64f areaOfLid(z64s begin, z64s end) const;
    zResult look(z64s begin, z64s end, BeyondLid& found);
    z64f shareInSlice(zPoint3d64f place, z64f height) const;
    zResult findSides();
    zPoint3d64f thinnestAxis(z64f& thickness) const;
    void lookAround();
    void findSlopes();
    void followRays(Ray* rays, z64s count);
    bool isLidLike(z64s facet) const;
    zResult findFacing();
    z64f riseOf(const Side& side, z64f distance) const;
    Height heightAt(zPoint3d64f place) const;

    Items<zPoint3d32f> points_;
    Items<RvoBcdFacet> facets_;
    z64s firstLid_ = 0;
    z64f low_ = 0, high_ = 0;
    MeshParts parts_;
    Buffer<z32s> floors_; // parts
    Buffer<Block> blocks_;
    // of one lid
    z64s begin_ = 0, end_ = 0;
    zPoint3d64f middle_ = {}, normal_ = {};
    z64f share_ = 0; // of the area of its parts that is left when they are added with their directions
    z64f area_ = 0, halfWidth_ = 0, radius_ = 0;
    z64f farthest_ = 0; // of its corners from the middle
    Facing above_, below_;
    z64f seen_ = 0; // height of another surface that faces the same way and shows through the hole; 0: none
    z32s seenPart_ = -1;
    Buffer<Side> sides_;
    Buffer<z8u> sideOf_; // of vertices on the border: one more than its number
    Buffer<z64f> distances_;
};
