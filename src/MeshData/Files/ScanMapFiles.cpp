// Height maps of sensors as mesh files.
#include "MeshData/HeightMaps/RvoBcdScanMaps.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "MeshData/Files/RvOGeomBcdIO.h"
#include "MeshData/HeightMaps/GridMesh.h"
#include "MeshData/HeightMaps/MeshHeights.x.h"
#include "MeshData/HeightMaps/RvoBcdPointCloud.h"

namespace {

// frameOf(row) leads from the sensor to the mesh, with the heights along its z axis.
template <class FrameOf>
zResult exportMap(const char* path, zArray2* heightMap, zArray2* maskMap, zPoint3d64f scale,
                  zPoint3d64f offset, FrameOf&& frameOf) {
    const MeshHeightMap map{mapOf<z32s>(heightMap), mapOf<z16s>(maskMap)};
    if (!map) return zFailure_BadArgument;
    Owned<zArray2> points, numbers;
    TRY(makeMap<zPoint3d32f>(points, map.rows(), map.columns()));
    TRY(makeMap<z32s>(numbers, map.rows(), map.columns()));
    const auto place = mapOf<zPoint3d32f>(points);
    const auto number = mapOf<z32s>(numbers);
    z32s count = 0;
    for (z32s r = 0; r < map.rows(); ++r) {
        const RvoTransform3D frame = frameOf(r);
        for (z32s c = 0; c < map.columns(); ++c) {
            const bool isValid = map.mask.at(r, c) > 0;
            number.at(r, c) = isValid ? count++ : -1;
            if (!isValid) continue;
            const zPoint3d64f at = {offset.x + c * scale.x, offset.y + r * scale.y,
                                    offset.z + map.heights.at(r, c) * scale.z};
            place.at(r, c) = toFloat(pointToOuter(frame, at));
        }
    }
    RvoGeomBcdSettings settings = gridSettings(map.columns(), map.rows(), scale);
    settings.vertexCount = count;
    Owned<RvoGeomBcd> mesh;
    TRY(RvoGeomBcd_Construct(mesh.out(), settings, nullptr));
    TRY(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, points, numbers, nullptr, nullptr, 0));
    TRY(turnToSensor(mesh, numbers, [&](z64s row) { return axisZ(frameOf(z32s(row))); }));
    TRY(RvoGeomBcd_UpdateNormal(mesh));
    return RvoGeomBcd_Store(mesh, path, 0);
}

}

zResult RvoGeomBcd_ExportRobotBcd(RvoSensorConfig* config, const char* path, zArray2* heights, zArray2* mask,
                                  const zPoint3d64f* scale, const zPoint3d64f* offset, z32s sensor) {
    if (!heights || !mask) return 1;
    CHECK(config);
    if (!path || !scale || !offset) return zFailure_BadArgument;
    Owned<zArray1> transforms;
    TRY(makeArray<RvoTransform3D>(transforms, zArray_Length(heights, 0)));
    TRY(RvoSensorConfig_SetAxisMoveTransform(config, transforms, sensor));
    const auto toSensor = itemsOf<RvoTransform3D>(transforms.get());
    // The path has the place along y.
    return exportMap(path, heights, mask, {scale->x, 0, scale->z}, {offset->x, 0, offset->z},
                     [&](z32s row) { return RvoGeomCommon_Affine_T(toSensor[row]); });
}

zResult RvoGeomBcd_ExportFrameBcd(const char* path, zArray2* heights, zArray2* mask,
                                  const RvoTransform3D* transform, const zPoint3d64f* scale,
                                  const zPoint3d64f* offset) {
    if (!heights || !mask) return 1;
    if (!path || !transform || !scale || !offset) return zFailure_BadArgument;
    return exportMap(path, heights, mask, *scale, *offset, [&](z32s) { return *transform; });
}
