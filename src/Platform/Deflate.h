// Packing and unpacking with zlib.
#pragma once

#include "Platform/Bytes.h"
#include "Platform/Class.h"

#include <zlib.h>

// Deflate packs no better than this. A reader checks it before it makes room for what a file announces.
constexpr z64s bestDeflateRatio = 1032;
constexpr bool canUnpackTo(z64s packedSize, z64s size) {
    return size >= 0 && size / bestDeflateRatio <= packedSize;
}

// Packs bytes at the fastest level and hands the result on in blocks.
class Packer {
public:
    using Sink = zResult (*)(void* target, const z8u* bytes, z64s count);

    Packer(Sink sink, void* target) : sink_(sink), target_(target) {}
    Packer(Packer&&) = delete;
    ~Packer() { deflateEnd(&stream_); }

    zResult begin(); // a stream, the first one or another
    zResult add(const void* bytes, z64s count);
    zResult finish();

private:
    zResult run(int flush);

    Sink sink_;
    void* target_;
    z_stream stream_ = {};
    Buffer<z8u> packed_;
};

enum class Wrapping { Zlib, None };
// Unpacks one stream, which must hold exactly `size` bytes, and moves the reader behind it.
zResult unpack(ByteReader& packed, Wrapping wrapping, void* bytes, z64s size);
