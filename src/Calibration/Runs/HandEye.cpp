#include "Calibration/Runs/HandEye.h"

#include "InfoManage/Job/CalibrationReport.h"
#include "Utilities/NormalEquations.h"
#include "Utilities/RigidFit.h"

#include <algorithm>

namespace {

// Along the axis of a turn, as long as twice the sine of its angle.
zPoint3d64f turnOf(const RvoTransform3D& m) { return {m.r21 - m.r12, m.r02 - m.r20, m.r10 - m.r01}; }

// How far points are from their middle, as a root mean square.
template <class PointOf> z64f spreadOf(const Buffer<HandEyePose>& poses, PointOf&& pointOf) {
    zPoint3d64f middle = {};
    z64f squares = 0, count = 0;
    for (const HandEyePose& pose : poses)
        if (!pose.isOut) middle += pointOf(pose), ++count;
    middle = 1 / count * middle;
    for (const HandEyePose& pose : poses)
        if (const zPoint3d64f way = pointOf(pose) - middle; !pose.isOut) squares += dot(way, way);
    return std::sqrt(squares / count);
}

}

// A few poses that agree tell what the others are worth. These few are half of them: what is left when the
// worst ones leave, one after the other, or half that follow each other, since a body may have been moved on
// the way. Then all that fit these come back.
zResult HandEye::run() {
    constexpr z64f mostDeviations = 4, finest = 0.01; // mm: nothing that is real fits better
    const z64s half = std::max(leastPoses, (poses.size() + 1) / 2);
    const auto takeFrom = [&](z64s first) {
        for (z64s i = 0; i < poses.size(); ++i) poses[i].isOut = i < first || i >= first + half;
    };
    z64f least = HUGE_VAL;
    z64s best = 0;
    for (z64s first = 0; first + half <= poses.size(); ++first) {
        takeFrom(first);
        TRY(fit());
        if (deviation < least) least = deviation, best = first;
    }
    for (HandEyePose& pose : poses) pose.isOut = false;
    for (z64s left = poses.size(); left > half; --left) TRY(leaveOutWorst());
    TRY(fit());
    if (least < deviation) takeFrom(best);

    z64f limit = 6.0 * z64f(half) / z64f(half - 2); // the fewer they are, the better they agree by chance
    bool isSettled = false;
    for (z32s round = 0; round < 20 && !isSettled; ++round) {
        TRY(fit());
        isSettled = round > 0;
        const z64f farthest = limit * deviation + finest;
        for (HandEyePose& pose : poses) {
            const bool isOut = !(pose.miss <= farthest);
            isSettled = isSettled && isOut == pose.isOut;
            pose.isOut = isOut;
        }
        limit = mostDeviations;
    }
    TRY(fit());
    posesOut = poses.size() - count_;
    error = findError();
    return 1;
}

zResult HandEye::leaveOutWorst() {
    HandEyePose* worst = nullptr;
    z64f least = HUGE_VAL;
    for (HandEyePose& pose : poses) {
        if (pose.isOut) continue;
        pose.isOut = true;
        TRY(fit());
        pose.isOut = false;
        if (worst && !(deviation < least)) continue;
        worst = &pose;
        least = deviation;
    }
    worst->isOut = true;
    return 1;
}

