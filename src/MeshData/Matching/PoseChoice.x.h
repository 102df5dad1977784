// Tells which of like poses a part has.
#pragma once

#include "MeshData/Matching/MeshMatch.x.h"

constexpr z64f nearMatch = 0.02; // of the template's size

// The mean square of the distances from the template; far ones count alike.
struct Misfit {
    z64f all = 0;
    z64f ofOthers = 0; // what lies beside the template's box adds

    // Jaws beside the part fit no pose, which would make all seem alike.
    bool isLike(const Misfit& other, z64f alike = 1.2) const {
        const z64f inCommon = std::min(ofOthers, other.ofOthers);
        return std::max(all, other.all) - inCommon < alike * (std::min(all, other.all) - inCommon);
    }
};
Misfit misfitOf(const MatchTemplate& reference, const Buffer<SurfacePoint>& points,
                const RvoTransform3D& moved);

zResult takeSome(const Buffer<SurfacePoint>& points, z64s most, Buffer<SurfacePoint>& some);

// Round parts fit their template in many turns, and a search by a few points takes any of them. Gives the
// best two poses that differ from `moved` by a turn about a main axis of the template, if they fit about as
// well.
zResult findTurned(RvoJobQueue* queue, RvoGeomBcd* templateMesh, const MatchTemplate& reference,
                   const Buffer<SurfacePoint>& points, const RvoTransform3D& moved,
                   Buffer<RvoTransform3D>& turned);
