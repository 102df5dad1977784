// Heights and validity travel in one value: twice the height, and one more for a valid pixel. A pixel without
// data repeats the height before it, which costs the least in the records' code.
//
// Storing appends all heights, then all intensities. Loading reads everything before it changes the surface
// data.
#include "DataManage/RVOSurfaceIO.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/RVOElement.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "InfoManage/Job/JobMessages.h"
#include "Platform/Class.h"
#include "Utilities/Files/RvoHuffmanCode.x.h"

// Both pointers and the parameters are fetched from an element by SetElement. Until surface and
// store are both set, Store and Load return 1 without touching a file.
struct RVOSurfaceIO : zObject {
    RVOElementSurfaceData* surface = nullptr;
    RvoElementMapIO* store = nullptr;
    RvoGlobalParams* params = nullptr;

    bool isReady() const { return surface && store; }
};
DEFINE_CLASS(RVOSurfaceIO)

zResult RVOSurfaceIO_Construct(RVOSurfaceIO** io, zAlloc* allocator) { return construct(io, allocator); }

zResult RVOSurfaceIO_SetElement(RVOSurfaceIO* io, RvoElement* element) {
    CHECK(io);
    io->surface = RvoElement_SurfaceData(element);
    io->store = RvoElement_ElementMapIO(element);
    io->params = RvoElement_GlobalParams(element);
    // A null element is accepted and leaves the status at 1. The error message is set only when an
    // element was given but lacks its surface data or its store.
    if (!element || io->isReady()) return 1;
    return RvoGlobalParams_SetErrorMessage(io->params, RvoMessageKind_Error, jobMessage::noTools);
}

// Shared path of both package calls: a temporary io is bound to the element, does its one piece of
// work, and is freed by Owned on every return.
static zResult withElement(RvoElement* element, const char* path,
                           zResult (*work)(RVOSurfaceIO* io, const char* path)) {
    Owned<RVOSurfaceIO> io;
    TRY(RVOSurfaceIO_Construct(io.out(), nullptr));
    TRY(RVOSurfaceIO_SetElement(io, element));
    return work(io, path);
}
zResult RvoStoreSurfacePackage(RvoElement* element, const char* path) {
    return withElement(element, path, RVOSurfaceIO_Store);
}
zResult RvoLoadSurfacePackage(RvoElement* element, const char* path) {
    return withElement(element, path, RVOSurfaceIO_Load);
}

// ---- storing

