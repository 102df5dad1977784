// The way of a value between a definition, which the host sees, and the setting that it stands for.
#pragma once

#include "ElementTree/RVOElement.h"

// Writes a changed definition into the job. Does nothing while the job's settings are marked as updated.
SXL_API zResult RvoElement_UpdateDefineValue(RvoElement* element, RvoElemDefine* definition);
// Of the settings of items: into the item, and back.
SXL_API zResult RvoElement_SetElementItemValue(RvoElementItem* item, RvoElemDefine* definition,
                                               RvoGlobalParams* params);
SXL_API zResult RvoElement_GetElementItemValue(RvoElementItem* item, RvoElemDefine* definition);

// From the job into the definition, for each group of settings.
SXL_API zResult RvoElement_GetGlobalConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetInputFileValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetSimulatorConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetPolynomialConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetSensorConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetSensorFrameConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetCameraConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetAxesX1X2YConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetCalibConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetCuboidGaugeConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetWedgePyramidConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetSidePyramidConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetSphereArrayPlateConfigValue(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_GetinclinedPyramidArrayConfigValue(RvoElement* element, RvoElemDefine* definition);

// ---- what the host is offered

// The options of a definition that selects a file or a folder.
SXL_API zResult RvoElement_UpdateInputFileParameter(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_UpdateInputDirParameter(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_UpdateCalibrationFileParameter(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_UpdateTemplateFileParameter(RvoElement* element, RvoElemDefine* definition,
                                                       z32s* selected); // may change it

SXL_API zResult RvoElement_UpdateVisibleState(RvoElement* element); // of all items
SXL_API zResult RvoElement_UpdateUsedState(RvoElement* element);
// May change `globalVisible` for the definitions behind this one.
SXL_API zResult RvoElement_SetVisibleAfterDefine(RvoElement* element, RvoElemDefine* definition,
                                                 z32s* globalVisible);
SXL_API zResult RvoElement_CheckUsedElements(RvoElement* element); // by the counts that the job uses
SXL_API zResult RvoElement_CheckUsedFeatures(RvoElement* element);

// ---- files

SXL_API zResult RvoElement_WriteDefinitionOrderFile(RvoElement* element, z32s mode); // writes nothing
// Points of a coordinate measuring machine into the job's calibration body. Not while processing is enabled.
SXL_API zResult RvoElement_ImportCalibrationParams(RvoElement* element, const char* path, z32s fileType);
