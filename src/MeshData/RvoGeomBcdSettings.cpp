#include "MeshData/RvoGeomBcdSettings.h"

zResult RvoGeomBcd_DefaultSettings(RvoGeomBcdSettings* settings) {
    if (!settings) return zFailure_BadArgument;
    *settings = {};
    return 1;
}
