// The twenty slots in which a customer's jobs are stored, as files in a folder that is always the same. A job
// goes into a slot with RvoGlobalParams_SetApplicationNumber and RvoElement_StoreJobFile, or
// RvoElement_StoreJobFileOnly when nothing has been measured on a mesh.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;

SXL_CLASS(RvoBcdJobFiles);

SXL_API zResult RvoBcdJobFiles_Construct(RvoBcdJobFiles** jobs, zAlloc* allocator);
// Reads the slots once. The number of jobs that it found; 0 from the second call on.
SXL_API z32s RvoBcdJobFiles_LoadAllJobsInfo(RvoBcdJobFiles* jobs);
// The label of the job in a slot; `exists` is 0 when there is none.
SXL_API const char* RvoBcdJobFiles_AppName(RvoBcdJobFiles* jobs, z32s* exists, z32s slot);
// Takes the job into the element in place of its own; the slot's mesh becomes the template. 0 without a file.
SXL_API zResult RvoBcdJobFiles_LoadJob(RvoBcdJobFiles* jobs, RvoElement* element, z32s slot);
