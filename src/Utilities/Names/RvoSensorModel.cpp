#include "Utilities/Names/RvoSensorModel.h"

#include "Platform/Class.h"

#include <algorithm>
#include <iterator>

namespace {

// Stored settings and calibration files hold positions in this table: models are never moved.
constexpr z32s modelNumbers[] = {
    0,                                                                                        // not used
    2701, 2702, 2703, 2704, 2705, 2706, 2707, 2708, 2709, 2710, 2711, 2712, 2713, 2714, 2715, // 1 to 15
    2717, 2718, 2719, 2722, 2724, 2736, 3701, 3702, 3703, 2737,                               // 16 to 25
    2716, 2726, 2723, 2725, 2720, 2721, 3704, 5701, 5702, 5703,                               // 26 to 35
    2731, 2732, 2733, 2734, 2735, 2727, 2728, 2729, 2730,                                     // 36 to 44
    1                                                                                         // external
};
static_assert(std::size(modelNumbers) == 46);

}

z32s RvoGeomCommon_SensorType(z32s index) {
    return index >= 0 && index < z32s(std::size(modelNumbers)) ? modelNumbers[index] : 0;
}

z32s RvoGeomCommon_SensorMode(z32s number) {
    const z32s* const found = std::find(std::begin(modelNumbers), std::end(modelNumbers), number);
    return found == std::end(modelNumbers) ? 0 : z32s(found - modelNumbers);
}
