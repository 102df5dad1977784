// Files that a job loads.
#pragma once

#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"

// Calls load(). When that fails without a message of its own, the user is told which file it was.
template <class Load> zResult loadFile(RvoElement* element, const char* path, Load&& load) {
    const RvoUserMessage& message = element->GlobalParams->message;
    const z32u messages = message.Count;
    const zResult status = load();
    if (status != 1 && message.Count == messages)
        tellOfFile(element, RvoMessageKind_Warning, fileNotLoaded, path);
    return status;
}
