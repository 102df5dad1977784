#include "Utilities/Files/RvoDebug.h"

#include "Platform/Class.h"
#include "Platform/zFile.h"
#include "Utilities/Files/RvoDateTime.h"
#include "Utilities/Files/RvoFileNames.h"

#include <cstdarg>

namespace {

constexpr const char* logFolder = DEBUG_FOLDER;
constexpr const char* logFile = DEBUG_FOLDER "RvoElementTool.Log";

}

zBool RvoDebug_TempLogPathExists() {
    return zDirectory_Exists(logFolder) || zDirectory_Create(logFolder) == 1;
}

zResult RvoDebug_ClearLog() {
    const Owned<zTextFile> file(zTextFile_Open(logFile, "wt"));
    return 1;
}

zResult RvoDebug_WriteLog(zBool withTime, const char* format, ...) {
    const Owned<zTextFile> file(zTextFile_Open(logFile, "at")); // closed again: a crash loses no line
    if (!file) return 1;
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    zStrPrintfV(text, sizeof text, format, arguments);
    va_end(arguments);
    if (withTime) {
        zText64 now;
        RvoGeomCommon_DateTimeNow(now, sizeof now);
        zTextFile_Printf(file, "%s\t%s\n", now, text);
    } else {
        zTextFile_Printf(file, "%s\n", text);
    }
    return 1;
}

zResult RvoDebug_WriteTransform3DLog(const RvoTransform3D* transform) {
    if (!transform) return 1;
    const RvoTransform3D& t = *transform;
    TRY(RvoDebug_WriteLog(0, "\n\t%f\t%f\t%f\t%f", t.r00, t.r01, t.r02, t.tx));
    TRY(RvoDebug_WriteLog(0, "\t%f\t%f\t%f\t%f", t.r10, t.r11, t.r12, t.ty));
    return RvoDebug_WriteLog(0, "\t%f\t%f\t%f\t%f\n", t.r20, t.r21, t.r22, t.tz);
}

zResult RvoDebug_WriteToolRegion(const RvoRegion3d* region) {
    if (!region) return 1;
    const zPoint3d64f &corner = region->corner, &size = region->size;
    TRY(RvoDebug_WriteLog(1, "Region"));
    TRY(RvoDebug_WriteLog(0, "\n\t%f\t%f\t%f", corner.x, corner.y, corner.z));
    return RvoDebug_WriteLog(0, "\t%f\t%f\t%f\t%f", size.x, size.y, size.z, region->C);
}

zResult RvoDebug_WriteCoordinate(const RvoCoordinate* coordinate) {
    if (!coordinate) return 1;
    const RvoCoordinate& c = *coordinate;
    return RvoDebug_WriteLog(0, "coordinate:\t%f\t%f\t%f\t%f\t%f\t%f\t%d", c.X, c.Y, c.Z, c.A, c.B, c.C,
                             z32s(c.Mode));
}

zResult RvoDebug_WritePoint3d64f(const zPoint3d64f* point) {
    return point ? RvoDebug_WriteLog(1, "position:\t%f\t%f\t%f", point->x, point->y, point->z) : 1;
}
