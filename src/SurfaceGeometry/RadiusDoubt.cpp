#include "SurfaceGeometry/RadiusDoubt.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"

zResult tellOfDoubt(const RvoElementItem* item, z64f radius, z64f doubt, bool& isRefused) {
    constexpr z64f small = 0.003, most = 0.01; // of the radius
    const z64f share = doubt / radius;
    isRefused = share > most;
    if (!(share > small)) return 1;
    return warn(
        item,
        isRefused ? "\"%s\" was not measured: it isn't round, and only one side of it is seen. Its diameter "
                    "could be off by %.2g mm."
                  : "\"%s\" isn't round and is seen from one side: its diameter may be off by %.2g mm.",
        2 * doubt);
}
