#pragma once

#include "Library.h"
#include "Utilities/Geometry/RvoMark.h"

#include <vector>

inline Owned<zArrayList> marksAt(const std::vector<zPoint3d64f>& points) {
    Owned<zArrayList> marks;
    EXPECT_EQ(makeList<RvoMark>(marks), 1);
    for (const zPoint3d64f& p : points) {
        const RvoMark mark{.markX = p.x, .markY = p.y, .markZ = p.z};
        EXPECT_EQ(zArrayList_Add(marks, &mark), 1);
    }
    return marks;
}
