// A list of folders with files that belong together.
#pragma once

#include "Platform/Class.h"

struct RVOElementSurfaceData;

SXL_CLASS(RVOElementInputDirs);

SXL_API zResult RVOElementInputDirs_Assign(RVOElementInputDirs* folders, RVOElementInputDirs* source);
SXL_API zResult RVOElementInputDirs_SetSurface(RVOElementInputDirs* folders, RVOElementSurfaceData* surface);

SXL_API zResult RVOElementInputDirs_Setup(RVOElementInputDirs* folders); // looks which folders there are
SXL_API z32s RVOElementInputDirs_DirCount(RVOElementInputDirs* folders);
SXL_API const char* RVOElementInputDirs_DirName(RVOElementInputDirs* folders, z32s index); // or null

// The selected folder. Its files are listed again when it is selected, or updated; when their count isn't the
// previous one, the job's settings are marked as updated.
SXL_API z32s RVOElementInputDirs_CurrentDirIndex(RVOElementInputDirs* folders);
SXL_API zResult RVOElementInputDirs_SetCurrentDirIndex(RVOElementInputDirs* folders, z32s index);
SXL_API zResult RVOElementInputDirs_UpdateFileList(RVOElementInputDirs* folders, z32s previousCount);
SXL_API z32s RVOElementInputDirs_CurrentFileCount(RVOElementInputDirs* folders, z32s type); // 0: of all types
