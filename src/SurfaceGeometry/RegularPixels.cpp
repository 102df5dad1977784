#include "SurfaceGeometry/RegularPixels.h"

#include "SurfaceGeometry/FrameNormals.h"

zResult findRegularPixels(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64f tolerance,
                          Owned<zArray2>& regular, z64f* noise) {
    constexpr z64f deviations = 8; // of the noise: steep sides and small domes stay
    constexpr z32s enough = 3;
    z64f found = 0;
    TRY(leaveOutOutliers(queue, heights, mask, regular, &found));
    if (noise) *noise = found;
    const Map<z16s> result = mapOf<z16s>(regular);
    const z64f limit = std::max(deviations * found, tolerance);
    return runInBands(queue, 1, heights.rows - 1, [&](z64s y) {
        for (z64s x = 1; x < heights.columns - 1; ++x) {
            if (mask.at(y, x) <= 0 || result.at(y, x) > 0) continue;
            z32s close = -1; // itself
            for (z64s v = y - 1; v <= y + 1; ++v)
                for (z64s u = x - 1; u <= x + 1; ++u)
                    close += mask.at(v, u) > 0 && std::abs(z64f(heights.at(v, u)) - heights.at(y, x)) < limit;
            if (close >= enough) result.at(y, x) = 1;
        }
    });
}
