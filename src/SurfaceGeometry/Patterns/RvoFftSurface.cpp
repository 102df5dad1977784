// The image is stretched onto a square grid, whose spectrum gives the phases of both families of lines. They
// tell where the lines run through the gaps, too. So the gaps are filled with lines, and the phases are found
// once more. A period of the phase is the spacing of the lines.
#include "SurfaceGeometry/Patterns/RvoFftSurface.h"

#include "Filtering/RawHeights.h"
#include "Filtering/RvoPolynomMap.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Patterns/GridLines.h"
#include "SurfaceGeometry/Patterns/LineSpectrum.h"
#include "Utilities/Fits/PolynomialRow.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Maps/Interpolation.h"
#include "Utilities/Maps/RvoArrayValue.h"
#include "Utilities/Maps/RvoGeomSeries.h"

#include <algorithm>
#include <cfloat>

struct RvoFftSurface : zObject {
    z32s size = 1024;
    z32s order = 3;
    z64f lowestFrequency = 4;
    z32s x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    z64f lineSpacing = 0.25;
    bool hasLines = true;
};
DEFINE_CLASS(RvoFftSurface)

zResult RvoFftSurface_Construct(RvoFftSurface** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoFftSurface, FftSize, z32s, size);
DEFINE_SETTER(RvoFftSurface, PolynOrder, z32s, order);
DEFINE_SETTER(RvoFftSurface, MinFrequence, z64f, lowestFrequency);
DEFINE_SETTER(RvoFftSurface, lineSpacing, z64f, lineSpacing);

zResult RvoFftSurface_SetRange(RvoFftSurface* tool, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(tool);
    tool->x0 = x0, tool->y0 = y0, tool->x1 = x1, tool->y1 = y1;
    return 1;
}

DEFINE_GETTER(RvoFftSurface, ProcessSuccess, z32s, hasLines);

namespace {

constexpr z64s border = 20; // cells around the image, which stay empty

// The part of the map that shows the board.
struct Window {
    z64s x0 = 0, y0 = 0, x1 = 0, y1 = 0;
};
Window windowOf(const RvoFftSurface* tool, const zArray2* map) {
    constexpr z64s smallest = 100;
    const z64s columns = zArray_Length(map, 1), rows = zArray_Length(map, 0);
    const Window window = {std::max(tool->x0, 0), std::max(tool->y0, 0), std::min<z64s>(tool->x1, columns),
                           std::min<z64s>(tool->y1, rows)};
    const bool isLarge = window.x1 - window.x0 > smallest && window.y1 - window.y0 > smallest;
    return isLarge ? window : Window{0, 0, columns, rows};
}

// The grey values on both sides of 0.
struct Levels {
    z64f bright = 0, dark = 0;
    bool hasDarkLines = false;           // there are fewer dark cells than bright ones
    z64f lineCosine = 0, markCosine = 0; // of the phase at the edge of a line, and well inside
};

class GridImage {
public:
    zResult make(const RvoFftSurface* tool, const Window& window) {
        n_ = tool->size;
        const z64s columns = window.x1 - window.x0, rows = window.y1 - window.y0;
        if (n_ < 64 || n_ > 32768 || columns < 4 || rows < 4) return zFailure_BadArgument;
        TRY(spectrum_.make(n_));
        window_ = window;
        const z64f cells = z64f(n_ - 2 * border - 1);
        stepX_ = cells / z64f(columns - 1);
        stepY_ = cells / z64f(rows - 1);
        band_ = {stepX_, stepY_, tool->lowestFrequency, z64f(n_ / 2 - border) * std::min(stepX_, stepY_)};
        for (Owned<zArray2>* map : {&image_, &model_, &work_, &phases_[0], &phases_[1]})
            TRY(makeMap<z32f>(*map, n_, n_));
        return makeMap<z16s>(valid_, n_, n_);
    }

