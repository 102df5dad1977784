// What tools work with on their way to a result, for whoever looks into them: files below c:/temp, in one
// debug mode only. A run doesn't depend on whether they can be written.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/JobChoices.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Files/RvoDebug.h"
#include "Utilities/Files/RvoFileNames.h"

inline bool writesIntermediateMaps(RvoGlobalParams* params) {
    return params && RvoGlobalParams_UseDebugMode(params) == RvoDebugMode_IntermediateMaps &&
           RvoDebug_TempLogPathExists();
}

// `code` is an RvoArrayValueCode.
inline void writeIntermediateMap(const char* name, z32s number, const zArray2* map, zPoint3d64f scale,
                                 z32s code) {
    zText256 path;
    if (zStrPrintf(path, sizeof path, DEBUG_FOLDER "%s_%d.omc", name, number) == 1)
        RvoSurfaceOmc_SaveArray2ToOmc(map, path, scale, code);
}
// Of an item's run.
inline void writeIntermediateMap(const char* name, RvoElementItem* item, const zArray2* map, z32s code) {
    if (writesIntermediateMaps(RvoElementItem_GlobalParams(item)))
        writeIntermediateMap(name, z16s(RvoElementItem_ID(item)), map, {1, 1, 1}, code);
}