namespace {

// Sets the codec up for a map of a sensor's frame and gives its values.
zResult beginRecord(RvoHuffmanCode* codec, z32s identifier, z32s sensor, z32s frame, const zArray2* map,
                    z32s*& values) {
    // The codec takes its count as z32s, so the size is tested before the casts. A map of 50000 by
    // 50000 has 2,500,000,000 values and is refused here.
    if (zArray_Count(map) > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;
    TRY(RvoHuffmanCode_SetIdent(codec, identifier));
    TRY(RvoHuffmanCode_SetSensorIndex(codec, sensor));
    TRY(RvoHuffmanCode_SetFrameIndex(codec, frame));
    TRY(RvoHuffmanCode_SetImageSizeX(codec, z32s(zArray_Length(map, 1))));
    TRY(RvoHuffmanCode_SetCount(codec, z32s(zArray_Count(map))));
    TRY(RvoHuffmanCode_Setup(codec));
    // The values lie in the codec's own buffer, fetched once Setup has run. Callers fill it in
    // place and must not free it.
    values = itemsOf<z32s>(RvoHuffmanCode_Data(codec)).data;
    return 1;
}

// A frame as it came, whatever a run has made of it.
struct Scan {
    // The maps are borrowed from the frame, so a Scan must not outlive it.
    const zArray2 *heights, *mask, *intensity;
    RvoSurfaceFrameState state;
};
Scan scanOf(const RvoSurfaceDataFrame& frame) {
    const RvoKeptScan& kept = frame.Kept;
    return frame.wasMeasured() ? Scan{kept.HeightMap, kept.MaskMap, kept.IntensityMap, frame.stateOfScan()}
                               : Scan{frame.HeightMap, frame.MaskMap, frame.IntensityMap, frame};
}

zResult writeHeights(RvoHuffmanCode* codec, zFile* file, const Scan& scan, z32s sensor, z32s frame) {
    const auto heights = mapOf<z32s>(scan.heights);
    const auto mask = mapOf<z16s>(scan.mask);
    // A frame without heights or mask gets no record and still counts as success, so empty places
    // don't stop the loop in appendMaps.
    if (heights.count() == 0 || mask.count() == 0) return 1;
    // The loop below uses one index for both maps, so a smaller mask would be read past its end.
    if (!haveSameSize(scan.heights, scan.mask)) return zFailure_BadArgument;
    const RvoSurfaceFrameState& map = scan.state;
    const RvoHeightMapHeader header = {
        map.Scale,     map.Offset,    z32s(heights.columns),     z32s(heights.rows),
        map.ValidMinZ, map.ValidMaxZ, scan.intensity != nullptr, {}};
    z32s* values = nullptr;
    TRY(beginRecord(codec, heightRecord, sensor, frame, scan.heights, values));
    TRY(RvoHuffmanCode_SetHeightMapHeader(codec, &header));
    // Starting at ValidMinZ gives leading pixels without data a height to repeat. The unsigned
    // type lets the doubling wrap rather than overflow; heights from -2^30 to 2^30 - 1 survive it
    // unchanged.
    z32u last = z32u(map.ValidMinZ);
    for (z64s i = 0; i < heights.count(); ++i) {
        const bool isValid = mask.data[i] > 0;
        last = isValid ? z32u(heights.data[i]) : last;
        // With ValidMinZ 10 and the pixels invalid, 12, invalid, 15, the values are 20, 25, 24,
        // 31.
        values[i] = z32s(2 * last + isValid);
    }
    return RvoHuffmanCode_WriteOmc(codec, file);
}

zResult writeIntensities(RvoHuffmanCode* codec, zFile* file, const Scan& scan, z32s sensor, z32s frame) {
    const auto intensities = itemsOf<z8u>(scan.intensity);
    if (intensities.count == 0) return 1;
    z32s* values = nullptr;
    TRY(beginRecord(codec, intensityRecord, sensor, frame, scan.intensity, values));
    std::copy(intensities.begin(), intensities.end(), values);
    return RvoHuffmanCode_Write(codec, file);
}

zResult appendMaps(RVOElementSurfaceData* surface, const char* path) {
    Owned<RvoHuffmanCode> codec;
    Owned<zFile> file;
    TRY(RvoHuffmanCode_Construct(codec.out(), nullptr));
    TRY(zFile_Construct(file.out(), path, zFileMode_Edit, nullptr));
    TRY(zStream_SeekEnd(file, 0));
    // The smaller of the two counts bounds f, so the loop never goes beyond surfaceFrames even if
    // the surface reports more.
    const z32s frames = std::min(RVOElementSurfaceData_FrameCount(surface), surfaceFrames);
    // The writer is the outermost loop, which puts the heights of every sensor and frame ahead of
    // the first intensity record.
    for (const auto write : {writeHeights, writeIntensities})
        for (z32s s = 0; s < surface->usedSensors(); ++s)
            for (z32s f = 0; f < frames; ++f)
                TRY(write(codec, file, scanOf(surface->sensors[s].frames[f]), s, f));
    return zStream_Flush(file);
}

}

zResult RVOSurfaceIO_Store(RVOSurfaceIO* io, const char* path) {
    CHECK(io);
    if (!io->isReady()) return 1;
    const bool isNew = !zFile_Exists(path);
    // A missing file is first written by the element map's store, since appendMaps adds its
    // records behind what is already there.
    if (isNew) TRY(RvoElementMapIO_Store(io->store, path));
    // Taken before anything is appended, this is the length to go back to. If a file of 1000 bytes
    // grows to 1300 and then a write fails, it is cut to 1000 again. The caller gets the status of
    // the failed append, not that of the clean-up.
    const z64s size = zFile_Size(path);
    const zResult status = appendMaps(io->surface, path);
    if (status != 1) // half a record would spoil the file
        isNew ? zFile_Delete(path) : zFile_Shorten(path, size);
    return status;
}

// ---- loading

namespace {

// What a record holds: heights and their mask, or intensities.
struct LoadedMap {
    z32s sensor = 0, frame = 0;
    RvoHeightMapHeader header;
    zArray2 *heights = nullptr, *mask = nullptr, *intensity = nullptr;
};

struct Package {
    Buffer<LoadedMap> maps; // in the file's order
    z32s sensorCount = 0, frameCount = 0;

