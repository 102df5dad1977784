#include "Utilities/Names/RvoGeomUnits.h"

#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <cmath>
#include <iterator>

namespace {

// One unit of the display is `size` units of the library, or `parts` of them are one of the library's.
struct Unit {
    z32u code;
    z64f size, parts;
};
constexpr Unit units[] = {
    {RvoUnit_Centimetre, 1e1, 1},
    {RvoUnit_Decimetre, 1e2, 1},
    {RvoUnit_Metre, 1e3, 1},
    {RvoUnit_Micrometre, 1, 1e3},
    {RvoUnit_SquareCentimetre, 1e2, 1},
    {RvoUnit_SquareDecimetre, 1e4, 1},
    {RvoUnit_SquareMetre, 1e6, 1},
    {RvoUnit_SquareMicrometre, 1, 1e6},
    {RvoUnit_CubicCentimetre, 1e3, 1},
    {RvoUnit_CubicDecimetre, 1e6, 1},
    {RvoUnit_CubicMetre, 1e9, 1},
    {RvoUnit_CubicMicrometre, 1, 1e9},
    {RvoUnit_Radian, 1, radiansPerDegree},
    {RvoUnit_Microsecond, 1, 1e3},
    {RvoUnit_Second, 1e3, 1},
    {RvoUnit_Minute, 6e4, 1},
    {RvoUnit_Hour, 36e5, 1},
    {RvoUnit_Day, 864e5, 1},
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

// ---- axes

namespace {

// What suits an axis whose span, scaled to above 10 and up to 100, is at most `span`.
struct Division {
    z64f span;
    z16s count;
    z64f step;
};
constexpr Division divisions[] = {{12, 6, 2},  {14, 7, 2},  {16, 8, 2},   {20, 10, 2}, {25, 5, 5},
                                  {30, 6, 5},  {40, 8, 5},  {50, 10, 5},  {60, 6, 10}, {70, 7, 10},
                                  {80, 8, 10}, {90, 9, 10}, {100, 10, 10}};

// The powers of ten that labels name, from the lowest exponent for each.
constexpr struct {
    z32s exponent, power;
} labelledPowers[] = {{9, 9}, {6, 6}, {3, 3}, {-2, 0}, {-5, -3}, {-8, -6}, {-32768, -9}};
static_assert(std::size(labelledPowers) == std::extent_v<AxisLabels>);

constexpr AxisLabels axisLabels = {"10^9 [%s]",  "10^6 [%s]",  "10^3 [%s]", "     %s",
                                   "10^-3 [%s]", "10^-6 [%s]", "10^-9 [%s]"};

}

zResult RvoGeomCommon_FitScaleRange(RvoScaleRange* scale, z64f minimum, z64f maximum, const char* unit) {
    if (!scale) return zFailure_BadArgument;
    fitScaleRange(*scale, minimum, maximum, unit, axisLabels);
    return 1;
}

void fitScaleRange(RvoScaleRange& range, z64f minimum, z64f maximum, const char* unit,
                   const AxisLabels& labels) {
    range = {};
    if (!std::isfinite(maximum - minimum)) minimum = maximum = 0;
    range.start = minimum;
    range.end = maximum;
    z64f* const values[] = {&range.start, &range.end, &range.firstTick, &range.tickStep};
    const auto multiply = [&] {
        for (z64f* value : values) *value *= 10;
    };
    const auto divide = [&] {
        for (z64f* value : values) *value /= 10;
    };

    z32s exponent = 0;
    z64f span = std::fmax(maximum - minimum, 1e-10);
    for (; span > 100; ++exponent) span /= 10, divide();
    for (; span <= 10; --exponent) span *= 10, multiply();

    const Division* division = divisions;
    while (span > division->span && division + 1 < std::end(divisions)) ++division;
    range.divisionCount = division->count;
    range.tickStep = division->step;
    range.firstTick = std::trunc(range.start / division->step) * division->step;

    z64u label = 0;
    while (exponent < labelledPowers[label].exponent) ++label;
    zStrPrintf(range.unitLabel, sizeof range.unitLabel, labels[label], unit ? unit : "");
    exponent -= labelledPowers[label].power;
    for (; exponent > 0; --exponent) multiply();
    for (; exponent < 0; ++exponent, ++range.decimalCount) divide();
}

z64f getScaleLength(z64f length, z32s* exponent) {
    z32s power = 0;
    if (length > 0 && std::isfinite(length)) {
        for (; length < 1; ++power) length *= 10;
        for (; length >= 10; --power) length /= 10;
        length = std::trunc(length) + 1;
        for (z32s i = power; i > 0; --i) length /= 10;
        for (z32s i = power; i < 0; ++i) length *= 10;
    }
    if (exponent) *exponent = power;
    return length;
}
