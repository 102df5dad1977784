// The name and folder of a template file, for hosts.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoElementTemplateFile);

SXL_API zResult RvoElementTemplateFile_Construct(RvoElementTemplateFile** file, zAlloc* allocator);
// Hosts still call these two. They do nothing.
SXL_API zResult RvoElementTemplateFile_LoadSurfaceCorner(RvoElementTemplateFile* file, void* corner);
SXL_API zResult RvoElementTemplateFile_SaveSurfaceCorner(RvoElementTemplateFile* file, void* corner);
