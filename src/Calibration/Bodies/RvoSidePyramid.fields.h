// The accessors of a side pyramid's settings; what the columns mean stands in Accessors.h.
FIELD(SET_AS, z64f, PlateSizeX, PlateSizeX)
FIELD(SET_AS, z64f, PlateSizeY, PlateSizeY)
FIELD(SET_AS, z64f, PlateSizeZ, PlateSizeZ)
FIELD(SET_AS, z64f, PyramidTopWidth, PyramidTopWidth)
FIELD(SET_AS, z64f, PyramidBottomWidth, PyramidBottomWidth)
FIELD(SET_AS, z64f, PyramidHeight, PyramidHeight)
FIELD(SET_AS, z64f, PyramidDistanceX, PyramidDistanceX)
FIELD(SET_AS, z64f, PyramidDistanceY, PyramidDistanceY)
FIELD(SET_AS, z64f, PyramidDistanceZ, PyramidDistanceZ)
FIELD(SET_AS, z32s, PyramidCountX, PyramidCountX)
FIELD(SET_AS, z32s, PyramidCountY, PyramidCountY)
FIELD(SET_AS, z32s, PyramidCountZ, PyramidCountZ)
FIELD(SET_AS, z32s, DisplayParameter, DisplayParameter)
FIELD(SET_AS, z32s, ParameterEditable, ParameterEditable)
FIELD(SET_AS, z32s, UseSideEditable, UseSideEditable)
FIELD(EDIT_AS, z32s, LoadFromFile, LoadFromFile, LoadFromFileEditable) // whether the job reads
FIELD(GET_AS, z32s, LoadFromFile, LoadFromFile)
FIELD(GET_AS, z32s, LoadFromFileEditable, LoadFromFileEditable)
FIELD(EDIT_AS, z32s, SaveToFile, SaveToFile, SaveToFileEditable) // and writes the body's file
FIELD(GET_AS, z32s, SaveToFile, SaveToFile)
FIELD(GET_AS, z32s, SaveToFileEditable, SaveToFileEditable)
#undef FIELD
