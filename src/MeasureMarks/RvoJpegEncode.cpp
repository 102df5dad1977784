// The JPEG encoder: baseline streams with Huffman tables made for the image.
//
// The picture is walked twice: to count the symbols of its scan, and to write them. The coefficients are
// computed each time: stored, they would take 6 bytes for each pixel.

#include "MeasureMarks/RvoJpegIO.x.h"
#include "Platform/Class.h"
#include "Platform/WideLoops.h"
#include "Utilities/YCbCr.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

// ---- quantisation

// For quality 50, row by row: the example tables of the standard.
constexpr z8u lumaTable[64] = {16, 11, 10, 16, 24,  40,  51,  61,  12, 12, 14, 19, 26,  58,  60,  55,
                               14, 13, 16, 24, 40,  57,  69,  56,  14, 17, 22, 29, 51,  87,  80,  62,
                               18, 22, 37, 56, 68,  109, 103, 77,  24, 35, 55, 64, 81,  104, 113, 92,
                               49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99};
constexpr z8u chromaTable[64] = {17, 18, 24, 47, 99, 99, 99, 99, 18, 21, 26, 66, 99, 99, 99, 99,
                                 24, 26, 56, 99, 99, 99, 99, 99, 47, 66, 99, 99, 99, 99, 99, 99,
                                 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99,
                                 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99};

// What the transform leaves to the quantisation: close to 1 / (8 a(u) a(v)), where a(0) = 1 and
// a(n) = sqrt(2) cos(n pi / 16). Changing a digit changes the files that are written.
constexpr z64f transformScale[64] = {
    0.12500, 0.09012, 0.09568, 0.10630, 0.12500, 0.15909, 0.23097, 0.45306, //
    0.09012, 0.06497, 0.06897, 0.07664, 0.09012, 0.11470, 0.16652, 0.32664, //
    0.09568, 0.06897, 0.07322, 0.08136, 0.09568, 0.12177, 0.17678, 0.34676, //
    0.10630, 0.07664, 0.08136, 0.09040, 0.10630, 0.13530, 0.19642, 0.38530, //
    0.12500, 0.09012, 0.09568, 0.10630, 0.12500, 0.15909, 0.23097, 0.45306, //
    0.15909, 0.11470, 0.12177, 0.13530, 0.15909, 0.20249, 0.29397, 0.57664, //
    0.23097, 0.16652, 0.17678, 0.19642, 0.23097, 0.29397, 0.42678, 0.83715, //
    0.45306, 0.32665, 0.34676, 0.38530, 0.45306, 0.57664, 0.83715, 1.64213};

struct Quantisation {
    z8u values[64];   // in the order of the stream
    z64f factors[64]; // of the transform's results
};

// The step doubles with every 8.33 less of quality.
Quantisation quantisationOf(const z8u* table, z32s quality) {
    const z64f scale = std::exp((50 - quality) * 6 / 50.0 * std::log(2.0));
    Quantisation made;
    for (z32s i = 0; i < 64; ++i) {
        const z32s position = zigzag[i];
        made.values[i] = z8u(std::clamp(z32s(table[position] * scale + 0.5), 1, 255));
        made.factors[i] = transformScale[position] / made.values[i];
    }
    return made;
}

// ---- the forward transform

// Blocks are transformed side by side: value (y, x) of block b lies at [y][x][b].
constexpr z64s together = 16;

