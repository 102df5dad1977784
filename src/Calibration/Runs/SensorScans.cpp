/*
 * Collects the scans of a calibration and thins them out to points that know their face.
 * readScans() goes through the tree of items and keeps those for which openScan() finds a map.
 * collectPoints() takes samples from these maps or, when given a surface, from the unfilled input,
 * whose points get their face from the pixel of the map they fall on. FaceLabels turns labels into
 * faces for both ways.
 */
#include "Calibration/Runs/SensorScans.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "SurfaceGeometry/RoundShapes/RvoGeomPlaneSphere.x.h"

zResult openScan(RVOElementSurfaceData* surface, z32s sensor, z32s frame, SensorScan& scan) {
    // Empty heights are how callers learn that there is no usable map, since the result is 1 then,
    // too. So they are cleared before any return.
    scan.heights = {};
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, frame));
    if (!RVOElementSurfaceData_WorkingDataExists(surface)) return 1;
    scan.labels = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    scan.scale = RVOElementSurfaceData_Scale(surface, sensor);
    scan.offset = RVOElementSurfaceData_Offset(surface, sensor);
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
    // Both are read with the same row and column, so maps of different sizes count as none.
    if (heights && scan.labels && heights.rows == scan.labels.rows && heights.columns == scan.labels.columns)
        scan.heights = heights;
    return 1;
}

static zResult readScan(RVOElementSurfaceData* surface, RvoElementItem* item, Buffer<SensorScan>& scans) {
    SensorScan scan = {
        .sensor = RvoElementItem_SensorIndex(item), .frame = RvoElementItem_FrameIndex(item), .item = item};
    TRY(openScan(surface, scan.sensor, scan.frame, scan));
    return scan.heights ? scans.append(scan) : 1;
}

zResult readUnfilled(RVOElementSurfaceData* surface, const SensorScan& scan, SensorPoints* points) {
    if (points->readRaw(surface, scan.sensor) == 1) return 1;
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, scan.sensor));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, scan.frame));
    TRY(points->readWorking(surface));
    if (points->points) return 1;
    SensorPoints map;
    // Only a map that was both read and reversed replaces what is there. Otherwise the result is
    // still 1, so callers have to look whether there are points.
    if (map.readUniform(surface, scan.sensor) == 1 && map.reverseAsSet(surface, scan.sensor) == 1)
        *points = map;
    return 1;
}

zResult readScans(RVOElementSurfaceData* surface, z32s sensorCount, RvoElementItem* group, z32s itemType,
                  Buffer<SensorScan>& scans) {
    if (!group) return 1;
    for (RvoElementItem* item : referencesOf(*group)) {
        // Tested before the type, so an unused group is skipped with all that is below it.
        if (!isUsed(item)) continue;
        if (item->block.Type == RvoItemType_Group) {
            TRY(readScans(surface, sensorCount, item, itemType, scans));
            continue;
        }
        const z32s sensor = RvoElementItem_SensorIndex(item);
        if (item->block.Type == itemType && sensor >= 0 && sensor < sensorCount)
            TRY(readScan(surface, item, scans));
    }
    return 1;
}

RvoElementItem* frameItem(RvoElementItem* calibration, z32s sensor, z32s frame) {
    RvoElementItem* item = calibration;
    // For sensor 2 and frame 1 this takes the third child, its first, and the second of that. Once
    // a child is missing, the rest stays null.
    for (const z32s index : {sensor, 0, frame}) {
        const Items<RvoElementItem*> items = item ? referencesOf(*item) : Items<RvoElementItem*>{};
        item = index < items.count ? items[index] : nullptr;
    }
    return item;
}

zResult findShapes(RvoElementItem* item, z32s sensor, const BodyShapes& wanted) {
    TRY(RvoElementItem_SetSensorIndex(item, sensor));
    TRY(RvoElementItem_SetFrameIndex(item, 0));
    TRY(RvoElementItem_SetMeasureStatus(item, 0));
    Owned<RvoGeomPlaneSphere> detector;
    TRY(RvoGeomPlaneSphere_Construct(detector.out(), nullptr));
    // A radius of 25 allows 12.5 to 50. Without one the detector keeps its own limits.
    if (wanted.radius > 0) {
        TRY(RvoGeomPlaneSphere_SetMinRadius(detector, wanted.radius / 2));
        TRY(RvoGeomPlaneSphere_SetMaxRadius(detector, wanted.radius * 2));
    }
    TRY(RvoGeomPlaneSphere_SetMaxSphereCount(detector, wanted.balls));
    TRY(RvoGeomPlaneSphere_SetMaxPlaneCount(detector, wanted.planes));
    findSmallPlanes(detector);
    const zResult status = RvoGeomPlaneSphere_Run(detector, item);
    if (status != 0) TRY(status); // 0: there is no map
    return RvoElementItem_SetProcessStatus(item, 1);
}

