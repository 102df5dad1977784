// Geometry between elements. A record's A and B are the direction of a plane's normal. `result` can be null.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

// `result` gets the middle and the direction of the line between the two points.
SXL_API zResult RvoElement_GeometryDistance(z64f* distance, RvoCoordinate* result, RvoCoordinate a,
                                            RvoCoordinate b);
// The distance is never negative, on whichever side the point lies; `result` gets the plane.
SXL_API zResult RvoElement_GeometryPointToPlane(z64f* distance, RvoCoordinate* result, RvoCoordinate plane,
                                                RvoCoordinate point);
// Degrees; `result` gets the line in which the planes meet.
SXL_API zResult RvoElement_GeometryAngleBetweenElements(z64f* angle, RvoCoordinate* result,
                                                        RvoCoordinate plane1, RvoCoordinate plane2);

// These do nothing, successfully.
using RvoUnusedGeometry = zResult(void* first, void* second);
SXL_API RvoUnusedGeometry RvoElement_GeometryDistanceBetweenTwoLines,
    RvoElement_GeometryDistanceBetweenPointLine, RvoElement_GeometryDistanceBetweenPointPlane,
    RvoElement_GeometryDistanceBetweenTwoPlanes, RvoElement_GeometryLineDefinedByTwoPoints,
    RvoElement_GeometryAngleBetweenLinePlane, RvoElement_GeometryAngleBetweenTwoLines,
    RvoElement_GeometryAngleBetweenTwoPlanes, RvoElement_GeometryIntersectionOfTwoLines,
    RvoElement_GeometryIntersectionOfLinePlane, RvoElement_GeometryIntersectionOfPointLine,
    RvoElement_GeometryIntersectionOfPointPlane, RvoElement_GeometryMidpointOfPoints,
    RvoElement_GeometryPointBetweenPointLine, RvoElement_GeometryPointBetweenPointPlane,
    RvoElement_GeometryCenterLineBetweenPointLine, RvoElement_GeometryLineProjectionOntoPlane,
    RvoElement_GeometryLineBetweenTwoPlanes, RvoElement_GeometryCenterPlaneBetweenTwoPoints,
    RvoElement_GeometryCenterPlaneBetweenPointPlane, RvoElement_GeometryCenterPlaneBetweenTwoPointPlane,
    RvoElement_GeometryPlaneDeterminedByPointLine, RvoElement_GeometryPlaneDeterminedByTwoLines,
    RvoElement_GeometrySphereDeterminedByPoints;
