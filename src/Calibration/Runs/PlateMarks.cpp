#include "Calibration/Runs/PlateMarks.h"

#include "MeasureMarks/RvoMarksDetection.h"

zResult findMarks(RVOElementSurfaceData* surface, const SensorScan& scan, Buffer<PlateMark>& marks) {
    constexpr z32s leastArea = 100; // pixels
    marks.clear();
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, scan.sensor));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, scan.frame));
    if (!RVOElementSurfaceData_hasIntensityMap(surface)) return 1;
    Owned<RvoMarksDetection> detector;
    Owned<zArrayList> found;
    TRY(RvoMarksDetection_Construct(detector.out(), nullptr));
    TRY(RvoMarksDetection_SetjobQueue(detector, RVOElementSurfaceData_JobQueue(surface)));
    TRY(RvoMarksDetection_SetMinimumArea(detector, leastArea));
    const zResult result = RvoMarksDetection_Run(detector, surface, &scan.scale, &scan.offset, found.out());
    if (result != 0) TRY(result); // 0: far too many
    for (const RvoMark& mark : itemsOf<RvoMark>(found.get()))
        if (mark.validFlag)
            TRY(marks.append({.place = {mark.markX, mark.markY, mark.markZ}, .radius = mark.radius}));
    return 1;
}

static z64f toleranceOf(const SensorScan& scan) { return 10 * std::max(scan.scale.x, scan.scale.y); }

// Of the faces that the sensor was found to see.
z32s PlateMarks::faceOf(const SensorScan& scan, zPoint3d64f place) const {
    const z64f tolerance = toleranceOf(scan);
    z32s best = -1;
    z64f least = 1e30;
    for (const RvoPlaneRecord& record : scan.records()) {
        if (record.planeId < 0) continue;
        const BodyFace& face = faces[z64u(record.planeId)];
        const z64f beside = face.distanceBeside(place);
        if (std::abs(face.heightOf(place)) < tolerance && beside < least)
            least = beside, best = record.planeId;
    }
    return best;
}

const PlateMark* PlateMarks::nearest(z32s face, zPoint3d64f place, z64f reach) const {
    const PlateMark* best = nullptr;
    for (const PlateMark& mark : marks) {
        const z64f distance = lengthOf(mark.place - place);
        if (mark.face == face && distance < reach) reach = distance, best = &mark;
    }
    return best;
}

zResult PlateMarks::add(const SensorScan& scan, const Buffer<PlateMark>& seen,
                        const RvoTransform3D& toPlate) {
    for (PlateMark mark : seen) {
        mark.place = pointToOuter(toPlate, mark.place);
        mark.face = faceOf(scan, mark.place);
        if (mark.face < 0) continue;
        const BodyFace& face = faces[z64u(mark.face)];
        mark.place = mark.place - face.heightOf(mark.place) * face.normal;
        if (const PlateMark* known = nearest(mark.face, mark.place, toleranceOf(scan))) {
            PlateMark& mean = marks[known - marks.data()];
            mean.place += 1. / ++mean.sightings * (mark.place - mean.place);
            continue;
        }
        TRY(marks.append(mark));
    }
    std::stable_sort(marks.begin(), marks.end(),
                     [](const PlateMark& a, const PlateMark& b) { return a.face < b.face; });
    return 1;
}

// Each mark may be any other on its face. The move that most agree on counts, and of equal ones the shortest.
bool PlateMarks::findMove(const SensorScan& scan, const Buffer<PlateMark>& seen,
                          const RvoTransform3D& toPlate, zPoint3d64f way, z64f farthest, z32s fewest,
                          z64f& move) const {
    const z64f tolerance = toleranceOf(scan);
    const auto knownAt = [&](const PlateMark& mark, z64f distance) {
        const zPoint3d64f place = pointToOuter(toPlate, mark.place);
        return nearest(faceOf(scan, place), place + distance * way, tolerance);
    };
    const auto distanceTo = [&](const PlateMark& known, const PlateMark& mark) {
        return dot(way, known.place - pointToOuter(toPlate, mark.place));
    };
    z64s most = 0;
    z64f best = 0;
    for (const PlateMark& mark : seen)
        for (const PlateMark& known : marks) {
            const z64f distance = distanceTo(known, mark);
            if (!(std::abs(distance) < farthest)) continue;
            const z64s hits = std::count_if(seen.begin(), seen.end(),
                                            [&](const PlateMark& other) { return knownAt(other, distance); });
            if (hits > most || (hits == most && std::abs(distance) < std::abs(best)))
                most = hits, best = distance;
        }
    if (most < fewest) return false;
    Buffer<z64f> moves;
    for (const PlateMark& mark : seen)
        if (const PlateMark* const known = knownAt(mark, best))
            if (moves.append(distanceTo(*known, mark)) != 1) return false;
    std::sort(moves.begin(), moves.end());
    const z64s middle = moves.size() / 2;
    move = moves.size() % 2 ? moves[middle] : (moves[middle - 1] + moves[middle]) / 2;
    return true;
}
