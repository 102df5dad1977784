/*
 * Finds the fixed pose of a sensor on a robot's flange from pairs of robot pose and seen body
 * pose. Adding a frame appends to parallel lists, in which one index stands for one frame. A run
 * makes two HandEye problems of them, with the bodies as shown and mirrored, and picks one. The
 * spread of the body's place is recorded before the fit's error is looked at, the result only
 * after it. Then the sensor configuration, if there is one, receives the pose, and the robot's
 * kinematics may be calibrated from the same robot poses.
 */
#include "Calibration/Runs/Machines/RvoMatrixAX_XB.x.h"

#include "Calibration/Runs/Machines/HandEye.h"
#include "Calibration/System/RvoRobotKinematics.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <algorithm>

struct RvoMatrixAX_XB : zObject {
    RvoSensorConfig* SensorConfig = nullptr;
    // The first two grow with each added frame; worldPoses is filled anew by a run.
    Owned<zArrayList> sensorPoses, robotPoses, worldPoses; // RvoTransform3D
    Owned<zArrayList> otherEnds;        // RvoTransform3D: the sensor poses if the body's ends were mixed up
    Owned<zArrayList> robotDifferences; // RvoCoordinate
    Owned<RvoRobotKinematics> kinematics;
    RvoTransform3D effector = unitTransform;
    RvoCoordinate effectorCoordinate;
    // Mean place of the body's origin in the robot's coordinates, over the frames that the fit
    // kept.
    zPoint3d64f centre = {};
    RvoCoordinate standardDeviation, maximumDeviation;
    z32s frameIndex = 0;
    bool expectsMirrored = false; // as far as the job knows
};
DEFINE_CLASS(RvoMatrixAX_XB)

zResult RvoMatrixAX_XB_Construct(RvoMatrixAX_XB** solver, zAlloc* allocator) {
    return construct(solver, allocator, [](RvoMatrixAX_XB& made) { return RvoMatrixAX_XB_Setup(&made); });
}

// Construction goes through here too, so the lists exist before the first frame is added.
zResult RvoMatrixAX_XB_Setup(RvoMatrixAX_XB* solver) {
    CHECK(solver);
    for (Owned<zArrayList>* list :
         {&solver->sensorPoses, &solver->robotPoses, &solver->worldPoses, &solver->otherEnds})
        TRY(makeList<RvoTransform3D>(*list));
    TRY(makeList<RvoCoordinate>(solver->robotDifferences));
    solver->effector = unitTransform;
    solver->standardDeviation = solver->maximumDeviation = {};
    return 1;
}

zResult RvoMatrixAX_XB_AddMatirx(RvoMatrixAX_XB* solver, const RvoTransform3D* sensorPose,
                                 const RvoTransform3D* robotPose) {
    CHECK(solver);
    if (!sensorPose || !robotPose) return zFailure_BadArgument;
    // With the same pose for both ends, it makes no difference which end the fit takes.
    return addBar(solver, *sensorPose, *sensorPose, *robotPose);
}

zResult addBar(RvoMatrixAX_XB* solver, const RvoTransform3D& body, const RvoTransform3D& fromOtherEnd,
               const RvoTransform3D& robot) {
    // The kinematics calibration takes a list of differences beside the robot poses, so each frame
    // adds a default one to keep both equally long.
    constexpr RvoCoordinate none;
    TRY(zArrayList_Add(solver->sensorPoses, &body));
    TRY(zArrayList_Add(solver->otherEnds, &fromOtherEnd));
    TRY(zArrayList_Add(solver->robotPoses, &robot));
    return zArrayList_Add(solver->robotDifferences, &none);
}

zResult RvoMatrixAX_SetSensorConfig(RvoMatrixAX_XB* solver, RvoSensorConfig* config) {
    CHECK(solver);
    solver->SensorConfig = config;
    return 1;
}

zResult RvoMatrixAX_XB_AddFrameIndex(RvoMatrixAX_XB* solver) {
    CHECK(solver);
    ++solver->frameIndex;
    return 1;
}

