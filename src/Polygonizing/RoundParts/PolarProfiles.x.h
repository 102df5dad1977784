// The stitchers for round parts from inside.
#pragma once

#include "Platform/Class.h"
#include "Polygonizing/RoundParts/PolarProfiles.h"
#include "Utilities/Maps/RvoSubPixLut.h"

// Settings of one sensor, and what setUp derives from them. Points are placed with toGrid and
// weighted with shares, so a changed coordinate, offset or direction has no effect before the next
// setUp.
struct PolarSensor {
    RvoCoordinate affine, rigid, pose;
    zPoint3d64f scale = {}, offset = {};
    z32s points = 0; // of a profile
    zBool reversedX = 0, reversedY = 0;

    // ---- from the set-up
    RvoTransform3D toGrid = {}; // raw x, profile and height to cells
    Buffer<z32f> shares;        // for each column: how much the sensor counts there
};

// State and steps that the stitchers share. Settings are filled in first; then setUp makes the
// tables and maps, add collects the sensors' profiles in cells, and convert turns these into the
// output. completeMap does that for the whole ring. Cells and maps have the size that columns and
// rows had in setUp, while later steps read these two again, so a change of them needs a new
// setUp.
struct PolarProfiles {
    static constexpr z32s mostSensors = 16;

    // ---- settings
    RvoSensorConfig* config = nullptr;
    RvoJobQueue* queue = nullptr; // a profile is too little work for it
    z32s sensorCount = 1;
    PolarSensor sensors[mostSensors];
    z32s columns = 0, rows = 0;
    zPoint3d64f outputScale = {}, outputOffset = {};
    z64f stepY = 0;
    z32s delay = 0, delayed = 0; // conversions that are left out at first, and have been; never reset
    zBool usesIntensity = 0, hasFixedCentre = 0;

    // ---- the map
    struct Cell {
        // Sums over the points that reached the cell. x and z are in sixteenths of a step times
        // weight, so their mean needs a division by weight and by parts; intensity is divided by
        // weight alone.
        z64s x, z, weight, intensity;
        z64s coverage; // the weight before sensors got their shares
    };
    // Used in two ways: sums holds totals of x and z, while centre and the ring hold means. The
    // number of points is also the weight of a profile in trackCentre.
    struct Centre {
        z64f x, z; // steps
        z64s points;
    };
    bool isReady = false;
    Owned<RvoSubPixLut> weights;
    Buffer<Cell> cells;
    Owned<zArray2> output, intensities; // zPoint16s, z8u
    Buffer<Centre> centres;             // a ring, for each profile
    // setUp sets both to zero, so a fixed centre begins at the frame's origin. More than 0 points
    // in centre tell that one has been found.
    Centre centre = {}, sums = {};
    // trackCentre and completeMap go by this number, so the sensors of a profile have to be added
    // before either is called.
    z32s profile = 0;       // the last one that was added
    // A profile number, not a row; rowOf brings it into the ring. With 100 rows, completeMap after
    // profile 80 makes it 130, which is read from row 30.
    z32s outputProfile = 0; // the one that is read
    // Follows the latest add alone: convert writes grey values only if that call brought some, and
    // else leaves the old ones.
    bool hasIntensities = false;

    bool hasCentre() const { return hasFixedCentre || centre.points > 0; }
    // In C++ a remainder has the sign of the dividend, hence the second one: with 100 rows, -1
    // gives 99 and 250 gives 50. The test for rows avoids a division by zero.
    z64s rowOf(z64s of) const { return rows > 0 ? (of % rows + rows) % rows : 0; }

    zResult setUp(bool isPlacedByPose); // the pose has the place; else the affine coordinate has
    zResult reset();
    // Returns 0 before a set-up that fits, but 1 without effect for null points or a sensor out of
    // range. given may be null. Until a centre is known, only the sums grow.
    zResult add(const zPoint16s* points, const z8u* given, z32s sensor, z32s of);
    // Uses up the sums, so that each point counts once. Without new points the centre is still
    // moved on along the line through the earlier ones.
    void trackCentre();
    // The rows must lie within the map. They don't wrap round as in rowOf, so a range across the
    // end of the ring needs two calls.
    void convert(z64s firstRow, z64s rowCount); // cells to output; they are empty afterwards
    zResult completeMap();                      // all rows, and the centre
    // Counts as it answers, so it must be asked once for each conversion. Counting starts when a
    // centre is known: with a delay of 2, the first two calls after that give true and the third
    // false. Cells that weren't converted keep their sums.
    bool waits() { return !hasCentre() || ++delayed <= delay; }
    // Points into the output, not to a copy, so a later convert can overwrite what it shows. Null
    // before the set-up or outside the map.
    zPoint16s* outputRow(z64s row) const;
    zResult copyHeights(zArray2** map) const;

private:
    bool place(const PolarSensor& sensor, zPoint16s raw, z32s of, zPoint3d64f& point) const;
    // Takes the point relative to the centre, in steps, with y counted in rows of the ring.
    void spread(const PolarSensor& sensor, zPoint3d64f point, z64f intensity);
};

