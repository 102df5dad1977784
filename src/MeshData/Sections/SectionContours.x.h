// The lines of a section as contours of evenly spaced points.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"
#include "MeshData/Sections/MeshSection.x.h"

// Joins lines across gaps of less than five spacings, or where a vertex is missing, closes those whose ends
// are as near, and drops what is shorter than five spacings. Each contour ends near the start of the next
// one; the longest is the last. A section of more than `most` points is none: zFailure_BadArgument.
zResult sampleContours(const MeshSection& section, z64f spacing, z64s most, Buffer<RvoProfilePoint>& points);