// Transforms eight values of each block, which lie `step` apart. It needs five multiplications, and leaves
// scaling to what comes next.
void forwardDct8(z64f* x, z64s step) {
    for (z64s b = 0; b < together; ++b, ++x) {
        z64f *const x1 = x + step, *const x2 = x1 + step, *const x3 = x2 + step, *const x4 = x3 + step;
        z64f *const x5 = x4 + step, *const x6 = x5 + step, *const x7 = x6 + step;
        const z64f sum07 = *x + *x7, sum16 = *x1 + *x6, sum25 = *x2 + *x5, sum34 = *x3 + *x4;
        const z64f a4 = *x3 - *x4, a5 = *x2 - *x5, a6 = *x1 - *x6, a7 = *x - *x7;
        const z64f b0 = sum07 + sum34, b1 = sum16 + sum25, b2 = sum16 - sum25, b3 = sum07 - sum34;
        const z64f c4 = a4 + a5, c5 = a5 + a6, c6 = a6 + a7;
        const z64f e2 = dctCos4 * (b2 + b3), e4 = dctCos4 * (c4 + c6), e5 = dctCos4 * c5;
        const z64f g4 = dctCos8 * (e4 + c6), g5 = a7 - e5, g6 = dctCos38 * (e4 - c6), g7 = e5 + a7;
        *x = b0 + b1;
        *x1 = g4 + g7;
        *x2 = e2 + b3;
        *x3 = g5 - g6;
        *x4 = b0 - b1;
        *x5 = g5 + g6;
        *x6 = b3 - e2;
        *x7 = g7 - g4;
    }
}

using Coefficients = z16s[together][64]; // each block's in the order of the stream
using Words = z16s __attribute__((vector_size(16)));

// Takes eight coefficients of eight blocks, and writes them to each block's place.
void gather(const z16s* from, z16s* to) {
    Words rows[8], mixed[8];
#pragma GCC unroll 8
    for (z32s i = 0; i < 8; ++i) std::memcpy(&rows[i], from + i * together, sizeof(Words));
    for (z32s round = 0; round < 3; ++round) {
#pragma GCC unroll 4
        for (z32s i = 0; i < 4; ++i) {
            mixed[2 * i] = __builtin_shuffle(rows[i], rows[i + 4], Words{0, 8, 1, 9, 2, 10, 3, 11});
            mixed[2 * i + 1] = __builtin_shuffle(rows[i], rows[i + 4], Words{4, 12, 5, 13, 6, 14, 7, 15});
        }
#pragma GCC unroll 8
        for (z32s i = 0; i < 8; ++i) rows[i] = mixed[i];
    }
#pragma GCC unroll 8
    for (z32s i = 0; i < 8; ++i) std::memcpy(to + i * 64, &rows[i], sizeof(Words));
}

// Writes the quantised coefficients of `together` blocks that lie side by side, each in the order of the
// stream.
[[gnu::flatten]] WIDEST_LOOPS void forwardDct(const z8u* samples, z64s stride,
                                              const Quantisation& quantisation, Coefficients& coefficients) {
    alignas(64) z64f values[8][8][together];
    for (z64s y = 0; y < 8; ++y, samples += stride)
        for (z64s b = 0; b < together; ++b)
#pragma GCC unroll 8
            for (z64s x = 0; x < 8; ++x) values[y][x][b] = samples[b * 8 + x] - 128;
    for (z64s x = 0; x < 8; ++x) forwardDct8(values[0][x], 8 * together);
    for (z64s v = 0; v < 8; ++v) forwardDct8(values[v][0], together);

    alignas(64) z16s quantised[64][together];
    for (z64s p = 0; p < 64; ++p) {
        const z64f *const from = values[zigzag[p] / 8][zigzag[p] % 8], factor = quantisation.factors[p];
        for (z64s b = 0; b < together; ++b) {
            const z64f value = from[b] * factor;
            quantised[p][b] = z16s(z32s(value + (value > 0 ? 0.5 : -0.5)));
        }
    }
    for (z64s b = 0; b < together; b += 8)
        for (z64s p = 0; p < 64; p += 8) gather(&quantised[p][b], coefficients[b] + p);
}

// ---- Huffman tables

struct HuffmanTable {
    z32u counts[257] = {}; // of each symbol; the last one keeps the code of all ones free
    z8u lengths[16] = {};  // how many codes there are of 1 to 16 bits
    z8u symbols[256] = {}; // in the order of their codes
    z32s size = 0;         // number of codes
    // Of each symbol's code, and of the number that follows it: its lower half tells how many bits that has.
    z8u length[256] = {};
    z32u code[256] = {}; // leaves them free

