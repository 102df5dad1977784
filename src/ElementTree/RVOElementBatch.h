// Height maps of several sensors and frames at once: recorded ones as input, and simulated ones.
#pragma once

#include "ElementTree/RVOElement.h"

// ---- recorded maps, each in a data tree file. With `resample` large inputs are worked on in a coarser grid.

// Makes the files' maps the input, each that of the sensor which the file names, and runs the job once. The
// list holds paths: zString objects or fixed texts.
SXL_API zResult RvoElement_LoadInputZDatFiles(RvoElement* element, zArrayList* files, z32s resample);
// Keeps a copy of the job, with the template mesh, for StartGroupProcessing.
SXL_API zResult RvoElement_CreateWorkingFlow(RvoElement* element);
// Runs a fresh copy of that job for each group of files: one for each sensor and frame. They are called
// <core>_<sensor>_<group>.zDat6 in mode 0, else <core>_<group>_<sensor>_<frame>.zDat6. The last copy stays.
SXL_API zResult RvoElement_StartGroupProcessing(RvoElement* element, const char* folder, const char* core,
                                                z32s fileIndexMode, z32s resample);

// ---- simulated maps

// Makes the maps that the sensors would measure of the measured mesh the working maps: those of all sensors
// in a frame, or, in mode 1, those of the one that moves along the active item's path.
SXL_API zResult RvoElement_CreateFrameHeightmap(RvoElement* element, z32s frame, z32s mode);
// Stores the working maps of sensor 0 as point clouds, if all frames have one.
SXL_API zResult RvoElement_ExportMultiFramePcfs(RvoElement* element, const char* path);
