// Reading arrays and stored objects into handles that own them.
#pragma once

#include "Platform/Class.h"
#include "Platform/zDataTree.h"
#include "Platform/zFile.h"

// The next `count` items as an array. The count may come from the file itself: when the file doesn't hold as
// many, it is refused before memory is taken for them. The array is null after a failure.
template <class T> zResult readArray(Owned<zArray1>& array, zFile* file, z64s count) {
    array.reset();
    const z64s rest = zFile_Length(file) - zFile_Position(file);
    if (count < 0 || count > rest / z64s(sizeof(T))) return zFailure_BadFormat;
    Owned<zArray1> read;
    TRY(makeArray<T>(read, count));
    TRY(zStream_Read(file, zArray_Data(read), z64u(count) * sizeof(T)));
    array = std::move(read);
    return 1;
}

// An object of this class, whatever way it was saved. A file with another one is refused.
template <class T> zResult loadObject(Owned<T>& object, const char* path) {
    Owned<zObject> loaded;
    TRY(zLoad6(loaded.out(), path, nullptr));
    if (!xzCastClass_ObjectIs(loaded, typeOf<T>())) return zFailure_BadFormat;
    object.reset(reinterpret_cast<T*>(loaded.release()));
    return 1;
}