    void build();
};

// The best code with at most 16 bits, built as the standard does.
void HuffmanTable::build() {
    z64u weights[257];
    z32s depth[257] = {}, next[257];
    std::copy_n(counts, 256, weights);
    weights[256] = 1;
    std::fill_n(next, 257, -1);
    for (;;) {
        z32s least = -1, second = -1; // of equal weights the last ones
        for (z32s i = 0; i < 257; ++i) {
            if (weights[i] == 0) continue;
            if (least < 0 || weights[i] <= weights[least]) {
                second = least;
                least = i;
            } else if (second < 0 || weights[i] <= weights[second])
                second = i;
        }
        if (second < 0) break;
        weights[least] += weights[second];
        weights[second] = 0;
        z32s last = least; // both chains of symbols go one level deeper and are joined
        for (z32s i = least; i >= 0; i = next[i]) {
            ++depth[i];
            last = i;
        }
        next[last] = second;
        for (z32s i = second; i >= 0; i = next[i]) ++depth[i];
    }

    z32s ofDepth[258] = {};
    for (const z32s d : depth) ++ofDepth[d];
    ofDepth[0] = 0;
    for (z32s d = 256; d > 16; --d)
        while (ofDepth[d] >
               0) { // a pair moves up: one takes its parent's place, one shares that of a shorter code
            z32s shorter = d - 2;
            while (ofDepth[shorter] == 0) --shorter;
            ofDepth[d] -= 2;
            ++ofDepth[d - 1];
            ofDepth[shorter + 1] += 2;
            --ofDepth[shorter];
        }
    z32s longest = 16;
    while (ofDepth[longest] == 0) --longest;
    --ofDepth[longest];

    size = 0;
    for (z32s d = 1; d <= 256; ++d)
        for (z32s i = 0; i < 256; ++i)
            if (depth[i] == d) symbols[size++] = z8u(i);
    z32s index = 0, value = 0;
    for (z32s d = 1; d <= 16; ++d, value *= 2) {
        lengths[d - 1] = z8u(ofDepth[d]);
        for (z32s i = 0; i < ofDepth[d]; ++i, ++index, ++value) {
            const z32s symbol = symbols[index], bits = symbol & 15;
            length[symbol] = z8u(d + bits);
            code[symbol] = z32u(value) << bits;
        }
    }
}

// ---- the stream

struct Encoder {
    const zImage* image = nullptr;
    z64s width = 0, height = 0, blockRows = 0, blockColumns = 0;
    z32s componentCount = 0;
    Quantisation quantisations[2];         // for the luminance and for the colours
    HuffmanTable dcTables[2], acTables[2]; // the same

    z32s tableCount() const { return componentCount == 1 ? 1 : 2; }
    z64s stride() const { // of a row of samples, with room for blocks that are transformed together
        return (blockColumns + together - 1) / together * together * 8;
    }
};

// Pixels begin with blue, green and red.
void takeColours(const z8u* __restrict pixels, z64s pixelSize, z64s width, z8u* __restrict y,
                 z8u* __restrict cb, z8u* __restrict cr) {
    for (z64s x = 0; x < width; ++x, pixels += pixelSize) {
        const z32s b = pixels[0], g = pixels[1], r = pixels[2];
        y[x] = z8u(lumaOf(r, g, b));
        cb[x] = z8u(blueChromaOf(r, g, b));
        cr[x] = z8u(redChromaOf(r, g, b));
    }
}
[[gnu::flatten]] WIDE_LOOPS void takeColourRow(const z8u* pixels, z64s pixelSize, z64s width, z8u* y,
                                               z64s plane) {
    if (pixelSize == 4) // the usual one: a constant lets the compiler vectorise
        takeColours(pixels, 4, width, y, y + plane, y + 2 * plane);
    else
        takeColours(pixels, pixelSize, width, y, y + plane, y + 2 * plane);
}

