// The lines that tools write for the host. They stay readable until the first line after the host's last
// look.
#include "InfoManage/Job/RvoGlobalParams.x.h"

#include "Platform/Class.h"
#include "Utilities/Files/RvoDateTime.h"

#include <cstdarg>

static Z_PRINTF(2, 3) zResult addLine(RvoGlobalParams* params, const char* format, ...) {
    zText256 line = "";
    va_list values;
    va_start(values, format);
    const zResult formatted = zStrPrintfV(line, sizeof line, format, values);
    va_end(values);
    TRY(formatted);
    z32s& isOpen = params->state.HasProtocol;
    if (!isOpen) TRY(zArrayList_Clear(params->ProtocolLines));
    TRY(zArrayList_Add(params->ProtocolLines, line));
    isOpen = 1;
    return 1;
}

zResult RvoGlobalParams_SetProtocolLine(RvoGlobalParams* params, z32s withTime, const char* text) {
    CHECK(params);
    if (!text) return zFailure_BadArgument;
    if (!withTime) return addLine(params, "%s", text);
    zText32 now;
    TRY(RvoGeomCommon_TimeNow(now, sizeof now));
    return addLine(params, "%s\t%s", now, text);
}

zResult RvoGlobalParams_SetProtocolTransform(RvoGlobalParams* params, const RvoTransform3D* transform) {
    CHECK(params);
    if (!transform) return zFailure_BadArgument;
    const RvoTransform3D& m = *transform;
    TRY(addLine(params, "\n\t%f\t%f\t%f\t%f", m.r00, m.r01, m.r02, m.tx));
    TRY(addLine(params, "\n\t%f\t%f\t%f\t%f", m.r10, m.r11, m.r12, m.ty));
    return addLine(params, "\n\t%f\t%f\t%f\t%f", m.r20, m.r21, m.r22, m.tz);
}

zResult RvoGlobalParams_SetProtocolCoordinate(RvoGlobalParams* params, const RvoCoordinate* coordinate) {
    CHECK(params);
    if (!coordinate) return zFailure_BadArgument;
    const RvoCoordinate& c = *coordinate;
    return addLine(params, "Coordinate:\t%f\t%f\t%f\t%f\t%f\t%f", c.X, c.Y, c.Z, c.A, c.B, c.C);
}

zResult RvoGlobalParams_SetProtocolPoint3d64f(RvoGlobalParams* params, const char* name,
                                              const zPoint3d64f* point) {
    CHECK(params);
    if (!name || !point) return zFailure_BadArgument;
    return addLine(params, "%s:\t%f\t%f\t%f", name, point->x, point->y, point->z);
}

zResult RvoGlobalParams_SetProtocolToolRegion(RvoGlobalParams* params, const z64f* region) {
    CHECK(params);
    if (!region) return zFailure_BadArgument;
    return addLine(params, "Region:\t%f\t%f\t%f\t%f\t%f\t%f\t%f", region[0], region[1], region[2], region[3],
                   region[4], region[5], region[6]);
}

zArrayList* RvoGlobalParams_GetProtocolLines(RvoGlobalParams* params) {
    CHECK(params);
    params->state.HasProtocol = 0;
    return params->ProtocolLines;
}

zResult RvoGlobalParams_ClearProtocol(RvoGlobalParams* params) {
    CHECK(params);
    params->state.HasProtocol = 0;
    return 1;
}
