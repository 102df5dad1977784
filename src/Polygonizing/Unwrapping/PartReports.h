// What the tools for parts on axes tell those who look for a fault: tables on the console, in the printing
// debug mode, and maps in output slots. The job's ID says what is asked for.
#pragma once

#include "InfoManage/Job/CalibrationReport.h"
#include "Polygonizing/Unwrapping/PartMarks.h"

enum class PartReport { Movement = 1, Alignment = 2, Outlines = 4, Gaps = 8, Maps = 16 };
bool isAskedFor(RvoGlobalParams* params, PartReport report);

// Where a part lies, and how far it and its marks are off another one along the axis. What wasn't found is
// "nan".
void printAlignment(const CalibrationReport& console, z32s run, const RvoCoordinate& pose, z64f shift,
                    const PartMark (&marks)[2], const PartMark (&expected)[2]);

// Gives out the unrolled radii when the job's ID asks for maps.
zResult outputRadiiForDebugging(const PartMap& part);
