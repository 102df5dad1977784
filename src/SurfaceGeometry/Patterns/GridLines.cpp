#include "SurfaceGeometry/Patterns/GridLines.h"

#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Fits/PolynomialRow.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr z64s mostLines = 64;

// A place among the lines of a family.
struct Place {
    z64s line; // the nearest one
    z64f off;  // from it, in lines
    z64f cosine, sine;

    explicit Place(z64f position)
        : line(std::lround(position)),
          off(position - z64f(line)),
          cosine(std::cos(2 * std::numbers::pi * off)),
          sine(std::sin(2 * std::numbers::pi * off)) {}
    // Of the gap between two lines.
    z64s gap() const { return line - (off < 0); }
};

// Where `row` and `column` are kept; -1 for what is too far away.
z64s cellOf(z64s row, z64s column) {
    row += mostLines / 2, column += mostLines / 2;
    const bool isInside = std::min(row, column) >= 0 && std::max(row, column) < mostLines;
    return isInside ? row * mostLines + column : -1;
}

// The pieces of one family's lines.
class Pieces {
public:
    zResult make() {
        TRY(pieces_.allocate(mostLines * mostLines * parts));
        std::fill(pieces_.begin(), pieces_.end(), Piece{});
        return 1;
    }
    void add(const Place& own, const Place& crossing, z64f grey, z64f x, z64f y) {
        const z64f along = crossing.off + (crossing.off < 0) - besideCrossing;
        const z64s part = z64s(std::floor(along / partLength)), cell = cellOf(own.line, crossing.gap());
        if (part < 0 || part >= parts || cell < 0) return;
        Piece& piece = pieces_[cell * parts + part];
        piece.wave.add({1, own.cosine, own.sine}, grey);
        piece.x += x, piece.y += y, piece.position += z64f(own.line) + own.off;
        piece.lowest = std::min(piece.lowest, own.off), piece.highest = std::max(piece.highest, own.off);
        ++piece.count;
    }
    // Where the middles of whole pieces lie, and as z their place on the board.
    zResult places(bool areBright, Owned<zArray1>& list) {
        z64s most = 0, count = 0;
        for (const Piece& piece : pieces_) most = std::max(most, piece.count);
        const auto isWhole = [&](const Piece& piece) { // from one middle between two lines to the next one
            return 4 * piece.count > 3 * most && std::min(-piece.lowest, piece.highest) > 0.43;
        };
        for (const Piece& piece : pieces_) count += isWhole(piece);
        TRY(makeArray<zPoint3d32f>(list, count));
        zPoint3d32f* place = itemsOf<zPoint3d32f>(list).data;
        for (Piece& piece : pieces_) {
            if (!isWhole(piece)) continue;
            z64f wave[3];
            piece.wave.solve(wave);
            const z64f sign = areBright ? 1 : -1, n = z64f(piece.count);
            const z64f off = std::atan2(sign * wave[2], sign * wave[1]) / (2 * std::numbers::pi);
            *place++ = {z32f(piece.x / n), z32f(piece.y / n), z32f(piece.position / n - off)};
        }
        return 1;
    }

private:
    static constexpr z64s parts = 2; // of a line between two crossings
    static constexpr z64f besideCrossing = 0.25, partLength = (1 - 2 * besideCrossing) / parts; // in lines

    struct Piece {
        LinearFit<3> wave{3}; // across the line: 1, cosine, sine
        z64f x = 0, y = 0, position = 0;
        z64f lowest = 0, highest = 0; // beside the line
        z64s count = 0;
    };
    Buffer<Piece> pieces_;
};

// The light in the gaps between the lines.
class Gaps {
public:
    zResult make() { return gaps_.allocate(mostLines * mostLines); }

    void add(const Place& a, const Place& b, z64f grey, z64f x, z64f y) {
        constexpr z64f besideLine = 0.3; // in lines; nearer pixels show the line itself
        const z64s cell = cellOf(a.gap(), b.gap());
        if (std::min(std::abs(a.off), std::abs(b.off)) < besideLine || cell < 0) return;
        Gap& gap = gaps_[cell];
        gap.x += x, gap.y += y, gap.grey += grey, ++gap.count;
    }
    zResult places(Owned<zArray1>& list) const {
        const auto isSeen = [](const Gap& gap) { return gap.count > 0; };
        TRY(makeArray<zPoint3d32f>(list, std::count_if(gaps_.begin(), gaps_.end(), isSeen)));
        zPoint3d32f* place = itemsOf<zPoint3d32f>(list).data;
        for (const Gap& gap : gaps_)
            if (isSeen(gap))
                *place++ = {z32f(gap.x / gap.count), z32f(gap.y / gap.count), z32f(gap.grey / gap.count)};
        return 1;
    }

private:
    struct Gap {
        z64f x, y, grey, count;
    };
    Buffer<Gap> gaps_;
};

}

