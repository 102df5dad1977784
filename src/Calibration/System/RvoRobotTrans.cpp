#include "Calibration/System/RvoRobotTrans.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Platform/zFile.h"
#include "Utilities/Files/TextTokens.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/Vector.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <numbers>

namespace {

struct RobotPose {
    RvoCoordinate robot;
    z64f parameter = 0; // the frame it belongs to, counted from the first pose's
};

}

struct RvoRobotTrans : zObject {
    RvoGlobalParams* params = nullptr; // borrowed
    RvoCoordinate sensor;
    bool sensorIsOnRobot = false;

    Owned<zArray1> frames; // RvoTransform3D
    z32s frameCount = 0;
    bool isValid = false;
    zPoint3d64f scale = {1, 1, 1};
    zPoint3d64f offset = {};

    Buffer<RobotPose> poses;
    zPoint3d64f directionSum = {}; // of the frames' z axes
    zPoint3d64f positionSum = {};
    z32s written = 0; // frames that the sums hold: where two ways meet, one counts twice
    RvoTransform3D heightMapFrame = unitTransform;
};
DEFINE_CLASS(RvoRobotTrans)

namespace {

// ---- poses from a text file: X, Y, Z, A, B, C and, if given, the frame; one pose in a line

constexpr z32s poseFields = 6;

// A backslash at the end of a line joins it with the next one. An empty line ends the poses.
bool readPoseLine(zTextFile* file, char (&line)[1024]) {
    z64u length = 0;
    while (zTextFile_ReadLine(file, line + length, sizeof line - length) == 1) {
        length = std::strlen(line);
        if (length < 2 || line[length - 2] != '\\' || line[length - 1] != '\n') break;
        length -= 2;
        line[length] = 0;
    }
    return length >= 2;
}

// Some controllers write "1,5 0,0 0,0 90,0 0,0 0,0": there, commas don't part the fields.
bool hasDecimalCommas(const char* line) {
    z32s fields = 0, commas = 0; // the latter in this field
    for (const char* c = line; *c; ++c) {
        const bool isFirst = c == line || c[-1] == ' ';
        if (isFirst) commas = 0;
        fields += isFirst && *c != ' ';
        if (*c == ',' && (++commas > 1 || isFirst || !isDigit(c[-1]) || !isDigit(c[1]))) return false;
    }
    return fields >= poseFields;
}

bool readNumber(char* field, z64f& value) {
    char* const comma = std::strchr(field, ',');
    const bool isDecimal = comma && !std::strchr(field, '.');
    if (isDecimal) *comma = '.';
    const char* number = field;
    const bool isNumber = zStrParse64f(&number, &value) == 1;
    if (isDecimal) *comma = ','; // the next separator may be this one
    return isNumber;
}

// Cuts the line at each separator and reads the numbers. Returns how many fields there were; none when no
// field has a number, as in a line of titles.
z32s splitFields(char* line, char separator, z64f (&values)[poseFields + 1]) {
    const char separators[] = {separator, 0};
    z32s count = 0;
    bool hasNumber = false;
    for (char* next = line; *next;) {
        if (*next == separator) {
            ++next;
            continue;
        }
        char* const field = next;
        next += std::strcspn(next, separators);
        if (*next) *next++ = 0;
        if (count < z32s(std::size(values))) {
            values[count] = 0;
            hasNumber |= readNumber(field, values[count]);
        }
        ++count;
    }
    return hasNumber ? count : 0;
}

bool parsePose(char* line, RobotPose& pose) {
    z64f values[poseFields + 1];
    const bool isDecimal = hasDecimalCommas(line);
    for (const char separator : {'\t', ';', ',', ' '}) {
        if (separator == ',' && isDecimal) continue;
        const z32s count = splitFields(line, separator, values);
        if (count < poseFields) continue; // the next separator gets what lies before the first cut
        z64f* const end = values + std::min(size_t(count), std::size(values));
        if (!std::all_of(std::begin(values), end, [](z64f value) { return std::isfinite(value); }))
            return false;
        pose.robot = {
            values[0], values[1], values[2], values[3], values[4], values[5], RvoCoordinateMode_EulerZYX};
        if (count > poseFields) pose.parameter = values[poseFields];
        return true;
    }
    return false;
}

zResult readPoses(const char* path, Buffer<RobotPose>& poses) {
    Owned<zTextFile> file(zTextFile_Open(path, "rt"));
    if (!file) return 1; // without poses there are no frames
    char line[1024];
    RobotPose pose; // a line without a frame has that of the line before
    while (readPoseLine(file, line)) {
        line[std::strcspn(line, "\n")] = 0;
        if (std::memchr(line, '#', std::min<z64u>(std::strlen(line), 5))) continue;
        if (parsePose(line, pose)) TRY(poses.append(pose));
    }
    return 1;
}

// Mode 1 scans from start to end, mode 2 through the centre; modes 0 and 3 read the file.
zResult collectPoses(RvoGlobalParams* params, Buffer<RobotPose>& poses) {
    poses.clear();
    const RvoCoordinate start = RvoGlobalParams_RobotStartCoordinate(params);
    const RvoCoordinate centre = RvoGlobalParams_RobotCenterCoordinate(params);
    const RvoCoordinate end = RvoGlobalParams_RobotEndCoordinate(params);
    switch (RvoGlobalParams_RobotScanMode(params)) {
    case 0:
    case 3:
        return readPoses(RvoGlobalParams_LiveFrameInputName(params), poses);
    case 1:
        TRY(poses.append({start, 0}));
        return poses.append({end, 1});
    case 2:
        TRY(poses.append({start, 0}));
        TRY(poses.append({centre, 1}));
        return poses.append({end, 2});
    default:
        return 1;
    }
}

RvoTransform3D sensorPose(const RvoRobotTrans* robot, const RvoCoordinate& flange) {
    const RvoTransform3D sensor = RvoGeomCommon_Transform3dUseMode(robot->sensor, robot->sensor.Mode);
    const RvoTransform3D carrier = RvoGeomCommon_Transform3dUseMode(flange, flange.Mode);
    return robot->sensorIsOnRobot ? RvoGeomCommon_Matrix_AxB(carrier, sensor)
                                  : RvoGeomCommon_Matrix_ATxB(carrier, sensor);
}

// ---- interpolation. Coordinates are interpolated number by number, with angles for Rz(C) Ry(B) Rx(A).

RvoCoordinate weighted(std::initializer_list<std::pair<z64f, const RvoCoordinate*>> parts) {
    RvoCoordinate sum;
    for (const auto& [weight, part] : parts)
        for (z64f RvoCoordinate::*const field : {&RvoCoordinate::X, &RvoCoordinate::Y, &RvoCoordinate::Z,
                                                 &RvoCoordinate::A, &RvoCoordinate::B, &RvoCoordinate::C})
            sum.*field += weight * part->*field;
    return sum;
}

// The square of the turn between two poses whose angles run from number to number. Where B is 90 or -90
// degrees, A and C turn about one axis.
z64f squaredTurn(const RvoCoordinate& from, const RvoCoordinate& to) {
    const z64f a = to.A - from.A, b = to.B - from.B, c = to.C - from.C;
    return a * a + b * b + c * c - 2 * a * c * std::sin((from.B + to.B) / 2 * radiansPerDegree);
}

// Of all angles of the pose's rotation, those with the shortest turn from the pose before.
void turnTowards(const RvoCoordinate& before, RvoCoordinate& pose) {
    const auto nearest = [](z64f angle, z64f to) { return angle - 360 * std::round((angle - to) / 360); };
    const RvoCoordinate given = pose;
    for (const z64f half : {0, 180}) // A + 180, 180 - B and C + 180 give the same rotation
        for (const z64f more : {0, 360, -360}) {
            RvoCoordinate same = given;
            same.A = nearest(given.A + half, before.A) + more;
            same.B = nearest(half > 0 ? half - given.B : given.B, before.B);
            same.C = nearest(given.C + half, before.C);
            constexpr z64f rounding = 1e-6; // must not reverse half a turn
            if (squaredTurn(before, same) < squaredTurn(before, pose) - rounding) pose = same;
        }
}

// Three poses at the places 0, `middle` and 1 of a path, with the parabolas through them.
struct Path {
    RvoCoordinate poses[3];
    z64f middle;

