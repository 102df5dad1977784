// A calibration body: a plate with an array of spheres.
#pragma once

#include "Platform/Class.h"

// Declares the functions through which a sphere plate is constructed, given its settings, read
// from and written to files, and fed with imported points. The body's struct is defined in the
// .x.h header, not here. The parameter types are only declared too, so code that fills in
// parameters needs their definitions as well.
struct RvoGlobalParams;
struct RvoSphereArrayPlateParams;

SXL_CLASS(RvoSphereArrayPlate);

SXL_API zResult RvoSphereArrayPlate_Construct(RvoSphereArrayPlate** body, zAlloc* allocator);
SXL_API zResult RvoSphereArrayPlate_SetGlobalParams(RvoSphereArrayPlate* body, RvoGlobalParams* params);
SXL_API zResult RvoSphereArrayPlate_SetParameter(RvoSphereArrayPlate* body,
                                                 const RvoSphereArrayPlateParams* params);
SXL_API RvoSphereArrayPlateParams* RvoSphereArrayPlate_Parameter(RvoSphereArrayPlate* body); // its own
SXL_API zResult RvoSphereArrayPlate_LoadXmlFile(RvoSphereArrayPlate* body, const char* path);
SXL_API zResult RvoSphereArrayPlate_StoreXmlFile(RvoSphereArrayPlate* body, const char* path);
SXL_API zResult RvoSphereArrayPlate_ImportCmmPoints(RvoSphereArrayPlate* body, const char* path);
SXL_API zResult RvoSphereArrayPlate_ResetImportParameter(RvoSphereArrayPlate* body); // nominal planes again
SXL_API zResult RvoSphereArrayPlate_SetReportFileName(RvoSphereArrayPlate* body,
                                                      const char* path); // of imports
