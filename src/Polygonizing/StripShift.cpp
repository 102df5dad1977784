// Both scans are drawn on the same cells, seen from above, and compared with one of them moved by some cells
// this way and that. Moves that fit no worse than the best one can't be told from it: the shortest of these
// is what the scans show with certainty. Along a groove, that leaves the shift across it.
#include "Polygonizing/StripShift.h"

#include "Utilities/Median.h"
#include "Utilities/SeededRandom.h"

namespace {

constexpr z64s border = 8; // cells round what both scans show
constexpr z32f unknown = -1e30f;
constexpr z32f hollow = 1e5f; // so much below its rim lies a hole through which nothing is seen

struct Cells {
    z64s columns = 0, rows = 0;
    Buffer<z32f> heights;          // mm
    Buffer<z32f> shadows;          // mm: up to so much above it something may lie in the dark
    ScanPixel begin, end = {0, 0}; // of the scan's pixels that are drawn
    z64s rim = 0;                  // pixels that fill cells only in part

    bool isInside(z64s column, z64s row) const {
        return column >= 0 && row >= 0 && column < columns && row < rows;
    }
    bool isDrawn(ScanPixel pixel) const {
        return pixel.row >= begin.row + rim && pixel.row < end.row - rim &&
               pixel.column >= begin.column + rim && pixel.column < end.column - rim;
    }
    z32f& at(z64s column, z64s row) { return heights[row * columns + column]; }
    z32f at(z64s column, z64s row) const { return heights[row * columns + column]; }
};

// From the common frame to columns and rows of cells and to heights in mm.
struct StripView {
    RvoTransform3D toCells;
    z64s columns = 0, rows = 0;
    z64f cell = 0; // mm
};

// False when the scans look from too different sides, or share next to nothing.
bool findView(const ComparedScan& first, const ComparedScan& second, z64s pixels, StripView& view) {
    constexpr z64f leastFacing = 0.6; // cosine
    constexpr z64f mostCells = 1 << 19;
    constexpr z64s samples = 40, fewest = 12;
    if (!(dot(first.up(), second.up()) > leastFacing)) return false;
    const zPoint3d64f up = normalized(first.up() + second.up()), y = normalized(cross(up, first.across())),
                      x = cross(y, up);
    zPoint3d64f low = {-1e30, -1e30, 0}, high = {1e30, 1e30, 0};
    for (const ComparedScan* scan : {&first, &second}) {
        const SharedPart shared(*scan, scan == &first ? second : first);
        zPoint3d64f begin = {1e30, 1e30, 0}, end = {-1e30, -1e30, 0};
        ComparedScan::forSamples(shared.begin, shared.end, samples, [&](ScanPixel pixel) {
            zPoint3d64f place;
            if (!scan->findPlace(pixel, place)) return;
            const z64f u = dot(x, place), v = dot(y, place);
            begin = {std::min(begin.x, u), std::min(begin.y, v), 0};
            end = {std::max(end.x, u), std::max(end.y, v), 0};
        });
        low = {std::max(low.x, begin.x), std::max(low.y, begin.y), 0};
        high = {std::min(high.x, end.x), std::min(high.y, end.y), 0};
    }
    const z64f width = high.x - low.x, height = high.y - low.y;
    if (!(width > 0 && height > 0)) return false;
    view.cell =
        z64f(pixels) * std::max({first.pitch(), second.pitch(), std::sqrt(width * height / mostCells)});
    if (!(view.cell < std::min(width, height))) return false;
    const z64f margin = z64f(border) * view.cell;
    view.columns = z64s((width + 2 * margin) / view.cell);
    view.rows = z64s((height + 2 * margin) / view.cell);
    const z64f k = 1 / view.cell, left = low.x - margin, bottom = low.y - margin;
    view.toCells = {k * x.x, k * x.y,     k * x.z, -k * left, k * y.x, k * y.y,
                    k * y.z, -k * bottom, up.x,    up.y,      up.z,    0};
    return std::min(view.columns, view.rows) > fewest + 2 * border;
}

// What lies highest in each cell. Of points that hardly differ, the higher ones would mostly show noise.
zResult drawCells(const ComparedScan& scan, const ComparedScan& other, const StripView& view, Cells& cells) {
    cells.columns = view.columns;
    cells.rows = view.rows;
    TRY(cells.heights.allocate(view.columns * view.rows));
    std::fill(cells.heights.begin(), cells.heights.end(), unknown);
    TRY(cells.shadows.allocate(cells.heights.size()));
    const SharedPart shared(scan, other);
    const z64s step = std::max<z64s>(1, z64s(view.cell / scan.pitch()));
    const z64s beyond = border * step;
    cells.rim = 2 * step;
    cells.begin = {std::max<z64s>(shared.begin.row - beyond, 0),
                   std::max<z64s>(shared.begin.column - beyond, 0)};
    cells.end = {std::min(shared.end.row + beyond, scan.rows()),
                 std::min(shared.end.column + beyond, scan.columns())};
    for (z64s row = cells.begin.row; row < cells.end.row; row += step)
        for (z64s column = cells.begin.column; column < cells.end.column; column += step) {
            zPoint3d64f place;
            if (!scan.findPlace({row, column}, place)) continue;
            const zPoint3d64f p = pointToOuter(view.toCells, place);
            const z64s x = toInt32(std::floor(p.x + 0.5)), y = toInt32(std::floor(p.y + 0.5));
            if (cells.isInside(x, y) && p.z > cells.at(x, y) + view.cell) cells.at(x, y) = z32f(p.z);
        }
    return 1;
}

// A gap in a line of cells.
struct Gap {
    z32f before = unknown, after = unknown; // the heights at its ends
    z32f line = unknown;                    // between them
    bool isSmall = false;

