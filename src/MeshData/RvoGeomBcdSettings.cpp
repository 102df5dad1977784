/*
 * Resets a settings block to its struct's defaults, refusing null.
 */
#include "MeshData/RvoGeomBcdSettings.h"

#include "Platform/Class.h"

zResult RvoGeomBcd_DefaultSettings(RvoGeomBcdSettings* settings) {
    if (!settings) return zFailure_BadArgument;
    *settings = {};
    return 1;
}
