// Paths, files, folders, text files, the console, and starting a program.
//
// Paths use / and \ alike, and a drive prefix such as "c:". Windows takes them as they are. On other systems
// drive c is the folder "c" in the folder that the environment variable SXL_ROOT names, by default "SxlLib"
// in the folder for temporary files, and a name that doesn't exist as written is looked for in any case.
#pragma once

#include "Platform/Declare.h"

// ---- path texts. Only zPath_Combine and zPath_Native fail for a text that doesn't fit, since a cut path
// would name another file; they leave an empty text then.

// One separator between the two, however many they bring. An empty folder gives the name alone.
SXL_API zResult zPath_Combine(char* destination, z64u capacity, const char* folder, const char* name);
SXL_API zResult zPath_BaseName(char* destination, z64u capacity, const char* path); // "b.xml" of "a/b.xml"
SXL_API zResult zPath_FileName(char* destination, z64u capacity, const char* path); // the same
// "xml" of "a/b.xml". Fails when there is none.
SXL_API zResult zPath_Extension(char* destination, z64u capacity, const char* path);
SXL_API zResult zPath_StripExtension(char* destination, z64u capacity,
                                     const char* path);                              // "a/b" of "a/b.xml"
SXL_API zResult zPath_Directory(char* destination, z64u capacity, const char* path); // "a" of "a/b.xml"

// The path as the operating system knows it. Whatever opens a file by other means than the functions below
// needs it; NativePath is the short way.
enum : z64u { zPath_NativeCapacity = 4096 };
SXL_API zResult zPath_Native(char* destination, z64u capacity, const char* path);

// NativePath(path) is an empty text when the path is null, empty or too long.
class NativePath {
public:
    explicit NativePath(const char* path) { zPath_Native(text_, sizeof text_, path); }
    operator const char*() const { return text_; }

private:
    char text_[zPath_NativeCapacity] = "";
};

// ---- files of bytes

enum zFileMode : z32s {
    zFileMode_Read = 1,
    zFileMode_Create = 2, // or empty the file; its folder must exist
    zFileMode_Edit = 7    // read and write, the content stays
};

struct zStream : zObject {};
struct zFile : zStream {
    ~zFile();
    void* handle = nullptr;
    z32s lastUse = 0;
};
SXL_API zType *xxzStream_type, *xxzFile_type;
SXL_BASIC_TYPE(zStream);
SXL_BASIC_TYPE(zFile);

// Others may read and write the file meanwhile. Destroying the object closes it.
SXL_API zResult zFile_Construct(zFile** file, const char* path, z32s mode, zAlloc* allocator);
SXL_API z64s zFile_Length(const zFile* file); // with what was written last
SXL_API z64s zFile_Position(const zFile* file);

SXL_API zResult zStream_Read(zStream* stream, void* data, z64u size); // all of it, or a failure
SXL_API zResult zStream_Write(zStream* stream, const void* data, z64u size);
// Positions behind the end are fine; the file grows when something is written there.
SXL_API zResult zStream_Seek(zStream* stream, z64s fromStart);
SXL_API zResult zStream_SeekEnd(zStream* stream, z64s fromEnd);
// Hands everything written to the system and tells whether all of it was taken. Writers call it last.
SXL_API zResult zStream_Flush(zStream* stream);

SXL_API zBool zFile_Exists(const char* path);                          // 1 for a file, 0 for a folder
SXL_API z64s zFile_Size(const char* path);                             // 0 for a missing file
SXL_API zResult zFile_LoadTo(const char* path, void* data, z64u size); // its first `size` bytes
SXL_API zResult zFile_Delete(const char* path);
SXL_API zResult zFile_Claim(const char* path); // makes an empty file, for one caller of several at a time
SXL_API zResult zFile_Shorten(const char* path, z64s size);          // keeps the first `size` bytes
SXL_API zResult zFile_Rename(const char* path, const char* newPath); // replaces a file of the new name

// A name beside the file that no other thread or program uses; nothing has it yet. zFailure_CannotWrite when
// the file is there but protected.
SXL_API zResult zFile_SpareName(char* newPath, z64u capacity, const char* path);

// Writes a file anew and keeps the old one until that has succeeded: `write` gets the path of a file beside
// it.
template <class Write> zResult renewFile(const char* path, const Write& write) {
    char newPath[zPath_NativeCapacity];
    zResult status = zFile_SpareName(newPath, sizeof newPath, path);
    if (status != 1) return status;
    status = write(static_cast<const char*>(newPath));
    if (status == 1) status = zFile_Rename(newPath, path);
    if (status != 1) zFile_Delete(newPath);
    return status;
}

// ---- folders

SXL_API zBool zDirectory_Exists(const char* path);
SXL_API zResult zDirectory_Create(const char* path); // with its parents; an existing one is fine
// Append the names as new zString objects, sorted without regard to case. The caller owns them.
SXL_API zResult zDirectory_ListFiles(const char* path, zArrayList* names);
SXL_API zResult zDirectory_ListDirectories(const char* path, zArrayList* names);

// ---- text files. Lines end with CR LF in the file and with \n here; a "b" in the mode turns that off.
// Numbers have a decimal point whatever the host's locale.

struct zTextFile;
SXL_API zType* xxzTextFile_type;
SXL_BASIC_TYPE(zTextFile);

// Modes are those of the C library: "rt", "wt", "at", "r", "wb" ... Null when the file can't be opened.
// Destroying the object closes it: Owned<zTextFile> file(zTextFile_Open(path, "wt"));
SXL_API zTextFile* zTextFile_Open(const char* path, const char* mode);
SXL_API zResult zTextFile_Printf(zTextFile* file, const char* format, ...) Z_PRINTF(2, 3);
// The next line with its line end, or as much of it as fits. 0 at the end of the file.
SXL_API zResult zTextFile_ReadLine(zTextFile* file, char* line, z64u capacity);
// Reads values across lines as scanf does and returns their number, -1 at the end of the file.
SXL_API z32s zTextFile_Scanf(zTextFile* file, const char* format, ...) Z_SCANF(2, 3);
SXL_API zBool zTextFile_AtEnd(zTextFile* file);   // nothing is left to read
SXL_API zResult zTextFile_Flush(zTextFile* file); // tells whether the system took everything written

// ---- console and programs

SXL_API zResult zConsole_Printf(const char* format, ...) Z_PRINTF(1, 2);
// The folders of the program that runs, and of this library.
SXL_API zResult zPath_ProgramFolder(char* destination, z64u capacity);
SXL_API zResult zPath_LibraryFolder(char* destination, z64u capacity);
// Whether only this user and the administrator can have put the program there. Windows' own rules see to
// that.
SXL_API zBool zProcess_IsTrusted(const char* program);
// Starts a program with a file's path and one more argument, and doesn't wait for it.
SXL_API zResult zProcess_Start(const char* program, const char* path, const char* argument);
