// What is stored of an item: 984 bytes in every element map. Platform/Accessors.h explains the columns.
//
// What a tool's settings mean depends on the item's command.
// clang-format off

// ---- where a stored map has the item's lists. The map fills these in when it is written.
FIELD(GAP,   0x000, 8)
FIELD(NONE,  0x008, z8u,           ProfileKind)                    // RvoProfileContainerKind
FIELD(SET,   0x009, z8u,           ProfileMode)
FIELD(SET,   0x00A, z8u,           ProfileDataType)                // RvoItemDataType
FIELD(GET_AS, z8u,  TemplateType, ProfileDataType)
FIELD(PUT_AS, z8u,  TemplateType, ProfileDataType)
FIELD(GAP,   0x00B, 1)
FIELD(NONE,  0x00C, z32s,          ProfileDataOffset)              // in bytes, like all offsets and sizes
FIELD(NONE,  0x010, z32s,          ProfileDataSize)
FIELD(NONE,  0x014, z32s,          ProfileDim1)                    // length of the last dimension
FIELD(NONE,  0x018, z32s,          ProfileDim2)                    // of the one before, 0 when there is none
FIELD(NONE,  0x01C, z16s,          RefIndexStart)                  // the low 16 bits
FIELD(NONE,  0x01E, z16s,          RefIndexCount)
FIELD(SET,   0x020, z16s,          RefItemCount)                   // references in use; the list may be longer
FIELD(PUT_AS, z16s, ReferenceItemCount, RefItemCount)
FIELD(SET,   0x022, z8u,           ExtraType)                      // RvoItemDataType
FIELD(GAP,   0x023, 1)
FIELD(NONE,  0x024, z32s,          ExtraDataOffset)
FIELD(NONE,  0x028, z32s,          ExtraDataSize)
FIELD(VALUE, 0x02C, zPoint32s,     ProfileOffset)                  // column and row of the profile in its map

// ---- what the item is
FIELD(SET,   0x034, zText64,       Name)
FIELD(SET,   0x074, zText64,       Label)
FIELD(GET,   0x0B4, z16s,          Type)                           // RvoItemType
FIELD(GAP,   0x0B6, 2)
FIELD(GET,   0x0B8, z32s,          Command)                        // 500 * type + n
FIELD(SET,   0x0BC, z16u,          ID, 0xFFFF)                     // position in the element map
FIELD(SET,   0x0BE, z16u,          ParentID, 0xFFFF)
FIELD(SET,   0x0C0, z32s,          TemplateID, -1)
FIELD(GAP,   0x0C4, 4)

// ---- settings of its tool
FIELD(SET,   0x0C8, z32s,          DetectionMode)
FIELD(SET,   0x0CC, z32s,          SearchMode)
FIELD(SET,   0x0D0, z64f,          StartAngle)                     // angles are degrees
FIELD(SET,   0x0D8, z64f,          AngleMax)
FIELD(SET,   0x0E0, z64f,          AngleMin)
FIELD(SET,   0x0E8, z32s,          MaxCount)
FIELD(SET,   0x0EC, z32s,          Sensitivity1)
FIELD(SET,   0x0F0, z32s,          Sensitivity2)
FIELD(SET,   0x0F4, z32s,          Sensitivity3)
FIELD(SET,   0x0F8, z32s,          Sensitivity4)
FIELD(SET,   0x0FC, z32s,          Filter)
FIELD(SET,   0x100, z64f,          FilterWidth)
FIELD(SET,   0x108, z32s,          Threshold)
FIELD(GAP,   0x10C, 4)
FIELD(SET,   0x110, z64f,          LowThreshold)
FIELD(SET,   0x118, z64f,          HighThreshold)
FIELD(SET,   0x120, z32s,          DetectionOrder)
FIELD(SET,   0x124, z32s,          DataTyp)                        // not the DataType below
FIELD(SET,   0x128, Flag8,         Decision)
FIELD(SET,   0x129, Flag8,         Decision1)
FIELD(SET,   0x12A, Flag8,         Decision2)
FIELD(SET,   0x12B, Flag8,         Decision3)
FIELD(SET,   0x12C, Flag8,         Decision4)
FIELD(GAP,   0x12D, 3)
FIELD(NONE,  0x130, z32s[20],      ReservedInt, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9)
FIELD(GET_AS, z32s, AxisOrder, ReservedInt[18])
FIELD(PUT_AS, z32s, AxisOrder, ReservedInt[18])

