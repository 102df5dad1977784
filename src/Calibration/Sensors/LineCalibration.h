// The calibration of a line sensor as files and the sensor configuration hold it.
#pragma once

#include "Calibration/Sensors/FactoryCalibration.x.h"
#include "Utilities/Files/RvoSystemPool.h"

struct RvoQaCalibParams {
    z32u Version;
    z32u SensorType;
    z32u Id;                    // the serial number
    z32u LineCount, SliceCount; // laser lines, image columns
    z32s WindowX, WindowY;
    z32u WindowWidth, WindowHeight, XSubsampling, YSubsampling;
    z32u reserved0;
    z32s CentreColumns; // values for each polynomial of the file
    z32f MinZ, MaxZ;    // of all points, mm
    z32u reserved1;
    z32s Width, Height;
    RvoCoordinate CameraPose; // X, Y, Z and the angles about x, y and z
    z64f PixelSizeX, PixelSizeY, C;
    z64f A1, A2, A3, B1, B2; // the lens
    z64f Xo, Yo;
    z64f SensorTilt, SensorTilt2; // radians
    z64f Residue;                 // of the camera's fit, mm on the sensor
    // In mm, over places on the sensor: what the camera leaves over, and the points themselves.
    StoredPolynomial ResidualPolyX;
    z32f reserved2[45];
    StoredPolynomial ModelPolyX, ModelPolyZ;
    z32f reserved3[6];
    StoredPolynomial ResidualPolyZ;
    zText32 Timestamp;
    z32u reserved4;
};
static_assert(sizeof(RvoQaCalibParams) == 1192 && offsetof(RvoQaCalibParams, CameraPose) == 72 &&
              offsetof(RvoQaCalibParams, ResidualPolyX) == 232 &&
              offsetof(RvoQaCalibParams, ModelPolyX) == 592 &&
              offsetof(RvoQaCalibParams, ResidualPolyZ) == 976 &&
              offsetof(RvoQaCalibParams, Timestamp) == timeStampInSeries2);
