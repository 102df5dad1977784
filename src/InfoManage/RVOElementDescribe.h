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
