#include "Utilities/Files/RvoSystemPool.h"

#include "Platform/Class.h"
#include "Platform/Load.h"
#include "Utilities/Files/RvoFileNames.h"
#include "Utilities/Files/RvoHuffmanCode.x.h"
#include "Utilities/Names/RvoSensorModel.h"

#include <algorithm>
#include <cstring>

struct RvoSystemPool : zObject {
    zText256 fileName = "";
    Owned<zArray1> parameters; // z8u
    Owned<zArrayList> index;   // RvoCalIndexEntry
};
DEFINE_CLASS(RvoSystemPool)

namespace {

constexpr RvoRecordFileHead poolHead{"TRV_SYS_2.0", 20, 232, 0};
constexpr z64s settingsSize = 312; // although the head says otherwise; files have always been like this

z32s seriesOf(z32s modelNumber) { return modelNumber / 1000; }

// In bytes; 0 for a series whose sensors aren't kept in the pool.
z64s blockSizeOf(z32s series) { return series == 2 ? 1192 : series == 3 ? 15376 : 0; }

// What the pool knows of a sensor's block; the rest is the sensor's own.
struct BlockStart {
    z32s reserved;
    z32s modelNumber;
    z32s serialNumber;
};
BlockStart startOf(zArray1* block) {
    const Items<z8u> bytes = itemsOf<z8u>(block);
    BlockStart start{};
    if (bytes.count >= z64s(sizeof start)) std::memcpy(&start, bytes.data, sizeof start);
    return start;
}

// 0 for a pool of an earlier version.
zResult openPool(RvoSystemPool* pool, z32s mode, Owned<zFile>& file) {
    RvoRecordFileHead head;
    TRY(zFile_Construct(file.out(), pool->fileName, mode, nullptr));
    TRY(zStream_Read(file, &head, sizeof head));
    return head.version >= oldestRecordFile ? 1 : 0;
}

zResult createPool(RvoSystemPool* pool) {
    const z8u settings[settingsSize] = {};
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), pool->fileName, zFileMode_Create, nullptr));
    TRY(zStream_Write(file, &poolHead, sizeof poolHead));
    TRY(zStream_Write(file, settings, sizeof settings));
    return zStream_Flush(file);
}

zResult append(RvoSystemPool* pool, RvoHuffmanCode* codec, const void* block) {
    Owned<zFile> file;
    TRY(openPool(pool, zFileMode_Edit, file));
    TRY(zStream_SeekEnd(file, 0));
    TRY(RvoHuffmanCode_WriteDirect(codec, file, block));
    return zStream_Flush(file);
}

// The last block of the sensor, or of any of its model: one that was calibrated anew has several. Records
// hold only 24 bits of a serial number, and sensors of different series can have the same one: the block
// itself decides. 0 when there is none.
zResult findBlock(zFile* file, z32s modelNumber, z32s serialNumber, bool bySerial, Owned<zArray1>& block) {
    const z32s mode = RvoGeomCommon_SensorMode(modelNumber), series = seriesOf(modelNumber);
    Owned<RvoHuffmanCode> codec;
    TRY(RvoHuffmanCode_Construct(codec.out(), nullptr));
    TRY(zStream_Seek(file, recordAreaStart));
    zResult status;
    while ((status = findNextCalibration(codec, file, calibrationRecord, serialNumber, mode, bySerial)) ==
           1) {
        zArray1* const stored = RvoHuffmanCode_Output(codec);
        const BlockStart found = startOf(stored);
        if (seriesOf(found.modelNumber) != series || (bySerial && found.serialNumber != serialNumber))
            continue;
        TRY(makeArray<z8u>(block, blockSizeOf(series)));
        const Items<z8u> from = itemsOf<z8u>(stored), to = itemsOf<z8u>(block.get());
        std::copy_n(from.data, std::min(from.count, to.count), to.data);
    }
    return block ? 1 : status;
}

// The text that tells when a sensor was calibrated.
const z8u* timeStampOf(zArray1* block, z32s series) {
    return itemsOf<z8u>(block).data + (series == 2 ? timeStampInSeries2 : timeStampInSeries3);
}
bool haveSameTime(zArray1* a, zArray1* b, z32s series) {
    constexpr size_t length = 32;
    return std::strncmp(reinterpret_cast<const char*>(timeStampOf(a, series)),
                        reinterpret_cast<const char*>(timeStampOf(b, series)), length) == 0;
}

}

