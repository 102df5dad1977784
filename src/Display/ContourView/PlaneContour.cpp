#include "Display/ContourView/PlaneContour.h"

#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "MeshData/RvoBcd2dContour.h"

#include <algorithm>

namespace {

constexpr z64s fewestSamples = 3;

// The numbers of segments begin at 0. Those of a damaged file may be anything.
zResult findSegments(Items<RvoProfilePoint> samples, Buffer<ContourSegment>& segments) {
    segments.clear();
    for (z64s i = 0; i < samples.count; ++i) {
        const z64s segment = samples[i].segment;
        if (segment < 0 || segment >= samples.count) continue;
        while (segments.size() <= segment) TRY(segments.append({}));
        ContourSegment& found = segments[segment];
        if (!found.exists()) found.first = z32s(i);
        found.last = z32s(i);
    }
    for (ContourSegment& segment : segments)
        segment.isClosed = segment.exists() && samples[segment.first].kind == RvoSectionPoint_Inner &&
                           samples[segment.last].kind == RvoSectionPoint_Inner;
    return 1;
}

}

zResult PlaneContour::read(RvoElementItem* contour, bool* isNew) {
    item = contour;
    samples = contour ? profilePointsOf(*contour) : Items<RvoProfilePoint>{};
    if (samples.count < fewestSamples || samples.count > 0x7fffffff) samples = {};
    // New samples may take the memory of old ones: a few of them tell the two apart.
    constexpr z64s probes = 64;
    Sign sign = {samples.data, samples.count};
    for (z64s i = 0; i < std::min(probes, samples.count); ++i) {
        const RvoProfilePoint& p = samples[i * samples.count / probes];
        sign.sum += z64f(i + 1) * (p.x + 3 * p.y) + p.segment;
    }
    *isNew = !(sign == sign_);
    sign_ = sign;
    return *isNew ? findSegments(samples, segments) : 1;
}
