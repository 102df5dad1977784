// What a run leaves for its user: the means over all profiles, a drawing of the sampling lengths, the
// material ratio curve and a file with statistics.
#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RoughnessItem.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Platform/zFile.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "Utilities/RvoGeomUnits.h"

namespace {

// Upright lines between the sampling lengths, and longer ones at the ends of a profile that is evaluated
// whole.
zResult drawLengths(const ProfileRun& run, const ProfileSettings& settings) {
    const EvaluatedPart part(settings, run.rows.length);
    Buffer<zPoint3d32f> ends;
    const z64f size = z64f(run.rows.length) * run.tool->scale.x;
    const auto draw = [&](z64f place, z64f halfHeight) -> zResult {
        const z32f x = z32f(place * run.tool->scale.x + run.tool->offset.x);
        TRY(ends.append({x, 0, z32f(-halfHeight)}));
        return ends.append({x, 0, z32f(halfHeight)});
    };
    if (settings.takesFractions) TRY(draw(part.begin, size / 6));
    for (z32s i = 0; i < part.count; ++i) TRY(draw(z64f(part.at(i).begin), size / 8));
    TRY(draw(z64f(part.at(part.count - 1).end), size / 8));
    if (settings.takesFractions) TRY(draw(part.end, size / 6));
    Owned<zArray1> points;
    TRY(makeArray<zPoint3d32f>(points, ends.size()));
    std::copy(ends.begin(), ends.end(), itemsOf<zPoint3d32f>(points.get()).data);
    constexpr z8u uprightLines = 23;
    TRY(RvoElementItem_SetOutputUsed(run.contour, 1));
    TRY(RvoElementItem_SetOutputData(run.contour, points.release()));
    return RvoElementItem_SetDisplayMode(run.contour, uprightLines);
}

zResult printNumber(zTextFile* file, z64f value) {
    const z64f size = std::abs(value);
    const z32s digits = size < 1 ? 4 : size < 100 ? 3 : size < 1000 ? 2 : size < 10000 ? 1 : 0;
    return zTextFile_Printf(file, "%10.*f,", digits, value);
}

// A line for each parameter in use, when every row is evaluated. A file that can't be written is left out.
zResult writeStatistics(const ProfileRun& run, const Statistic* statistics) {
    constexpr z32s writesFile = 3;
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(run.contour);
    constexpr z64s fewestRows = 3; // of the height map
    if (!run.tool->element || !params ||
        mapOf<z32s>(RVOElementSurfaceData_HeightMap(run.surface)).rows < fewestRows ||
        roughnessGroupItem::combination.of(run.group) != writesFile)
        return 1;
    zText256 name, path;
    TRY(zPath_StripExtension(name, sizeof name, RvoGlobalParams_OutputFileDataName(params)));
    TRY(zStrPrintf(path, sizeof path, "%s%s.%s", RvoGlobalParams_OutputPath(params), name, "csv"));
    const Owned<zTextFile> file(zTextFile_Open(path, "wt"));
    if (!file) return 1;
    zTextFile_Printf(file, "      Name,   Average, Deviation,   Minimum,   Maximum,     Range,     Count\n");
    for (const RvoElemFeature* feature : itemsOf<RvoElemFeature*>(RvoElementItem_FeatureTab(run.contour))) {
        const z32s index = feature ? feature->block.Type - RvoFeatureType_ProfileRoughness : -1;
        if (index < 0 || index >= profileParameterCount || !(feature->block.Status & RvoFeatureStatus_Used) ||
            statistics[index].count == 0)
            continue;
        const Statistic& s = statistics[index];
        zTextFile_Printf(file, "%10s,", feature->block.Label);
        for (const z64f value : {s.mean(), s.deviation(), s.lowest, s.highest, s.highest - s.lowest})
            printNumber(file, RvoGeomCommon_FeatureUnitConversion(value, feature->block.Unit));
        zTextFile_Printf(file, "%10d\n", s.count);
    }
    return 1;
}

zResult storeCurve(const ProfileRun& run, const MaterialRatio& ratio) {
    if (ratio.count() == 0) return 1;
    Owned<zArray1> curve;
    TRY(makeArray<zPoint3d64f>(curve, MaterialRatio::curvePoints));
    const Items<zPoint3d64f> points = itemsOf<zPoint3d64f>(curve.get());
    for (z64s i = 0; i < points.count; ++i) {
        const z64f percent = z64f(i) * 100 / (MaterialRatio::curvePoints - 1);
        points[i] = {percent, ratio.heightAt(percent), 0};
    }
    return RvoElementItem_SetProfileData(run.contour, curve.release(), RvoItemDataType_zPoint3d64f);
}

}

zResult storeResults(const ProfileRun& run, const ProfileSettings& settings, const Statistic* statistics,
                     const MaterialRatio& lastRatio) {
    const auto meanOf = [&](z32s type) {
        const Statistic& statistic = statistics[type - RvoFeatureType_ProfileRoughness];
        return statistic.count > 0 ? statistic.mean() : 0;
    };
    run.tool->average = meanOf(RvoFeatureType_ProfileRoughness);
    run.tool->square = meanOf(RvoFeatureType_ProfileRoughness + 2);
    Owned<zArrayList> list;
    TRY(makeList<z32f>(list, profileParameterCount));
    for (z32s i = 0; i < profileParameterCount; ++i) {
        const z32f value = statistics[i].count > 0 ? z32f(statistics[i].mean()) + 0.0f : noRoughness;
        TRY(zArrayList_Add(list, &value));
    }
    TRY(RvoElementItem_SetExtraParams(run.contour, list.release()));
    run.tool->isMeasured = true;
    TRY(storeCurve(run, lastRatio));
    TRY(drawLengths(run, settings));
    return writeStatistics(run, statistics);
}