zResult RvoSystemPool_Construct(RvoSystemPool** pool, zAlloc* allocator) {
    return construct(pool, allocator,
                     [](RvoSystemPool& made) { return makeList<RvoCalIndexEntry>(made.index); });
}

zResult RvoSystemPool_SetFileName(RvoSystemPool* pool, const char* path) {
    CHECK(pool);
    if (zStrLength(path) >= z64s(sizeof pool->fileName))
        return zFailure_TextTooLong; // cut, it would name another file
    TRY(zStrCopy(pool->fileName, sizeof pool->fileName, path));
    if (zFile_Size(path) < z64s(sizeof poolHead) + settingsSize)
        return createPool(pool); // missing, or without a record
    Owned<zFile> file;
    const zResult status = openPool(pool, zFileMode_Read, file);
    if (status != 0) return status;
    file.reset();
    TRY(setAside(path));
    return createPool(pool);
}

zResult RvoSystemPool_FindSensorCalibration(RvoSystemPool* pool, zArray1** parameters, z32s modelNumber,
                                            z32s serialNumber, zBool serialOnly) {
    CHECK(pool);
    pool->parameters.reset();
    Owned<zFile> file;
    TRY(openPool(pool, zFileMode_Read, file));
    if (zFile_Length(file) < recordAreaStart) return zFailure_CannotRead;
    if (blockSizeOf(seriesOf(modelNumber)) == 0) return 0;

    Owned<zArray1> block;
    zResult found = findBlock(file, modelNumber, serialNumber, true, block);
    if (found == 0 && !serialOnly) found = findBlock(file, modelNumber, serialNumber, false, block);
    if (found == 1 && parameters) *parameters = block.release();
    return found;
}

zResult RvoSystemPool_AddSensorCalibration(RvoSystemPool* pool, zArray1* block, z32s modelNumber) {
    CHECK(pool);
    const z32s series = seriesOf(modelNumber);
    const z64s size = blockSizeOf(series);
    if (size == 0) return 0;
    const Items<z8u> bytes = itemsOf<z8u>(block);
    if (bytes.count < size) return zFailure_BadArgument;

    const BlockStart start = startOf(block);
    Owned<zArray1> old;
    const zResult found =
        RvoSystemPool_FindSensorCalibration(pool, old.out(), start.modelNumber, start.serialNumber, 1);
    if (found != 0 && (found != 1 || haveSameTime(old, block, series))) return found;

    Owned<RvoHuffmanCode> codec;
    TRY(RvoHuffmanCode_Construct(codec.out(), nullptr));
    z64s end = 0;
    {
        Owned<zFile> file;
        TRY(openPool(pool, zFileMode_Read, file));
        TRY(findLastEnd(codec, file, &end));
    }
    if (end < zFile_Size(pool->fileName)) TRY(zFile_Shorten(pool->fileName, end));
    RvoHuffmanCode_SetIdent(codec, calibrationRecord);
    RvoHuffmanCode_SetCount(codec, z32s(size));
    RvoHuffmanCode_SetSensorID(codec, start.serialNumber);
    RvoHuffmanCode_SetSensorMode(codec, RvoGeomCommon_SensorMode(modelNumber));
    const zResult status = append(pool, codec, bytes.data);
    if (status != 1) zFile_Shorten(pool->fileName, end); // half a record would hide those behind it
    return status;
}

zResult RvoSystemPool_FillIndexArray(RvoSystemPool* pool) {
    CHECK(pool);
    TRY(zArrayList_Clear(pool->index));
    Owned<zFile> file;
    TRY(openPool(pool, zFileMode_Read, file));
    Owned<RvoHuffmanCode> codec;
    TRY(RvoHuffmanCode_Construct(codec.out(), nullptr));
    return RvoHuffmanCode_FillCalIndexTable(codec, file, calibrationRecord, pool->index);
}

DEFINE_GETTER(RvoSystemPool, IndexArray, zArrayList*, index);

z32s RvoSystemPool_LoadItems(RvoSystemPool* pool, z32s index) {
    CHECK(pool);
    const Items<RvoCalIndexEntry> entries = itemsOf<RvoCalIndexEntry>(pool->index.get());
    if (index < 0 || index >= entries.count) return 0;
    const RvoCalIndexEntry entry = entries[index];
    Owned<zFile> file;
    TRY(openPool(pool, zFileMode_Read, file));
    TRY(zStream_Seek(file, entry.position));
    TRY(readArray<z8u>(pool->parameters, file, entry.byteCount));
    return entry.sensorModel;
}

DEFINE_GETTER(RvoSystemPool, CalibrationParams, zArray1*, parameters);
