// Where bodies lie that turn before a line sensor, roughly: what TurningFit starts from. Of the sensor, X and
// B are found, too; all else of it stays as it comes.
//
// They return 0 when the scan doesn't show the body; `missing` then tells the user why.
#pragma once

#include "Calibration/Runs/TurningTable/TurningBody.h"

// Along the axis of the table: a bar, as wide as that in x and y, or a cylinder.
zResult findSquareBar(const SensorScan& scan, z64f width, z64f length, TurningBody& body);
zResult findCylinder(const SensorScan& scan, z64f radius, TurningBody& body);

// Across it: two balls with a bar between them, which is round or has the width. The balls' distance is that
// of their middles. Part 0 is the pair of balls or the square bar, whose balls are parts of their own.
struct BallsOnBar {
    z64f ballRadius, distance, barRadius = 0, barWidth = 0;
};
zResult findBallBar(const SensorScan& scan, const BallsOnBar& size, RvoJobQueue* queue, TurningBody& body);
zResult findBarWithBalls(const SensorScan& scan, const BallsOnBar& size, RvoJobQueue* queue,
                         TurningBody& body);
// From then on the balls are one part, as far apart as that.
void joinBalls(const BallsOnBar& size, TurningBody& body);

// One or two checker boards at an angle to each other.
struct TurningBoards {
    Buffer<TurningCorner> corners;
    bool hasMark[2] = {}; // at the origin of the board; else that is any of its corners
};
zResult findBoards(const SensorScan& scan, const Map<z8u>& greys, z64f squareWidth, RvoJobQueue* queue,
                   TurningBoards& boards, TurningBody& body);
