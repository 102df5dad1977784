#include "InfoManage/Job/JobKey.h"

#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "Platform/zThread.h"
#include "Utilities/SeededRandom.h"

z64s jobKeyToRead(const RvoGlobalParams* params) { return params ? params->key : 0; }

// Programs that start at the same moment have their objects at different places.
z64s jobKeyToWrite(RvoGlobalParams* params) {
    if (!params) return 0;
    if (params->key == 0 || params->isKeyLoaded) {
        const z64u place = reinterpret_cast<z64u>(params) ^ zTimer_Now() << 20;
        params->key = z64s(randomBits(z64u(zDateTime_Now()), place) | 1);
        params->isKeyLoaded = false;
    }
    return params->key;
}

void setLoadedJobKey(RvoGlobalParams* params, z64s key) {
    params->key = key;
    params->isKeyLoaded = true;
}
