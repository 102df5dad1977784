// Makes elements from what the user marked on a mesh, and from what was done to it. Also the element that the
// user works on.
#pragma once

#include "MeshData/MeshItems.h"
#include "MeshData/RvoGeomBcd.h"

// The numbers mean what the command says. A transform or surface element becomes the mesh's new one.
SXL_API zResult RvoGeomBcd_CreateNewElement(RvoGeomBcd* mesh, z32s itemType, z32s command, z64f value,
                                            z64f value2, z64f value3, z32s count, z32s count2);

// ---- the creators

// An element for an operation on the mesh: curvature, smoothing, matching or deviation map. Other commands,
// and matching without an element map, give none.
SXL_API zResult RvoGeomBcd_CreateTransformElement(RvoGeomBcd* mesh, RvoElementItem** item, void* unused,
                                                  z32s command);
SXL_API zResult RvoGeomBcd_CreateSurfaceElement(RvoGeomBcd* mesh, RvoElementItem** item, void* unused,
                                                z32s command);
SXL_API zResult RvoGeomBcd_CreateRegionElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreatePointElements(RvoGeomBcd* mesh, z32s command, z64f value, z64f value3,
                                               z32s count, z32s count2); // the numbers have no effect
// An element through all marked points, which become its references.
SXL_API zResult RvoGeomBcd_CreateElementFromPoints(RvoGeomBcd* mesh, z32s command);
// Fits the element to its points again. One that doesn't fit stays as it is. 0 without an item.
SXL_API zResult RvoGeomBcd_CalculateElementFromPoints(RvoElementItem* item);
SXL_API zResult RvoGeomBcd_CreateDrawElements(RvoGeomBcd* mesh, z16u itemType);
SXL_API zResult RvoGeomBcd_Create2DContourElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_Create2DDrawContourElements(RvoGeomBcd* mesh);
// What the line sensors in the view would measure of the mesh, where their axes are now.
SXL_API zResult RvoGeomBcd_CreateQaSensorProfiles(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_DrawQaSensorProfiles(RvoGeomBcd* mesh); // the same as a plot over the view
SXL_API zResult RvoGeomBcd_CreateSensorProfileElements(RvoGeomBcd* mesh);
// Takes such a profile anew on this mesh. Those that a sensor has measured itself stay.
SXL_API zResult RvoGeomBcd_UpdateSensorProfile(RvoGeomBcd* mesh, RvoElementItem* item);
SXL_API zResult RvoGeomBcd_CreateDefinePlaneElements(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_CreateSphereElements(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_CreateCylinderElements(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_CreateConeElements(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_Create3DSurfaceBorderContourElement(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_Create3DOffsetContourElement(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateSplit3DContourElement(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_Create3DContourElements(RvoGeomBcd* mesh); // without a profile yet
SXL_API zResult RvoGeomBcd_CreateAxesMoveProfileElement(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateAxesSensorMoveProfileElement(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateSensorPoseElement(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_CreateSensorFrames(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_CreateCoordinateElement(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_CreateStickMarkerElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreatePyramidElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateCheckerBoardElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateBallBarElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateConvexConeElements(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_CreateConcaveConeElements(RvoGeomBcd* mesh);

// ---- new elements are accepted by the host, with the command that it chose for those of its type

SXL_API zResult RvoGeomBcd_AddNewElementMap(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_AddSurfaceElement(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomBcd_AddGroupElement(RvoGeomBcd* mesh, z32s command); // of two items or more
SXL_API zResult RvoGeomBcd_AddSingleElement(RvoGeomBcd* mesh, z32s command);

// ---- elements of the mesh, all borrowed; null: none

SXL_API zArrayList* RvoGeomBcd_NewElementMap(RvoGeomBcd* mesh);
SXL_API RvoElementItem* RvoGeomBcd_ActiveElementAfterID(RvoGeomBcd* mesh, z32s id); // below the map's length
// The item at the index; `activate` makes it the active one and shows it.
SXL_API RvoElementItem* RvoGeomBcd_DisplayActiveElement(RvoGeomBcd* mesh, z32s index, z32s activate);
SXL_API RvoElementItem* RvoGeomBcd_CurrentActiveElement(RvoGeomBcd* mesh);
// These set the view up for editing the active element: 0 when its type can't be edited there.
SXL_API zResult RvoGeomBcd_EditActiveElement(RvoGeomBcd* mesh, z32s index); // makes it the active one
SXL_API zResult RvoGeomBcd_ResetActiveElement(RvoGeomBcd* mesh);
// Takes the active element and what it refers to out of the job, or back in. 0 without an active element.
SXL_API zResult RvoGeomBcd_SetActiveElementUsed(RvoGeomBcd* mesh, z32s used);