#define POLAR_SETTER(Class, Name, Type, field)                                                               \
    zResult Class##_Set##Name(Class* tool, Type value) {                                                     \
        CHECK(tool);                                                                                         \
        tool->field = value;                                                                                 \
        return 1;                                                                                            \
    }
// A sensor number out of range, negative ones included, is ignored and still returns 1.
#define POLAR_SENSOR(Class, Name, Type, field)                                                               \
    zResult Class##_Set##Name(Class* tool, Type value, z32s sensor) {                                        \
        CHECK(tool);                                                                                         \
        if (sensor >= 0 && sensor < PolarProfiles::mostSensors) tool->sensors[sensor].field = value;         \
        return 1;                                                                                            \
    }
// The value is an expression that can use tool, evaluated after CHECK. So the macro also serves
// for calls that do work, such as setUp and reset.
#define POLAR_GETTER(Class, Name, Type, value)                                                               \
    Type Class##_##Name(Class* tool) {                                                                       \
        CHECK(tool);                                                                                         \
        return value;                                                                                        \
    }

// Defines what DECLARE_POLAR_PROFILES declares.
#define DEFINE_POLAR_PROFILES(Class, isPlacedByPose)                                                         \
    struct Class : zObject, PolarProfiles {};                                                                \
    DEFINE_CLASS(Class)                                                                                      \
    zResult Class##_Construct(Class** tool, zAlloc* allocator) { return construct(tool, allocator); }        \
    POLAR_SETTER(Class, SensorConfig, RvoSensorConfig*, config)                                              \
    POLAR_SETTER(Class, JobQueue, RvoJobQueue*, queue)                                                       \
    POLAR_SETTER(Class, SensorCount, z32s, sensorCount)                                                      \
    POLAR_SENSOR(Class, InputScale, zPoint3d64f, scale)                                                      \
    POLAR_SENSOR(Class, InputOffset, zPoint3d64f, offset)                                                    \
    POLAR_SENSOR(Class, ProfileCount, z32s, points)                                                          \
    POLAR_SENSOR(Class, AffineCoordinate, RvoCoordinate, affine)                                             \
    POLAR_SENSOR(Class, RigidCoordinate, RvoCoordinate, rigid)                                               \
    POLAR_SENSOR(Class, PoseCoordinate, RvoCoordinate, pose)                                                 \
    POLAR_SENSOR(Class, ReversedX, zBool, reversedX)                                                         \
    POLAR_SENSOR(Class, ReversedY, zBool, reversedY)                                                         \
    POLAR_SETTER(Class, delayLength, z32s, delay)                                                            \
    POLAR_SETTER(Class, OutputProfileCount, z32s, columns)                                                   \
    POLAR_SETTER(Class, OutputScanLength, z32s, rows)                                                        \
    POLAR_SETTER(Class, OutputScale, zPoint3d64f, outputScale)                                               \
    POLAR_SETTER(Class, StepDistanceY, z64f, stepY)                                                          \
    POLAR_SETTER(Class, UseIntensity, zBool, usesIntensity)                                                  \
    POLAR_GETTER(Class, HasIntensity, zBool, tool->usesIntensity)                                            \
    POLAR_GETTER(Class, Setup, zResult, tool->setUp(isPlacedByPose))                                         \
    POLAR_GETTER(Class, IsOK, zBool, tool->isReady)                                                          \
    zResult Class##_SetUseFixCenter(Class* tool, z32s, zBool fixed) {                                        \
        CHECK(tool);                                                                                         \
        tool->hasFixedCentre = fixed;                                                                        \
        return 1;                                                                                            \
    }                                                                                                        \
    POLAR_GETTER(Class, Reset, zResult, tool->reset())                                                       \
    zResult Class##_Add(Class* tool, const zPoint16s* points, const z8u* intensities, z32s sensor,           \
                        z32s profile) {                                                                      \
        CHECK(tool);                                                                                         \
        return tool->add(points, intensities, sensor, profile);                                              \
    }                                                                                                        \
    POLAR_GETTER(Class, OutputProfile, void*, tool->outputRow(tool->rowOf(tool->outputProfile)))             \
    POLAR_GETTER(Class, PositionY, z64f, tool->outputProfile * tool->stepY + tool->outputOffset.y)           \
    zResult Class##_OutputHeightmap(Class* tool, zArray2** map) {                                            \
        CHECK(tool);                                                                                         \
        return tool->isReady ? tool->copyHeights(map) : 0;                                                   \
    }                                                                                                        \
    zResult Class##_OutputIntensity(Class* tool, zArray2** map) {                                            \
        CHECK(tool);                                                                                         \
        return tool->isReady ? handOutCopy<z8u>(tool->intensities, map) : 0;                                 \
    }                                                                                                        \
    POLAR_GETTER(Class, OutputScale, zPoint3d64f, tool->outputScale)                                         \
    POLAR_GETTER(Class, OutputOffset, zPoint3d64f, tool->outputOffset)

// And what only the ones that convert whole maps have.
#define DEFINE_WHOLE_POLAR_MAPS(Class)                                                                       \
    POLAR_GETTER(Class, CompleteMap, zResult, tool->completeMap())                                           \
    POLAR_GETTER(Class, OutputProfile16s, zPoint16s*, tool->outputRow(tool->rowOf(tool->outputProfile)))
