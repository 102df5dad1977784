#include "Platform/zFile.h"

#include "Platform/Class.h"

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

}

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
#include <sys/wait.h>
#include <unistd.h>

zResult zProcess_Start(const char* program, const char* path, const char* argument) {
    if (!path || !argument) return zFailure_BadArgument;
    if (!zFile_Exists(program)) return zFailure_NotFound;
    const NativePath nativeProgram(program), nativePath(path);
    const char* arguments[] = {nativeProgram, nativePath, argument, nullptr};

    // A child that nobody waits for would stay as a zombie. So ours starts the program in a child of its own
    // and ends at once.
    const pid_t child = fork();
    if (child < 0) return zFailure_System;
    if (child == 0) {
        if (fork() == 0) {
            close_range(3, ~0u, 0); // the host's files
            execv(nativeProgram, const_cast<char**>(arguments));
        }
        _exit(0);
    }
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return 1;
}

#endif
