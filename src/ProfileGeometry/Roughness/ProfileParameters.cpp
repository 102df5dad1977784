#include "ProfileGeometry/Roughness/ProfileParameters.h"

#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/ProfileMotifs.h"
#include "ProfileGeometry/Roughness/ProfileProbability.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Names/RvoGeomUnits.h"
#include "Utilities/Signals/RVOGeomFftLine.h"

#include <limits>
#include <numeric>

namespace {

constexpr z64f unknown = std::numeric_limits<z64f>::quiet_NaN();

// ---- heights

struct Heights {
    z64f tenPoint = unknown;               // Rz(JIS)
    z64f shown = unknown;                  // of one sampling length
    z64f peak = 0, valley = 0, height = 0; // means of all
    z64f highest = -HUGE_VAL, lowest = HUGE_VAL, largest = 0;
};

// The five highest peaks above the five deepest valleys, as in JIS B 0601 of 1994. What stays within a
// tenth of the height from the mean line is neither.
zResult findTenPointHeight(const EvaluatedProfile& profile, SampleRange range, z64f& height) {
    constexpr z64s most = 5;
    constexpr z64f share = 0.1;
    const z32f *const first = profile.evaluated + range.begin, *const last = profile.evaluated + range.end;
    height = unknown;
    if (first >= last) return 1;
    const auto [lowest, highest] = std::minmax_element(first, last);
    Buffer<Stretch> stretches;
    TRY(findStretches(first, last - first, share * std::max<z64f>(*highest, 0),
                      share * std::max<z64f>(-*lowest, 0), 0, stretches));
    std::sort(stretches.begin(), stretches.end(),
              [](const Stretch& a, const Stretch& b) { return a.extreme > b.extreme; });
    const z64s hills = std::count_if(stretches.begin(), stretches.end(),
                                     [](const Stretch& stretch) { return stretch.extreme >= 0; });
    const z64s count = std::min({hills, stretches.size() - hills, most});
    z64f sum = 0;
    for (z64s i = 0; i < count; ++i)
        sum += stretches[i].extreme - stretches[stretches.size() - 1 - i].extreme;
    if (count > 0) height = sum / z64f(count);
    return 1;
}

zResult findHeights(const EvaluatedProfile& profile, z32s shownLength, Heights& found) {
    const z64f share = 1 / z64f(profile.lengths.size());
    z64f sum = 0, count = 0; // of ten-point heights
    for (const auto& [number, range, heights] : profile.lengths) {
        const z64f height = heights.highest - heights.lowest;
        z64f tenPoint;
        TRY(findTenPointHeight(profile, range, tenPoint));
        if (std::isfinite(tenPoint)) sum += tenPoint, ++count;
        found.peak += share * heights.highest;
        found.valley -= share * heights.lowest;
        found.height += share * height;
        found.highest = std::max(found.highest, heights.highest);
        found.lowest = std::min(found.lowest, heights.lowest);
        found.largest = std::max(found.largest, height);
        if (number < std::max(shownLength, 1)) found.shown = height;
    }
    if (count > 0) found.tenPoint = sum / count;
    return profile.part.isUndivided ? findTenPointHeight(profile, profile.part.whole, found.tenPoint) : 1;
}

// ---- profile elements: a hill with the dale beside it

struct Spread {
    z64f mean = unknown, largest = unknown, deviation = unknown;

