// The mesh of a part that turned in front of a sensor: each row of the input is a profile, taken at the next
// angle. Every second pixel becomes a vertex, like the fields of one colour on a chess board.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RotationScan {
    RVOElementSurfaceData* surface;
    RvoSensorConfig* config;
    RvoElementMapIO* store; // or null
    z32s sensor, frame;
    bool readsPoints;    // when there is no map
    bool usesReversals;  // those of the sensor's axes, and of the job's y axis
    bool fillsBySurface; // vertices spread over the pixels around them, but not across jumps; else: over all

    zResult mesh() const; // gives it to the surface data
};

struct RotationScanTool {
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    RvoElementMapIO* store = nullptr;
    z32s sensor = 0, frame = 0;
    // For whoever stores and shows the mesh. The program and the file are separate arguments.
    zText256 meshFile = "", viewer = "";
    z32s storesMesh = 0, startsViewer = 0;
};

#define ROTATION_SCAN_REQUEST(Class, Name, text, flag)                                                       \
    zResult Class##_##Name(Class* tool, const char* value, z32s isWanted) {                                  \
        CHECK(tool);                                                                                         \
        TRY(zStrCopy(tool->text, sizeof tool->text, value));                                                 \
        tool->flag = isWanted;                                                                               \
        return 1;                                                                                            \
    }
// A class with everything but its run.
#define DEFINE_ROTATION_SCAN(Class)                                                                          \
    struct Class : zObject, RotationScanTool {};                                                             \
    DEFINE_CLASS(Class)                                                                                      \
    zResult Class##_Construct(Class** tool, zAlloc* allocator) { return construct(tool, allocator); }        \
    DEFINE_SETTER(Class, Surface, RVOElementSurfaceData*, surface);                                          \
    DEFINE_SETTER(Class, SensorConfig, RvoSensorConfig*, config);                                            \
    DEFINE_SETTER(Class, ElementMapIO, RvoElementMapIO*, store);                                             \
    DEFINE_SETTER(Class, SensorIndex, z32s, sensor);                                                         \
    DEFINE_SETTER(Class, FrameIndex, z32s, frame);                                                           \
    ROTATION_SCAN_REQUEST(Class, SetBcdFileName, meshFile, storesMesh)                                       \
    ROTATION_SCAN_REQUEST(Class, StartBcdViewer, viewer, startsViewer)
