// Tells which of like poses a part has.
#pragma once

#include "MeshData/Matching/MeshMatch.x.h"

constexpr z64f nearMatch = 0.02; // of the template's size

// How well points lie on the template in a pose, to compare with another one. What lies on it in neither, as
// jaws and the table do, tells nothing.
class Misfit {
public:
    zResult measure(const MatchTemplate& reference, const Buffer<SurfacePoint>& points,
                    const RvoTransform3D& moved);
    bool isBetterThan(const Misfit& other) const;
    bool isLike(const Misfit& other, z64f alike = 1.2) const;

private:
    struct Sums {
        z64f own = 0, others = 0;
    };
    Sums compare(const Misfit& other) const;

    Buffer<z32f> squares_; // of each point's distance, up to `farthest_`
    z32f farthest_ = 0;
};

zResult takeSome(const Buffer<SurfacePoint>& points, z64s most, Buffer<SurfacePoint>& some);

// The template's middle, about which a symmetric part can be turned.
class TemplatePlace {
public:
    TemplatePlace(RvoGeomBcd* mesh, z64f size);
    // Brings the part to the same place, turned as it lies.
    RvoTransform3D withoutTurn(const RvoTransform3D& moved) const;
    // How far the part moves and turns: the sum of squares of some ways.
    z64f wayOf(const RvoTransform3D& moved) const;

private:
    zPoint3d64f middle_;
    z64f size_;
};

// Round parts fit their template in many turns, and a search by a few points takes any of them. Gives the
// best two poses that differ from `moved` by a turn about a main axis of the template, if they fit about as
// well.
zResult findTurned(RvoJobQueue* queue, RvoGeomBcd* templateMesh, const MatchTemplate& reference,
                   const Buffer<SurfacePoint>& points, const RvoTransform3D& moved,
                   Buffer<RvoTransform3D>& turned);
