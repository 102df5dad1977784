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

// ---- bodies of drawn contours, which they change: see RvoDrawingContour_Alignment

SXL_API zResult RvoSimulator_AddProfileBody(RvoSimulator* simulator,
                                            RvoElementItem* contour); // about its y axis
// A closed contour beside the y axis, as far from it as its pose says.
SXL_API zResult RvoSimulator_AddRevolvedProfile(RvoSimulator* simulator, RvoElementItem* contour);
// Along z, as long as the dimension's z; with rounded rims (AngleMax, mm) and twisted (StartAngle, degrees
// for each millimetre).
SXL_API zResult RvoSimulator_AddExtrudedContour(RvoSimulator* simulator, RvoElementItem* contour);

// ---- scenes of calibration bodies

SXL_API zResult
RvoSimulator_AddBottomPlane(RvoSimulator* simulator); // below all bodies, if the settings have one
SXL_API zResult RvoSimulator_AddPyramidGrid(RvoSimulator* simulator);
// Bodies of the simulator's own, for plates that nobody has set. The grid and the side pyramid are those of
// files in the working folder, if there are any.
SXL_API zResult RvoSimulator_InitPyramidGrid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_InitSidePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_InitInclinedPyramidArray(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_InitSphereArrayPlate(RvoSimulator* simulator);
