// Recorded raw data of sensors: each data set is a folder with the files of its sensors and a replay file.
//
// A data set is named by its index in the list. What works on one makes it the current one of the global
// parameters and gives its sensors' models and poses to the sensor configuration; an index outside the list
// does nothing and is no failure.
#pragma once

#include "Platform/Declare.h"

struct RvoGlobalParams;
struct RvoJobQueue;
struct RVOElementSurfaceData;
struct RvoSensorConfig;
struct RvoSystemPool;

SXL_CLASS(RVOElemRawDataFiles);

struct RvoRawDataSet {
    zText256 name = ""; // of its folder
    z32s sensorCount = 0;
    z32s model = 0; // number of the main sensor's model
};
static_assert(sizeof(RvoRawDataSet) == 264);

SXL_API zResult RVOElemRawDataFiles_Construct(RVOElemRawDataFiles** files, zAlloc* allocator);
SXL_API zResult RVOElemRawDataFiles_SetPool(RVOElemRawDataFiles* files, RvoSystemPool* pool);
SXL_API zResult RVOElemRawDataFiles_SetGlobalParams(RVOElemRawDataFiles* files, RvoGlobalParams* params);
SXL_API zResult RVOElemRawDataFiles_SetSensorConfig(RVOElemRawDataFiles* files, RvoSensorConfig* config);
SXL_API zResult RVOElemRawDataFiles_SetSurfaceData(RVOElemRawDataFiles* files,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RVOElemRawDataFiles_SetJobQueue(RVOElemRawDataFiles* files, RvoJobQueue* queue);

// Lists the data sets of the local application folder.
SXL_API zResult RVOElemRawDataFiles_Setup(RVOElemRawDataFiles* files);
SXL_API z32s RVOElemRawDataFiles_DataSetCount(RVOElemRawDataFiles* files);
SXL_API const char* RVOElemRawDataFiles_SensorName(RVOElemRawDataFiles* files, z32s index);
SXL_API z32s RVOElemRawDataFiles_SensorCount(RVOElemRawDataFiles* files, z32s index);
SXL_API z32s RVOElemRawDataFiles_SensorModel(RVOElemRawDataFiles* files, z32s index);

// Only makes it the current one.
SXL_API zResult RVOElemRawDataFiles_SetActiveRawDataSet(RVOElemRawDataFiles* files, z32s index);
// Also takes the sensors' calibrations from the pool, and reads the replay file.
SXL_API zResult RVOElemRawDataFiles_LoadRawDataSet(RVOElemRawDataFiles* files, z32s index);
// The same without the replay file, for a data set of any folder.
SXL_API zResult RVOElemRawDataFiles_LoadYnDataSet(RVOElemRawDataFiles* files, const char* folder,
                                                  RvoRawDataSet dataSet);
// Computes the calibrations that the pool doesn't have yet from those of the factory.
SXL_API zResult RVOElemRawDataFiles_RegisterSensor(RVOElemRawDataFiles* files, z32s index);
// Draws the lookup maps of a sensor, or of the nearest one there is, into the surface data.
SXL_API zResult RVOElemRawDataFiles_RawDataLookupTable(RVOElemRawDataFiles* files, z32s index, z32s sensor);

SXL_API zArray1* RVOElemRawDataFiles_ReplayData(RVOElemRawDataFiles* files); // z8u, or null; stays the list's
SXL_API zResult RVOElemRawDataFiles_ClearReplayData(RVOElemRawDataFiles* files);
