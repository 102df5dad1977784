// Simulated height maps of sensors, and working maps as a file of point clouds.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementBatch.h"
#include "InputManage/RvoDebugSurfaceIO.h"
#include "MeshData/HeightMaps/RvoBcdScanMaps.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Platform/zDataTree.h"
#include "Platform/zFile.h"
#include "SurfaceGeometry/Files/IntermediateMaps.h"
#include "Utilities/Files/RvoFileNames.h"
#include "Utilities/Maps/RvoArrayValue.h"

#include <algorithm>

// ---- point clouds

namespace {

// Points have 16 bits. They lie around the middle of the map, whose sides are 64000 steps long.
constexpr z32s steps = 64000, lastStep = steps / 2;

z16s clampStep(z32s value) { return z16s(std::clamp(value, -lastStep, lastStep)); }

// Of column or row i.
z16s stepOf(z64s i, z64s count) { return clampStep(roundInt32((z64f(i) / z64f(count) - 0.5) * steps)); }

zResult makePoints(const RvoSurfaceDataFrame& frame, Owned<zArray2>& points) {
    if (!haveSameSize(frame.HeightMap, frame.MaskMap)) return zFailure_BadFormat;
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    TRY(makeMap<zPoint3d16s>(points, heights.rows, heights.columns));
    const auto target = mapOf<zPoint3d16s>(points);
    Buffer<z16s> x;
    TRY(x.allocate(heights.columns));
    for (z64s column = 0; column < heights.columns; ++column) x[column] = stepOf(column, heights.columns);
    for (z64s row = 0; row < heights.rows; ++row) {
        const z16s y = stepOf(row, heights.rows);
        for (z64s column = 0; column < heights.columns; ++column)
            target.at(row, column) = mask.at(row, column) > 0
                                         ? zPoint3d16s{x[column], y, clampStep(heights.at(row, column))}
                                         : zPoint3d16s{noHeight, noHeight, noHeight};
    }
    return 1;
}

struct FramePoints {
    Owned<zArray2> points;
    zPoint3d64f scale = {}, offset = {};

    zResult take(const RvoSurfaceDataFrame& frame) {
        TRY(makePoints(frame, points));
        const zPoint3d64f size = {frame.Scale.x * z64f(zArray_Length(points, 1)),
                                  frame.Scale.y * z64f(zArray_Length(points, 0))};
        scale = {size.x / steps, size.y / steps, frame.Scale.z};
        offset = {frame.Offset.x + size.x / 2, frame.Offset.y + size.y / 2, frame.Offset.z};
        return 1;
    }
};

zResult addFrame(zDataTree* tree, const RvoSurfaceDataFrame& frame, z32s index) {
    FramePoints cloud;
    TRY(cloud.take(frame));
    RvoArrayedDataItem item;
    item.scale = cloud.scale;
    item.offset = cloud.offset;
    item.data = cloud.points;
    item.frameIndex = index;
    return RvoDebugSurfaceIO_WriteArrayedDataToDataTree(tree, &item);
}

zResult addHead(zDataTree* tree, z32s frames) {
    zDataItem* root = nullptr;
    TRY(zDataTree_Add(tree, nullptr, "RawSurface", &root));
    TRY(zDataTree_SetChild32s(tree, root, "Version", 25));
    TRY(zDataTree_SetChild32s(tree, root, "Format", RvoInputDataType_Points));
    TRY(zDataTree_SetChild32s(tree, root, "FrameCount", frames));
    return zDataTree_SetChild32s(tree, root, "SensorCount", 1);
}

}

zResult RvoElement_ExportMultiFramePcfs(RvoElement* element, const char* path) {
    CHECK(element);
    RVOElementSurfaceData* const surface = element->SurfaceData;
    const z32s frames = std::min(RvoGlobalParams_FrameCount(element->GlobalParams), surfaceFrames);
    if (!surface || frames < 1) return 1;
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, 0));
    const RvoSurfaceDataSensor& sensor = surface->sensors[0];
    for (z32s frame = 0; frame < frames; ++frame)
        if (!sensor.frames[frame].WorkingDataExists) return 1;

    Owned<zDataTree> tree;
    TRY(zDataTree_Construct(tree.out(), nullptr));
    TRY(addHead(tree, frames));
    for (z32s frame = 0; frame < frames; ++frame) TRY(addFrame(tree, sensor.frames[frame], frame));
    return renewFile(
        path, [&](const char* newPath) { return zDat6Serializer_SaveCompressed(tree, newPath, 1, -3); });
}

// ---- simulated maps

