// A command, item type or other code, or all of them from one to another: for tables.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>
#include <initializer_list>

struct CodeRange {
    constexpr CodeRange(z32s only) : first(only), last(only) {}
    constexpr bool has(z32s code) const { return code >= first && code <= last; }
    z32s first, last;
};
constexpr CodeRange range(z32s first, z32s last) {
    CodeRange codes = first;
    codes.last = last;
    return codes;
}

inline bool isOneOf(z32s code, std::initializer_list<z32s> codes) {
    return std::ranges::find(codes, code) != codes.end();
}