zResult HandEye::fit() {
    turns_.clear();
    seenTurns_.clear();
    count_ = 0;
    zPoint3d64f x = {}, y = {}, z = {}; // the sums of the turns' products
    for (const HandEyePose& from : poses) {
        if (from.isOut) continue;
        ++count_;
        for (const HandEyePose& to : poses) {
            if (to.isOut || &to == &from) continue;
            const zPoint3d64f turn = turnOf(rigidInverse(from.robot) * to.robot);
            TRY(turns_.append(turn));
            TRY(seenTurns_.append(turnOf(from.body * rigidInverse(to.body))));
            x += turn.x * turn;
            y += turn.y * turn;
            z += turn.z * turn;
        }
    }
    constexpr z64f leastTurn = 0.002; // some 0.06 degrees: robots aren't surer than that
    constexpr z64f leastShare = 0.02; // of what is left across the main axis
    const z64f all = x.x + y.y + z.z, across = (all * all - dot(x, x) - dot(y, y) - dot(z, z)) / 2;
    hasAxes_ =
        across > leastShare * leastShare * all * all && all > leastTurn * leastTurn * z64f(turns_.size());

    sensor = unitTransform;
    TRY(fitRigid(&sensor, turns_.data(), seenTurns_.data(), turns_.size()));

    LinearFit<6> places; // of the sensor on the flange, and of the body
    for (const HandEyePose& pose : poses) {
        if (pose.isOut) continue;
        const RvoTransform3D& robot = pose.robot;
        const zPoint3d64f arm = pointToOuter(robot, vectorToOuter(sensor, originOf(pose.body)));
        places.add({-robot.r00, -robot.r01, -robot.r02, 1, 0, 0}, arm.x);
        places.add({-robot.r10, -robot.r11, -robot.r12, 0, 1, 0}, arm.y);
        places.add({-robot.r20, -robot.r21, -robot.r22, 0, 0, 1}, arm.z);
    }
    z64f found[6];
    places.solve(found);
    sensor = transformOf(axisX(sensor), axisY(sensor), axisZ(sensor), {found[0], found[1], found[2]});
    looseness_ = 0;
    for (z32s axis = 0; axis < 3; ++axis) looseness_ += places.looseness(axis) / places.squareOf(axis);
    looseness_ = std::sqrt(looseness_);
    compare();
    return 1;
}

// How far four points of the body are from where the poses together see them.
void HandEye::compare() {
    constexpr z64f reach = 300; // mm: so far out, the angles of robots count as much as their places
    constexpr zPoint3d64f points[] = {{}, {reach, 0, 0}, {0, reach, 0}, {0, 0, reach}};
    for (HandEyePose& pose : poses) pose.miss = 0;
    for (const zPoint3d64f& point : points) {
        const auto placeOf = [&](const HandEyePose& pose) {
            return pointToOuter(pose.robot * sensor * pose.body, point);
        };
        zPoint3d64f middle = {};
        for (const HandEyePose& pose : poses)
            if (!pose.isOut) middle += 1 / z64f(count_) * placeOf(pose);
        for (HandEyePose& pose : poses) {
            const zPoint3d64f way = placeOf(pose) - middle;
            pose.miss += dot(way, way) / z64f(std::size(points));
        }
    }
    z64f squares = 0;
    for (HandEyePose& pose : poses) {
        if (!pose.isOut) squares += pose.miss;
        pose.miss = std::sqrt(pose.miss);
    }
    deviation = std::sqrt(squares / z64f(count_ - 2));
    scatter_ = spreadOf(poses, [&](const HandEyePose& pose) {
        return pointToOuter(pose.robot * sensor, originOf(pose.body));
    });
}

const char* HandEye::findError() const {
    if (!hasAxes_) return calibrationError::noElement;
    if (!std::isfinite(looseness_)) return calibrationError::badStart;

    // Poses that belong to other scans scatter with the way between them.
    constexpr z64f mostOfWay = 0.06;
    const z64f way = spreadOf(poses, [](const HandEyePose& pose) { return originOf(pose.robot); }) +
                     spreadOf(poses, [](const HandEyePose& pose) { return originOf(pose.body); });

    // Few poses may agree by chance, but hardly by their places and angles at once.
    constexpr z64f mostUncertain = 3, surestRobot = 0.03; // mm
    const z64f spare = z64f(count_ - 2);
    const z64f error =
        std::max({scatter_ * std::sqrt(z64f(count_) / (3 * spare)), deviation / 3, surestRobot});
    const bool isSound = 4 * posesOut <= poses.size() && scatter_ < mostOfWay * way &&
                         error * looseness_ * (1 + 3 / spare) < mostUncertain;
    return isSound ? nullptr : calibrationError::uncertain;
}
