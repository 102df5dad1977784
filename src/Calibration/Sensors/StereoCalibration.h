// The calibration of a stereo sensor: two cameras and a projector.
//
// The factory's file has grids over the cameras' rectified pictures. A cell has a row of levels, each with a
// point in space: what is seen there when the other camera sees it so many steps further to the right, or
// when the projector's phase is so large. The block, as files and the sensor configuration hold it, has
// polynomials instead.
#pragma once

#include "Calibration/Sensors/FactoryCalibration.x.h"
#include "Utilities/Files/RvoSystemPool.h"
#include "Utilities/Files/TreeRecords.h"

struct StereoCamera {
    z32s width, height;  // pixels
    RvoCoordinate pose;  // its place, and the way from directions in the sensor's frame to its own
    z64f pixelX, pixelY; // mm
    z64f constant;       // the lens; see CameraLens
    z64f a1, a2, a3, b1, b2;
    z64f x0, y0;
    z64f reserved[2];
    z64f deviation; // of the fit, mm on the sensor
    // Over places on the sensor, in mm: what the lens leaves over, and where the rays meet the plane z = 0.
    StoredPolynomial residualX, residualY, planeX, planeY;

    // Files and pools may say anything, and maps of this size are made.
    bool hasPicture() const {
        constexpr z64s mostPixels = z64s(1) << 26;
        return width > 0 && height > 0 && z64s(width) * height <= mostPixels;
    }
};
static_assert(sizeof(StereoCamera) == 888 && offsetof(StereoCamera, residualX) == 168);

// Corrections in mm over x and y, for eleven heights from the lowest point to the highest.
struct LayeredPolynomial {
    static constexpr z32s count = 11;
    StoredPolynomial layers[count];

    z64f at(z64f x, z64f y, z64f layer) const { // between two layers a blend of both
        const z32s lower = std::clamp(toInt32(layer), 0, count - 2);
        const z64f upwards = std::clamp(layer - lower, 0.0, 1.0);
        return (1 - upwards) * layers[lower].at(x, y) + upwards * layers[lower + 1].at(x, y);
    }
};

struct RvoQbCalibrationParams {
    z32u Version;
    z32u SensorType;
    z32u Id; // the serial number
    z32u reserved0;
    StereoCamera cameras[3];                                 // the last one isn't used
    LayeredPolynomial correctionX, correctionY, correctionZ; // of points that both cameras see
    LayeredPolynomial phaseCorrection[2];                    // of heights by the phase, for each camera
    // A phase p gives the height p2 (p - p1) / (p3 - (p - p1)). The three numbers over places in the plane z
    // = 0.
    StoredPolynomial phase1[2], phase2[2], phase3[2];
    StoredPolynomial toPixelX[2], toPixelY[2]; // from the grid to the pixels
    StoredPolynomial toGridX[2], toGridY[2];   // from places on the sensor to the grid, in steps
    z32u reserved1;
    RvoCoordinate sensorFrame; // in the factory's frame, with heights upwards
    z32f heightMin, heightMax; // of all points and 0
    z32f phase3Min[2], phase3Max[2], phase2Min[2], phase2Max[2];
    zPoint3d64f fieldOfView;
    z64f ProjectionResolution;
    z32u ProjectionXCount, ProjectionYCount, ProjectionXStep, ProjectionYStep;
    z32u DisparityCount, PhaseCount[2]; // points
    z32u DisparityXCount, DisparityYCount;
    z32u disparityLevels;
    z32u DisparityXStep, DisparityYStep, DisparityDStep;
    z32s DisparityXBegin, DisparityYBegin, disparityMin;
    z32u PhaseXCount, PhaseYCount;
    z32u phaseLevels;
    z32u PhaseXStep, PhaseYStep, PhasePStep;
    z32s PhaseXBegin, PhaseYBegin, phaseMin;
    z32u reserved2;
    z64f Temperature;
    zText32 Timestamp;

    z64f layerOf(z64f height) const { return (height - heightMin) * 10 / (heightMax - heightMin); }
};
static_assert(sizeof(RvoQbCalibrationParams) == 15376 &&
              offsetof(RvoQbCalibrationParams, correctionX) == 2680 &&
              offsetof(RvoQbCalibrationParams, phase1) == 12580 &&
              offsetof(RvoQbCalibrationParams, toGridY) == 14740 &&
              offsetof(RvoQbCalibrationParams, sensorFrame) == 15104 &&
              offsetof(RvoQbCalibrationParams, fieldOfView) == 15200 &&
              offsetof(RvoQbCalibrationParams, DisparityXCount) == 15260 &&
              offsetof(RvoQbCalibrationParams, phaseMin) == 15328 &&
              offsetof(RvoQbCalibrationParams, Timestamp) == timeStampInSeries3);

// A grid of the factory's file. The points of a cell follow each other, those of the next cell behind them.
struct PointGrid {
    static constexpr z32s emptyCell = INT32_MIN;
    static constexpr z32f noPoint = -3.4028235e38f;

    StoredMap<zPoint32s> cells; // x: the first level's value, y: how many there are
    StoredArray<z32f> x, y, z;  // mm; z leads away from the sensor

    // Calls work(row, column, level, value, point) for every point, heights upwards.
    template <class Work> void forEachPoint(z32s step, Work&& work) const {
        const Map<zPoint32s> map = cells.map();
        z64s next = 0;
        for (z64s row = 0; row < map.rows; ++row)
            for (z64s column = 0; column < map.columns; ++column) {
                const zPoint32s cell = map.at(row, column);
                if (cell.x == emptyCell || cell.y < 1) continue;
                for (z32s level = 0; level < cell.y; ++level, ++next) {
                    const z32f px = x.items()[next], py = y.items()[next], pz = z.items()[next];
                    if (px == noPoint || py == noPoint || pz == noPoint) continue;
                    work(row, column, level, z64f(cell.x) / step + level, zPoint3d64f{px, py, -pz});
                }
            }
    }
};

struct StereoFile {
    RvoQbCalibrationParams block = {};
    z32u id = 0;
    StoredMap<z32s> projectionX[2], projectionY[2]; // the cameras' pixels in the grid, in steps
    PointGrid disparity, phase[2];

    zResult load(const char* path); // 0 for a damaged file
    zResult save(const char* path);
};

zResult calculateStereo(RvoJobQueue* queue, const StereoFile& file, const RvoCoordinate (&starts)[2],
                        RvoQbCalibrationParams& block);
// Makes the grids anew from the block.
zResult fillStereoFile(RvoJobQueue* queue, StereoFile& file);
