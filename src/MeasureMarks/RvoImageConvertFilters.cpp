// Filters of the point image: z is the grey value, x and y become its derivatives.
#include "MeasureMarks/RvoImageConvert.x.h"

#include "Utilities/Fits/NormalEquations.h"

#include <algorithm>

namespace {

z32f median(z32f a, z32f centre, z32f b) { return std::clamp(centre, std::min(a, b), std::max(a, b)); }

// The derivative of grey values that lie `stride` points apart: exact for a ramp, and steadier than a
// difference.
z32f derivativeAt(const zPoint3d32f* p, z64s stride) {
    return 0.3356f * (p[stride].z - p[-stride].z) + 0.2645f * (p[2 * stride].z - p[-2 * stride].z) -
           0.161f * (p[3 * stride].z - p[-3 * stride].z) + 0.0296f * (p[4 * stride].z - p[-4 * stride].z);
}

// Smoothes each derivative across its own direction with two box filters of three points; z is scratch.
zResult smoothDerivatives(const RvoImageConvert* converter, Map<zPoint3d32f> points) {
    const z64s columns = points.columns, rows = points.rows;
    TRY(runInBands(converter->queue, columns, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = 1; y < rows - 1; ++y)
            for (zPoint3d32f* p = points.row(y) + begin; p < points.row(y) + end; ++p)
                p->z = (p[-columns].x + p->x + p[columns].x) / 3;
        for (z64s y = 1; y < rows - 1; ++y)
            for (zPoint3d32f* p = points.row(y) + begin; p < points.row(y) + end; ++p)
                p->x = (p[-columns].z + p->z + p[columns].z) / 3;
        return 1;
    }));
    return runInBands(converter->queue, rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            zPoint3d32f* row = points.row(y);
            for (z64s x = 1; x < columns - 1; ++x) row[x].z = (row[x - 1].y + row[x].y + row[x + 1].y) / 3;
            for (z64s x = 1; x < columns - 1; ++x) row[x].y = (row[x - 1].z + row[x].z + row[x + 1].z) / 3;
        }
        return 1;
    });
}

// A parabola along the upper envelope of a profile, 1 in its middle.
struct Envelope {
    z64f c[3] = {};

    z64f at(z64s i) const { return c[0] + c[1] * z64f(i) + c[2] * z64f(i) * z64f(i); }
    // Damped: what lies at half the level isn't doubled, and where nothing is seen, noise stays noise.
    z64f gainAt(z64s i) const { return 1.2 / (0.2 + std::max(at(i), 0.0)); }
};

// Entries below the fit, by more than rounding, are dropped after each round, so that it climbs. Entries up
// to 1 don't count.
zResult RvoImageConvert_FitEnvelope(Buffer<z32f>& profile, z32s rounds, Envelope& envelope) {
    for (z32s round = 0; round < rounds; ++round) {
        LinearFit<3> fit;
        for (z64s i = 0; i < profile.size(); ++i)
            if (profile[i] > 1.0f) fit.add({1, z64f(i), z64f(i) * z64f(i)}, profile[i]);
        if (!fit.solve(envelope.c)) return 0;
        for (z64s i = 0; i < profile.size(); ++i)
            if (profile[i] > 1.0f && envelope.at(i) > profile[i] * 1.000001) profile[i] = 0;
    }
    z64f middle = envelope.at(profile.size() / 2);
    const z64f least = std::min({envelope.c[0], middle, envelope.at(profile.size())});
    if (least <= 100) {
        envelope.c[0] += std::abs(least) + 100;
        middle += std::abs(least) + 100;
    }
    if (middle > 0)
        for (z64f& c : envelope.c) c /= middle;
    return 1;
}

}

