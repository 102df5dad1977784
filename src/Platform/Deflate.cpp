#include "Platform/Deflate.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

constexpr z64s blockSize = 256 << 10;
constexpr z64s largestPiece = 1 << 30; // zlib counts in 32 bits

}

zResult Packer::begin() {
    if (!packed_.empty()) return deflateReset(&stream_) == Z_OK ? 1 : zFailure_System;
    TRY(packed_.allocate(blockSize));
    return deflateInit(&stream_, Z_BEST_SPEED) == Z_OK ? 1 : zFailure_NoMemory;
}

zResult Packer::add(const void* bytes, z64s count) {
    const z8u* next = static_cast<const z8u*>(bytes);
    while (count > 0) {
        const z64s piece = std::min(count, largestPiece);
        stream_.next_in = const_cast<z8u*>(next);
        stream_.avail_in = uInt(piece);
        TRY(run(Z_NO_FLUSH));
        next += piece;
        count -= piece;
    }
    return 1;
}

zResult Packer::finish() { return run(Z_FINISH); }

// Until the input is used up and no packed byte is waiting for room.
zResult Packer::run(int flush) {
    do {
        stream_.next_out = packed_.data();
        stream_.avail_out = uInt(blockSize);
        if (deflate(&stream_, flush) == Z_STREAM_ERROR) return zFailure_System;
        TRY(sink_(target_, packed_.data(), blockSize - stream_.avail_out));
    } while (stream_.avail_out == 0);
    return 1;
}

zResult unpack(ByteReader& packed, Wrapping wrapping, void* bytes, z64s size) {
    z_stream stream = {};
    if (inflateInit2(&stream, wrapping == Wrapping::Zlib ? MAX_WBITS : -MAX_WBITS) != Z_OK)
        return zFailure_NoMemory;
    z8u nothing;
    stream.next_out = size ? static_cast<z8u*>(bytes) : &nothing;
    z64s room = size;
    int state = Z_OK;
    while (state == Z_OK) {
        const z64s input = std::min(packed.left(), largestPiece);
        const z64s output = std::min(room, largestPiece);
        stream.next_in = const_cast<z8u*>(packed.take(0));
        stream.avail_in = uInt(input);
        stream.avail_out = uInt(output);
        state = inflate(&stream, Z_NO_FLUSH);
        packed.take(input - stream.avail_in);
        room -= output - stream.avail_out;
    }
    inflateEnd(&stream);
    return state == Z_STREAM_END && room == 0 ? 1 : zFailure_BadFormat;
}
