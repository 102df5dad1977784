// What a line sensor sees in its plane: a trapezoid around its origin, widest where the heights begin.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"

struct SensorField {
    z64f nearWidth = 0, farWidth = 0, range = 0; // mm

    SensorField() = default;
    SensorField(RvoSensorConfig* config, z32s sensor)
        : nearWidth(RvoSensorConfig_SensorXRangeMin(config, sensor)),
          farWidth(RvoSensorConfig_SensorXRangeMax(config, sensor)),
          range(RvoSensorConfig_SensorZRange(config, sensor)) {}
    bool isSet() const { return nearWidth > 0 && farWidth > 0 && range > 0; }
    z64f widthAt(z64f z) const { return farWidth + (z / range + 0.5) * (nearWidth - farWidth); }
};