    // Takes every `step`-th value of the map, which may have no mask.
    template <class T> void load(const T* values, z64s step, z64s columns, const Map<z16s>& mask) {
        const Map<z32f> image = mapOf<z32f>(image_);
        const Map<z16s> valid = mapOf<z16s>(valid_);
        std::fill_n(image.data, image.count(), 0.0f);
        std::fill_n(valid.data, valid.count(), z16s(0));
        for (z64s r = border; r < n_ - border; ++r) {
            const z64f y = z64f(window_.y0) + z64f(r - border) / stepY_;
            const z64s row = z64s(y);
            if (row <= window_.y0 || row >= window_.y1 - 1) continue;
            for (z64s c = border; c < n_ - border; ++c) {
                const z64f x = z64f(window_.x0) + z64f(c - border) / stepX_;
                const z64s column = z64s(x);
                if (column <= window_.x0 || column >= window_.x1 - 1) continue;
                const T* const at = values + (row * columns + column) * step;
                valid.at(r, c) = !mask || mask.at(row, column) > 0;
                image.at(r, c) =
                    biquadratic<3>(at, columns * step, z32f(x - z64f(column)), z32f(y - z64f(row)));
            }
        }
    }
    void findPhases(z32s families) {
        spectrum_.findPhases(mapOf<z32f>(image_).data, band_, families, phase(0).data, phase(1).data);
    }

    // Separates lines and background. The larger part has no values beyond its mean.
    zResult findLevels() {
        const Map<z32f> image = mapOf<z32f>(image_);
        z64f sums[2] = {}, counts[2] = {};
        for (const z32f value : itemsOf<z32f>(image_.get())) {
            if (value == 0) continue; // mostly cells without a pixel
            sums[value > 0] += value;
            ++counts[value > 0];
        }
        if (!(counts[0] > 0 && counts[1] > 0)) return 0;
        levels_.dark = sums[0] / counts[0];
        levels_.bright = sums[1] / counts[1];
        levels_.hasDarkLines = counts[0] < counts[1];
        const z64f ratio = std::min(counts[0], counts[1]) / std::max(counts[0], counts[1]);
        const z64f angle = 3.141592653589793 * ratio / (1 + ratio + std::sqrt(1 + ratio));
        levels_.lineCosine = std::cos(angle);
        levels_.markCosine = std::cos(angle * 2 / 3);
        const z32f lowest = counts[0] > 2 * counts[1] ? z32f(levels_.dark) : -FLT_MAX;
        const z32f highest = counts[1] > 2 * counts[0] ? z32f(levels_.bright) : FLT_MAX;
        for (z64s i = 0; i < image.count(); ++i) image.data[i] = std::clamp(image.data[i], lowest, highest);
        return 1;
    }

    zResult drawHiddenLines();