// The samples of 8 rows of the picture. The last row and column are repeated to fill whole blocks.
void takeStrip(const Encoder& encoder, z64s firstRow, z8u* strip) {
    const z64s stride = encoder.stride(), plane = stride * 8;
    for (z64s y = 0; y < 8; ++y) {
        z8u* row = strip + y * stride;
        const bool below = firstRow + y >= encoder.height;
        const z8u* pixels =
            below ? nullptr : static_cast<const z8u*>(zImage_Row(encoder.image, firstRow + y));
        if (pixels && encoder.componentCount == 1) std::memcpy(row, pixels, z64u(encoder.width));
        if (pixels && encoder.componentCount == 3)
            takeColourRow(pixels, zImage_PixelSize(encoder.image), encoder.width, row, plane);
        for (z32s i = 0; i < encoder.componentCount; ++i, row += plane) {
            if (below)
                std::memcpy(row, row - stride, z64u(stride));
            else
                std::fill(row + encoder.width, row + stride, row[encoder.width - 1]);
        }
    }
}

// Restart markers stand after every fourth row of blocks. What lies between them can be written without the
// rest.
constexpr z64s restartRows = 4;
struct Interval {
    z32u counts[4][256] = {}; // of each table's symbols
    z64s begin = 0, size = 0; // of its bytes
};

// Which of 64 numbers aren't zero: the first one gives the lowest bit.
z64u bitsOfNonZeros(const z16s* numbers) {
    z8u flags[64];
    for (z32s i = 0; i < 64; ++i) flags[i] = numbers[i] != 0;
    z64u bits = 0;
    for (z32s i = 0; i < 64; i += 8) {
        z64u word;
        std::memcpy(&word, flags + i, 8);
        bits |= (word * 0x0102040810204080) >> 56 << i;
    }
    return bits;
}

// Hands the symbols of some blocks to `sink`, each with its table's number and the number that follows its
// code.
template <class Sink>
[[gnu::flatten]] WIDE_LOOPS void walkBlocks(const Coefficients* components, z32s componentCount, z64s count,
                                            z32s* predictors, Sink& sink) {
    Sink to = sink; // a copy that the compiler keeps in registers
    const auto put = [&](z32s table, z32s run, z32s value) {
        const z32s size = std::bit_width(z32u(std::abs(value)));
        to.put(table, run << 4 | size, z32u(value < 0 ? value - 1 : value) & ((1u << size) - 1));
    };
    for (z64s block = 0; block < count; ++block)
        for (z32s i = 0; i < componentCount; ++i) {
            const z16s* const coefficients = components[i][block];
            const z32s dc = i > 0 ? 2 : 0, ac = dc + 1;
            put(dc, 0, coefficients[0] - predictors[i]);
            predictors[i] = coefficients[0];
            z32s next = 1;
            for (z64u left = bitsOfNonZeros(coefficients) & ~z64u(1); left; left &= left - 1) {
                const z32s p = std::countr_zero(left);
                for (; p - next >= 16; next += 16) to.put(ac, 0xF0, 0);
                put(ac, p - next, coefficients[p]);
                next = p + 1;
            }
            if (next < 64) to.put(ac, 0, 0);
        }
    sink = to;
}

template <class Sink> void walkInterval(const Encoder& encoder, z64s number, z8u* strip, Sink& sink) {
    const z64s stride = encoder.stride();
    alignas(64) Coefficients components[3];
    z32s predictors[3] = {};
    const z64s last = std::min((number + 1) * restartRows, encoder.blockRows);
    for (z64s row = number * restartRows; row < last; ++row) {
        takeStrip(encoder, row * 8, strip);
        for (z64s column = 0; column < encoder.blockColumns; column += together) {
            for (z32s i = 0; i < encoder.componentCount; ++i)
                forwardDct(strip + i * stride * 8 + column * 8, stride, encoder.quantisations[i > 0],
                           components[i]);
            walkBlocks(components, encoder.componentCount, std::min(together, encoder.blockColumns - column),
                       predictors, sink);
        }
    }
}

struct Counter {
    z32u (*counts)[256];
    void put(z32s table, z32s symbol, z32u) { ++counts[table][symbol]; }
};

