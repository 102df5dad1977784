// Camera frames, which stay the caller's.
#include "DataManage/RVOElementSurfaceData.x.h"

#include "Platform/Class.h"

// The camera when it has this frame.
static RvoSurfaceDataCamera* cameraWith(RVOElementSurfaceData* surface, z32s camera, z32s frame) {
    RvoSurfaceDataCamera* record = checked(surface->cameras, camera);
    return record && checked(record->ImageBuffers, frame) ? record : nullptr;
}

zResult RVOElementSurfaceData_SetCameraImageBuffer(RVOElementSurfaceData* surface, void* samples, z32u width,
                                                   z32u height, z32u pixelFormat, z32u colourFilter,
                                                   z32s camera, z32s frame, z32u padding) {
    CHECK(surface);
    RvoSurfaceDataCamera* record = cameraWith(surface, camera, frame);
    if (!record) return 0;
    record->ImageSizeX = width;
    record->ImageSizeY = height;
    record->PixelFormat = pixelFormat;
    record->Cfa = colourFilter;
    record->PaddingSize = padding;
    record->ImageBuffers[frame] = samples;
    surface->CameraCount = std::max(surface->CameraCount, camera + 1);
    return 1;
}

zResult RVOElementSurfaceData_SetCameraImage(RVOElementSurfaceData* surface, zImage* image, z32s camera,
                                             z32s frame) {
    CHECK(surface);
    RvoSurfaceDataCamera* record = cameraWith(surface, camera, frame);
    if (!record) return 0;
    record->Images[frame] = image;
    if (!image) return 1;
    const z64s padding = zImage_RowSize(image) - zImage_Width(image) * zImage_PixelSize(image);
    surface->CameraFrameCount = std::max(surface->CameraFrameCount, frame + 1);
    return RVOElementSurfaceData_SetCameraImageBuffer(
        surface, zImage_Data(image), z32u(zImage_Width(image)), z32u(zImage_Height(image)),
        z32u(zImage_PixelFormat(image)), z32u(zImage_ColourFilter(image)), camera, frame, z32u(padding));
}

zImage* RVOElementSurfaceData_CameraImage(RVOElementSurfaceData* surface, z32s camera, z32s frame) {
    CHECK(surface);
    const RvoSurfaceDataCamera* record = cameraWith(surface, camera, frame);
    return record ? record->Images[frame] : nullptr;
}

void* RVOElementSurfaceData_CameraImageBuffer(RVOElementSurfaceData* surface, z32s camera, z32s frame) {
    CHECK(surface);
    const RvoSurfaceDataCamera* record = cameraWith(surface, camera, frame);
    return record ? record->ImageBuffers[frame] : nullptr;
}

#define CAMERA(Type, Name, part) DEFINE_GET_AT(RVOElementSurfaceData, cameras, checked, Type, Name, part)
CAMERA(z32u, CameraImageSizeX, ImageSizeX)
CAMERA(z32u, CameraImageSizeY, ImageSizeY)
CAMERA(z32u, CameraPixelFormat, PixelFormat)
CAMERA(z32u, CameraCfa, Cfa)
CAMERA(z32u, CameraPaddingSize, PaddingSize)
CAMERA(zImage*, CameraOutputImage, OutputImage.get())

zResult RVOElementSurfaceData_SetCameraOutputImage(RVOElementSurfaceData* surface, zImage* image, z32s camera,
                                                   zBool owned) {
    CHECK(surface);
    if (RvoSurfaceDataCamera* record = checked(surface->cameras, camera))
        record->OutputImage.set(image, owned);
    return 1;
}
