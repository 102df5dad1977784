#include "Polygonizing/Unwrapping/PartTexture.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureMarks/RvoCameraResample.h"
#include "Platform/Class.h"

#include <algorithm>

namespace {

constexpr z32s mostCameras = 8;

// Calls visit(camera) for those that are calibrated.
template <class Visit> zResult forEachCamera(RVOElementSurfaceData* surface, Visit&& visit) {
    const z32s count =
        std::min(RvoGlobalParams_CameraCount(RVOElementSurfaceData_GlobalParams(surface)), mostCameras);
    for (z32s i = 0; i < count; ++i) {
        Owned<RvoCameraResample> camera;
        TRY(RvoCameraResample_Construct(camera.out(), nullptr));
        TRY(RvoCameraResample_SetSurface(camera, surface));
        TRY(RvoCameraResample_SetSensorConfig(camera, RVOElementSurfaceData_RvoSensorConfig(surface)));
        TRY(RvoCameraResample_Setup(camera, i));
        if (RvoCameraResample_CameraUsed(camera)) TRY(visit(camera));
    }
    return 1;
}

}

zResult hasCameras(RVOElementSurfaceData* surface, bool& found) {
    found = false;
    return forEachCamera(surface, [&](RvoCameraResample*) -> zResult {
        found = true;
        return 1;
    });
}

zResult addTexture(RVOElementSurfaceData* surface, RvoGeomBcd* mesh) {
    Owned<zImage> images[mostCameras];
    z32s count = 0, width = 0, height = 0;
    TRY(RvoGeomBcd_InitTextureUV(mesh));
    TRY(RvoGeomBcd_SetVertexNormal(mesh, 1));
    TRY(forEachCamera(surface, [&](RvoCameraResample* camera) -> zResult {
        TRY(RvoCameraResample_AddMeshTexture(camera, mesh, height));
        width = std::max(width, RvoCameraResample_ImageSizeX(camera));
        height += RvoCameraResample_ImageSizeY(camera);
        return RvoCameraResample_OutputImage(camera, images[count++].out(), 1);
    }));
    if (count == 0 || width < 1 || height < 1) return 1;
    Owned<zImage> texture;
    TRY(zImage_Construct(texture.out(), typeOf<zArgb>(), width, height, nullptr));
    z64s row = 0;
    for (z32s i = 0; i < count; ++i)
        for (z64s y = 0; images[i] && y < zImage_Height(images[i]); ++y)
            if (void* const to = zImage_Row(texture, row++))
                zMemCopy(to, zImage_Row(images[i], y),
                         z64u(std::min(zImage_RowSize(images[i]), zImage_RowSize(texture))));
    TRY(RvoGeomBcd_SetTextureUVCount(mesh, RvoGeomBcd_VertexCount(mesh)));
    return RvoGeomBcd_SetTextureImage(mesh, texture.release());
}
