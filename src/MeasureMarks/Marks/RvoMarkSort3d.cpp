#include "MeasureMarks/Marks/RvoMarkSort3d.h"

#include "MeasureMarks/Marks/TargetPose.h"
#include "Utilities/Geometry/RvoMark.h"

#include <cmath>
#include <cstdio>

struct RvoMarkSort3d : zObject {
    zPoint3d64f scale = {};
    z64f distance = 0, markerRadius = 0;
    z32s camera = 0;
    bool expectsReversed = false, printsReport = false;

    bool hasTransform = false, isReversed = false;
    z32s tries = 0;
    RvoTransform3D transform = unitTransform; // from the target to the camera's frame
};
DEFINE_CLASS(RvoMarkSort3d)

namespace {

constexpr z64s fewestMarks = 5;
constexpr z32s fewestToTurn = 6; // that tell that the image lies the other way than expected

bool isSeen(const RvoMarkSort3d* sorter, const RvoMark& mark) {
    return mark.validFlag && mark.radius * sorter->scale.x > 0;
}

SeenMark seenMark(const RvoMarkSort3d* sorter, const RvoMark& mark, bool isReversed) {
    return {mark.spareA.x, isReversed ? -mark.spareA.y : mark.spareA.y, mark.planeNormal.x,
            mark.planeNormal.y, sorter->markerRadius / (mark.radius * sorter->scale.x)};
}

// Where the marks lie as far as their sizes tell.
void placeMark(const RvoMarkSort3d* sorter, const SeenMark& seen, RvoMark& mark) {
    mark.markX = seen.u * seen.nearness + seen.shiftX;
    mark.markY = seen.v * seen.nearness + seen.shiftY;
    mark.markZ = sorter->distance - seen.nearness * sorter->scale.z;
}

void writeMatch(const RvoMarkSort3d* sorter, const TargetView& view, const SeenMark& seen, RvoMark& target,
                z32s targetIndex, RvoMark& mark, z32s index) {
    const zPoint3d64f position = {target.markX, target.markY, target.markZ};
    zPoint64f miss = {};
    missOf(view, sorter->transform, {position, {}}, seen, miss);
    const z64f length = std::hypot(miss.x, miss.y);
    const RvoTransform3D& t = sorter->transform;
    const z64f depth =
        sorter->distance - (t.r20 * position.x + t.r21 * position.y + t.r22 * position.z + t.tz);
    target.runningIndex = index;
    mark.identifier = targetIndex;
    mark.spareB = position;
    mark.spareC = {miss.x, sorter->isReversed ? -miss.y : miss.y, length};
    mark.fitResidual = length * depth / sorter->scale.z;
}

void printReport(RvoMarkSort3d* sorter, const TargetPose& pose, const Items<RvoMark>& target,
                 const Items<RvoMark>& marks) {
    const RvoTransform3D t = RvoMarkSort3d_Transform(sorter);
    const RvoCoordinate c = RvoGeomCommon_SetCoordinateUseMode(t, RvoCoordinateMode_Standard);
    std::printf("\n\tCamera Transform Matrix:\t\t%d\t\tMarker Count = %d / %d / %d\t%d\n\n", sorter->camera,
                pose.count, z32s(marks.count), z32s(target.count), sorter->tries - 1);
    const z64f* row = &t.r00;
    for (z32s i = 0; i < 3; ++i, row += 4)
        std::printf("\t%8.5f\t%8.5f\t%8.5f\t%8.3f\n", row[0], row[1], row[2], row[3]);
    std::printf("\n\t%8.3f\t%8.3f\t%8.3f\t%8.3f\t%8.3f\t%8.3f\t%d\n\n", c.A, c.B, c.C, c.X, c.Y, c.Z, 0);
    std::printf("\n\tPerimeter Tol\t=\t%f\tmm\n", pose.tolerance * sorter->distance / sorter->scale.z);
    std::printf("\tEstimated Dev\t=\t%f\tmm\n", pose.uncertainty);
    std::printf("\tBest-Fit Dev \t=\t%f\tpx\n\n", pose.residual / sorter->scale.x);
    std::printf(
        "\tNo.\tCamera\tTarget\tDev[mm]\tDR[px]\tDX[px]\tDY[px]\t\tRadius\tFactor\t\tXT [mm] \tYT [mm] "
        "\tZT [mm] \t\tnx     \tny     \tnz\n");
    z32s number = 0;
    for (z64s i = 0; i < marks.count; ++i) {
        const RvoMark& mark = marks[i];
        if (mark.identifier < 0) continue;
        const RvoMark& found = target[mark.identifier];
        const RvoTransform3D& m = sorter->transform;
        const zPoint3d64f n = found.planeNormal, p = mark.spareB;
        const z64f depth = sorter->distance - (m.r20 * p.x + m.r21 * p.y + m.r22 * p.z + m.tz);
        const z64f radius = mark.radius * sorter->scale.x * depth / sorter->scale.z, pixel = sorter->scale.x;
        std::printf(
            "\t%d\t%d\t%d\t%7.3f\t%7.3f\t%7.3f\t%7.3f\t\t%7.3f\t%7.3f\t\t%8.3f\t%8.3f\t%8.3f\t\t%7.4f\t%7."
            "4f\t%7.4f\n",
            number++, z32s(i), mark.identifier, mark.fitResidual, mark.spareC.z / pixel,
            mark.spareC.x / pixel, mark.spareC.y / pixel, radius, radius / sorter->markerRadius, p.x, p.y,
            p.z, m.r00 * n.x + m.r01 * n.y + m.r02 * n.z, m.r10 * n.x + m.r11 * n.y + m.r12 * n.z,
            m.r20 * n.x + m.r21 * n.y + m.r22 * n.z);
    }
    std::printf("\n");
}

}

