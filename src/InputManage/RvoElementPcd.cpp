// A file begins with lines of a keyword and its values, which tell of what a point's record consists. The
// records follow as text or as bytes.
#include "InputManage/RvoElementPcd.x.h"

#include "Platform/Bytes.h"
#include "Utilities/TextTokens.h"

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
constexpr z32s mostEntries = 5;

struct Header {
    Entry entries[mostEntries];
    z32s listed[Width] = {};        // entries that each list names
    z32s values[Data - Width] = {}; // width, height, number of points
    Text format;

    z64s points() const { return values[Points - Width]; }
    // In bytes. The entries' numbers are below 2^31, so it is far from the limit.
    z64s recordSize() const {
        z64s size = 0;
        for (const Entry& entry : entries) size += z64s(entry.size) * entry.count;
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

// Takes the text up to the records. Lines don't matter, so comments are words that mean nothing.
bool takeHeader(Text& text, Header& header) {
    z32u seen = 0;
    Text token = takeToken(text);
    while (!token.empty()) {
        const Key key = keyOf(token);
        token = takeToken(text);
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
        for (; !token.empty() && keyOf(token) == noKey; token = takeToken(text)) {
            if (count == mostEntries) return false;
            setEntry(header.entries[count++], key, token);
        }
    }
    return false;
}

bool isValid(const Header& header, z64s fileSize) {
    const z32s types = header.listed[Type];
    if (types < 3 || types != header.listed[Size]) return false;
    for (z32s i = 0; i < types; ++i)
        if (!isReadable(header.entries[i]) || header.entries[i].count < 1) return false;
    const z64s width = header.values[0], height = header.values[Height - Width];
    return width >= 1 && height >= 1 && width * height == header.points() && header.points() <= fileSize;
}

// ---- the records

// next(entry, value) gives the next element, or false at the end of the file: points behind it stay zero.
template <class Next> void readPoints(const Header& header, Buffer<zPoint3d32f>& points, const Next& next) {
    for (zPoint3d32f& point : points)
        for (z32s i = 0; i < header.listed[Type]; ++i) {
            const Entry& entry = header.entries[i];
            for (z32s element = 0; element < entry.count; ++element) {
                z64f value = 0;
                if (!next(entry, value)) return;
                if (entry.coordinate) point.*entry.coordinate = z32f(value);
            }
        }
}

// Records of text are only looked for behind these words in this order.
bool skipToText(Text& text) {
    for (const char* word : {"FIELDS", "VIEWPOINT", "POINTS"})
        for (Text token; !isWord(token, word);)
            if (token = takeToken(text); token.empty()) return false;
    for (Text before, token = takeToken(text); !token.empty(); before = token, token = takeToken(text))
        if (isWord(before, "DATA") && isWord(token, "ASCII")) return true;
    return false;
}

bool nextOfText(Text& text, const Entry& entry, z64f& value) {
    const Text token = takeToken(text);
    if (token.empty()) return false;
    const char* next = token.data();
    z64s whole = 0;
    if (entry.type == 'F')
        value = toNumber(token);
    else if ((entry.type == 'I' || entry.type == 'U') && zStrParse64s(&next, &whole) == 1)
        value = z64f(whole);
    return true;
}

template <class T> z64f numberAt(const z8u* bytes) {
    T number;
    std::memcpy(&number, bytes, sizeof number);
    return z64f(number);
}

z64f numberAt(const z8u* bytes, const Entry& entry) {
    switch (entry.type) {
    case 'F':
        return entry.size == 4 ? numberAt<z32f>(bytes) : numberAt<z64f>(bytes);
    case 'I':
        switch (entry.size) {
        case 1:
            return numberAt<z8s>(bytes);
        case 2:
            return numberAt<z16s>(bytes);
        case 4:
            return numberAt<z32s>(bytes);
        default:
            return numberAt<z64s>(bytes);
        }
    case 'U':
        switch (entry.size) {
        case 1:
            return numberAt<z8u>(bytes);
        case 2:
            return numberAt<z16u>(bytes);
        case 4:
            return numberAt<z32u>(bytes);
        default:
            return numberAt<z64u>(bytes);
        }
    default:
        return 0;
    }
}

zResult readFile(RvoElementPcd* pcd, const char* path) {
    Buffer<char> storage;
    Text file;
    TRY(loadText(path, storage, &file));
    Text text = file;
    Header header;
    if (!takeHeader(text, header) || !isValid(header, z64s(file.size()))) return 0;
    if (isWord(header.format, "BINARY_COMPRESSED")) return 0;
    TRY(pcd->points.allocate(header.points()));

    if (!isWord(header.format, "BINARY")) {
        text = file;
        if (!skipToText(text)) return 0;
        readPoints(header, pcd->points,
                   [&](const Entry& entry, z64f& value) { return nextOfText(text, entry, value); });
        return 1;
    }
    // The records are the end of the file. Of one that is too short nothing is read.
    const z64s rest = z64s(text.size()), recordSize = header.recordSize();
    if (recordSize > rest / header.points()) return 1;
    ByteReader bytes(text.data() + rest - recordSize * header.points(), recordSize * header.points());
    readPoints(header, pcd->points, [&](const Entry& entry, z64f& value) {
        const z8u* const element = bytes.take(entry.size);
        if (element) value = numberAt(element, entry);
        return element != nullptr;
    });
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

zResult RvoElementPcd_SetUnitScale(RvoElementPcd* pcd, z64f scale) {
    CHECK(pcd);
    pcd->unitScale = scale;
    return 1;
}
