// The scan lies beside the template by up to a few cells and is turned a bit, and a chamber may be cast
// deeper as a whole. What differs beyond that, over an area, is a thing or another chamber.
#include "Utilities/ConnectedAreas.h"
#include "Utilities/NormalEquations.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

namespace {

// Calls visit(cell, height) with what a map shows at each cell when it is turned round its middle and moved,
// in cells. Its border goes on.
template <class Visit>
void forEachMoved(Map<z32s> from, zPoint64f middle, zPoint64f move, z64f turn, Visit&& visit) {
    const z64f c = std::cos(turn), s = std::sin(turn);
    const auto within = [](z64f at, z64s count) { return std::clamp(at, 0.0, z64f(count - 1)); };
    for (z64s i = 0; i < from.count(); ++i) {
        const z64f x = z64f(i % from.columns) - middle.x, y = z64f(i / from.columns) - middle.y;
        const z64f column = within(c * x - s * y + move.x + middle.x, from.columns),
                   row = within(s * x + c * y + move.y + middle.y, from.rows);
        const z64s left = z64s(column), top = z64s(row);
        const z64f part = column - z64f(left), below = row - z64f(top);
        const z64s right = std::min(left + 1, from.columns - 1);
        const z32s *const a = from.row(top), *const b = from.row(std::min(top + 1, from.rows - 1));
        const z64f upper = a[left] + part * (z64f(a[right]) - a[left]),
                   under = b[left] + part * (z64f(b[right]) - b[left]);
        visit(i, upper + below * (under - upper));
    }
}

class TemplateComparison {
public:
    zResult read(Map<z32s> heights, Map<z8u> known, Map<z32s> model, Map<z8u> parts, z64f limit) {
        limit_ = limit;
        if (!grid_.surround(parts)) return 1;
        TRY(grid_.meansOf(heights, known, seen_));
        TRY(grid_.meansOf(model, {}, model_));
        TRY(grid_.middlesOf(parts, parts_));
        TRY(grid_.middlesOf(known, known_));
        TRY(wanted_.allocate(seen_.size()));
        TRY(lowest_.allocate(seen_.size()));
        TRY(highest_.allocate(seen_.size()));
        moveTemplate();
        return 1;
    }

    // Lays the template on what is alike, whatever else there is.
    void align() {
        constexpr z32s rounds = 8;
        constexpr z64f firmness = 1e-4; // round chambers may lie turned by any angle
        for (z32s round = 0; round < rounds; ++round) {
            LinearFit<freedoms> fit;
            forEachCell([&](z64s i, const z64f* terms, z64f miss) {
                const z64f slack = z64f(highest_[i]) - lowest_[i] + limit_, share = 2 * miss / slack;
                const z64f likeness = 1 / (1 + share * share);
                fit.add(terms, miss, likeness * likeness / (slack * slack));
            });
            z64f step[freedoms];
            fit.solve(step, firmness);
            for (z32s k = 0; k < freedoms; ++k) move_[k] += step[k];
            move_[0] = std::clamp(move_[0], -deepest * limit_, deepest * limit_);
            moveTemplate();
        }
    }

    zResult measure(z64f& volume) {
        constexpr z64s largestSpot = 6; // cells; the outlier filter takes them away
        enum : z8u { alike, higher, lower };
        Buffer<z8u> kinds;
        Buffer<z64f> misses;
        TRY(kinds.allocate(seen_.size()));
        TRY(misses.allocate(seen_.size()));
        forEachCell([&](z64s i, const z64f*, z64f miss) {
            const z64f height = wanted_[i] + miss;
            misses[i] = std::abs(miss);
            kinds[i] = height > highest_[i] + limit_ ? higher : height < lowest_[i] - limit_ ? lower : alike;
        });
        ConnectedAreas areas;
        TRY(areas.find(grid_.rows, grid_.columns,
                       [&](z64s y, z64s x) { return kinds[y * grid_.columns + x]; }));
        volume = 0;
        areas.forEachStretch(0, grid_.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
            if (areas.size(area) <= largestSpot) return;
            for (z64s x = begin; x < end; ++x) volume += misses[y * grid_.columns + x];
        });
        volume *= z64f(grid_.block * grid_.block);
        return 1;
    }

    // The template as it lies on the scan, but for its height.
    void place(Map<z32s> model, Map<z32s> placed) const {
        const z64f block = z64f(grid_.block);
        forEachMoved(model, grid_.middleOf(grid_.rows / 2, grid_.columns / 2),
                     {block * move_[1], block * move_[2]}, move_[3],
                     [&](z64s i, z64f height) { placed.data[i] = roundInt32(height); });
    }

private:
    static constexpr z32s freedoms = 4; // along z, x and y, and round z
    static constexpr z64f deepest = 2;  // of the limit: how much deeper a good chamber may be

    Map<z32s> map(Buffer<z32s>& cells) const { return {cells.data(), grid_.rows, grid_.columns}; }
    z64f right(z64s x) const { return z64f(x - grid_.columns / 2); }
    z64f down(z64s y) const { return z64f(y - grid_.rows / 2); }
    void moveTemplate() {
        constexpr z64f reach = 1.5; // cells, for edges and steep walls
        const zPoint64f middle = {z64f(grid_.columns / 2), z64f(grid_.rows / 2)};
        forEachMoved(map(model_), middle, {move_[1], move_[2]}, move_[3],
                     [&](z64s i, z64f height) { wanted_[i] = roundInt32(height + move_[0]); });
        gather(map(wanted_), map(lowest_), reach, [](z32s a, z32s b) { return std::min(a, b); });
        gather(map(wanted_), map(highest_), reach, [](z32s a, z32s b) { return std::max(a, b); });
    }
    // Calls visit(cell, terms, miss) for the chamber's cells: how far each lies above the moved template, and
    // how much another step would change that.
    template <class Visit> void forEachCell(Visit&& visit) const {
        for (z64s y = 1; y + 1 < grid_.rows; ++y)
            for (z64s x = 1; x + 1 < grid_.columns; ++x) {
                const z64s i = y * grid_.columns + x;
                if (parts_[i] == besideChamber || !known_[i]) continue;
                const z64f alongX = (z64f(wanted_[i + 1]) - wanted_[i - 1]) / 2,
                           alongY = (z64f(wanted_[i + grid_.columns]) - wanted_[i - grid_.columns]) / 2;
                const z64f terms[freedoms] = {1, alongX, alongY, right(x) * alongY - down(y) * alongX};
                visit(i, &terms[0], z64f(seen_[i]) - wanted_[i]);
            }
    }

    CoarseGrid grid_;
    z64f limit_ = 0;
    z64f move_[freedoms] = {};
    Buffer<z32s> seen_, model_;              // by cell
    Buffer<z32s> wanted_, lowest_, highest_; // of the moved template, there and around
    Buffer<z8u> parts_, known_;
};

}

zResult measureDifferences(Map<z32s> heights, Map<z8u> known, Map<z32s> model, Map<z8u> parts, z64f limit,
                           z64f& volume, Map<z32s> placed) {
    TemplateComparison comparison;
    TRY(comparison.read(heights, known, model, parts, limit));
    comparison.align();
    comparison.place(model, placed);
    return comparison.measure(volume);
}
