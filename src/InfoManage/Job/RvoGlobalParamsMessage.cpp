// The last message for the user.
#include "InfoManage/Job/RvoGlobalParams.x.h"

#include "Platform/Class.h"
#include "Platform/zFile.h"

#include <cstdarg>

// ---- the message

zResult RvoGlobalParams_SetErrorMessage(RvoGlobalParams* params, z32s kind, const char* format, ...) {
    CHECK(params);
    RvoUserMessage& message = params->message;
    va_list values;
    va_start(values, format);
    const bool formatted = zString_Setvf(message.ErrorMessageString, format, values) == 1;
    va_end(values);
    zStrPrintf(message.ErrorMessage, sizeof message.ErrorMessage, "[ %s ]   %s", params->block.AppLabel,
               formatted ? zString_Text(message.ErrorMessageString) : format);
    message.ErrorMessageKind = kind;
    ++message.Count;
    if (params->block.UseDebugMode == printingDebugMode) zConsole_Printf("%s\n", message.ErrorMessage);
    return 1;
}

z32s RvoGlobalParams_HasErrorMessage(RvoGlobalParams* params) {
    CHECK(params);
    return params->message.ErrorMessageKind;
}

const char* RvoGlobalParams_ErrorMessage(RvoGlobalParams* params) {
    CHECK(params);
    return params->message.ErrorMessage;
}

zResult RvoGlobalParams_ResetErrorMessage(RvoGlobalParams* params) {
    CHECK(params);
    params->message.ErrorMessage[0] = 0;
    params->message.ErrorMessageKind = 0;
    return 1;
}