// ---- the run

namespace {

// The body's pose for a sensor whose y axis is turned round.
constexpr RvoTransform3D mirrored(const RvoTransform3D& m) {
    // Negating the y row alone would leave a left-handed matrix. The first column is negated as
    // well, so a rotation stays a rotation; r10, negated twice, keeps its sign. A place (10, 20,
    // 30) becomes (10, -20, 30).
    return {-m.r00, m.r01, m.r02, m.tx, m.r10, -m.r11, -m.r12, -m.ty, -m.r20, m.r21, m.r22, m.tz};
}

// Jobs may show surfaces mirrored, as is right for sensors that count their rows backwards. Turns fit all the
// same then, only the places don't.
zResult solve(const RvoMatrixAX_XB* solver, HandEye& fit) {
    const Items<RvoTransform3D> seen = itemsOf<RvoTransform3D>(solver->sensorPoses.get()),
                                ends = itemsOf<RvoTransform3D>(solver->otherEnds.get()),
                                robot = itemsOf<RvoTransform3D>(solver->robotPoses.get());
    HandEye other; // the hand that isn't expected
    for (z64s i = 0; i < std::min({seen.count, ends.count, robot.count}); ++i) {
        const HandEyePose asShown = {robot[i], seen[i], ends[i]},
                          turned = {robot[i], mirrored(seen[i]), mirrored(ends[i])};
        TRY(fit.poses.append(solver->expectsMirrored ? turned : asShown));
        TRY(other.poses.append(solver->expectsMirrored ? asShown : turned));
    }
    // Too few frames are no failure here: the fit stays without a run, and the caller makes the
    // message from the same count.
    if (fit.poses.size() < HandEye::leastPoses) return 1;
    TRY(fit.run());
    TRY(other.run());
    constexpr z64f finest = 0.01; // mm
    // The expected hand is given up only for a clearly better one, so that noise doesn't decide.
    // If the other deviates by 0.02 mm, the expected one must deviate by more than 0.07 mm. With
    // 0.001 and 0.009 mm both are good, and the expected one stays, as the limit is 0.013 mm.
    if (!other.error && 3 * other.deviation + finest < fit.deviation) std::swap(fit, other);
    return 1;
}

RvoCoordinate eulerAngles(const RvoTransform3D& pose) {
    RvoCoordinate record = RvoGeomCommon_GetZYX_Coord(pose);
    record.Mode = RvoCoordinateMode_Standard;
    return record;
}

// The order matters: lengths come first, and from firstAngle on the components are angles in
// degrees, which are averaged and compared round the circle.
constexpr z64f RvoCoordinate::*components[] = {&RvoCoordinate::X, &RvoCoordinate::Y, &RvoCoordinate::Z,
                                               &RvoCoordinate::A, &RvoCoordinate::B, &RvoCoordinate::C};
constexpr z32s firstAngle = 3;

// Angles are averaged as directions, because their numbers jump at 180 degrees: 179 and -179 give
// a half turn, where a plain mean would give 0. `places` has the same indices as fit.poses, and at
// least one pose must not be left out, since the count divides the sum.
z64f meanOf(const HandEye& fit, const RvoCoordinate* places, z32s component) {
    z64f sum = 0, cosines = 0, sines = 0, count = 0;
    for (z64s i = 0; i < fit.poses.size(); ++i) {
        if (fit.poses[i].isOut) continue;
        const z64f value = places[i].*components[component], angle = value * radiansPerDegree;
        sum += value, cosines += std::cos(angle), sines += std::sin(angle);
        ++count;
    }
    return component < firstAngle ? sum / count : std::atan2(sines, cosines) * degreesPerRadian;
}

// The body lies still, so robot * sensor * body should give one and the same place for each frame;
// what differs is the error of the calibration and its input.
zResult compareFrames(RvoMatrixAX_XB* solver, const HandEye& fit) {
    TRY(zArrayList_Clear(solver->worldPoses));
    Buffer<RvoCoordinate> places;
    for (const HandEyePose& pose : fit.poses) {
        // The body's pose is taken from the fit and not from sensorPoses, since the fit holds it
        // mirrored if that hand was chosen. Poses that were left out are listed too, which keeps
        // the index equal to the frame's.
        const RvoTransform3D place = pose.robot * fit.sensor * pose.body;
        TRY(zArrayList_Add(solver->worldPoses, &place));
        TRY(places.append(eulerAngles(place)));
    }
    // Needed before the loop: `most` refers into maximumDeviation and only grows, so the maximum
    // of an earlier run would survive.
    solver->standardDeviation = solver->maximumDeviation = {};
    for (z32s c = 0; c < z32s(std::size(components)); ++c) {
        const z64f mean = meanOf(fit, places.data(), c);
        z64f squares = 0, count = 0, &most = solver->maximumDeviation.*components[c];
        for (z64s i = 0; i < places.size(); ++i) {
            if (fit.poses[i].isOut) continue;
            const z64f way = places[i].*components[c] - mean;
            // The remainder takes the short way round: from a mean of 180 to -179 the difference
            // is -359, which becomes 1 degree.
            const z64f deviation = std::abs(c < firstAngle ? way : std::remainder(way, 360));
            squares += deviation * deviation, ++count;
            most = std::max(most, deviation);
        }
        // Divided by the count itself, not by one less: X values of 10, 10 and 13 have the mean 11
        // and squares of 6 in all, so the standard deviation is 1.41 and the maximum 2.
        solver->standardDeviation.*components[c] = std::sqrt(squares / count);
    }
    return 1;
}

// Called only for a fit without error, so a refused run leaves the former result in place.
void takeResult(RvoMatrixAX_XB* solver, const HandEye& fit) {
    solver->effector = fit.sensor;
    solver->effectorCoordinate = eulerAngles(fit.sensor);
    solver->centre = {};
    for (const HandEyePose& pose : fit.poses)
        if (!pose.isOut)
            solver->centre += 1 / z64f(fit.poses.size() - fit.posesOut) *
                              pointToOuter(pose.robot * fit.sensor, originOf(pose.body));
}

zResult storeResult(RvoMatrixAX_XB* solver) {
    if (!solver->SensorConfig) return 1;
    // The parameters are read, changed in two fields and written back as a whole, so that the
    // other robot settings keep their values.
    RvoRobotParams robot = RvoSensorConfig_RobotParams(solver->SensorConfig);
    robot.EffectorPose = RvoGeomCommon_CoordinateParams(solver->effector);
    robot.EffectorCalibrated = 1;
    return RvoSensorConfig_SetRobotParams(solver->SensorConfig, &robot);
}

// Must follow storeResult(), so that the configuration handed on already has the new effector
// pose. It works on the whole list of robot poses, including those that the hand-eye fit left out.
zResult calibrateKinematics(RvoMatrixAX_XB* solver) {
    if (!solver->SensorConfig || !RvoSensorConfig_RobotParams(solver->SensorConfig).CalibrateKinematics)
        return 1;
    Owned<RvoRobotKinematics>& kinematics = solver->kinematics;
    TRY(RvoRobotKinematics_Construct(kinematics.out(), nullptr));
    TRY(RvoRobotKinematics_SetSensorConfig(kinematics, solver->SensorConfig));
    TRY(RvoRobotKinematics_SetRobotTransform(kinematics, solver->robotPoses));
    TRY(RvoRobotKinematics_SetRobotDifference(kinematics, solver->robotDifferences));
    return RvoRobotKinematics_RunCalibration(kinematics);
}

}

