// Pictures of a calibration for the host: the scans of all sensors side by side, made smaller.
//
//     TRY(showScans(surface, RvoSurfaceOutputType_Difference, scans, sensorCount, [&](z64s scan) {
//         return [&, scan](z64s row, z64s column) -> z32s { ... }; // or emptyPixel
//     }));
//
// Nothing is made when no output slot asks for it. Of pixels that meet in one the first stays, and of
// deviations the smallest.
#pragma once

#include "Calibration/Runs/SensorScans.h"
#include "DataManage/OutputSlots.h"

constexpr z32s emptyPixel = noHeight;

struct ScanMosaic {
    OutputMap output;
    Map<z16s> map;
    z32s slot = -1;
    z64f reduction = 1;
    z64s height = 0; // of a layer: one lies below the other
    bool keepsSmallest = false;
    bool isCentred = false; // each scan halfway up its layer

    // Leaves the slot -1 when the host doesn't want the picture.
    zResult make(RVOElementSurfaceData* surface, z32s mode, const Buffer<SensorScan>& scans, z32s sensorCount,
                 z32s layers = 1);
    void put(z64s row, z64s column, z32s value) {
        if (value == emptyPixel || column >= map.columns) return;
        z16s& pixel = map.at(row, column);
        value = std::clamp(value, emptyPixel + 1, -(emptyPixel + 1));
        if (pixel == emptyPixel || (keepsSmallest && std::abs(value) < std::abs(z32s(pixel))))
            pixel = z16s(value);
    }
    template <class ValueOf> void draw(const Buffer<SensorScan>& scans, z32s layer, ValueOf&& valueOf) {
        const z64f step = 1 / reduction;
        const z64s border = std::llround(3 * reduction);
        z64s left = 0;
        for (z64s i = 0; i < scans.size(); ++i) {
            const SensorScan& scan = scans[i];
            const auto& valueAt = valueOf(i);
            const z64f top = isCentred ? std::trunc((z64f(height) - z64f(scan.heights.rows) * step) / 2) : 0;
            for (z64s row = 0; row < scan.heights.rows; ++row) {
                const z64s y = std::llround(top + z64f(row) * step);
                if (y >= height) break;
                for (z64s column = border; column <= scan.heights.columns - border; ++column)
                    put(layer * height + y, left + std::llround(z64f(column) * step), valueAt(row, column));
            }
            left += std::llround(z64f(scan.heights.columns) * step);
        }
    }
};

template <class ValueOf>
zResult showScans(RVOElementSurfaceData* surface, z32s mode, const Buffer<SensorScan>& scans,
                  z32s sensorCount, ValueOf&& valueOf, bool isCentred = false) {
    ScanMosaic mosaic;
    mosaic.isCentred = isCentred;
    TRY(mosaic.make(surface, mode, scans, sensorCount));
    mosaic.keepsSmallest = mode == RvoSurfaceOutputType_Difference;
    if (mosaic.slot < 0) return 1;
    mosaic.draw(scans, 0, valueOf);
    return fillOutput(surface, 0, mosaic.slot, mosaic.output);
}
