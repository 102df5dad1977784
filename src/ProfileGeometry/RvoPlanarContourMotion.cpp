// A measured point p lies right when, turned and shifted, it has the nominal distance from its sensor's
// reference line:
//
//     normal (R p + shift - centre) = distance
//
// That is linear in p, so least squares only need the mean and the covariance of a sensor's points. Four
// points have the same: two beside the mean on either axis of their ellipse. The steps of the fit work on
// these.
#include "ProfileGeometry/RvoPlanarContour.x.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "Utilities/BandSums.h"
#include "Utilities/Fits/NormalEquations.h"

namespace planarContour {

namespace {

Items<BandPoint> pointsOf(const Owned<zArray1>& points) { return itemsOf<BandPoint>(points.get()); }

// ---- points and reference line

struct LevelSums {
    z64f count = 0, x = 0, y = 0, z = 0, xx = 0, xy = 0, yy = 0;

    void add(z64f px, z64f py, z64f pz, z64f weight = 1) {
        count += weight;
        x += weight * px;
        y += weight * py;
        z += weight * pz;
        xx += weight * px * px;
        xy += weight * px * py;
        yy += weight * py * py;
    }
    void operator+=(const LevelSums& other) {
        count += other.count, x += other.x, y += other.y, z += other.z;
        xx += other.xx, xy += other.xy, yy += other.yy;
    }
};

// Weighted points as four that have the same mean and the same covariance. Coordinates count from `origin`.
struct FewPoints {
    zPoint64f points[4];
    z64f weight = 0; // of each

    FewPoints() = default;
    FewPoints(const LevelSums& sums, const zPoint64f& origin) : weight(sums.count / 4) {
        const z64f x = sums.x / sums.count, y = sums.y / sums.count;
        const z64f xx = sums.xx / sums.count - x * x, xy = sums.xy / sums.count - x * y,
                   yy = sums.yy / sums.count - y * y;
        const z64f angle = std::atan2(2 * xy, xx - yy) / 2, c = std::cos(angle), s = std::sin(angle);
        const z64f middle = (xx + yy) / 2, half = std::hypot(xx - yy, 2 * xy) / 2;
        const z64f along = std::sqrt(2 * (middle + half)),
                   across = std::sqrt(2 * std::max(middle - half, 0.0));
        const zPoint64f mean = {origin.x + x, origin.y + y};
        points[0] = {mean.x + along * c, mean.y + along * s};
        points[1] = {mean.x - along * c, mean.y - along * s};
        points[2] = {mean.x - across * s, mean.y + across * c};
        points[3] = {mean.x + across * s, mean.y - across * c};
    }
};

// Whether the sensor's heights tell how far apart the bands lie. Else pixels do.
bool isSeenFromSide(const Sensor& sensor) {
    constexpr z64f steepest = 0.7; // the cosine of 45 degrees
    return std::abs(dot(axisZ(sensor.pose), sensor.normal)) > steepest;
}

// Its normal points to the measured band. Sensors that look from the side see the bands in line, or nearly:
// there it points to the sensor.
bool fitReferenceLine(Sensor& sensor) {
    constexpr z64s fewest = 50;
    const Items<BandPoint> points = pointsOf(sensor.reference);
    if (points.count <= fewest) return false;
    const BandPoint& first = points[0];
    LevelSums sums;
    for (const BandPoint& p : points) sums.add(p.x - first.x, p.y - first.y, p.z);
    const z64f x = sums.x / sums.count, y = sums.y / sums.count;
    const z64f xx = sums.xx / sums.count - x * x, xy = sums.xy / sums.count - x * y,
               yy = sums.yy / sums.count - y * y;
    if (!(std::max(xx, yy) > 0)) return false;
    const bool isAlongY = xx <= yy;
    const z64f slope = isAlongY ? xy / yy : xy / xx, length = std::hypot(slope, 1);
    zPoint3d64f normal =
        isAlongY ? zPoint3d64f{1 / length, -slope / length, 0} : zPoint3d64f{-slope / length, 1 / length, 0};
    const z64f distance = normal.x * (first.x + x) + normal.y * (first.y + y); // from the origin
    // Files hold the sum of the heights, beside their number.
    sensor.centre = {distance * normal.x, distance * normal.y, sums.z};
    sensor.middle = {};
    const Items<BandPoint> measured = pointsOf(sensor.measured);
    for (const BandPoint& p : measured) sensor.middle += 1 / z64f(measured.count) * zPoint3d64f{p.x, p.y, 0};
    sensor.normal = normal;
    if ((isSeenFromSide(sensor) ? dot(axisZ(sensor.pose), normal) : sensor.distance()) < 0)
        sensor.normal = -normal;
    return true;
}

// Users also give the distance without its sign. Then the bands lie about that far on the other side: in the
// mean, since a part that has moved is nearer to some sensors and farther from others. Normals of sensors
// that look from the side and from above are chosen in different ways.
void turnNormals(RvoPlanarContour* tool) {
    const z64f distance = planarContourItem::distance.of(tool->item);
    const std::span<Sensor> sensors(tool->sensors, z64u(tool->sensorCount));
    for (const bool fromSide : {false, true}) {
        const auto forEach = [&](auto&& visit) {
            for (Sensor& sensor : sensors)
                if (sensor.measured && isSeenFromSide(sensor) == fromSide) visit(sensor);
        };
        z64f sum = 0, count = 0;
        forEach([&](const Sensor& sensor) { sum += sensor.distance(), ++count; });
        if (count > 0 && std::abs(sum / count + distance) < std::abs(distance) / 2)
            forEach([](Sensor& sensor) { sensor.normal = -sensor.normal; });
    }
}

// ---- the motion

constexpr z32s fixedSensor = 2; // always has the nominal distance

// The directions in which the bands can be shifted. Without lines in two directions, nothing tells a shift
// along them.
struct Shifts {
    zPoint64f along[2];
    z32s count = 2;
    bool tellsDistance = true; // lines that face each other or lie askew do
};

Shifts findShifts(const RvoPlanarContour* tool) {
    constexpr z64f parallel = 5; // degrees
    const auto forEachNormal = [&](auto&& visit) {
        for (z32s s = 0; s < tool->sensorCount; ++s)
            if (tool->sensors[s].measured) visit(tool->sensors[s].normal);
    };
    zPoint3d64f sum = {};
    bool isSame = true, isParallel = true;
    forEachNormal([&](const zPoint3d64f& normal) {
        const bool isAgainst = dot(normal, sum) < 0;
        isSame = isSame && !isAgainst;
        sum += isAgainst ? -normal : normal;
    });
    const zPoint3d64f mean = 1 / std::hypot(sum.x, sum.y) * sum;
    forEachNormal([&](const zPoint3d64f& normal) {
        isParallel = isParallel && std::abs(dot(normal, mean)) >= std::cos(parallel * radiansPerDegree);
    });
    if (!isParallel) return {{{1, 0}, {0, 1}}};
    return {{{mean.x, mean.y}}, 1, !isSame};
}

// How far a sensor's points lie from where they are to be after the motion: a function a x + b y + c of them.
struct Residual {
    z64f a, b, c;