// Writes where there is room for it all. A byte FF of the data is followed by 00.
struct BitWriter {
    const HuffmanTable* const* tables;
    z8u* cursor;
    z64u bits = 0; // the last `count` ones wait to be written
    z32s count = 0;

    void put(z32s table, z32s symbol, z32u number) {
        const HuffmanTable& codes = *tables[table];
        bits = bits << codes.length[symbol] | codes.code[symbol] | number;
        count += codes.length[symbol];
        if (count >= 32) putWord();
    }
    void finish() {
        for (; count >= 8; count -= 8) putByte(z8u(bits >> (count - 8)));
        if (count > 0) putByte(z8u(bits << (8 - count) | 0xFF >> count));
        count = 0;
    }

private:
    void putWord() {
        count -= 32;
        const z32u word = z32u(bits >> count);
        constexpr z32u ones = 0x01010101, tops = 0x80808080;
        if ((~word - ones) & word & tops) { // a byte is FF
            for (const z32s shift : {24, 16, 8, 0}) putByte(z8u(word >> shift));
            return;
        }
        const z32u ordered = __builtin_bswap32(word);
        std::memcpy(cursor, &ordered, 4);
        cursor += 4;
    }
    void putByte(z8u byte) {
        *cursor++ = byte;
        if (byte == 0xFF) *cursor++ = 0;
    }
};

zResult append(Buffer<z8u>& stream, std::initializer_list<z64s> bytes) {
    for (const z64s byte : bytes) TRY(stream.append(z8u(byte)));
    return 1;
}
zResult appendWord(Buffer<z8u>& stream, z64s word) { return append(stream, {word >> 8, word}); }

zResult writeHeaders(const Encoder& encoder, Buffer<z8u>& stream) {
    const z32s count = encoder.componentCount;
    TRY(append(stream, {0xFF, 0xD8, 0xFF, 0xE0, 0, 16, 'J', 'F', 'I', 'F', 0, 1, 1, 0, 0, 1, 0, 1, 0, 0}));

    TRY(append(stream, {0xFF, 0xC0, 0, 8 + 3 * count, 8}));
    TRY(appendWord(stream, encoder.height));
    TRY(appendWord(stream, encoder.width));
    TRY(append(stream, {count}));
    for (z32s i = 0; i < count; ++i) TRY(append(stream, {i + 1, 0x11, i > 0}));

    TRY(append(stream, {0xFF, 0xDB, 0, 2 + 65 * encoder.tableCount()}));
    for (z32s i = 0; i < encoder.tableCount(); ++i) {
        TRY(append(stream, {i}));
        for (const z8u value : encoder.quantisations[i].values) TRY(append(stream, {value}));
    }

    TRY(append(stream, {0xFF, 0xDD, 0, 4}));
    return appendWord(stream, restartRows * encoder.blockColumns);
}

zResult writeHuffmanTables(const Encoder& encoder, Buffer<z8u>& stream) {
    z32s length = 2;
    for (z32s i = 0; i < encoder.tableCount(); ++i)
        length += 34 + encoder.dcTables[i].size + encoder.acTables[i].size;
    TRY(append(stream, {0xFF, 0xC4}));
    TRY(appendWord(stream, length));
    for (z32s i = 0; i < 2 * encoder.tableCount(); ++i) {
        const HuffmanTable& table = i % 2 ? encoder.acTables[i / 2] : encoder.dcTables[i / 2];
        TRY(append(stream, {i % 2 << 4 | i / 2}));
        for (const z8u count : table.lengths) TRY(append(stream, {count}));
        for (z32s s = 0; s < table.size; ++s) TRY(append(stream, {table.symbols[s]}));
    }
    return 1;
}

// One after the other, without the room between them.
zResult appendIntervals(const Buffer<Interval>& intervals, const Buffer<z8u>& written, Buffer<z8u>& stream) {
    z64s end = stream.size();
    for (const Interval& interval : intervals) end += interval.size;
    z64s at = stream.size();
    TRY(stream.resize(end));
    for (const Interval& interval : intervals) {
        std::memcpy(&stream[at], &written[interval.begin], z64u(interval.size));
        at += interval.size;
    }
    return 1;
}