zResult RvoMatrixAX_XB_Run(RvoMatrixAX_XB* solver, RvoElementItem* item) {
    CHECK(solver, item);
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(item);
    // Without job parameters the messages are dropped and count as delivered. A refused run
    // returns the result of this call, so its return value doesn't tell a refusal from a success.
    const auto tell = [&](z32s kind, const char* text, auto... values) {
        return params ? RvoGlobalParams_SetErrorMessage(params, kind, text, values...) : 1;
    };
    HandEye fit;
    TRY(solve(solver, fit));
    if (fit.poses.size() < HandEye::leastPoses)
        return tell(RvoMessageKind_Error, "Error: At least %d frames are required.",
                    z32s(HandEye::leastPoses));

    // After a return for too few frames, the world poses and deviations are still those of the run
    // before.
    TRY(compareFrames(solver, fit));
    if (fit.error) return tell(RvoMessageKind_Error, fit.error);
    takeResult(solver, fit);
    TRY(storeResult(solver));
    // The item is marked before the warnings and the kinematics: neither a doubtful place nor a
    // failure further down takes the mark or the stored pose back.
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    TRY(RvoElementItem_SetProcessStatus(item, 1));
    constexpr z64f usual = 0.25; // mm; a robot that errs by more isn't better for tilts
    constexpr z64s enough = 5;   // fewer hardly tell how uncertain they are
    // The limit grows with the scatter of the fit: a deviation of 0.2 mm allows an uncertainty of
    // 0.5 mm, one of 0.05 mm still allows 0.25 mm. The message names twice the uncertainty, so 0.6
    // is shown as 1.2 mm.
    if (fit.poses.size() >= enough && fit.uncertainty > std::max(usual, 2.5 * fit.deviation))
        TRY(tell(RvoMessageKind_Warning,
                 "The sensor's place on the robot may be %.1f mm off: tilt it by 20 degrees or more between "
                 "the scans, to several sides",
                 2 * fit.uncertainty));
    if (fit.posesOut)
        TRY(tell(RvoMessageKind_Warning,
                 "%d of %d robot poses don't fit the others and were left out: check that each belongs to "
                 "its scan.",
                 z32s(fit.posesOut), z32s(fit.poses.size())));
    return calibrateKinematics(solver);
}

