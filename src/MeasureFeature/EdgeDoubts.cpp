#include "MeasureFeature/EdgeDoubts.h"

#include "InfoManage/Job/RvoGlobalParams.h"

std::array<RvoTransform3D, 2> errorsOf(const RvoElementItem& edge) {
    constexpr z64f ofPixel = 1 / 3.; // by which the middle of an edge is off
    const RvoTransform3D frame =     // x lies along the edge
        transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, positionOf(edge.block.Coordinate)) *
        aboutZ(edge.block.Coordinate.C * radiansPerDegree);
    const RvoTransform3D aside =
        transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, ofPixel * edge.doubt.pixel, 0});
    return {frame * aside * rigidInverse(frame), frame * aboutZ(edge.doubt.turn) * rigidInverse(frame)};
}

zResult tellOfDoubt(Items<RvoElementItem*> items, const char* result, z64f doubt, bool isAngle) {
    constexpr z64f usualAngle = 0.15; // degrees
    const RvoElementItem* worst = nullptr;
    z64f pixel = 0;
    for (const RvoElementItem* item : items) {
        pixel = std::max(pixel, item->doubt.pixel);
        if (!worst || item->doubt.turn > worst->doubt.turn) worst = item;
    }
    if (!(doubt > (isAngle ? usualAngle : pixel)) || !(pixel > 0) || !worst->links.GlobalParams) return 1;
    return RvoGlobalParams_SetErrorMessage(worst->links.GlobalParams, RvoMessageKind_Warning,
                                           "\"%s\" may be off by %.2g%s: \"%s\" lies along the pixels.",
                                           result, doubt, isAngle ? " degrees" : " mm", worst->block.Label);
}
