#include "Platform/zFile.h"

#include "Platform/Class.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#if !defined(_WIN32)
#include <cstdlib>
#include <dirent.h>
#include <unistd.h>
#endif

namespace {

using Text = std::string_view;
constexpr Text separators = "/\\";

Text textOf(const char* path) { return path ? path : ""; }

// For a text of separators only the search gives npos, at which substr would throw; the minimum
// makes the result empty.
Text withoutLeading(Text path) {
    return path.substr(std::min(path.find_first_not_of(separators), path.size()));
}

Text withoutTrailing(Text path) { return path.substr(0, path.find_last_not_of(separators) + 1); }

Text lastComponent(Text path) { return path.substr(path.find_last_of(separators) + 1); }

// Where the extension's dot is, or the length of a path without one.
z64u extensionStart(Text path) {
    // Only the last component is searched, so a dot in a folder's name doesn't count: in a.b/c.txt
    // the name has 5 of 9 letters and its dot is at 1, which gives 9 - 5 + 1 = 5.
    const Text name = lastComponent(path);
    const z64u dot = name.rfind('.');
    return dot == Text::npos ? path.size() : path.size() - name.size() + dot;
}

// The text may lie in the destination.
zResult copyText(char* destination, z64u capacity, Text text) {
    if (!destination || capacity == 0) return zFailure_BadArgument;
    // A longer text is cut to fit and still counts as success; join tests the length first.
    const z64u length = std::min(text.size(), capacity - 1);
    std::memmove(destination, text.data(), length);
    destination[length] = 0;
    return 1;
}

// Writes the texts one behind the other, or nothing when they don't fit. They may lie in the destination.
zResult join(char* destination, z64u capacity, std::initializer_list<Text> texts) {
    char whole[zPath_NativeCapacity];
    z64u length = 0;
    for (Text text : texts) length += text.size();
    // At equality there would be no room for the final zero. The destination is emptied, so that
    // no old text is taken for the result.
    if (length >= std::min(capacity, sizeof whole)) {
        TRY(copyText(destination, capacity, ""));
        return zFailure_TextTooLong;
    }
    char* end = whole;
    for (Text text : texts) end = std::copy(text.begin(), text.end(), end);
    return copyText(destination, capacity, Text(whole, length));
}

}

zResult zPath_Combine(char* destination, z64u capacity, const char* folder, const char* name) {
    const Text first = textOf(folder), second = withoutLeading(textOf(name));
    // Without a folder no separator goes in front, or a relative name would start at the root.
    if (first.empty()) return join(destination, capacity, {second});
    return join(destination, capacity, {withoutTrailing(first), "/", second});
}

zResult zPath_BaseName(char* destination, z64u capacity, const char* path) {
    return copyText(destination, capacity, lastComponent(textOf(path)));
}

zResult zPath_FileName(char* destination, z64u capacity, const char* path) {
    return zPath_BaseName(destination, capacity, path);
}

zResult zPath_Extension(char* destination, z64u capacity, const char* path) {
    const Text text = textOf(path);
    const z64u dot = extensionStart(text);
    if (dot + 1 >= text.size()) return zFailure_NotFound;
    return copyText(destination, capacity, text.substr(dot + 1));
}

zResult zPath_StripExtension(char* destination, z64u capacity, const char* path) {
    const Text text = textOf(path);
    return copyText(destination, capacity, text.substr(0, extensionStart(text)));
}

// A root keeps its separator: without it the text would name another folder.
zResult zPath_Directory(char* destination, z64u capacity, const char* path) {
    const Text text = textOf(path);
    const Text start = text.substr(0, text.size() - lastComponent(text).size());
    const Text folder = withoutTrailing(start);
    const bool isRoot = folder.size() < start.size() && (folder.empty() || folder.back() == ':');
    return copyText(destination, capacity, isRoot ? start.substr(0, folder.size() + 1) : folder);
}

#if defined(_WIN32)

zResult zPath_Native(char* destination, z64u capacity, const char* path) {
    return join(destination, capacity, {textOf(path)});
}

#else

namespace {

bool hasDrive(Text path) {
    return path.size() > 1 && path[1] == ':' && (path[0] | 32) >= 'a' && (path[0] | 32) <= 'z';
}

zResult mapDrive(char* destination, z64u capacity, Text path) {
    if (!hasDrive(path)) return join(destination, capacity, {path});
    const char letter = char(path[0] | 32);
    // With SXL_ROOT as /data, D:\maps\x becomes /data/d/maps\x; zPath_Native turns the backslashes
    // afterwards.
    const Text drive(&letter, 1), rest = withoutLeading(path.substr(2));
    const Text root = textOf(std::getenv("SXL_ROOT")), temporary = textOf(std::getenv("TMPDIR"));
    if (!root.empty()) return join(destination, capacity, {root, "/", drive, "/", rest});
    return join(destination, capacity,
                {temporary.empty() ? "/tmp" : temporary, "/SxlLib/", drive, "/", rest});
}

// Gives `name`, the last component of `path`, the letters that it has on the disk. Of several such names the
// first in the alphabet is taken.
bool matchName(char* path, char* name) {
    // Ends the path before the name for a moment, so that it names the folder to open. It is empty
    // if the name comes first, and then the current folder is searched.
    const char first = std::exchange(*name, char(0));
    DIR* folder = opendir(*path ? path : ".");
    *name = first;
    if (!folder) return false;
    zText256 found = "";
    while (const dirent* entry = readdir(folder))
        if (zStrCompareLower(entry->d_name, name) == 0 && (!*found || std::strcmp(entry->d_name, found) < 0))
            zStrCopy(found, sizeof found, entry->d_name);
    closedir(folder);
    // Overwrites the letters in place without a final zero, which counts on matching names having
    // equal lengths.
    std::memcpy(name, found, std::strlen(found));
    return *found;
}

// Corrects one name after the other, up to the first that doesn't exist in any case.
void matchCase(char* path) {
    const auto exists = [&] { return access(path, F_OK) == 0; };
    if (exists()) return;
    for (char* name = path + std::strspn(path, "/"); *name;) {
        char* end = name + std::strcspn(name, "/");
        // Cuts the path behind this name, so that exists and matchName see just the part up to it.
        const char next = std::exchange(*end, char(0));
        const bool found = exists() || matchName(path, name);
        *end = next;
        if (!found) return;
        name = end + std::strspn(end, "/");
    }
}

}

zResult zPath_Native(char* destination, z64u capacity, const char* path) {
    TRY(mapDrive(destination, capacity, textOf(path)));
    // Has to come before matchCase, which splits at / only.
    std::replace(destination, destination + std::strlen(destination), '\\', '/');
    matchCase(destination);
    return 1;
}

#endif
