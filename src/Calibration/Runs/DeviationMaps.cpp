#include "Calibration/Runs/DeviationMaps.h"

zResult ScanMosaic::make(RVOElementSurfaceData* surface, z32s mode, const Buffer<SensorScan>& scans,
                         z32s sensorCount, z32s layers) {
    slot = scans.empty() ? -1 : findOutput(surface, mode);
    if (slot < 0) return 1;
    reduction = std::sqrt(std::max(sensorCount, 1));
    z64s columns = 0;
    zPoint3d64f& scale = output.scale;
    for (const SensorScan& scan : scans) {
        scale.x = std::max(scale.x, scan.scale.x * reduction);
        scale.y = std::max(scale.y, scan.scale.y * reduction);
        scale.z = std::max(scale.z, scan.scale.z);
        height = std::max<z64s>(height, std::llround(z64f(scan.heights.rows) / reduction));
        columns += std::llround(z64f(scan.heights.columns) / reduction);
    }
    if (mode == RvoSurfaceOutputType_Mask) scale.z = 1; // numbers, no heights
    const z64s rows = layers * height;
    output.offset = {-z64f(columns / 2) * scale.x, -z64f(rows / 2) * scale.y, 0};
    TRY(makeMap<z16s>(output.map, rows, columns));
    map = mapOf<z16s>(output.map);
    std::fill_n(map.data, map.count(), z16s(emptyPixel));
    return 1;
}
