// Reads the tags of TIFF files and of the Exif segment at the head of JPEG files.
#pragma once

#include "InfoManage/Job/RvoJpgInfo.h"
#include "Platform/Declare.h"

struct RVOElementSurfaceData;

SXL_CLASS(RvoExifInfo);

SXL_API zResult RvoExifInfo_Construct(RvoExifInfo** exif, zAlloc* allocator);
// Reads a JPEG file. One without Exif information is a success and leaves everything empty.
SXL_API zResult RvoExifInfo_Load(RvoExifInfo* exif, const char* path);
// Reads a segment of `length` bytes, the two of its length field included. It isn't needed afterwards.
SXL_API zResult RvoExifInfo_ReadInfo(RvoExifInfo* exif, const z8u* segment, z32s length);
// Reads an uncompressed TIFF file and makes its pixels frame 0 of camera 0. The surface data refers to them,
// but they stay the reader's: withdraw the frame before the reader is used again or destroyed. Without
// surface data the file is only checked. Returns 0 for a file that isn't supported.
SXL_API zResult RvoExifInfo_LoadTiffFile(RvoExifInfo* exif, const char* path, RVOElementSurfaceData* surface);
SXL_API RvoJpgInfo RvoExifInfo_JpgInfo(RvoExifInfo* exif);
SXL_API zResult RvoExifInfo_DisplayItems(RvoExifInfo* exif); // prints all tags to the console
