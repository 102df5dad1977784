// Accessors of the surface data that read or write one field. Platform/Accessors.h explains the first column;
// the second one says where the field lies: in the container itself, in its current sensor or in that
// sensor's current frame. Everything that is given as a pointer is borrowed.
// clang-format off

// ---- the container
FIELD(GET,   all(),    RvoGlobalParams*, GlobalParams)
FIELD(SET,   all(),    RvoJobQueue*,     JobQueue)
FIELD(SET,   all(),    RvoSimulator*,    Simulator)
FIELD(SET,   all(),    RvoElementItem*,  TransItem)              // its transform moves the transformed outputs
FIELD(GET,   all(),    z32s,             SensorIndex)
FIELD(GET,   all(),    z32s,             FrameIndex)
FIELD(SET,   all(),    z32s,             DebugMode)
FIELD(SET,   all(),    zBool,            UseFixParams)
FIELD(SET,   all(),    z32s,             ErrorCode)              // -1: none
FIELD(SET,   all(),    z32s,             DataType)               // RvoInputDataType of the input
FIELD(SET,   all(),    z16u,             StartMask)              // marks valid pixels
FIELD(SET,   all(),    z32s,             ResampleMode)
FIELD(GET,   all(),    z64f,             WorkingResampleRate)
FIELD(GET,   all(),    z64f,             OutputResampleRate)
FIELD(SET,   all(),    z64f,             Tolerance)
FIELD(SET,   all(),    z64f,             StepDistance)
FIELD(PUT,   all(),    zBool,            AutoScale)
FIELD(PUT,   all(),    z32s,             TotalCount)
FIELD(PUT,   all(),    z32s,             FrameCount)             // no reader: FrameCount asks the global parameters
FIELD(PUT,   all(),    z32s,             InputSurfaceMode)
FIELD(GET,   all(),    z32s,             StreamCount)
FIELD(GET,   all(),    z64f,             Width)                  // of the working surface or mesh, mm
FIELD(GET,   all(),    z64f,             Length)
FIELD(VALUE, all(),    RvoRegion3d,      InputRegion)
FIELD(GET,   all(),    zPoint3d64f,      Anchor)
FIELD(VALUE, all(),    RvoCoordinate,    BodyCoordinate)
FIELD(VALUE, all(),    zPoint3d64f,      BodyDimension)
FIELD(GET,   all(),    RvoTransform3D,   RotationTrans)          // how the grid lies: turned or mirrored
FIELD(GET,   all(),    zBool,            IntensityUsed)
FIELD(GET,   all(),    z32s,             SurfaceOutCount)        // output slots in use
FIELD(SET,   all(),    z32s,             IntensityOutputMode)
FIELD(GET,   all(),    zBool,            OutputTransformed)
FIELD(SET,   all(),    z64s,             FrameTime)              // milliseconds
FIELD(GET,   all(),    z64s,             StampTime)
FIELD(SET,   all(),    z64s,             StampEncode)
FIELD(SET,   all(),    z32s,             CameraFrameCount)
FIELD(SET,   all(),    z32s,             CameraCount)            // one more than the highest camera set

// ---- the current sensor
FIELD(GET,   sensor(), const z16s*,       InputHeight)           // -32768: no data
FIELD(GET,   sensor(), const z8u*,        InputIntensity)
FIELD(GET,   sensor(), const zPoint3d16s*, PointCloud)
FIELD(GET,   sensor(), const zPoint16s*,  InputRawProfile)       // x and z
FIELD(GET,   sensor(), z32s,              InputSizeX)
FIELD(GET,   sensor(), z32s,              InputSizeY)
FIELD(GET,   sensor(), z32s,              InputPCSizeX)
FIELD(GET,   sensor(), z32s,              InputPCSizeY)
FIELD(GET,   sensor(), zPoint3d64f,       InputMapScale)
FIELD(SET,   sensor(), z64f,              SensorWidth)
FIELD(SET,   sensor(), z64f,              SensorLength)
FIELD(SET,   sensor(), zBool,             SensorUsed)
FIELD(SET,   sensor(), z16u,              CurrentMask)
FIELD(SET,   sensor(), z32s,              NormalMode)

// ---- the current frame
FIELD(SET,   frame(),  zText64,           Label)
FIELD(SET,   frame(),  z32s,              UnitX)                 // unit codes of features; 10 is mm
FIELD(SET,   frame(),  z32s,              UnitY)
FIELD(SET,   frame(),  z32s,              UnitZ)
FIELD(SET,   frame(),  z32s,              NormalWidth)           // smoothing of the normal map; -1 is the usual one
FIELD(SET,   frame(),  z32s,              ValidMinZ)             // of the valid heights
FIELD(SET,   frame(),  z32s,              ValidMaxZ)
FIELD(GET,   frame(),  z32s,              ImageSizeZ)
FIELD(GET,   frame(),  zBool,             WorkingDataExists)

#undef FIELD
