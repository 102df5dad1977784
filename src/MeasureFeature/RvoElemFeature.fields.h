// What is stored of a feature: 256 bytes in every element map. Platform/Accessors.h explains the columns.
// clang-format off
FIELD(SET,   0x00, zText64,          Name)
FIELD(SET,   0x40, zText64,          Label)
FIELD(SET,   0x80, z32s,             Type)
FIELD(SET,   0x84, z16u,             ID)
FIELD(SET,   0x86, z8u,              Unit)
FIELD(GAP,   0x87, 1)

// ---- in millimetres, degrees and milliseconds, whatever the unit is
FIELD(SET,   0x88, z64f,             Value)              // of the last run that measured it: ask IsMeasured
FIELD(SET,   0x90, z64f,             RefValue)
FIELD(SET,   0x98, z64f,             Nominal)
FIELD(GET,   0xA0, z64f,             Tolerance)          // the larger one of the next two, without its sign
FIELD(GET,   0xA8, z64f,             TolMax)
FIELD(GET,   0xB0, z64f,             TolMin)
FIELD(SET,   0xB8, z32s,             UseNominal)
FIELD(SET,   0xBC, z32s,             UseTolerance)

FIELD(SET,   0xC0, z32u,             Color)              // 0xAARRGGBB
FIELD(SET,   0xC4, z8u,              DimensionIndex)
FIELD(SET,   0xC5, z8u,              ValueType)
FIELD(GET,   0xC6, z8u,              Status, RvoFeatureStatus_Used)
FIELD(PUT_AS, z8u, StatusValue, Status)
FIELD(GAP,   0xC7, 1)
FIELD(SET,   0xC8, z16s,             Offset)             // of its record in the item's extra values
FIELD(GAP,   0xCA, 2)

// ---- where a stored map has the feature's references. The map fills these in when it is written.
FIELD(NONE,  0xCC, z32s,             RefIndexStart)
FIELD(NONE,  0xD0, z16s,             RefIndexCount)
FIELD(GAP,   0xD2, 2)

FIELD(SET,   0xD4, RvoAuxiliaryLine, AuxiliaryLine)

#undef FIELD