    // Where the phases are exact: next to the border they suffer from what lies behind it.
    Window inner(const Window& window) const {
        const z64s columns = window.x1 - window.x0, rows = window.y1 - window.y0;
        const z64s margin = std::min({z64s(1.5 * period()), columns / 4, rows / 4});
        return {window.x0 + margin, window.y0 + margin, window.x1 - margin, window.y1 - margin};
    }
    // From line to line, in pixels of the map.
    z64f period() const { return spectrum_.longestPeriod(band_); }
    Map<z32f> phase(z32s family) const { return mapOf<z32f>(phases_[family]); }
    zArray2* phaseMap(z32s family) const { return phases_[family]; }
    zArray2* validMap() const { return valid_; }
    // Where a pixel of the map lies.
    z64f cellX(z64s column) const { return border + z64f(column - window_.x0) * stepX_; }
    z64f cellY(z64s row) const { return border + z64f(row - window_.y0) * stepY_; }

private:
    z64s n_ = 0;
    Window window_;
    z64f stepX_ = 1, stepY_ = 1; // cells per pixel
    LineBand band_ = {};
    Levels levels_;
    LineSpectrum spectrum_;
    Owned<zArray2> image_, model_, work_, phases_[2], valid_;
};

// Draws lines into the gaps, where the phases say, as bright as those that are seen.
zResult GridImage::drawHiddenLines() {
    const Map<z32f> image = mapOf<z32f>(image_), model = mapOf<z32f>(model_), first = phase(0),
                    second = phase(1);
    const Map<z16s> valid = mapOf<z16s>(valid_);
    const z64f sense = levels_.hasDarkLines ? 1 : -1;
    // From -1 in the middle of a line to 1 between the lines.
    const auto distanceAt = [&](z64s i) {
        const auto cosine = [&](z32f phase) { return sense * std::cos(phase * radiansPerDegree); };
        return std::min(cosine(first.data[i]), cosine(second.data[i]));
    };
    const z32f line = z32f(levels_.hasDarkLines ? levels_.dark : levels_.bright);
    const z32f background = z32f(levels_.hasDarkLines ? levels_.bright : levels_.dark);
    for (z64s i = 0; i < model.count(); ++i)
        model.data[i] = distanceAt(i) < -levels_.lineCosine ? line : background;
    TRY(RvoGeomCommon_SmoothMap32f(model_, work_, 4, 2));

    struct Match {
        z64f seen = 0, drawn = 0;
        z32f factor() const { return drawn != 0 ? z32f(std::abs(seen / drawn)) : 1; }
    } lines, between;
    for (z64s i = 0; i < model.count(); ++i) {
        if (!valid.data[i]) continue;
        const z64f distance = distanceAt(i);
        if (std::abs(distance) < levels_.markCosine) continue;
        Match& match = distance < 0 ? lines : between;
        match.seen += image.data[i];
        match.drawn += model.data[i];
    }
    for (z64s i = 0; i < model.count(); ++i)
        model.data[i] *= (model.data[i] > 0) == (line > 0) ? lines.factor() : between.factor();
    TRY(RvoGeomCommon_SmoothMap32f(model_, work_, 2, 2));

    for (z64s i = 0; i < model.count(); ++i) {
        if (!valid.data[i]) image.data[i] = model.data[i];
        valid.data[i] = 1;
    }
    return RvoGeomCommon_SmoothMap32f(image_, work_, 2, 2);
}

// Gives missing pixels the mean of their neighbours, or that of the image, which is 0.
void takeFromNeighbours(const Map<zPoint3d32f>& image, const Map<z16s>& mask) {
    for (z64s r = 0; r < image.rows; ++r)
        for (z64s c = 0; c < image.columns; ++c) {
            if (hasGrey(mask.at(r, c))) continue;
            z32f sum = 0, count = 0;
            for (z64s y = std::max<z64s>(r - 1, 0); y < std::min(r + 2, image.rows); ++y)
                for (z64s x = std::max<z64s>(c - 1, 0); x < std::min(c + 2, image.columns); ++x)
                    if (hasGrey(mask.at(y, x))) sum += image.at(y, x).x, ++count;
            image.at(r, c).x = count > 0 ? sum / count : 0;
        }
}

// ---- whether there are lines at all

constexpr z64f leastAgreement = 0.1; // lines have 0.25 and more, a blank board up to 0.05
// Glare and dirt may hide some lines. Where they hide more, the polynomials lead anywhere.
constexpr z64f mostLost = 0.05;

// Every third row and column of the image, without what is wider than a sixteenth of the board: uneven light
// would hide faint lines.
class GreySamples {
public:
    zResult take(const Map<zPoint3d32f>& image, const Map<z16s>& mask, const Window& window) {
        x0_ = window.x0 + margin;
        y0_ = window.y0 + margin;
        columns_ = std::max<z64s>((window.x1 - margin - x0_) / step, 0);
        rows_ = std::max<z64s>((window.y1 - margin - y0_) / step, 0);
        TRY(greys_.allocate(columns_ * rows_));
        struct Field {
            z64f sum = 0, count = 0;
        } sums[fields * fields];
        const auto fieldOf = [&](z64s r, z64s c) -> Field& {
            return sums[r * fields / rows_ * fields + c * fields / columns_];
        };
        const auto onValid = [&](auto&& work) {
            for (z64s r = 0; r < rows_; ++r)
                for (z64s c = 0; c < columns_; ++c)
                    if (mask.at(y0_ + r * step, x0_ + c * step) > 0)
                        work(greys_[r * columns_ + c], image.at(y0_ + r * step, x0_ + c * step).x,
                             fieldOf(r, c));
        };
        onValid([](z32f&, z32f grey, Field& field) { field.sum += grey, ++field.count; });
        onValid([](z32f& sample, z32f grey, Field& field) { sample = grey - z32f(field.sum / field.count); });
        return 1;
    }
    struct Agreement {
        z64f all = 0;  // the correlation, 0 to 1
        z64f lost = 0; // the share of the board whose own correlation is too low for lines
    };
    // With lines along which a polynomial of the position has whole multiples of the spacing.
    Agreement agreement(RvoPolynomial* polynomial, z64f spacing, const zArray2* map,
                        zPoint3d64f scale) const {
        constexpr z64s parts = 8; // of the board, each way
        struct Sums {
            z64f product = 0, greys = 0, waves = 0;
            z64f correlation() const {
                return greys > 0 && waves > 0 ? product / std::sqrt(greys * waves) : 0;
            }
        } all, ofParts[parts][parts];
        const z64f originX = z64f(zArray_Length(map, 1) / 2), originY = z64f(zArray_Length(map, 0) / 2);
        for (z64s r = 0; r < rows_; ++r) {
            const PolynomialRow row(polynomial, (z64f(y0_ + r * step) - originY) * scale.y);
            for (z64s c = 0; c < columns_; ++c) {
                const z64f grey = greys_[r * columns_ + c];
                if (grey == 0) continue; // it isn't valid
                const z64f wave = std::cos(360 * radiansPerDegree *
                                           row((z64f(x0_ + c * step) - originX) * scale.x) / spacing);
                for (Sums* sums : {&all, &ofParts[r * parts / rows_][c * parts / columns_]}) {
                    sums->product += grey * wave;
                    sums->greys += grey * grey;
                    sums->waves += wave * wave;
                }
            }
        }
        const z64f sign = all.product < 0 ? -1 : 1;
        Agreement result = {sign * all.correlation()};
        for (const auto& line : ofParts)
            for (const Sums& part : line)
                result.lost += (sign * part.correlation() < leastAgreement) / z64f(parts * parts);
        return result;
    }

private:
    static constexpr z64s margin = 10, step = 3, fields = 4;
    z64s x0_ = 0, y0_ = 0, columns_ = 0, rows_ = 0;
    Buffer<z32f> greys_;
};

// ---- the results

// The positions on the board in place of the image.
void placePoints(const GridImage& grid, const Window& window, z64f spacing, const Map<zPoint3d32f>& points,
                 const Map<z16s>& mask) {
    const Map<z32f> phases[] = {grid.phase(0), grid.phase(1)};
    for (z64s r = 0; r < points.rows; ++r)
        for (z64s c = 0; c < points.columns; ++c) {
            zPoint3d32f& point = points.at(r, c);
            const bool isInside = r >= window.y0 && r < window.y1 && c >= window.x0 && c < window.x1;
            mask.at(r, c) = isInside;
            point.x = point.y = 0;
            if (!isInside) continue;
            const z64f x = grid.cellX(c), y = grid.cellY(r);
            const auto positionOf = [&](const Map<z32f>& phase) {
                const z32f value = biquadratic(&phase.at(z64s(y), z64s(x)), phase.columns,
                                               z32f(x - z64f(z64s(x))), z32f(y - z64f(z64s(y))));
                return z32f((value - 180) / 360 * spacing);
            };
            point.x = positionOf(phases[0]);
            point.y = positionOf(phases[1]);
        }
}

// The phases of both families of lines without their jumps, also where the grid has gaps. The polynomials of
// both are changed.
zResult followPhases(GridImage& grid, RvoPolynomial* mapToX, RvoPolynomial* mapToY) {
    const zPoint3d64f pixels = {1, 1, 1};
    RvoPolynomial* const forms[] = {mapToX, mapToY};
    Owned<RvoPolynomMap> phaseFitter; // of the whole grid
    TRY(RvoPolynomMap_Construct(phaseFitter.out(), nullptr));
    const auto unwrap = [&](z32s family) {
        return RvoPolynomMap_Derivative3orderMap(phaseFitter, grid.phaseMap(family), grid.validMap(),
                                                 forms[family], 360, 0);
    };
    grid.findPhases(2);
    for (const z32s family : {0, 1}) {
        TRY(unwrap(family));
        TRY(RvoPolynomMap_RobustValidPolynMap(phaseFitter, grid.phaseMap(family), grid.validMap(),
                                              forms[family], &pixels, 3, 5, 4, 0));
    }
    TRY(grid.drawHiddenLines());
    grid.findPhases(2);
    for (const z32s family : {0, 1}) TRY(unwrap(family));
    return 1;
}

}

