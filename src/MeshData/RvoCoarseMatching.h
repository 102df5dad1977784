// Moves a mesh near to a template, from wherever it lies.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_API zResult RvoGeomMesh_RunCoarseMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                              RvoElementItem* item);