    RvoCoordinate at(z64f u) const {
        return weighted({{(u - middle) * (u - 1) / middle, &poses[0]},
                         {u * (u - 1) / (middle * (middle - 1)), &poses[1]},
                         {u * (u - middle) / (1 - middle), &poses[2]}});
    }
};

void writeFrame(RvoRobotTrans* robot, z32s index, const RvoTransform3D& pose) {
    const zPoint3d64f x = axisX(pose), z = axisZ(pose);
    const zPoint3d64f origin = originOf(pose) + robot->offset.x * x + robot->offset.z * z;
    robot->directionSum += z;
    robot->positionSum += origin;
    ++robot->written;
    itemsOf<RvoTransform3D>(robot->frames.get())[index] =
        transformOf(robot->scale.x * x, {}, robot->scale.z * z, origin);
}

// Where the last of two or three poses belongs: at the end of the scan, unless they name their frames.
z64f lastFrame(const RvoRobotTrans* robot) {
    const z64s last = robot->poses.size() - 1;
    const z64f way = robot->poses[last].parameter - robot->poses[0].parameter;
    return way > z64f(last) ? way : std::max(robot->frameCount - 1, 1);
}

// Two poses: a straight path.
bool buildLinear(RvoRobotTrans* robot, const RvoTransform3D* poses) {
    const z64f last = lastFrame(robot);
    const RvoCoordinate start = RvoGeomCommon_GetZYX_Coord(poses[0]);
    RvoCoordinate end = RvoGeomCommon_GetZYX_Coord(poses[1]);
    turnTowards(start, end);
    for (z32s f = 0; f < robot->frameCount && f <= last; ++f) {
        const z64f u = f / last;
        writeFrame(robot, f, RvoGeomCommon_GetZYX_Trans(weighted({{1 - u, &start}, {u, &end}})));
    }
    return true;
}

// The circle through three points that are not on a line: its centre, with the normal as z axis.
RvoTransform3D circleFrame(zPoint3d64f p0, zPoint3d64f p1, zPoint3d64f p2) {
    const zPoint3d64f a = p1 - p0, b = p2 - p0, normal = cross(a, b);
    const zPoint3d64f centre = p0 + 0.5 / dot(normal, normal) * cross(dot(a, a) * b - dot(b, b) * a, normal);
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z);
    return transformOf(axisX(tilt), axisY(tilt), axisZ(tilt), centre);
}

