// Steps that move the vertices of a mesh again and again, and need its normals each time.
#pragma once

#include "MeshData/MeshRounds.x.h"

struct MeshArrays {
    zPoint3d32f* vertices;
    zPoint3d32f* vertexNormals; // null where they aren't needed
    RvoBcdFacet* facets;
    zPoint3d32f* normals;
    RvoBcdFacetDev* records;
    z64s facetCount;
    z32s vertexCount;

    Items<RvoBcdFacet> allFacets() const { return {facets, facetCount}; }
};

// The arrays are made when they are missing.
zResult arraysOf(RvoGeomBcd* mesh, MeshArrays& arrays, bool withVertexNormals);

void setFacetNormals(const MeshArrays& mesh, z64s begin, z64s end); // facets without area go out of use
void smoothFacetNormals(const MeshArrays& mesh, z64s begin, z64s end);
void addFacetNormals(const MeshArrays& mesh, const VertexFacets& around, z64s begin, z64s end);

class MeshNormals {
public:
    MeshArrays arrays;
    MeshRounds rounds;

    // Computes all normals, as RvoGeomBcd_SetVertexNormal does, and is prepared.
    zResult compute(RvoGeomBcd* mesh);

    // For a mesh that has its normals.
    zResult prepare(RvoGeomBcd* mesh) {
        TRY(arraysOf(mesh, arrays, true));
        return rounds.prepare(queueWhen(mesh->ParallelSorted, mesh), mesh, arrays.allFacets(),
                              arrays.vertexCount);
    }

    // Moves the vertices by move(begin, end), and computes all normals anew. Then these are smoothed some
    // times, and use(begin, end) is called for the vertices that are done.
    template <class Move, class Use> zResult renew(z32s smoothings, Move&& move, Use&& use) const {
        return run(moving, smoothing + smoothings, move, use);
    }
    // Smooths the normals as they are.
    template <class Use> zResult smooth(z32s smoothings, Use&& use) const {
        if (smoothings > 0)
            return run(
                smoothing, smoothing + smoothings, [](z64s, z64s) {}, use);
        return run(
            moving, moving + 1, [](z64s, z64s) {}, use);
    }

private:
    static constexpr z64s moving = 0, summing = 1, smoothing = 2; // and all steps after it

    template <class Move, class Use> zResult run(z64s first, z64s end, Move&& move, Use&& use) const {
        return rounds.run(
            end - first,
            [&](z64s round, z64s begin, z64s end) {
                const z64s step = first + round;
                if (step == summing) setFacetNormals(arrays, begin, end);
                if (step >= smoothing) smoothFacetNormals(arrays, begin, end);
            },
            [&, last = end - 1](z64s round, z64s begin, z64s end) {
                const z64s step = first + round;
                if (step == moving) move(begin, end);
                if (step == summing)
                    std::fill(arrays.vertexNormals + begin, arrays.vertexNormals + end, zPoint3d32f{});
                if (step >= summing) addFacetNormals(arrays, rounds.around, begin, end);
                if (step == last) use(begin, end);
            });
    }
};
