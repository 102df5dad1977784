// How far off results are that rest on edges and on the rims of circles. A sharp edge is seen in whole
// pixels: while it crosses only few rows or columns, it hardly tells how it runs, and what lies far from its
// middle is off by more than a pixel.
#pragma once

#include "MeasureFeature/ItemPlaces.h"
#include "MeasureFeature/RvoElemFeature.h"

#include <array>

// What moves an edge by as much as it may be off: aside, and turned about its middle. Circles: both ways.
std::array<RvoTransform3D, 2> errorsOf(const RvoElementItem& edge);

// `places` are those of the items, and changeNow() says by how much the result that follows from them differs
// from the one that is given.
template <class ChangeNow>
z64f doubtOf(Items<RvoElementItem*> items, bool inCommonFrame, RvoCoordinate* places, ChangeNow&& changeNow) {
    z64f squares = 0;
    for (z64s i = 0; i < items.count; ++i) {
        if (!(items[i]->doubt.pixel > 0 || items[i]->doubt.rim > 0)) continue;
        const RvoCoordinate place = places[i];
        for (const RvoTransform3D& error : errorsOf(*items[i])) {
            z64f most = 0;
            for (const RvoTransform3D& move :
                 {error, rigidInverse(error)}) { // angles turn back at 90 degrees
                places[i] = placeOf(*items[i], inCommonFrame, &move);
                most = std::max<z64f>(most, std::abs(changeNow()));
            }
            squares += most * most;
        }
        places[i] = place;
    }
    return std::sqrt(squares);
}

// What users expect of pixels: one of the largest, or 0.4 degrees. Circles are doubtful only beyond that.
z64f usualDoubt(Items<RvoElementItem*> items, bool isAngle);
// By how much a feature may be off before it matters. With a tolerance, that is what turns good into bad or
// bad into good, and more than a tenth of the tolerance. Otherwise it is the usual doubt.
z64f bearableDoubt(const RvoElemFeature& feature, z64f usual);

// A message, if a result may be off by more than is bearable.
zResult tellOfDoubt(Items<RvoElementItem*> items, const char* result, z64f doubt, z64f bearable,
                    bool isAngle);
