// Which parts a job has seen before.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"
#include "SurfaceGeometry/PartForm.h"

// Several parts that touch lie in another way on the next table. So what comes again by itself, and has moved
// since, is one part, wherever it lies. The same table once more tells nothing new: neither sensor nor table
// stands exactly where it did.
class PartMemory {
public:
    zResult load(const RvoElementItem& item);
    zResult store(RvoElementItem& item) const;

    // Distances and places count in mm.
    zResult learn(const PartForm& form, zPoint64f place, z64f pixel); // of what lies apart
    bool knows(const PartForm& form, zPoint64f place, z64f pixel) const;

private:
    struct Seen {
        PartForm form;
        z64f x, y, hasMoved;

        bool isElsewhere(zPoint64f place) const;
    };
    static constexpr z64s numbers = sizeof(Seen) / sizeof(z64f), most = 100;

    Buffer<Seen> seen_; // the last ones
};