zResult GridLines::take(const Map<zPoint3d32f>& image, const Map<z16s>& mask, const GridArea& area) {
    constexpr z64s samples = 400; // along the shorter side, at least
    area_ = area;
    step_ = std::max<z64s>(std::min(area.x1 - area.x0, area.y1 - area.y0) / samples, 1);
    columns_ = (area.x1 - area.x0) / step_;
    rows_ = (area.y1 - area.y0) / step_;
    TRY(greys_.allocate(columns_ * rows_));
    for (z64s y = 0; y < rows_; ++y)
        for (z64s x = 0; x < columns_; ++x) {
            const z64s top = area.y0 + y * step_, left = area.x0 + x * step_;
            z32f sum = 0, count = 0;
            for (z64s row = top; row < top + step_; ++row)
                for (z64s column = left; column < left + step_; ++column)
                    if (hasGrey(mask.at(row, column))) sum += image.at(row, column).x, ++count;
            greys_[y * columns_ + x] = count > 0 ? sum / count : -1;
        }
    return 1;
}

zResult GridLines::fit(z32s order, zArray1* places, RvoPolynomial* form) {
    TRY(RvoPolynomMap_SetOrder(fitter_, order));
    return RvoPolynomMap_PolynArray1Point3D(fitter_, places, form, 0);
}

// The middle half of the points says which line is which.
zResult GridLines::begin(const Map<zPoint3d32f>& points, z64f spacing) {
    TRY(RvoPolynomMap_Construct(fitter_.out(), nullptr));
    TRY(RvoPolynomial_Construct(light_.out(), nullptr));
    Owned<zArray1> places;
    TRY(makeArray<zPoint3d32f>(places, (columns_ / 2) * (rows_ / 2)));
    for (const z32s family : {0, 1}) {
        zPoint3d32f* place = itemsOf<zPoint3d32f>(places).data;
        for (z64s y = rows_ / 4; y < rows_ / 4 + rows_ / 2; ++y)
            for (z64s x = columns_ / 4; x < columns_ / 4 + columns_ / 2; ++x) {
                const zPoint3d32f& point = points.at(area_.y0 + y * step_, area_.x0 + x * step_);
                const z64f position = (family ? point.y : point.x) / spacing;
                *place++ = {z32f(unitX(z64f(x))), z32f(unitY(z64f(y))), z32f(position)};
            }
        TRY(RvoPolynomial_Construct(forms_[family].out(), nullptr));
        TRY(fit(1, places, forms_[family]));
    }
    areBright_ = findBrightness();
    for (RvoPolynomial* form : {forms_[0].get(), forms_[1].get()})
        RvoPolynomial_Coefficients(form)[0] += 0.5 * areBright_;
    return 1;
}

// Lines are thinner than the gaps between them: a wave of half the spacing has its crests on bright ones, and
// its troughs on dark ones.
bool GridLines::findBrightness() {
    z64f waves = 0, greys = 0, products = 0, count = 0;
    for (z64s row = rows_ / 4; row < rows_ / 4 + rows_ / 2; ++row) {
        const PolynomialRow first(forms_[0], unitY(z64f(row))), second(forms_[1], unitY(z64f(row)));
        for (z64s column = columns_ / 4; column < columns_ / 4 + columns_ / 2; ++column) {
            const z64f grey = greys_[row * columns_ + column], x = unitX(z64f(column));
            if (grey < 0) continue;
            const z64f wave =
                std::cos(4 * std::numbers::pi * first(x)) + std::cos(4 * std::numbers::pi * second(x));
            waves += wave, greys += grey, products += wave * grey, ++count;
        }
    }
    return products * count > waves * greys;
}

