#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureMarks/RvoExifInfo.h"
#include "MeasureMarks/RvoImageConvert.h"
#include "MeasureMarks/RvoJpegIO.x.h"
#include "Platform/Bytes.h"
#include "Platform/zThread.h"

#include <algorithm>

DEFINE_CLASS(RvoJpegIO)

namespace {

// Message 1 comes first. Callers know them by their numbers.
const char* const messages[] = {
    "Error: Missing SOI Marker",
    "Error: Missing SOI Marker",
    "Error: Missing SOB Marker",
    "Error: Missing JFIF APP0 Marker",
    "Error: Unexpected end of file\t%d",
    "Error: Not a JFIF file",
    "Error: DHP marker not supported",
    "Error: Lossless Huffman Coding Not Supported",
    "Error: Differential Sequential Huffman Coding Not Supported",
    "Error: Differential Progressive Huffman Coding Not Supported",
    "Error: Differential Lossless Huffman Coding Not Supported",
    "Error: Cannot read image - Arithmetic Coding covered by patents",
    "Error: Unknown, unsupported, or reserved marker encountered",
    "Error: Huffman Table Index outside range [0..3]",
    "Error: Quantization Table Index Too Large",
    "Error: Only 8-bit data supported",
    "Error: JFIF only supports 1 and 3 component streams",
    "Error: Invalid Frame Size",
    "Error: Component ID not 1",
    "Error: Invalid Component ID or ID out of order",
    "Error: Bad Quantization Table Index",
    "Error: Scan found before frame defined",
    "Error: Invalid component count in scan",
    "Error: Missing Restart Marker",
    "Error: Incorrect Restart Marker",
    "Error: Component Not Defined",
    "Error: Quantization Table Not Assigned",
    "Error: DC Table Not Assigned",
    "Error: AC Table Not Assigned",
    "Error: Bad Huffman Code Length",
    "Error: Value out of range",
    "Error: Progressive scan contains DC and AC data",
    "Error: Data out of range",
    "Error: Corrupt Scan Data",
    "Error in progressive scan",
    "Error: Invalid value in input stream",
    "Error: Huffman count > 256",
    "Error: Unexpected Marker DNL",
    "Error: Unexpected Marker",
    "Error: Internal Error - Invalid Bit Count",
    "Error: Fractional Horizontal Sampling",
    "Error: Fractional Vertical Sampling",
    "Error: Scan contains no components",
    "Error: Successive Approximation too large",
    "Error: Duplicate Y Component Scan",
    "Error: Multiple Components in AC Scan",
    "Error: AC Scan specified before DC scan for Y Component",
    "Error: Duplicate or overlapping spectral selection for Y Component",
    "Error: Duplicate Cb Component Scan",
    "Error: Multiple Components in AC Scan",
    "Error: AC Scan specified before DC scan for cb Component",
    "Error: Duplicate or overlapping spectral selection for Cb Component",
    "Error: Duplicate Cr Component Scan",
    "Error: Multiple Components in AC Scan",
    "Error: AC Scan specified before DC scan for Cr Component",
    "Error: Duplicate or overlapping spectral selection for Cr Component",
    "Error: Y Component not completely defined by scans",
    "Error: Cb Component not completely defined by scans",
    "Error: Cr Component not completely defined by scans",
    "Error: Not all components specified in scans",
    "Error: Component in more than one scan",
    "Error: Data units in MCU exceeds 10",
    "Error: Too many codes defined",
    "Error: Missing Huffman Code Size",
    "Error: Duplicate Huffman Value",
    "Error: Missing Huffman Value",
    "Error: Invalid Huffman Range",
    "Error: Duplicate Huffman Code",
    "Error: Huffman Code sizes already found",
    "Error: Index out of range",
    "Error: Missing Huffman Code",
    "Error: AC Scan does not have 1 component",
    "Error: EOB run extends past last row",
    "Error: Invalid Zero Run",
    "Error: Bad Value",
};

// The frame that the surface data holds for camera 0, put back when this goes.
class KeepCameraFrame {
public:
    explicit KeepCameraFrame(RVOElementSurfaceData* surface) : surface_(surface) {
        if (const RvoCameraFrame* frame = cameraFrame(surface, 0, 0)) frame_ = *frame;
    }
    ~KeepCameraFrame() {
        RVOElementSurfaceData_SetCameraImageBuffer(surface_, frame_.ImageBuffer, frame_.ImageSizeX,
                                                   frame_.ImageSizeY, frame_.PixelFormat, frame_.Cfa, 0, 0,
                                                   frame_.PaddingSize);
    }

private:
    RVOElementSurfaceData* surface_;
    RvoCameraFrame frame_;
};

zResult convertTiffImage(RvoExifInfo* exif, const char* path, zImage** image,
                         RVOElementSurfaceData* surface) {
    const KeepCameraFrame keep(surface);
    TRY(RvoExifInfo_LoadTiffFile(exif, path, surface));
    Owned<RvoImageConvert> converter;
    TRY(RvoImageConvert_Construct(converter.out(), nullptr));
    TRY(RvoImageConvert_SetSurface(converter, surface));
    Owned<zImage> converted;
    TRY(RvoImageConvert_ResampleBufferToImage(converter, converted.out(), 0, 0));
    *image = converted.release();
    return 1;
}

}

zResult RvoJpegIO_Construct(RvoJpegIO** codec, zAlloc* allocator) { return construct(codec, allocator); }

