// Edges of the part: there a strip jumps, once or a few lines long, by far more than its lines rise
// elsewhere.
#include "SurfaceGeometry/Vibration.x.h"

#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"

#include <algorithm>
#include <cmath>

namespace {

// Where less than half of a line jumps, its strips do what the rest does. The bands are wide enough to tell
// it by themselves. Returns whether more jumps.
bool levelLine(Strips& strips, z64s line, const z64f (&most)[stripCount]) {
    constexpr z64f doubt = 0.5; // that the line rocks: strips
    LinearFit<2> rest;
    z64s seen = 0, calm = 0;
    for (z32s k = 0; k < stripCount; ++k) {
        const ProfilePoint& own = strips[k][line];
        if (own.pixels == 0) continue;
        ++seen;
        if (std::abs(own.rise) <= most[k]) rest.add({1, placeOf(k)}, own.rise), ++calm;
    }
    if (2 * calm < seen) return true;
    z64f motion[2];
    rest.add({0, 1}, 0, doubt);
    if (calm == seen || !rest.solve(motion)) return false;
    for (z32s k = 0; k < stripCount; ++k)
        if (z64f& rise = strips[k][line].rise; std::abs(rise) > most[k])
            rise = motion[0] + motion[1] * placeOf(k);
    return false;
}

// Gives the lines from `first` to `end` what `reach` lines before and after them do.
void bridge(Profile& profile, z64s first, z64s end, z64s reach) {
    LinearFit<2> around;
    z64f motion[2];
    for (z64s i = std::max<z64s>(first - reach, 0); i < std::min(end + reach, profile.size()); ++i)
        if ((i < first || i >= end) && profile[i].pixels > 0)
            around.add({1, z64f(i - first)}, profile[i].rise);
    if (!around.solve(motion)) return;
    for (z64s i = first; i < end; ++i) profile[i].rise = motion[0] + motion[1] * z64f(i - first);
}

}

zResult levelEdges(Strips& strips, Profile (&bands)[3]) {
    constexpr z64f jump = 6; // times what most lines rise
    const z64s lines = strips[0].size();
    z64f most[stripCount];
    Buffer<z64f> sizes;
    Buffer<bool> jumps; // of most of the line
    for (z32s k = 0; k < stripCount; ++k) {
        sizes.clear();
        for (const ProfilePoint& own : strips[k])
            if (own.pixels > 0) TRY(sizes.append(std::abs(own.rise)));
        most[k] = jump * medianOf(sizes);
    }
    TRY(jumps.allocate(lines));
    for (z64s i = 0; i < lines; ++i) jumps[i] = levelLine(strips, i, most);
    const auto isCalm = [&](z64s first, z64s end) {
        return std::count(jumps.begin() + std::max<z64s>(first, 0), jumps.begin() + std::min(end, lines),
                          true) == 0;
    };
    for (z64s i = 0, end = 0; i < lines; i = end + 1) {
        end = std::find(jumps.begin() + i, jumps.end(), false) - jumps.begin();
        const z64s reach = end - i + 1; // a shock has no calm lines between its waves
        if (end == i || !isCalm(i - reach, i) || !isCalm(end, end + reach)) continue;
        for (Profile& strip : strips) bridge(strip, i, end, reach);
        for (Profile& band : bands) bridge(band, i, end, reach);
    }
    return 1;
}