// The axis about which the poses turn, through the middle of their positions. When none turns, any will do.
RvoTransform3D axisFrame(const RvoTransform3D* poses) {
    zPoint3d64f axis{};
    for (z32s i = 0; i < 2; ++i)
        for (const auto column : {axisX, axisY, axisZ}) {
            const zPoint3d64f turn = cross(column(poses[i]), column(poses[i + 1]));
            axis += dot(turn, turn) * turn;
        }
    if (!(dot(axis, axis) > 0)) return unitTransform;
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(axis.x, axis.y, axis.z);
    const zPoint3d64f sum = originOf(poses[0]) + originOf(poses[1]) + originOf(poses[2]);
    return transformOf(axisX(tilt), axisY(tilt), axisZ(tilt), 1.0 / 3 * sum);
}

// Three poses: a circular path or, when the positions lie nearly on a line, a parabola; each at constant
// speed. The angles are interpolated in the frame of the circle or axis, where a steady turn changes one of
// them only.
bool buildArc(RvoRobotTrans* robot, const RvoTransform3D* poses) {
    constexpr z64f leastArea = 5; // square millimetres, of the parallelogram between the positions
    const zPoint3d64f p0 = originOf(poses[0]), p1 = originOf(poses[1]), p2 = originOf(poses[2]);
    const bool isCircle = lengthOf(cross(p1 - p0, p2 - p1)) > leastArea;
    const RvoTransform3D frame = isCircle ? circleFrame(p0, p1, p2) : axisFrame(poses);

    Path path;
    z64f phases[3];
    for (z32s i = 0; i < 3; ++i) {
        const RvoTransform3D local = RvoGeomCommon_Matrix_ATxB(frame, poses[i]);
        path.poses[i] = RvoGeomCommon_GetZYX_Coord(local);
        phases[i] = RvoGeomMath_Atan2(local.ty, local.tx);
        if (i == 0) continue;
        turnTowards(path.poses[i - 1], path.poses[i]);
        while (phases[i] <= phases[i - 1]) phases[i] += 2 * std::numbers::pi;
    }
    const z64f first = isCircle ? phases[1] - phases[0] : lengthOf(p1 - p0);
    const z64f second = isCircle ? phases[2] - phases[1] : lengthOf(p2 - p1);
    constexpr z64f leastWay = 1e-6; // of a sensor that doesn't only turn
    path.middle = first + second > leastWay ? first / (first + second) : 0.5;
    if (!(path.middle > 0 && path.middle < 1)) return false;

    const z64f radius = lengthOf(p0 - originOf(frame)), last = lastFrame(robot);
    for (z32s f = 0; f < robot->frameCount && f <= last; ++f) {
        const z64f u = f / last;
        RvoCoordinate local = path.at(u);
        if (isCircle) {
            const z64f phase = phases[0] + u * (phases[2] - phases[0]);
            local.X = radius * std::cos(phase);
            local.Y = radius * std::sin(phase);
            local.Z = 0;
        }
        writeFrame(robot, f, RvoGeomCommon_Matrix_AxB(frame, RvoGeomCommon_GetZYX_Trans(local)));
    }
    return true;
}