DEFINE_SETTER(RvoJpegIO, GlobalParams, RvoGlobalParams*, params);

RvoJobQueue* RvoJpegIO::queueFor(z64s pixels) {
    constexpr z64s fewest = 500000; // below, threads take longer to start than to help
    const z32s workers = params ? RvoGlobalParams_JobQueueCount(params) : zThread_ProcessorCount();
    if (pixels < fewest || workers < 2) return nullptr;
    if (RvoJobQueue_ThreadCount(queue) != workers) RvoJobQueue_Construct(queue.out(), z64u(workers), nullptr);
    return queue;
}

zResult RvoJpegIO_SetImageQuality(RvoJpegIO* codec, z32s quality) {
    CHECK(codec);
    codec->quality = quality < 25 ? 75 : std::min(quality, 100);
    return 1;
}

zResult RvoJpegIO_SetProgressive(RvoJpegIO* codec, zBool) {
    CHECK(codec);
    return 1;
}

zResult RvoJpegIO_Load(RvoJpegIO* codec, const char* path, zImage** image) {
    CHECK(codec);
    if (!image) return zFailure_BadArgument;
    *image = nullptr;
    if (!zFile_Exists(path)) return 1;
    Buffer<z8u> stream;
    TRY(loadFile(path, stream));
    if (stream.size() <= 20) return 1;
    TRY(RvoJpegDecode_ReadImage(codec, stream.data(), stream.size()));
    *image = codec->image.release();
    return 1;
}

zResult RvoJpegIO_ReadBuffer(RvoJpegIO* codec, zArray1* buffer, zImage* image) {
    CHECK(codec);
    if (!buffer || !image) return 1;
    const Items<z8u> stream = itemsOf<z8u>(buffer);
    TRY(RvoJpegDecode_ReadImage(codec, stream.data, stream.count));
    return codec->image ? xzImage_Assign(image, codec->image) : 0;
}

// An old picture stays until the new one is complete.
zResult RvoJpegIO_Save(RvoJpegIO* codec, const char* path, zImage* image) {
    CHECK(codec);
    if (!image) return 1;
    Buffer<z8u> stream;
    TRY(RvoJpegEncode_WriteImage(codec, image, stream));
    return renewFile(path, [&](const char* newPath) -> zResult {
        Owned<zFile> file;
        TRY(zFile_Construct(file.out(), newPath, zFileMode_Create, nullptr));
        TRY(zStream_Write(file, stream.data(), z64u(stream.size())));
        return zStream_Flush(file);
    });
}

zArray1* RvoJpegIO_WriteBuffer(RvoJpegIO* codec, z32s* size, zImage* image) {
    CHECK(codec);
    if (!image || !size) return nullptr;
    *size = 0;
    codec->buffer.reset();
    Buffer<z8u> stream;
    if (RvoJpegEncode_WriteImage(codec, image, stream) != 1 || stream.size() > 0x7FFFFFFF) return nullptr;
    if (makeArray<z8u>(codec->buffer, stream.size()) != 1) return nullptr;
    zMemCopy(zArray_Data(codec->buffer), stream.data(), z64u(stream.size()));
    *size = z32s(stream.size());
    return codec->buffer;
}

zResult RvoJpegIO_SetError(RvoJpegIO* codec, z32s code, z32s kind) {
    CHECK(codec);
    codec->ok = false;
    if (codec->params && code >= 1 && code <= z32s(std::size(messages)))
        TRY(RvoGlobalParams_SetErrorMessage(codec->params, kind, messages[code - 1], codec->position));
    return kind != RvoMessageKind_Error;
}

zResult Rvo_LoadJpegImage(const char* path, zImage** image, RvoGlobalParams* params) {
    Owned<RvoJpegIO> codec;
    TRY(RvoJpegIO_Construct(codec.out(), nullptr));
    TRY(RvoJpegIO_SetGlobalParams(codec, params));
    return RvoJpegIO_Load(codec, path, image);
}

zResult Rvo_StoreJpegImage(const char* path, zImage* image, RvoGlobalParams* params, z32s quality,
                           zBool progressive) {
    Owned<RvoJpegIO> codec;
    TRY(RvoJpegIO_Construct(codec.out(), nullptr));
    TRY(RvoJpegIO_SetGlobalParams(codec, params));
    TRY(RvoJpegIO_SetImageQuality(codec, quality));
    TRY(RvoJpegIO_SetProgressive(codec, progressive));
    return RvoJpegIO_Save(codec, path, image);
}

zResult Rvo_LoadJpegExifInfo(const char* path, RvoGlobalParams* params) {
    Owned<RvoExifInfo> exif;
    TRY(RvoExifInfo_Construct(exif.out(), nullptr));
    TRY(RvoExifInfo_Load(exif, path));
    if (!params) return 1;
    TRY(RvoGlobalParams_SetJpgInfo(params, RvoExifInfo_JpgInfo(exif)));
    return RvoGlobalParams_UseDebugMode(params) == printingDebugMode ? RvoExifInfo_DisplayItems(exif) : 1;
}

zResult Rvo_LoadTiffImage(const char* path, zImage** image, RVOElementSurfaceData* surface) {
    Owned<RvoExifInfo> exif;
    TRY(RvoExifInfo_Construct(exif.out(), nullptr));
    if (!surface || !image) return RvoExifInfo_LoadTiffFile(exif, path, nullptr);
    return convertTiffImage(exif, path, image, surface);
}
