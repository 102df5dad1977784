// A list of files that a job can read.
#pragma once

#include "Platform/Class.h"

struct RvoSimulator;

SXL_CLASS(RVOElementInputFiles);

SXL_API zResult RVOElementInputFiles_Assign(RVOElementInputFiles* files, RVOElementInputFiles* source);
// A list that reads from a simulator stops doing so with null.
SXL_API zResult RVOElementInputFiles_SetSimulator(RVOElementInputFiles* files, RvoSimulator* simulator);

SXL_API zResult RVOElementInputFiles_Setup(RVOElementInputFiles* files); // looks what the folder holds
// Of a type: one of the flags of RvoInputFileType, or 0 for all.
SXL_API z32s RVOElementInputFiles_FileCount(RVOElementInputFiles* files, z32s type);
SXL_API const char* RVOElementInputFiles_FileName(RVOElementInputFiles* files, z32s index); // or null
SXL_API z32s RVOElementInputFiles_GetCurrentFileIndex(RVOElementInputFiles* files,
                                                      const char* path); // -1: not listed

// ---- the selected file. There is none when its type is 0.

enum RvoInputFileType : z32s { RvoInputFileType_Csv = 0x40, RvoInputFileType_Txt = 0x80 };

SXL_API z32s RVOElementInputFiles_FileType(RVOElementInputFiles* files);
SXL_API z32s RVOElementInputFiles_CurrentFileIndex(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_SetCurrentFileIndex(RVOElementInputFiles* files,
                                                         z32s index); // starts at frame 0
SXL_API const char* RVOElementInputFiles_PathName(RVOElementInputFiles* files);
SXL_API zBool RVOElementInputFiles_PathNameExists(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_SetCurrentFrameNumber(RVOElementInputFiles* files, z32s frame);
// Switches the job's outputs on that suit the file.
SXL_API zResult RVOElementInputFiles_UpdateOutputSwitches(RVOElementInputFiles* files);

// ---- how it is read

SXL_API z64f RVOElementInputFiles_ReferenceDistance(RVOElementInputFiles* files); // millimetres in a unit
SXL_API zResult RVOElementInputFiles_SetReferenceDistance(RVOElementInputFiles* files, z64f distance);
SXL_API z32s RVOElementInputFiles_PerformInvers(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_SetPerformInvers(RVOElementInputFiles* files, z32s on);
