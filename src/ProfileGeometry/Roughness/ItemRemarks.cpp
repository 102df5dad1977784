#include "ProfileGeometry/Roughness/ItemRemarks.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <cstdarg>

zResult ItemRemarks::add(const char* format, ...) {
    zText256 remark = "";
    va_list values;
    va_start(values, format);
    const zResult status = zStrPrintfV(remark, sizeof remark, format, values);
    va_end(values);
    TRY(status);
    if (!text_[0]) return zStrCopy(text_, sizeof text_, remark);
    if (!hasRoomFor(zStrLength(remark))) return 1;
    TRY(zStrCat(text_, sizeof text_, " It "));
    return zStrCat(text_, sizeof text_, remark);
}

bool ItemRemarks::hasRoomFor(z64s length) const {
    if (!text_[0]) return true;
    const z64s room = z64s(sizeof text_ - sizeof "[  ]   \"\"  It ") -
                      zStrLength(RvoElementItem_Label(item_)) -
                      zStrLength(RvoGlobalParams_AppLabel(RvoElementItem_GlobalParams(item_)));
    return zStrLength(text_) + length <= room;
}

zResult ItemRemarks::tell() const {
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(item_);
    if (!text_[0] || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning, "\"%s\" %s",
                                           RvoElementItem_Label(item_), text_);
}
