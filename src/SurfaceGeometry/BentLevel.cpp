#include "SurfaceGeometry/BentLevel.h"

#include "SurfaceGeometry/HeightStair.h"
#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"

#include <algorithm>
#include <cmath>

namespace {

// Terms of places from -1 to 1 in the region.
struct Form {
    zPoint64f centre, half;
    z64f x = 0, y = 0, xx = 0, xy = 0, yy = 0, start = 0;

    explicit Form(const MapRegion& region)
        : centre{(region.x0 + region.x1) / 2.0, (region.y0 + region.y1) / 2.0},
          half{std::max(region.width() / 2.0, 1.0), std::max(region.height() / 2.0, 1.0)} {}

    zPoint64f placeOf(z64f column, z64f row) const {
        return {(column - centre.x) / half.x, (row - centre.y) / half.y};
    }
    z64f at(const zPoint64f& p) const {
        return start + p.x * (x + xx * p.x + xy * p.y) + p.y * (y + yy * p.y);
    }
    void change(const z64f* terms) {
        x += terms[0], y += terms[1], xx += terms[2], xy += terms[3], yy += terms[4];
    }
};

// From the rises. What they are off by counts by its square up to a stair, and from there on by its size;
// in the last rounds, those across a step are known and left out. `noise` is that of single heights.
zResult fitToRises(const Buffer<Rise> (&rises)[2], z64f stair, Form& form, z64f* noise) {
    constexpr z32s rounds = 15, firstWithoutSteps = 10;
    constexpr z64f deviations = 1.05; // in the median of two pixels' differences
    constexpr z64f least = 0.25;      // steps
    constexpr z64f far = 4, stairs = 1.5;
    constexpr z64s enough = 1000; // rises along each axis
    Buffer<z64f> sizes;
    z64f limit = HUGE_VAL;
    for (z32s round = 0; round <= rounds; ++round) {
        LinearFit<5> fit;
        sizes.clear();
        for (z32s axis = 0; axis < 2; ++axis)
            for (z64s i = 0; i < rises[axis].size(); i += rises[axis].size() / enough + 1) {
                const Rise& rise = rises[axis][i];
                const zPoint64f from = form.placeOf(rise.x, rise.y),
                                to = axis == 0 ? form.placeOf(rise.x + rise.distance, rise.y)
                                               : form.placeOf(rise.x, rise.y + rise.distance);
                const z64f off = rise.height - form.at(to) + form.at(from), size = std::abs(off);
                TRY(sizes.append(size));
                if (size > limit) continue;
                const zPoint64f step = {to.x - from.x, to.y - from.y};
                fit.add({step.x, step.y, to.x * to.x - from.x * from.x, to.x * to.y - from.x * from.y,
                         to.y * to.y - from.y * from.y},
                        off, round == 0 ? 1 : 1 / std::max(size, stair));
            }
        const z64f median = std::max(medianOf(sizes), least);
        *noise = deviations * median;
        if (round >= firstWithoutSteps) limit = std::max(far * median, stairs * stair);
        if (round == rounds) break;
        z64f terms[5];
        fit.solve(terms);
        form.change(terms);
    }
    return 1;
}

// Heights above the form, sorted.
struct Heights {
    Buffer<z64f> all;
    z64f window = 0;

