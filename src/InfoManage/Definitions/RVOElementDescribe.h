// The list of definitions that the host sees, made from the job's settings and items.
#pragma once

#include "ElementTree/RVOElement.h"

// Builds the list when it is out of date, else it looks for new files only.
SXL_API zResult RvoElement_CreatDescribeMap(RvoElement* element);

// Make the element's lists of files, or of folders, and look what there is.
SXL_API zResult RvoElement_SetupInputFileList(RvoElement* element);
SXL_API zResult RvoElement_SetupTemplateFileList(RvoElement* element);
SXL_API zResult RvoElement_SetupCalibrationFileList(RvoElement* element);
SXL_API zResult RvoElement_SetupGroupFileDirs(RvoElement* element);

// ---- the parts of the list, each appended in its own order

SXL_API zResult RvoElement_AddProcessingParameter(RvoElement* element);
SXL_API zResult RvoElement_AddCalibrationFileParameter(RvoElement* element);
SXL_API zResult RvoElement_AddTemplateFileParameter(RvoElement* element);
SXL_API zResult RvoElement_AddInputFileParameter(RvoElement* element);
SXL_API zResult RvoElement_AddInputDirParameter(RvoElement* element);
// Also selects all measurements anew, unless the host chooses them.
SXL_API zResult RvoElement_AddGlobalConfigParameter(RvoElement* element);
SXL_API zResult RvoElement_AddInputFeatureParameter(RvoElement* element);
SXL_API zResult RvoElement_AddPolynomialParameter(RvoElement* element);
SXL_API zResult RvoElement_AddSimulatorParameter(RvoElement* element);
SXL_API zResult RvoElement_AddFilteringParameter(RvoElement* element);
SXL_API zResult RvoElement_AddSensorConfigParameter(RvoElement* element);
SXL_API zResult RvoElement_AddCameraConfigParameter(RvoElement* element);
SXL_API zResult RvoElement_AddAxesX1X2YConfigParameter(RvoElement* element);
SXL_API zResult RvoElement_AddUnitParameter(RvoElement* element);
// Numbers the features that tools hand on, and lists them as outputs. Adds no definition.
SXL_API zResult RvoElement_AddToolFeatureOutput(RvoElement* element);

// ---- items. `ident` is an edit slot or, from 70 on, an extra parameter; `mode` are the slot's flags.

// The definitions of one item, in a list of their own.
SXL_API zResult RvoElement_CreatItemDescribeMap(RvoElement* element, z32s index);
SXL_API zResult RvoElement_DescribeElementItem(RvoElement* element, zArrayList* list, RvoElementItem* item);
// These hand back the new definition, which belongs to the list.
SXL_API zResult RvoElement_AddItemParameter(RvoElement* element, RvoElemDefine** definition,
                                            RvoElementItem* item, z32s ident, z32s mode);
SXL_API zResult RvoElement_AddItemDescribeParameter(RvoElement* element, zArrayList* list,
                                                    RvoElemDefine** definition, RvoElementItem* item,
                                                    z32s ident, z32s mode);

// ---- calibration bodies. They add nothing to a null list, and nothing when `editable` is 0.

#define DECLARE_BODY(Name)                                                                                   \
    SXL_API zResult RvoElement_Add##Name##Parameter(RvoElement* element, zArrayList* list, z32s editable)
DECLARE_BODY(Cube);
DECLARE_BODY(Cylinder);
DECLARE_BODY(Sphere);
DECLARE_BODY(Cone);
DECLARE_BODY(Pyramid);
DECLARE_BODY(CheckerBoard);
DECLARE_BODY(FoldingCheckerBoard);
DECLARE_BODY(PlaneSpheres);
DECLARE_BODY(BallBar);
DECLARE_BODY(SixSidedPyramid);
DECLARE_BODY(CylinderPyramid);
DECLARE_BODY(ConcaveCone);
DECLARE_BODY(ConvexCone);
DECLARE_BODY(Roughness);
DECLARE_BODY(BallGrid);
DECLARE_BODY(PolygonSphere);
DECLARE_BODY(PyramidGrid);
DECLARE_BODY(CuboidPlate);
DECLARE_BODY(WedgePyramid);
DECLARE_BODY(SidePyramid);
DECLARE_BODY(SphereArrayPlate);
DECLARE_BODY(InclinedPyramidArray);
#undef DECLARE_BODY
