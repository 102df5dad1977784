// A measurement job: the object that a host works with.
#pragma once

#include "Platform/Class.h"

struct RvoElemDefine;
struct RvoElementItem;
struct RvoElementMapIO;
struct RvoGlobalParams;
struct RvoSensorConfig;

SXL_CLASS(RvoElement);

SXL_API RvoElementMapIO* RvoElement_ElementMapIO(RvoElement* element);
SXL_API RvoGlobalParams* RvoElement_GlobalParams(RvoElement* element);
SXL_API RvoSensorConfig* RvoElement_SensorConfig(RvoElement* element); // made when there is none
// An item is about to be destroyed: drops it as the main transform item and as the surface data's.
SXL_API zResult RvoElement_ForgetItem(RvoElement* element, RvoElementItem* item);
SXL_API zArray1* RvoElement_MeasureOrderTable(RvoElement* element); // of z16s, one for a feature; may be null

// Writes a definition's value into its item.
SXL_API zResult RvoElement_SetElementItemValue(RvoElementItem* item, RvoElemDefine* definition,
                                               RvoGlobalParams* params);
