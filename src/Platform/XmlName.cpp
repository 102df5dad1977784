#include "Platform/XmlName.h"

#include "Platform/Class.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

namespace {

struct Range {
    z32u first, last;
};

constexpr Range startRanges[] = {
    {':', ':'},       {'A', 'Z'},       {'_', '_'},       {'a', 'z'},
    {0xC0, 0xD6},     {0xD8, 0xF6},     {0xF8, 0x2FF},    {0x370, 0x37D},
    {0x37F, 0x1FFF},  {0x200C, 0x200D}, {0x2070, 0x218F}, {0x2C00, 0x2FEF},
    {0x3001, 0xD7FF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}, {0x10000, 0xEFFFF},
};
constexpr Range furtherRanges[] = {{'-', '.'}, {'0', '9'}, {0xB7, 0xB7}, {0x300, 0x36F}, {0x203F, 0x2040}};

template <z64u count> bool isIn(const Range (&ranges)[count], z32u code) {
    return std::any_of(ranges, ranges + count, [=](Range r) { return code >= r.first && code <= r.last; });
}

// XML has no empty names. This one can't be mistaken: the "_x" of a text is escaped.
constexpr std::string_view emptyName = "_x_";

struct Character {
    z32u code;
    std::string_view bytes;
    bool valid;
};

// A byte that isn't UTF-8 comes as an invalid character of its own.
Character firstOf(std::string_view text) {
    const z8u lead = z8u(text[0]);
    const int ones = std::countl_one(lead);
    const z64u length = ones ? z64u(ones) : 1;
    const Character broken = {lead, text.substr(0, 1), false};
    if (ones == 1 || ones > 4 || length > text.size()) return broken;
    z32u code = lead & (0xFFu >> (ones + 1));
    for (z64u i = 1; i < length; ++i) {
        const z8u next = z8u(text[i]);
        if (next >> 6 != 2) return broken;
        code = code << 6 | (next & 0x3F);
    }
    return {code, text.substr(0, length), true};
}

std::string_view toUtf8(z32u code, char (&bytes)[4]) {
    if (code < 0x80) {
        bytes[0] = char(code);
        return {bytes, 1};
    }
    const int length = code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
    for (int i = length - 1; i > 0; --i, code >>= 6) bytes[i] = char(0x80 | (code & 0x3F));
    bytes[0] = char((0xF00 >> length) | code);
    return {bytes, z64u(length)};
}

// Takes the next character of the text off the front of a name.
std::string_view takeDecoded(std::string_view& name, char (&bytes)[4]) {
    if (name.starts_with("_x")) {
        z32u code = 0;
        const char* digits = name.data() + 2;
        const char* end = std::from_chars(digits, name.data() + name.size(), code, 16).ptr;
        if (end - digits >= 4 && end - digits <= 6 && end != name.data() + name.size() && *end == '_') {
            name.remove_prefix(z64u(end + 1 - name.data()));
            return toUtf8(code, bytes);
        }
    }
    const std::string_view literal = name.substr(0, 1);
    name.remove_prefix(1);
    return literal;
}

zResult append(Buffer<char>& buffer, std::string_view text) {
    for (const char character : text) TRY(buffer.append(character));
    return 1;
}

}

zResult encodeXmlName(std::string_view text, Buffer<char>& name) {
    if (text.empty()) TRY(append(name, emptyName));
    for (bool first = true; !text.empty(); first = false) {
        const Character character = firstOf(text);
        const bool allowed =
            isIn(startRanges, character.code) || (!first && isIn(furtherRanges, character.code));
        if (!character.valid || (allowed && !text.starts_with("_x"))) {
            TRY(append(name, character.bytes));
        } else {
            zText32 escaped;
            zStrPrintf(escaped, sizeof escaped, "_x%04X_", character.code);
            TRY(append(name, escaped));
        }
        text.remove_prefix(character.bytes.size());
    }
    return name.append('\0');
}

zResult decodeXmlName(const char* name, Buffer<char>& text) {
    std::string_view rest = name == emptyName ? "" : name;
    char bytes[4];
    while (!rest.empty()) TRY(append(text, takeDecoded(rest, bytes)));
    return text.append('\0');
}

bool isXmlNameOf(const char* name, std::string_view text) {
    std::string_view rest = name == emptyName ? "" : name;
    char bytes[4];
    while (!rest.empty()) {
        const std::string_view character = takeDecoded(rest, bytes);
        if (!text.starts_with(character)) return false;
        text.remove_prefix(character.size());
    }
    return text.empty();
}
