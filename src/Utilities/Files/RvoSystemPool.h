// The calibration pool: a file of computed sensor calibrations, so that each sensor's is computed only once.
// A sensor that was calibrated anew has several, and the last one counts.
//
// A block holds the sensor's model number at byte 4 and its serial number at byte 8; the rest is the sensor's
// own. The first digit of a model number is its series; only sensors of series 2 and 3 have blocks.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoSystemPool);

// Where the blocks of both series hold the text that tells when a sensor was calibrated.
constexpr z64s timeStampInSeries2 = 1156, timeStampInSeries3 = 15344;

SXL_API zResult RvoSystemPool_Construct(RvoSystemPool** pool, zAlloc* allocator);
// Binds the pool to a file. A file that is missing or no pool file is made anew.
SXL_API zResult RvoSystemPool_SetFileName(RvoSystemPool* pool, const char* path);

// Looks for a sensor's block, or, unless `serialOnly`, for any of the same model. 1 when found, else 0 or a
// failure. `parameters` may be null; it receives an array of z8u that belongs to the caller.
SXL_API zResult RvoSystemPool_FindSensorCalibration(RvoSystemPool* pool, zArray1** parameters,
                                                    z32s modelNumber, z32s serialNumber, zBool serialOnly);
// Adds a block unless the sensor's last one has the same time stamp. 1 when it is in the pool now, 0 for a
// sensor of another series.
SXL_API zResult RvoSystemPool_AddSensorCalibration(RvoSystemPool* pool, zArray1* block, z32s modelNumber);

// An index of the file for the host, and the blocks that it names.
SXL_API zResult RvoSystemPool_FillIndexArray(RvoSystemPool* pool);
SXL_API zArrayList* RvoSystemPool_IndexArray(RvoSystemPool* pool); // of RvoCalIndexEntry; the pool's own
// Loads the block of an entry and returns its sensor model; below 1 when nothing was loaded.
SXL_API z32s RvoSystemPool_LoadItems(RvoSystemPool* pool, z32s index);
SXL_API zArray1* RvoSystemPool_CalibrationParams(RvoSystemPool* pool); // what was loaded last; the pool's own
