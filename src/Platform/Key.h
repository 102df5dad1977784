// Keys: names with backslashes between them.
#pragma once

#include "Platform/zBase.h"

#include <string_view>

// Takes the first name off a key. The rest has no data when that was the last one.
inline std::string_view takeName(std::string_view& key) {
    const z64u end = key.find('\\');
    const std::string_view name = key.substr(0, end);
    key = end == key.npos ? std::string_view() : key.substr(end + 1);
    return name;
}
