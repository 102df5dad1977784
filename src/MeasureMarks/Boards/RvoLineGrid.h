// Finds the lines of a grid board in a scan with grey values, and the distortion that they show.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoLineGrid);

SXL_API zResult RvoLineGrid_Construct(RvoLineGrid** tool, zAlloc* allocator);
// Fits MCX, MCY, CMX and CMY of the job's global parameters: between map positions (mm from the middle pixel)
// and the board, whose lines are BoardWidth apart. The surface's mask becomes 1 on the part of the board that
// was used. A board without lines is no failure: the item isn't measured then.
SXL_API zResult RvoLineGrid_Run(RvoLineGrid* tool, RvoElementItem* item);
