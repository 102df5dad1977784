// What sensors see all around a part, as a map of radii about an axis: a column for each section of the full
// turn, a row for each step along the axis.
//
//     CylinderMap map;
//     map.sectionCount = 1800, map.rowStep = 0.05, map.tolerance = 0.15;
//     TRY(map.addSensor(input, pose));
//     TRY(map.build(queue, axis));              // again for another axis
//     const z32f* radii = map.radii.data() + row * map.sectionCount; // 0 where nothing was seen
//
// The axis is the y axis of the frame `axis`. Section j begins the full turn at that frame's x axis and goes
// towards its -z axis.
#pragma once

#include "DataManage/SensorPoints.h"
#include "Utilities/SampleSpreader.h"

class CylinderMap {
public:
    static constexpr z32s mostSensors = 16;

    struct Place {
        z32f section, y, radius; // radius 0: there is no point
    };
    enum PointState : z8u { Good, Stray, Contradicted }; // by its neighbours; by what else lands in its cell
    struct Sensor {
        SensorPoints input;
        RvoTransform3D pose;
        Buffer<Place> places; // of all pixels of the input's used part
        Buffer<z8u> states;
    };

    z64s sectionCount = 0;
    z64f rowStep = 0;   // mm
    z64f tolerance = 0; // mm. Points that lie further off are left out.

    z64s rowCount = 0;
    z64f startY = 0; // of row 0
    Buffer<z32f> radii;
    Buffer<z8u> intensities; // empty unless all sensors have them

    z32s sensorCount = 0;
    Sensor sensors[mostSensors];

    zResult addSensor(const SensorPoints& input, const RvoTransform3D& pose);
    // -997 when there is no point, or when the points need an absurdly large map.
    zResult build(RvoJobQueue* queue, const RvoTransform3D& axis);

    z64f yOf(z64s row) const { return startY + z64f(row) * rowStep; }
    // Of the points left out, in the order of the sensors.
    template <class Visit> void forEachOutlier(Visit&& visit) const {
        for (z32s s = 0; s < sensorCount; ++s)
            for (z64s i = 0; i < sensors[s].places.size(); ++i)
                if (sensors[s].states[i] != Good) visit(sensors[s].places[i]);
    }

private:
    struct Extent;
    // How far it is to the next points of the same surface, in sections, rows and mm.
    zPoint3d64f stepAt(const Sensor& sensor, z64s index, z64s distance, z64s before, z64s after) const;
    SampleSpreader::Sample sampleAt(const Sensor& sensor, z64s row, z64s column) const;
    z64f wrapped(z64f sections) const; // to half a turn at most
    zResult place(RvoJobQueue* queue, Sensor& sensor, const RvoTransform3D& axis);
    zResult markStrays(RvoJobQueue* queue, Sensor& sensor);
    zResult measure(RvoJobQueue* queue, const Sensor& sensor, Extent& extent) const;
    zResult markContradicted(RvoJobQueue* queue, Sensor& sensor, const z32s* means);

    z64s reach_ = 1; // pixels along a row from which slopes are taken
};
