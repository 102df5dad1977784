// A robot carries a line sensor along a part: the mesh of it lies where the robot finds the part.
#include "Sensors.h"

// A block, 60 x 40 mm, with the cap of a ball on it, 8 mm high.
static double block(zPoint3d64f p) {
    const double x = std::abs(p.x) - 30, y = std::abs(p.y) - 20, z = std::abs(p.z + 5) - 5;
    const double box =
        std::hypot(std::max(x, 0.), std::max(y, 0.), std::max(z, 0.)) + std::min(std::max({x, y, z}), 0.);
    return std::min(box, std::hypot(p.x, p.y, p.z + 2) - 10);
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_RobotInspection);
    check(GetElement_SetDefineInt(job, "Transform_0Sensitivity2", 2), "Asking for a mesh");
    check(RvoElement_UpdateInputs(job), "Taking the setting over", job);

    // How the sensor sits on the flange. examples/robot.cpp finds that out and stores it: then
    // RvoElement_LoadSensorConfigFile takes the place of these lines.
    const RvoTransform3D sensor = poseOf({60, -25, 120, 5, -8, 90});
    RvoSensorConfig* config = RvoElement_SensorConfig(job);
    RvoSensorConfig_SetSensorCoordinate(config, 0, {});
    RvoRobotParams robot = RvoSensorConfig_RobotParams(config);
    robot.EffectorCalibrated = 1;
    robot.EffectorPose = RvoGeomCommon_CoordinateParams(&sensor);
    RvoSensorConfig_SetRobotParams(config, &robot);

    // What the robot tells of its flange at the first profile and at the last one.
    constexpr int profiles = 200;
    constexpr double step = 0.3; // mm
    const RvoTransform3D part = poseOf({500, 40, 30, 0, 2, 15});
    const auto sensorAt = [&](double y) { return part * poseOf({0, y, 60}); };
    const auto flangeAt = [&](double y) {
        const RvoTransform3D flange = sensorAt(y) * inverse(sensor);
        return RvoGeomCommon_GetZYX_Coord(&flange);
    };
    const RvoCoordinate start = flangeAt(-30), end = flangeAt(-30 + (profiles - 1) * step);
    RvoGlobalParams* settings = RvoElement_GlobalParams(job);
    // Straight on. It begins with 2, an arc, which wants RvoGlobalParams_SetRobotCenterCoordinate as well.
    RvoGlobalParams_SetRobotScanMode(settings, 1, 0);
    RvoGlobalParams_SetRobotStartCoordinate(settings, &start);
    RvoGlobalParams_SetRobotEndCoordinate(settings, &end);

    const auto isAway = [&](zPoint3d64f p) { return block(placeOf(inverse(part), p)); };
    const Scan scan =
        scanMoving(isAway,
                   [&](double y) {
                       return sensorAt(y) * poseOf({0, -y, 0});
                   },
                   {.columns = 300, .rows = profiles, .scale = {0.3, step, 0.003}, .offset = {-45, -30, 0}});
    measure(job, scan); // or a point cloud: see Clouds in Sensors.h

    RvoGeomBcd* mesh = RvoElement_MeasuredBcdFile(job);
    const zPoint3d32f* points = static_cast<zPoint3d32f*>(zArray_Data(RvoGeomBcd_Vertex(mesh)));
    const int count = RvoGeomBcd_VertexCount(mesh);
    double highest = -100, squares = 0;
    for (int i = 0; i < count; ++i) {
        const zPoint3d64f p = {points[i].x, points[i].y, points[i].z};
        highest = std::max(highest, placeOf(inverse(part), p).z);
        squares += isAway(p) * isAway(p);
    }
    measured("Height of the cap", highest, 8, 0.02);
    measured("From the part, rms", std::sqrt(squares / count), 0, 0.02);
    return 0;
}