// ---- what was measured. Coordinates have a mode, which has no accessor of its own.
FIELD(VALUE, 0x180, RvoCoordinate, Coordinate)                     // of a region: its centre; see RvoRegion3d for C
FIELD(GET_POSE, Coordinate, Coordinate)
FIELD(PUT_POSE, Coordinate, Coordinate)
FIELD(VALUE, 0x1B8, zPoint3d64f,   Dimension)                      // diameter, width or length, as the type has it
FIELD(GET_SIZE, Dimension, Dimension)
FIELD(PUT_SIZE, Dimension, Dimension)
FIELD(SET,   0x1D0, z64f,          Deviation)
FIELD(SET,   0x1D8, z32s,          PixelCount)                     // points that the result rests on
FIELD(GAP,   0x1DC, 4)

// ---- the same of the reference, and the values that it should have
FIELD(VALUE, 0x1E0, RvoCoordinate, ReferenceCoord)
FIELD(GET_POSE, ReferenceCoord, ReferenceCoord)
FIELD(PUT_POSE, ReferenceCoord, ReferenceCoord)
FIELD(VALUE, 0x218, zPoint3d64f,   ReferenceDim)
FIELD(GET_SIZE, ReferenceDim, ReferenceDim)
FIELD(PUT_SIZE, ReferenceDim, ReferenceDim)
FIELD(SET,   0x230, z64f,          RefDev)
FIELD(SET,   0x238, z64f,          VerifyIndicator)
FIELD(SET,   0x240, z32s,          RefPixelCount)
FIELD(GAP,   0x244, 4)
FIELD(VALUE, 0x248, RvoCoordinate, NominalCoord)
FIELD(GET_POSE, NominalCoord, NominalCoord)
FIELD(PUT_POSE, NominalCoord, NominalCoord)
FIELD(VALUE, 0x280, zPoint3d64f,   NominalDim)
FIELD(GET_SIZE, NominalDim, NominalDim)
FIELD(PUT_SIZE, NominalDim, NominalDim)

// ---- display and output
FIELD(SET,   0x298, z8u,           DisplayMode)
FIELD(GAP,   0x299, 3)
FIELD(SET,   0x29C, z32u,          Color)                          // 0xAARRGGBB
FIELD(SET,   0x2A0, Flag8,         OutputUsed)
FIELD(GAP,   0x2A1, 3)
FIELD(SET,   0x2A4, z32s,          ExportType)

// ---- state
FIELD(SET,   0x2A8, z8u,           DataType)                       // the data source
FIELD(SET,   0x2A9, z8u,           Status)                         // RvoItemStatus
FIELD(SET,   0x2AA, z8u,           MatchingOption)                 // the job's
FIELD(SET,   0x2AB, z8u,           DescribeMode, RvoItemDescribe_Used | RvoItemDescribe_Visible)
FIELD(GET,   0x2AC, z8s,           SensorIndex)                    // negative: the active one
FIELD(GET,   0x2AD, z8s,           FrameIndex)                     // likewise
FIELD(NONE,  0x2AE, z8s,           SourceSensorIndex)              // as they were set, before a run
FIELD(NONE,  0x2AF, z8s,           SourceFrameIndex)
FIELD(SET,   0x2B0, Flag8,         ExtraDisplyed)                  // the host sees the extra parameters
FIELD(PUT,   0x2B1, Flag8,         UseReference)
FIELD(GET_AS, Flag8, ReferenceUsed, UseReference)
FIELD(GAP,   0x2B2, 2)
FIELD(PUT,   0x2B4, z32s,          EditDataSource)                 // not 0: the host may choose the data source
FIELD(SET,   0x2B8, z16u,          TempIndex, 0xFFFF)              // scratch of whoever rebuilds a map
FIELD(SET,   0x2BA, z16s,          SiblingCount)                   // items that were made together
FIELD(SET,   0x2BC, z16u,          SiblingIndex)
FIELD(GAP,   0x2BE, 2)
FIELD(NONE,  0x2C0, z32s,          ReservedValue)
FIELD(NONE,  0x2C4, z8u[70],       EditItemValue)                  // RvoEditSlotFlags of each slot
FIELD(SET,   0x30A, char[200],     Hint)
FIELD(GAP,   0x3D2, 6)

#undef FIELD
