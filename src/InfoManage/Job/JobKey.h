// Jobs leave results in temporary files, from one run to the next. All jobs and programs on a machine give
// these the same names, so each file holds a key, and counts for the job that has the same one.
//
// The key is stored with the job: who loads it goes on with its files. As others may load it, too, it gets a
// new key when it writes files of its own.
#pragma once

#include "Platform/zBase.h"

struct RvoGlobalParams;

z64s jobKeyToRead(const RvoGlobalParams* params); // 0 while there are no files
z64s jobKeyToWrite(RvoGlobalParams* params);
void setLoadedJobKey(RvoGlobalParams* params, z64s key);
