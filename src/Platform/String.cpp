#include "Platform/Class.h"
#include "Platform/Memory.x.h"
#include "Platform/Text.x.h"
#include "Platform/Type.x.h"

#include <algorithm>
#include <cstring>

struct zString : zObject {
    char* text = nullptr;
    z64u length = 0;
    z64u capacity = 0;

    ~zString() { releaseTo(allocator, text); }
};
static constinit zType zStringRecord = builtInClass<zString>("zString");
zType* xxzString_type = &zStringRecord;

namespace {

// Puts `count` bytes behind the first `kept` ones. They may be part of the string itself.
zResult write(zString& string, z64u kept, const char* bytes, z64u count) {
    if (count > largestBlock) return zFailure_NoMemory;
    const z64u needed = kept + count + 1;
    char* outgrown = nullptr;
    if (needed > string.capacity) {
        const z64u capacity = std::max(needed, string.capacity * 2);
        auto* larger = static_cast<char*>(allocateFrom(string.allocator, capacity));
        if (!larger) return zFailure_NoMemory;
        zMemCopy(larger, string.text, kept);
        outgrown = std::exchange(string.text, larger);
        string.capacity = capacity;
    }
    zMemCopy(string.text + kept, bytes, count);
    string.length = kept + count;
    string.text[string.length] = 0;
    releaseTo(string.allocator, outgrown);
    return 1;
}

}

zResult zString_Construct(zString** string, const char* text, zAlloc* allocator) {
    return constructBuiltIn(string, allocator,
                            [&](zString& empty) { return write(empty, 0, text, z64u(zStrLength(text))); });
}

zResult zString_Set(zString* string, const char* text) {
    if (!string || !text) return zFailure_BadArgument;
    return write(*string, 0, text, std::strlen(text));
}

zResult zString_Setvf(zString* string, const char* format, va_list arguments) {
    if (!string || !format) return zFailure_BadArgument;
    const Formatted formatted(largestBlock, format, arguments);
    TRY(formatted.status());
    return zString_Set(string, formatted.text());
}

zResult zString_AddSubstring(zString* string, const char* bytes, z64u start, z64u count) {
    if (!string || (!bytes && count)) return zFailure_BadArgument;
    return write(*string, string->length, bytes + start, count);
}

const char* zString_Text(const zString* string) { return string && string->text ? string->text : ""; }

z64s zString_Length(const zString* string) { return string ? z64s(string->length) : 0; }
