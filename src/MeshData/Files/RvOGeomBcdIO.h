// Mesh files (.bcd), which may hold a job besides the mesh, and the import of .3d3 files.
#pragma once

#include "Platform/zBase.h"

struct RvoElementMapIO;
struct RvoGeomBcd;

// Gives a new mesh with its vertex normals. `elements` is linked to it and stays the caller's; with null the
// mesh has a store of its own. With `loadElements` the job that the file holds is loaded into the store.
// 0 for a missing file. `*mesh` is written only on success, and null for a file of another kind.
SXL_API zResult RvoGeomBcd_Load(RvoGeomBcd** mesh, const char* path, RvoElementMapIO* elements,
                                zBool loadElements);
// Appends the element map that is linked to the mesh. The mesh's settings become those of the file. A mesh
// that is flat or wider than 20 m couldn't be loaded again: 0, and no file. `unused` is for hosts that pass
// it.
SXL_API zResult RvoGeomBcd_Store(RvoGeomBcd* mesh, const char* path, z32s unused);

SXL_API zResult RvoGeomBcd_Import3D3(RvoGeomBcd** mesh, const char* path);
SXL_API zResult RvoGeomBcd_SortBcdStructure(RvoGeomBcd* mesh); // marks it as sorted; moves nothing
