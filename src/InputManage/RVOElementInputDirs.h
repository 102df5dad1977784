// A list of folders with files that belong together, such as the images of one measurement.
#pragma once

#include "InputManage/RVOElementInputFiles.h"
#include "Platform/zImage.h"

SXL_CLASS(RVOElementInputDirs);

SXL_API zResult RVOElementInputDirs_Construct(RVOElementInputDirs** folders, zAlloc* allocator);
// Takes the settings, not the folders and the selection, and looks which folders its own data folder holds.
SXL_API zResult RVOElementInputDirs_Assign(RVOElementInputDirs* folders, RVOElementInputDirs* source);
SXL_API zResult RVOElementInputDirs_SetGlobalParams(RVOElementInputDirs* folders, RvoGlobalParams* params);
SXL_API zResult RVOElementInputDirs_SetSurface(RVOElementInputDirs* folders, RVOElementSurfaceData* surface);
SXL_API zResult RVOElementInputDirs_SetElementMapIO(RVOElementInputDirs* folders, RvoElementMapIO* store);
SXL_API zResult RVOElementInputDirs_SetDataPath(RVOElementInputDirs* folders, const char* path);
// Flags of RvoInputFileType. Files of obj, bcd, stl, pcd, csv, txt, xml and pro aren't listed.
SXL_API zResult RVOElementInputDirs_SetInputFileType(RVOElementInputDirs* folders, z32s types);

SXL_API zResult RVOElementInputDirs_Setup(RVOElementInputDirs* folders); // looks which folders there are
SXL_API z32s RVOElementInputDirs_DirCount(RVOElementInputDirs* folders);
SXL_API const char* RVOElementInputDirs_DirName(RVOElementInputDirs* folders, z32s index); // or null
SXL_API zArrayList* RVOElementInputDirs_DirNameList(RVOElementInputDirs* folders);         // zText64

// The selected folder. Its files are listed again when it is selected, or updated; when their count isn't the
// previous one, the job's settings are marked as updated.
SXL_API z32s RVOElementInputDirs_CurrentDirIndex(RVOElementInputDirs* folders);
SXL_API zResult RVOElementInputDirs_SetCurrentDirIndex(RVOElementInputDirs* folders, z32s index);
SXL_API zResult RVOElementInputDirs_UpdateFileList(RVOElementInputDirs* folders, z32s previousCount);
SXL_API z32s RVOElementInputDirs_CurrentFileCount(RVOElementInputDirs* folders, z32s type); // 0: of all types
// Switches the job's outputs on that suit the folder.
SXL_API zResult RVOElementInputDirs_SetOutputSufaceType(RVOElementInputDirs* folders);

// ---- images of the selected folder

// 1 when the file was read, or is of a type without an image. The image becomes the output image of camera 0,
// which has none after a failure. With `keep`, or without surface data, it stays here until the next one.
SXL_API z32s RVOElementInputDirs_ReadImgage(RVOElementInputDirs* folders, z32s index, z32s keep);
SXL_API zImage* RVOElementInputDirs_Imgage(RVOElementInputDirs* folders);       // or null; stays the list's
SXL_API const char* RVOElementInputDirs_PathName(RVOElementInputDirs* folders); // of the file read last
// Gives the job's outputs what they ask for: all images of the folder, or the one of the frame index, which
// moves on.
SXL_API zResult RVOElementInputDirs_ReadArrayedImgages(RVOElementInputDirs* folders);