zResult writeScan(RvoJobQueue* queue, Encoder& encoder, Buffer<z8u>& stream) {
    HuffmanTable* const tables[] = {&encoder.dcTables[0], &encoder.acTables[0], &encoder.dcTables[1],
                                    &encoder.acTables[1]};
    Buffer<Interval> intervals;
    TRY(intervals.allocate((encoder.blockRows - 1) / restartRows + 1));
    const auto walk = [&](auto&& use) {
        return runInBands(queue, intervals.size(), [&](z64s begin, z64s end) -> zResult {
            Buffer<z8u> strip;
            TRY(strip.allocate(encoder.componentCount * encoder.stride() * 8));
            for (z64s i = begin; i < end; ++i) use(i, strip.data());
            return 1;
        });
    };
    TRY(walk([&](z64s i, z8u* strip) {
        Counter counter{intervals[i].counts};
        walkInterval(encoder, i, strip, counter);
    }));
    for (z32s t = 0; t < 2 * encoder.tableCount(); ++t) {
        for (const Interval& interval : intervals)
            for (z32s s = 0; s < 256; ++s) tables[t]->counts[s] += interval.counts[t][s];
        tables[t]->build();
    }
    TRY(writeHuffmanTables(encoder, stream));

    const z32s count = encoder.componentCount;
    TRY(append(stream, {0xFF, 0xDA, 0, 6 + 2 * count, count}));
    for (z32s i = 0; i < count; ++i) TRY(append(stream, {i + 1, i > 0 ? 0x11 : 0}));
    TRY(append(stream, {0, 63, 0}));

    // Room for each interval, as if every byte were FF, and for its marker.
    z64s room = 0;
    for (Interval& interval : intervals) {
        z64s bits = 0;
        for (z32s t = 0; t < 2 * encoder.tableCount(); ++t)
            for (z32s s = 0; s < 256; ++s) bits += z64s(interval.counts[t][s]) * tables[t]->length[s];
        interval.begin = room;
        room += 2 * (bits / 8 + 1) + 2;
    }
    Buffer<z8u> written;
    TRY(written.resize(room));
    TRY(walk([&](z64s i, z8u* strip) {
        Interval& interval = intervals[i];
        BitWriter writer{tables, &written[interval.begin]};
        walkInterval(encoder, i, strip, writer);
        writer.finish();
        if (i + 1 < intervals.size()) {
            *writer.cursor++ = 0xFF;
            *writer.cursor++ = z8u(0xD0 + i % 8);
        }
        interval.size = writer.cursor - &written[interval.begin];
    }));
    return appendIntervals(intervals, written, stream);
}

}

zResult RvoJpegEncode_WriteImage(RvoJpegIO* codec, const zImage* image, Buffer<z8u>& stream) {
    Encoder encoder;
    encoder.image = image;
    encoder.width = zImage_Width(image);
    encoder.height = zImage_Height(image);
    const bool grey = zImage_PixelType(image) == typeOf<z8u>();
    if (encoder.width < 1 || encoder.height < 1 || encoder.width > 65535 || encoder.height > 65535) return 0;
    if (!grey && zImage_PixelSize(image) < 3) return 0;
    encoder.componentCount = grey ? 1 : 3;
    encoder.blockRows = (encoder.height + 7) / 8;
    encoder.blockColumns = (encoder.width + 7) / 8;
    encoder.quantisations[0] = quantisationOf(lumaTable, codec->quality);
    encoder.quantisations[1] = quantisationOf(chromaTable, codec->quality);

    RvoJobQueue* const queue = codec->queueFor(encoder.width * encoder.height);
    TRY(writeHeaders(encoder, stream));
    TRY(writeScan(queue, encoder, stream));
    return append(stream, {0xFF, 0xD9});
}
