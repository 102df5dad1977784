/*
 * Writes height maps and point clouds into data trees and reads them back, either as a file of one
 * map or as one tree that holds the maps of many frames and sensors. The writing functions that
 * build trees share TreeWriter, which joins a prefix and a name to a key and remembers the first
 * failure. Writers and readers take the names of scale, offset and coordinate from the same
 * tables, so both sides stay in step. A reader checks the class of an object before it hands it
 * out as a map, and an Owned handle keeps the object until then.
 */
#include "InputManage/RvoDebugSurfaceIO.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InputManage/RvoElementSurf.h"
#include "Platform/Class.h"
#include "Platform/Load.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Maps/RvoArrayValue.h"

#include <array>
#include <span>

namespace {

// Goes into every exported tree. The import compares it for equality before it looks for format
// and sensor count, so a new number here also changes which files have these two read.
constexpr z32s treeVersion = 25;
constexpr z32s coordinateVersion = 20; // the first one with coordinates and intensities

// The numbers of a pose or a step, with their names in the tree.
struct NamedValue {
    const char* name;
    // Points into the caller's structure: writers read through it, readers store through it. A
    // table must not outlive the point or coordinate it was made from.
    z64f* value;
};
// Takes the point by reference because the table keeps the addresses of its members; those of a
// copy would dangle on return. The names are literals and outlive the array that lists them.
std::array<NamedValue, 3> valuesOf(const char* const (&names)[3], zPoint3d64f& point) {
    return {{{names[0], &point.x}, {names[1], &point.y}, {names[2], &point.z}}};
}
std::array<NamedValue, 3> scaleValues(zPoint3d64f& scale) {
    return valuesOf({"Scale\\x", "Scale\\y", "Scale\\z"}, scale);
}
std::array<NamedValue, 3> offsetValues(zPoint3d64f& offset) {
    return valuesOf({"Offset\\x", "Offset\\y", "Offset\\z"}, offset);
}
std::array<NamedValue, 6> coordinateValues(RvoCoordinate& c) {
    return {{{"Coordinate\\X", &c.X},
             {"Coordinate\\Y", &c.Y},
             {"Coordinate\\Z", &c.Z},
             {"Coordinate\\A", &c.A},
             {"Coordinate\\B", &c.B},
             {"Coordinate\\C", &c.C}}};
}

// Sets values below the root, one after the other. After a failure nothing more is set.
class TreeWriter {
public:
    // Looks up the root just once, so the tree must have its root before a writer is made;
    // makeTree sees to that for new trees.
    explicit TreeWriter(zDataTree* tree) : tree_(tree), root_(zDataTree_Root(tree)) {}

    // Holds for the calls of set that follow, not for earlier ones. The text is copied, so the
    // caller's buffer may change afterwards.
    void setPrefix(const char* prefix) { zStrCopy(prefix_, sizeof prefix_, prefix); }
    void set(const char* name, z32s value) {
        if (status == 1) status = zDataTree_SetChild32s(tree_, root_, key(name), value);
    }
    // A table made in the call's argument lives until the call ends, which is long enough, as the
    // span isn't kept.
    void set(std::span<const NamedValue> values) {
        for (const NamedValue& item : values)
            if (status == 1) status = zDataTree_SetChild64f(tree_, root_, key(item.name), *item.value);
    }
    void set(const char* name, const zArray2* map) {
        if (status == 1) status = zDataTree_SetChildData(tree_, root_, key(name), map);
    }

