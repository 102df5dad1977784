#pragma once

#include "Calibration/Runs/Machines/RvoMatrixAX_XB.h"

// Like AddMatirx, for a body that looks the same from both ends: the poses that it has for one and the other.
// Which of them belong together, the run finds out.
zResult addBar(RvoMatrixAX_XB* solver, const RvoTransform3D& body, const RvoTransform3D& fromOtherEnd,
               const RvoTransform3D& robot);

// Whether the bodies are shown as mirror images, as far as the job knows: scans in which the body always lies
// at one place don't tell.
void expectMirrored(RvoMatrixAX_XB* solver, bool isMirrored);