// Measures all pieces in the middle of the area, up to the share `reach` of it.
zResult GridLines::measure(z64f reach, Owned<zArray1> (&places)[2]) {
    Pieces pieces[2];
    Gaps gaps;
    for (Pieces& own : pieces) TRY(own.make());
    TRY(gaps.make());
    const z64s left = z64s(z64f(columns_) * (1 - reach) / 2), top = z64s(z64f(rows_) * (1 - reach) / 2);
    for (z64s row = top; row < rows_ - top; ++row) {
        const z64f y = unitY(z64f(row));
        const PolynomialRow first(forms_[0], y), second(forms_[1], y), light(light_, y);
        for (z64s column = left; column < columns_ - left; ++column) {
            const z64f grey = greys_[row * columns_ + column], x = unitX(z64f(column));
            if (grey < 0) continue;
            const Place a(first(x)), b(second(x));
            pieces[0].add(a, b, grey - light(x), x, y);
            pieces[1].add(b, a, grey - light(x), x, y);
            gaps.add(a, b, grey, x, y);
        }
    }
    for (const z32s family : {0, 1}) TRY(pieces[family].places(areBright_, places[family]));
    Owned<zArray1> ground;
    TRY(gaps.places(ground));
    const z64s count = zArray_Length(ground, 0);
    return count > 0 ? fit(count > 30 ? 3 : count > 8 ? 1 : 0, ground, light_) : 1;
}

// Fits the plainest form that follows the lines: others would leave them behind the outermost ones. With two
// lines the form stays as it is.
zResult GridLines::follow(zArray1* list, RvoPolynomial* form, z32s mostOrder, z32s* lines, z64f* variance) {
    const Items<zPoint3d32f> places = itemsOf<zPoint3d32f>(list);
    *lines = 0, *variance = 1;
    if (places.count < 1) return 1;
    const auto [low, high] = std::minmax_element(places.begin(), places.end(),
                                                 [](const auto& a, const auto& b) { return a.z < b.z; });
    *lines = z32s(std::lround(high->z - low->z)) + 1;
    z32s most = std::min({*lines - 2, std::max(*lines / 2, 3), mostOrder});
    while (places.count < 2 * polynomialTermsOf(most)) --most;
    if (most < 1) return 1;
    z64f variances[9] = {};
    for (z32s order = 1; order <= most; ++order) {
        TRY(fit(order, list, form));
        for (const zPoint3d32f& place : places) {
            const z64f rest = place.z - RvoPolynomial_Value(form, place.x, place.y);
            variances[order] += rest * rest / z64f(places.count - polynomialTermsOf(order));
        }
    }
    const z64f least = *std::min_element(variances + 1, variances + most + 1);
    z32s order = 1;
    while (variances[order] > 2 * least) ++order;
    *variance = variances[order];
    return fit(order, list, form);
}

void GridLines::placePoints(const Map<zPoint3d32f>& points, z64f spacing) const {
    const auto sampleAt = [&](z64s pixel) { return (z64f(pixel) + 0.5) / z64f(step_) - 0.5; };
    for (z64s row = area_.y0; row < area_.y1; ++row) {
        const z64f y = unitY(sampleAt(row - area_.y0));
        const PolynomialRow first(forms_[0], y), second(forms_[1], y);
        for (z64s column = area_.x0; column < area_.x1; ++column) {
            const z64f x = unitX(sampleAt(column - area_.x0));
            points.at(row, column).x = z32f((first(x) - 0.5 * areBright_) * spacing);
            points.at(row, column).y = z32f((second(x) - 0.5 * areBright_) * spacing);
        }
    }
}

zResult GridLines::correct(const Map<zPoint3d32f>& points, z64f spacing, z32s mostOrder) {
    constexpr z32s fewestLines = 5;      // with fewer, a bent image looks straight
    constexpr z64f mostDeviation = 0.02; // in lines
    isCorrected_ = false;
    TRY(begin(points, spacing));
    z32s lines[2] = {};
    z64f variances[2] = {};
    for (const z64f reach : {0.5, 0.5, 0.6, 0.7, 0.8, 0.9, 1.0, 1.0, 1.0}) {
        Owned<zArray1> places[2];
        TRY(measure(reach, places));
        for (const z32s f : {0, 1})
            TRY(follow(places[f], forms_[f], std::clamp(mostOrder, 1, 8), &lines[f], &variances[f]));
    }
    isCorrected_ = std::min(lines[0], lines[1]) >= fewestLines &&
                   std::max(variances[0], variances[1]) < mostDeviation * mostDeviation;
    if (isCorrected_) placePoints(points, spacing);
    return 1;
}
