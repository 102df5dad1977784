#include "SurfaceGeometry/RawPlanes/PaneItems.h"

#include "InfoManage/Items/PaneItem.h"
#include "Platform/zFile.h"
#include "Utilities/Files/RvoFileNames.h"
#include "Utilities/Names/RvoCommand.h"

RvoElementItem* planeIn(RvoElementItem* item, const char* group, z32s side) {
    RvoElementItem* const found = RvoElementItem_ChildItemAfterName(item, group);
    return found ? RvoElementItem_ChildItemAfterIndex(found, side) : nullptr;
}

namespace {

// ---- planes and edges

// Along the common x axis, then along y, as far as the view's axes run along these.
zPoint3d64f sizeOf(const SeenPlane& seen, const RvoTransform3D& pose) {
    static constexpr z64f straight = 0.75; // the cosine of 30 degrees, squared
    const z64f x = seen.high.x - seen.low.x, y = seen.high.y - seen.low.y;
    const auto areKept = [](z64f first, z64f second, z64f across, z64f back) {
        return std::abs(first * second) > std::max(std::abs(across * back), straight);
    };
    return areKept(pose.r00, pose.r11, pose.r01, pose.r10) || areKept(pose.r11, pose.r22, pose.r12, pose.r21)
               ? zPoint3d64f{x, y, 0}
               : zPoint3d64f{y, x, 0};
}

// The place and the direction as items have them.
zResult setPlace(RvoCoordinate& record, zPoint3d64f place, zPoint3d64f direction) {
    record = {.X = place.x, .Y = place.y, .Z = place.z};
    return RvoGeomCommon_AngleFromNormal(&record.A, &record.B, direction);
}

enum class Role { Measured, Reference, Nominal };

zResult writePlane(RvoElementItem* item, const SeenPlane& seen, const SideView& view, Role role) {
    if (!item) return 1;
    TRY(RvoElementItem_SetSensorIndex(item, view.sensor));
    for (RvoElementItem* edge : itemsOf<RvoElementItem*>(RvoElementItem_RefTab(item)))
        TRY(RvoElementItem_SetSensorIndex(edge, view.sensor));
    if (!seen.isFound) return 1;
    RvoElementItemParams& block = item->block;
    const zPoint3d64f size = sizeOf(seen, view.pose), centre = pointToOuter(view.pose, seen.plane.centre),
                      normal = vectorToOuter(view.pose, seen.plane.normal());
    switch (role) {
    case Role::Measured:
        block.Dimension = size;
        block.Deviation = seen.deviation;
        TRY(setPlace(block.Coordinate, centre, normal));
        return RvoElementItem_SetMeasureStatus(item, 1);
    case Role::Reference:
        block.ReferenceDim = size;
        block.RefDev = seen.deviation;
        TRY(setPlace(block.ReferenceCoord, centre, normal));
        return RvoElementItem_SetReferenceStatus(item, 1);
    default:
        block.NominalDim = size;
        block.Deviation = seen.deviation;
        TRY(setPlace(block.NominalCoord, centre, normal));
        return RvoElementItem_SetNominalStatus(item, 1);
    }
}

zResult writeMiddle(RvoElementItem* plane, const RawView& seen, const SideView& view) {
    RvoElementItem* const item =
        plane ? RvoElementItem_ChildItemAfterCommand(plane, RvoCommand_EdgeAverage, 0) : nullptr;
    if (!item || !seen.band.isFound) return 1;
    const auto& [begin, end] = seen.line;
    const zPoint3d64f way = RvoGeomCommon_CheckVerctorDirection(vectorToOuter(view.pose, end - begin));
    item->block.Dimension = {0, 0, lengthOf(way)};
    TRY(setPlace(item->block.Coordinate, pointToOuter(view.pose, 0.5 * (begin + end)), way));
    return RvoElementItem_SetMeasureStatus(item, 1);
}

// ---- features

void write(RvoElemFeature& feature, z64f value) {
    if (std::isfinite(value)) return setMeasured(feature, value);
    feature.block.Value = 0;
    feature.block.Status &= ~RvoFeatureStatus_Measured;
    feature.block.Status |= RvoFeatureStatus_Processed;
}

template <class Visit> void forEachFeature(RvoElementItem* item, Visit&& visit) {
    for (RvoElemFeature* feature : itemsOf<RvoElemFeature*>(item->FeatureTab.get()))
        if (feature) visit(*feature);
}
bool isUsed(const RvoElemFeature& feature) { return feature.block.Status & RvoFeatureStatus_Used; }

}

zResult writeView(RvoElementItem* item, const RawView& seen, const SideView& view, bool isNominal) {
    const auto plane = [&](const char* group) { return planeIn(item, group, view.side); };
    if (view.isFromSide) {
        RvoElementItem* const wall = plane("HousingSidePlanes");
        if (wall)
            TRY(isNominal ? RvoElementItem_SetNominalStatus(wall, 0)
                          : RvoElementItem_SetReferenceStatus(wall, 0));
        TRY(writePlane(wall, seen.wall, view, isNominal ? Role::Nominal : Role::Reference));
        if (isNominal) return 1;
        TRY(writePlane(plane("GlassSidePlanes"), seen.band, view, Role::Measured));
        return writeMiddle(plane("GlassSidePlanes"), seen, view);
    }
    TRY(writePlane(plane("HousingTopPlanes"), seen.band, view, Role::Measured));
    TRY(writeMiddle(plane("HousingTopPlanes"), seen, view));
    TRY(writePlane(plane("HousingSupportPlanes"), seen.support, view, Role::Measured));
    return writePlane(plane("GlassTopPlanes"), seen.pane, view, Role::Measured);
}

