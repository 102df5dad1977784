// The surface under the marks. Bends as high as a part of a mark would change what it looks like, and look
// like marks themselves.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Fits/RvoPolynomial.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>

class BentSurface {
public:
    struct Marked {
        RvoJobQueue* queue;
        Map<z32s> heights;
        Map<z16s> mask;
        z64s halfWidth, halfHeight; // of the marks, pixels
        z64f noise;                 // of single heights, steps
    };
    explicit BentSurface(const Marked& marked)
        : marked_(marked),
          heights_(marked.heights),
          mask_(marked.mask),
          spacing_(std::max<z64s>(marked.halfWidth / 2, 1)),
          reach_(std::max<z64s>(marked.halfWidth * 3 / 2, 10)),
          rows_(heights_.rows / spacing_ + 2),
          columns_(heights_.columns / spacing_ + 2) {}

    // Polynomials around places on a grid, through what most heights lie on. `other` is for places with
    // hardly any.
    zResult find(z32s other);
    // Makes the heights what they were if the surface lay at `level` everywhere.
    zResult level(z32s level) const;
    // How far most heights of a mark lie off it, steps.
    z64f deviationAt(z64s middleRow, z64s middleColumn) const;

private:
    static constexpr z32s order = 4, terms = polynomialTermsOf(order);
    static constexpr z64s fewest = 60;
    static constexpr z64f deviations = 4; // that pieces of one surface may differ by

    struct Samples {
        Buffer<z64f> powers, heights, distances, sorted;
    };
    struct Piece { // u and v are 1 at the end of its reach
        z64f factors[terms] = {};
        z64f deviation = 0;

        void addRow(z64f v, z64f share, z64f (&powersOfU)[order + 1]) const {
            z64f power = share;
            for (z32s j = 0; j <= order; ++j, power *= v)
                for (z32s i = 0; i + j <= order; ++i) powersOfU[i] += power * factors[polynomialTerm(i, j)];
        }
        z64f at(z64f u, z64f v) const {
            z64f row[order + 1] = {};
            addRow(v, 1, row);
            return valueAt(row, u);
        }
        // The plane that leads on from the middle to (u, v), one of which is 0, around that place.
        Piece planeAt(z64f u, z64f v) const {
            const z64f way = u + v, along = (at(u, v) - factors[0]) / way,
                       across = (at(v, u) - at(-v, -u)) / (2 * way);
            return {{at(u, v), u != 0 ? along : across, u != 0 ? across : along}, deviation};
        }
    };

    // Pieces beside each other belong together when one goes on as the other. The most of them are the
    // ground, the others lie on what is higher or lower: there the ground goes on as it does beside it.
    zResult leaveStepsOut();
    bool goesOn(const Piece& from, const Piece& to, z64f u, z64f v, z64f rough) const;
    // Calls visit(piece, u, v) with the way there.
    template <class Visit> zResult visitNeighbours(z64s piece, Visit&& visit) const {
        const z64f way = z64f(spacing_) / z64f(reach_);
        const z64s row = piece / columns_, column = piece % columns_;
        if (column > 0) TRY(visit(piece - 1, -way, 0.0));
        if (column + 1 < columns_) TRY(visit(piece + 1, way, 0.0));
        if (row > 0) TRY(visit(piece - columns_, 0.0, -way));
        return row + 1 < rows_ ? visit(piece + columns_, 0.0, way) : 1;
    }

    static z64f valueAt(const z64f (&factors)[order + 1], z64f u) {
        return (((factors[4] * u + factors[3]) * u + factors[2]) * u + factors[1]) * u + factors[0];
    }

    zResult collect(z64s i, Samples& samples) const;
    // First through the better half of the heights, so that other surfaces and marks don't count.
    void fit(Samples& samples, Piece& piece) const;

    const Marked marked_;
    Map<z32s> heights_;
    Map<z16s> mask_;
    z64s spacing_, reach_, rows_, columns_;
    Buffer<Piece> pieces_;
};
