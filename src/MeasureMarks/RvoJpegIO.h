// Reads and writes JPEG images: baseline, extended and progressive Huffman-coded files with 8-bit samples in
// one or three components come in, baseline files without subsampling go out.
//
// Grey images have z8u pixels, colour images zArgb pixels whose alpha stays 0. Problems of a file are
// reported to the global parameters, if there are any; an image that was decoded in part is handed out
// nevertheless.
#pragma once

#include "Platform/zFile.h"
#include "Platform/zImage.h"

struct RvoGlobalParams;
struct RVOElementSurfaceData;

SXL_CLASS(RvoJpegIO);

SXL_API zResult RvoJpegIO_Construct(RvoJpegIO** codec, zAlloc* allocator);
SXL_API zResult RvoJpegIO_SetGlobalParams(RvoJpegIO* codec, RvoGlobalParams* params); // not owned
SXL_API zResult RvoJpegIO_SetImageQuality(RvoJpegIO* codec, z32s quality); // 25 to 100; 75 for less than 25
SXL_API zResult RvoJpegIO_SetProgressive(RvoJpegIO* codec, zBool progressive); // has no effect

// The caller owns the new image. It is null, with success, for a missing file and for one without a picture.
SXL_API zResult RvoJpegIO_Load(RvoJpegIO* codec, const char* path, zImage** image);
SXL_API zResult RvoJpegIO_Save(RvoJpegIO* codec, const char* path, zImage* image);
// Decodes into an existing image. 0 when the bytes hold no picture.
SXL_API zResult RvoJpegIO_ReadBuffer(RvoJpegIO* codec, zArray1* buffer, zImage* image);
// The encoded bytes, `size` of them, or null. They stay the codec's, until it is used again.
SXL_API zArray1* RvoJpegIO_WriteBuffer(RvoJpegIO* codec, z32s* size, zImage* image);

// Reports message `code`, 1 to 75. Kinds up to 2 are notices and return 1, kind 3 is an error and returns 0.
SXL_API zResult RvoJpegIO_SetError(RvoJpegIO* codec, z32s code, z32s kind);

// The same in one call. Global parameters may be null.
SXL_API zResult Rvo_LoadJpegImage(const char* path, zImage** image, RvoGlobalParams* params);
SXL_API zResult Rvo_StoreJpegImage(const char* path, zImage* image, RvoGlobalParams* params, z32s quality,
                                   zBool progressive);
SXL_API zResult Rvo_LoadJpegExifInfo(const char* path, RvoGlobalParams* params);
// An uncompressed TIFF file. It is converted as a frame of camera 0 would be, with the colours of that
// camera. Without surface data it is only checked.
SXL_API zResult Rvo_LoadTiffImage(const char* path, zImage** image, RVOElementSurfaceData* surface);
