// Mesh files for other parts of the library.
#pragma once

#include "MeshData/Files/RvOGeomBcdIO.h"

// Stores the copy of an imported mesh, in place of an older copy only. 0 for a path where something else
// lies, as a job or a file that can't be read, and for a mesh that no mesh file can hold.
zResult storeMeshCopy(RvoGeomBcd* mesh, const char* path);
