// How the layer opens files for itself.
#pragma once

#include "Platform/zFile.h"

#include <cstdio>

// The modes of the C library for files of bytes. Null when the system refuses, and for folders.
std::FILE* openFile(const char* path, const char* mode);

// Whether the system took everything that was written.
zResult flushFile(std::FILE* file);