    bool isClosed() const { return before > unknown && after > unknown; }
    z32f higher() const { return std::max(before, after); }
    z32f lower() const { return std::min(before, after); }
    // Beside a wall lies its shadow.
    bool isShadow(z64f cell) const { return isClosed() && higher() - lower() > 2 * cell; }
};

// For each cell without a height the gap in its row, or with `isDown` in its column.
zResult findGaps(const Cells& cells, bool isDown, Buffer<Gap>& gaps) {
    constexpr z64s small = 3;
    const z64s lines = isDown ? cells.columns : cells.rows, length = isDown ? cells.rows : cells.columns,
               step = isDown ? cells.columns : 1, next = isDown ? 1 : cells.columns;
    TRY(gaps.allocate(cells.heights.size()));
    for (z64s line = 0; line < lines; ++line) {
        const auto indexOf = [=](z64s i) { return line * next + i * step; };
        z64s last = -1;
        for (z64s i = 0; i <= length; ++i) {
            if (i < length && !(cells.heights[indexOf(i)] > unknown)) continue;
            Gap gap = {last < 0 ? unknown : cells.heights[indexOf(last)],
                       i == length ? unknown : cells.heights[indexOf(i)], unknown, i - last - 1 <= small};
            for (z64s k = last + 1; k < i; ++k) {
                gap.line = gap.before + (gap.after - gap.before) * z32f(k - last) / z32f(i - last);
                gaps[indexOf(k)] = gap;
            }
            last = i;
        }
    }
    return 1;
}

// In shadows lies the ground beside them. Other gaps are holes, unless they are small. Where there is nothing
// more along the scan's rows, its field may end; along its columns it is the part.
zResult fillGaps(const ComparedScan& scan, const StripView& view, Cells& cells) {
    constexpr z64f farther = 12; // cells: maps may have a border without heights
    const RvoTransform3D& m = view.toCells;
    const RvoTransform3D toCommon = RvoGeomCommon_Affine_T(m);
    const bool isTravelDown = std::abs(dot(scan.across(), {m.r00, m.r01, m.r02})) * view.cell > 0.7;
    Buffer<Gap> alongRows, alongColumns;
    TRY(findGaps(cells, !isTravelDown, alongRows));
    TRY(findGaps(cells, isTravelDown, alongColumns));
    const auto pixelAt = [&](z64s i, z64f onward, z32f height) {
        const z64f x = z64f(i % cells.columns), y = z64f(i / cells.columns);
        ScanPixel pixel;
        scan.findPixel(pointToOuter(toCommon, {isTravelDown ? x : x + onward, isTravelDown ? y + onward : y,
                                               z64f(height)}),
                       pixel);
        return pixel;
    };
    for (z64s i = 0; i < cells.heights.size(); ++i) {
        if (cells.heights[i] > unknown) continue;
        const Gap &row = alongRows[i], &column = alongColumns[i];
        const z32f end = std::max(row.higher(), column.higher());
        if (!(end > unknown) || !cells.isDrawn(pixelAt(i, 0, end))) continue;
        if (!row.isClosed() && row.higher() > unknown) continue;
        z32f& height = cells.heights[i];
        if (row.isShadow(view.cell) || column.isShadow(view.cell)) {
            height = std::min(row.isShadow(view.cell) ? row.lower() : -unknown,
                              column.isShadow(view.cell) ? column.lower() : -unknown);
            cells.shadows[i] = std::max(row.isShadow(view.cell) ? row.line : height,
                                        column.isShadow(view.cell) ? column.line : height) -
                               height;
            continue;
        }
        const z64f onward = column.before > unknown ? farther : -farther;
        if (!column.isClosed() && !(column.higher() > unknown && scan.isInside(pixelAt(i, onward, end))))
            continue;
        const bool isSmall = (row.isClosed() && row.isSmall) || (column.isClosed() && column.isSmall);
        height = isSmall ? end : end - hollow;
    }
    return 1;
}

struct StripSample {
    z64s column, row;
    z32f height;    // mm
    z32f shadow;    // mm
    z32f tolerance; // mm: what a cell aside may change
    bool isSecond;  // of the second scan
    bool isUsual;   // taken for its place, others since the surface changes there
};

struct Move {
    z64s x, y;
    z64f length() const { return std::hypot(z64f(x), z64f(y)); }
};

class StripComparison {
public:
    Cells cells[2];
    z64f cell = 0; // mm

