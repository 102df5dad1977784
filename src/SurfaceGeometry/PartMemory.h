// Which parts a job has seen before.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"
#include "SurfaceGeometry/PartForm.h"

// Several parts that touch lie in another way on the next table. So what comes again, and has moved or turned
// since, is one part. The same scan once more tells nothing new.
class PartMemory {
public:
    zResult load(const RvoElementItem& item);
    zResult store(RvoElementItem& item) const;

    // Distances and places count in mm.
    zResult recognise(const PartForm& form, zPoint64f place, z64f pixel, bool& isKnown);

private:
    struct Seen {
        PartForm form;
        z64f x, y, isKnown;
    };
    static constexpr z64s numbers = sizeof(Seen) / sizeof(z64f), most = 40; // the last ones

    Buffer<Seen> seen_;
};