zResult RvoFftSurface_RunGridMap(RvoFftSurface* tool, zArray2* image, zArray2* mask, RvoPolynomial* mapToX,
                                 RvoPolynomial* mapToY, RvoPolynomial* boardToX, RvoPolynomial* boardToY,
                                 zPoint3d64f scale) {
    CHECK(tool);
    tool->hasLines = false;
    const Map<zPoint3d32f> points = mapOf<zPoint3d32f>(image);
    const Map<z16s> valid = mapOf<z16s>(mask);
    if (!points || !haveSameSize(valid, points) || !(tool->lineSpacing > 0)) return zFailure_BadArgument;
    const Window window = windowOf(tool, image);
    const auto setWindow = [](RvoPolynomMap* fitter, const Window& w) {
        return RvoPolynomMap_SetRange(fitter, z32s(w.x0), z32s(w.y0), z32s(w.x1), z32s(w.y1));
    };

    Owned<RvoPolynomMap> fitter;
    TRY(RvoPolynomMap_Construct(fitter.out(), nullptr));
    TRY(setWindow(fitter, window));
    GridLines lines; // before the background is taken away: few lines would bend that
    TRY(lines.take(points, valid, {window.x0, window.y0, window.x1, window.y1}));
    z64f contrast = 0;
    TRY(RvoPolynomMap_NormalizeGridImage(fitter, image, mapToX, &contrast, RvoArrayValueCode_Point3d32fX, 0));
    takeFromNeighbours(points, valid);
    GreySamples greys;
    TRY(greys.take(points, valid, window));

    GridImage grid;
    TRY(grid.make(tool, window));
    grid.load(&points.data->x, 3, points.columns, valid);
    TRY(grid.findLevels());
    TRY(followPhases(grid, mapToX, mapToY));

    placePoints(grid, window, tool->lineSpacing, points, valid);
    constexpr z64f mostCoarseLines = 24; // in view: with more, the phases are as good
    const bool isCoarse =
        z64f(std::min(window.x1 - window.x0, window.y1 - window.y0)) < mostCoarseLines * grid.period();
    if (isCoarse) TRY(lines.correct(points, tool->lineSpacing, tool->order));
    TRY(setWindow(fitter, lines.isCorrected() ? window : grid.inner(window)));
    TRY(RvoPolynomMap_SetOrder(fitter, tool->order));
    TRY(RvoPolynomMap_SetScale(fitter, &scale));
    TRY(RvoPolynomMap_BidirectionPolynMapFromXY(fitter, image, mapToX, mapToY, boardToX, boardToY));
    tool->hasLines = !isCoarse || lines.isCorrected();
    for (RvoPolynomial* form : {mapToX, mapToY}) {
        const GreySamples::Agreement found = greys.agreement(form, tool->lineSpacing, image, scale);
        tool->hasLines =
            tool->hasLines && found.all >= leastAgreement && (isCoarse || found.lost <= mostLost);
    }
    return 1;
}

zResult RvoFftSurface_RunCheckerBoard(RvoFftSurface* tool, zArray2* normals, zArray2* mask, RvoPolynomial*,
                                      RvoPolynomial*, zPoint3d64f) {
    CHECK(tool);
    const Map<zPoint3d16s> map = mapOf<zPoint3d16s>(normals);
    const Map<z16s> valid = mapOf<z16s>(mask);
    if (!map || (valid && !haveSameSize(valid, map))) return zFailure_BadArgument;
    GridImage grid;
    TRY(grid.make(tool, windowOf(tool, normals)));
    for (const z16s* component : {&map.data->x, &map.data->y}) {
        grid.load(component, 3, map.columns, valid);
        grid.findPhases(1);
    }
    return 1;
}