// ---- results

void expectMirrored(RvoMatrixAX_XB* solver, bool isMirrored) { solver->expectsMirrored = isMirrored; }

namespace {

RvoTransform3D poseAt(const zArrayList* list, z32s index) {
    const Items<RvoTransform3D> poses = itemsOf<RvoTransform3D>(list);
    return index >= 0 && index < poses.count ? poses[index] : unitTransform;
}

}

#define DEFINE_POSE(Name, list)                                                                              \
    RvoTransform3D RvoMatrixAX_XB_##Name(RvoMatrixAX_XB* solver, z32s index) {                               \
        CHECK(solver);                                                                                       \
        return poseAt(solver->list, index);                                                                  \
    }
DEFINE_GETTER(RvoMatrixAX_XB, FrameIndex, z32s, frameIndex);
DEFINE_GETTER(RvoMatrixAX_XB, MatrixEffector, RvoTransform3D, effector);
DEFINE_GETTER(RvoMatrixAX_XB, EffectorTransform6D, RvoCoordinate, effectorCoordinate);
DEFINE_GETTER(RvoMatrixAX_XB, CoordinateCenter, zPoint3d64f, centre);
DEFINE_GETTER(RvoMatrixAX_XB, StandardDeviation, RvoCoordinate, standardDeviation);
DEFINE_GETTER(RvoMatrixAX_XB, MaximumDeviation, RvoCoordinate, maximumDeviation);
// These are the poses as they were added, even if the run worked with mirrored ones.
DEFINE_POSE(MatrixSensor, sensorPoses)
DEFINE_POSE(MatrixRobot, robotPoses)
DEFINE_POSE(MatrixWorld, worldPoses)

RvoCoordinate RvoMatrixAX_XB_MatrixWorldTransform6D(RvoMatrixAX_XB* solver, z32s index) {
    CHECK(solver);
    // Converted anew on each call; an index outside the list gives the angles and place of the
    // identity.
    return eulerAngles(poseAt(solver->worldPoses, index));
}
