// The record codec's search for calibrations, for the pool.
#pragma once

#include "Utilities/RvoHuffmanCode.h"

// Like RvoHuffmanCode_FindIdMode, but from the file's position on, so that the search can go on behind a
// record.
zResult findNextCalibration(RvoHuffmanCode* codec, zFile* file, z32s identifier, z32s sensorId,
                            z32s sensorMode, zBool useId);