// More poses, each at the frame that its parameter names: between two of them runs the parabola through these
// and the next one, at the end the one before. Frames between poses in the wrong order stay empty.
bool buildPiecewise(RvoRobotTrans* robot, const RvoTransform3D* poses) {
    const Buffer<RobotPose>& given = robot->poses;
    const z64s last = given.size() - 1;
    const auto place = [&](z64s pose) { return given[pose].parameter - given[0].parameter; };
    if (!(place(last) > 0)) return false;

    for (z64s pose = 0; pose < last; ++pose) {
        const z64s first = std::min(pose, last - 2);
        const z64f begin = place(first), length = place(first + 2) - begin;
        Path path;
        path.middle = (place(first + 1) - begin) / length;
        if (!(length > 0 && path.middle > 0) || path.middle == 1) continue;
        for (z32s i = 0; i < 3; ++i) {
            path.poses[i] = RvoGeomCommon_GetZYX_Coord(poses[first + i]);
            if (i > 0) turnTowards(path.poses[i - 1], path.poses[i]);
        }
        const auto frameAt = [&](z64s at) {
            return toInt32(std::clamp(place(at), -1.0, z64f(robot->frameCount)));
        };
        const z32s end = std::min(frameAt(pose + 1), robot->frameCount - 1);
        for (z32s f = std::max(frameAt(pose), 0); f <= end; ++f)
            writeFrame(robot, f, RvoGeomCommon_GetZYX_Trans(path.at((f - begin) / length)));
    }
    return true;
}

}

zResult RvoRobotTrans_Construct(RvoRobotTrans** robot, zAlloc* allocator) {
    return construct(robot, allocator);
}

DEFINE_SETTER(RvoRobotTrans, GlobalParams, RvoGlobalParams*, params);

zResult RvoRobotTrans_SetSensorCoordinate(RvoRobotTrans* robot, const RvoCoordinate* coordinate,
                                          z32s sensorOnRobot) {
    CHECK(robot);
    if (!coordinate) return zFailure_BadArgument;
    robot->sensor = *coordinate;
    robot->sensorIsOnRobot = sensorOnRobot != 0;
    return 1;
}

zResult RvoRobotTrans_Setup(RvoRobotTrans* robot, z32u frameCount, const zPoint3d64f* scale,
                            const zPoint3d64f* offset) {
    CHECK(robot);
    robot->isValid = false;
    if (!scale || !offset || frameCount > 0x7fffffff) return zFailure_BadArgument;
    robot->frameCount = z32s(frameCount);
    robot->scale = *scale;
    robot->offset = *offset;
    robot->directionSum = robot->positionSum = {};
    robot->written = 0;
    TRY(makeArray<RvoTransform3D>(robot->frames, frameCount));
    if (!robot->params) return 1;

    TRY(collectPoses(robot->params, robot->poses));
    Buffer<RvoTransform3D> poses;
    for (const RobotPose& pose : robot->poses) TRY(poses.append(sensorPose(robot, pose.robot)));
    switch (poses.size()) {
    case 0:
    case 1:
        break;
    case 2:
        robot->isValid = buildLinear(robot, poses.data());
        break;
    case 3:
        robot->isValid = buildArc(robot, poses.data());
        break;
    default:
        robot->isValid = buildPiecewise(robot, poses.data());
    }
    return 1;
}

zResult RvoRobotTrans_UpdateHeightMapSensorTransform(RvoRobotTrans* robot) {
    CHECK(robot);
    const zPoint3d64f direction = robot->directionSum;
    if (!robot->isValid || lengthOf(direction) == 0) return 1;
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(direction.x, direction.y, direction.z);
    const zPoint3d64f centre = 1.0 / robot->written * robot->positionSum;
    robot->heightMapFrame = transformOf(axisX(tilt), axisY(tilt), axisZ(tilt), centre);
    for (RvoTransform3D& frame : itemsOf<RvoTransform3D>(robot->frames.get()))
        frame = RvoGeomCommon_Matrix_ATxB(robot->heightMapFrame, frame);
    return 1;
}

DEFINE_GETTER(RvoRobotTrans, SensorHeightmapTransMatrix, RvoTransform3D, heightMapFrame);

RvoTransform3D* RvoRobotTrans_Frames(RvoRobotTrans* robot) {
    CHECK(robot);
    return robot->isValid ? itemsOf<RvoTransform3D>(robot->frames.get()).data : nullptr;
}

RvoTransform3D* RvoRobotTrans_FrameAt(RvoRobotTrans* robot, z32s index) {
    CHECK(robot);
    return robot->isValid && index >= 0 && index < robot->frameCount ? RvoRobotTrans_Frames(robot) + index
                                                                     : nullptr;
}
