// Text files that other programs wrote: read whole, then taken apart line by line and word by word.
//
//     Buffer<char> storage;
//     std::string_view text, line;
//     TRY(loadText(path, storage, &text));
//     while (takeLine(text, line))
//         if (takeToken(line) == "v") x = toNumber(takeToken(line));
#pragma once

#include "Platform/Class.h"

#include <string_view>

// UTF-8 or, with its byte-order mark, UTF-16, whose characters beyond ASCII become question marks. The marks
// are gone. The text lies in `storage`, with a zero behind it.
zResult loadText(const char* path, Buffer<char>& storage, std::string_view* text);

// Lines that end in a backslash are joined with the next one.
void joinLines(Buffer<char>& storage, std::string_view* text);

// The next line without its end, CR LF, LF or CR; false when there is none.
bool takeLine(std::string_view& text, std::string_view& line);
std::string_view takeToken(std::string_view& text); // up to the next blank or line end; empty at the end
std::string_view takeTokenOfLine(std::string_view& text); // the same, but empty at the end of its first line
std::string_view trimmed(std::string_view text);          // without blanks at both ends
bool isWord(std::string_view token, std::string_view word); // without regard to case

inline bool isDigit(char c) { return c >= '0' && c <= '9'; }

// The number that the token begins with, or 0.
z64f toNumber(std::string_view token);
z32s toInteger(std::string_view token);
