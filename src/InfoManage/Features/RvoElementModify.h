// The host's calls to change the features of a job.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;

// Sorts the features by the element's measure order table.
SXL_API zResult RvoElementApp_RenameDefination(RvoElement* element, void*, void*);
// These have no effect.
SXL_API zResult RvoElementApp_AddFeature(RvoElement* element, void*, void*, void*);
SXL_API zResult RvoElementApp_DeleteFeature(RvoElement* element, void*);
SXL_API zResult RvoElementApp_RenameFeature(RvoElement* element, void*, void*);
