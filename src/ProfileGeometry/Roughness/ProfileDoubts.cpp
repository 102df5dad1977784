// Which values of profiles can't be trusted.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/AreaTexture.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "Utilities/RvoGeomUnits.h"

namespace {

constexpr z32s firstCounted = profileFamilyBegins[ProfileFamily_Elements];

// Says which values are missing or may be off, the first ones by their names.
class NamedValues {
public:
    NamedValues(const ProfileRun& run, const ProfileSettings& settings) : run_(run), settings_(settings) {}

    // With how far it may be off, unless that is 0.
    zResult add(z32s parameter, z64f change = 0) {
        const z32s* const next =
            std::upper_bound(std::begin(profileFamilyBegins), std::end(profileFamilyBegins), parameter);
        const z64s family = next - profileFamilyBegins - 1;
        if (!(settings_.families[family] >> (parameter - profileFamilyBegins[family]) & 1)) return 1;
        if (++count_ > mostNames) return 1;
        zText32 name = "";
        writeProfileLabel(parameter, run_.reserved(roughProfileItem::kind), name, sizeof name);
        if (count_ > 1) TRY(zStrCat(names_, sizeof names_, ", "));
        TRY(zStrCat(names_, sizeof names_, name));
        if (change == 0) return 1;
        zText32 amount = "";
        TRY(zStrPrintf(amount, sizeof amount, " by %.2g",
                       RvoGeomCommon_FeatureUnitConversion(change, z32u(profileLabel(parameter).unit))));
        return zStrCat(names_, sizeof names_, amount);
    }
    zResult drop(z32s parameter, Statistic& statistic) {
        if (statistic.count == 0) return 1;
        statistic = {};
        return add(parameter);
    }
    zResult tell(const char* reason, ItemRemarks& remarks) {
        if (count_ == 0) return 1;
        zText32 others = "";
        if (count_ > mostNames) TRY(zStrPrintf(others, sizeof others, " and %d more", count_ - mostNames));
        TRY(zStrCat(names_, sizeof names_, others));
        const z64s length = zStrLength(reason) + zStrLength(names_) + z64s(sizeof "has  .");
        if (count_ > 1 && !remarks.hasRoomFor(length))
            TRY(zStrPrintf(names_, sizeof names_, "%d values", count_));
        return remarks.add("has %s %s.", reason, names_);
    }

private:
    static constexpr z32s mostNames = 5;
    const ProfileRun& run_;
    const ProfileSettings& settings_;
    zText256 names_ = "";
    z32s count_ = 0;
};

// What may have changed the values.
struct Cause {
    ValueChanges changes;
    NamedValues doubtful, missing;
};

// Elements and motifs go across what doesn't count: to them that is a gap, too.
zResult findGapChanges(const ProfileRun& run, const ProfileSettings& settings,
                       const Buffer<RowValues>& values, const Statistic (&statistics)[profileParameterCount],
                       ValueChanges& changes) {
    ProfileRows& rows = run.rows;
    if (std::ranges::equal(rows.seen, rows.mask))
        return tryGaps(run, settings, values, statistics, 0, profileParameterCount, changes);
    ProfileSettings others = settings, counted = settings;
    std::fill(others.families + ProfileFamily_Elements, std::end(others.families), 0);
    std::fill_n(counted.families, z32s(ProfileFamily_Elements), 0);
    TRY(tryGaps(run, others, values, statistics, 0, firstCounted, changes));
    std::copy_n(rows.mask.data(), rows.mask.size(), rows.seen.data());
    return tryGaps(run, counted, values, statistics, firstCounted, profileParameterCount, changes);
}

// Over how much a value is spread by all that noise and gaps may have done to it together. `shift` is the
// part that was taken off.
class Spread {
public:
    Spread(const ValueChange& noise, const ValueChange& gaps, z64f shift) {
        for (const z64f a : noise.of)
            for (const z64f b : gaps.of)
                if (const z64f size = std::abs(a + b - shift); std::isfinite(size)) sizes_[count_++] = size;
        std::sort(sizes_, sizes_ + count_);
    }
    // What most of them stay within.
    z64f size() const {
        constexpr z64f mostly = 0.9;
        return count_ > 0 ? sizes_[z64s(mostly * z64f(count_ - 1))] : 0;
    }

private:
    z64f sizes_[ValueChange::trials * ValueChange::trials];
    z64s count_ = 0;
};

// A profile has few waves, and whether two of them are one may hang on next to nothing. What that changes is
// no value then.
constexpr z32s firstOfWaves = 76, firstDerived = 80, endOfWaves = 84; // W to Wte, Kw to SAW

bool isOfWaves(z32s parameter) { return parameter >= firstOfWaves && parameter < endOfWaves; }

// Kw, Nw, SW and SAW are known as well as the depth and the length of waves.
bool restsOnLost(z32s parameter, const Statistic (&statistics)[profileParameterCount]) {
    constexpr z32s depth = 76, length = 77;
    constexpr struct {
        z32s value, of;
    } rests[] = {{80, depth}, {80, length}, {81, length}, {82, depth}, {83, length}};
    return std::ranges::any_of(
        rests, [&](const auto& rest) { return rest.value == parameter && statistics[rest.of].count == 0; });
}

// By how much a value may be off before it is told.
z64f useOf(z32s parameter) {
    constexpr z64f ofHeight = 0.08, ofElement = 0.15, ofOther = 0.2;
    if (parameter < profileFamilyBegins[ProfileFamily_Waves]) return ofHeight;
    if (parameter >= firstDerived && parameter < endOfWaves) return HUGE_VAL;
    return parameter >= firstCounted && parameter < firstDerived ? ofElement : ofOther;
}

// Every value is the mean of what it may be by all that may lie in the gaps. Those that count peaks or motifs
// jump by one more or less: where noise decides that, their mean is less far from the truth, too.
zResult settleValues(const Buffer<RowValues>& values, Statistic (&statistics)[profileParameterCount],
                     Cause& noise, Cause& gaps) {
    constexpr z64f hardly = 0.05, most = 0.2, mostOfNoise = 0.8; // of a value
    constexpr z64f unsure = 0.3; // of a change that gaps have made; it may be as far off as it is large
    constexpr z32s ratioBelowLevel = 35;      // is 0 where gaps hide the few heights that reach its level
    constexpr z64f leastHiding = 0.02;        // of the profile
    constexpr z32s correlation = 19;          // Ral: pieces that fill gaps are less alike than what lay there
    constexpr z32s envelope = 79;             // Wte: its highest and lowest peak don't jump to and fro
    constexpr z32s byChance[] = {49, 50, 51}; // Rpq, Rvq and Rmq: most surfaces have none
    // Pieces that fill gaps come from what was seen: where all steep flanks are lost, their like is missing
    // there, too. Heights in that share may be off by half.
    const z64f missing = gaps.changes.missing, unlike = missing * missing / 2;
    z64f sizes[profileParameterCount];
    for (z32s i = 0; i < profileParameterCount; ++i) sizes[i] = sizeOf(i, statistics);
    for (z32s i = 0; i < profileParameterCount; ++i) {
        Statistic& statistic = statistics[i];
        const ValueChange &byNoise = noise.changes.of[i], &byGaps = gaps.changes.of[i];
        const bool isByChance = std::ranges::count(byChance, i) > 0, isCounted = i >= firstCounted;
        if (statistic.count == 0) {
            const auto isThere = [=](const RowValues& row) { return std::isfinite(row.of[i]); };
            if (!isByChance && byGaps.isThere && std::ranges::none_of(values, isThere))
                TRY(gaps.missing.add(i));
            continue;
        }
        const z64f size = sizes[i], noisy = std::abs(byNoise.mean) + byNoise.deviation(),
                   hidden = std::abs(byGaps.mean) + byGaps.deviation();
        const bool isShifted = i != correlation && (!isCounted || hidden > hardly * size);
        const z64f ofNoise = isCounted && i != envelope && noisy > hardly * size // of many profiles, few jump
                                 ? byNoise.mean / z64f(noise.changes.profiles)
                                 : 0,
                   ofGaps = isShifted ? byGaps.mean : 0;
        const z64f spread = Spread(byNoise, byGaps, ofNoise + ofGaps).size() + unlike * size,
                   points = std::abs(byGaps.points),
                   off = std::max(spread + unsure * std::abs(ofGaps), points),
                   atMost = std::max(spread + std::abs(ofGaps), points);
        const bool isHidden = i == ratioBelowLevel && statistic.mean() == 0 && missing > leastHiding,
                   isLost = byNoise.isOpen || byGaps.isOpen || isHidden ||
                            (isByChance && noisy > most * size) || restsOnLost(i, statistics);
        statistic.shift(ofNoise + ofGaps);
        if (!isLost && !(atMost > useOf(i) * size)) continue;
        const bool areGapsWorse = byGaps.isOpen || isHidden || hidden + unlike * size > noisy;
        Cause& cause = areGapsWorse ? gaps : noise;
        if (isLost || isByChance || isOfWaves(i) || off > (areGapsWorse ? most : mostOfNoise) * size) {
            statistic = {};
            if (!isByChance) TRY(cause.missing.add(i));
        } else {
            TRY(cause.doubtful.add(i, atMost));
        }
    }
    return 1;
}

// Those that grow with the length of the profile, and its waves, which are few.
zResult dropShortTotals(const ProfileRun& run, const ProfileSettings& settings,
                        Statistic (&statistics)[profileParameterCount], NamedValues& missing) {
    constexpr z64f leastShare = 0.95;
    constexpr z32s totals[] = {27, 73, 76, 77, 78, 79, 80, 81, 82, 83}; // Rdl, Nr, W to SAW
    const auto lengthOf = [&](z64s samples) {
        const EvaluatedPart part(settings, samples);
        return part.count > 0 ? z64f(part.whole().end - part.whole().begin) : 0;
    };
    if (lengthOf(run.rows.length) >= leastShare * lengthOf(run.rows.wanted)) return 1;
    for (const z32s i : totals) TRY(missing.drop(i, statistics[i]));
    return 1;
}

bool isWaviness(const ProfileRun& run) { return run.reserved(roughProfileItem::kind) == 1; }

// Slopes that are mostly those of the sensor's height steps.
zResult dropSlopesOfSteps(const ProfileRun& run, Statistic (&statistics)[profileParameterCount],
                          NamedValues& missing) {
    constexpr z32s slopes[] = {24, 25, 26, 28}; // Rdq, Rda, Rdt, Rdr
    const z64f noise = isWaviness(run) ? roughnessItem::cutOff.of(run.contour)
                       : roughnessItem::removesNoise.of(run.contour)
                           ? roughnessItem::noiseCutOff.of(run.contour)
                           : 0;
    const zPoint3d64f scale = run.tool->scale;
    const z64f least = leastSlope(scale.z * run.rows.step, scale.x, noise);
    if (!(std::tan(statistics[slopes[0]].mean() / degreesPerRadian) < least)) return 1;
    for (const z32s i : slopes) TRY(missing.drop(i, statistics[i]));
    return 1;
}

}

