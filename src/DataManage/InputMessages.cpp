// What the user is told of scans that can't be taken.
#include "DataManage/RVOElementSurfaceData.x.h"

#include "InfoManage/Job/JobMessages.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "Platform/Class.h"

zResult refuse(RVOElementSurfaceData* surface, z32s kind, const char* text) {
    RvoGlobalParams_SetErrorMessage(surface->GlobalParams, kind, "%s", text);
    return zFailure_NoInput;
}
zResult refuseInput(RVOElementSurfaceData* surface) {
    return refuse(surface, RvoMessageKind_Error, jobMessage::wrongInput);
}
zResult refuseEmptyInput(RVOElementSurfaceData* surface) {
    return surface->Refusal ? refuse(surface, RvoMessageKind_Error, surface->Refusal)
                            : refuse(surface, RvoMessageKind_Warning, jobMessage::emptyInput);
}

zResult tellOfBlindSensors(RVOElementSurfaceData* surface, const Buffer<z32s>& sensors) {
    if (sensors.empty() || !surface->GlobalParams) return 1;
    zText256 numbers = "";
    for (const z32s sensor : sensors) {
        zText64 number;
        TRY(zStrPrintf(number, sizeof number, "%s%d", *numbers ? ", " : "", sensor + 1));
        TRY(zStrCat(numbers, sizeof numbers, number));
    }
    return RvoGlobalParams_SetErrorMessage(
        surface->GlobalParams, RvoMessageKind_Warning,
        "Sensor%s %s %s no usable input data: the others alone were taken.", sensors.size() > 1 ? "s" : "",
        numbers, sensors.size() > 1 ? "have" : "has");
}

zResult endWithoutInput(RVOElementSurfaceData* surface, RvoElementItem* item, const char* reason) {
    const zResult status = reason ? refuse(surface, RvoMessageKind_Error, reason) : refuseEmptyInput(surface);
    if (!item) return status;
    TRY(RvoElementItem_SetMeasureStatus(item, 0));
    return RvoElementItem_SetProcessStatus(item, 1);
}
