// Where bodies lie that turn before a line sensor, roughly: what TurningFit starts from. Of the sensor, X and
// B are found, too; it comes with the rest as it is configured.
//
// They return 0 when the scan doesn't show the body.
#pragma once

#include "Calibration/Runs/TurningBody.h"

// A bar along the axis of the table, and how wide it is in x and y.
zResult findSquareBar(const SensorScan& scan, z64f width, z64f length, TurningBody& body);
