// The accessors of a gauge plate's settings; what the columns mean stands in Accessors.h.
FIELD(SET, , z64f, PlateSizeX)
FIELD(SET, , z64f, PlateSizeY)
FIELD(SET, , z64f, PlateSizeZ)
FIELD(SET, , z64f, TopWidth)
FIELD(SET, , z64f, BottomWidth)
FIELD(SET, , z64f, TopLength)
FIELD(SET, , z64f, BottomLength)
FIELD(SET, , z64f, Height)
FIELD(SET, , z32s, DisplayParameter)
FIELD(SET, , z32s, ParameterEditable)
FIELD(EDIT, , z32s, LoadFromFile, LoadFromFileEditable) // whether the job reads
FIELD(EDIT, , z32s, SaveToFile, SaveToFileEditable)     // and writes the body's file
FIELD(SET, , z32s, CmmCoordEditable)
FIELD(SET, , z32s, PlateMode) // chosen anew by each build
#undef FIELD
