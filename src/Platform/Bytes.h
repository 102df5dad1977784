// Little-endian values in the bytes of a file, which may hold anything.
#pragma once

#include "Platform/Class.h"
#include "Platform/zFile.h"

#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

class ByteReader {
public:
    ByteReader(const void* bytes, z64s size) : next_(static_cast<const z8u*>(bytes)), left_(size) {}

    z64s left() const { return left_; }
    // The next bytes, or null when there are fewer.
    const z8u* take(z64s count) {
        if (count < 0 || count > left_) return nullptr;
        left_ -= count;
        return std::exchange(next_, next_ + count);
    }
    template <class T> zResult read(T* value) {
        const z8u* bytes = take(sizeof(T));
        if (!bytes) return zFailure_BadFormat;
        std::memcpy(value, bytes, sizeof(T));
        return 1;
    }

private:
    const z8u* next_;
    z64s left_;
};

// The bytes of a whole file, also when another one replaces it meanwhile.
inline zResult loadFile(const char* path, Buffer<z8u>& bytes) {
    if (!zFile_Exists(path)) return zFailure_NotFound;
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), path, zFileMode_Read, nullptr));
    TRY(bytes.allocate(zFile_Length(file)));
    return zStream_Read(file, bytes.data(), z64u(bytes.size()));
}