    // Stays 1 until a call fails, then keeps that first result. As set returns nothing, callers
    // must look here before they use the tree.
    zResult status = 1;

private:
    // The result lies in key_, and the next call overwrites it, so it has to be used at once.
    const char* key(const char* name) {
        zStrPrintf(key_, sizeof key_, "%s%s", prefix_, name);
        return key_;
    }
    zDataTree* tree_;
    zDataItem* root_;
    // The longest key made here has two numbers of eleven characters: 35 for the frame and sensor
    // levels and 12 for a name such as HasIntensity, 47 in all.
    zText64 prefix_ = "", key_;
};

// The item is added without a parent and thus becomes the root, below which TreeWriter sets its
// values.
zResult makeTree(Owned<zDataTree>& tree, const char* rootName) {
    TRY(zDataTree_Construct(tree.out(), nullptr));
    zDataItem* root;
    return zDataTree_Add(tree, nullptr, rootName, &root);
}

zResult save(const zDataTree* tree, const char* fileName) {
    return zDat6Serializer_SaveCompressed(tree, fileName, 1, -3);
}

// Rows come first in a map: width 640 and height 480 make 480 rows of 640 values. For z16s that is
// 307200 values or 614400 bytes, and `values` must hold them all, row after row without gaps. The
// cast widens the count before it is multiplied.
template <class T> zResult copyToMap(Owned<zArray2>& map, const T* values, z32s width, z32s height) {
    TRY(makeMap<T>(map, height, width));
    return zMemCopy(zArray_Data(map), values, z64u(zArray_Count(map)) * sizeof(T));
}

}

// ---- files of one map

zResult RvoDebugSurfaceIO_ExportHeightMapTozDat(const z16s* heights, const z8u* intensity, z32s sensorIndex,
                                                z32s frameIndex, z32s width, z32s height, zPoint3d64f scale,
                                                zPoint3d64f offset, RvoCoordinate coordinate,
                                                const char* fileName) {
    // Without heights there is nothing to dump; that counts as success, and no file is written.
    if (!heights) return 1;
    Owned<zArray2> heightMap, intensityMap;
    TRY(copyToMap(heightMap, heights, width, height));
    // Without intensities the handle stays empty, and this decides below what is written about
    // them.
    if (intensity) TRY(copyToMap(intensityMap, intensity, width, height));

    Owned<zDataTree> tree;
    TRY(makeTree(tree, "Heightmap"));
    TreeWriter writer(tree);
    writer.set("Version", treeVersion);
    writer.set("SensorIndex", sensorIndex);
    writer.set("FrameIndex", frameIndex);
    writer.set(scaleValues(scale));
    writer.set(offsetValues(offset));
    writer.set(coordinateValues(coordinate));
    // Written in both cases, since the import looks for an intensity map only when this number
    // isn't 0.
    writer.set("HasIntensity", intensityMap ? 1 : 0);
    writer.set("Data", heightMap);
    if (intensityMap) writer.set("Intensity", intensityMap);
    // Has to come before saving; otherwise a tree with values left out would reach the disk.
    TRY(writer.status);
    return save(tree, fileName);
}

zResult RvoDebugSurfaceIO_ExportHeightMapToOmc(const z16s* heights, const z8u*, z32s, z32s, z32s width,
                                               z32s height, zPoint3d64f scale, zPoint3d64f, RvoCoordinate,
                                               const char* fileName) {
    if (!heights) return 1;
    Owned<zArray2> map;
    TRY(copyToMap(map, heights, width, height));
    // The code names the element type and has to match the z16s from which copyToMap made the map.
    return RvoSurfaceOmc_SaveArray2ToOmc(map, fileName, scale, RvoArrayValueCode_16s);
}

zResult RvoDebugSurfaceIO_ExportPointCloudTozDat(const zArray2* data, const zArray2* intensity, z32s format,
                                                 z32s sensorIndex, z32s frameIndex, z32s sensorCount,
                                                 zPoint3d64f scale, zPoint3d64f offset,
                                                 RvoCoordinate coordinate, const char* fileName) {
    if (!data) return 1;
    Owned<zDataTree> tree;
    TRY(makeTree(tree, "RawSurface"));
    TreeWriter writer(tree);
    writer.set("Version", treeVersion);
    writer.set("Format", format);
    writer.set("FrameCount", 1);
    writer.set("SensorCount", sensorCount);
    writer.set("SensorIndex", sensorIndex);
    writer.set(coordinateValues(coordinate));
    writer.set("HasIntensity", intensity ? 1 : 0);
    zText64 frame;
    zStrPrintf(frame, sizeof frame, "Frame%d\\", frameIndex);
    // Divides the tree: what was set before lies directly below the root, what follows lies below
    // the frame. Frame 7 gets its points under Frame7\Data, although FrameCount is 1.
    writer.setPrefix(frame);
    writer.set(scaleValues(scale));
    writer.set(offsetValues(offset));
    writer.set("Data", data);
    if (intensity) writer.set("Intensity", intensity);
    TRY(writer.status);
    return save(tree, fileName);
}

