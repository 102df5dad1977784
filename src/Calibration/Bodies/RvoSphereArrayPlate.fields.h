// The accessors of a sphere plate's settings; what the columns mean stands in Accessors.h.
FIELD(SET, , z64f, PlateSizeX)
FIELD(SET, , z64f, PlateSizeY)
FIELD(SET, , z64f, PlateSizeZ)
FIELD(SET, , z64f, SphereRadius)
FIELD(SET, , z64f, SphereCenterHeight) // above the face that the sphere stands on
FIELD(SET, , z64f, SphereDistanceX)
FIELD(SET, , z64f, SphereDistanceY)
FIELD(SET, , z64f, SphereDistanceZ)
FIELD(SET, , z32s, SphereCountX)
FIELD(SET, , z32s, SphereCountY)
FIELD(SET, , z32s, SphereCountZ)
FIELD(SET, , z32s, DisplayParameter)
FIELD(SET, , z32s, ParameterEditable)
FIELD(EDIT, , z32s, LoadFromFile, LoadFromFileEditable)
FIELD(EDIT, , z32s, SaveToFile, SaveToFileEditable)
FIELD(SET, , z32s, UseSideEditable)
#undef FIELD