zResult FaceLabels::read(const SensorScan& scan) {
    labels_ = scan.labels;
    // The table reaches to the highest label of either source, so no record writes beyond it.
    z64s most = scan.faceCount;
    for (const RvoPlaneRecord& record : scan.records()) most = std::max<z64s>(most, record.planeIndex);
    TRY(faces_.allocate(most + 1));
    // -1 means no face. Entry 0 stays so, and with it the pixels without a label.
    std::fill(faces_.begin(), faces_.end(), z16s(-1));
    // Label 1 is face 0 here. Without such faces the records decide: planeIndex 3 with planeId 7
    // makes label 3 face 7.
    for (z32s face = 0; face < scan.faceCount; ++face) faces_[face + 1] = z16s(face);
    if (scan.faceCount > 0) return 1;
    for (const RvoPlaneRecord& record : scan.records())
        if (record.planeIndex > 0) faces_[record.planeIndex] = record.planeId;
    return 1;
}

// Calls visit(row, column) for one of step x step places. Maps that were resampled have errors that repeat
// every few pixels, so the samples aren't lined up.
template <class Visit> static zResult sample(z64s rows, z64s columns, z32s step, Visit&& visit) {
    for (z64s y = 0; y * step < rows; ++y)
        for (z64s x = 0; x * step < columns; ++x) {
            // The shifts stay below the step, so each sample keeps to its own cell: with step 4, x
            // = 3 and y = 1 give row 4 + 3 and column 12 + 3. In a cell cut off by the rim it may
            // fall outside and is left out. The step must be at least 1.
            const z64s row = y * step + x * 5 % step, column = x * step + y * 3 % step;
            if (row < rows && column < columns) TRY(visit(row, column));
        }
    return 1;
}

static zResult addInput(RVOElementSurfaceData* surface, const SensorScan& scan, const FaceLabels& labels,
                        z32s step, Buffer<BodyPoint>& points) {
    SensorPoints input;
    TRY(readUnfilled(surface, scan, &input));
    const RvoTransform3D toMillimetres = input.toMillimetres();
    const z64f farthest = 3 * std::max(scan.scale.x, scan.scale.y); // from the map, on steep faces
    return sample(input.rows, input.columns, step, [&](z64s inputRow, z64s inputColumn) -> zResult {
        const zPoint3d32s point = input.pointAt(inputRow, inputColumn);
        if (!SensorPoints::isValid(point)) return 1;
        const zPoint3d64f place = pointToOuter(toMillimetres, {z64f(point.x), z64f(point.y), z64f(point.z)});
        const z64s row = std::llround((place.y - scan.offset.y) / scan.scale.y),
                   column = std::llround((place.x - scan.offset.x) / scan.scale.x);
        const z32s face = labels.within(row, column);
        // The face is tested first: beside the map there is no height to compare with.
        const bool isStray = face < 0 || std::abs(place.z - scan.pointAt(row, column).z) > farthest;
        return isStray ? 1 : points.append({.place = toFloat(place), .surface = face});
    });
}

zResult collectPoints(const Buffer<SensorScan>& scans, z32s step, Buffer<BodyPoint>& points,
                      Buffer<PointGroup>& groups, RVOElementSurfaceData* surface) {
    // Groups point into `points`, whose storage may move as it grows. So only the ends are noted
    // until all points are in, and nothing may be added afterwards.
    Buffer<z64s> ends;
    for (const SensorScan& scan : scans) {
        FaceLabels labels;
        TRY(labels.read(scan));
        if (surface)
            TRY(addInput(surface, scan, labels, step, points));
        else
            TRY(sample(scan.labels.rows, scan.labels.columns, step, [&](z64s row, z64s column) -> zResult {
                const z32s face = labels.within(row, column);
                return face < 0
                           ? 1
                           : points.append({.place = toFloat(scan.pointAt(row, column)), .surface = face});
            }));
        TRY(ends.append(points.size()));
    }
    // Counting starts at 0, so `points` has to come in empty, or the first group takes in the
    // older ones. Ends of 100, 100 and 250 give groups of 100, 0 and 150 points: a scan without
    // points still gets its group, which keeps the order of the scans.
    z64s begin = 0;
    for (z64s i = 0; i < scans.size(); begin = ends[i++])
        TRY(groups.append({.points = {points.data() + begin, z64u(ends[i] - begin)},
                           .sensor = scans[i].sensor,
                           .frame = scans[i].frame}));
    return 1;
}
