#include "Utilities/RvoGeomUnits.h"

namespace {

// One unit of the display is `size` units of the library, or `parts` of them are one of the library's.
struct Unit {
    z32u code;
    z64f size, parts;
};
constexpr z64f radiansPerDegree = 0.017453292519943295;
constexpr Unit units[] = {
    {11, 1e1, 1},
    {12, 1e2, 1},
    {13, 1e3, 1},
    {14, 1, 1e3}, // cm, dm, m, um
    {21, 1e2, 1},
    {22, 1e4, 1},
    {23, 1e6, 1},
    {24, 1, 1e6}, // their squares
    {31, 1e3, 1},
    {32, 1e6, 1},
    {33, 1e9, 1},
    {34, 1, 1e9},              // and cubes
    {41, 1, radiansPerDegree}, // rad
    {51, 1, 1e3},
    {52, 1e3, 1},
    {53, 6e4, 1},
    {54, 36e5, 1},
    {55, 864e5, 1} // us, s, min, h, days
};

Unit unitOf(z32u code) {
    for (const Unit& unit : units)
        if (unit.code == code) return unit;
    return {code, 1, 1};
}

}

z64f RvoGeomCommon_FeatureUnitConversion(z64f value, z32u unit) {
    const Unit shown = unitOf(unit);
    return value / shown.size * shown.parts;
}

z64f RvoGeomCommon_FeatureUnitBackConversion(z64f value, z32u unit) {
    const Unit shown = unitOf(unit);
    return value * shown.size / shown.parts;
}
