// The settings of a pyramid grid; what the columns mean stands in Accessors.h.
FIELD(SET, 0x00, z64f, PlateSizeX, 65)
FIELD(SET, 0x08, z64f, PlateSizeY, 90)
FIELD(SET, 0x10, z64f, PlateSizeZ, 5)
FIELD(SET, 0x18, z64f, PyramidTopWidth, 5)
FIELD(SET, 0x20, z64f, PyramidBottomWidth, 15)
FIELD(SET, 0x28, z64f, PyramidHeight, 5.03)
FIELD(SET, 0x30, z64f, PyramidDistanceX, 25)
FIELD(SET, 0x38, z64f, PyramidDistanceY, 25)
FIELD(SET, 0x40, z32s, PyramidCountX, 3)
FIELD(SET, 0x44, z32s, PyramidCountY, 3)
FIELD(SET, 0x48, z32s, DisplayParameter)                    // the host shows the settings
FIELD(SET, 0x4C, z32s, ParameterEditable)                   // and may change them
FIELD(EDIT, 0x50, z32s, LoadFromFile, LoadFromFileEditable) // whether the job reads
FIELD(EDIT, 0x58, z32s, SaveToFile, SaveToFileEditable)     // and writes the body's file
#undef FIELD
