// A code word tells how many significant bits the magnitude has, then gives these bits. Their first one is
// always set; in its place stands the sign: 1 for a positive value, 0 for a negative one.
//
//     significant bits   word
//     0                  00
//     1 to 5             010, 011, 100, 101, 110, then the bits
//     6 to 31            three one bits fewer than there are significant bits, a zero bit, then the bits
//
// Words follow one another without gaps, beginning at the highest bit of each byte.

#include "Utilities/Files/ValueCode.h"

#include "Platform/Class.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace {

constexpr z32u magnitudeOf(z32s value) { return value < 0 ? 0u - z32u(value) : z32u(value); }

z64u swapped(z64u word) { return __builtin_bswap64(word); }

// ---- packing

struct Word {
    z64u bits = 0;
    z32s length = 0;
};

// For each number of significant bits: the word with zeros in place of these bits. 2147483647 and the lowest
// value have none.
constexpr auto emptyWords = [] {
    std::array<Word, 32> words{};
    words[0] = {0, 2};
    for (z64u bits = 1; bits <= 5; ++bits) words[bits] = {(bits + 1) << bits, z32s(3 + bits)};
    for (z64u bits = 6; bits <= 31; ++bits)
        words[bits] = {((z64u(1) << (bits - 3)) - 1) << (bits + 1), z32s(2 * bits - 2)};
    return words;
}();

constexpr Word wordOf(z32s value) {
    const z32u magnitude = magnitudeOf(value);
    if (magnitude >= 0x7fffffff) return {};
    const Word& empty = emptyWords[std::bit_width(magnitude)];
    const z32u first = std::bit_floor(magnitude);
    return {empty.bits + magnitude - (value < 0 ? first : 0), empty.length};
}

// Each append stores 8 bytes, of which those behind the last full one are stored again by the next.
class BitWriter {
public:
    explicit BitWriter(z8u* bytes) : next_(bytes) {}

    void append(Word word) {
        if (word.length > 56) {
            appendShort({word.bits >> 56, word.length - 56});
            word = {word.bits & ((z64u(1) << 56) - 1), 56};
        }
        appendShort(word);
    }
    void appendShort(Word word) { // 1 to 56 bits
        bits_ |= word.bits << (64 - used_ - word.length);
        const z64u stored = swapped(bits_);
        std::memcpy(next_, &stored, sizeof stored);
        used_ += word.length;
        next_ += used_ / 8;
        bits_ <<= used_ & ~7;
        used_ &= 7;
    }
    z8u* lastByte() const { return next_; }

private:
    z8u* next_;
    z64u bits_ = 0; // from the highest down
    z32s used_ = 0; // of them, 0 to 7
};

// Values up to 255 have words of up to 14 bits, four of which are appended at once.
constexpr z32s shortValue = 255;
struct PackedWord {
    z16u bits = 0;
    z16u length = 0;
};
constexpr auto packedWords = [] {
    std::array<PackedWord, 2 * shortValue + 1> words{};
    for (z32s value = -shortValue; value <= shortValue; ++value) {
        const Word word = wordOf(value);
        words[z64u(value + shortValue)] = {z16u(word.bits), z16u(word.length)};
    }
    return words;
}();

inline bool isShort(z32s value) { return z32u(value) + shortValue <= 2 * shortValue; }
inline Word joined(z32s first, z32s second) {
    const PackedWord a = packedWords[z64u(first + shortValue)];
    const PackedWord b = packedWords[z64u(second + shortValue)];
    return {z64u(a.bits) << b.length | b.bits, a.length + b.length};
}
inline Word joined(Word first, Word second) {
    return {first.bits << second.length | second.bits, first.length + second.length};
}

// ---- unpacking

// Gives bits from the highest of the first byte down, and zeros behind the last byte.
class BitReader {
public:
    BitReader(const z8u* bytes, z64s size) : next_(bytes), end_(bytes + size) {}

    void refill() { // to 56 bits or more
        if (end_ - next_ >= 8) {
            z64u stored;
            std::memcpy(&stored, next_, sizeof stored);
            bits_ |= swapped(stored) >> count_;
            next_ += (63 - count_) / 8;
            count_ |= 56;
            return;
        }
        for (; count_ < 56; count_ += 8) {
            if (next_ < end_)
                bits_ |= z64u(*next_++) << (56 - count_);
            else
                missing_ += 8;
        }
    }
    void skip(z32s length) {
        bits_ <<= length;
        count_ -= length;
    }
    z64u bits() const { return bits_; }
    bool isBehindEnd() const { return count_ < missing_; }

private:
    const z8u* next_;
    const z8u* end_;
    z64u bits_ = 0;
    z32s count_ = 0;   // of the bits, those behind the end included
    z64s missing_ = 0; // bits taken from behind the end
};

