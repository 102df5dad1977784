#include "Calibration/Runs/CameraRemarks.h"

#include <cstdarg>

zResult CameraRemarks::add(z32s camera, RvoMessageKind kind, const char* format, ...) {
    Remark added = {kind, 1u << camera, ""};
    va_list values;
    va_start(values, format);
    const zResult status = zStrPrintfV(added.text, sizeof added.text, format, values);
    va_end(values);
    TRY(status);
    for (Remark& remark : remarks_)
        if (remark.kind == kind && zStrEquals(remark.text, added.text)) {
            remark.cameras |= added.cameras;
            return 1;
        }
    return remarks_.append(added);
}

// Messages hold so much behind the job's label. What doesn't fit whole has to wait until the user has mended
// the rest.
zResult CameraRemarks::tell(RvoGlobalParams* params) const {
    RvoMessageKind kind = RvoMessageKind_None;
    for (const Remark& remark : remarks_) kind = std::max(kind, remark.kind);
    if (kind == RvoMessageKind_None) return 1;
    zText256 message = "";
    const z64s room = z64s(sizeof message - sizeof "[  ]   ") - zStrLength(RvoGlobalParams_AppLabel(params));
    for (const Remark& remark : remarks_) {
        if (remark.kind != kind) continue;
        zText256 cameras = "";
        if (namesCameras_) {
            Buffer<z32s> numbers;
            for (z32s camera = 0; camera < 32; ++camera)
                if (remark.cameras >> camera & 1) TRY(numbers.append(camera + 1));
            printNumbers(cameras, "Camera", {numbers.data(), z64u(numbers.size())});
            TRY(zStrCat(cameras, sizeof cameras, ": "));
        }
        const bool isFirst = !message[0];
        if (!isFirst && zStrLength(message) + 1 + zStrLength(cameras) + zStrLength(remark.text) > room)
            continue;
        if (!isFirst) TRY(zStrCat(message, sizeof message, " "));
        TRY(zStrCat(message, sizeof message, cameras));
        TRY(zStrCat(message, sizeof message, remark.text));
    }
    return RvoGlobalParams_SetErrorMessage(params, kind, "%s", message);
}

void printNumbers(zText256& text, const char* word, std::span<const z32s> numbers) {
    constexpr z64u most = 12;
    zStrPrintf(text, sizeof text, "%s%s", word, numbers.size() > 1 ? "s" : "");
    zText64 next;
    for (const z32s& number : numbers.first(std::min(numbers.size(), most))) {
        zStrPrintf(next, sizeof next, &number == numbers.data() ? " %d" : ", %d", number);
        zStrCat(text, sizeof text, next);
    }
    if (numbers.size() <= most) return;
    zStrPrintf(next, sizeof next, " and %d more", z32s(numbers.size() - most));
    zStrCat(text, sizeof text, next);
}
