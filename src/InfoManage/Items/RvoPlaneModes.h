// What can be chosen for planes.
#pragma once

#include "Platform/Declare.h"

// Which plane is meant where there are several, and so which outliers the fits expect.
enum RvoPlaneChoice : z32s {
    RvoPlaneChoice_Largest,         // outliers on both sides
    RvoPlaneChoice_Top,             // the upper one of two: outliers below it
    RvoPlaneChoice_Bottom,          // the lower one of two: outliers above it
    RvoPlaneChoice_WithoutOutliers, // that of all points in the first fit; the refined one leaves outliers
                                    // out
    RvoPlaneChoice_AllPoints,       // no outliers at all
    // The first fit has only the points of the chosen plane left, the refined one expects the other plane's.
    RvoPlaneChoice_TopChosen,
    RvoPlaneChoice_BottomChosen
};

// What the profile data of the plane's item holds.
enum RvoPlaneProfile : z8u {
    RvoPlaneProfile_None,
    RvoPlaneProfile_Heights,
    RvoPlaneProfile_Deviations,
    RvoPlaneProfile_Histogram, // of the deviations: x deviation, y count, z share in %
    RvoPlaneProfile_OuterCircle = 7,
    RvoPlaneProfile_InnerCircle,
    RvoPlaneProfile_BothCircles = 12
};
