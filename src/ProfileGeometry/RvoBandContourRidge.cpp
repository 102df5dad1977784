// The ridge is measured around its centre, in bins of half a degree: each has the ridge's mean radius there.
// Where the ridge has a gap, other areas fill it if they go on at its radius.
#include "ProfileGeometry/RvoBandContour.x.h"

#include "Utilities/BandSums.h"
#include "Utilities/Geometry/AngleTable.h"

namespace {

constexpr z32s binCount = 720, mostReach = 4;

// Sums of radii, weighted with heights.
struct RadiusSums {
    z64f radii = 0, weights = 0;

    void operator+=(const RadiusSums& other) {
        radii += other.radii;
        weights += other.weights;
    }
    z64f mean() const { return radii / weights; }
};

enum class Fit { Unknown, Follows, Misses }; // the ridge

struct RidgeBin {
    RadiusSums ridge, fill;
    z64f nearest = 1e9, farthest = 0;
    z64f radius = 0;
    z32s owner = 0; // the rank of the area that the bin has its data from; 0 for none
    Fit fit = Fit::Unknown;
};

// Where a pixel lies around the centre. It counts in all bins up to `reach` away, more of them near the
// centre.
struct Place {
    z32s bin, reach;
    z64f radius;
};

struct Ridge {
    const BandRun& run;
    BandRegions regions;
    z64f lift = 0; // makes all heights positive: they are weights
    z64f x = 0, y = 0;
    z64f width = 0;
    RidgeBin bins[binCount];

    z64f weightAt(z64s row, z64s column) const { return run.heights.at(row, column) + lift; }
    Place placeOf(z64s row, z64s column) const {
        const z32f dx = z32f(z64f(column) - x), dy = z32f(z64f(row) - y);
        const z64f radius = std::sqrt(z64f(dx) * dx + z64f(dy) * dy);
        const z32s reach = z32s(3 * binCount / (3 * radius + binCount) + 0.5) + 1;
        return {z32s(turnsOf(dy, dx) * binCount + 0.5f) % binCount, reach, radius};
    }
    template <class Visit> static void forEachBin(const Place& place, Visit&& visit) {
        for (z32s i = -place.reach; i <= place.reach; ++i) visit((place.bin + i + binCount) % binCount);
    }

    template <class Sums, class Add> zResult sum(Sums& sums, Add&& add) const {
        return sumInBands(run.queue, run.heights.rows, sums, [&](z64s first, z64s last, Sums& band) {
            regions.forEachStretch(first, last, [&](z64s row, z64s begin, z64s end, z32s rank) {
                for (z64s column = begin; column < end; ++column) add(band, row, column, rank);
            });
        });
    }