zResult RvoDebugSurfaceIO_ExportPointCloudToPcfs(const zArray2* data, const zArray2* intensity, z32s format,
                                                 z32s sensorIndex, z32s frameIndex, z32s sensorCount,
                                                 zPoint3d64f scale, zPoint3d64f offset,
                                                 RvoCoordinate coordinate, const char* fileName) {
    return RvoDebugSurfaceIO_ExportPointCloudTozDat(data, intensity, format, sensorIndex, frameIndex,
                                                    sensorCount, scale, offset, coordinate, fileName);
}

namespace {

// What a file hands out may be anything: only maps pass, and intensities only with a byte for each pixel.
bool isMap(const zObject* object) { return xzCastClass_ObjectIs(object, xxzArray2_type); }
// The class is checked first, because the cast to a map checks nothing. Heights of 480 rows and
// 640 columns accept only intensities of 480 by 640, so one index serves both maps.
bool isIntensityOf(const zObject* object, const zArray2* map) {
    if (!isMap(object)) return false;
    const Map<z8u> intensity = mapOf<z8u>(reinterpret_cast<const zArray2*>(object));
    return intensity.rows == zArray_Length(map, 0) && intensity.columns == zArray_Length(map, 1);
}
// Call it only after isMap. The map then belongs to whoever receives the pointer, and the emptied
// handle can take the next object.
zArray2* takeMap(Owned<zObject>& object) { return reinterpret_cast<zArray2*>(object.release()); }

}

zResult RvoDebugSurfaceIO_ImportHeightMapFromzDat(zArray2** heightMap, zArray2** intensity, z32s* format,
                                                  zPoint3d64f* scale, zPoint3d64f* offset,
                                                  RvoCoordinate* coordinate, z32s* sensorIndex,
                                                  z32s* frameIndex, z32s* sensorCount, const char* fileName) {
    if (!heightMap || !intensity || !format || !scale || !offset || !coordinate || !sensorIndex ||
        !frameIndex || !sensorCount)
        return zFailure_BadArgument;
    Owned<zDataTree> tree;
    TRY(loadObject(tree, fileName));
    zDataItem* const root = zDataTree_Root(tree);
    if (!root) return 0;

    // Version may be missing, so its result isn't checked, while a file without either index is
    // refused. The indices wait in these locals and go out only when everything else has
    // succeeded.
    z32s version = 0, sensor = 0, frame = 0;
    zDataTree_Child32s(tree, root, "Version", &version);
    TRY(zDataTree_Child32s(tree, root, "SensorIndex", &sensor));
    TRY(zDataTree_Child32s(tree, root, "FrameIndex", &frame));
    for (const NamedValue& item : scaleValues(*scale))
        TRY(zDataTree_Child64f(tree, root, item.name, item.value));
    for (const NamedValue& item : offsetValues(*offset))
        TRY(zDataTree_Child64f(tree, root, item.name, item.value));

    z32s storedFormat = 0, sensors = 1, hasIntensity = 0; // exported height maps have no format and no count
    // Files of other versions keep the defaults: one of version 20 has its coordinate and
    // intensities read, but reports format 0 and one sensor.
    if (version == treeVersion) {
        zDataTree_Child32s(tree, root, "Format", &storedFormat);
        zDataTree_Child32s(tree, root, "SensorCount", &sensors);
    }
    if (version >= coordinateVersion) {
        // A missing coordinate value becomes 0, whereas a missing scale or offset value ends the
        // import.
        for (const NamedValue& item : coordinateValues(*coordinate))
            if (zDataTree_Child64f(tree, root, item.name, item.value) != 1) *item.value = 0;
        zDataTree_Child32s(tree, root, "HasIntensity", &hasIntensity);
    }

    Owned<zObject> map;
    TRY(zDataTree_ChildData(tree, root, "Data", map.out(), nullptr));
    // An item that holds no object gives 0; an object of another class is a format error.
    if (!map) return 0;
    if (!isMap(map)) return zFailure_BadFormat;
    *heightMap = takeMap(map);
    if (hasIntensity) {
        // A file that announces intensities must have fitting ones, or the import fails.
        // RvoDebugSurfaceIO_ReadDataFromDataTree is more lenient and just clears the flag.
        TRY(zDataTree_ChildData(tree, root, "Intensity", map.out(), nullptr));
        if (!isIntensityOf(map, *heightMap)) return zFailure_BadFormat;
        *intensity = takeMap(map);
    }
    *sensorIndex = sensor;
    *frameIndex = frame;
    *format = storedFormat;
    *sensorCount = sensors;
    return 1;
}

