// What the host tells about a command: the hints, in the order of the commands' codes.
#include "InfoManage/Items/RvoElementItem.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

// Maps a command code to the English sentence that describes it. The table pairs codes with texts
// and is fixed at compile time, so a lookup allocates nothing and needs no set-up call first. The
// one function outside the unnamed namespace searches the table by bisection and returns the text
// found there. That search works only while the entries stand in ascending order of their codes. A
// code without an entry gets a sentence with its number in it, written to a buffer that belongs to
// the calling thread, so the two kinds of result live for different lengths of time.
struct Hint {
    // The search key. It is compared as a plain number, so the numeric value of the enumerator
    // decides where an entry belongs, not its name or its group.
    z32s command;
    // Points to a string literal, which lasts as long as the program, so the pointer can be handed
    // out without a copy and must not be freed.
    const char* text;
};

// Must stay sorted by the numeric value of the command, because the lookup bisects it. The group
// comments only help the reader and have no effect. A new entry goes where its code falls in the
// enumeration, even if that splits a group. An entry out of order still compiles, but the search
// can step past it, and its command then gets the fallback text. Codes may have gaps between them.
// If a code stood here twice, the first of the two entries would be the one found. The size
// follows from the entries, so no count needs care.
constexpr Hint hints[] = {
    // Point
    {RvoCommand_PointManual, "Create a point drawn directly in the current view coordinate system"},
    {RvoCommand_PointTouch, "Create a touch point drawn directly from the workpiece surface"},
    {RvoCommand_PointTouchNormal,
     "Create the closest touch point from the selected point along the normal direction of the "
     "workpiece surface"},
    {RvoCommand_PointTouchX, "Create the closest touch point from the selected point along the X direction"},
    {RvoCommand_PointTouchY, "Create the closest touch point from the selected point along the Y direction"},
    {RvoCommand_PointTouchZ, "Create the closest touch point from the selected point along the Z direction"},
    {RvoCommand_PointCircleCenter, "Create a center point from the selected circle"},
    {RvoCommand_PointOnContour, "Create a touch point drawn directly from the selected 3D Contour"},
    {RvoCommand_PointContourStart, "Start point from a selected 3D contour to define a contour segment"},
    {RvoCommand_PointContourEnd, "End point from a selected 3D contour to define a contour segment"},
    {RvoCommand_PointCenterOfMark, "Weighted center point from the workpiece surface"},
    {RvoCommand_PointMaximumOfMark,
     "The highest point of the workpiece surface in the current coordinate system"},
    {RvoCommand_PointMinimumOfMark,
     "The lowest point of the workpiece surface in the current coordinate system"},
    {RvoCommand_PointCenterOfElement, "Create a center point from the selected element"},
    {RvoCommand_PointLineLine, "Perpendicular intersection center point between two lines"},
    {RvoCommand_PointLinePlane, "An intersection point between a plane and a line"},
    {RvoCommand_PointCirclePlane, "Intersection points between a plane and a circle"},
    {RvoCommand_PointLineCylinder, "Intersection points between a cylinder and a line"},
    {RvoCommand_PointLineCone, "Intersection points between a cone and a line"},
    {RvoCommand_PointLineSphere, "Intersection points between a sphere and a line"},
    {RvoCommand_PointCircleCylinder, "Intersection points between a cylinder and a circle"},
    {RvoCommand_PointAverage, "Create an average center point from the selected elements"},
    {RvoCommand_PointOnPlane, "Create a projected point from a selected point on a plane"},
    {RvoCommand_PointOnLine, "Create a projected point from a selected point on a line"},
    {RvoCommand_PointOnCylinder, "Create a projected point from a selected point on cylinder surface"},
    {RvoCommand_PointOnCone, "Create a projected point from a selected point on cone surface"},
    {RvoCommand_PointOnSphere, "Create a projected point from a selected point on cylinder surface"},
    {RvoCommand_PointCircleLeastSquares, "Least squares best fit circle center"},
    {RvoCommand_PointCircleLeastDistance, "Best-fit circle center using minimum absolute distance"},
    {RvoCommand_PointCircleInscribed, "Maximum inscribed circle center"},
    {RvoCommand_PointCircleCircumscribed, "Minimum circumscribed circle center"},
    // Line
    {RvoCommand_LineFromPoints, "Create a best-fit line from points"},
    // Circle
    {RvoCommand_CircleFromPoints, "Create a best-fit circle from points"},
    // Ellipse
    {RvoCommand_EllipseFromPoints, "Create a best-fit ellipse from points"},
    // Contour
    {RvoCommand_ContourSensorProfile, "Create sensor profiles of active sensors from the current view"},
    {RvoCommand_ContourProfileImport, "Import sensor profile from the selected sensor"},
    {RvoCommand_ContourProfileExport, "Export sensor profile from the selected sensor profile"},
    // Plane
    {RvoCommand_PlaneDrawn, "Create a plane drawn directly in the current view coordinate system"},
    {RvoCommand_PlaneXY, "Create a plane corresponding to Z = 0 of the current coordinate system"},
    {RvoCommand_PlaneXZ, "Create a plane corresponding to Y = 0 of the current coordinate system"},
    {RvoCommand_PlaneYZ, "Create a plane corresponding to X = 0 of the current coordinate system"},
    {RvoCommand_PlaneFromTouchPoints, "Create a best-fit plane from touch points"},
    {RvoCommand_PlaneFromPaint, "Create a best-fit plane from painted surface"},
    {RvoCommand_PlaneFromPoints, "Create a best-fit plane from points"},
    {RvoCommand_PlaneOffset, "Create offset planes along the selected plane normal"},
    {RvoCommand_PlaneTangentToSphere, "Create a tangent plane from a sphere surface"},
    {RvoCommand_PlanePointParallelToPlane, "Create a plane from a point parallel to a plane"},
    {RvoCommand_PlanePointNormalToPlane, "Create a plane from a point perpendicular to a plane"},
    {RvoCommand_PlanePointParallelToLine, "Create a plane from a point parallel to a line"},
    {RvoCommand_PlaneSymmetry, "Create a plane of symmetry from two planes"},
    {RvoCommand_PlaneLineParallelToLine, "Create a plane from a line parallel to a line"},
    // Sphere
    {RvoCommand_SphereFromPoints, "Create a best-fit sphere from points"},
    // Cylinder
    {RvoCommand_CylinderFromPoints, "Create a best-fit cylinder from points"},
    // Cone
    {RvoCommand_ConeFromPoints, "Create a best-fit cone from points"},
    // Contour3D
    {RvoCommand_Contour3DBorder, "Create a 3D boundary contour from the selected surface segment"},
    {RvoCommand_Contour3DOffset,
     "Create a 3D offset contour with the same surface normal from the selected 3D contour"},
    {RvoCommand_Contour3DSplit, "Split a selected 3D contour into two profiles using two drawn touch points"},
    {RvoCommand_Contour3DExport, "Export the selected contour profile in text format with X, Y, Z, A, B, T"},
    {RvoCommand_Contour3DAxesMove,
     "Generate axes motion parameter profiles from the selected contour and reference coordinate"},
    {RvoCommand_Contour3DRobotMove,
     "Generate robot motion transform profiles from the selected contour and reference coordinate"},
    {RvoCommand_Contour3DSensorMove,
     "Generate axes motion parameter profiles from the selected contour and the active Qa sensor"},
    // Surface
    {RvoCommand_SurfaceFromPoints, "Create a smooth surface segment from drawn touch points"},
    // Group
    {RvoCommand_GroupMachine5Axes, "For visualization, create a system with 5 axes of movement"},
    {RvoCommand_GroupRobot6Axes, "For visualization, create a 6 axes robot"},
    // Coordinate
    {RvoCommand_SystemOriginal, "Reset coordinate system to its original state"},
    {RvoCommand_SystemOfView, "Adopt the current view coordinate system"},
    {RvoCommand_SystemCentered, "Center the workpiece according to the bounding box"},
    {RvoCommand_SystemWeighted, "Center the workpiece in a weighted manner"},
    {RvoCommand_SystemInput, "Create an empty editable element for manual input"},
    {RvoCommand_SystemOfElement, "Apply the local coordinate system of the selected elements"},
    {RvoCommand_SystemByPoints, "Create a coordinate system with control point pairs drawn"},
    {RvoCommand_SystemNormalToZ,
     "Align the workpiece so that the normal of the plane element is in the Z direction"},
    {RvoCommand_SystemNormalToX,
     "Align the workpiece so that the normal of the plane element is in the X direction"},
    {RvoCommand_SystemNormalToY,
     "Align the workpiece so that the normal of the plane element is in the Y direction"},
    {RvoCommand_SystemCenterOfElement, "Apply the local coordinate center of the selected elements"},
    {RvoCommand_SystemBetween,
     "Align the workpiece so that the center normal is the Z axis and the Y axis is perpendicular to "
     "both normals"},
    {RvoCommand_SystemTurnX, "Rotate the workpiece around the X axis"},
    {RvoCommand_SystemTurnY, "Rotate the workpiece around the Y axis"},
    {RvoCommand_SystemTurnZ, "Rotate the workpiece around the Z axis"},
    {RvoCommand_SystemTurnAxis, "Rotate the workpiece around a defined axis"},
    {RvoCommand_SystemMoveX, "Move the workpiece along the X axis"},
    {RvoCommand_SystemMoveY, "Move the workpiece along the Y axis"},
    {RvoCommand_SystemMoveZ, "Move the workpiece along the Z axis"},
    {RvoCommand_SystemMoveAxis, "Move the workpiece along a defined axis"},
    {RvoCommand_SystemSensorPose, "Determine the active sensor pose from two touch points"},
    {RvoCommand_SystemSensorFrames,
     "Trying to create optimal axis parameters for scanning frames based on the selected interesting "
     "surface"},
};

}