    zResult takeSamples();
    // `isKnown`: a shift was found, or there is none.
    zResult find(z64f least, z64f& shift, bool& isKnown);

private:
    static constexpr z8u wrong = 200, unseen = 255;
    static constexpr z64f trifle = 2; // mean error that isn't worth a word

    zResult takeSamplesOf(const Cells& scan, bool isSecond);
    // The cell of the other scan there when the second one is moved; -1 when it shows nothing.
    z64s cellAt(const StripSample& sample, Move move) const {
        const z64s sign = sample.isSecond ? 1 : -1;
        const z64s x = sample.column + sign * move.x, y = sample.row + sign * move.y;
        const Cells& other = cells[!sample.isSecond];
        return other.isInside(x, y) && other.at(x, y) > unknown ? y * other.columns + x : -1;
    }
    zResult findPlane(Move move, FittedPlane& plane, z64f& spread);
    z8u errorOf(const StripSample& sample, Move move, const FittedPlane& plane) const;
    zResult compare(Move move);
    // How far off the scans are in some blocks, 0 to `wrong`.
    struct MeanError {
        z64f mean, seen;
    };
    MeanError errorIn(z64s firstBlock, z64s endBlock, z64s move) const;
    // Whether a move mends so much in so many places that it can't be chance. Without one: whether any could.
    bool isClear(z64s firstBlock, z64s endBlock, const z8u* mended) const;
    z64f findIn(z64s firstBlock, z64s endBlock) const;
    // Whether the scans agree so well that all short moves make it much worse.
    bool isBestNearby() const;

