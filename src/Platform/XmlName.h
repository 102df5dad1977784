// Any text as the name of an XML element: a character that XML forbids at its place becomes its code point in
// hexadecimal digits, "3D check" is <_x0033_D_x0020_check>.
#pragma once

#include "Platform/Class.h"

#include <string_view>

// Appends the name and a terminator.
zResult encodeXmlName(std::string_view text, Buffer<char>& name);
zResult decodeXmlName(const char* name, Buffer<char>& text);
bool isXmlNameOf(const char* name, std::string_view text);
