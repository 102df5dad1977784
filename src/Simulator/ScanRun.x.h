// A run of the simulator: which sensors scan in which way, and where their maps go.
#pragma once

#include "DataManage/OutputSlots.h"
#include "Platform/zDataTree.h"
#include "Simulator/RvoSimulator.x.h"

// What an item's mode asks for, and of which sensors.
enum RvoSimulatorMode : z32s {
    RvoSimulatorMode_Mesh, // no scan
    RvoSimulatorMode_PointsOfActive,
    RvoSimulatorMode_PointsOfFirstHalf,
    RvoSimulatorMode_PointsOfSecondHalf,
    RvoSimulatorMode_PointsOfAll,
    RvoSimulatorMode_HeightsOfActive,
    RvoSimulatorMode_HeightsOfFirstHalf,
    RvoSimulatorMode_HeightsOfSecondHalf,
    RvoSimulatorMode_HeightsOfAll
};
enum RvoExportFrames : z32s { // which scans go to files as well
    RvoExportFrames_None,
    RvoExportFrames_ConveyorSections,
    RvoExportFrames_MovingTarget
};

struct ScanRun {
    RvoSimulator* simulator;
    RvoElementItem* item;
    z32s mode;
    z32s exportFrames;
    z32s sensorCount, frameCount;
    bool hasIntensity;
    bool areAllOnAxes;    // every sensor has an axis that carries it
    Buffer<z32s> sensors; // that scan now
    z32s currentSensor = 0, currentFrame = 0;
    bool seesAnything = false;

    bool wantsPoints() const {
        return mode >= RvoSimulatorMode_PointsOfActive && mode <= RvoSimulatorMode_PointsOfAll;
    }
    bool wantsHeights() const {
        return mode >= RvoSimulatorMode_HeightsOfActive && mode <= RvoSimulatorMode_HeightsOfAll;
    }
    RVOElementSurfaceData* surface() const { return RvoElementItem_Surface(item); }
    const RvoSimulatorSlot& slotOf(z32s sensor) const { return simulator->slots[sensor]; }
};

zResult scanRotary(ScanRun& run); // the parts turn below sensors that stand still

// ---- files: a data tree with the maps of all frames

class ScanFile {
public:
    // For what the run makes. `bandColumns` is the width of a sensor's part in a point cloud of several, or
    // 0.
    zResult open(const ScanRun& run, z64s bandColumns);
    zResult addFrame(z32s frame, const OutputMap& output); // nothing without an open file
    zResult close(const ScanRun& run);                     // stores it, or tells the user why not

private:
    Owned<zDataTree> tree_;
    zDataItem* root_ = nullptr;
    zText256 path_ = "";
};

// Cuts a map into sections of equal length, one for each frame, and stores these.
zResult storeSections(ScanRun& run, const OutputMap& output, z64s bandColumns, z64f rowPitch);

// ---- outputs

// The maps of the sensors go into the item's surface data, side by side or as an item for each sensor, as it
// has outputs for them. With the frames of an open file, it gets one more.
zResult outputScan(ScanRun& run, ScanFile* file);
// The profile of the sensor on display, where the motion stands, goes into the item.
zResult outputProfile(ScanRun& run);