zResult RvoDebugSurfaceIO_ImportHeightMapFromzSurf(zArray2** heightMap, zPoint3d64f* scale,
                                                   zPoint3d64f* offset, z64f unitScale,
                                                   const char* fileName) {
    if (!heightMap || !scale || !offset) return zFailure_BadArgument;
    Owned<RvoElementSurf> surface;
    TRY(RvoElementSurf_Load(surface.out(), fileName, 0));
    if (!surface) return 0;
    // Comes before the questions for scale, offset and map, so that their lengths are in the
    // chosen unit.
    TRY(RvoElementSurf_SetUnitScale(surface, unitScale));
    *scale = RvoElementSurf_Scale(surface);
    *offset = RvoElementSurf_Offset(surface);
    *heightMap = RvoElementSurf_Heightmap(surface, 0);
    // Scale and offset have been set even when the result is 0.
    return *heightMap ? 1 : 0; // a profile has none
}

// ---- trees of many maps

zResult RvoDebugSurfaceIO_WriteArrayedDataToDataTree(zDataTree* tree, const RvoArrayedDataItem* item) {
    // An item without data writes nothing at all, not even its scale, and still counts as success.
    if (!tree || !item || !item->data || !zDataTree_Root(tree)) return 1;
    zText64 prefix;
    zStrPrintf(prefix, sizeof prefix, "Frame%d\\Sensor%d\\", item->frameIndex, item->sensorIndex);
    // The tables need addresses of numbers that may be changed, which a const item can't give, so
    // they point into this copy.
    RvoArrayedDataItem values = *item;
    TreeWriter writer(tree);
    writer.setPrefix(prefix);
    writer.set(scaleValues(values.scale));
    writer.set(offsetValues(values.offset));
    writer.set(coordinateValues(values.coordinate));
    writer.set("HasIntensity", item->hasIntensity);
    writer.set("Data", item->data);
    if (item->hasIntensity && item->intensity) writer.set("Intensity", item->intensity);
    return writer.status;
}

namespace {

// Tries read(key) with the keys under which a file may hold the value, until one succeeds.
template <class Read> zBool findItem(const char* name, z32s frame, z32s sensor, const Read& read) {
    zText64 key;
    zStrPrintf(key, sizeof key, "Frame%d\\Sensor%d\\%s", frame, sensor, name);
    if (read(key) == 1) return 1;
    // A level that a file leaves out stands for index 0, so shorter keys are tried only for that
    // index; otherwise sensor 2 would get the values of sensor 0. For Data of frame 0 and sensor 0
    // the order is Frame0\Sensor0\Data, Frame0\Data, Sensor0\Data, Data. Frame 3 and sensor 0 try
    // the first two forms, frame 3 and sensor 2 just the full one.
    if (sensor == 0) {
        zStrPrintf(key, sizeof key, "Frame%d\\%s", frame, name);
        if (read(key) == 1) return 1;
    }
    if (frame == 0) {
        zStrPrintf(key, sizeof key, "Sensor%d\\%s", sensor, name);
        if (read(key) == 1) return 1;
    }
    return frame == 0 && sensor == 0 && read(name) == 1;
}

}

