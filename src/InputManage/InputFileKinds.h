// What the list of input files and the list of input folders have in common.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "InputManage/RVOElementInputFiles.h"
#include "Platform/Class.h"

// A type of file and what its extensions are.
struct InputFileKind {
    RvoInputFileType type;
    const char* extensions[2];
    z32s dataType; // RvoInputDataType; 0 says nothing about the data
};
constexpr z32s inputFileTypes = 17; // each is a bit

// Finds the kind by the extension, in any case, among the types with these flags. Null when there is none.
const InputFileKind* findInputFileKind(const char* name, z32s types);
// How many files of a type there are. Anything but a single flag stands for all files.
z32s countOfType(const z32s (&counts)[inputFileTypes], z32s total, z32s type);
void countFile(z32s (&counts)[inputFileTypes], const InputFileKind& kind);

// For lists of zText64: names are cut to 63 characters.
zResult addShortName(zArrayList* list, const char* name);
const char* shortName(const zArrayList* list, z32s index); // or null

// 0 when the file holds no image. Without surface data there are none of TIFF files.
zResult readInputImage(Owned<zImage>& image, const char* path, RvoGlobalParams* params,
                       RVOElementSurfaceData* surface);

// A job that imports surfaces has one output that suits the input. This switches it on and all others off,
// but for the switches that are the host's. 0 stands for no output.
zResult selectImportOutput(RvoGlobalParams* params, z32s output);