    // of count values: value(i)
    template <class Value> void set(z64s count, Value&& value) {
        z64f sum = 0, squares = 0;
        for (z64s i = 0; i < count; ++i) {
            const z64f v = value(i);
            sum += v;
            squares += v * v;
            largest = i > 0 ? std::max(largest, v) : v;
        }
        if (count == 0) return;
        mean = sum / z64f(count);
        deviation = std::sqrt(std::max(squares / z64f(count) - mean * mean, 0.0));
    }
};

// Of stretches that follow each other, without the first and the last one.
void measurePairs(const Buffer<Stretch>& stretches, z64f spacing, Spread& widths, Spread& heights) {
    const z64s pairs = std::max<z64s>(stretches.size() - 3, 0);
    widths.set(pairs, [&](z64s i) { return (stretches[i + 2].end - stretches[i + 1].begin) * spacing; });
    heights.set(pairs, [&](z64s i) { return std::abs(stretches[i + 1].extreme - stretches[i + 2].extreme); });
}

struct Elements {
    Spread widths, heights;
    z64f density = unknown; // of peaks above a level, for each mm
};

zResult findElements(const EvaluatedProfile& profile, z64f cutOff, z64f level, const Heights& heights,
                     Elements& found) {
    // Shares of peak and valley height, and of the cut-off: ISO 4287, 4.3.1.
    constexpr z64f leastHeight = 0.1, leastWidth = 0.01;
    const z32f* const first = profile.evaluated + profile.part.whole.begin;
    const z64s count = profile.part.whole.count();
    Buffer<Stretch> stretches;
    TRY(findStretches(first, count, leastHeight * heights.peak, leastHeight * heights.valley,
                      leastWidth * cutOff / profile.spacing, stretches));
    measurePairs(stretches, profile.spacing, found.widths, found.heights);

    z64s peaks = 0;
    bool isAbove = false;
    for (z64s i = 0; i < count; ++i) {
        peaks += isAbove && first[i] < level;
        isAbove = first[i] >= level;
    }
    if (count > 0) found.density = z64f(peaks) / (z64f(count) * profile.spacing);
    return 1;
}

// ---- slopes

struct Slopes {
    z64f square = unknown, average = unknown, steepest = unknown;
    z64f length = unknown; // of the unrolled profile
    z64f excess = unknown; // of that over the straight length
};

// Of the samples that were measured. Their neighbours may be filled gaps.
Slopes findSlopes(const EvaluatedProfile& profile) {
    constexpr z64s reach = 3; // seven samples tell a slope: ISO 4287, 3.2.9
    const SampleRange range = profile.part.whole;
    z64f squares = 0, sum = 0, steepest = 0, lengths = 0;
    z64s count = 0;
    for (z64s i = range.begin + reach; i < range.end - reach; ++i) {
        if (profile.mask[i] <= 0) continue;
        const z32f* const z = profile.evaluated + i;
        const z64f slope = (45 * (z64f(z[1]) - z[-1]) - 9 * (z64f(z[2]) - z[-2]) + (z64f(z[3]) - z[-3])) /
                           (60 * profile.spacing);
        squares += slope * slope;
        sum += std::abs(slope);
        steepest = std::max(steepest, std::abs(slope));
        lengths += std::sqrt(1 + slope * slope);
        ++count;
    }
    if (count == 0) return {};
    const z64f mean = lengths / z64f(count);
    return {std::sqrt(squares / z64f(count)), sum / z64f(count), steepest,
            mean * z64f(range.count()) * profile.spacing, mean - 1};
}

// ---- waves

// Takes off the straight line that heights lie around.
zResult level(const z32f* heights, z64s count, Buffer<z32f>& result) {
    const z64f middle = z64f(count - 1) / 2, spread = z64f(count) * (z64f(count) * z64f(count) - 1) / 12;
    z64f sum = 0, moment = 0;
    for (z64s i = 0; i < count; ++i) {
        sum += heights[i];
        moment += heights[i] * (z64f(i) - middle);
    }
    TRY(result.allocate(count));
    for (z64s i = 0; i < count; ++i)
        result[i] =
            z32f(heights[i] - sum / z64f(count) - (spread > 0 ? moment / spread * (z64f(i) - middle) : 0));
    return 1;
}

struct Waves {
    z64f correlation = unknown; // the length over which heights are alike
    z64f strongest = unknown;   // wavelength
    Spread widths, heights;     // of the dominant waves
    z64f total = unknown;
};

// The profile goes on at its other end.
z64f correlationLength(const EvaluatedProfile& profile, z64f threshold) {
    const z32f* const z = profile.evaluated + profile.part.whole.begin;
    const z64s count = profile.part.whole.count();
    const auto at = [&](z64s shift) {
        return std::inner_product(z, z + count - shift, z + shift, 0.0) +
               std::inner_product(z + count - shift, z + count, z, 0.0);
    };
    const z64f zero = count > 0 ? at(0) : 0;
    z64f last = 1;
    for (z64s shift = 1; zero > 0 && shift < count / 2; ++shift) {
        const z64f next = at(shift) / zero;
        if (next < threshold) return (z64f(shift - 1) + (last - threshold) / (last - next)) * profile.spacing;
        last = next;
    }
    return unknown;
}

// What remains of the profile around its strongest wave.
zResult findDominantWaves(const EvaluatedProfile& profile, const Buffer<z32f>& heights,
                          const RvoElementItemParams& block, Waves& found) {
    constexpr z64f fewest = 6; // in the profile
    Owned<RVOGeomFftLine> filter;
    Owned<zArray1> line;
    TRY(RVOGeomFftLine_Construct(filter.out(), nullptr));
    TRY(makeArray<zPoint3d64f>(line, heights.size()));
    const Items<zPoint3d64f> points = itemsOf<zPoint3d64f>(line.get());
    for (z64s i = 0; i < points.count; ++i) points[i].y = heights[i];
    z64f wavelength = 0;
    TRY(RVOGeomFftLine_DominantFilter(filter, line, &wavelength,
                                      profileReferences(block).shortestWave / profile.spacing,
                                      z64f(heights.size()) / std::max(block.Deviation, fewest), 1));
    if (!(wavelength > 0)) return 1;
    found.strongest = wavelength * profile.spacing;

    const z64s margin = heights.size() / 12; // the filter takes the profile for periodic
    Buffer<z32f> waves;
    TRY(waves.allocate(heights.size() - 2 * margin));
    for (z64s i = 0; i < waves.size(); ++i) waves[i] = z32f(points[i + margin].y);
    Buffer<Stretch> stretches;
    TRY(findStretches(waves.data(), waves.size(), 0, 0, 0, stretches));
    measurePairs(stretches, profile.spacing, found.widths, found.heights);
    const auto [lowest, highest] = std::minmax_element(waves.begin(), waves.end());
    if (stretches.size() > 3) found.total = z64f(*highest) - *lowest;
    return 1;
}

// ---- the material ratio

z64f levelOf(z32s mode, z64f offset, z64f reference, const MaterialRatio& ratio) {
    const z64f above = std::abs(offset);
    switch (mode) {
    case 0:
        return above;
    case 1:
        return -above;
    case 2:
        return ratio.highest() - above;
    case 3:
        return ratio.heightAt(reference) + above;
    case 4:
        return ratio.heightAt(reference) - above;
    default:
        return 0;
    }
}

z64f heightBetween(const MaterialRatio& ratio, const z64f (&percent)[2]) {
    return std::abs(ratio.heightAt(percent[1]) - ratio.heightAt(percent[0]));
}

// ---- all of them

struct Found {
    const ProfileReferences references;
    const MaterialRatio& ratio;
    const z32s* const levelModes; // Rmr, Rtp, Trc
    const HeightValues& average;
    Heights heights;
    Elements elements;
    Slopes slopes;
    Waves waves;
    MaterialRatio::Core core;
    ProbabilityValues probability = {unknown, unknown, unknown};
    MotifValues roughMotifs = noMotifs, waveMotifs = noMotifs;
    z64f motifHeight = unknown, envelopeHeight = unknown;
    MaterialRatio motifRatio; // of the profile below its envelope
    MaterialRatio::Core motifCore;