    zResult findCentre();
    zResult measure();
    zResult fillEmptyBins();
    void acceptFill(z32s from, z32s step);
    void closeRest();
    void clearOthers() const;
};

zResult Ridge::findCentre() {
    struct Lowest {
        z32s height = std::numeric_limits<z32s>::max();
        void operator+=(const Lowest& other) { height = std::min(height, other.height); }
    } lowest;
    TRY(sum(lowest, [&](Lowest& band, z64s row, z64s column, z32s) {
        band.height = std::min(band.height, run.heights.at(row, column));
    }));
    lift = lowest.height > 0 ? 0 : 1 - z64f(lowest.height);

    struct Centre {
        z64f x = 0, y = 0, weight = 0;
        void operator+=(const Centre& other) { x += other.x, y += other.y, weight += other.weight; }
    } centre;
    TRY(sum(centre, [&](Centre& band, z64s row, z64s column, z32s rank) {
        if (rank != 1) return;
        const z64f weight = weightAt(row, column);
        band += {weight * z64f(column), weight * z64f(row), weight};
    }));
    x = centre.x / centre.weight;
    y = centre.y / centre.weight;
    return 1;
}

// Pixels are summed by bin and reach first, and then spread.
zResult Ridge::measure() {
    struct Cell {
        RadiusSums sums;
        z64f nearest, farthest;
    };
    struct Cells {
        Cell of[mostReach + 1][binCount];
        void operator+=(const Cells& other) {
            for (z32s reach = 1; reach <= mostReach; ++reach)
                for (z32s bin = 0; bin < binCount; ++bin) {
                    Cell& own = of[reach][bin];
                    const Cell& more = other.of[reach][bin];
                    own.sums += more.sums;
                    own.nearest = std::min(own.nearest, more.nearest);
                    own.farthest = std::max(own.farthest, more.farthest);
                }
        }
    };
    Buffer<Cells> cells;
    TRY(cells.allocate(1));
    for (auto& row : cells[0].of)
        for (Cell& cell : row) cell.nearest = RidgeBin{}.nearest;
    TRY(sum(cells[0], [&](Cells& band, z64s row, z64s column, z32s rank) {
        if (rank != 1) return;
        const Place place = placeOf(row, column);
        const z64f weight = weightAt(row, column);
        Cell& cell = band.of[place.reach][place.bin];
        cell.sums += {weight * place.radius, weight};
        cell.nearest = std::min(cell.nearest, place.radius);
        cell.farthest = std::max(cell.farthest, place.radius);
    }));
    for (z32s reach = 1; reach <= mostReach; ++reach)
        for (z32s from = 0; from < binCount; ++from) {
            const Cell& cell = cells[0].of[reach][from];
            forEachBin({from, reach, 0}, [&](z32s i) {
                bins[i].ridge += cell.sums;
                bins[i].nearest = std::min(bins[i].nearest, cell.nearest);
                bins[i].farthest = std::max(bins[i].farthest, cell.farthest);
            });
        }
    z64f widths = 0, filled = 0;
    for (RidgeBin& bin : bins) {
        if (!(bin.ridge.weights > 0)) continue;
        bin.radius = bin.ridge.mean();
        bin.owner = 1;
        bin.fit = Fit::Follows;
        widths += bin.farthest - bin.nearest;
        ++filled;
    }
    width = 2 * widths / filled;
    return 1;
}

// An empty bin gets the data of the largest area that reaches it.
zResult Ridge::fillEmptyBins() {
    struct Owners {
        z32s of[binCount] = {};
        void operator+=(const Owners& other) {
            for (z32s i = 0; i < binCount; ++i)
                if (other.of[i] && (!of[i] || other.of[i] < of[i])) of[i] = other.of[i];
        }
    } owners;
    for (z32s i = 0; i < binCount; ++i) owners.of[i] = bins[i].owner;
    TRY(sum(owners, [&](Owners& band, z64s row, z64s column, z32s rank) {
        if (rank == 1) return;
        forEachBin(placeOf(row, column), [&](z32s i) {
            if (!band.of[i] || rank < band.of[i]) band.of[i] = rank;
        });
    }));
    struct Fill {
        RadiusSums of[binCount];
        void operator+=(const Fill& other) {
            for (z32s i = 0; i < binCount; ++i) of[i] += other.of[i];
        }
    } fill;
    TRY(sum(fill, [&](Fill& band, z64s row, z64s column, z32s rank) {
        if (rank == 1) return;
        const Place place = placeOf(row, column);
        const z64f weight = weightAt(row, column);
        forEachBin(place, [&](z32s i) {
            if (owners.of[i] == rank) band.of[i] += {weight * place.radius, weight};
        });
    }));
    for (z32s i = 0; i < binCount; ++i) {
        bins[i].owner = owners.of[i];
        bins[i].fill = fill.of[i];
    }
    return 1;
}

void accept(RidgeBin& bin) {
    bin.fit = Fit::Follows;
    bin.ridge += bin.fill;
    bin.radius = bin.ridge.mean();
}

// From bin to bin: what lies beside the ridge goes on at its radius, or it doesn't, and the rest of the area
// with it.
void Ridge::acceptFill(z32s from, z32s step) {
    for (z32s i = 0; i < binCount; ++i) {
        RidgeBin& bin = bins[from + i * step];
        const RidgeBin& last = bins[(from + (i - 1) * step + binCount) % binCount];
        if (!(bin.fill.weights > 0) || bin.fit != Fit::Unknown) continue;
        Fit fit = Fit::Unknown;
        if (last.owner == bin.owner)
            fit = last.fit;
        else if (last.fit == Fit::Follows)
            fit = std::abs(bin.fill.mean() - last.radius) < width ? Fit::Follows : Fit::Misses;
        bin.fit = fit;
        if (fit == Fit::Follows) accept(bin);
    }
}

void Ridge::closeRest() {
    closeGaps(
        binCount, [&](z64s i) -> z64f& { return bins[i].radius; },
        [&](z64s i) { return bins[i].fit == Fit::Follows; });
    for (RidgeBin& bin : bins)
        if (bin.fill.weights > 0 && bin.fit == Fit::Unknown &&
            std::abs(bin.fill.mean() - bin.radius) < 2 * width)
            accept(bin);
}

void Ridge::clearOthers() const {
    constexpr z64f widths = 3; // each twice the ridge's own: what lies so near stays
    runInBands(run.queue, run.heights.rows, [&](z64s row) {
        z64s done = 0;
        z32s* const heights = run.heights.row(row);
        regions.forEachStretch(row, row + 1, [&](z64s, z64s begin, z64s end, z32s rank) {
            std::fill(heights + done, heights + begin, 0);
            done = end;
            for (z64s column = begin; column < end && rank > 1; ++column) {
                const Place place = placeOf(row, column);
                const RidgeBin& bin = bins[place.bin];
                const bool isPart = bin.owner == rank && bin.fit == Fit::Follows;
                if (!isPart && !(std::abs(bin.radius - place.radius) < widths * width)) heights[column] = 0;
            }
        });
        std::fill(heights + done, heights + run.heights.columns, 0);
    });
}

}

zResult keepRidge(const BandRun& run) {
    constexpr z32s shortGap = binCount / 100; // bins
    Ridge ridge{run, {}};
    TRY(ridge.regions.find(run.queue, run.mask, run.maskValue));
    if (!ridge.regions.count) return 1;
    TRY(ridge.findCentre());
    TRY(ridge.measure());

    z32s gap = 0, longest = 0; // a gap may go on from the last bin to the first one
    for (z32s i = 0; i < 2 * binCount; ++i) {
        gap = ridge.bins[i % binCount].owner ? 0 : gap + 1;
        longest = std::max(longest, gap);
    }
    if (longest > shortGap) {
        TRY(ridge.fillEmptyBins());
        ridge.acceptFill(0, 1);
        ridge.acceptFill(binCount - 1, -1);
    }
    ridge.closeRest();
    ridge.clearOthers();
    return 1;
}
