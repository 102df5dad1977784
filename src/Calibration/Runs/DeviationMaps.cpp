#include "Calibration/Runs/DeviationMaps.h"

zResult ScanMosaic::make(RVOElementSurfaceData* surface, z32s mode, const Buffer<SensorScan>& scans,
                         z32s sensorCount) {
    slot = scans.empty() ? -1 : findOutput(surface, mode);
    if (slot < 0) return 1;
    reduction = std::sqrt(std::max(sensorCount, 1));
    z64s rows = 0, columns = 0;
    zPoint3d64f& scale = output.scale;
    for (const SensorScan& scan : scans) {
        scale.x = std::max(scale.x, scan.scale.x * reduction);
        scale.y = std::max(scale.y, scan.scale.y * reduction);
        scale.z = std::max(scale.z, scan.scale.z);
        rows = std::max<z64s>(rows, std::llround(z64f(scan.heights.rows) / reduction));
        columns += std::llround(z64f(scan.heights.columns) / reduction);
    }
    output.offset = RVOElementSurfaceData_SensorInputOffset(surface, 0);
    TRY(makeMap<z16s>(output.map, rows, columns));
    map = mapOf<z16s>(output.map);
    std::fill_n(map.data, map.count(), z16s(emptyPixel));
    return 1;
}