// Does not return null: a known code gives the text from the table, any other number, negative
// ones included, gives the fallback sentence. The caller does not own the result and must not free
// it. A pointer into the table stays good for the whole run, while the fallback text holds only
// until the same thread asks for another unknown code. Since the caller can't tell which of the
// two it got, it has to treat each result as short-lived.
const char* RvoElementItem_DefaultCommandHint(z32s command) {
    // Finds the first entry whose code is not less than the wanted one. The empty braces stand for
    // the default comparison with less-than, and the last argument makes the search compare the
    // command field instead of whole entries, so no Hint has to be built for the key.
    const Hint* hint = std::ranges::lower_bound(hints, command, {}, &Hint::command);
    // Both tests are needed, and in this order. A code above the last entry gives the end of the
    // table, which must not be dereferenced. A code that falls in a gap gives the next larger
    // entry, whose text belongs to another command. With entries for 10 and 12, for example, a
    // search for 11 stops at 12, and only the comparison rejects it.
    if (hint != std::end(hints) && hint->command == command) return hint->text;
    // Static, so that the pointer outlives the call, and one per thread, so that two threads
    // asking at the same time don't write over each other's text. Within one thread the next
    // unknown code overwrites it, so two fallback results can't be held side by side.
    static thread_local char text[256]; // callers copy it at once
    // The fixed part takes 36 characters and a 32-bit number at most 11 with its sign, so with the
    // closing zero 48 bytes are enough and nothing is cut off. A longer wording has to stay within
    // the 256 bytes.
    zStrPrintf(text, sizeof text, "Not implemented yet! Command Index: %d", command);
    return text;
}