z64f sizeOf(z32s parameter, const Statistic (&statistics)[profileParameterCount]) {
    constexpr struct {
        z32s value, of;
    } spreads[] = {{62, 60}, {65, 63}, {74, 68},
                   {75, 69}, {82, 76}, {83, 77}},           // and what they are spreads of
        areas[] = {{41, 37}, {42, 38}, {45, 38}, {48, 38}}; // A1 to Rvk/Rk, and their heights
    constexpr z32s percentages[] = {29, 32, 33, 35, 39, 40, 51, 84}, skewness = 5, height = 1,
                   counts[] = {73, 81};
    constexpr z64f ofHeight = 0.125, ofHundred = 20, fewest = 5;
    const auto absolute = [&](z32s i) {
        return statistics[i].count > 0 ? std::abs(statistics[i].mean()) : 0;
    };
    const z64f own = absolute(parameter);
    for (const auto& [value, mean] : spreads)
        if (parameter == value) return std::max(own, absolute(mean));
    for (const auto& [value, side] : areas)
        if (parameter == value)
            return absolute(side) > 0 ? own * sizeOf(side, statistics) / absolute(side) : HUGE_VAL;
    if (std::ranges::count(percentages, parameter) > 0) return std::max(own, ofHundred);
    if (std::ranges::count(counts, parameter) > 0) return std::max(own, fewest);
    if (parameter == skewness) return std::max(own, 1.0);
    return profileLabel(parameter).unit == RvoUnit_Micrometre ? std::max(own, ofHeight * absolute(height))
                                                              : own;
}

