// The elements that show the stage, and its calibration.
#include "Calibration/System/RvoAxesX1X2Y.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Calibration/System/StageDrives.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Names/RVOElemUtilities.h"

#include <algorithm>
#include <array>
#include <limits>

namespace {

constexpr z32s partCount = 12;
using Parts = std::array<Owned<RvoElementItem>, partCount>;

using Contact = StageDrives::Contact;

}

struct RvoAxesX1X2Y : zObject {
    RvoSensorConfig* SensorConfig = nullptr;
    Parts parts; // the plate and its references
    StageDrives drives;
    z64f offsetZ = 0;
    zPoint3d64f pose = {}; // as solved last; the rotation also as given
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
    CHECK(axes, source);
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
    const StageDrives& drives = stage.drives;
    const z64f length = 2.1 * drives.radius, thickness = length / 20, width = length / 40;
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
    TRY(add({RvoItemType_Circle, 0xFFFFFFE0, {0, 0, above}, {2 * drives.radius, 2 * drives.radius, 0}}));
    for (const Contact* contact : {&drives.x1, &drives.x2, &drives.y}) {
        const z64f x = drives.radius * contact->cosine, y = drives.radius * contact->sine;
        const zPoint3d64f edge = contact == &drives.y ? zPoint3d64f{length - 2 * std::abs(x), width, 0}
                                                      : zPoint3d64f{width, length - 2 * std::abs(y), 0};
        TRY(add({RvoItemType_Rectangle, 0xFF808000, {x, y, above}, edge}));
        TRY(add({RvoItemType_Cylinder, 0xFF808080, {x, y, middle}, {width, width, 1.4 * thickness}}));
        TRY(add({RvoItemType_Circle, 0xFF00FF00, {x, y, above}, {0.8 * width, 0.8 * width, 0}}));
    }
    return 1;
}

}

zResult RvoAxesX1X2Y_Setup(RvoAxesX1X2Y* axes) {
    CHECK(axes);
    RvoSensorConfig* config = axes->SensorConfig;
    CHECK(config);
    axes->drives = StageDrives(config);
    axes->offsetZ = RvoSensorConfig_X1X2Y_AxseOffsetZ(config);
    Parts parts;
    TRY(makeParts(*axes, parts));
    axes->parts = std::move(parts);
    return 1;
}

// ---- poses and drives

zPoint3d64f RvoAxesX1X2Y_XYR_To_X1X2Y(RvoAxesX1X2Y* axes, zPoint3d64f pose) {
    CHECK(axes);
    axes->pose.z = pose.z * radiansPerDegree;
    return axes->drives.drivesAt({pose.x, pose.y, axes->pose.z});
}

zPoint3d64f RvoAxesX1X2Y_X1X2Y_To_XYR(RvoAxesX1X2Y* axes, zPoint3d64f drives) {
    CHECK(axes);
    axes->drives.findPose(drives, axes->pose);
    return {axes->pose.x, axes->pose.y, axes->pose.z / radiansPerDegree};
}

zResult RvoAxesX1X2Y_CurrentTransformParams(RvoAxesX1X2Y* axes, zPoint3d64f* pose, zPoint3d64f* drives) {
    CHECK(axes);
    RvoSensorConfig* config = axes->SensorConfig;
    CHECK(config);
    if (!pose || !drives) return zFailure_BadArgument;
    *drives = {RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_X1),
               RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_X2),
               RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_YY)};
    *pose = RvoAxesX1X2Y_X1X2Y_To_XYR(axes, *drives);
    return 1;
}

// ---- calibration of the radius and the contacts' angles, by targets that the plate carries

