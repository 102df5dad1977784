#include "Platform/zFile.h"

#include "Platform/Class.h"

#include <algorithm>
#include <cstring>
#include <dirent.h>
#include <sys/stat.h>

#if defined(_WIN32)
#include <direct.h>
#endif

namespace {

using Names = OwnedWithItems<zArrayList>;

bool isSeparator(char c) { return c == '/' || c == '\\'; }

bool isDirectory(const char* native) {
    struct stat status;
    return stat(native, &status) == 0 && S_ISDIR(status.st_mode);
}

void makeDirectory(const char* native) {
#if defined(_WIN32)
    _mkdir(native);
#else
    mkdir(native, 0777);
#endif
}

// The native path without the separators at its end, which Windows doesn't find, unless it is a root.
class FolderPath {
public:
    explicit FolderPath(const char* path) {
        zPath_Native(text_, sizeof text_, path);
        z64u length = std::strlen(text_);
        while (length > 1 && isSeparator(text_[length - 1]) && text_[length - 2] != ':') --length;
        text_[length] = 0;
    }
    operator char*() { return text_; }

private:
    char text_[zPath_NativeCapacity];
};

zResult addName(zArrayList* names, const char* name) {
    Owned<zString> text;
    TRY(zString_Construct(text.out(), name, nullptr));
    zString* item = text;
    TRY(zArrayList_Add(names, &item));
    text.release();
    return 1;
}

zResult readNames(const char* path, bool directories, zArrayList* names) {
    FolderPath folder(path);
    DIR* entries = opendir(folder);
    if (!entries) return zFailure_NotFound;
    zResult status = 1;
    while (const dirent* entry = readdir(entries)) {
        const char* name = entry->d_name;
        if (zStrEquals(name, ".") || zStrEquals(name, "..")) continue;
        char whole[zPath_NativeCapacity];
        status = zPath_Combine(whole, sizeof whole, folder, name);
        if (status == 1 && isDirectory(whole) == directories) status = addName(names, name);
        if (status != 1) break;
    }
    closedir(entries);
    return status;
}

bool comesBefore(const zString* a, const zString* b) {
    const char *first = zString_Text(a), *second = zString_Text(b);
    const z32s order = zStrCompareLower(first, second);
    return order != 0 ? order < 0 : zStrCompare(first, second) < 0;
}

zResult listNames(const char* path, bool directories, zArrayList* names) {
    if (!names) return zFailure_BadArgument;
    Names found;
    TRY(makeList<zString*>(found));
    TRY(readNames(path, directories, found));
    const Items<zString*> items = itemsOf<zString*>(found.get());
    std::sort(items.begin(), items.end(), comesBefore);
    for (zString*& name : items) {
        TRY(zArrayList_Add(names, &name));
        name = nullptr;
    }
    return 1;
}

}

zBool zDirectory_Exists(const char* path) { return isDirectory(FolderPath(path)); }

zResult zDirectory_Create(const char* path) {
    FolderPath folder(path);
    char* text = folder;
    if (!*text) return zFailure_BadArgument;
    for (char* end = text + 1; *end; ++end) {
        if (!isSeparator(*end)) continue;
        const char separator = std::exchange(*end, char(0));
        makeDirectory(text);
        *end = separator;
    }
    makeDirectory(text);
    return isDirectory(text) ? 1 : zFailure_CannotWrite;
}

zResult zDirectory_ListFiles(const char* path, zArrayList* names) { return listNames(path, false, names); }

zResult zDirectory_ListDirectories(const char* path, zArrayList* names) {
    return listNames(path, true, names);
}
