// Image files: what zImage_Import and zImage_Export choose from. Written images are z8u or of four-byte
// colours.
#pragma once

#include "Platform/Bytes.h"
#include "Platform/Class.h"
#include "Platform/zImage.h"

zResult readBitmap(zImage** image, const Buffer<z8u>& file, zAlloc* allocator);
zResult writeBitmap(const zImage* image, zFile* file);

bool isPng(const Buffer<z8u>& file);
zResult readPng(zImage** image, const Buffer<z8u>& file, zAlloc* allocator);
zResult writePng(const zImage* image, zFile* file);
