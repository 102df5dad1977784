// With the plate turned by R and moved by (X, Y), the drive along x at contact angle a has moved the edge by
//
//     r (cos a - cos(a - R)) / cos R + X + Y tan R
//
// and the one along y by r (sin a - sin(a - R)) / cos R - X tan R + Y. The way back is solved by iteration.
#include "Calibration/System/RvoAxesX1X2Y.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Accessors.h"
#include "Platform/Class.h"
#include "Utilities/RVOElemUtilities.h"
#include "Utilities/RvoGeomMath.h"

#include <array>

namespace {

constexpr z32s partCount = 12;
using Parts = std::array<Owned<RvoElementItem>, partCount>;

struct Contact {
    z64f angle = 0, cosine = 1, sine = 0;
};

}

struct RvoAxesX1X2Y : zObject {
    RvoSensorConfig* SensorConfig = nullptr;
    Parts parts; // the plate and its references
    z64f radius = 0;
    Contact x1, x2, y;
    z64f offsetZ = 0;
    z64f poseX = 0, poseY = 0; // as solved last
    z64f rotation = 0;         // as solved or given last, in radians
};
DEFINE_CLASS(RvoAxesX1X2Y)

// ---- the object

zResult RvoAxesX1X2Y_Construct(RvoAxesX1X2Y** axes, zAlloc* allocator) { return construct(axes, allocator); }

zResult RvoAxesX1X2Y_Clone(RvoAxesX1X2Y* source, RvoAxesX1X2Y** axes) {
    CHECK(source);
    Owned<RvoAxesX1X2Y> copy;
    TRY(RvoAxesX1X2Y_Construct(copy.out(), nullptr));
    TRY(RvoAxesX1X2Y_Assign(copy, source));
    *axes = copy.release();
    return 1;
}

zResult RvoAxesX1X2Y_Assign(RvoAxesX1X2Y* axes, RvoAxesX1X2Y* source) {
    CHECK(axes);
    CHECK(source);
    axes->SensorConfig = source->SensorConfig;
    return RvoAxesX1X2Y_Setup(axes);
}

DEFINE_SETTER(RvoAxesX1X2Y, SensorConfig, RvoSensorConfig*, SensorConfig);

RvoElementItem* RvoAxesX1X2Y_PlateItem(RvoAxesX1X2Y* axes) {
    CHECK(axes);
    return axes->parts[0];
}

RvoTransform3D RvoAxesX1X2Y_BodyTransform(RvoAxesX1X2Y*) { return unitTransform; }
zResult RvoAxesX1X2Y_UpdateBodyTransform(RvoAxesX1X2Y*) { return 1; }

// ---- the elements that show the stage

