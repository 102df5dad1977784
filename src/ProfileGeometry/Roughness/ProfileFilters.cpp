// Filters that tell the noise, the roughness and the waviness of profiles apart.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/RobustFilter.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"

namespace {

SurfaceEnds endsOf(const ProfileRun& run) {
    switch (roughnessItem::ends.of(run.contour)) {
    case 0:
    case 4:
        return SurfaceEnds::Mirror;
    case 1:
        return SurfaceEnds::Point;
    case 2:
        return SurfaceEnds::Line;
    default:
        return SurfaceEnds::Nothing;
    }
}

// Replaces the rows by their mean lines.
zResult findMeanLines(const ProfileRun& run, Map<z32f> rows) {
    const z64f cutOff = roughnessItem::cutOff.of(run.contour) / run.tool->scale.x;
    const z32s kind = roughnessItem::filter.of(run.contour);
    const z64f tension = roughProfileItem::tension.of(run.contour);
    switch (kind) {
    case 0:
        return TextureFilter{.cutOffX = cutOff, .ends = endsOf(run)}.run(run.queue, rows);
    case 1:
        return TextureFilter{
            .cutOffX = cutOff, .isSpline = true, .tension = tension < 0 || tension > 1 ? 0.625242 : tension}
            .run(run.queue, rows);
    case 2:
    case 3:
    case 4:
        return filterRobustly(run.queue, rows, cutOff, kind - 2, endsOf(run));
    default:
        std::fill_n(rows.data, rows.count(), 0.0f);
        return 1;
    }
}

void subtract(const Buffer<z32f>& from, Buffer<z32f>& rows) {
    for (z64s i = 0; i < rows.size(); ++i) rows[i] = from[i] - rows[i];
}

}

zResult filterRows(const ProfileRun& run, const ProfileSettings& settings) {
    ProfileRows& rows = run.rows;
    const z64f spacing = run.tool->scale.x;
    for (Buffer<z32f>* const map : {&rows.waviness, &rows.rough}) TRY(map->allocate(rows.working.size()));
    if (roughnessItem::removesNoise.of(run.contour))
        TRY((TextureFilter{.cutOffX = roughnessItem::noiseCutOff.of(run.contour) / spacing,
                           .ends = endsOf(run)}
                 .run(run.queue, rows.map(rows.working))));
    const z64s size = rows.working.size();
    std::copy_n(rows.working.data(), size, rows.rough.data());
    if (roughnessItem::removesWaviness.of(run.contour)) {
        TRY(findMeanLines(run, rows.map(rows.rough)));
        subtract(rows.working, rows.rough);
    }
    std::copy_n(rows.rough.data(), size, rows.waviness.data());
    subtract(rows.working, rows.waviness);
    const z64f longest = settings.references.longestWave / spacing;
    if (!roughProfileItem::filtersWaviness.of(run.contour) || !(longest > 0)) return 1;
    Buffer<z32f> form;
    TRY(form.allocate(size));
    std::copy_n(rows.waviness.data(), size, form.data());
    TRY((TextureFilter{.cutOffX = longest, .ends = endsOf(run)}.run(run.queue, rows.map(form))));
    for (z64s i = 0; i < size; ++i) rows.waviness[i] -= form[i];
    return 1;
}

zResult suppressValleys(const ProfileRun& run, Buffer<z32f>& suppressed) {
    ProfileRows& rows = run.rows;
    TRY(suppressed.allocate(rows.rough.size()));
    for (z64s i = 0; i < suppressed.size(); ++i) suppressed[i] = std::max(rows.rough[i], 0.0f);
    TRY(findMeanLines(run, rows.map(suppressed)));
    subtract(rows.rough, suppressed);
    return 1;
}