    Residual(const RvoPlanarContour* tool, z32s s) {
        const Motion& motion = tool->motion;
        const Sensor& sensor = tool->sensors[s];
        const z64f cosine = std::cos(motion.turn), sine = std::sin(motion.turn);
        const z64f distance = s == fixedSensor ? planarContourItem::distance.of(tool->item) : motion.distance;
        a = sensor.normal.x * cosine - sensor.normal.y * sine;
        b = sensor.normal.x * sine + sensor.normal.y * cosine;
        c = sensor.normal.x * (motion.x - sensor.centre.x) + sensor.normal.y * (motion.y - sensor.centre.y) -
            distance;
    }
    z64f at(z64f x, z64f y) const { return a * x + b * y + c; }
    z64f byTurn(z64f x, z64f y) const { return a * y - b * x; } // its derivative
};

// Steps until the motion stays as it is. False when it doesn't, or the points don't tell it.
bool solveMotion(RvoPlanarContour* tool, const FewPoints* points, const Shifts& shifts, bool fitsDistance) {
    constexpr z32s mostSteps = 50;
    constexpr z64f exact = 1e-8; // mm and radians
    Motion& motion = tool->motion;
    for (z32s step = 0; step < mostSteps; ++step) {
        LinearFit<4> fit(1 + shifts.count + fitsDistance);
        for (z32s s = 0; s < tool->sensorCount; ++s) {
            if (!(points[s].weight > 0)) continue;
            const zPoint3d64f& normal = tool->sensors[s].normal;
            const Residual residual(tool, s);
            for (const zPoint64f& p : points[s].points) {
                z64f terms[4] = {residual.byTurn(p.x, p.y)};
                for (z32s i = 0; i < shifts.count; ++i)
                    terms[1 + i] = normal.x * shifts.along[i].x + normal.y * shifts.along[i].y;
                if (fitsDistance) terms[1 + shifts.count] = s == fixedSensor ? 0 : -1;
                fit.add(terms, -residual.at(p.x, p.y), points[s].weight);
            }
        }
        z64f by[4] = {};
        if (!(fit.weight() > 0) || !fit.solve(by)) return false;
        motion.rms = fit.rms();
        motion.turn += by[0];
        for (z32s i = 0; i < shifts.count; ++i) {
            motion.x += by[1 + i] * shifts.along[i].x;
            motion.y += by[1 + i] * shifts.along[i].y;
        }
        if (fitsDistance) motion.distance += by[1 + shifts.count];
        if (std::abs(by[0]) + std::abs(by[1]) + std::abs(by[2]) + std::abs(by[3]) < exact) return true;
    }
    return false;
}

// Points that lie further off than most lose weight, for good.
zResult reweigh(RvoPlanarContour* tool) {
    const z64f pixel = std::min(tool->scale.x, tool->scale.y);
    const z64f tolerance = std::max(pixel, 2 * tool->motion.rms + tool->scale.z);
    for (z32s s = 0; s < tool->sensorCount; ++s) {
        const Items<BandPoint> points = pointsOf(tool->sensors[s].measured);
        const Residual residual(tool, s);
        TRY(runInBands(RVOElementSurfaceData_JobQueue(tool->surface), points.count, [&](z64s i) {
            BandPoint& p = points[i];
            if (!p.counts()) return;
            p.residual = residual.at(p.x, p.y);
            const z64f times = std::abs(p.residual) / tolerance;
            if (times > 1) p.weight /= times * times * times * times;
        }));
    }
    return 1;
}

}

zResult collectPoints(RvoPlanarContour* tool, const Map<z32s>& heights, const Map<z16s>& marks,
                      const Buffer<Face>& faces, bool& found) {
    constexpr z64s fewest = 100; // of each kind: more than that
    constexpr z32s notUsed = 2, kinds = 3;
    Sensor& sensor = tool->sensor();
    sensor.bandCount = z32s(faces.size());
    sensor.referenceMask = sensor.measuredMask = 0;
    for (z32s i = 0; i < faces.size(); ++i) {
        const Face& face = faces[i];
        sensor.bands[i] = {face.plane, face.length, pointToOuter(sensor.pose, face.centre),
                           vectorToOuter(sensor.pose, face.direction)};
        if (!face.length) continue;
        if (face.plane == referencePlane) sensor.referenceMask |= face.bit;
        if (face.plane == measuredPlane) sensor.measuredMask |= face.bit;
    }

    // Each row knows where its points go.
    const auto kindOf = [&](z16s mark, z32s* face) {
        if (mark < 2) return notUsed;
        for (*face = 0; faces[*face].bit != mark;) ++*face;
        return std::min(faces[*face].plane, notUsed);
    };
    RvoJobQueue* const queue = RVOElementSurfaceData_JobQueue(tool->surface);
    Buffer<z64s> places;
    TRY(places.allocate(kinds * (marks.rows + 1)));
    TRY(runInBands(queue, marks.rows, [&](z64s row) {
        z32s face;
        for (z64s column = 0; column < marks.columns; ++column)
            ++places[kinds * (row + 1) + kindOf(marks.at(row, column), &face)];
    }));
    for (z64s i = kinds; i < places.size(); ++i) places[i] += places[i - kinds];
    const z64s* const counts = &places[kinds * marks.rows];
    found = std::min(counts[referencePlane], counts[measuredPlane]) > fewest;
    if (!found) return 1;
    TRY(makeArray<BandPoint>(sensor.reference, counts[referencePlane]));
    TRY(makeArray<BandPoint>(sensor.measured, counts[measuredPlane]));

    const zPoint3d64f &scale = tool->scale, &offset = tool->offset;
    const Items<BandPoint> points[] = {pointsOf(sensor.reference), pointsOf(sensor.measured)};
    TRY(runInBands(queue, marks.rows, [&](z64s row) {
        for (z64s column = 0; column < marks.columns; ++column) {
            z32s i = 0;
            const z32s kind = kindOf(marks.at(row, column), &i);
            if (kind == notUsed) continue;
            const zPoint3d64f p =
                pointToOuter(sensor.pose, {offset.x + z64f(column) * scale.x, offset.y + z64f(row) * scale.y,
                                           offset.z + heights.at(row, column) * scale.z});
            const bool hasWeight = tool->isForAll && kind == measuredPlane;
            points[kind][places[kinds * row + kind]++] = {
                .x = p.x,
                .y = p.y,
                .z = p.z,
                .weight = hasWeight ? planarContourItem::weight.of(faces[i].region) : 1,
                .face = i};
        }
    }));
    found = fitReferenceLine(sensor);
    return 1;
}

zResult fitMotion(RvoPlanarContour* tool, bool& found) {
    constexpr z32s rounds = 10;
    turnNormals(tool);
    const Shifts shifts = findShifts(tool);
    const bool fitsDistance = planarContourItem::fitsDistance.of(tool->item) && shifts.tellsDistance;
    tool->motion = {.distance = planarContourItem::distance.of(tool->item)};
    for (z32s round = 0; round < rounds; ++round) {
        FewPoints few[mostSensors];
        for (z32s s = 0; s < tool->sensorCount; ++s) {
            const Items<BandPoint> points = pointsOf(tool->sensors[s].measured);
            if (!points.count) continue;
            const zPoint64f origin = {points[0].x, points[0].y};
            LevelSums sums;
            TRY(sumInBands(RVOElementSurfaceData_JobQueue(tool->surface), points.count, sums,
                           [&](z64s begin, z64s end, LevelSums& band) {
                               for (z64s i = begin; i < end; ++i)
                                   if (const BandPoint& p = points[i]; p.counts())
                                       band.add(p.x - origin.x, p.y - origin.y, p.z, p.weight);
                           }));
            if (sums.count > 0) few[s] = FewPoints(sums, origin);
        }
        found = solveMotion(tool, few, shifts, fitsDistance);
        if (!found) return 1;
        TRY(reweigh(tool));
    }
    return 1;
}

}
