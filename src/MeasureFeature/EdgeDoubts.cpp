#include "MeasureFeature/EdgeDoubts.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureFeature/RvoElemFeature.x.h"

#include <algorithm>

std::array<RvoTransform3D, 2> errorsOf(const RvoElementItem& edge) {
    constexpr z64f ofPixel = 1 / 3.; // by which the middle of an edge is off
    const RvoTransform3D frame =     // x lies along the edge
        transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, positionOf(edge.block.Coordinate)) *
        aboutZ(edge.block.Coordinate.C * radiansPerDegree);
    const auto shift = [&](z64f along, z64f aside) {
        return frame * transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {along, aside, 0}) * rigidInverse(frame);
    };
    if (edge.doubt.rim > 0) return {shift(edge.doubt.rim, 0), shift(0, edge.doubt.rim)};
    return {shift(0, ofPixel * edge.doubt.pixel), frame * aboutZ(edge.doubt.turn) * rigidInverse(frame)};
}

z64f usualDoubt(Items<RvoElementItem*> items, bool isAngle) {
    z64f pixel = 0;
    for (const RvoElementItem* item : items) pixel = std::max(pixel, item->doubt.pixel);
    return isAngle ? 0.4 : pixel;
}

z64f bearableDoubt(const RvoElemFeature& feature, z64f usual) {
    const RvoElemFeatureParams& block = feature.block;
    if (!block.UseTolerance || !(block.TolMax > block.TolMin)) return usual;
    const z64f difference = block.Value - block.Nominal,
               room = std::min(std::abs(block.TolMax - difference), std::abs(difference - block.TolMin));
    return std::max(room, (block.TolMax - block.TolMin) / 10);
}

zResult tellOfDoubt(Items<RvoElementItem*> items, const char* result, z64f doubt, z64f bearable,
                    bool isAngle) {
    const RvoElementItem* worst = nullptr;
    for (const RvoElementItem* item : items)
        if (!worst || item->doubt.turn > worst->doubt.turn || item->doubt.rim > worst->doubt.rim)
            worst = item;
    if (!(doubt > bearable) || !worst || !worst->links.GlobalParams) return 1;
    const bool isRim = worst->doubt.rim > 0;
    if (!isRim && !(worst->doubt.turn > 0)) return 1;
    return RvoGlobalParams_SetErrorMessage(
        worst->links.GlobalParams, RvoMessageKind_Warning,
        isRim ? "\"%s\" may be off by %.2g%s: the rim of \"%s\" isn't seen clearly."
              : "\"%s\" may be off by %.2g%s: \"%s\" lies along the pixels.",
        result, doubt, isAngle ? " degrees" : " mm", worst->block.Label);
}
