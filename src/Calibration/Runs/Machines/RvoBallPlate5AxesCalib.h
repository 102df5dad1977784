// Calibrates a machine with five axes and the line sensor that it carries: a plate with balls lies on its
// table and is scanned in several frames. The pose of the sensor, the directions of the axes X, Y and Z and
// the place of the axis R go into the sensor configuration, all or none.
//
// Frames come one by one, in any order after frame 0, each with a run of its own (frame index of the job);
// the run of the last one calibrates. Or all are there at once.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSphereArrayPlate;

SXL_CLASS(RvoBallPlate5AxesCalib);

SXL_API zResult RvoBallPlate5AxesCalib_Construct(RvoBallPlate5AxesCalib** tool, zAlloc* allocator);
SXL_API zResult RvoBallPlate5AxesCalib_SetSurface(RvoBallPlate5AxesCalib* tool,
                                                  RVOElementSurfaceData* surface);
SXL_API zResult RvoBallPlate5AxesCalib_SetSphereArrayPlate(RvoBallPlate5AxesCalib* tool,
                                                           RvoSphereArrayPlate* plate);
SXL_API zResult RvoBallPlate5AxesCalib_SetUseMultiFrames(RvoBallPlate5AxesCalib* tool, z32s allAtOnce);
SXL_API zResult RvoBallPlate5AxesCalib_SetFrameCount(RvoBallPlate5AxesCalib* tool,
                                                     z32s count); // 0: the job's
SXL_API zResult RvoBallPlate5AxesCalib_SetReportFileName(RvoBallPlate5AxesCalib* tool, const char* path);

// Kept for hosts: the machine carries one sensor, and the item tells the step.
SXL_API zResult RvoBallPlate5AxesCalib_SetActiveSensor(RvoBallPlate5AxesCalib* tool, z32s sensor);
SXL_API zResult RvoBallPlate5AxesCalib_SetSensorCount(RvoBallPlate5AxesCalib* tool, z32s count);
SXL_API zResult RvoBallPlate5AxesCalib_SetStep(RvoBallPlate5AxesCalib* tool, z32s step);

// The item has a group for each sensor, with an item for each frame. 0, after a message, when a frame doesn't
// show the plate or the frames don't tell the machine's geometry; a result that isn't good enough is a
// success that leaves the item unmeasured.
SXL_API zResult RvoBallPlate5AxesCalib_Run(RvoBallPlate5AxesCalib* tool, RvoElementItem* item);
SXL_API zBool RvoBallPlate5AxesCalib_IsFinal(RvoBallPlate5AxesCalib* tool); // the last run had the last frame