namespace {

constexpr z32s unknownCount = 4;
struct Geometry {
    z64f values[unknownCount]; // the radius, and the angles of the contacts X1, X2 and Y
};

void apply(const Geometry& geometry, StageDrives& drives) {
    drives.radius = geometry.values[0];
    drives.x1 = Contact(geometry.values[1]);
    drives.x2 = Contact(geometry.values[2]);
    drives.y = Contact(geometry.values[3]);
}

// How x, y and rotation of the solved pose follow each of the unknowns while the drives stand still.
bool findSlopes(const RvoAxesX1X2Y& stage, zPoint3d64f (&slopes)[unknownCount]) {
    const StageDrives& geometry = stage.drives;
    const z64f turn = stage.pose.z, r = geometry.radius, cosine = std::cos(turn), tangent = std::tan(turn);
    const z64f sideX = stage.pose.x / (cosine * cosine), sideY = stage.pose.y / (cosine * cosine);
    z64f drives[9], byPose[9], byRadius[3], byAngle[3];
    z32s row = 0;
    for (const Contact* contact : {&geometry.x1, &geometry.x2, &geometry.y}) {
        const z64f c = std::cos(contact->angle - turn), s = std::sin(contact->angle - turn);
        const bool isY = contact == &geometry.y;
        const z64f way = isY ? contact->sine - s : contact->cosine - c;
        drives[3 * row] = isY ? -tangent : 1;
        drives[3 * row + 1] = isY ? 1 : tangent;
        drives[3 * row + 2] = r * (way * tangent + (isY ? c : -s)) / cosine + (isY ? -sideX : sideY);
        byRadius[row] = way / cosine;
        byAngle[row++] = r * (isY ? contact->cosine - c : s - contact->sine) / cosine;
    }
    if (RvoGeomMath_Inverse3(drives, byPose) != 1) return false;
    const auto column = [&](z32s i) { return zPoint3d64f{byPose[i], byPose[3 + i], byPose[6 + i]}; };
    slopes[0] = -(byRadius[0] * column(0) + byRadius[1] * column(1) + byRadius[2] * column(2));
    for (z32s i = 0; i < 3; ++i) slopes[i + 1] = -byAngle[i] * column(i);
    return true;
}

struct Sightings {
    Map<zPoint3d64f> seen; // a row for each position of the stage, a column for each target
    Items<zPoint3d64f> targets, drives;
    z64s positions, targetCount;

    static bool isMissing(zPoint3d64f point) { return point.z == std::numeric_limits<z64f>::lowest(); }

    // Whether the plate turns enough to tell where the contacts are.
    bool turns(RvoAxesX1X2Y& stage) const {
        constexpr z64f leastTurn = radiansPerDegree;
        z64f least = HUGE_VAL, most = -HUGE_VAL;
        for (z64s i = 0; i < positions; ++i) {
            stage.drives.findPose(drives[i], stage.pose);
            least = std::min(least, stage.pose.z), most = std::max(most, stage.pose.z);
        }
        return most - least >= leastTurn;
    }

    LinearFit<unknownCount> compare(RvoAxesX1X2Y& stage) const {
        LinearFit<unknownCount> fit;
        for (z64s i = 0; i < positions; ++i) {
            zPoint3d64f slopes[unknownCount];
            stage.drives.findPose(drives[i], stage.pose);
            if (!findSlopes(stage, slopes)) continue;
            const z64f c = std::cos(stage.pose.z), s = std::sin(stage.pose.z);
            for (z64s j = 0; j < targetCount; ++j) {
                const zPoint3d64f point = seen.at(i, j), target = targets[j];
                if (isMissing(point) || isMissing(target)) continue;
                const z64f x = point.x * c - point.y * s, y = point.x * s + point.y * c; // from the centre
                z64f termsX[unknownCount], termsY[unknownCount];
                for (z32s k = 0; k < unknownCount; ++k) {
                    termsX[k] = slopes[k].x - y * slopes[k].z;
                    termsY[k] = slopes[k].y + x * slopes[k].z;
                }
                fit.add(termsX, x + stage.pose.x - target.x);
                fit.add(termsY, y + stage.pose.y - target.y);
            }
        }
        return fit;
    }
};

}

// Steps that don't make it better are shortened.
zResult RvoAxesX1X2Y_Calibration(RvoAxesX1X2Y* axes, zArray2* measuredPoints, zArray1* referencePoints,
                                 zArray1* drivePositions) {
    CHECK(axes);
    constexpr z64s leastCount = 6; // of positions and of targets
    Sightings sightings = {mapOf<zPoint3d64f>(measuredPoints), itemsOf<zPoint3d64f>(referencePoints),
                           itemsOf<zPoint3d64f>(drivePositions), 0, 0};
    sightings.positions = std::min(sightings.seen.rows, sightings.drives.count);
    sightings.targetCount = std::min(sightings.seen.columns, sightings.targets.count);
    if (std::min(sightings.positions, sightings.targetCount) < leastCount || !sightings.turns(*axes))
        return 1;

    StageDrives& stage = axes->drives;
    Geometry best = {{stage.radius, stage.x1.angle, stage.x2.angle, stage.y.angle}}, next = best;
    z64f step[unknownCount] = {}, deviation = HUGE_VAL;
    for (z32s pass = 0; pass < 100 && deviation > 1e-12; ++pass) {
        apply(next, stage);
        LinearFit<unknownCount> fit = sightings.compare(*axes);
        if (fit.weight() > 0 && fit.rms() < deviation) {
            best = next;
            deviation = fit.rms();
            if (!fit.solve(step)) break;
        } else {
            for (z64f& part : step) part /= 4;
        }
        for (z32s k = 0; k < unknownCount; ++k) next.values[k] = best.values[k] - step[k];
    }
    apply(best, stage);
    return 1;
}