void writeGaps(RvoElementItem* item, const PaneValues& values) {
    const z32s first = planeLineItem::firstGap.of(item);
    forEachFeature(item, [&](RvoElemFeature& feature) {
        const z32s side = feature.block.Type - RvoFeatureType_GapLeft;
        if (!isUsed(feature)) return;
        if (feature.block.Type == PaneFeature_Reliability) write(feature, values.reliability);
        if (side < 0 || side >= sideCount) return;
        const z32s gap = z16s(feature.block.ID) - first - side * mostGaps;
        write(feature, gap >= 0 && gap < mostGaps ? values.gaps[side][gap].value() : noValue);
    });
}

zResult writeValues(RvoElementItem* item, const PaneValues& values) {
    // Along sides that alone are seen nothing tells where the pane lies.
    const bool isXKnown = values.sides & leftAndRight, isYKnown = values.sides & topAndBottom;
    item->block.Deviation = 0;
    item->block.Coordinate = values.motion;
    item->block.Coordinate.Z = values.allGaps.count > 0 ? values.allGaps.value() : 0;
    writeGaps(item, values);
    forEachFeature(item, [&](RvoElemFeature& feature) {
        if (!isUsed(feature)) return;
        const auto writeSize = [&](const FittedRectangle& part, z64f FittedRectangle::*size) {
            write(feature, part.isFound ? part.*size : noValue);
        };
        switch (feature.block.Type) {
        case RvoFeatureType_PositionX:
            return isXKnown ? void() : write(feature, noValue);
        case RvoFeatureType_PositionY:
            return isYKnown ? void() : write(feature, noValue);
        case RvoFeatureType_PositionZ:
            return write(feature, values.allGaps.value());
        case PaneFeature_PaneWidth:
            return writeSize(values.pane, &FittedRectangle::width);
        case PaneFeature_PaneLength:
            return writeSize(values.pane, &FittedRectangle::length);
        case PaneFeature_HousingWidth:
            return writeSize(values.housing, &FittedRectangle::width);
        case PaneFeature_HousingLength:
            return writeSize(values.housing, &FittedRectangle::length);
        default:
            return;
        }
    });
    return RvoElementItem_SetMeasureStatus(item, 1);
}

zResult writeNoValues(RvoElementItem* item) {
    forEachFeature(item, [](RvoElemFeature& feature) { write(feature, noValue); });
    return RvoElementItem_SetMeasureStatus(item, 0);
}

// ---- contours

zResult writeContours(RvoElementItem* item, const char* name, const EdgeContours& contours,
                      const PlaneMotion* motion, z32s number) {
    constexpr const char* folder = DEBUG_FOLDER;
    RvoElementItem* const target = RvoElementItem_ChildItemAfterName(item, name);
    if (!target) return 1;
    Buffer<RvoProfilePoint> points;
    TRY(zDirectory_Create(folder));
    for (z32s edge = 0; edge < edgeCount; ++edge)
        for (z32s index = 0; index < contours.runs(edge); ++index) {
            const EdgeRun& run = contours.run(edge, index);
            const z32s begin = std::max(run.begin, 0), end = std::min(run.end, contours.columns());
            if (begin >= end) continue;
            const bool isPane = edge >= sideCount;
            zText64 file;
            TRY(zStrPrintf(file, sizeof file, "%s_%d_%d.txt",
                           !isPane  ? "Housing"
                           : motion ? "GlasAfter"
                                    : "GlasBefore",
                           edge % sideCount, number));
            zText256 path;
            TRY(zPath_Combine(path, sizeof path, folder, file));
            const Owned<zTextFile> text(zTextFile_Open(path, "wt"));
            for (z32s i = begin; i < end; ++i) {
                const ContourCell& cell = contours.cells(edge, index)[i];
                RvoProfilePoint point;
                if (cell.status == ContourCell_PointWithNormal) {
                    zPoint64f place = {cell.place.x, cell.place.y}, normal = cell.normal;
                    if (isPane && motion) {
                        const PlaneMover mover(*motion);
                        place = mover.move(place);
                        normal = mover.turn(normal);
                    }
                    point = {z32f(place.x), z32f(place.y), z32f(cell.place.z), z32f(normal.x),
                             z32f(normal.y)};
                    point.segment = edge;
                    point.kind = i == begin ? 1 : i == end - 1 ? 2 : 3;
                    const bool isAlongX = runsAlongX(edge);
                    if (text)
                        zTextFile_Printf(text, "%f\t%f\t%f\n", isAlongX ? place.x : place.y,
                                         isAlongX ? place.y : place.x, cell.place.z);
                }
                TRY(points.append(point));
            }
        }
    if (points.empty()) return 1;
    Owned<zArray1> profile;
    TRY(makeArray<RvoProfilePoint>(profile, points.size()));
    std::copy(points.begin(), points.end(), itemsOf<RvoProfilePoint>(profile.get()).data);
    TRY(RvoElementItem_SetProfileData(target, profile.release(), RvoItemDataType_ProfilePoint));
    TRY(RvoElementItem_SetItemUsed(target, 1));
    return RvoElementItem_SetMeasureStatus(target, 1);
}
