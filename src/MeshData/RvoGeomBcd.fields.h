// Accessors of a mesh that read or write one field: accessors, where it lies, type, name.
// clang-format off

// ---- settings
FIELD(GET, Params, z32f, LateralScale)
FIELD(GET, Params, z32f, DigResolution)
FIELD(GET, Params, z8u,  TextureMode)
FIELD(GET, Params, z8u,  DataInitMode)           // RvoBcdContent
FIELD(GET, Params, z32s, ImageSizeX)             // of the texture
FIELD(GET, Params, z32s, ImageSizeY)

// ---- contents
FIELD(PUT, all(),  z32s, VertexNormalState)      // 1: they are current
FIELD(PUT, all(),  z32s, FacetNormalState)
FIELD(PUT, all(),  z32s, VertexCurvatureState)
FIELD(SET, all(),  z32s, TextureUVCount)         // in use
FIELD(GET, all(),  z32s, SegmentCount)
FIELD(GET, all(),  z32s, StepX)
FIELD(GET, all(),  z32s, StepY)
FIELD(SET, all(),  z32s, VertexOffset)
FIELD(SET, all(),  z64f, MaxSmooth)              // limit of one smoothing step, mm
FIELD(PUT, all(),  z32s, LateralCorrection)

// ---- job queue
FIELD(GET, all(),  RvoJobQueue*, JobQueue)
FIELD(GET, all(),  z32s, JobQueueCount)          // 1 without a queue

// ---- height maps
FIELD(GET, all(),  zPoint3d64f, HeightMapScale)
FIELD(GET, all(),  zPoint3d64f, HeightMapOffset)
FIELD(GET, all(),  z32s, MaskIntensityUsed)      // the mask holds grey values
FIELD(PUT, all(),  z32s, ProjectionMode)

// ---- view
FIELD(SET, all(),  z32s, BackgroundMode)         // 0: white, else black
FIELD(SET, all(),  z32s, CoordinateMode)
FIELD(SET, all(),  z32s, SensorDisplayMode)      // -1: no sensors
FIELD(SET, all(),  z32s, ViewCoordinate)
FIELD(GET, all(),  z32s, CursorMode)
FIELD(PUT, all(),  z32s, EditWindowDrawPart)
FIELD(PUT, all(),  z32s, UseLastDisplay)
FIELD(PUT, all(),  z32s, DisplayFinal)           // drawings run on the calling thread
FIELD(GET, all(),  RvoAuxiliaryLine, AuxiliaryLine) // of the active feature, in view coordinates
#undef FIELD
