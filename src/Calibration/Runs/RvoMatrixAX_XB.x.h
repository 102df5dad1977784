#pragma once

#include "Calibration/Runs/RvoMatrixAX_XB.h"

// Like AddMatirx, for a body that looks the same from both ends: the poses that it has for one and the other.
// Which of them belong together, the run finds out.
zResult addBar(RvoMatrixAX_XB* solver, const RvoTransform3D& body, const RvoTransform3D& fromOtherEnd,
               const RvoTransform3D& robot);

// The robot's poses only fit mirror images of the bodies.
bool fitsMirrored(const RvoMatrixAX_XB* solver);
