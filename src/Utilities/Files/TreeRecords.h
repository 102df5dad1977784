// Records in data trees, whose items are named once for both directions.
//
//     template <class Tree> void describe(Tree& tree, Record& record) {
//         tree.value("Attributes\\Count", record.count);      // numbers and texts
//         tree.optional("Attributes\\Gain", record.gain);     // stays as it is when the item isn't there
//         tree.map("Heights", record.heights, record.rows, record.columns);
//     }
//     TRY(loadRecord(path, "Scan", record, [](auto& tree, auto& record) { describe(tree, record); }));
//
// Files are untrusted: an array counts only when it has the items and the size that the record says.
#pragma once

#include "Platform/Class.h"
#include "Platform/Load.h"
#include "Platform/zDataTree.h"

// Arrays of a record, which know what they hold.
template <class T> struct StoredArray {
    Owned<zArray1> array;

    Items<T> items() const { return itemsOf<T>(array.get()); }
    zResult make(z64s count) { return makeArray<T>(array, count); }
};
template <class T> struct StoredMap {
    Owned<zArray2> array;

    Map<T> map() const { return mapOf<T>(array); }
    zResult make(z64s rows, z64s columns) { return makeMap<T>(array, rows, columns); }
};

constexpr z64s anyCount = -1; // of rows, columns or items: the file may have as many as it likes

// After a failure both do nothing more.

class TreeWriter {
public:
    static constexpr bool reads = false;
    TreeWriter(zDataTree* tree, zDataItem* item) : tree_(tree), item_(item) {}

    template <class T> void value(const char* key, const T& value) {
        if (status == 1) status = set(key, value);
    }
    template <class T> void optional(const char* key, const T& value) { this->value(key, value); }
    template <class T> void array(const char* key, const StoredArray<T>& stored, z64s = 0) {
        setObject(key, stored.array);
    }
    template <class T> void map(const char* key, const StoredMap<T>& stored, z64s = 0, z64s = 0) {
        setObject(key, stored.array);
    }

    zResult status = 1;

private:
    zResult set(const char* key, z32s value) { return zDataTree_SetChild32s(tree_, item_, key, value); }
    zResult set(const char* key, z32u value) { return zDataTree_SetChild32u(tree_, item_, key, value); }
    zResult set(const char* key, z64s value) { return zDataTree_SetChild64s(tree_, item_, key, value); }
    zResult set(const char* key, z64f value) { return zDataTree_SetChild64f(tree_, item_, key, value); }
    zResult set(const char* key, const char* text) {
        Owned<zString> string;
        TRY(zString_Construct(string.out(), text, nullptr));
        return zDataTree_SetChildData(tree_, item_, key, string);
    }
    void setObject(const char* key, const void* object) {
        if (status == 1)
            status = object ? zDataTree_SetChildData(tree_, item_, key, object) : zFailure_BadArgument;
    }

    zDataTree* tree_;
    zDataItem* item_;
};

class TreeReader {
public:
    static constexpr bool reads = true;
    TreeReader(const zDataTree* tree, zDataItem* item) : tree_(tree), item_(item) {}

    template <class T> void value(const char* key, T& value) {
        if (status == 1) status = get(key, value);
    }
    template <class T> void optional(const char* key, T& value) {
        if (status == 1) get(key, value);
    }
    template <class T> void array(const char* key, StoredArray<T>& stored, z64s count) {
        if (status != 1) return;
        status = getObject(key, stored.array);
        if (status == 1 && !(holds<T>(stored.array) && isOne(count, zArray_Count(stored.array))))
            status = zFailure_BadFormat;
    }
    template <class T> void map(const char* key, StoredMap<T>& stored, z64s rows, z64s columns) {
        if (status != 1) return;
        status = getObject(key, stored.array);
        if (status == 1 && !(holds<T>(stored.array) && isOne(rows, zArray_Length(stored.array, 0)) &&
                             isOne(columns, zArray_Length(stored.array, 1))))
            status = zFailure_BadFormat;
    }

    zResult status = 1;

private:
    zResult get(const char* key, z32s& value) { return zDataTree_Child32s(tree_, item_, key, &value); }
    zResult get(const char* key, z32u& value) { return zDataTree_Child32u(tree_, item_, key, &value); }
    zResult get(const char* key, z64s& value) { return zDataTree_Child64s(tree_, item_, key, &value); }
    zResult get(const char* key, z64f& value) { return zDataTree_Child64f(tree_, item_, key, &value); }
    template <z64u capacity> zResult get(const char* key, char (&text)[capacity]) { // cut to what fits
        Owned<zString> string;
        TRY(getObject(key, string));
        return zStrCopy(text, capacity, zString_Text(string));
    }
    static bool isOne(z64s wanted, z64s count) { return wanted == anyCount || wanted == count; }
    template <class T> static bool holds(const void* array) { return zArray_ItemType(array) == typeOf<T>(); }
    template <class T> zResult getObject(const char* key, Owned<T>& object) {
        Owned<zObject> found;
        TRY(zDataTree_ChildData(tree_, item_, key, found.out(), nullptr));
        if (!xzCastClass_ObjectIs(found, typeOf<T>())) return zFailure_BadFormat;
        object.reset(reinterpret_cast<T*>(found.release()));
        return 1;
    }

    const zDataTree* tree_;
    zDataItem* item_;
};

// ---- whole files. describe(tree, record) names the items below the root.

template <class Record, class Describe>
zResult loadRecord(const char* path, const char* root, Record& record, Describe&& describe) {
    Owned<zDataTree> tree;
    TRY(loadObject(tree, path));
    zDataItem* const item = zDataTree_Root(tree);
    if (!item || !zStrEquals(zDataTree_ItemName(tree, item), root)) return zFailure_BadFormat;
    TreeReader reader(tree, item);
    describe(reader, record);
    return reader.status;
}

template <class Record, class Describe>
zResult saveRecord(const char* path, const char* root, Record& record, Describe&& describe) {
    Owned<zDataTree> tree;
    zDataItem* item = nullptr;
    TRY(zDataTree_Construct(tree.out(), nullptr));
    TRY(zDataTree_Add(tree, nullptr, root, &item));
    TreeWriter writer(tree, item);
    describe(writer, record);
    TRY(writer.status);
    return zSave5(tree, path);
}
