// The geometry of a machine with five axes, as unknowns of a fit.
//
// A sensor on the linear axes X, Y and Z passes a table, which R turns about itself and RY tilts. The common
// frame lies so that RY runs along its y axis, as configured, and R crosses that axis' normal plane y = 0
// without leaning to x: both are where they are by definition, and all else is found.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "Utilities/Fits/PoseFit.h"

class FiveAxesMachine {
public:
    // False when the configured axes aren't those of such a machine.
    bool read(RvoSensorConfig* config);
    // RY has to follow the linear axes, and R has to follow RY.
    bool isInOrder() const { return isInOrder_; }

    // How the machine moves in a frame. 0 when the sensor stands still.
    struct Frame {
        zPoint3d64f middle = {}, travel = {}; // of the axes X, Y and Z
        z64f turn = 0;                        // of R
        RvoTransform3D untilt = unitTransform;
    };
    zResult readFrame(RvoSensorConfig* config, z32s index, Frame& frame) const;

    void addTo(PoseFit& fit); // from where it is configured
    // From the points of a frame, whose y is the way from the middle of its travel, to the table.
    RvoTransform3D toTable(const Frame& frame, const z64f* values) const;

    RvoCoordinate sensorAt(const z64f* values) const;
    zPoint3d64f directionAt(const z64f* values, z32s axis) const; // X, Y, Z, as they are configured
    z64f tiltAt(const z64f* values) const { return values[table_.first]; }
    z64f placeAt(const z64f* values) const { return values[table_.first + 1]; } // of R along x
    zResult store(RvoSensorConfig* config, const z64f* values) const;           // the axes

private:
    static constexpr z32s linearAxes = 3;

    bool isInOrder_ = false;
    RvoTransform3D towards_[linearAxes]; // their z axes are the directions
    z64f signs_[linearAxes] = {};        // -1 for axes that carry the part
    RvoCoordinate sensorStart_ = {};
    z64f tiltStart_ = 0, placeStart_ = 0;
    Unknowns sensor_, axes_, table_;
};
