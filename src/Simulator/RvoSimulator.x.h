// The simulator from inside: its scene, the builders' working values, and what each sensor sees.
#pragma once

#include "Calibration/Bodies/RvoCuboidGaugePlate.h"
#include "Calibration/Bodies/RvoInclinedPyramid.h"
#include "Calibration/Bodies/RvoPyramidGrid.h"
#include "Calibration/Bodies/RvoSidePyramid.h"
#include "Calibration/Bodies/RvoSphereArrayPlate.h"
#include "Calibration/Bodies/RvoWedgePyramid.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"
#include "Simulator/RvoSimulator.h"

constexpr z32s simulatorSlots = 16;
constexpr z32s simulatedSensors = 100; // one for each sensor and frame

// What a sensor measures on: a column for each x, a row for each y (degrees of the R axis in rotary scans),
// and heights in whole steps.
struct RvoSimulatorGrid {
    z32s columns = 16, rows = 16;
    zPoint3d64f start = {}; // of column 0, row 0 and height 0
    zPoint3d64f pitch = {};
    zPoint64f end = {};
    zPoint64f outputStart = {}; // differs from the start on reversed axes: the output runs the other way
    z64f centreY = 0;           // where the motion stands
    z64f scalingY = 1;          // of the motion; the output's y is divided by it
    z64f zMinimum = 0, zMaximum = 0;
    bool xReversed = false, yReversed = false, zReversed = false;
    RvoCoordinate camera; // in the sensor's frame
};

struct RvoSimulatorSlot {
    Owned<zArray2> Range;         // z32s heights of a scan, or z16s of a stream with -32768 for no data
    Owned<zArray2> ScanIntensity; // z16s; 0 no data, up to 255 measured, below 0 seen too steeply
    Owned<zArray2> RawRange;      // zPoint3d16s
    Owned<zArray2> Intensity;     // z8u, of a stream
    RvoSimulatorGrid grid;
    z64f lowest = 0, highest = 0; // measured heights, mm
    bool isEmpty = true;          // nothing was measured
    RvoTransform3D sceneToSensor = unitTransform;
    RvoTransform3D gridToScene = unitTransform, sceneToGrid = unitTransform;
    RvoTransform3D gridAxes = unitTransform; // of the sensor's main coordinate, which may shear them
    RvoTransform3D sensorToAxis = unitTransform, bodyToAxis = unitTransform; // rotary scans

    // Streams: where their sensors' parts begin and end.
    z32s recordCount = 0;
    z64f firstX = 0, lastX = 0;
    z64s rowSum = 0;
    z32s hasIntensity = 0;
};

// A sensor's part of a stream in one frame.
struct RvoSimulatedSensor {
    RvoCoordinate pose; // may have errors
    z32s columns = 0, rows = 0;
    z32s startColumn = 0, startRow = 0;
    zPoint3d64f scale = {0.025, 0.025, 0.001};
    zPoint3d64f range = {}, offset = {};
    z32s streamIndex = 0, sensorIndex = 0, sensorType = 0;
    bool isValid = false;
};

struct RvoSimulator : zObject {
    RvoSimulator& all() { return *this; }

    RvoSimulatorParameter parameter; // a copy
    RvoGlobalParams* globalParams = nullptr;
    RvoSensorConfig* sensorConfig = nullptr;
    RvoElementMapIO* elementMapIO = nullptr;
    RvoJobQueue* jobQueue = nullptr;
    Held<RvoGeomBcd> bcdFile; // the scene

    // ---- for the builders of bodies
    Owned<RvoGeomBcd> partBcd; // what the builder in progress makes; see addPartToScene
    RvoGeomBcdSettings meshSettings;
    z64f maxBodySize = 0; // mm
    Held<RvoWedgePyramid> wedgePyramid;
    Held<RvoPyramidGrid> pyramidGrid;
    Held<RvoCuboidGaugePlate> cuboidPlate;
    Held<RvoSidePyramid> sidePyramid;
    Held<RvoSphereArrayPlate> sphereArrayPlate;
    Held<RvoInclinedPyramid> inclinedPyramidArray;

    // ---- what the sensors see
    RvoSimulatorSlot slots[simulatorSlots];
    RvoSimulatedSensor sensors[simulatedSensors];
    z32s dataSource = 0; // 0 top, 1 bottom, 4 both, -1 none
    z32s dataType = 1;   // RvoInputDataType
    z32s changed = 1;
    z64u seed = 1;          // of the noise
    z32s firstScanned = -1; // sensor of the last run
};

// How the part moves below sensors that have no axes of their own. Y counts when both are in use.
enum class ScanMotion { None, Linear, Rotary };
inline ScanMotion motionOf(RvoSensorConfig* config) {
    return RvoSensorConfig_AxisUsed(config, RvoAxisSlot_Y)   ? ScanMotion::Linear
           : RvoSensorConfig_AxisUsed(config, RvoAxisSlot_R) ? ScanMotion::Rotary
                                                             : ScanMotion::None;
}

zResult makeScene(RvoSimulator* simulator); // an empty one, unless it has one of its own
// Appends the part mesh to the scene and destroys it: the last step of every builder. A scene that isn't the
// simulator's own stays as it is, and a new one begins.
zResult addPartToScene(RvoSimulator* simulator);
