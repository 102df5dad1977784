// Which columns and rows of pyramids a sensor sees on the top of a plate: they all look alike.
#pragma once

#include "Calibration/Bodies/RvoSidePyramid.x.h"
#include "Calibration/Runs/SidePyramidFaces.h"

class PyramidColumns {
public:
    static constexpr z32s topSide = 4;
    enum class Along : z32s { X, Y };

    PyramidColumns(RvoSidePyramid* body, const SidePyramidFaces& faces)
        : grid_(*RvoSidePyramid_PyramidParameter(body), topSide), faces_(faces) {}

    // Whether what the sensor saw fits the plate so many pyramids beside the place that was found, too.
    bool couldSee(const PointGroup& group, const RvoTransform3D& toBody, Along along = Along::X,
                  z32s pyramids = 0) const;
    bool couldSeeOthers(const PointGroup& group, const RvoTransform3D& toBody, Along along) const;
    bool seesEnd(const PointGroup& group, const RvoTransform3D& toBody, Along along, z64f rim) const;
    // A sensor that stands one or more pyramids beside its place fits as well, but the plate ends too early
    // for it.
    zResult endsEarly(const PointGroup& group, const RvoTransform3D& toBody, bool& isEarly) const;

private:
    bool isBeside(const BodyPoint& point) const { return point.surface == faces_.baseOf(point.surface); }
    bool isOnPyramid(zPoint3d64f place, z64f reach) const; // within so much of its middle

    const SideGrid grid_;
    const SidePyramidFaces& faces_;
};

// A sensor that doesn't see all rows of pyramids, `pitch` mm apart, may take one for the next. All see the
// plate at the place where most of their planes fit; one that fits worse there is set wrong along Y, and
// stays. `found` leads from each scan to the plate.
void alignRows(const SidePyramidFaces& faces, z64f pitch, RvoSensorConfig* config,
               const Buffer<SensorScan>& scans, Buffer<RvoTransform3D>& found);