namespace {

struct Part {
    z32s type;
    z32u color;
    zPoint3d64f position, size;
};

zResult makePart(const Part& part, z32s id, Owned<RvoElementItem>& item) {
    zText64 title, name, label;
    TRY(RVOElemUtilities_SetDefaultItemTitle(title, sizeof title, nullptr, part.type));
    TRY(zStrPrintf(name, sizeof name, "%s_%d", title, id));
    TRY(zStrPrintf(label, sizeof label, "%s %d", title, id));
    TRY(RvoElementItem_Construct(item.out(), nullptr));
    TRY(RvoElementItem_SetName(item, name));
    TRY(RvoElementItem_SetLabel(item, label));
    TRY(RvoElementItem_SetType(item, part.type));
    TRY(RvoElementItem_SetID(item, id));
    TRY(RvoElementItem_SetColor(item, part.color));
    TRY(RvoElementItem_SetItemUsed(item, 1));
    TRY(RvoElementItem_SetDisplayStatus(item, 0));
    TRY(RvoElementItem_SetItemRegistered(item, 1));
    TRY(RvoElementItem_SetCoordinate(item,
                                     {.X = part.position.x, .Y = part.position.y, .Z = part.position.z}));
    TRY(RvoElementItem_SetDimension(item, part.size));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoElementItem_CopyToReference(item);
}

// The plate, the region on it, the target circle, and for each drive the edge that it pushes, its pin and the
// mark of the contact.
zResult makeParts(const RvoAxesX1X2Y& stage, Parts& parts) {
    const z64f length = 2.1 * stage.radius, thickness = length / 20, width = length / 40;
    const z64f middle = stage.offsetZ - thickness / 2, above = stage.offsetZ + 0.05 * thickness;
    z32s count = 0;
    const auto add = [&](const Part& part) -> zResult {
        TRY(makePart(part, count, parts[size_t(count)]));
        if (count > 0) TRY(RvoElementItem_AddChildItem(parts[0], parts[size_t(count)]));
        ++count;
        return 1;
    };
    TRY(add({RvoItemType_Box, 0xFF008000, {0, 0, middle}, {length, length, thickness}}));
    TRY(add(
        {RvoItemType_Region, 0xFFFFFF00, {0, 0, middle}, {0.98 * length, 0.98 * length, 0.98 * thickness}}));
    TRY(add({RvoItemType_Circle, 0xFFFFFFE0, {0, 0, above}, {2 * stage.radius, 2 * stage.radius, 0}}));
    for (const Contact* contact : {&stage.x1, &stage.x2, &stage.y}) {
        const z64f x = stage.radius * contact->cosine, y = stage.radius * contact->sine;
        const zPoint3d64f edge = contact == &stage.y ? zPoint3d64f{length - 2 * std::abs(x), width, 0}
                                                     : zPoint3d64f{width, length - 2 * std::abs(y), 0};
        TRY(add({RvoItemType_Rectangle, 0xFF808000, {x, y, above}, edge}));
        TRY(add({RvoItemType_Cylinder, 0xFF808080, {x, y, middle}, {width, width, 1.4 * thickness}}));
        TRY(add({RvoItemType_Circle, 0xFF00FF00, {x, y, above}, {0.8 * width, 0.8 * width, 0}}));
    }
    return 1;
}

Contact contactAt(z64f degrees) {
    const z64f angle = degrees * radiansPerDegree;
    return {angle, std::cos(angle), std::sin(angle)};
}

}

zResult RvoAxesX1X2Y_Setup(RvoAxesX1X2Y* axes) {
    CHECK(axes);
    RvoSensorConfig* config = axes->SensorConfig;
    CHECK(config);
    axes->radius = RvoSensorConfig_X1X2Y_AxseTargetR(config, 0);
    axes->x1 = contactAt(RvoSensorConfig_X1X2Y_AxseTargetThetaX1(config, 0));
    axes->x2 = contactAt(RvoSensorConfig_X1X2Y_AxseTargetThetaX2(config, 0));
    axes->y = contactAt(RvoSensorConfig_X1X2Y_AxseTargetThetaY(config, 0));
    axes->offsetZ = RvoSensorConfig_X1X2Y_AxseOffsetZ(config);
    Parts parts;
    TRY(makeParts(*axes, parts));
    axes->parts = std::move(parts);
    return 1;
}

// ---- poses and drives

