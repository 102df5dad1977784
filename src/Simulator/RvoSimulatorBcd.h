// Single bodies for the simulator's scene. An element gives a body's dimensions and pose; one without an
// extent has no body. `fine` asks for a finer mesh.
#pragma once

#include "Simulator/RvoSimulator.h"

constexpr z32s tetrahedronItem = 30; // the type of an element that stands for one; it has no name

SXL_API zResult RvoSimulator_AddPlane(RvoSimulator* simulator, RvoElementItem* item); // length in x and y
SXL_API zResult RvoSimulator_AddCube(RvoSimulator* simulator, RvoElementItem* item);  // length in x, y and z
SXL_API zResult RvoSimulator_AddPyramid(RvoSimulator* simulator, RvoElementItem* item); // bottom, top, height
SXL_API zResult RvoSimulator_AddCone(RvoSimulator* simulator, RvoElementItem* item);    // diameters, height
SXL_API zResult RvoSimulator_AddCylinder(RvoSimulator* simulator, RvoElementItem* item,
                                         z32s fine); // diameter, -, height
SXL_API zResult RvoSimulator_AddSphere(RvoSimulator* simulator, RvoElementItem* item, z32s fine); // diameter
SXL_API zResult RvoSimulator_AddTetrahedron(RvoSimulator* simulator, RvoElementItem* item, z32s fine); // edge
// A bowl of the job's calibration sphere: the lower half, with its centre at the origin.
SXL_API zResult RvoSimulator_AddConcaveSemiSphere(RvoSimulator* simulator);

// Columns along z. The regular ones have the distance from the axis to their edges, and a height in z.
SXL_API zResult RvoSimulator_AddSquareColumn(RvoSimulator* simulator, RvoElementItem* item, z32s unused);
SXL_API zResult RvoSimulator_AddPentagonColumn(RvoSimulator* simulator, RvoElementItem* item, z32s unused);
SXL_API zResult RvoSimulator_AddHexagonColumn(RvoSimulator* simulator, RvoElementItem* item, z32s unused);
// A box with an opening of the nominal dimension's x and y.
SXL_API zResult RvoSimulator_AddHollowSquareColumn(RvoSimulator* simulator, RvoElementItem* item);
