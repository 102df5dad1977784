#include "Calibration/System/RvoAxesControl.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Platform/Class.h"

#include <algorithm>

namespace {

constexpr z32s axisCount = 11, mostSensors = 16;

struct Placed {
    RvoTransform3D base = unitTransform, current = unitTransform;
};

// Axes by their order, the one next to the part first.
struct AxisChain {
    z32s length = 0;
    z32s axes[axisCount] = {};

    void put(z32s axis, z32s place) {
        if (place < 0 || place >= axisCount) return;
        axes[place] = axis;
        length = std::max(length, place + 1);
    }
};

}

struct RvoAxesControl : zObject {
    RvoSensorConfig* SensorConfig = nullptr;
    z64f positions[axisCount] = {};
    AxisChain forward, backward; // of orders from 0 on, and of those below
    Placed axes[axisCount];
    Placed housings[mostSensors], sensors[mostSensors];
};
DEFINE_CLASS(RvoAxesControl)

zResult RvoAxesControl_Construct(RvoAxesControl** control, zAlloc* allocator) {
    return construct(control, allocator);
}

zResult RvoAxesControl_Setup(RvoAxesControl* control, RvoSensorConfig* config) {
    CHECK(control);
    control->SensorConfig = config;
    CHECK(config);
    control->forward.length = control->backward.length = 0;
    const auto place = [](const RvoTransform3D& pose) { return Placed{pose, pose}; };
    for (z32s s = 0; s < std::min(RvoSensorConfig_SensorCount(config), mostSensors); ++s) {
        control->housings[s] = place(RvoSensorConfig_SensorDisplayTransformMatrix(config, s));
        control->sensors[s] = place(RvoSensorConfig_SensorTransformMatrix(config, s));
    }
    for (z32s axis = 0; axis < axisCount; ++axis) {
        if (!RvoSensorConfig_AxisUsed(config, axis)) continue;
        control->axes[axis] = place(RvoGeomCommon_Transform3d(RvoSensorConfig_AxisCoordinate(config, axis)));
        const z32s order = RvoSensorConfig_AxisOrderIndex(config, axis);
        if (order >= 0)
            control->forward.put(axis, order);
        else
            control->backward.put(axis, -(order + 1));
    }
    return 1;
}

zResult RvoAxesControl_SetAxisPosition(RvoAxesControl* control, z64f position, z32s axis) {
    CHECK(control);
    if (axis >= 0 && axis < axisCount) control->positions[axis] = position;
    return 1;
}
