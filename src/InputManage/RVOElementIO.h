// What a job owns beside its items: file lists, the measuring system, calibration bodies, template meshes.
#pragma once

#include "ElementTree/RVOElement.h"

// ---- made, linked or dropped as the settings say

SXL_API zResult RvoElement_CreateInputFileList(RvoElement* element);
SXL_API zResult RvoElement_CreateTemplateFileList(RvoElement* element);
SXL_API zResult RvoElement_CreateCalibrationFileList(RvoElement* element);
SXL_API zResult RvoElement_CreateGroupFileDirs(RvoElement* element);

// ---- the sensor configuration and its file

SXL_API zResult RvoElement_CreateSensorConfigration(RvoElement* element); // a new one, also when there is one
SXL_API zResult RvoElement_CheckSensorConfig(RvoElement* element);        // only when there is none
SXL_API zResult RvoElement_CheckCalibrationCoreName(RvoElement* element);

// ---- calibration bodies, made when there is none

SXL_API zResult RvoElement_CreateCuboidPlate(RvoElement* element);
SXL_API zResult RvoElement_CreateWedgePyramid(RvoElement* element);
SXL_API zResult RvoElement_CreateSidePyramid(RvoElement* element);
SXL_API zResult RvoElement_CreateSphereArrayPlate(RvoElement* element);
SXL_API zResult RvoElement_CreateInclinedPyramid(RvoElement* element);

// ---- before a run

// Gives the item of the job's calibration body its dimensions, or makes the body.
SXL_API zResult RvoElement_UpdateCalibrationBodyItems(RvoElement* element);
// Of a job that compares meshes: stores the measured one as template, or loads the template.
SXL_API zResult RvoElement_CheckStoreBcdTemplate(RvoElement* element);
// Takes the mesh of the surface data over as the measured one.
SXL_API zResult RvoElement_AttachElementMapToBcdFile(RvoElement* element);

// ---- meshes from height maps

// `asTemplate` puts it into the template's place.
SXL_API zResult RvoElement_CreateBcdFromHeightMap(RvoElement* element, z32s sensor, z32s frame,
                                                  z32s asTemplate);