    z64f countAt(z64f place) const {
        return z64f(std::upper_bound(all.begin(), all.end(), place + window / 2) -
                    std::lower_bound(all.begin(), all.end(), place - window / 2));
    }
    z64f fullest() const {
        z64s most = 0;
        z64f place = 0;
        for (z64s i = 0, end = 0; i < all.size(); ++i) {
            while (end < all.size() && all[end] <= all[i] + window) ++end;
            if (end - i > most) most = end - i, place = (all[i] + all[end - 1]) / 2;
        }
        return place;
    }
    // How far a level reaches to one side: half-way to the next one, if there is one and few lie between.
    z64f reachFrom(z64f peak, z32s side) const {
        constexpr z64f valley = 0.25, leastShare = 0.01, deviations = 3;
        constexpr z32s mostSteps = 4000;
        const z64f step = window / 4, most = countAt(peak), last = side > 0 ? all[all.size() - 1] : all[0];
        z64f lowest = most;
        z32s first = 0, end = 0; // of the steps where the fewest lie
        for (z32s i = 1; i < mostSteps && i * step <= side * (last - peak); ++i) {
            const z64f count = countAt(peak + side * i * step);
            if (count < lowest) lowest = count, first = i;
            if (count <= lowest) end = i;
            const bool isLevel = count > leastShare * z64f(all.size());
            if (isLevel && valley * std::min(count, most) > lowest + deviations * std::sqrt(lowest))
                return (first + end) / 2.0 * step;
        }
        return HUGE_VAL;
    }
};

}

zResult findBentLevel(const MapRegion& region, const Buffer<zPoint3d64f>& points,
                      const Buffer<Rise> (&rises)[2], z64f stair, BentLevel* level) {
    constexpr z64f closest = 1.9, deviations = 5;
    constexpr z64s enough = 3000; // points that tell the levels apart
    constexpr z32s passes = 3;
    *level = {};
    Form form(region);
    z64f noise = 0, above = 0, below = 0, count = 0;
    Heights heights;
    TRY(fitToRises(rises, stair, form, &noise));
    heights.window = std::max(2 * noise, closest * stair);
    for (z32s pass = 0; pass < passes; ++pass) {
        heights.all.clear();
        for (z64s i = 0; i < points.size(); i += points.size() / enough + 1)
            TRY(heights.all.append(points[i].z - form.at(form.placeOf(points[i].x, points[i].y))));
        std::sort(heights.all.begin(), heights.all.end());
        const z64f peak = pass == 0 ? heights.fullest() : 0;
        above = heights.reachFrom(peak, 1), below = heights.reachFrom(peak, -1);
        const z64f limit = deviations * std::max(noise, accuracyOf(stair));
        LinearFit<6> fit;
        for (const zPoint3d64f& p : points) {
            const zPoint64f place = form.placeOf(p.x, p.y);
            const z64f height = p.z - form.at(place) - peak;
            if (height > std::min(above, limit) || height < -std::min(below, limit)) continue;
            fit.add({place.x, place.y, place.x * place.x, place.x * place.y, place.y * place.y, 1}, height);
        }
        z64f terms[6];
        if (!fit.solve(terms)) return 1;
        form.change(terms);
        form.start += peak + terms[5];
        above -= terms[5], below += terms[5];
        count = fit.weight();
        noise = fit.rms();
    }
    level->plane = {{form.centre.x, form.centre.y, form.start}, form.x / form.half.x, form.y / form.half.y};
    level->xx = form.xx / (form.half.x * form.half.x);
    level->xy = form.xy / (form.half.x * form.half.y);
    level->yy = form.yy / (form.half.y * form.half.y);
    level->noise = noise;
    level->farthest = std::min(above, below);

    const z64f limit = std::min(deviations * std::max(noise, accuracyOf(stair)), level->farthest);
    const auto visitMembers = [&](auto&& visit) {
        for (const zPoint3d64f& p : points)
            if (std::abs(level->heightOf(p)) <= limit) visit(zPoint3d64f{p.x, p.y, level->bendAt(p.x, p.y)});
    };
    PlaneSums sums;
    FittedPlane flat;
    z64f squares = 0;
    visitMembers([&](const zPoint3d64f& p) { sums.add(p); });
    if (!sums.solve({}, &flat)) return 1;
    visitMembers(
        [&](const zPoint3d64f& p) { squares += (p.z - flat.at(p.x, p.y)) * (p.z - flat.at(p.x, p.y)); });
    level->bend = std::sqrt(squares / sums.count);
    level->count = z64s(count);
    return 1;
}
