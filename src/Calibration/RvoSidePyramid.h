// A calibration body: a plate with pyramids at its sides.
#pragma once

#include "Platform/Class.h"

struct RvoGlobalParams;
struct RvoSidePyramidParams;

SXL_CLASS(RvoSidePyramid);

SXL_API zResult RvoSidePyramid_Construct(RvoSidePyramid** body, zAlloc* allocator);
SXL_API zResult RvoSidePyramid_Clone(RvoSidePyramid* source,
                                     RvoSidePyramid** body); // `body` is set on success only
SXL_API zResult RvoSidePyramid_SetPyramidParameter(RvoSidePyramid* body, const RvoSidePyramidParams* params);
SXL_API RvoSidePyramidParams* RvoSidePyramid_PyramidParameter(RvoSidePyramid* body); // its own
SXL_API zResult RvoSidePyramid_SetGlobalParams(RvoSidePyramid* body, RvoGlobalParams* params);
SXL_API zResult RvoSidePyramid_LoadXmlFile(RvoSidePyramid* body, const char* path);
SXL_API zResult RvoSidePyramid_StoreXmlFile(RvoSidePyramid* body, const char* path);
// Measured points from a file of the type RvoInputFileType_Txt or _Csv. `order` is that of its coordinates.
SXL_API zResult RvoSidePyramid_ImportVertex(RvoSidePyramid* body, const char* path, z32s fileType,
                                            z32s order);
SXL_API zResult RvoSidePyramid_SetReportFileName(RvoSidePyramid* body, const char* path); // of imports
SXL_API z32s RvoSidePyramid_LoadFromFile(RvoSidePyramid* body); // settings: whether the job reads
SXL_API z32s RvoSidePyramid_SaveToFile(RvoSidePyramid* body);   // and writes the body's file
SXL_API zResult RvoSidePyramid_CreateCalibrationPlanes(RvoSidePyramid* body);
SXL_API zResult RvoSidePyramid_ResetImportParameter(RvoSidePyramid* body); // nominal points anew

// Lists of the body, or null: of zPoint3d32f, the last one of z8u.
SXL_API zArrayList* RvoSidePyramid_PlaneElemPoints(RvoSidePyramid* body);  // imported, on its planes
SXL_API zArrayList* RvoSidePyramid_VertexElemPoints(RvoSidePyramid* body); // imported ones, if any
SXL_API zArrayList* RvoSidePyramid_VertexRefPoints(RvoSidePyramid* body);  // nominal
SXL_API zArrayList* RvoSidePyramid_VertexValidList(RvoSidePyramid* body);  // which of these count
