// A file begins with lines of a keyword and its values, which tell of what a point's record consists. The
// records follow as text, as bytes, or as packed bytes, in which the values of one kind lie together.
#include "InputManage/RvoElementPcd.x.h"

#include "Platform/Accessors.h"
#include "Platform/Bytes.h"
#include "Platform/Class.h"
#include "Utilities/Files/TextTokens.h"

#include <algorithm>
#include <span>

DEFINE_CLASS(RvoElementPcd)

namespace {

using Text = std::string_view;

// ---- the header

enum Key { Fields, Size, Type, Count, Width, Height, Points, Data, noKey };

struct KeyRule {
    Text word;
    z32u needed; // the keys that come before it; else it is a word like any other
};
constexpr z32u flag(Key key) { return 1u << key; }
constexpr z32u recordKeys = flag(Fields) | flag(Size) | flag(Type);
constexpr KeyRule keyRules[] = {
    {"FIELDS", 0},
    {"SIZE", flag(Fields)},
    {"TYPE", flag(Fields) | flag(Size)},
    {"COUNT", recordKeys},
    {"WIDTH", recordKeys},
    {"HEIGHT", recordKeys},
    {"POINTS", recordKeys},
    {"DATA", recordKeys | flag(Width) | flag(Height) | flag(Points)},
};

Key keyOf(Text token) {
    z32s key = 0;
    while (key < noKey && !isWord(token, keyRules[key].word)) ++key;
    return Key(key);
}

struct Entry {
    z32f zPoint3d32f::*coordinate = nullptr; // null for what a height map doesn't need
    z32s size = 0;                           // bytes of an element
    z32s count = 1;                          // elements; the last one counts
    char type = 0;                           // F, I, U; any other one stands for zeros
};
constexpr z32s mostEntries = 256;

struct Header {
    Entry entries[mostEntries];
    z32s listed[Width] = {};        // entries that each list names
    z32s values[Data - Width] = {}; // width, height, number of points
    Text format;