namespace {

zPoint3d64f drivesOf(const RvoAxesX1X2Y& stage, z64f x, z64f y, z64f rotation) {
    const z64f cosine = std::cos(rotation), tangent = std::sin(rotation) / cosine, r = stage.radius;
    const auto alongX = [&](const Contact& contact) {
        return r * (contact.cosine - std::cos(contact.angle - rotation)) / cosine + x + y * tangent;
    };
    return {alongX(stage.x1), alongX(stage.x2),
            r * (stage.y.sine - std::sin(stage.y.angle - rotation)) / cosine - x * tangent + y};
}

// The rotation for which a t^2 + b t is the difference of the two drives along x, with t = tan R: their
// equations without X and Y, but for terms of higher order. Contacts of the same height tell nothing about
// it.
bool estimateRotation(RvoAxesX1X2Y& stage, zPoint3d64f drives) {
    const z64f a = (stage.x2.cosine - stage.x1.cosine) * stage.radius / 2;
    const z64f b = (stage.x1.sine - stage.x2.sine) * stage.radius;
    const z64f c = drives.x - drives.y;
    const z64f square = b * b, discriminant = square - 4 * a * c;
    constexpr z64f sameHeight = 1e-12;
    if (!(discriminant > 0 && std::abs(b) > sameHeight * stage.radius)) return false;
    const z64f tangent =
        discriminant > 0.99 * square ? -c / b : (-b + std::copysign(std::sqrt(discriminant), b)) / (2 * a);
    stage.rotation = std::atan(tangent);
    return true;
}

// The pose as far as the iteration gets. Without an estimate it stays as it was.
void solvePose(RvoAxesX1X2Y& stage, zPoint3d64f drives) {
    if (!estimateRotation(stage, drives)) return;
    z64f &x = stage.poseX, &y = stage.poseY, &rotation = stage.rotation;
    z64f cosine = std::cos(rotation), sine = std::sin(rotation);
    // What is left without the rotation's own share is X + Y tan R along x and Y - X tan R along y.
    const zPoint3d64f moved = drives - drivesOf(stage, 0, 0, rotation);
    const z64f u = (moved.x + moved.y) / 2, v = moved.z;
    x = (u * cosine - v * sine) * cosine;
    y = (u * sine + v * cosine) * cosine;

    constexpr z64f tolerance = 1e-11, damping = 0.3;
    zPoint3d64f missing = drives - drivesOf(stage, x, y, rotation);
    for (z32s pass = 0; pass < 100 && lengthOf(missing) > tolerance; ++pass) {
        cosine = std::cos(rotation);
        const z64f tangent = std::sin(rotation) / cosine, r = stage.radius;
        const auto turnX = [&](const Contact& contact) {
            const z64f angle = contact.angle - rotation;
            return -r * (std::sin(angle) + (contact.cosine - std::cos(angle)) * tangent) / cosine;
        };
        const z64f angleY = stage.y.angle - rotation;
        const z64f turnY = r * (std::cos(angleY) - (stage.y.sine - std::sin(angleY)) * tangent) / cosine;
        const z64f matrix[] = {1,        -tangent, turnX(stage.x1), //
                               1,        -tangent, turnX(stage.x2), //
                               -tangent, 1,        turnY};
        z64f inverse[9];
        if (RvoGeomMath_Inverse3(matrix, inverse) != 1) return;
        const auto step = [&](const z64f* row) {
            return damping * (row[0] * missing.x + row[1] * missing.y + row[2] * missing.z);
        };
        x += step(inverse);
        y += step(inverse + 3);
        rotation += step(inverse + 6);
        missing = drives - drivesOf(stage, x, y, rotation);
    }
}

zPoint3d64f poseOf(const RvoAxesX1X2Y& stage) {
    return {stage.poseX, stage.poseY, stage.rotation / radiansPerDegree};
}

}

zPoint3d64f RvoAxesX1X2Y_XYR_To_X1X2Y(RvoAxesX1X2Y* axes, zPoint3d64f pose) {
    CHECK(axes);
    axes->rotation = pose.z * radiansPerDegree;
    return drivesOf(*axes, pose.x, pose.y, axes->rotation);
}

zPoint3d64f RvoAxesX1X2Y_X1X2Y_To_XYR(RvoAxesX1X2Y* axes, zPoint3d64f drives) {
    CHECK(axes);
    solvePose(*axes, drives);
    return poseOf(*axes);
}

zResult RvoAxesX1X2Y_CurrentTransformParams(RvoAxesX1X2Y* axes, zPoint3d64f* pose, zPoint3d64f* drives) {
    CHECK(axes);
    RvoSensorConfig* config = axes->SensorConfig;
    CHECK(config);
    *drives = {RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_X1),
               RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_X2),
               RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_YY)};
    *pose = RvoAxesX1X2Y_X1X2Y_To_XYR(axes, *drives);
    return 1;
}
