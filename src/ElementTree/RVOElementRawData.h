// Recorded raw data of sensors, and the factory calibrations of sensors, as a job uses them.
#pragma once

#include "ElementTree/RVOElement.h"
#include "InputManage/RVOElemRawDataFiles.h"

SXL_API zResult RvoElement_SetApplicationDir(RvoElement* element, const char* folder);
// The folder of the data sets, which are listed. Indexes of an earlier list aren't valid any more.
SXL_API zResult RvoElement_SetLocalApplicationDir(RvoElement* element, const char* folder);

// ---- data sets. Before they are listed there are none, and what uses one does nothing and returns 1.

SXL_API z32s RvoElement_RawDataSetCount(RvoElement* element);
SXL_API const char* RvoElement_RawDataName(RvoElement* element, z32s index);
SXL_API z32s RvoElement_RawDataSensorCount(RvoElement* element, z32s index);
SXL_API z32s RvoElement_RawDataSensorModel(RvoElement* element, z32s index);

SXL_API zResult RvoElement_LoadRawDataSet(RvoElement* element, z32s index); // sensors and replay data
SXL_API zResult RvoElement_LoadYnDataSet(RvoElement* element, const char* folder, RvoRawDataSet dataSet);
SXL_API zArray1* RvoElement_ReplayData(RvoElement* element); // z8u, or null; stays the element's
SXL_API zResult RvoElement_ClearReplayData(RvoElement* element);
SXL_API zResult RvoElement_StoreRawSensorConfig(RvoElement* element, z32s index); // for the emulator
SXL_API zResult RvoElement_LoadRawSensorConfig(RvoElement* element, z32s index);  // does nothing
SXL_API zResult RvoElement_RawDataLookupTable(RvoElement* element, z32s index, z32s sensor); // as maps

// ---- factory calibrations

SXL_API zResult RvoElement_RegisterSensor(RvoElement* element, z32s index);     // a data set's, in the pool
SXL_API zArrayList* RvoElement_CreateCalibrationPoolIndex(RvoElement* element); // of RvoCalIndexEntry
// The block of an entry, or null. Both stay the element's. `status` is below 1 when it couldn't be loaded.
SXL_API zArray1* RvoElement_CalibrationParams(RvoElement* element, z32s* status, z32s index);
// Writes a sensor's calibration in the pool to a file. Sensors of series 2 and 3 have one.
SXL_API zResult RvoElement_ExportCalibrationFile(RvoElement* element, const char* path, z32s model,
                                                 z32s serial);
SXL_API zResult RvoElement_LoadQcCalibFile(RvoElement* element, const char* path);
