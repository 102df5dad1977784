// OBJ files with their material file and texture images.
#pragma once

#include "Platform/Declare.h"

struct RvoGeomBcd;

SXL_CLASS(RvoGeomObjIO);

// Gives a new mesh. One of more than 10 facets is refined: by up to `refine`, for 0 to 600000 facets, for a
// negative number not at all.
SXL_API zResult RvoGeomBcd_LoadObjFile(RvoGeomBcd** mesh, const char* path, z32s refine);
// Writes name.obj, name.mtl and, for a mesh with a texture image, name.bmp.
SXL_API zResult RvoGeomBcd_StoreObjFile(RvoGeomBcd* mesh, const char* path);

// ---- the reader and writer behind them

SXL_API zResult RvoGeomObjIO_Construct(RvoGeomObjIO** io, zAlloc* allocator);
SXL_API zResult RvoGeomObjIO_Read(RvoGeomObjIO* io, const char* path);
SXL_API zResult RvoGeomObjIO_Write(RvoGeomObjIO* io, const char* path, RvoGeomBcd* mesh);
// The mesh that was read; with `detach` the caller owns it. 1 after a successful read.
SXL_API zResult RvoGeomObjIO_Bcd(RvoGeomObjIO* io, RvoGeomBcd** mesh, zBool detach);
