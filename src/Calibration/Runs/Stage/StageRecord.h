// What one sensor's calibration at a stage hands on to the step that aligns all sensors: what it has found,
// and the points that this rests on. It goes through a file when each sensor has a run of its own.
#pragma once

#include "Calibration/Runs/Stage/StageFit.h"
#include "Utilities/Files/TreeRecords.h"

struct FaceCell {              // the mean of neighbouring points on a face
    zPoint3d64f place = {};    // as the sensor sees it
    zPoint3d64f straight = {}; // with the sensor no longer askew
    zPoint3d64f facePoint = {}, faceNormal = {};
    z8s clamping = 0;
    z8s reserved1 = 0;
    z16s frame = 0, face = 0; // the latter in the list of the plate's side; -1 in a cell without points
    z16s reserved2 = 0;
    z32s count = 0;
    z32s reserved3 = 0;
    z64f axes[4] = {}; // X, Y, Z and the turn
    z64f distance = 0; // from the face, mm

    StageFrame stageFrame() const { return {{axes[0], axes[1], axes[2]}, axes[3], clamping}; }
};
static_assert(sizeof(FaceCell) == 152 && offsetof(FaceCell, clamping) == 96 &&
              offsetof(FaceCell, count) == 104 && offsetof(FaceCell, axes) == 112);

struct StagePose {
    RvoTransform3D transform = unitTransform;
    RvoCoordinate coordinate;

    void set(const RvoTransform3D& pose) {
        transform = pose;
        coordinate = RvoGeomCommon_CoordinateParams(pose);
    }
};

struct StageRecord {
    z64s time = 0; // when it was stored
    z64s jobKey = 0;
    StagePose main;    // how the sensor stands askew
    StagePose rigid;   // how the sensor is turned against its nominal pose
    StagePose axes;    // the stage's frame, as the plate sees it; the place is that of the axis that turns
    StagePose sensor;  // in the stage's frame
    StagePose nominal; // as it was configured; the coordinate has the place that was found
    StagePose plates[2];
    RvoTransform3D directions = unitTransform; // of the axes X, Y and Z
    StoredArray<FaceCell> cells;

    void set(const Stage& stage, const StageSensor& found); // all but the time and the cells
    z64f lean() const { return std::atan2(directions.r01, directions.r11) * degreesPerRadian; }
    bool hasMovedPlate() const { // that of the second clamping
        const Items<FaceCell> all = cells.items();
        return std::any_of(all.begin(), all.end(), [](const FaceCell& cell) { return cell.clamping == 1; });
    }
    zResult load(const char* path);
    zResult store(const char* path);
};
