#include "Polygonizing/Unwrapping/PartReports.h"

#include "Polygonizing/RoundParts/UnrolledOutputs.h"

bool isAskedFor(RvoGlobalParams* params, PartReport report) {
    return (RvoGlobalParams_JobID(params) & z32s(report)) != 0;
}

void printAlignment(const CalibrationReport& console, z32s run, const RvoCoordinate& pose, z64f shift,
                    const PartMark (&marks)[2], const PartMark (&expected)[2]) {
    constexpr z64f unknown = std::numeric_limits<z64f>::quiet_NaN();
    z64f heights[2], off[2];
    for (z32s i = 0; i < 2; ++i) {
        heights[i] = marks[i].isFound ? marks[i].height : unknown;
        off[i] = expected[i].isFound ? heights[i] - expected[i].height : unknown;
    }
    console.print("%d\tAlignment:\t%7.3f\t%7.3f\t%7.3f\t%7.2f\t%7.2f\t%7.2f\t\t%7.3f\t%7.3f\t%7.3f\t\t%7.3f\t"
                  "%7.3f\t%7.3f\n",
                  run, pose.X, pose.Y, pose.Z, pose.A, pose.B, pose.C, shift, heights[0], heights[1], shift,
                  off[0], off[1]);
}

zResult outputRadiiForDebugging(const PartMap& part) {
    constexpr z32s slot = 1;
    if (!isAskedFor(RVOElementSurfaceData_GlobalParams(part.surface), PartReport::Maps)) return 1;
    return outputRadii(part.surface, slot, part.map, {part.angleStep(), part.spacing.y, part.spacing.z},
                       {0, part.heightOf(0), 0});
}
