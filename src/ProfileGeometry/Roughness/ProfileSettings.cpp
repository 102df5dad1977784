// What the items of a job say about how its profiles are measured, and which samples count.
#include "InfoManage/Items/RoughnessItem.h"
#include "Platform/Numbers.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"

namespace {

// Items that were never given these have zeros in all of them. No zero would do.
ProfileReferences referencesOf(const RvoElementItemParams& block) {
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

}

ProfileSettings settingsOf(const ProfileRun& run) {
    enum : z32s { asManyAsFit, asManyAsWanted, wholeLengths, wholeProfile }; // what is evaluated
    enum : z32s { iso21920, iso4287, asmeB461 };
    enum : z32s { endsAreHalfACutOff = 5, endsAreCutOffs = 6 };
    const RvoElementItemParams& block = run.contour->block;
    const z32s lengths = roughProfileItem::lengthCount.in(block),
               standard = roughnessGroupItem::standard.of(run.group);
    z32s evaluation = roughProfileItem::evaluation.in(block);
    if (evaluation == asManyAsWanted && lengths < 1) evaluation = asManyAsFit;
    const bool isOneLength = run.reserved(roughProfileItem::kind) > 0;
    if (isOneLength) evaluation = wholeProfile;

    const z64f spacing = run.tool->scale.x, cutOff = roughnessItem::cutOff.in(block) / spacing;
    ProfileSettings settings = {.references = referencesOf(block), .cutOff = cutOff};
    settings.isTenPointWhole = evaluation == wholeLengths || evaluation == wholeProfile;
    settings.isWhole = settings.isTenPointWhole || standard == iso21920 || standard == asmeB461;
    settings.isOneLength = isOneLength;
    settings.takesFractions = evaluation == wholeProfile;
    settings.lengthCount = evaluation == asManyAsWanted ? lengths : 0;
    settings.alignment = run.reserved(roughProfileItem::alignment);
    settings.shownLength = run.reserved(roughProfileItem::shownLength);
    settings.leastWaves = std::max(block.Deviation, 6.0);
    std::copy_n(block.ReservedInt + roughProfileItem::levelModes, 3, settings.levelModes);
    std::copy_n(block.ReservedInt, ProfileFamilyCount, settings.families);
    if (const z32s ends = roughnessItem::ends.in(block); ends == endsAreHalfACutOff) {
        settings.marginBefore = settings.marginAfter = cutOff / 2;
    } else if (ends == endsAreCutOffs) {
        settings.marginBefore = roughnessItem::noiseCutOff.in(block) / spacing;
        settings.marginAfter = cutOff;
    }
    return settings;
}

// ---- the sampling lengths

EvaluatedPart::EvaluatedPart(const ProfileSettings& settings, z64s samples)
    : begin(std::clamp(settings.marginBefore, 0.0, z64f(samples))),
      end(std::clamp(z64f(samples) - settings.marginAfter, begin, z64f(samples))),
      length(settings.cutOff),
      alignment(settings.alignment),
      takesFractions(settings.takesFractions) {
    constexpr z64f rounding = 0.01; // spacings are often kept with seven digits
    constexpr z32s most = 201;
    const z64f available = end - begin;
    if (!(available >= 1)) return;
    if (settings.isOneLength) {
        count = 1;
        length = available;
    }
    if (settings.isOneLength || !(length > 0)) return;
    const z32s fitting = toInt32(std::min(available / length + rounding, 1e6));
    count = settings.lengthCount > 0 ? std::min(settings.lengthCount, fitting) : fitting;
    count = std::min(count, most);
    if (count == 0 && available >= length / 2) {
        count = 1;
        length = available;
    }
}

SampleRange EvaluatedPart::range(z64f first, z64f last) const {
    return {std::max<z64s>(std::lround(first), z64s(begin)), std::min<z64s>(std::lround(last), z64s(end))};
}

SampleRange EvaluatedPart::whole() const {
    if (takesFractions) return range(begin, end);
    return {at(0).begin, at(count - 1).end};
}

SampleRange EvaluatedPart::at(z32s index) const {
    const z64f total = std::min(count * length, end - begin);
    const z64f first = alignment == 1 ? begin : alignment == 2 ? end - total : (begin + end - total) / 2;
    return range(first + index * length, first + (index + 1) * length);
}
