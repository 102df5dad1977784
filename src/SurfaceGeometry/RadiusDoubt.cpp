#include "SurfaceGeometry/RadiusDoubt.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"

zResult tellOfDoubt(const RvoElementItem* item, z64f radius, z64f doubt, bool& isRefused) {
    constexpr z64f small = 0.003, most = 0.01; // of the radius
    const z64f share = doubt / radius;
    isRefused = share > most;
    RvoGlobalParams* const params = item->links.GlobalParams;
    if (!(share > small) || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        isRefused ? "\"%s\" was not measured: it isn't round, and only one side of it is seen. Its diameter "
                    "could be off by %.2g mm."
                  : "The diameter of \"%s\", which isn't round and is seen from one side, may be off by "
                    "%.2g mm.",
        item->block.Label, 2 * doubt);
}
