// What the host tells about a command: the hints, in the order of the commands' codes.
#include "InfoManage/Items/RvoElementItem.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

struct Hint {
    z32s command;
    const char* text;
};

constexpr Hint hints[] = {
    // Point
    {1001, "Create a point drawn directly in the current view coordinate system"},
    {1002, "Create a touch point drawn directly from the workpiece surface"},
    {1003, "Create the closest touch point from the selected point along the normal direction of the "
           "workpiece surface"},
    {1004, "Create the closest touch point from the selected point along the X direction"},
    {1005, "Create the closest touch point from the selected point along the Y direction"},
    {1006, "Create the closest touch point from the selected point along the Z direction"},
    {1007, "Create a center point from the selected circle"},
    {1008, "Create a touch point drawn directly from the selected 3D Contour"},
    {1009, "Start point from a selected 3D contour to define a contour segment"},
    {1010, "End point from a selected 3D contour to define a contour segment"},
    {1011, "Weighted center point from the workpiece surface"},
    {1012, "The highest point of the workpiece surface in the current coordinate system"},
    {1013, "The lowest point of the workpiece surface in the current coordinate system"},
    {1017, "Create a center point from the selected element"},
    {1018, "Perpendicular intersection center point between two lines"},
    {1019, "An intersection point between a plane and a line"},
    {1020, "Intersection points between a plane and a circle"},
    {1021, "Intersection points between a cylinder and a line"},
    {1022, "Intersection points between a cone and a line"},
    {1023, "Intersection points between a sphere and a line"},
    {1024, "Intersection points between a cylinder and a circle"},
    {1025, "Create an average center point from the selected elements"},
    {1026, "Create a projected point from a selected point on a plane"},
    {1027, "Create a projected point from a selected point on a line"},
    {1028, "Create a projected point from a selected point on cylinder surface"},
    {1029, "Create a projected point from a selected point on cone surface"},
    {1030, "Create a projected point from a selected point on cylinder surface"},
    {1067, "Least squares best fit circle center"},
    {1068, "Best-fit circle center using minimum absolute distance"},
    {1069, "Maximum inscribed circle center"},
    {1070, "Minimum circumscribed circle center"},
    // Line
    {1506, "Create a best-fit line from points"},
    // Circle
    {2010, "Create a best-fit circle from points"},
    // Ellipse
    {2504, "Create a best-fit ellipse from points"},
    // Contour
    {3514, "Create sensor profiles of active sensors from the current view"},
    {3515, "Import sensor profile from the selected sensor"},
    {3516, "Export sensor profile from the selected sensor profile"},
    // Plane
    {4501, "Create a plane drawn directly in the current view coordinate system"},
    {4512, "Create a plane corresponding to Z = 0 of the current coordinate system"},
    {4513, "Create a plane corresponding to Y = 0 of the current coordinate system"},
    {4514, "Create a plane corresponding to X = 0 of the current coordinate system"},
    {4515, "Create a best-fit plane from touch points"},
    {4516, "Create a best-fit plane from painted surface"},
    {4517, "Create a best-fit plane from points"},
    {4519, "Create offset planes along the selected plane normal"},
    {4525, "Create a tangent plane from a sphere surface"},
    {4526, "Create a plane from a point parallel to a plane"},
    {4527, "Create a plane from a point perpendicular to a plane"},
    {4528, "Create a plane from a point parallel to a line"},
    {4529, "Create a plane of symmetry from two planes"},
    {4530, "Create a plane from a line parallel to a line"},
    // Sphere
    {5005, "Create a best-fit sphere from points"},
    // Cylinder
    {5510, "Create a best-fit cylinder from points"},
    // Cone
    {6004, "Create a best-fit cone from points"},
    // Contour3D
    {6502, "Create a 3D boundary contour from the selected surface segment"},
    {6503, "Create a 3D offset contour with the same surface normal from the selected 3D contour"},
    {6504, "Split a selected 3D contour into two profiles using two drawn touch points"},
    {6505, "Export the selected contour profile in text format with X, Y, Z, A, B, T"},
    {6506, "Generate axes motion parameter profiles from the selected contour and reference coordinate"},
    {6507, "Generate robot motion transform profiles from the selected contour and reference coordinate"},
    {6509, "Generate axes motion parameter profiles from the selected contour and the active Qa sensor"},
    // Surface
    {7503, "Create a smooth surface segment from drawn touch points"},
    // Group
    {8546, "For visualization, create a system with 5 axes of movement"},
    {8547, "For visualization, create a 6 axes robot"},
    // Coordinate
    {9501, "Reset coordinate system to its original state"},
    {9502, "Adopt the current view coordinate system"},
    {9503, "Center the workpiece according to the bounding box"},
    {9504, "Center the workpiece in a weighted manner"},
    {9505, "Create an empty editable element for manual input"},
    {9506, "Apply the local coordinate system of the selected elements"},
    {9507, "Create a coordinate system with control point pairs drawn"},
    {9518, "Align the workpiece so that the normal of the plane element is in the Z direction"},
    {9519, "Align the workpiece so that the normal of the plane element is in the X direction"},
    {9520, "Align the workpiece so that the normal of the plane element is in the Y direction"},
    {9521, "Apply the local coordinate center of the selected elements"},
    {9522, "Align the workpiece so that the center normal is the Z axis and the Y axis is perpendicular to "
           "both normals"},
    {9523, "Rotate the workpiece around the X axis"},
    {9524, "Rotate the workpiece around the Y axis"},
    {9525, "Rotate the workpiece around the Z axis"},
    {9526, "Rotate the workpiece around a defined axis"},
    {9527, "Move the workpiece along the X axis"},
    {9528, "Move the workpiece along the Y axis"},
    {9529, "Move the workpiece along the Z axis"},
    {9530, "Move the workpiece along a defined axis"},
    {9531, "Determine the active sensor pose from two touch points"},
    {9532, "Trying to create optimal axis parameters for scanning frames based on the selected interesting "
           "surface"},
};

}

const char* RvoElementItem_DefaultCommandHint(z32s command) {
    const Hint* hint = std::ranges::lower_bound(hints, command, {}, &Hint::command);
    if (hint != std::end(hints) && hint->command == command) return hint->text;
    static thread_local char text[256]; // callers copy it at once
    zStrPrintf(text, sizeof text, "Not implemented yet! Command Index: %d", command);
    return text;
}
