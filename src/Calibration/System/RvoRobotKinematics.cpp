/*
 * Chains the six joint transforms of a robot and keeps, for each axis, what the first joint's turn
 * does to it. The configuration has to be set before the joint values, as the axes are computed
 * from the parameters held at that moment and a later configuration doesn't refresh them. The
 * effector's pose depends on the configuration alone, not on the joint values.
 */
#include "Calibration/System/RvoRobotKinematics.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Platform/Class.h"

static constexpr z32s jointCount = 6;

struct RvoRobotKinematics : zObject {
    RvoRobotParams params;
    RvoTransform3D effector = unitTransform;
    // Results of the last joint values set; identities until then.
    RvoTransform3D axes[jointCount] = {unitTransform, unitTransform, unitTransform,
                                       unitTransform, unitTransform, unitTransform};
    zArrayList *poses = nullptr, *differences = nullptr;
};
DEFINE_CLASS(RvoRobotKinematics)

zResult RvoRobotKinematics_Construct(RvoRobotKinematics** robot, zAlloc* allocator) {
    return construct(robot, allocator);
}
DEFINE_SETTER(RvoRobotKinematics, RobotTransform, zArrayList*, poses);
DEFINE_SETTER(RvoRobotKinematics, RobotDifference, zArrayList*, differences);

zResult RvoRobotKinematics_SetSensorConfig(RvoRobotKinematics* robot, RvoSensorConfig* config) {
    CHECK(robot);
    // No configuration counts as success and leaves the former parameters in place.
    if (!config) return 1;
    robot->params = RvoSensorConfig_RobotParams(config);
    robot->effector = RvoGeomCommon_Transform3d(robot->params.EffectorPose);
    return 1;
}

static RvoTransform3D jointAt(const RvoRobotParams& robot, z32s joint, z64f degrees) {
    const RvoTransform3D link = {1, 0, 0, robot.LinkLength[joint], 0, 1, 0, 0,
                                 0, 0, 1, robot.LinkOffset[joint]};
    // Order matters: turn about z, shift along the turned x and along z, then twist about the new
    // x.
    return aboutZ(degrees * radiansPerDegree) * link * aboutX(robot.LinkTwist[joint] * radiansPerDegree);
}

zResult RvoRobotKinematics_SetCurrentAxisPosition(RvoRobotKinematics* robot, RvoCoordinate position) {
    CHECK(robot);
    const z64f values[jointCount] = {position.X, position.Y, position.Z, position.A, position.B, position.C};
    RvoTransform3D axis = unitTransform, unturned = unitTransform; // with and without the first joint's turn
    for (z32s joint = 0; joint < jointCount; ++joint) {
        const z64f angle = values[joint] - robot->params.JointOffset[joint];
        axis = axis * jointAt(robot->params, joint, angle);
        unturned = unturned * jointAt(robot->params, joint, joint == 0 ? 0 : angle);
        // With U as `unturned`, `axis` is Rz(angle) * U, so this is U^-1 * Rz(angle) * U. A first
        // value of 40 with an offset of 10 gives a turn of 30 degrees; a value of 10 gives
        // identities for all joints.
        robot->axes[joint] = rigidInverse(unturned) * axis;
    }
    return 1;
}

RvoTransform3D RvoRobotKinematics_WorldAxisTransformMatrix(RvoRobotKinematics* robot, z32s joint) {
    CHECK(robot);
    return joint >= 0 && joint < jointCount ? robot->axes[joint] : unitTransform;
}

RvoTransform3D RvoRobotKinematics_WorldTransformMatrix(RvoRobotKinematics* robot,
                                                       const RvoTransform3D& pose) {
    CHECK(robot);
    // The effector is given in the flange's frame, hence on the right.
    return pose * robot->effector;
}

zResult RvoRobotKinematics_RunCalibration(RvoRobotKinematics* robot) {
    CHECK(robot);
    return 1;
}
