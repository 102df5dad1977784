// Steps that change the facets and the vertices of a mesh by turns.
#pragma once

#include "MeshData/VertexFacets.x.h"
#include "Utilities/UnevenWork.h"

#include <algorithm>
#include <atomic>

// In each round all facets are worked on, which may need their corners as the last round left them, and then
// all vertices, which may need the facets around them.
//
// Neighbours in a mesh mostly have numbers close together. So a piece of it can go through all rounds by
// itself, while it is in the processor's cache. In each round it loses those at its ends that need the next
// piece. Such a gap is closed, in the same order, by who is done with the second of the two pieces at it.
class MeshRounds {
public:
    VertexFacets around;

    zResult prepare(RvoJobQueue* queue, const RvoGeomBcd* mesh, Items<RvoBcdFacet> facets, z64s vertexCount) {
        queue_ = queue;
        facetCount_ = facets.count;
        vertexCount_ = vertexCount;
        FacetCorners corners;
        TRY(corners.prepare(queue, mesh, facets, vertexCount));
        TRY(around.setUp(corners));
        const Items<const FacetCorners::Range> blocks = corners.blocks();
        TRY(before_.allocate(blocks.count + 1));
        TRY(after_.allocate(blocks.count + 1));
        after_[blocks.count] = vertexCount;
        for (z64s i = 0; i < blocks.count; ++i) before_[i + 1] = std::max(before_[i], blocks[i].end);
        for (z64s i = blocks.count; i > 0; --i) after_[i - 1] = std::min(after_[i], blocks[i - 1].begin);
        TRY(within_.allocate(blocks.count + 1));
        for (z64s i = 0, begin = 0, end = 0; i <= blocks.count; ++i) {
            while (after_[begin] < before_[i]) ++begin;
            while (end < blocks.count && before_[end + 1] <= after_[i]) ++end;
            within_[i] = {begin, end};
        }
        return 1;
    }

    // Calls facets(round, begin, end) and vertices(round, begin, end) for ranges of them.
    template <class Facets, class Vertices>
    zResult run(z64s rounds, Facets&& facets, Vertices&& vertices) const {
        const auto work = [&](z64s round, Range blocks, Range corners) {
            constexpr z64s size = FacetCorners::blockSize;
            if (blocks.begin < blocks.end)
                facets(round, blocks.begin * size, std::min(blocks.end * size, facetCount_));
            if (corners.begin < corners.end) vertices(round, corners.begin, corners.end);
        };
        const z64s pieces = piecesFor(rounds);
        if (pieces == 0) {
            for (z64s round = 0; round < rounds; ++round) {
                TRY(inBands(facetCount_, [&](z64s begin, z64s end) { facets(round, begin, end); }));
                TRY(inBands(vertexCount_, [&](z64s begin, z64s end) { vertices(round, begin, end); }));
            }
            return 1;
        }
        const auto closeGapBehind = [&](z64s piece) {
            for (z64s round = 0; round < rounds; ++round) {
                const Range last = blocksOfPiece(piece, pieces, round),
                            next = blocksOfPiece(piece + 1, pieces, round);
                work(round, {last.end, next.begin}, {verticesWithin(last).end, verticesWithin(next).begin});
            }
        };
        Buffer<z32s> done; // of the two pieces at each gap
        TRY(done.allocate(pieces + 1));
        return runOneByOne(queue_, pieces, [&](z64s piece) {
            for (z64s round = 0; round < rounds; ++round) {
                const Range blocks = blocksOfPiece(piece, pieces, round);
                work(round, blocks, verticesWithin(blocks));
            }
            for (const z64s gap : {piece, piece + 1}) // before the piece, and behind it
                if (std::atomic_ref(done[gap])++ == 1) closeGapBehind(gap - 1);
        });
    }

private:
    using Range = FacetCorners::Range;

    template <class Work> zResult inBands(z64s count, Work&& work) const {
        return runInBands(queue_, count, [&](z64s begin, z64s end) -> zResult {
            work(begin, end);
            return 1;
        });
    }

    // The vertices that no other blocks of facets use.
    Range verticesWithin(Range blocks) const { return {before_[blocks.begin], after_[blocks.end]}; }
    Range blocksOfPiece(z64s piece, z64s pieces, z64s round) const {
        const z64s count = before_.size() - 1;
        Range blocks = {piece * count / pieces, (piece + 1) * count / pieces};
        for (; round > 0; --round) blocks = {within_[blocks.begin].begin, within_[blocks.end].end};
        return blocks;
    }
    // As many as something of each is left in the last round. 0 when the mesh is too small, or its numbers
    // are in no order.
    z64s piecesFor(z64s rounds) const {
        const z64s fewest = 2 * RvoJobQueue_ThreadCount(queue_), blocks = before_.size() - 1;
        constexpr z64s usual = 128; // blocks
        const auto lasts = [&](z64s pieces) {
            for (z64s piece = 0; piece < pieces; ++piece) {
                const Range facets = blocksOfPiece(piece, pieces, rounds - 1),
                            vertices = verticesWithin(facets);
                if (facets.begin >= facets.end || vertices.begin >= vertices.end) return false;
            }
            return true;
        };
        for (z64s pieces = std::max(fewest, blocks / usual); fewest > 0 && pieces >= fewest;
             pieces = pieces * 3 / 4)
            if (lasts(pieces)) return pieces;
        return 0;
    }

    RvoJobQueue* queue_ = nullptr;
    z64s facetCount_ = 0, vertexCount_ = 0;
    // For each block of facets: where the vertices of those before it end, and where those from it on begin.
    Buffer<z64s> before_, after_;
    // The blocks that use no other vertices than those of the blocks from here on, or up to here, alone.
    Buffer<Range> within_;
};
