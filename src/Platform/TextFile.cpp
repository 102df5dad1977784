#include "Platform/Class.h"
#include "Platform/OpenFile.h"
#include "Platform/Text.x.h"
#include "Platform/Type.x.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

struct zTextFile : zObject {
    ~zTextFile() {
        if (handle) std::fclose(handle);
    }

    std::FILE* handle = nullptr;
    bool translates = true; // between \n and CR LF
};
static constinit zType zTextFileRecord = builtInClass<zTextFile>("zTextFile");
zType* xxzTextFile_type = &zTextFileRecord;

namespace {

constexpr z64u anyLength = z64u(1) << 40;

void writeText(zTextFile& file, const char* text) {
    if (!file.translates) {
        std::fputs(text, file.handle);
        return;
    }
    while (const char* end = std::strchr(text, '\n')) {
        std::fwrite(text, 1, z64u(end - text), file.handle);
        std::fputs("\r\n", file.handle);
        text = end + 1;
    }
    std::fputs(text, file.handle);
}

int peek(std::FILE* file) { return std::ungetc(std::getc(file), file); }

int readCharacter(zTextFile& file) {
    const int character = std::getc(file.handle);
    if (character == '\r' && file.translates && peek(file.handle) == '\n') return std::getc(file.handle);
    return character;
}

}

zTextFile* zTextFile_Open(const char* path, const char* mode) {
    if (!mode || !*mode || !std::strchr("rwa", *mode)) return nullptr;
    const char byteMode[] = {*mode, 'b', 0};
    zTextFile* file = nullptr;
    construct(&file, nullptr, [&](zTextFile& made) -> zResult {
        made.translates = !std::strchr(mode, 'b');
        made.handle = openFile(path, byteMode);
        return made.handle ? 1 : zFailure_CannotOpen;
    });
    return file;
}

zResult zTextFile_Printf(zTextFile* file, const char* format, ...) {
    CHECK(file);
    va_list arguments;
    va_start(arguments, format);
    const Formatted formatted(anyLength, format, arguments);
    va_end(arguments);
    TRY(formatted.status());
    writeText(*file, formatted.text());
    return std::ferror(file->handle) ? zFailure_CannotWrite : 1;
}

zResult zTextFile_Flush(zTextFile* file) {
    CHECK(file);
    return flushFile(file->handle);
}

zResult zTextFile_ReadLine(zTextFile* file, char* line, z64u capacity) {
    CHECK(file);
    if (!line || capacity < 2) return zFailure_BadArgument;
    char* end = line;
    while (end < line + capacity - 1) {
        const int character = readCharacter(*file);
        if (character == EOF) break;
        *end++ = char(character);
        if (character == '\n') break;
    }
    *end = 0;
    return end > line;
}

z32s zTextFile_Scanf(zTextFile* file, const char* format, ...) {
    CHECK(file);
    const DecimalPoint point;
    va_list arguments;
    va_start(arguments, format);
    const int count = std::vfscanf(file->handle, format, arguments);
    va_end(arguments);
    return std::max(count, -1);
}

zBool zTextFile_AtEnd(zTextFile* file) {
    CHECK(file);
    return peek(file->handle) == EOF;
}

zResult zConsole_Printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const Formatted formatted(anyLength, format, arguments);
    va_end(arguments);
    TRY(formatted.status());
    return std::fputs(formatted.text(), stdout) < 0 ? zFailure_CannotWrite : 1;
}