zResult RvoImageConvert_LowpassInputMapPoint3d32f(RvoImageConvert* converter, z32s count) {
    CHECK(converter);
    const Map<zPoint3d32f> points = mapOf<zPoint3d32f>(converter->points);
    if (!points) return 0;
    const z64s columns = points.columns;
    for (z32s i = 0; i < count; ++i) {
        // Along the rows into x, then down the columns back into z.
        TRY(runInBands(converter->queue, points.rows, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = begin; y < end; ++y)
                for (zPoint3d32f* p = points.row(y) + 2; p < points.row(y) + columns - 2; ++p)
                    p->x = median(p[-2].z, median(p[-1].z, p->x, p[1].z), p[2].z);
            return 1;
        }));
        TRY(runInBands(converter->queue, points.rows, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = std::max<z64s>(begin, 2); y < std::min(end, points.rows - 2); ++y)
                for (zPoint3d32f* p = points.row(y); p < points.row(y) + columns; ++p)
                    p->z = median(p[-2 * columns].x, median(p[-columns].x, p->z, p[columns].x),
                                  p[2 * columns].x);
            return 1;
        }));
    }
    return 1;
}

zResult RvoImageConvert_CreateDerivativeImage(RvoImageConvert* converter, z32s smoothing, z64f factor) {
    CHECK(converter);
    const Map<zPoint3d32f> points = mapOf<zPoint3d32f>(converter->points);
    if (!points) return 0;
    const z64s columns = points.columns, rows = points.rows;
    TRY(runInBands(converter->queue, rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = std::max<z64s>(begin, 4); y < std::min(end, rows - 4); ++y)
            for (zPoint3d32f* p = points.row(y) + 4; p < points.row(y) + columns - 4; ++p) {
                p->x = derivativeAt(p, 1);
                p->y = derivativeAt(p, columns);
            }
        return 1;
    }));
    for (z32s i = 0; i < smoothing; ++i) TRY(smoothDerivatives(converter, points));

    constexpr z64s border = 6;
    TRY(runInBands(converter->queue, rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y)
            for (z64s x = 0; x < columns; ++x) {
                zPoint3d32f& p = points.at(y, x);
                const bool inside = x >= border && x < columns - border && y >= border && y < rows - border;
                p = inside ? zPoint3d32f{p.x, p.y, p.x * p.x + p.y * p.y} : zPoint3d32f{};
            }
        return 1;
    }));
    if (!(factor > 0)) return 1;

    z64f sum = 0;
    for (z64s i = 0; i < points.count(); ++i) sum += points.data[i].z;
    const z64f threshold = sum / z64f(points.count()) * factor;
    for (z64s i = 0; i < points.count(); ++i)
        if (points.data[i].z < threshold) points.data[i] = {};
    return 1;
}

zResult RvoImageConvert_NormalizeDerivativeImage(RvoImageConvert* converter) {
    CHECK(converter);
    const Map<zPoint3d32f> points = mapOf<zPoint3d32f>(converter->points);
    if (!points) return 0;
    Buffer<z32f> ofColumns, ofRows;
    TRY(ofColumns.allocate(points.columns));
    TRY(ofRows.allocate(points.rows));
    constexpr z32s rounds = 3;

    for (z64s y = 0; y < points.rows; ++y)
        for (z64s x = 0; x < points.columns; ++x) ofColumns[x] += points.at(y, x).z;
    Envelope envelope;
    TRY(RvoImageConvert_FitEnvelope(ofColumns, rounds, envelope));
    for (z64s x = 0; x < points.columns; ++x) {
        const z64f gain = envelope.gainAt(x);
        for (z64s y = 0; y < points.rows; ++y) points.at(y, x).z = z32f(points.at(y, x).z * gain);
    }

    for (z64s y = 0; y < points.rows; ++y)
        for (z64s x = 0; x < points.columns; ++x) ofRows[y] += points.at(y, x).z;
    TRY(RvoImageConvert_FitEnvelope(ofRows, rounds, envelope));
    for (z64s y = 0; y < points.rows; ++y) {
        const z64f gain = envelope.gainAt(y);
        for (z64s x = 0; x < points.columns; ++x) points.at(y, x).z = z32f(points.at(y, x).z * gain);
    }
    return 1;
}
