// Sensors around a bar with one or two balls, and a plate between them that some see from above and others
// from below. The first ball is the origin of the common frame, and the plate isn't inclined along X.
#include "Calibration/Runs/AroundPart/CubeScene.h"
#include "SurfaceGeometry/RoundShapes/RowCircles.h"

// Adds the balls to what was found in the scans, in the order of their rows.
zResult CubeScene::findBalls(z64f radius, z32s most) {
    for (SensorScan& scan : scans_) {
        const Map<z16s> mask = mapOf<z16s>(masks_[scan.sensor]);
        Buffer<RowArc> arcs;
        Buffer<RoundSurface> surfaces;
        TRY(findRoundSurfaces(RVOElementSurfaceData_JobQueue(surface_), scan.heights, mask, scan.scale,
                              scan.offset, radius / 4, radius * 1.2, arcs, surfaces));
        Buffer<z64s> balls; // the longest surfaces come first
        for (z64s i = 0; i < surfaces.size() && balls.size() < most; ++i)
            if (surfaces[i].isBall(radius, scan.scale.y)) TRY(balls.append(i));
        std::sort(balls.begin(), balls.end(),
                  [&](z64s a, z64s b) { return surfaces[a].top < surfaces[b].top; });

        Owned<zArray2> marked;
        TRY(makeMap<z16s>(marked, mask.rows, mask.columns));
        const Map<z16s> marks = mapOf<z16s>(marked);
        std::transform(mask.data, mask.data + mask.count(), marks.data,
                       [](z16s valid) { return z16s(valid > 0); });
        zArrayList* const records = RvoElementItem_ExtraParams(scan.item);
        z16s number = z16s(scan.records().count); // of the last record
        const z16s planes = number;
        for (const z64s ball : balls) {
            const RoundSurface& round = surfaces[ball];
            markRoundSurface(arcs, ball, scan.heights, scan.scale, scan.offset, z16s(++number + 1), marks);
            const RvoPlaneRecord record = {
                .point = {round.x, scan.offset.y + round.top * scan.scale.y, round.z},
                .mode = RvoPlaneMode_Sphere,
                .planeIndex = number,
                .regionSize = round.arcs * scan.scale.y * radius,
                .radius = radius};
            TRY(zArrayList_Add(records, &record));
        }
        for (z64s i = 0; i < marks.count(); ++i)
            if (marks.data[i] > planes + 1) scan.labels.data[i] = z16s(marks.data[i] - 1);
    }
    return 1;
}

namespace {

constexpr z32s plateThickness = 28; // of the settings
constexpr z64f steepest = 0.87;     // the plate may stand 30 degrees askew at first

// A plane that could be the plate: how high the middle of the plate would lie.
struct PlateView {
    z64s scan;
    RvoPlaneRecord* record;
    bool isTop;
    z64f height, area;
};

}

