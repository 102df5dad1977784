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

bool PartMemory::Seen::isElsewhere(zPoint64f place) const {
    constexpr z64f least = 0.25;
    return std::hypot(x - place.x, y - place.y) > least * form.size;
}

zResult PartMemory::learn(const PartForm& form, zPoint64f place, z64f pixel) {
    Seen* const found = std::find_if(seen_.begin(), seen_.end(),
                                     [&](const Seen& seen) { return form.isLike(seen.form, pixel); });
    if (found == seen_.end()) return seen_.append({form, place.x, place.y, 0});
    if (found->isElsewhere(place)) found->hasMoved = 1;
    std::rotate(found, found + 1, seen_.end());
    return 1;
}

bool PartMemory::knows(const PartForm& form, zPoint64f place, z64f pixel) const {
    return std::any_of(seen_.begin(), seen_.end(), [&](const Seen& seen) {
        return form.isLike(seen.form, pixel) && (seen.hasMoved > 0 || seen.isElsewhere(place));
    });
}