    z64s points() const { return values[Points - Width]; }
    std::span<const Entry> record() const { return {entries, size_t(listed[Type])}; }
    // In bytes. The entries' numbers are below 2^31, so it is far from the limit.
    z64s recordSize() const {
        z64s size = 0;
        for (const Entry& entry : record()) size += z64s(entry.size) * entry.count;
        return size;
    }
};

char upper(char c) { return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c; }

bool isReadable(const Entry& entry) {
    const z32s size = entry.size;
    if (entry.type == 'F') return size == 4 || size == 8;
    if (entry.type == 'I' || entry.type == 'U') return size == 1 || size == 2 || size == 4 || size == 8;
    return size >= 1 && size <= 8;
}

void setEntry(Entry& entry, Key list, Text token) {
    switch (list) {
    case Fields:
        entry.coordinate = isWord(token, "X")   ? &zPoint3d32f::x
                           : isWord(token, "Y") ? &zPoint3d32f::y
                           : isWord(token, "Z") ? &zPoint3d32f::z
                                                : nullptr;
        break;
    case Size:
        entry.size = toInteger(token);
        break;
    case Type:
        entry.type = upper(token[0]);
        break;
    default:
        entry.count = toInteger(token);
    }
}

Text takeWord(Text& text) {
    Text token = takeToken(text);
    for (Text comment; token.starts_with('#'); token = takeToken(text)) takeLine(text, comment);
    return token;
}

// Takes the text up to the records. But for comments, lines don't matter.
bool takeHeader(Text& text, Header& header) {
    z32u seen = 0;
    Text token = takeWord(text);
    while (!token.empty()) {
        const Key key = keyOf(token);
        token = takeWord(text);
        if (key == noKey || keyRules[key].needed & ~seen) continue;
        seen |= flag(key);
        if (key == Data) {
            header.format = token;
            return true;
        }
        if (key >= Width) {
            header.values[key - Width] = toInteger(token);
            continue;
        }
        z32s& count = header.listed[key] = 0;
        for (; !token.empty() && keyOf(token) == noKey; token = takeWord(text)) {
            if (count == mostEntries) return false;
            setEntry(header.entries[count++], key, token);
        }
    }
    return false;
}

bool isValid(const Header& header) {
    if (header.listed[Type] < 3 || header.listed[Type] != header.listed[Size]) return false;
    for (const Entry& entry : header.record())
        if (!isReadable(entry) || entry.count < 1) return false;
    const z64s width = header.values[0], height = header.values[Height - Width];
    return width >= 1 && height >= 1 && width * height == header.points();
}

// ---- records of text

z64f numberOf(Text token, const Entry& entry) {
    if (entry.type == 'F') return toNumber(token);
    const char* next = token.data();
    z64s whole = 0;
    if (entry.type == 'I' || entry.type == 'U') zStrParse64s(&next, &whole);
    return z64f(whole);
}

// Points behind the end of the file stay zero.
void readText(Text text, const Header& header, Buffer<zPoint3d32f>& points) {
    for (zPoint3d32f& point : points)
        for (const Entry& entry : header.record())
            for (z32s element = 0; element < entry.count; ++element) {
                const Text token = takeToken(text);
                if (token.empty()) return;
                if (entry.coordinate) point.*entry.coordinate = z32f(numberOf(token, entry));
            }
}

// ---- records of bytes

template <class T> z64f numberAt(const z8u* bytes) {
    T number;
    std::memcpy(&number, bytes, sizeof number);
    return z64f(number);
}

z64f numberAt(const z8u* bytes, const Entry& entry) {
    const bool isSigned = entry.type == 'I';
    if (entry.type == 'F') return entry.size == 4 ? numberAt<z32f>(bytes) : numberAt<z64f>(bytes);
    if (!isSigned && entry.type != 'U') return 0;
    switch (entry.size) {
    case 1:
        return isSigned ? numberAt<z8s>(bytes) : numberAt<z8u>(bytes);
    case 2:
        return isSigned ? numberAt<z16s>(bytes) : numberAt<z16u>(bytes);
    case 4:
        return isSigned ? numberAt<z32s>(bytes) : numberAt<z32u>(bytes);
    default:
        return isSigned ? numberAt<z64s>(bytes) : numberAt<z64u>(bytes);
    }
}

// `bytes` holds all records: one after the other, or all points' first entries, then all second ones, ...
void readBytes(const z8u* bytes, bool isByEntry, const Header& header, Buffer<zPoint3d32f>& points) {
    for (const Entry& entry : header.record()) {
        const z64s size = z64s(entry.size) * entry.count;
        const z64s step = isByEntry ? size : header.recordSize();
        const z8u* const element = bytes + size - entry.size;
        if (entry.coordinate)
            for (z64s i = 0; i < points.size(); ++i)
                points[i].*entry.coordinate = z32f(numberAt(element + i * step, entry));
        bytes += isByEntry ? size * points.size() : size;
    }
}

// ---- packed bytes: runs of plain ones, and copies of what came before (LZF)

bool unpack(ByteReader packed, Buffer<z8u>& bytes) {
    z8u *to = bytes.begin(), *const end = bytes.end();
    while (const z8u* control = packed.take(1)) {
        if (*control < 32) {
            const z64s count = *control + 1;
            const z8u* const plain = packed.take(count);
            if (!plain || count > end - to) return false;
            to = std::copy_n(plain, count, to);
            continue;
        }
        constexpr z32s longCopy = 7; // one more byte adds to the length
        const z32s length = *control >> 5;
        const z8u* const more = length == longCopy ? packed.take(1) : nullptr;
        const z8u* const low = packed.take(1);
        if (!low) return false;
        const z64s count = length + 2 + (more ? *more : 0);
        const z64s distance = ((*control & 31) << 8 | *low) + 1;
        if (distance > to - bytes.begin() || count > end - to) return false;
        for (const z8u* const copyEnd = to + count; to < copyEnd; ++to) *to = to[-distance]; // may overlap
    }
    return to == end;
}

// The two sizes stand before the packed bytes. 0 when they are damaged.
zResult loadPacked(ByteReader file, Buffer<z8u>& bytes) {
    constexpr z64s largestRatio = 88; // a copy of 264 bytes takes 3
    z32u packedSize = 0, size = 0;
    if (file.read(&packedSize) != 1 || file.read(&size) != 1) return 0;
    const z8u* const packed = file.take(packedSize);
    if (!packed || size > packedSize * largestRatio) return 0;
    TRY(bytes.allocate(size));
    return unpack({packed, packedSize}, bytes);
}

// ---- the file

zResult readFile(RvoElementPcd* pcd, const char* path) {
    Buffer<char> storage;
    Text text, lineEnd;
    TRY(loadText(path, storage, &text));
    Header header;
    if (!takeHeader(text, header) || !isValid(header)) return 0;
    const z64s count = header.points();
    const auto holdsRecords = [&](z64s size) { return header.recordSize() <= size / count; };
    if (isWord(header.format, "BINARY_COMPRESSED")) {
        Buffer<z8u> bytes;
        takeLine(text, lineEnd);
        TRY(loadPacked({text.data(), z64s(text.size())}, bytes));
        if (!holdsRecords(bytes.size())) return 0;
        TRY(pcd->points.allocate(count));
        readBytes(bytes.data(), true, header, pcd->points);
        return 1;
    }
    const bool isText = isWord(header.format, "ASCII");
    if ((!isText && !isWord(header.format, "BINARY")) || count >= storage.size()) return 0;
    TRY(pcd->points.allocate(count));
    if (isText) {
        readText(text, header, pcd->points);
        return 1;
    }
    takeLine(text, lineEnd);
    // Of bytes that are too few nothing is read.
    if (holdsRecords(z64s(text.size())))
        readBytes(reinterpret_cast<const z8u*>(text.data()), false, header, pcd->points);
    return 1;
}

}

zResult RvoElementPcd_Construct(RvoElementPcd** pcd, zAlloc* allocator) { return construct(pcd, allocator); }

zResult RvoElementPcd_Load(RvoElementPcd** pcd, const char* path) {
    if (!pcd) return zFailure_BadArgument;
    if (!zFile_Exists(path)) return 0;
    RvoElementPcd* made = nullptr;
    TRY(construct(&made, nullptr, [=](RvoElementPcd& read) { return readFile(&read, path); }));
    *pcd = made;
    return 1;
}

DEFINE_SETTER(RvoElementPcd, UnitScale, z64f, unitScale);