    zResult add(RvoHuffmanCode* codec, LoadedMap& map);
    // Frees whatever giveMaps has not taken, which is everything if loading stops early. Arrays
    // handed over were set to null in the map.
    ~Package() {
        for (const LoadedMap& map : maps)
            for (zArray2* array : {map.heights, map.mask, map.intensity}) xzObject_DestroyImpl(array);
    }
};

zResult Package::add(RvoHuffmanCode* codec, LoadedMap& map) {
    map.sensor = RvoHuffmanCode_SensorIndex(codec);
    map.frame = RvoHuffmanCode_FrameIndex(codec);
    // The maxima change only after the append has succeeded. On failure the package doesn't hold
    // the map, and the caller still owns its arrays.
    TRY(maps.append(map));
    // Indices start at 0, so the highest one plus 1 is the count: a file whose last frame index is
    // 2 needs 3 frames, even if frame 1 has no record.
    sensorCount = std::max(sensorCount, map.sensor + 1);
    frameCount = std::max(frameCount, map.frame + 1);
    return 1;
}

zResult readHeights(RvoHuffmanCode* codec, Package& package) {
    const auto values = itemsOf<z32s>(RvoHuffmanCode_Data(codec));
    LoadedMap map;
    map.header = RvoHuffmanCode_HeightMapHeader(codec);
    const auto& [spacing, offset, width, height, minimumZ, maximumZ, hasIntensity, reserved] = map.header;
    // The product is formed in 64 bits so that it can't overflow. Its match with the value count
    // keeps the loop below inside both maps.
    if (width < 1 || height < 1 || z64s(width) * height != values.count) return zFailure_BadFormat;
    Owned<zArray2> heightMap, maskMap;
    TRY(makeMap<z32s>(heightMap, height, width));
    TRY(makeMap<z16s>(maskMap, height, width));
    z32s* heights = mapOf<z32s>(heightMap).data;
    z16s* mask = mapOf<z16s>(maskMap).data;
    for (z64s i = 0; i < values.count; ++i) {
        const bool isValid = values[i] & 1;
        mask[i] = isValid;
        // With minimumZ 10, the value 25 is odd and gives the valid height 12, while 24 is even
        // and gives 10. The repeated height is dropped, as it only served the coding.
        heights[i] = isValid ? values[i] >> 1 : minimumZ;
    }
    map.heights = heightMap;
    map.mask = maskMap;
    TRY(package.add(codec, map));
    // Released only now that the package owns the arrays; earlier, a failing add would leak them,
    // and without the release they would be freed twice.
    heightMap.release();
    maskMap.release();
    return 1;
}

zResult readIntensities(RvoHuffmanCode* codec, Package& package) {
    const auto values = itemsOf<z32s>(RvoHuffmanCode_Data(codec));
    // At least 1, because the width divides the count below.
    const z64s width = std::max(RvoHuffmanCode_ImageSizeX(codec), 1);
    Owned<zArray2> intensity;
    // The division rounds down, so the map never has more pixels than there are values: 10 values
    // at width 4 make 2 rows, and the last 2 values are left out.
    TRY(makeMap<z8u>(intensity, values.count / width, width));
    const auto pixels = itemsOf<z8u>(intensity.get());
    // Values outside a byte are clamped rather than wrapped, so 300 becomes 255 and not 44.
    for (z64s i = 0; i < pixels.count; ++i) pixels[i] = z8u(std::clamp(values[i], 0, 255));
    LoadedMap map;
    map.intensity = intensity;
    TRY(package.add(codec, map));
    intensity.release();
    return 1;
}

zResult readPackage(zFile* file, Package& package) {
    Owned<RvoHuffmanCode> codec;
    TRY(RvoHuffmanCode_Construct(codec.out(), nullptr));
    TRY(checkFileEnd(codec, file));
    const struct {
        z32s identifier;
        zResult (*read)(RvoHuffmanCode* codec, Package& package);
    } passes[] = {{heightRecord, readHeights}, {intensityRecord, readIntensities}};
    // Heights are collected before intensities wherever the records lie in the file, so giveMaps
    // has done its resets for heights before it hands over the first intensity map.
    for (const auto& [identifier, read] : passes) {
        zResult found = RvoHuffmanCode_Find(codec, file, identifier, 1);
        // The search goes on while it returns 1. A 0 means no further record and ends the pass
        // normally; anything else is a failure and is passed on.
        for (; found == 1; found = RvoHuffmanCode_Find(codec, file, identifier, 0)) TRY(read(codec, package));
        if (found != 0) return found;
    }
    // A record without values ends the search before its time.
    const z32s records = RvoHuffmanCode_Check(codec, file, heightRecord, intensityRecord);
    return records == package.maps.size() ? 1 : zFailure_BadFormat;
}

// The first sensor and frame are selected then.
zResult giveMaps(RVOElementSurfaceData* surface, Package& package) {
    // The reference matters: the exchanges below must clear the pointers in the package itself, or
    // its destructor would free arrays the frames now own.
    for (LoadedMap& map : package.maps) {
        TRY(RVOElementSurfaceData_SetSensorIndex(surface, map.sensor));
        TRY(RVOElementSurfaceData_SetFrameIndex(surface, map.frame));
        // frame() follows the selection, so both indices have to be set first.
        RvoSurfaceDataFrame& frame = surface->frame();
        if (map.intensity) {
            frame.IntensityMap.reset(std::exchange(map.intensity, nullptr));
            surface->IntensityUsed = 1;
            // An intensity record carries no height header, so the frame's scale, offset and
            // limits must stay as the heights left them.
            continue;
        }
        TRY(RVOElementSurfaceData_ResetSurfaceOutMap(surface));
        frame.Scale = map.header.spacing;
        frame.Offset = map.header.offset;
        frame.ValidMinZ = map.header.minimumZ;
        frame.ValidMaxZ = map.header.maximumZ;
        frame.takeHeights(std::exchange(map.heights, nullptr));
        frame.takeMask(std::exchange(map.mask, nullptr));
    }
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, 0));
    return RVOElementSurfaceData_SetFrameIndex(surface, 0);
}

}

zResult RVOSurfaceIO_Load(RVOSurfaceIO* io, const char* path) {
    CHECK(io);
    // A missing file counts as success and leaves the surface as it was.
    if (!io->isReady() || !zFile_Exists(path)) return 1;
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), path, zFileMode_Read, nullptr));
    RvoRecordFileHead head;
    TRY(zStream_Read(file, &head, sizeof head));
    if (head.version < oldestRecordFile) return RVOElementSurfaceData_Clean(io->surface, 1); // has no maps
    Package package;
    TRY(readPackage(file, package));
    leaveScan(io->surface);
    // Cleaning comes before the test for an empty package, so a file without maps also leaves no
    // old maps behind.
    TRY(RVOElementSurfaceData_Clean(io->surface, 1));
    if (package.maps.empty()) return 1;                                   // of a job that takes clouds
    TRY(RvoGlobalParams_SetSensorCount(io->params, package.sensorCount)); // else maps would share a place
    TRY(RvoGlobalParams_SetFrameCount(io->params, package.frameCount, package.frameCount, 0));
    return giveMaps(io->surface, package);
}
