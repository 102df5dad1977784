// Whether the sensors above a plate of pyramids took the right ones, which all look alike. One that could see
// others as well takes the nearest to where it is set to look. That rests on the setting at first, and is
// doubtful when the sensors stand far beside it. Later it rests on where they were aligned.
#pragma once

#include "Calibration/Runs/PyramidColumns.h"
#include "Calibration/System/RvoSensorConfig.h"

struct SamePyramids {
    using Along = PyramidColumns::Along;

    RvoSidePyramid* body;
    RvoSensorConfig* config; // where the sensors stood before
    const PyramidColumns& columns;
    const Buffer<SensorScan>& scans;
    const Buffer<PointGroup>& groups;     // of each scan, and likewise
    const Buffer<RvoTransform3D>& toBody; // as found
    const RvoCoordinate* mains;           // likewise, of the sensors beside each other
    RvoTransform3D toPlate;               // from the frame in which the plate moves along y
    z32s step;                            // between the points, in pixels

    // Empty when all is clear.
    zResult findDoubt(zText256& doubt, zText256& hint) const;
    // Sensors that each see a single column don't show how far these stand apart. Rows that stand as far
    // apart do.
    zResult hintAtDistance(zText256& hint) const;

private:
    enum Moved : z32s { Not, Perhaps, ByPyramid };

    bool wasAligned(z64s i) const {
        return RvoSensorConfig_SensorCalibTimeStamp(config, scans[i].sensor) != 0;
    }
    z64f pitch(Along along) const {
        return along == Along::X ? RvoSidePyramid_PyramidDistanceX(body)
                                 : RvoSidePyramid_PyramidDistanceY(body);
    }
    zPoint3d64f leastMoved(z64s i) const;
    bool isUntouched(z64s i) const;
    bool isAsSet(z64s i, zPoint3d64f moved, Along along) const;
    z64f besideOf(Along along) const;
    Moved isMoved(zPoint3d64f moved, Along along) const;
};