    static constexpr MotifValues noMotifs = {unknown, unknown, unknown, unknown, unknown, unknown};

    z64f ratioLevel() const {
        return levelOf(levelModes[0], references.ratioLevel, references.ratioReference, ratio);
    }
    z64f secondRatio() const {
        return ratio.ratioAt(
            levelOf(levelModes[1], references.secondLevel, references.secondReference, ratio));
    }
    z64f motifRatioAtLevel() const {
        return motifRatio.ratioAt(
            levelOf(levelModes[2], references.motifLevel, references.motifReference, motifRatio));
    }
    z64f ratioBelowLevel() const {
        return ratio.ratioAt(ratioLevel() - heightBetween(ratio, references.heightRatios));
    }
    z64f depthAtRatio() const { return ratio.highest() - ratio.heightAt(references.depthRatio); }

    // Triangles, in um2 for each mm of the profile.
    static constexpr z64f areaUnit = 1e6 / 200;
    z64f peakArea() const { return core.peaks * core.peakRatio * areaUnit; }
    z64f valleyArea() const { return core.valleys * (100 - core.valleyRatio) * areaUnit; }

    // In um3 for each mm2.
    static constexpr z64f volumeUnit = 1e7;
    z64f peaksAbove(z64f percent) const { return ratio.above(ratio.heightAt(percent)); }
    z64f valleysBelow(z64f percent) const { return ratio.below(ratio.heightAt(percent)); }
    z64f peakVolume(z64f percent) const { return peaksAbove(percent) * volumeUnit; }
    z64f valleyVolume(z64f percent) const { return valleysBelow(percent) * volumeUnit; }
    z64f coreVolume() const {
        return (peaksAbove(references.volumeRatios[1]) - peaksAbove(references.volumeRatios[0])) * volumeUnit;
    }
    z64f coreVoid() const {
        return (valleysBelow(references.volumeRatios[0]) - valleysBelow(references.volumeRatios[1])) *
               volumeUnit;
    }
};

z64f degrees(z64f slope) { return std::atan(slope) * degreesPerRadian; }
z64f quotient(z64f a, z64f b) { return b == 0 ? 0 : a / b; }

z64f halfLengthByDepth(const MotifValues& motifs) { return quotient(motifs.length, motifs.depth) / 2; }

constexpr auto common = ProfileLetters::Common, perKind = ProfileLetters::PerKind,
               perPrimary = ProfileLetters::PerPrimary;
constexpr z32s own = RvoUnit_OfType, mm = RvoUnit_Millimetre, um = RvoUnit_Micrometre;

struct Parameter {
    const char* label;
    ProfileLetters letters;
    z32s unit; // that is shown
    z64f (*of)(const Found&);
};
// In the order of the feature types.
// clang-format off
using F = const Found&;
constexpr Parameter parameters[] = {
    // Heights. Ra, Rz, Rq, Rv, Rp, Rsk, Rku and Rt: ISO 4287, 4.1 and 4.2
    {"Ra(um)", perKind, um, [](F f) { return f.average.average; }},
    {"Rz(um)", perKind, um, [](F f) { return f.heights.height; }},
    {"Rq(um)", perKind, um, [](F f) { return f.average.square; }},
    {"Rv(um)", perKind, um, [](F f) { return f.heights.valley; }},
    {"Rp(um)", perKind, um, [](F f) { return f.heights.peak; }},
    {"Rsk", perKind, own, [](F f) { return f.average.skewness; }},
    {"Rku", perKind, own, [](F f) { return f.average.kurtosis; }},
    {"Rt(um)", perKind, um, [](F f) { return f.heights.highest - f.heights.lowest; }},
    {"Rz(JIS)(um)", perKind, um, [](F f) { return f.heights.tenPoint; }},
    {"Rp1(um)", perKind, um, [](F f) { return f.heights.highest; }},
    {"Rv1max(um)", perKind, um, [](F f) { return -f.heights.lowest; }},
    {"Rz1max(um)", perKind, um, [](F f) { return f.heights.largest; }},
    {"Rz(n)(um)", perKind, um, [](F f) { return f.heights.shown; }},
    {"Rmax(um)", perKind, um, [](F f) { return f.heights.largest; }},
    {"Rpm(um)", perKind, um, [](F f) { return f.heights.peak; }},
    {"Rt(um)", perKind, um, [](F f) { return f.heights.highest - f.heights.lowest; }},
    {"Rpt(um)", perKind, um, [](F f) { return f.heights.highest; }},
    {"Rvt(um)", perKind, um, [](F f) { return -f.heights.lowest; }},
    {"Rzx(um)", perKind, um, [](F f) { return f.heights.largest; }},

    // Waves
    {"Ral", perKind, own, [](F f) { return f.waves.correlation; }},
    {"Rsw", perKind, own, [](F f) { return f.waves.strongest; }},
    {"WDsm", common, mm, [](F f) { return f.waves.widths.mean; }},
    {"WDc(um)", common, um, [](F f) { return f.waves.heights.mean; }},
    {"WDt(um)", common, um, [](F f) { return f.waves.total; }},

    // Slopes, as angles: ISO 4287, 4.4
    {"Rdq", perKind, own, [](F f) { return degrees(f.slopes.square); }},
    {"Rda", perKind, own, [](F f) { return degrees(f.slopes.average); }},
    {"Rdt", perKind, own, [](F f) { return degrees(f.slopes.steepest); }},
    {"Rdl", perKind, mm, [](F f) { return f.slopes.length; }},
    {"Rdr", common, own, [](F f) { return f.slopes.excess * 100; }},

    // The material ratio: ISO 4287, 4.5
    {"Rmr", perKind, own, [](F f) { return f.ratio.ratioAt(f.ratioLevel()); }},
    {"Rmc(um)", perKind, um, [](F f) { return f.depthAtRatio(); }},
    {"Rdc(um)", perKind, um, [](F f) { return heightBetween(f.ratio, f.references.heightRatios); }},
    {"Rmr(Rz/4)", common, own, [](F f) { return f.ratio.ratioAt(f.heights.height / 4); }},
    {"Rtp(um)", perKind, own, [](F f) { return f.secondRatio(); }}, // percent, whatever it is called
    {"Htp(um)", common, um, [](F f) { return heightBetween(f.ratio, f.references.secondRatios); }},
    {"Rmr_JIS", common, own, [](F f) { return f.ratioBelowLevel(); }},

    // Its core: ISO 13565-2, and from the lines of probability Rpq, Rvq and Rmq: ISO 13565-3
    {"Rk(um)", perKind, um, [](F f) { return f.core.height(); }},
    {"Rpk(um)", perKind, um, [](F f) { return f.core.peaks; }},
    {"Rvk(um)", perKind, um, [](F f) { return f.core.valleys; }},
    {"Mr1", common, own, [](F f) { return f.core.peakRatio; }},
    {"Mr2", common, own, [](F f) { return f.core.valleyRatio; }},
    {"A1", common, own, [](F f) { return f.peakArea(); }},
    {"A2", common, own, [](F f) { return f.valleyArea(); }},
    {"Rpk1(um)", perKind, um, [](F f) { return std::abs(f.ratio.highest() - f.core.top); }},
    {"Rvk1(um)", perKind, um, [](F f) { return std::abs(f.core.bottom - f.ratio.lowest()); }},
    {"CV", common, own, [](F f) { return f.valleyArea() / 1000; }},
    {"APH(um)", common, um, [](F f) { return std::abs(f.ratio.highest() - f.core.top); }},
    {"AVH(um)", common, um, [](F f) { return std::abs(f.core.bottom - f.ratio.lowest()); }},
    {"Rvk/Rk", perKind, own, [](F f) { return quotient(f.core.valleys, f.core.height()); }},
    {"Rpq(um)", perPrimary, um, [](F f) { return f.probability.plateau; }},
    {"Rvq(um)", perPrimary, um, [](F f) { return f.probability.valley; }},
    {"Rmq", perPrimary, own, [](F f) { return f.probability.transition; }},
    {"Rpkx(um)", perKind, um, [](F f) { return std::abs(f.ratio.highest() - f.core.top); }},
    {"Rvkx(um)", perKind, um, [](F f) { return std::abs(f.core.bottom - f.ratio.lowest()); }},

    // Volumes: those that ISO 25178-2 has for areas
    {"Rvm", perKind, own, [](F f) { return f.peakVolume(f.references.volumeRatio); }},
    {"Rvv", perKind, own, [](F f) { return f.valleyVolume(f.references.volumeRatio); }},
    {"Rvmp", perKind, own, [](F f) { return f.peakVolume(f.references.volumeRatios[0]); }},
    {"Rvmc", perKind, own, [](F f) { return f.coreVolume(); }},
    {"Rvvc", perKind, own, [](F f) { return f.coreVoid(); }},
    {"Rvvv", perKind, own, [](F f) { return f.valleyVolume(f.references.volumeRatios[1]); }},

    // Profile elements: ISO 4287, 4.1.4 and 4.3
    {"Rsm", perKind, mm, [](F f) { return f.elements.widths.mean; }},
    {"Rsmx", perKind, own, [](F f) { return f.elements.widths.largest; }},
    {"Rsmq", perKind, own, [](F f) { return f.elements.widths.deviation; }},
    {"Rc(um)", perKind, um, [](F f) { return f.elements.heights.mean; }},
    {"Rcx", perKind, own, [](F f) { return f.elements.heights.largest; }},
    {"Rcq", perKind, own, [](F f) { return f.elements.heights.deviation; }},
    {"Rpc", perKind, own, [](F f) { return f.references.peakLength / f.elements.widths.mean; }},
    {"Pc", common, own, [](F f) { return f.elements.density; }},

    // Motifs: ISO 12085
    {"R(um)", common, um, [](F f) { return f.roughMotifs.depth; }},
    {"AR", common, mm, [](F f) { return f.roughMotifs.length; }},
    {"Rx(um)", common, um, [](F f) { return f.roughMotifs.deepest; }},
    {"Rt(um)", common, um, [](F f) { return f.motifHeight; }},
    {"Kr", common, own, [](F f) { return halfLengthByDepth(f.roughMotifs); }},
    {"Nr", common, own, [](F f) { return f.roughMotifs.count; }},
    {"SR(um)", common, um, [](F f) { return f.roughMotifs.depthSpread; }},
    {"SAR", common, mm, [](F f) { return f.roughMotifs.lengthSpread; }},
    {"W(um)", common, um, [](F f) { return f.waveMotifs.depth; }},
    {"AW", common, mm, [](F f) { return f.waveMotifs.length; }},
    {"Wx(um)", common, um, [](F f) { return f.waveMotifs.deepest; }},
    {"Wte(um)", common, um, [](F f) { return f.envelopeHeight; }},
    {"Kw", common, own, [](F f) { return halfLengthByDepth(f.waveMotifs); }},
    {"Nw", common, own, [](F f) { return f.waveMotifs.count; }},
    {"SW(um)", common, um, [](F f) { return f.waveMotifs.depthSpread; }},
    {"SAW", common, mm, [](F f) { return f.waveMotifs.lengthSpread; }},
    {"Trc", common, own, [](F f) { return f.motifRatioAtLevel(); }},
    {"HTrc(um)", common, um, [](F f) { return heightBetween(f.motifRatio, f.references.motifRatios); }},
    {"Rke(um)", common, um, [](F f) { return f.motifCore.height(); }},
    {"Rpke(um)", common, um, [](F f) { return f.motifCore.peaks; }},
    {"Rvke(um)", common, um, [](F f) { return f.motifCore.valleys; }},
};
// clang-format on
static_assert(std::size(parameters) == profileParameterCount);

zResult findMotifValues(const Buffer<z32f>& heights, const EvaluatedProfile& profile, Found& found) {
    ProfileMotifs motifs;
    TRY(findMotifs(heights.data(), heights.size(), profile.spacing, found.references.motifLength,
                   found.references.waveLength, motifs));
    const auto [lowest, highest] = std::minmax_element(heights.begin(), heights.end());
    found.motifHeight = z64f(*highest) - *lowest;
    if (!motifs.hasRoughness) return 1;
    found.roughMotifs = motifs.roughness;
    found.envelopeHeight = motifs.envelopeHeight;
    if (motifs.hasWaviness) found.waveMotifs = motifs.waviness;
    TRY(found.motifRatio.make(std::move(motifs.residual)));
    found.motifCore = found.motifRatio.core();
    return 1;
}

}

