#include "SurfaceGeometry/PartMemory.h"

#include "Platform/ObjectCopy.h"

#include <algorithm>
#include <cmath>

zResult PartMemory::load(const RvoElementItem& item) {
    const ContainerItems kept = itemsInside(item.ReferenceProfileData);
    if (kept.kind != RvoProfileContainer_Array1 || kept.itemSize != sizeof(z64f) || kept.count % numbers != 0)
        return 1;
    TRY(seen_.allocate(kept.count / numbers));
    return zMemCopy(seen_.data(), kept.data, z64u(kept.count) * sizeof(z64f));
}

zResult PartMemory::store(RvoElementItem& item) const {
    if (seen_.empty()) return 1;
    Owned<zArray1> kept;
    const z64s count = std::min(seen_.size(), most);
    TRY(makeArray<z64f>(kept, count * numbers));
    TRY(zMemCopy(zArray_Data(kept), seen_.end() - count, z64u(count) * sizeof(Seen)));
    item.ReferenceProfileData.reset(asObject(kept.release()));
    return 1;
}

zResult PartMemory::recognise(const PartForm& form, zPoint64f place, z64f pixel, bool& isKnown) {
    constexpr z64f moved = 2; // pixels
    isKnown = false;
    for (Seen& seen : seen_)
        if (form.isLike(seen.form, pixel)) {
            if (std::hypot(seen.x - place.x, seen.y - place.y) > moved * pixel) seen.isKnown = 1;
            isKnown = seen.isKnown > 0;
            return 1;
        }
    return seen_.append({form, place.x, place.y, 0});
}
