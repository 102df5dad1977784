// A checker board in the scan of a sensor that sees grey values, too: its corners as points in space.
#pragma once

#include "Calibration/Runs/ScanImage.h"

struct SeenBoard {
    RvoPlaneRecord* record = nullptr;
    // From the board to the scan, roughly. Columns lead along x, rows along y, and z to the sensor. The
    // origin is the middle of the square with the mark, or else of the one after the first corner.
    RvoTransform3D toScan = unitTransform;
    bool hasMark = false, isBright = false; // the latter: that square
    z64s firstCorner = 0, cornerCount = 0;  // 0: there is no board
};

// Looks at the pixels of a plane that was found, for squares of that width (mm). Adds the corners, which know
// their places on the board.
zResult findBoard(RvoJobQueue* queue, const ScanImage& scan, RvoPlaneRecord& record, z64f width,
                  SeenBoard& board, Buffer<BodyPoint>& corners);