// Items that were never given these have zeros in all of them. No zero would do.
ProfileReferences profileReferences(const RvoElementItemParams& block) {
    const RvoCoordinate &n = block.NominalCoord, &r = block.ReferenceCoord;
    const zPoint3d64f &size = block.Dimension, &nominal = block.NominalDim, &reference = block.ReferenceDim;
    const z64f given[] = {n.C, n.X, n.Y,       n.Z,       r.A,       r.B,         r.C,         r.X,
                          r.Y, r.Z, nominal.x, nominal.y, nominal.z, reference.x, reference.y, reference.z};
    if (std::ranges::all_of(given, [](z64f value) { return value == 0; })) return {};
    return {.motifLength = n.C,
            .waveLength = n.X,
            .motifLevel = n.Y,
            .peakLevel = n.Z,
            .ratioLevel = r.A,
            .secondLevel = r.B,
            .ratioReference = r.C,
            .depthRatio = r.X,
            .heightRatios = {r.Y, r.Z},
            .secondReference = nominal.x,
            .secondRatios = {nominal.y, nominal.z},
            .volumeRatio = reference.x,
            .volumeRatios = {reference.y, reference.z},
            .motifReference = size.x,
            .motifRatios = {size.y, size.z},
            .longestWave = n.A,
            .correlation = n.B,
            .shortestWave = block.VerifyIndicator,
            .peakLength = block.FilterWidth};
}

