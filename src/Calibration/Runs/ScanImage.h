// What a sensor saw as a picture, whose pixels have places in space: boards and marks are searched in it.
//
// A map that was made from a cloud may be coarser, and shows edges up to a third of a pixel beside their
// places. So the rows and columns of clouds are taken as they are.
#pragma once

#include "Calibration/Runs/SensorScans.h"

class ScanImage {
public:
    // The scan has to outlive it. Without grey values `greys` stays empty.
    zResult read(RVOElementSurfaceData* surface, const SensorScan& scan);

    Map<z8u> greys;
    Map<z16s> labels; // see SensorScan; 0 where no point is
    struct {          // the same, and the heights
        zArray2 *greys, *labels, *heights;
    } arrays = {};
    zPoint3d64f pitch; // mm, of columns and rows, which lead along x and y, and of heights
    z64f lowest = 0;   // mm, of height 0

    zPoint3d64f pointAt(z64s row, z64s column) const; // where there is a label
    // Between pixels, by those around it with that label, or with any for 0. False when these are too few.
    bool placeAt(z64f column, z64f row, z16s label, zPoint64f& place) const;

private:
    zResult readCloud(RVOElementSurfaceData* surface);
    bool measurePitch();
    bool hasCloud() const { return cloud_.points || cloud_.heights; }
    zPoint3d32s cloudPointAt(z64s row, z64s column) const {
        return cloud_.pointAt(isYReversed_ ? cloud_.rows - 1 - row : row,
                              isXReversed_ ? cloud_.columns - 1 - column : column);
    }
    zPoint3d64f inMillimetres(zPoint3d32s point) const {
        return pointToOuter(toMillimetres_, {z64f(point.x), z64f(point.y), z64f(point.z)});
    }

    const SensorScan* scan_ = nullptr;
    SensorPoints cloud_; // without points when the map is the picture
    RvoTransform3D toMillimetres_;
    bool isXReversed_ = false, isYReversed_ = false; // its columns and rows lead back
    Owned<zArray2> cloudGreys_, cloudLabels_, cloudHeights_;
};

// Pixels that a sensor has missed are black, and would pull at edges: they get the grey of those around them.
z8u greyAt(const Map<z8u>& greys, z64s row, z64s column);
