// The part that others are compared with, as a calibration of the axes keeps it in a job's settings.
//
// They have six polynomials of 45 numbers, which hold it instead of coefficients, one for each signal of the
// stepped part:
//
//     0 to 18, 19 to 37    the real and the imaginary parts of the first waves
//     38 to 40 of the first one    the lowest height, the highest one, the distance of rows; mm
//     41 to 44 of the first one    height and angle of the edge with its gap, and of the rod; 0 for none
//     38 to 43 of the others       how the ellipse of the outline changes with the height: its centre, its
//                                  semi-axes and its angle, each with the terms of the stepped part
#pragma once

#include "Polygonizing/Unwrapping/PartMarks.h"
#include "Polygonizing/Unwrapping/SteppedPart.h"

struct RvoGlobalParams;

struct PartTemplate {
    SteppedPart part; // smoothed
    AngleSeries waves[SteppedPart::signalCount];
    z64f pitch = 0, heightStep = 0; // mm
    PartMark edge, rod;

    zResult store(RvoGlobalParams* params) const;
    // `isFound` is false when the settings have none.
    zResult read(RvoGlobalParams* params, bool& isFound);
    // How much higher another part stands along its axis, by how thick both are at each height. NaN when
    // that doesn't show.
    zResult findShift(const PartMap& other, z64f& shift) const;
    // Writes its mesh to a file when the user has asked for that, once.
    zResult storeMesh(RVOElementSurfaceData* surface, RvoGlobalParams* params) const;
};