zResult EvaluatedProfile::takeMeasured(const z32f* profile, SampleRange range, Buffer<z32f>& heights) const {
    heights.clear();
    TRY(heights.reserve(range.count()));
    for (z64s i = range.begin; i < range.end; ++i)
        if (mask[i] > 0) heights.appendReserved(profile[i]);
    return 1;
}

zResult findParameters(const EvaluatedProfile& profile, const RvoElementItemParams& block,
                       z64f (&values)[profileParameterCount], MaterialRatio& ratio) {
    std::fill(std::begin(values), std::end(values), unknown);
    if (profile.lengths.empty()) return 1;
    const z32s* const reserved = block.ReservedInt;
    Found found = {.references = profileReferences(block),
                   .ratio = ratio,
                   .levelModes = reserved + roughProfileItem::levelModes,
                   .average = profile.average};
    TRY(findHeights(profile, reserved[roughProfileItem::shownLength], found.heights));

    const auto isWanted = [&](ProfileFamily family) { return reserved[family] > 0; };
    const bool needsRatio =
        isWanted(ProfileFamily_Ratio) || isWanted(ProfileFamily_Core) || isWanted(ProfileFamily_Volumes);
    Buffer<z32f> measured;
    if (needsRatio) {
        TRY(profile.takeMeasured(profile.evaluated, profile.part.whole, measured));
        TRY(ratio.make(std::move(measured)));
        found.core = ratio.core();
    }
    if (profile.suppressed) {
        MaterialRatio suppressed;
        TRY(profile.takeMeasured(profile.suppressed, profile.part.whole, measured));
        TRY(suppressed.make(std::move(measured)));
        findProbabilityLines(suppressed, profile.step, found.probability);
    }
    if (isWanted(ProfileFamily_Elements))
        TRY(findElements(profile, roughnessItem::cutOff.in(block), found.references.peakLevel, found.heights,
                         found.elements));
    if (isWanted(ProfileFamily_Slopes)) found.slopes = findSlopes(profile);
    Buffer<z32f> primary;
    if (isWanted(ProfileFamily_Waves) || isWanted(ProfileFamily_Motifs))
        TRY(level(profile.primary + profile.part.range.begin, profile.part.range.count(), primary));
    if (isWanted(ProfileFamily_Waves)) {
        found.waves.correlation = correlationLength(profile, found.references.correlation);
        TRY(findDominantWaves(profile, primary, block, found.waves));
    }
    if (isWanted(ProfileFamily_Motifs)) TRY(findMotifValues(primary, profile, found));

    for (z32s family = ProfileFamily_Heights; family < ProfileFamilyCount; ++family) {
        const bool usesRatio = family >= ProfileFamily_Ratio && family <= ProfileFamily_Volumes;
        if (family != ProfileFamily_Heights && !(usesRatio ? needsRatio : isWanted(ProfileFamily(family))))
            continue;
        for (z32s i = profileFamilyBegins[family]; i < profileFamilyBegins[family + 1]; ++i)
            values[i] = parameters[i].of(found);
    }
    constexpr z32s ofMotifRatio = 5; // the last ones, from Trc on
    if (found.motifRatio.count() == 0) std::fill_n(std::end(values) - ofMotifRatio, ofMotifRatio, unknown);
    return 1;
}

ProfileLabel profileLabel(z32s parameter) {
    const auto& [label, letters, unit, of] = parameters[parameter];
    return {label, letters, unit};
}

void writeProfileLabel(z32s parameter, z32s kind, char* text, z64u capacity) {
    const auto [label, letters, unit] = profileLabel(parameter);
    zStrCopy(text, capacity, label);
    const bool isWaviness = kind == 1, isPrimary = kind == 2;
    if ((isWaviness && letters == ProfileLetters::PerKind) ||
        (isPrimary && letters != ProfileLetters::Common))
        std::replace(text, text + zStrLength(text), 'R', isWaviness ? 'W' : 'P');
}