zResult RvoMarkSort3d_Construct(RvoMarkSort3d** sorter, zAlloc* allocator) {
    return construct(sorter, allocator);
}

DEFINE_SETTER(RvoMarkSort3d, CameraIndex, z32s, camera);
DEFINE_SETTER(RvoMarkSort3d, CameraDistance, z64f, distance);
DEFINE_SETTER(RvoMarkSort3d, MarkerRadius, z64f, markerRadius);
DEFINE_SETTER(RvoMarkSort3d, ScreenOut, zBool, printsReport);
DEFINE_SETTER(RvoMarkSort3d, CameraScale, const zPoint3d64f*, scale);

zResult RvoMarkSort3d_SetYReversed(RvoMarkSort3d* sorter, zBool reversed) {
    CHECK(sorter);
    sorter->expectsReversed = sorter->isReversed = reversed != 0;
    return 1;
}

// A mirrored image of the target can look like the target from elsewhere, but with fewer marks. Flat targets
// that look alike in a mirror match both ways: then the image lies as expected.
zResult RvoMarkSort3d_Run(RvoMarkSort3d* sorter, zArrayList* targetMarks, zArrayList* cameraMarks) {
    CHECK(sorter);
    const Items<RvoMark> target = itemsOf<RvoMark>(targetMarks), marks = itemsOf<RvoMark>(cameraMarks);
    constexpr z64s mostMarks = 1000;
    sorter->hasTransform = false;
    if (target.count < fewestMarks || marks.count < fewestMarks) return 0;
    if (target.count > mostMarks || marks.count > mostMarks) return zFailure_BadArgument;

    Buffer<TargetMark> targets;
    Buffer<z32s> numbers; // of the valid marks
    TRY(targets.allocate(target.count));
    for (z64s i = 0; i < target.count; ++i) {
        target[i].validFlag = 1;
        target[i].runningIndex = -1;
        targets[i] = {{target[i].markX, target[i].markY, target[i].markZ}, target[i].planeNormal};
    }
    for (z64s i = 0; i < marks.count; ++i) {
        marks[i].identifier = -1;
        if (isSeen(sorter, marks[i])) TRY(numbers.append(z32s(i)));
    }

    const TargetView view = {sorter->distance, sorter->scale.z, sorter->scale.x};
    TargetPose best;
    Buffer<z32s> matches;
    sorter->isReversed = sorter->expectsReversed;
    sorter->tries = 0;
    for (const bool isReversed : {sorter->expectsReversed, !sorter->expectsReversed}) {
        if (best.count > 0 && best.count >= std::min(numbers.size(), targets.size())) break; // all match
        Buffer<SeenMark> seen;
        TRY(seen.allocate(numbers.size()));
        for (z64s i = 0; i < seen.size(); ++i) seen[i] = seenMark(sorter, marks[numbers[i]], isReversed);
        TargetPose pose;
        Buffer<z32s> found;
        TRY(findTargetPose(view, targets, seen, pose, found));
        ++sorter->tries;
        const bool isExpected = isReversed == sorter->expectsReversed;
        if (pose.count <= best.count || (!isExpected && pose.count < fewestToTurn)) continue;
        pose.isOnlyOne &= isExpected || pose.count >= best.count + TargetPose::sureLead;
        best = pose;
        matches = std::move(found);
        sorter->hasTransform = pose.isOnlyOne;
        sorter->isReversed = isReversed;
        sorter->transform = pose.transform;
    }
    for (z64s i = 0; i < numbers.size(); ++i) {
        RvoMark& mark = marks[numbers[i]];
        const SeenMark seen = seenMark(sorter, mark, sorter->isReversed);
        placeMark(sorter, seen, mark);
        if (sorter->hasTransform && matches[i] >= 0)
            writeMatch(sorter, view, seen, target[matches[i]], matches[i], mark, numbers[i]);
    }
    if (sorter->hasTransform && sorter->printsReport) printReport(sorter, best, target, marks);
    return 1;
}

DEFINE_GETTER(RvoMarkSort3d, HasTransform, zBool, hasTransform);
DEFINE_GETTER(RvoMarkSort3d, IsYReversed, zBool, isReversed);

RvoTransform3D RvoMarkSort3d_Transform(RvoMarkSort3d* sorter) {
    CHECK(sorter);
    return RvoGeomCommon_Matrix_T(sorter->transform);
}
