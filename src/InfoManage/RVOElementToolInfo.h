// The way of a value between a definition, which the host sees, and the setting that it stands for.
#pragma once

#include "ElementTree/RVOElement.h"

// Writes a changed definition into the job. Does nothing while the job's settings are marked as updated.
SXL_API zResult RvoElement_UpdateDefineValue(RvoElement* element, RvoElemDefine* definition);
// Of the settings of items: into the item, and back.
SXL_API zResult RvoElement_SetElementItemValue(RvoElementItem* item, RvoElemDefine* definition,
                                               RvoGlobalParams* params);
SXL_API zResult RvoElement_GetElementItemValue(RvoElementItem* item, RvoElemDefine* definition);