zResult CubeScene::findBallBar() {
    constexpr z32s mostFaces = 4; // in a scan; the plate's walls and a table, too
    const auto [diameter, barDiameter, distance] =
        RvoGlobalParams_CalibrationBody(params_, RvoCalibrationBodyType_BallBar);
    const z64f radius = diameter / 2;
    const z64f thickness = RvoGlobalParams_CalibrationBody(params_, plateThickness).z;
    const z32s balls = distance < diameter ? 1 : 2;
    const auto seesTop = [&](z32s sensor) { return axisZ(configured(sensor)).z > 0; };
    bool areOpposite = false; // only then the thickness matters
    for (z32s i = 1; i < sensorCount_; ++i) areOpposite |= seesTop(i) != seesTop(0);
    if (!(radius > 0) || (areOpposite && !(thickness > 0))) return refuse(calibrationError::noBody);
    TRY(searchScans({.planes = mostFaces}));
    TRY(findBalls(radius, balls));
    bodySize_ = diameter + (balls > 1 ? distance : 0);
    ballMode_ = balls > 1 ? twoBallsAndPlate : ballAndPlate;

    // With the first ball at the origin, and the bar along the mean of what the sensors say.
    zPoint3d64f bar = {};
    Buffer<zPoint3d64f> arms;
    for (const SensorScan& scan : scans_) {
        RvoTransform3D start = configured(scan.sensor);
        zPoint3d64f centres[2] = {};
        z32s found = 0;
        for (RvoPlaneRecord& record : scan.records()) {
            record.planeId = record.matchIndex = -1;
            if (record.mode != RvoPlaneMode_Sphere) continue;
            record.planeId = record.matchIndex = z16s(found);
            centres[found++] = record.point;
        }
        if (found < balls) return refuseSensor(calibrationError::fewPointsOf, scan.sensor);
        const zPoint3d64f first = vectorToOuter(start, centres[0]);
        start.tx = -first.x, start.ty = -first.y, start.tz = -first.z;
        TRY(sensors_.append({.start = start}));
        TRY(arms.append(pointToOuter(start, centres[balls - 1])));
        bar += 1 / z64f(sensorCount_) * arms[arms.size() - 1];
    }
    for (z64s i = 0; i < scans_.size() && balls > 1; ++i) {
        const zPoint3d64f axis = cross(arms[i], bar);
        const z64f angle = std::atan2(lengthOf(axis), dot(arms[i], bar));
        RvoTransform3D& start = sensors_[i].start;
        if (angle > 1e-9) start = RvoGeomCommon_RotationAroundAxis(normalized(axis), angle) * start;
    }

    z64f height = 0;
    z64s hiddenFrom = -1;
    TRY(findBarPlate(thickness, 0.5 * bar, height, hiddenFrom));
    if (hiddenFrom >= 0) return refuseSensor(calibrationError::fewPointsOf, scans_[hiddenFrom].sensor);
    TRY(addPart(unitTransform, 0));
    TRY(addFace({.radius = radius, .shownAs = firstBall}));
    if (balls > 1) {
        TRY(addPart(transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, bar), movesFreely));
        TRY(addFace({.radius = radius, .shownAs = firstBall + 1}));
    }
    TRY(addPart(transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, height}), movesZ | turnsX));
    TRY(addFace({.normal = {0, 0, 1}, .middle = {0, 0, thickness / 2}, .shownAs = plateTop}));
    // Sensors on both sides see the balls, which tell its thickness better than a drawing.
    TRY(addPart(unitTransform, areOpposite ? z32u(movesZ) : 0, lastPart()));
    return addFace({.normal = {0, 0, -1}, .middle = {0, 0, -thickness / 2}, .shownAs = plateBottom});
}

// Of all planes, those of the plate lie at the same height for all sensors, or for most of them.
zResult CubeScene::findBarPlate(z64f thickness, zPoint3d64f middle, z64f& height, z64s& hiddenFrom) {
    const z64f tolerance = 0.05 * bodySize_;
    Buffer<PlateView> views;
    for (z64s i = 0; i < scans_.size(); ++i)
        for (RvoPlaneRecord& record : scans_[i].records()) {
            const zPoint3d64f normal = vectorToOuter(sensors_[i].start, record.normal);
            if (record.mode == RvoPlaneMode_Sphere || std::abs(normal.z) < steepest) continue;
            const bool isTop = normal.z > 0;
            const z64f out =
                dot(normal, pointToOuter(sensors_[i].start, record.point) - middle) - thickness / 2;
            TRY(views.append({i, &record, isTop, middle.z + (isTop ? out : -out), record.regionSize}));
        }
    const auto largestAt = [&](z64s scan, z64f at) {
        const PlateView* largest = nullptr;
        for (const PlateView& view : views)
            if (view.scan == scan && std::abs(view.height - at) < tolerance &&
                (!largest || view.area > largest->area))
                largest = &view;
        return largest;
    };
    z64f most = 0, mostSeen = 0;
    for (const PlateView& view : views) {
        z64f area = 0, sum = 0, seen = 0;
        for (z64s i = 0; i < scans_.size(); ++i)
            if (const PlateView* const plate = largestAt(i, view.height))
                area += plate->area, sum += plate->height, ++seen;
        if (seen < mostSeen || (seen == mostSeen && area <= most)) continue;
        most = area, mostSeen = seen;
        height = sum / seen;
    }
    const z32s top = ballMode_ == twoBallsAndPlate ? 2 : 1;
    for (z64s i = 0; i < scans_.size(); ++i) {
        const PlateView* const plate = largestAt(i, height);
        if (plate)
            plate->record->planeId = plate->record->matchIndex = z16s(top + !plate->isTop);
        else if (hiddenFrom < 0)
            hiddenFrom = i;
    }
    return 1;
}