    Buffer<StripSample> samples_;
    Buffer<z64s> blocks_; // where the samples of a few cells begin that lie together
    Buffer<Move> moves_;  // the first one is none
    Buffer<z8u> errors_;  // of all samples for each move
    z64f cut_ = 0;        // mm; what lies farther apart isn't the same
};

zResult StripComparison::takeSamplesOf(const Cells& scan, bool isSecond) {
    constexpr z64s arm = 3, mostUsual = 2000, mostChanges = 4000;
    constexpr z32f clear = 0.5, noisy = 5; // mm; times the usual one
    struct Bend {
        z32f size;
        z64s index;
    };
    Buffer<Bend> bends;
    Buffer<z32f> usual;
    TRY(bends.reserve(scan.heights.size()));
    const z64s down = scan.columns;
    for (z64s row = arm; row < scan.rows - arm; ++row)
        for (z64s i = row * down + arm; i < (row + 1) * down - arm; ++i) {
            const z32f *const h = &scan.heights[i], left = h[-arm], right = h[arm], above = h[-arm * down],
                              below = h[arm * down];
            if (!(std::min({*h, left, right, above, below}) > unknown)) continue;
            const z32f bend = std::max(std::abs(left + right - 2 * *h), std::abs(above + below - 2 * *h));
            TRY(bends.append({std::min(bend, clear) * z32f(0.8 + 0.2 * randomAt(1, z64u(i))), i}));
        }
    const auto add = [&](const Bend& bend, bool isUsual) {
        const z32f* const h = &scan.heights[bend.index];
        const auto [low, high] = std::minmax({*h, h[1], h[-1], h[down], h[-down]});
        return samples_.append({bend.index % down, bend.index / down, *h, scan.shadows[bend.index],
                                std::max(high - *h, *h - low), isSecond, isUsual});
    };
    const z64s stride = bends.size() / mostUsual + 1;
    for (z64s i = stride / 2; i < bends.size(); i += stride) {
        TRY(add(bends[i], true));
        TRY(usual.append(bends[i].size));
    }
    const z32f noise = noisy * medianOf(usual);
    Bend* const end =
        std::partition(bends.begin(), bends.end(), [=](const Bend& b) { return b.size > noise; });
    Bend* const last = bends.begin() + std::min<z64s>(mostChanges, end - bends.begin());
    std::nth_element(bends.begin(), last, end, [](const Bend& a, const Bend& b) { return a.size > b.size; });
    for (const Bend* bend = bends.begin(); bend != last; ++bend) TRY(add(*bend, false));
    return 1;
}

// Along the strip, those of a block lie together.
zResult StripComparison::takeSamples() {
    constexpr z64s block = 4;
    for (const bool isSecond : {false, true}) TRY(takeSamplesOf(cells[isSecond], isSecond));
    const bool isWide = cells[0].columns > cells[0].rows;
    const auto placeOf = [=](const StripSample& s) {
        const z64s x = s.column / block, y = s.row / block;
        return isWide ? x << 32 | y : y << 32 | x;
    };
    std::sort(samples_.begin(), samples_.end(), [&](const StripSample& a, const StripSample& b) {
        return std::tuple(placeOf(a), a.isSecond, a.row, a.column, a.isUsual) <
               std::tuple(placeOf(b), b.isSecond, b.row, b.column, b.isUsual);
    });
    for (z64s i = 0; i < samples_.size(); ++i)
        if (i == 0 || placeOf(samples_[i]) != placeOf(samples_[i - 1])) TRY(blocks_.append(i));
    return blocks_.append(samples_.size());
}

// How the second scan lies above the first one and leans against it: that is no shift.
zResult StripComparison::findPlane(Move move, FittedPlane& plane, z64f& spread) {
    constexpr z64s every = 4, fewest = 20;
    Buffer<zPoint3d64f> gaps;
    Buffer<z64f> values;
    z64s count = 0;
    for (const StripSample& sample : samples_) {
        if (!sample.isUsual || ++count % every) continue;
        const z64s cell = cellAt(sample, move);
        if (cell < 0 || sample.shadow > 0 || cells[!sample.isSecond].shadows[cell] > 0) continue;
        const z32f other = cells[!sample.isSecond].heights[cell];
        if (!(std::min(other, sample.height) > -hollow / 2)) continue;
        const z64f gap = sample.isSecond ? sample.height - other : other - sample.height;
        TRY(gaps.append({z64f(sample.column), z64f(sample.row), gap}));
    }
    plane = {};
    for (z32s round = 0; round < 3; ++round) {
        values.clear();
        for (const zPoint3d64f& p : gaps) TRY(values.append(p.z - plane.at(p.x, p.y)));
        const z64f middle = medianOf(values);
        for (z64f& value : values) value = std::abs(value - middle);
        spread = deviationFromMedian * medianOf(values);
        PlaneSums sums;
        for (const zPoint3d64f& p : gaps)
            if (std::abs(p.z - plane.at(p.x, p.y) - middle) <= 3 * spread) sums.add(p);
        plane.centre.z += middle;
        if (sums.count > fewest) sums.solve({}, &plane);
    }
    return 1;
}

z8u StripComparison::errorOf(const StripSample& sample, Move move, const FittedPlane& plane) const {
    const z64s cell = cellAt(sample, move);
    if (cell < 0) return unseen;
    const z32f other = cells[!sample.isSecond].heights[cell];
    const z64f away = plane.at(z64f(sample.column), z64f(sample.row));
    z64f gap = other - sample.height + (sample.isSecond ? away : -away);
    const z64f depth = 10 * cut_;
    const bool isHole = sample.height < -hollow / 2, isOtherHole = other < -hollow / 2;
    if (isHole == isOtherHole ? isHole : sample.tolerance > hollow / 2) return 0;
    if (isHole) return gap - hollow < -depth ? 0 : wrong;
    if (isOtherHole) return gap + hollow > depth ? 0 : wrong;
    if (sample.shadow > 0) gap = std::max(gap - sample.shadow, 0.);
    if (std::abs(gap) <= sample.tolerance) return 0;
    if (const z64f shadow = cells[!sample.isSecond].shadows[cell]; shadow > 0)
        gap = std::min(gap + shadow, 0.);
    const z64f part = std::max(std::abs(gap) - sample.tolerance, 0.) / cut_;
    return z8u(wrong * std::min(part * part, 1.));
}

zResult StripComparison::compare(Move move) {
    constexpr z64f ofCell = 0.02; // even clean scans of slopes differ by so much
    FittedPlane plane;
    z64f spread = 0;
    TRY(findPlane(move, plane, spread));
    if (moves_.empty()) cut_ = std::max(3 * spread, ofCell * cell);
    TRY(moves_.append(move));
    for (const StripSample& sample : samples_) TRY(errors_.append(errorOf(sample, move, plane)));
    return 1;
}

StripComparison::MeanError StripComparison::errorIn(z64s firstBlock, z64s endBlock, z64s move) const {
    const z8u* const errors = &errors_[move * samples_.size()];
    z64s sum = 0, count = 0;
    for (z64s i = blocks_[firstBlock]; i < blocks_[endBlock]; ++i)
        if (errors[i] != unseen) sum += errors[i], ++count;
    return {z64f(sum) / z64f(std::max<z64s>(count, 1)), z64f(count)};
}

bool StripComparison::isClear(z64s firstBlock, z64s endBlock, const z8u* mended) const {
    constexpr z64f clearly = 4; // deviations
    const z8u* const errors = errors_.data();
    z64f better = 0, worse = 0, squares = 0;
    for (z64s b = firstBlock; b < endBlock; ++b) {
        z64s gain = 0;
        for (z64s i = blocks_[b]; i < blocks_[b + 1]; ++i)
            if (errors[i] != unseen && !(mended && mended[i] == unseen))
                gain += errors[i] - (mended ? mended[i] : 0);
        (gain > 0 ? better : worse) += z64f(std::abs(gain));
        squares += z64f(gain) * z64f(gain);
    }
    return better > 3 * worse && better - worse > clearly * std::sqrt(squares);
}

// In cells; 0 when it is unsure.
z64f StripComparison::findIn(z64s firstBlock, z64s endBlock) const {
    constexpr z64f nearly = 0.75, mostLost = 0.2;
    const MeanError before = errorIn(firstBlock, endBlock, 0);
    z64f lowest = before.mean;
    z64s best = 0;
    for (z64s i = 1; i < moves_.size(); ++i) {
        const MeanError error = errorIn(firstBlock, endBlock, i);
        if (error.mean < lowest && error.seen > (1 - mostLost) * before.seen) best = i, lowest = error.mean;
    }
    const z64f enough = before.mean - nearly * (before.mean - lowest);
    if (best == 0 || before.mean - lowest < trifle ||
        !isClear(firstBlock, endBlock, &errors_[best * samples_.size()]))
        return 0;
    // Where half of the way fits worse than its ends, a pattern repeats, and nobody knows by how much it
    // moved.
    const auto half = std::find_if(moves_.begin(), moves_.end(), [&](const Move& move) {
        return move.x == moves_[best].x / 2 && move.y == moves_[best].y / 2;
    });
    const z64f between = errorIn(firstBlock, endBlock, half - moves_.begin()).mean;
    if (between - before.mean > (between - lowest) / 2) return 0;
    const auto shortest = std::find_if(moves_.begin(), moves_.end(), [&](const Move& move) {
        return errorIn(firstBlock, endBlock, &move - moves_.begin()).mean <= enough;
    });
    Move found = *shortest;
    lowest = 1e30;
    for (const Move& move : moves_) {
        if (std::max(std::abs(move.x - shortest->x), std::abs(move.y - shortest->y)) > 1) continue;
        const z64f error = errorIn(firstBlock, endBlock, &move - moves_.begin()).mean;
        if (error < lowest) found = move, lowest = error;
    }
    return found.length();
}

bool StripComparison::isBestNearby() const {
    constexpr z64f least = 2, muchWorse = 2;
    const z64s blocks = blocks_.size() - 1;
    const z64f limit = muchWorse * errorIn(0, blocks, 0).mean;
    return std::ranges::all_of(moves_, [&](const Move& move) {
        return move.length() < least || errorIn(0, blocks, &move - moves_.begin()).mean > limit;
    });
}

zResult StripComparison::find(z64f least, z64f& shift, bool& isKnown) {
    constexpr z64s reach = 10;
    constexpr z64f ofWidth = 0.25; // of a strip
    constexpr z64f near = 3;
    shift = 0;
    isKnown = true;
    TRY(compare({0, 0}));
    const z64s blocks = blocks_.size() - 1;
    if (!(cut_ > 0) || errorIn(0, blocks, 0).mean < trifle / 4 || !isClear(0, blocks, nullptr)) return 1;

    const z64f farthest =
        std::min<z64f>(reach, ofWidth * z64f(std::min(cells[0].columns, cells[0].rows) - 2 * border));
    Buffer<Move> moves;
    for (z64s y = -reach; y <= reach; ++y)
        for (z64s x = -reach; x <= reach; ++x)
            if (const Move move = {x, y}; move.length() > 0 && move.length() <= farthest)
                TRY(moves.append(move));
    std::stable_sort(moves.begin(), moves.end(), [](Move a, Move b) { return a.length() < b.length(); });
    for (const Move move : moves) {
        if (move.length() >= near && moves_[moves_.size() - 1].length() < near && isBestNearby()) return 1;
        TRY(compare(move));
    }
    // Of a sensor that is turned, the ends of the strip lie aside.
    for (const auto& [begin, end] :
         {std::pair<z64s, z64s>{0, blocks}, {0, blocks / 3}, {2 * blocks / 3, blocks}})
        shift = std::max(shift, findIn(begin, end));
    isKnown = shift > 0;
    if (shift < least) shift = 0;
    return 1;
}

}

zResult findStripShift(const ComparedScan& first, const ComparedScan& second, z64f blur, z64f& shift) {
    shift = 0;
    for (const z64s pixels : {1, 3}) {
        StripView view;
        if (!findView(first, second, pixels, view)) return 1;
        StripComparison strip;
        strip.cell = view.cell;
        for (const z32s s : {0, 1}) {
            const ComparedScan &scan = s ? second : first, &other = s ? first : second;
            TRY(drawCells(scan, other, view, strip.cells[s]));
            TRY(fillGaps(scan, view, strip.cells[s]));
        }
        TRY(strip.takeSamples());
        bool isKnown;
        TRY(strip.find(2 + blur / 2 / z64f(pixels), shift, isKnown));
        shift *= view.cell;
        if (isKnown) return 1;
    }
    return 1;
}
