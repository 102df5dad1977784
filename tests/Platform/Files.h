// Files for tests of their readers, as they should be and damaged.
#pragma once

#include "Library.h"

#include "Platform/zFile.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <vector>

using Bytes = std::vector<z8u>;

inline Bytes readFile(const char* path) {
    Bytes bytes(z64u(zFile_Size(path)));
    EXPECT_EQ(zFile_LoadTo(path, bytes.data(), bytes.size()), 1) << path;
    return bytes;
}

// A new file each time: some file systems write one that is overwritten to the disk at once.
inline void writeFile(const char* path, const Bytes& bytes) {
    zFile_Delete(path);
    Owned<zFile> file;
    ASSERT_EQ(zFile_Construct(file.out(), path, zFileMode_Create, nullptr), 1) << path;
    ASSERT_EQ(zStream_Write(file, bytes.data(), bytes.size()), 1);
}

// An allocator that remembers the largest block it was asked for.
struct Meter : zAlloc {
    Meter() {
        allocate = [](zAlloc* meter, z64u size) {
            z64u& largest = static_cast<Meter*>(meter)->largest;
            largest = std::max(largest, size);
            return size < 1 << 30 ? std::calloc(size, 1) : nullptr;
        };
        release = [](zAlloc*, void* memory) { std::free(memory); };
    }
    z64u largest = 0;
};

// Calls `read` on the file cut at every length.
inline void cutEverywhere(const Bytes& file, const char* path, const std::function<void()>& read) {
    for (z64u length = 0; length < file.size(); ++length) {
        SCOPED_TRACE(length);
        writeFile(path, Bytes(file.begin(), file.begin() + z64s(length)));
        read();
    }
}

// Calls `read` on the file with an extreme number at every place.
inline void changeEverywhere(const Bytes& file, const char* path, const std::function<void()>& read) {
    constexpr z64u numbers[] = {0x7FFFFFFF, 0xFFFFFFFF, 0x7FFFFFFFFFFFFFFF};
    for (z64u place = 0; place + 4 <= file.size(); ++place)
        for (const z64u number : numbers) {
            SCOPED_TRACE(testing::Message() << number << " at " << place);
            Bytes changed = file;
            std::memcpy(&changed[place], &number, std::min<z64u>(number >> 32 ? 8 : 4, file.size() - place));
            writeFile(path, changed);
            read();
        }
}