zBool RvoDebugSurfaceIO_ReadDataTreeInteger32Item(const zDataTree* tree, zDataItem* parent, const char* name,
                                                  z32s frameIndex, z32s sensorIndex, z32s* value) {
    return findItem(name, frameIndex, sensorIndex,
                    [&](const char* key) { return zDataTree_Child32s(tree, parent, key, value); });
}

zBool RvoDebugSurfaceIO_ReadDataTreeFloat64Item(const zDataTree* tree, zDataItem* parent, const char* name,
                                                z32s frameIndex, z32s sensorIndex, z64f* value) {
    return findItem(name, frameIndex, sensorIndex,
                    [&](const char* key) { return zDataTree_Child64f(tree, parent, key, value); });
}

zBool RvoDebugSurfaceIO_ReadDataTreeObjectItem(const zDataTree* tree, zDataItem* parent, const char* name,
                                               z32s frameIndex, z32s sensorIndex, void* object) {
    return findItem(name, frameIndex, sensorIndex,
                    [&](const char* key) { return zDataTree_ChildData(tree, parent, key, object, nullptr); });
}

// The item is input and output: its frame and sensor index choose the keys and must be set before
// the call; the other values are filled in.
zBool RvoDebugSurfaceIO_ReadDataFromDataTree(const zDataTree* tree, RvoArrayedDataItem* item) {
    if (!tree || !item) return 0;
    zDataItem* const root = zDataTree_Root(tree);
    if (!root) return 1;
    const z32s frame = item->frameIndex, sensor = item->sensorIndex;
    // Each number is looked up on its own, so a single missing one gets the default while its
    // neighbours keep what the file says.
    const auto read = [&](std::span<const NamedValue> values, z64f otherwise) {
        for (const NamedValue& value : values)
            if (!RvoDebugSurfaceIO_ReadDataTreeFloat64Item(tree, root, value.name, frame, sensor,
                                                           value.value))
                *value.value = otherwise;
    };
    // A missing scale becomes 1, which leaves the map's values as they are; 0 would flatten them.
    read(scaleValues(item->scale), 1);
    read(offsetValues(item->offset), 0);
    read(coordinateValues(item->coordinate), 0);
    // Cleared first, so that a flag from an earlier use of the item can't survive when the tree
    // has none.
    item->hasIntensity = 0;
    RvoDebugSurfaceIO_ReadDataTreeInteger32Item(tree, root, "HasIntensity", frame, sensor,
                                                &item->hasIntensity);

    Owned<zObject> map;
    // The data map is the one thing that must be there. By now the numbers of the item have
    // already been replaced.
    if (!RvoDebugSurfaceIO_ReadDataTreeObjectItem(tree, root, "Data", frame, sensor, map.out()) ||
        !isMap(map))
        return 0;
    item->data = takeMap(map);
    // Here item->intensity keeps its old value, so callers must ask hasIntensity before they use
    // it.
    if (!item->hasIntensity) return 1;
    item->intensity = nullptr;
    // Intensities that are missing or of another size don't spoil the result: the flag goes back
    // to 0, the pointer stays null, and the handle disposes of an object that was refused.
    item->hasIntensity =
        RvoDebugSurfaceIO_ReadDataTreeObjectItem(tree, root, "Intensity", frame, sensor, map.out()) &&
        isIntensityOf(map, item->data);
    if (item->hasIntensity) item->intensity = takeMap(map);
    return 1;
}