struct Prefix {
    z32s length;
    z32s significantBits; // that follow

    constexpr bool isValid() const { return significantBits <= 31; }
    constexpr z32s wordLength() const { return length + significantBits; }
};
// Of the word that leads `bits`.
constexpr Prefix prefixOf(z64u bits) {
    const z32s ones = std::countl_one(bits);
    if (ones >= 3) return {ones + 1, ones + 3};
    const z32s start = z32s(bits >> 61);
    return start < 2 ? Prefix{2, 0} : Prefix{3, start - 1};
}

// The value whose significant bits lead `bits`.
constexpr z32s valueOf(z64u bits, z32s significantBits) {
    if (significantBits == 0) return 0;
    const z64u first = z64u(1) << (significantBits - 1);
    const z64u magnitude = bits >> (64 - significantBits) | first;
    return z32s(bits >> 63 ? magnitude : 0 - magnitude);
}

// Words of up to 12 bits, 127 and below, are looked up whole.
constexpr z32s shortLength = 12;
struct ShortWord {
    z16s value = 0;
    z16s length = 0; // 0 for the start of a longer word
};
constexpr auto shortWords = [] {
    std::array<ShortWord, 1 << shortLength> words{};
    for (z64u i = 0; i < words.size(); ++i) {
        const z64u start = i << (64 - shortLength);
        const Prefix prefix = prefixOf(start);
        if (prefix.wordLength() > shortLength) continue;
        words[i] = {z16s(valueOf(start << prefix.length, prefix.significantBits)), z16s(prefix.wordLength())};
    }
    return words;
}();

bool readLongWord(BitReader& reader, z32s& value) {
    reader.refill();
    const Prefix prefix = prefixOf(reader.bits());
    if (!prefix.isValid()) return false;
    reader.skip(prefix.length);
    reader.refill();
    value = valueOf(reader.bits(), prefix.significantBits);
    reader.skip(prefix.significantBits);
    return true;
}

// ---- differences. They wrap modulo 2^32, so that undoing them restores every value.

// The last difference of some order: of the value that `last` points to and those before it.
template <z32s order> inline z32u differenceAt(const z32u* last) {
    if constexpr (order == 0)
        return *last;
    else
        return differenceAt<order - 1>(last) - differenceAt<order - 1>(last - 1);
}

// The length of a value's code word, up to 2^25. The exponent of a float is the quickest way to a logarithm
// that the compiler can vectorise; clearing the second bit keeps the conversion from rounding up to the next
// power.
inline z32s codeLength(z32u value) {
    const z32u sign = z32u(z32s(value) >> 31);
    const z32u magnitude = (value ^ sign) - sign;
    const z32f rounded = z32f(z32s(magnitude & ~(magnitude >> 1)));
    const z32s logarithm = (std::bit_cast<z32s>(rounded) >> 23 & 0xff) - 127;
    return std::min(std::max(std::max(logarithm + 4, 2 * logarithm), 2), 50);
}

template <z32s order> z64s codeLengthOfRun(const z32u* values, z64s first, z64s last) {
    constexpr z64s block = 1 << 20; // whose sum stays far below 2^31
    z64s sum = 0;
    for (z64s begin = first; begin < last; begin += block) {
        const z64s end = std::min(begin + block, last);
        z32s blockSum = 0;
        for (z64s i = begin; i < end; ++i) blockSum += codeLength(differenceAt<order>(values + i));
        sum += blockSum;
    }
    return sum;
}

// Zeros stand before the first value.
template <z32s order> z64s codeLengthOfDifferences(const z32u* values, z64s count) {
    z32u start[2 * order] = {};
    const z64s atStart = std::min<z64s>(order, count);
    std::copy_n(values, atStart, start + order);
    return codeLengthOfRun<order>(start, order, order + atStart) +
           codeLengthOfRun<order>(values, order, count);
}

template <z32s order = 1> z32s bestOrder(const z32u* values, z64s count, z64s length) {
    if constexpr (order < maxDifferenceOrder) {
        const z64s next = codeLengthOfDifferences<order + 1>(values, count);
        if (next < length) return bestOrder<order + 1>(values, count, next);
    }
    return order;
}

template <z32s order> void integrate(z32u* values, z64s count) {
    z32u sums[order] = {};
    for (z64s i = 0; i < count; ++i) {
        z32u value = values[i];
        for (z32u& sum : sums) value = sum += value;
        values[i] = value;
    }
}

}

