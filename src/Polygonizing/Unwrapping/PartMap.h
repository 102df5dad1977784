// The surface of a part, unrolled about an axis: a radius for each angle and each step along the axis, from
// the maps or the clouds of all sensors.
//
//     PartMap part(surface, 1800);        // columns of a full turn
//     TRY(part.readMaps(frame));          // or readClouds()
//     TRY(part.findCentre());             // or part.axis = ...
//     TRY(part.unroll());
//     const z64f radius = part.map.radii[row * part.map.columnCount + column]; // 0 where nothing was seen
#pragma once

#include "Polygonizing/RoundParts/RadiusMap.h"
#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Geometry/AngleTable.h"

class PartMap {
public:
    PartMap(RVOElementSurfaceData* surface, z64s columns)
        : surface(surface), queue(RVOElementSurfaceData_JobQueue(surface)) {
        map.columnCount = columns;
    }

    RVOElementSurfaceData* surface;
    RvoJobQueue* queue;
    RadiusMap map;
    RvoTransform3D mounts[RadiusMap::mostSensors] = {}; // the sensors' poses without their own coordinates
    RvoTransform3D axis = unitTransform; // the part's is its z; it leads to the frame of the sensors
    zPoint3d64f spacing = {};            // the widest one of columns and of rows, the finest height step; mm

    // The working maps of a frame, with the poses that the sensors have in the configuration.
    zResult readMaps(z32s frame);
    // The clouds as they came. Either they have one frame already, whose -y is the part's axis, or the
    // sensors have poses.
    zResult readClouds(bool haveOneFrame);

    // Turns the axis along the part, by its normals.
    zResult findDirection();
    // Moves the axis to the middle that the outlines of all heights share best.
    zResult findCentre();
    zResult locate(); // the points alone, about the axis
    zResult unroll();
    // Spreads the greys from 1 to 255, but for the darkest and the brightest twentieth, if these lie far off.
    void spreadIntensities();

    // The surface's normal at a pixel, by those around it: outwards, around and along the axis; of any length
    // and to either side. False when there are too few.
    bool normalAt(const RadiusMap::Sensor& sensor, z64s row, z64s column, zPoint3d32f& normal) const;

    z64f angleStep() const { return 360 / z64f(map.columnCount); }             // degrees
    z64f heightOf(z64f row) const { return (map.firstRow + row) * spacing.y; } // along the axis, mm
    z64f rowOf(z64f height) const { return height / spacing.y - map.firstRow; }
    // The rows between two heights; the last one comes before the first where there are none.
    void findRows(z64f low, z64f high, z64s& first, z64s& last) const {
        const auto inside = [&](z64f row) { return row > -1 ? z64s(std::min(row, z64f(map.rowCount))) : -1; };
        first = std::max<z64s>(inside(std::ceil(rowOf(low))), 0);
        last = std::min(inside(std::floor(rowOf(high))), map.rowCount - 1);
    }
    const z32f* radiiOf(z64s row) const { return map.radii.data() + row * map.columnCount; }
    // These are in the frame of the axis.
    zPoint3d64f cellPoint(z64s row, z64s column, z64f radius) const {
        const z64f angle = z64f(column) * angleStep() * radiansPerDegree;
        return {radius * std::cos(angle), radius * std::sin(angle), heightOf(z64f(row))};
    }
    zPoint3d64f pointOf(const RadiusMap::Place& place) const {
        const z64f angle = place.column * angleStep() * radiansPerDegree;
        return {place.radius * std::cos(angle), place.radius * std::sin(angle), place.row * spacing.y};
    }

private:
    void startReading();
    void placeSensor(z32s sensor);
    void widenSpacing(zPoint3d64f scale);
    zResult finishReading();
    zResult refuseInput() const; // tells the user
    auto placing(const RadiusMap::Sensor& sensor) const;
    zResult chooseGroup(RadiusMap::Sensor& sensor) const;
    zResult markFaces();
    zResult turnByNormals(z32f leastOutwards);
};

// Gives the sensors of a configuration these poses, their own coordinates included.
zResult storePoses(RvoSensorConfig* config, const RvoTransform3D* poses, z32s count);
