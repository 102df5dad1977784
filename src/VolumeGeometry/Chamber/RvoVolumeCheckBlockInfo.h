// The settings of a chamber's volume check as a host keeps, edits and stores them, with what its report
// shows.
//
// Hosts register the class themselves. Getters for valves and spark plugs beyond the last one in use give
// that one; setters refuse them with 0.
#pragma once

#include "Platform/zXml.h"
#include "VolumeGeometry/Chamber/ChamberSettings.h"

SXL_CLASS(RvoVolumeCheckBlockInfo);

SXL_API zResult RvoVolumeCheckBlockInfo_Construct(RvoVolumeCheckBlockInfo** block, zAlloc* allocator);
SXL_API zResult RvoVolumeCheckBlockInfo_Release(RvoVolumeCheckBlockInfo* block); // nothing to do

#define SETTING(Type, Name, ...) DECLARE_SETTING(RvoVolumeCheckBlockInfo, Type, Name)
#define REPORT SETTING
#define HOLES(Count, ...) DECLARE_SETTING(RvoVolumeCheckBlockInfo, z32u, Count) // at most 8
#define VALVE(Type, Name, ...) DECLARE_HOLE_SETTING(RvoVolumeCheckBlockInfo, Type, Name)
#define SPARK VALVE
#include "VolumeGeometry/Chamber/ChamberSettings.fields.h"

// The "Settings" document. What is missing ends the reading with a failure; what was read before stays.
SXL_API zResult RvoVolumeCheckBlockInfo_Store(RvoVolumeCheckBlockInfo* block, zXml** xml);
SXL_API zResult RvoVolumeCheckBlockInfo_Load(RvoVolumeCheckBlockInfo** block, zXml* xml, zAlloc* allocator);
// The same below any element.
SXL_API zResult RvoVolumeCheckBlockInfo_Write(RvoVolumeCheckBlockInfo* block, zXml* xml, zXmlItem* item);
SXL_API zResult RvoVolumeCheckBlockInfo_Read(RvoVolumeCheckBlockInfo* block, zXml* xml, zXmlItem* item);
