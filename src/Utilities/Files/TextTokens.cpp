#include "Utilities/Files/TextTokens.h"

#include "Platform/Class.h"
#include "Platform/zFile.h"

#include <algorithm>

namespace {

bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool isLineEnd(char c) { return c == '\n' || c == '\r'; }
char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c; }

std::string_view takeFront(std::string_view& text, const char* end) {
    const std::string_view front(text.data(), size_t(end - text.data()));
    text.remove_prefix(front.size());
    return front;
}

// Any number that the token begins with, or 0.
template <class T> T parse(std::string_view token, zResult (*read)(const char**, T*)) {
    const char* next = token.data();
    T value = 0;
    return read(&next, &value) == 1 ? value : 0;
}

}

zResult loadText(const char* path, Buffer<char>& storage, std::string_view* text) {
    if (!zFile_Exists(path)) return zFailure_NotFound;
    const z64s size = zFile_Size(path);
    TRY(storage.allocate(size + 1));
    if (size > 0) TRY(zFile_LoadTo(path, storage.data(), z64u(size)));
    *text = {storage.data(), size_t(size)};
    if (text->starts_with("\xEF\xBB\xBF")) {
        text->remove_prefix(3);
    } else if (text->starts_with("\xFF\xFE") || text->starts_with("\xFE\xFF")) {
        const size_t low = text->starts_with("\xFF\xFE") ? 0 : 1;
        const size_t count = text->size() / 2 - 1;
        char* const characters = storage.data();
        for (size_t i = 0; i < count; ++i) {
            const char *unit = characters + 2 * (i + 1), c = unit[low];
            characters[i] = unit[1 - low] == 0 && c >= 0 ? c : '?';
        }
        characters[count] = 0;
        *text = {characters, count};
    }
    return 1;
}

void joinLines(Buffer<char>& storage, std::string_view* text) {
    const size_t first = text->find('\\');
    if (first == std::string_view::npos) return;
    char* const begin = storage.data() + (text->data() - storage.data());
    const char *from = begin + first, *const end = begin + text->size();
    char* to = begin + first;
    while (from < end) {
        const z64s rest = end - from;
        if (*from == '\\' && rest > 2 && from[1] == '\r' && from[2] == '\n')
            from += 3;
        else if (*from == '\\' && rest > 1 && isLineEnd(from[1]))
            from += 2;
        else
            *to++ = *from++;
    }
    *to = 0;
    *text = {begin, size_t(to - begin)};
}

bool takeLine(std::string_view& text, std::string_view& line) {
    if (text.empty()) return false;
    line = takeFront(text, std::find_if(text.data(), text.data() + text.size(), isLineEnd));
    text.remove_prefix(text.starts_with("\r\n") ? 2 : text.empty() ? 0 : 1);
    return true;
}

std::string_view takeToken(std::string_view& text) {
    const char *begin = text.data(), *const end = begin + text.size();
    while (begin < end && isBlank(*begin)) ++begin;
    takeFront(text, begin);
    while (begin < end && !isBlank(*begin)) ++begin;
    return takeFront(text, begin);
}

std::string_view takeTokenOfLine(std::string_view& text) {
    const char *begin = text.data(), *const end = begin + text.size();
    while (begin < end && isBlank(*begin) && !isLineEnd(*begin)) ++begin;
    takeFront(text, begin);
    while (begin < end && !isBlank(*begin)) ++begin;
    return takeFront(text, begin);
}

std::string_view trimmed(std::string_view text) {
    while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
    return text;
}

bool isWord(std::string_view token, std::string_view word) {
    return std::equal(token.begin(), token.end(), word.begin(), word.end(),
                      [](char a, char b) { return lower(a) == lower(b); });
}

z64f toNumber(std::string_view token) {
    // Mostly a few digits around a point: they are an exact number, and so is the power of ten. The quotient
    // of such numbers is rounded as it should be.
    constexpr z32s most = 15;
    constexpr z64f powers[most + 1] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                       1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
    const bool isNegative = token.starts_with('-');
    z64s value = 0;
    z32s digits = 0, decimals = 0;
    bool hasPoint = false;
    for (const char c : token.substr(isNegative)) {
        if (c == '.' && !hasPoint) {
            hasPoint = true;
            continue;
        }
        if (!isDigit(c) || digits == most) return parse<z64f>(token, zStrParse64f);
        value = 10 * value + (c - '0');
        decimals += hasPoint;
        ++digits;
    }
    if (digits == 0) return 0;
    const z64f number = z64f(value) / powers[decimals];
    return isNegative ? -number : number;
}

z32s toInteger(std::string_view token) {
    constexpr size_t most = 9;
    z32s value = 0;
    for (const char c : token) {
        if (!isDigit(c) || token.size() > most)
            return z32s(std::clamp<z64s>(parse<z64s>(token, zStrParse64s), -0x7FFFFFFF, 0x7FFFFFFF));
        value = 10 * value + (c - '0');
    }
    return value;
}
