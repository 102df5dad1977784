/*
 * Finds the folders of the running program and of this library, and starts other programs without
 * waiting for them to end. Windows and the other systems have separate halves with the same four
 * functions. zProcess_Start hands over a path and an argument: on Windows within one line that
 * addQuoted builds, elsewhere as a list.
 */
#include "Platform/zFile.h"

#include "Platform/Class.h"

// An address in this library, whatever it is.
static const char inLibrary = 0;

#if defined(_WIN32)

#include <windows.h>

namespace {

// Adds an argument in quotes. The program reads it back unchanged, since backslashes count as such unless
// they stand before a quote, and those are doubled.
zResult addQuoted(Buffer<char>& line, const char* argument) {
    TRY(line.append('"'));
    for (z64s backslashes = 0;; ++argument) {
        if (*argument == '"' || !*argument)
            for (; backslashes > 0; --backslashes) TRY(line.append('\\'));
        if (!*argument) break;
        if (*argument == '"') TRY(line.append('\\'));
        TRY(line.append(*argument));
        backslashes = *argument == '\\' ? backslashes + 1 : 0;
    }
    return line.append('"');
}

zResult folderOfModule(HMODULE module, char* destination, z64u capacity) {
    char path[zPath_NativeCapacity];
    const DWORD length = GetModuleFileNameA(module, path, sizeof path);
    // A name that doesn't fit is cut and fills the buffer, so a full buffer counts as failure.
    if (length == 0 || length >= sizeof path) return zFailure_System;
    return zPath_Directory(destination, capacity, path);
}

}

zResult zPath_ProgramFolder(char* destination, z64u capacity) {
    return folderOfModule(nullptr, destination, capacity);
}

zResult zPath_LibraryFolder(char* destination, z64u capacity) {
    HMODULE module;
    // The module is looked up by an address in it, and its reference count stays as it is, so
    // there is nothing to free.
    constexpr DWORD flags =
        GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT;
    if (!GetModuleHandleExA(flags, &inLibrary, &module)) return zFailure_System;
    return folderOfModule(module, destination, capacity);
}

zBool zProcess_IsTrusted(const char* program) { return zFile_Exists(program); }

zResult zProcess_Start(const char* program, const char* path, const char* argument) {
    if (!path || !argument) return zFailure_BadArgument;
    if (!zFile_Exists(program)) return zFailure_NotFound;
    const NativePath nativeProgram(program), nativePath(path);
    Buffer<char> line;
    TRY(addQuoted(line, nativeProgram));
    TRY(line.append(' '));
    TRY(addQuoted(line, nativePath));
    TRY(line.append(' '));
    TRY(addQuoted(line, argument));
    TRY(line.append(0));

    STARTUPINFOA startup = {};
    startup.cb = sizeof startup;
    PROCESS_INFORMATION started;
    if (!CreateProcessA(nativeProgram, line.data(), nullptr, nullptr, false, 0, nullptr, nullptr, &startup,
                        &started))
        return zFailure_System;
    CloseHandle(started.hThread);
    CloseHandle(started.hProcess);
    return 1;
}

#else

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// In a sticky folder nobody else can rename or replace what is there.
bool isOurs(const char* path) {
    struct stat status;
    // lstat judges a link itself and not what it leads to; zProcess_IsTrusted tests the target on
    // its own. The owner must be root or the effective user.
    if (lstat(path, &status) != 0 || (status.st_uid != 0 && status.st_uid != geteuid())) return false;
    // The mode bits of a link have no meaning on Linux, so they don't count. A folder with mode
    // 1777 passes, a file with 664 doesn't.
    const bool othersWrite = !S_ISLNK(status.st_mode) && (status.st_mode & (S_IWGRP | S_IWOTH));
    return !othersWrite || (S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX));
}

// The file, and all folders above it.
bool isOursFromRoot(const char* path) {
    char start[PATH_MAX];
    zStrCopy(start, sizeof start, path);
    // For /usr/bin/tool this tests /usr/bin/tool, /usr/bin and /usr; the root would be an empty
    // text here and is tested below.
    for (char* end = start + zStrLength(start); end > start;) {
        if (!isOurs(start)) return false;
        while (end > start && *--end != '/') {
        }
        *end = 0;
    }
    return isOurs("/");
}

}

zResult zPath_ProgramFolder(char* destination, z64u capacity) {
    char path[zPath_NativeCapacity];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    // readlink writes no final zero, and a full buffer may hold a cut path.
    if (length <= 0 || z64u(length) >= sizeof path) return zFailure_System;
    path[length] = 0;
    return zPath_Directory(destination, capacity, path);
}

zResult zPath_LibraryFolder(char* destination, z64u capacity) {
    Dl_info info;
    char path[PATH_MAX];
    if (!dladdr(&inLibrary, &info) || !realpath(info.dli_fname, path)) return zFailure_System;
    return zPath_Directory(destination, capacity, path);
}

zBool zProcess_IsTrusted(const char* program) {
    const NativePath path(program);
    char target[PATH_MAX]; // where links lead
    return *path == '/' && zFile_Exists(program) && isOursFromRoot(path) && realpath(path, target) &&
           isOursFromRoot(target);
}

zResult zProcess_Start(const char* program, const char* path, const char* argument) {
    if (!path || !argument) return zFailure_BadArgument;
    if (!zFile_Exists(program)) return zFailure_NotFound;
    // Made before fork, since the child of a process with several threads may call only few
    // functions until execv.
    const NativePath nativeProgram(program), nativePath(path);
    const char* arguments[] = {nativeProgram, nativePath, argument, nullptr};

    // A child that nobody waits for would stay as a zombie. So ours starts the program in a child of its own
    // and ends at once.
    const pid_t child = fork();
    if (child < 0) return zFailure_System;
    if (child == 0) {
        if (fork() == 0) {
            close_range(3, ~0u, 0); // the host's files
            // Returns only on failure, and then this process ends below too.
            execv(nativeProgram, const_cast<char**>(arguments));
        }
        // Unlike exit, this runs none of the host's exit handlers and leaves its buffered output
        // alone.
        _exit(0);
    }
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return 1;
}

#endif
