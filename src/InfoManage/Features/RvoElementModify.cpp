#include "InfoManage/Features/RvoElementModify.h"

#include "ElementTree/RVOElement.h"
#include "Platform/Class.h"

zResult RvoElementApp_RenameDefination(RvoElement* element, void*, void*) {
    return RvoElement_SetNewMeasureOrder(element);
}

zResult RvoElementApp_AddFeature(RvoElement*, void*, void*, void*) { return 1; }
zResult RvoElementApp_DeleteFeature(RvoElement*, void*) { return 1; }
zResult RvoElementApp_RenameFeature(RvoElement*, void*, void*) { return 1; }
