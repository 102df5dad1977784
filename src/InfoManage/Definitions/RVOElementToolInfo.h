// The way of a value between a definition, which the host sees, and the setting that it stands for.
#pragma once

#include "ElementTree/RVOElement.h"

// Writes a changed definition into the job. Does nothing while the job's settings are marked as updated.
SXL_API zResult RvoElement_UpdateDefineValue(RvoElement* element, RvoElemDefine* definition);
// Of the settings of items: into the item, and back.
SXL_API zResult RvoElement_SetElementItemValue(RvoElementItem* item, RvoElemDefine* definition,
                                               RvoGlobalParams* params);
SXL_API zResult RvoElement_GetElementItemValue(RvoElementItem* item, RvoElemDefine* definition);

// The other settings, for each of their groups: from the job into the definition, and back. A setting that
// the group doesn't have, or that can't be changed, is left alone.
#define DECLARE_READ(Name)                                                                                   \
    SXL_API zResult RvoElement_Get##Name(RvoElement* element, RvoElemDefine* definition)
#define DECLARE_WRITE(Name)                                                                                  \
    SXL_API zResult RvoElement_Set##Name(RvoElement* element, RvoElemDefine* definition)
// clang-format off
                                              DECLARE_WRITE(EditUnitConfigValue);
                                              DECLARE_WRITE(FilteringConfigValue);
DECLARE_READ(InputFileValue);                 DECLARE_WRITE(InputFileValue);
                                              DECLARE_WRITE(ProfileRecordingConfigValue);
DECLARE_READ(SimulatorConfigValue);           DECLARE_WRITE(SimulatorConfigValue);
DECLARE_READ(SensorConfigValue);              DECLARE_WRITE(SensorConfigValue); // and the motion axes
DECLARE_READ(GlobalConfigValue);              DECLARE_WRITE(GlobalConfigValue);
DECLARE_READ(SensorFrameConfigValue);         DECLARE_WRITE(SensorFrameConfigValue);
DECLARE_READ(AxesX1X2YConfigValue);           DECLARE_WRITE(AxesX1X2YConfigValue);
DECLARE_READ(PolynomialConfigValue);          DECLARE_WRITE(PolynomialConfigValue);
DECLARE_READ(CameraConfigValue);              DECLARE_WRITE(CameraConfigValue);
// Calibration bodies: the simple ones, then the plates. These go to the element's body, too, when it has one.
DECLARE_READ(CalibConfigValue);               DECLARE_WRITE(CalibConfigValue);
                                              DECLARE_WRITE(PyramidGridConfigValue);
DECLARE_READ(CuboidGaugeConfigValue);         DECLARE_WRITE(CuboidGaugeConfigValue);
DECLARE_READ(WedgePyramidConfigValue);        DECLARE_WRITE(WedgePyramidConfigValue);
DECLARE_READ(SidePyramidConfigValue);         DECLARE_WRITE(SidePyramidConfigValue);
DECLARE_READ(SphereArrayPlateConfigValue);    DECLARE_WRITE(SphereArrayPlateConfigValue);
DECLARE_READ(inclinedPyramidArrayConfigValue);DECLARE_WRITE(InclinedPyramidArrayConfigValue);
// clang-format on
#undef DECLARE_READ
#undef DECLARE_WRITE
// All definitions of plates in a list (of RvoElemDefine*), for the bodies that the element has.
SXL_API zResult RvoElement_SetAllCalibBodyConfigValues(RvoElement* element, zArrayList* definitions);

// ---- what the host is offered

// The options of a definition that selects a file or a folder.
SXL_API zResult RvoElement_UpdateInputFileParameter(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_UpdateInputDirParameter(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_UpdateCalibrationFileParameter(RvoElement* element, RvoElemDefine* definition);
SXL_API zResult RvoElement_UpdateTemplateFileParameter(RvoElement* element, RvoElemDefine* definition,
                                                       z32s* selected); // may change it

SXL_API zResult RvoElement_UpdateVisibleState(RvoElement* element);                      // of all items
SXL_API zResult RvoElement_UpdateItemVisible(RvoElement* element, RvoElementItem* item); // and its references
SXL_API zResult RvoElement_UpdateUsedState(RvoElement* element);                         // of all items
SXL_API zResult RvoElement_UpdateItemUsed(RvoElement* element, RvoElementItem* item);
// May change `globalVisible` for the definitions behind this one.
SXL_API zResult RvoElement_SetVisibleAfterDefine(RvoElement* element, RvoElemDefine* definition,
                                                 z32s* globalVisible);
SXL_API zResult RvoElement_CheckUsedElements(RvoElement* element); // by the counts that the job uses
SXL_API zResult RvoElement_CheckUsedFeatures(RvoElement* element);

// ---- the first item in use with a command, a name or an ID; or null

SXL_API RvoElementItem* RvoElement_ItemAfterCommand(RvoElement* element, z32s command);
SXL_API RvoElementItem* RvoElement_ItemAfterName(RvoElement* element, const char* name);
SXL_API RvoElementItem* RvoElement_ItemAfterID(RvoElement* element, z32s id);

// ---- files

// Points of a coordinate measuring machine for the calibration body that the job's task works with. Does
// nothing for other tasks, or without that body. Some bodies take them only while processing is disabled.
SXL_API zResult RvoElement_ImportCalibrationParams(RvoElement* element, const char* path, z32s fileType);
SXL_API zResult RvoElement_ResetImportParameter(RvoElement* element); // back to the nominal geometry
SXL_API zResult RvoElement_LoadCmmCalibrationParams(RvoElement* element, const char* path); // a body's file

// These write nothing any more.
SXL_API zResult RvoElement_WriteDefinitionOrderFile(RvoElement* element, z32s mode);
SXL_API zResult RvoElement_WriteFeatureOrderFile(RvoElement* element, z32s mode);
SXL_API zResult RvoElement_WriteFeatureEditingFile(RvoElement* element, z32s mode);
