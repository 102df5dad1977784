// The files of a folder that a job can read, and the reading of the selected one into its surface data.
//
// Meshes become the mesh of the surface data, images the output image of camera 0. Height maps, point clouds
// and profiles go to the first output slot that takes them; all but those of data trees are also the input of
// sensor 0, which refers to maps that the list owns.
#pragma once

#include "InfoManage/Job/JobChoices.h"
#include "Platform/Declare.h"

struct RvoElementMapIO;
struct RvoGlobalParams;
struct RVOElementSurfaceData;
struct RvoSimulator;

SXL_CLASS(RVOElementInputFiles);

SXL_API zResult RVOElementInputFiles_Construct(RVOElementInputFiles** files, zAlloc* allocator);
// Takes the settings, not the folder and the selection, and looks what its own folder holds.
SXL_API zResult RVOElementInputFiles_Assign(RVOElementInputFiles* files, RVOElementInputFiles* source);

// ---- links

SXL_API zResult RVOElementInputFiles_SetGlobalParams(RVOElementInputFiles* files, RvoGlobalParams* params);
SXL_API zResult RVOElementInputFiles_SetElementMapIO(RVOElementInputFiles* files, RvoElementMapIO* store);
// A list that reads for a simulator stops doing so with null.
SXL_API zResult RVOElementInputFiles_SetSimulator(RVOElementInputFiles* files, RvoSimulator* simulator);

// ---- what the folder holds

SXL_API zResult RVOElementInputFiles_SetDataPath(RVOElementInputFiles* files, const char* folder);
SXL_API zResult RVOElementInputFiles_SetInputFileType(RVOElementInputFiles* files,
                                                      z32s types); // flags of those to list
// Lists the files, and tells the global parameters about calibration files and whether a stress test can run.
SXL_API zResult RVOElementInputFiles_Setup(RVOElementInputFiles* files);
// 0: as at the last Setup; 1: the same, but not as at the first one; 2: the number of files has changed.
SXL_API zResult RVOElementInputFiles_DirectoryChangeState(RVOElementInputFiles* files, z32s* state);
// Of a type: one of the flags of RvoInputFileType, or 0 for all.
SXL_API z32s RVOElementInputFiles_FileCount(RVOElementInputFiles* files, z32s type);
SXL_API const char* RVOElementInputFiles_FileName(RVOElementInputFiles* files, z32s index); // cut, or null
SXL_API zArrayList* RVOElementInputFiles_FileNameList(RVOElementInputFiles* files);         // zText64, cut
SXL_API z32s RVOElementInputFiles_GetCurrentFileIndex(RVOElementInputFiles* files,
                                                      const char* path); // -1: not listed

// ---- the selected file. There is none when its type is 0.

SXL_API z32s RVOElementInputFiles_FileType(RVOElementInputFiles* files);
SXL_API z32s RVOElementInputFiles_CurrentFileIndex(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_SetCurrentFileIndex(RVOElementInputFiles* files,
                                                         z32s index); // starts at frame 0
SXL_API zResult RVOElementInputFiles_SetNextFileIndex(RVOElementInputFiles* files);
// A file of the folder that needn't be listed. Keeps the index.
SXL_API zResult RVOElementInputFiles_SetCurrentFileName(RVOElementInputFiles* files, const char* name);
SXL_API const char* RVOElementInputFiles_PathName(RVOElementInputFiles* files);
SXL_API zBool RVOElementInputFiles_PathNameExists(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_SetCurrentFrameNumber(RVOElementInputFiles* files, z32s frame);
SXL_API z32s RVOElementInputFiles_MaxFrameCount(RVOElementInputFiles* files); // of the file read last
// Switches the job's outputs on that suit the file.
SXL_API zResult RVOElementInputFiles_UpdateOutputSwitches(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_CheckFileName(RVOElementInputFiles* files); // next one in a stress test

// ---- how it is read

SXL_API z64f RVOElementInputFiles_ReferenceDistance(RVOElementInputFiles* files); // millimetres in a unit
SXL_API zResult RVOElementInputFiles_SetReferenceDistance(RVOElementInputFiles* files, z64f distance);
SXL_API z32s RVOElementInputFiles_UseReference(RVOElementInputFiles* files); // the host may set the distance
SXL_API zResult RVOElementInputFiles_SetUseReference(RVOElementInputFiles* files, z32s on);
// A choice that is kept for the host: heights are read as they are.
SXL_API z32s RVOElementInputFiles_PerformInvers(RVOElementInputFiles* files);
SXL_API zResult RVOElementInputFiles_SetPerformInvers(RVOElementInputFiles* files, z32s on);
SXL_API z32s RVOElementInputFiles_UseInvers(RVOElementInputFiles* files); // the host has that choice
SXL_API zResult RVOElementInputFiles_SetUseInvers(RVOElementInputFiles* files, z32s on);
// Meshes are made ready for the simulator, if there is one, and don't get into the surface data.
SXL_API zResult RVOElementInputFiles_SetUseSimulator(RVOElementInputFiles* files, z32s on);
SXL_API zResult RVOElementInputFiles_SetFileIndexMode(RVOElementInputFiles* files, z32s mode);  // not read
SXL_API zResult RVOElementInputFiles_SetStressTestMode(RVOElementInputFiles* files, z32s mode); // not read

// ---- reading. 0 for a file that can't be read: the user is told, and the surface data stays as it was.

SXL_API zResult RVOElementInputFiles_Update(RVOElementInputFiles* files, RVOElementSurfaceData* surface);
// Withdraws the list's maps from the inputs of sensor 0. For those who destroy the list before the surface
// data.
SXL_API zResult RVOElementInputFiles_DetachInput(RVOElementInputFiles* files, RVOElementSurfaceData* surface);

// What the list still holds of the last file; it stays the list's. Null for maps that an output slot took.
SXL_API zResult RVOElementInputFiles_SetFramePC(RVOElementInputFiles* files, zArray2** points);
SXL_API zResult RVOElementInputFiles_SetIntensuity(RVOElementInputFiles* files, zArray2** intensity);
SXL_API zResult RVOElementInputFiles_SetScaleOffset(RVOElementInputFiles* files, zPoint3d64f* scale,
                                                    zPoint3d64f* offset);