namespace {

// The maps of the last projection become the working maps.
zResult takeMaps(RvoElement* element, RvoGeomBcd* mesh, z32s sensor, z32s frame) {
    RVOElementSurfaceData* const surface = element->SurfaceData;
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, frame));
    TRY(RVOElementSurfaceData_ResetSurfaceOutMap(surface)); // it shows the last scan
    TRY(RVOElementSurfaceData_SetHeightMap(surface, RvoGeomBcd_HeightMap(mesh)));
    TRY(RvoGeomBcd_SetHeightMap(mesh, nullptr));
    TRY(RVOElementSurfaceData_SetMaskMap(surface, RvoGeomBcd_MaskMap(mesh)));
    TRY(RvoGeomBcd_SetMaskMap(mesh, nullptr));
    TRY(RVOElementSurfaceData_SetScale(surface, RvoGeomBcd_HeightMapScale(mesh)));
    TRY(RVOElementSurfaceData_SetOffset(surface, RvoGeomBcd_HeightMapOffset(mesh)));
    TRY(surface->frame().measureHeights(surface->JobQueue));
    return RvoGlobalParams_UseDataItem(element->GlobalParams)
               ? RVOElementSurfaceData_AddUniformSurfaceItem(surface)
               : 1;
}

// For whoever looks into a simulated scan. Failures don't matter.
void writePath(RvoElement* element, RvoGeomBcd* mesh, z32s sensor, z32s frame) {
    if (!writesIntermediateMaps(element->GlobalParams)) return;
    const zPoint3d64f scale = RvoGeomBcd_HeightMapScale(mesh), offset = RvoGeomBcd_HeightMapOffset(mesh);
    zArray2 *const heights = RvoGeomBcd_HeightMap(mesh), *const mask = RvoGeomBcd_MaskMap(mesh);
    writeIntermediateMap("Height", sensor, heights, scale, RvoArrayValueCode_32s);
    writeIntermediateMap("Mask", sensor, mask, {scale.x, scale.y, 1}, RvoArrayValueCode_16s);
    zText256 path;
    if (zStrPrintf(path, sizeof path, DEBUG_FOLDER "Frame_%d_%d.bcd", sensor, frame) == 1)
        RvoGeomBcd_ExportRobotBcd(element->SensorConfig, path, heights, mask, &scale, &offset, sensor);
}
void writeFrame(RvoElement* element, z32s sensor, z32s frame) {
    FramePoints cloud;
    zText256 path;
    if (writesIntermediateMaps(element->GlobalParams) && cloud.take(element->SurfaceData->frame()) == 1 &&
        zStrPrintf(path, sizeof path, DEBUG_FOLDER "Output_%d_%d.pcfs", sensor, frame) == 1)
        RvoDebugSurfaceIO_ExportPointCloudToPcfs(cloud.points, nullptr, RvoInputDataType_Points, sensor,
                                                 frame, RvoGlobalParams_SensorCount(element->GlobalParams),
                                                 cloud.scale, cloud.offset, {}, path);
}

zResult scanAlongPath(RvoElement* element, RvoGeomBcd* mesh) {
    if (RvoGeomBcd_CreateMovingHeightmap(mesh) != 1) return 1;
    RvoElementItem* const item = RvoGeomBcd_CurrentActiveElement(mesh);
    if (!item) return 0;
    writePath(element, mesh, RvoElementItem_SensorIndex(item), RvoElementItem_FrameIndex(item));
    return takeMaps(element, mesh, RvoElementItem_SensorIndex(item), RvoElementItem_FrameIndex(item));
}

// Sensors that can't see the mesh keep their maps.
zResult scanFrame(RvoElement* element, RvoGeomBcd* mesh, z32s frame) {
    for (z32s sensor = 0; sensor < RvoGlobalParams_SensorCount(element->GlobalParams); ++sensor)
        if (RvoGeomBcd_CreateFrameHeightmap(mesh, sensor, frame) == 1) {
            TRY(takeMaps(element, mesh, sensor, frame));
            writeFrame(element, sensor, frame);
        }
    return 1;
}

}

zResult RvoElement_CreateFrameHeightmap(RvoElement* element, z32s frame, z32s mode) {
    CHECK(element);
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    if (!mesh) return 0;
    TRY(prepareInput(element));
    constexpr z32s alongPath = 1;
    TRY(mode == alongPath ? scanAlongPath(element, mesh) : scanFrame(element, mesh, frame));
    return RVOElementSurfaceData_SetSensorIndex(element->SurfaceData, 0);
}