z32s takeDifferences(z32s* values, z64s count) {
    z32u* const wrapping = reinterpret_cast<z32u*>(values);
    const z32s order = bestOrder(wrapping, count, codeLengthOfDifferences<1>(wrapping, count));
    for (z32s pass = 0; pass < order; ++pass)
        for (z64s i = count - 1; i > 0; --i) wrapping[i] -= wrapping[i - 1];
    return order;
}

void undoDifferences(z32s* values, z64s count, z32s order) {
    z32u* const wrapping = reinterpret_cast<z32u*>(values);
    for (; order >= 2; order -= 2) integrate<2>(wrapping, count);
    if (order == 1) integrate<1>(wrapping, count);
}

z64s packValues(const z32s* values, z64s count, z8u* bytes) {
    BitWriter writer(bytes);
    const z32s* const end = values + count;
    while (values < end) {
        if (end - values >= 4 &&
            (isShort(values[0]) & isShort(values[1]) & isShort(values[2]) & isShort(values[3]))) {
            writer.appendShort(joined(joined(values[0], values[1]), joined(values[2], values[3])));
            values += 4;
            continue;
        }
        const Word word = wordOf(*values++);
        if (word.length == 0) return 0;
        writer.append(word);
    }
    return writer.lastByte() - bytes + 1;
}

bool unpackValues(const z8u* bytes, z64s size, z32s* values, z64s count) {
    BitReader reader(bytes, size);
    for (z64s i = 0; i < count;) {
        reader.refill();
        const z64s enough = std::min(i + 56 / shortLength, count);
        for (; i < enough; ++i) {
            const ShortWord word = shortWords[reader.bits() >> (64 - shortLength)];
            if (word.length == 0) {
                if (!readLongWord(reader, values[i++])) return false;
                break;
            }
            values[i] = word.value;
            reader.skip(word.length);
        }
    }
    return !reader.isBehindEnd();
}

void turnOddRows(z32s* map, z64s width, z64s height) {
    for (z64s y = 1; y < height; y += 2) std::reverse(map + y * width, map + (y + 1) * width);
}

z32u RvoHuffmanCode_EncodeValue(z32s value, z32u* extension, z16s* wordLength, z16s* extensionLength) {
    const Word word = wordOf(value);
    *extension = z32u(word.bits >> 32);
    *wordLength = z16s(std::min(word.length, 32));
    *extensionLength = z16s(word.length - *wordLength);
    return z32u(word.bits);
}

z32s RvoHuffmanCode_PackBits(z8u* bytes, z32s byteIndex, z16s* bitIndex, z32u word, z32u extension,
                             z16s wordLength, z16s extensionLength) {
    const auto append = [&](z64u bits, z32s length) {
        while (length > 0) {
            const z32s taken = std::min(8 - *bitIndex, length);
            length -= taken;
            bytes[byteIndex] |= z8u((bits >> length & ((1u << taken) - 1)) << (8 - *bitIndex - taken));
            byteIndex += (*bitIndex + taken) / 8;
            *bitIndex = z16s((*bitIndex + taken) % 8);
        }
    };
    if (extension != 0) append(extension, extensionLength);
    append(word, wordLength);
    return byteIndex;
}

z32s RvoHuffmanCode_DecodeValue(const z8u* bytes, z32s* byteIndex, z16s* bitIndex) {
    constexpr z32s noValue = -67108864;
    if (*bitIndex < 0 || *bitIndex > 7) return noValue;
    const z8u* next = bytes + *byteIndex;
    z64u bits = z64u(*next++) << (56 + *bitIndex);
    z32s count = 8 - *bitIndex;
    // The bits that follow are zeros as long as they aren't read, which never makes a word longer than it is.
    Prefix prefix = prefixOf(bits);
    while (prefix.isValid() && prefix.wordLength() > count) {
        bits |= z64u(*next++) << 56 >> count;
        count += 8;
        prefix = prefixOf(bits);
    }
    constexpr z32s longestRunOfOnes = 28;
    const z32s read = *bitIndex + (prefix.isValid() ? prefix.wordLength() : longestRunOfOnes);
    *byteIndex += read / 8;
    *bitIndex = z16s(read % 8);
    return prefix.isValid() ? valueOf(bits << prefix.length, prefix.significantBits) : noValue;
}

z32s RvoHuffmanCode_ValueCodeLength(z32s value) { return codeLength(z32u(value)); }

zResult RvoHuffmanCode_GetDifferenceMap(z32s* map, z32s width, z32s height, z32s order) {
    if (!map || width < 1 || height < 1) return 1;
    turnOddRows(map, width, height);
    undoDifferences(map, z64s(width) * height, order);
    turnOddRows(map, width, height);
    return 1;
}
