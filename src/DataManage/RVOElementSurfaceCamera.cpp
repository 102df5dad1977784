// Camera frames, which stay the caller's.
#include "DataManage/RVOElementSurfaceData.x.h"

#include "Platform/Class.h"

const RvoCameraFrame* cameraFrame(const RVOElementSurfaceData* surface, z32s camera, z32s frame) {
    const RvoSurfaceDataCamera* record = surface ? checked(surface->cameras, camera) : nullptr;
    return record ? checked(record->frames, frame) : nullptr;
}

zResult RVOElementSurfaceData_SetCameraImageBuffer(RVOElementSurfaceData* surface, void* samples, z32u width,
                                                   z32u height, z32u pixelFormat, z32u colourFilter,
                                                   z32s camera, z32s frame, z32u padding) {
    CHECK(surface);
    if (!cameraFrame(surface, camera, frame)) return 0;
    RvoSurfaceDataCamera& record = surface->cameras[camera];
    record.frames[frame] = {
        samples, width, height, padding, pixelFormat, colourFilter, record.frames[frame].Image};
    record.lastFrame = frame;
    surface->CameraCount = std::max(surface->CameraCount, camera + 1);
    return 1;
}

zResult RVOElementSurfaceData_SetCameraImage(RVOElementSurfaceData* surface, zImage* image, z32s camera,
                                             z32s frame) {
    CHECK(surface);
    if (!cameraFrame(surface, camera, frame)) return 0;
    surface->cameras[camera].frames[frame].Image = image;
    if (!image) return 1;
    const z64s padding = zImage_RowSize(image) - zImage_Width(image) * zImage_PixelSize(image);
    surface->CameraFrameCount = std::max(surface->CameraFrameCount, frame + 1);
    return RVOElementSurfaceData_SetCameraImageBuffer(
        surface, zImage_Data(image), z32u(zImage_Width(image)), z32u(zImage_Height(image)),
        z32u(zImage_PixelFormat(image)), z32u(zImage_ColourFilter(image)), camera, frame, z32u(padding));
}

zImage* RVOElementSurfaceData_CameraImage(RVOElementSurfaceData* surface, z32s camera, z32s frame) {
    CHECK(surface);
    const RvoCameraFrame* record = cameraFrame(surface, camera, frame);
    return record ? record->Image : nullptr;
}

void* RVOElementSurfaceData_CameraImageBuffer(RVOElementSurfaceData* surface, z32s camera, z32s frame) {
    CHECK(surface);
    const RvoCameraFrame* record = cameraFrame(surface, camera, frame);
    return record ? record->ImageBuffer : nullptr;
}

#define CAMERA(Type, Name, part) DEFINE_GET_AT(RVOElementSurfaceData, cameras, checked, Type, Name, part)
CAMERA(z32u, CameraImageSizeX, frames[record->lastFrame].ImageSizeX)
CAMERA(z32u, CameraImageSizeY, frames[record->lastFrame].ImageSizeY)
CAMERA(z32u, CameraPixelFormat, frames[record->lastFrame].PixelFormat)
CAMERA(z32u, CameraCfa, frames[record->lastFrame].Cfa)
CAMERA(z32u, CameraPaddingSize, frames[record->lastFrame].PaddingSize)
CAMERA(zImage*, CameraOutputImage, OutputImage.get())

zResult RVOElementSurfaceData_SetCameraOutputImage(RVOElementSurfaceData* surface, zImage* image, z32s camera,
                                                   zBool owned) {
    CHECK(surface);
    if (RvoSurfaceDataCamera* record = checked(surface->cameras, camera))
        record->OutputImage.set(image, owned);
    return 1;
}