zResult dropDoubtfulValues(const ProfileRun& run, const ProfileSettings& settings,
                           const Buffer<RowValues>& values, Statistic (&statistics)[profileParameterCount],
                           ItemRemarks& remarks) {
    NamedValues coarse(run, settings);
    Cause noise = {{}, {run, settings}, {run, settings}}, gaps = {{}, {run, settings}, {run, settings}};
    const bool isSmooth = statistics[0].mean() < fewestSteps * run.tool->scale.z * run.rows.step;
    TRY(dropSlopesOfSteps(run, statistics, coarse));
    TRY(tryNoise(run, settings, values, statistics, noise.changes));
    TRY(findGapChanges(run, settings, values, statistics, gaps.changes));
    TRY(settleValues(values, statistics, noise, gaps));
    TRY(dropShortTotals(run, settings, statistics, gaps.missing));
    const bool hasFewSteps = isSmooth && !isWaviness(run); // whose filter smooths the steps
    // First what is doubtful: there may be no room for all, and missing values are seen.
    if (hasFewSteps) TRY(remarks.add(fewSteps));
    TRY(gaps.doubtful.tell("gaps that may change", remarks));
    TRY(noise.doubtful.tell("noise that may change", remarks));
    TRY(gaps.missing.tell("too many gaps for", remarks));
    TRY(noise.missing.tell("too much noise for", remarks));
    return hasFewSteps ? 1 : coarse.tell("too coarse height steps for", remarks);
}
