// The record codec: writes and reads the records of the library's binary files.
//
// Such a file starts with 252 bytes that belong to the caller. Records follow one another without gaps, each
// with a header of 20 bytes and a payload: 32-bit values in the code of ValueCode.h, raw bytes, or an image.
//
// To write a record, set its identifier, header fields and count, call Setup, fill Data, call Write. Files
// are not trusted: nothing is allocated or read beyond what the file holds, and a damaged record gives a
// failure.
#pragma once

#include "Platform/Declare.h"
#include "Platform/zFile.h"
#include "Platform/zImage.h"

SXL_CLASS(RvoHuffmanCode);

enum : z32s {
    recordAreaStart = 252,
    heightRecord = 100, // with a height-map header before the coded values
    intensityRecord = 101,
    calibrationRecord = 104
};

// The first 20 bytes of every record file. Settings follow, up to the record area.
struct RvoRecordFileHead {
    char tag[12];
    z32u version;
    z16u settingsSize;
    z16u reserved;
};
static_assert(sizeof(RvoRecordFileHead) == 20);
constexpr z32u oldestRecordFile = 20; // by its version; the tag isn't tested

// Stands before the values of a height map.
struct RvoHeightMapHeader {
    zPoint3d64f spacing = {}; // millimetres per count
    zPoint3d64f offset = {};
    z32s width = 0;
    z32s height = 0;
    z32s minimumZ = 0;
    z32s maximumZ = 0;
    z32s hasIntensity = 0;
    z32s reserved[5] = {};
};
static_assert(sizeof(RvoHeightMapHeader) == 88);

// Where a calibration record lies in its file.
struct RvoCalIndexEntry {
    z32s sensorModel;
    z32s sensorId;
    z32u position; // of the payload
    z32u byteCount;
};
static_assert(sizeof(RvoCalIndexEntry) == 16);

SXL_API zResult RvoHuffmanCode_Construct(RvoHuffmanCode** codec, zAlloc* allocator);

// Makes the arrays for as many values as the count says; without a count it does nothing.
SXL_API zResult RvoHuffmanCode_Setup(RvoHuffmanCode* codec);
// The codec's own arrays, valid until the next Setup, Read or Find: the values, and the raw payload.
SXL_API zArray1* RvoHuffmanCode_Data(RvoHuffmanCode* codec);
SXL_API zArray1* RvoHuffmanCode_Output(RvoHuffmanCode* codec);

// ---- the header of the record that was read last or is written next. Sensor index and sensor mode share a
// byte. The sensor ID, 0 to 8388607, takes the place of the image width and the frame index.

SXL_API z32s RvoHuffmanCode_Ident(RvoHuffmanCode* codec);
SXL_API z32s RvoHuffmanCode_Count(RvoHuffmanCode* codec);
SXL_API z32s RvoHuffmanCode_SensorIndex(RvoHuffmanCode* codec);
SXL_API z32s RvoHuffmanCode_SensorMode(RvoHuffmanCode* codec);
SXL_API z32s RvoHuffmanCode_FrameIndex(RvoHuffmanCode* codec);
SXL_API z32s RvoHuffmanCode_ImageSizeX(RvoHuffmanCode* codec);
SXL_API z32s RvoHuffmanCode_SensorID(RvoHuffmanCode* codec);
SXL_API RvoHeightMapHeader RvoHuffmanCode_HeightMapHeader(RvoHuffmanCode* codec);

SXL_API zResult RvoHuffmanCode_SetIdent(RvoHuffmanCode* codec, z32s identifier);
SXL_API zResult RvoHuffmanCode_SetCount(RvoHuffmanCode* codec, z32s count);
SXL_API zResult RvoHuffmanCode_SetAllocCount(RvoHuffmanCode* codec, z32s byteCount);
SXL_API zResult RvoHuffmanCode_SetSensorIndex(RvoHuffmanCode* codec, z32s index);
SXL_API zResult RvoHuffmanCode_SetSensorMode(RvoHuffmanCode* codec, z32s mode);
SXL_API zResult RvoHuffmanCode_SetFrameIndex(RvoHuffmanCode* codec, z32s index);
SXL_API zResult RvoHuffmanCode_SetImageSizeX(RvoHuffmanCode* codec, z32s width);
SXL_API zResult RvoHuffmanCode_SetSensorID(RvoHuffmanCode* codec, z32s id);
SXL_API zResult RvoHuffmanCode_SetHeightMapHeader(RvoHuffmanCode* codec, const RvoHeightMapHeader* header);
SXL_API z32s RvoHuffmanCode_SetCheckBit(z32u byteCount); // the check byte that belongs to a payload's length

// ---- writing at the stream's position

// Coded values. The codec's values are their differences afterwards. Fails, with nothing written and the
// values as they were, when a difference is too large for the code.
SXL_API zResult RvoHuffmanCode_Write(RvoHuffmanCode* codec, zStream* stream);
SXL_API zResult RvoHuffmanCode_WriteOmc(RvoHuffmanCode* codec, zStream* stream); // with the height-map header
SXL_API zResult RvoHuffmanCode_WriteDirect(RvoHuffmanCode* codec, zStream* stream,
                                           const void* bytes); // `count` bytes
SXL_API zResult RvoHuffmanCode_WriteImage(RvoHuffmanCode* codec, zImage* image, zStream* stream);
SXL_API zResult RvoHuffmanCode_WriteJpg(RvoHuffmanCode* codec, zImage* image, zStream* stream);

// ---- reading at the stream's position. 0 for a record without values.

SXL_API zResult RvoHuffmanCode_Read(RvoHuffmanCode* codec, zStream* stream);
SXL_API zResult RvoHuffmanCode_ReadOmc(RvoHuffmanCode* codec, zStream* stream);
// Raw pixels need an image of their size; a JPEG stream gives the image its own.
SXL_API zResult RvoHuffmanCode_ReadImage(RvoHuffmanCode* codec, zImage* image, zStream* stream);

// ---- searching a file. 1 when a record was found and read, 0 when there is none.

// Looks from the file's position on, or through the whole file, and puts the position back when nothing is
// found. Records 100 and 101 are decoded; the payload of any other is in Output.
SXL_API zResult RvoHuffmanCode_Find(RvoHuffmanCode* codec, zFile* file, z32s identifier, zBool fromStart);
// By sensor ID, or else by sensor mode. Identifiers alone are compared as 24-bit numbers.
SXL_API zResult RvoHuffmanCode_FindIdMode(RvoHuffmanCode* codec, zFile* file, z32s identifier, z32s sensorId,
                                          z32s sensorMode, zBool useId);
// Appends an RvoCalIndexEntry for each record of the identifier.
SXL_API zResult RvoHuffmanCode_FillCalIndexTable(RvoHuffmanCode* codec, zFile* file, z32s identifier,
                                                 zArrayList* list);
// The number of records from one identifier to another, or a negative failure.
SXL_API z32s RvoHuffmanCode_Check(RvoHuffmanCode* codec, zFile* file, z32s firstIdentifier,
                                  z32s lastIdentifier);

// ---- the steps between values and their differences. Single values: see ValueCode.h.

// Replaces the values by the differences that are written, and stores their order in the header.
SXL_API zResult RvoHuffmanCode_ChooseDifferenceOrder(RvoHuffmanCode* codec);
SXL_API zResult RvoHuffmanCode_UndoDifference(RvoHuffmanCode* codec); // one level
