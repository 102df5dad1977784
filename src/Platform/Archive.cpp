// ZIP archives. A directory at the end of the file tells where the entries are; then comes a last record with
// the place of the directory, and a comment.
#include "Platform/Class.h"
#include "Platform/Deflate.h"
#include "Platform/Pool.h"
#include "Platform/Type.x.h"
#include "Platform/zLink.h"

#include <string_view>

namespace {

struct __attribute__((packed)) EndRecord {
    z32u signature;
    z16u disks[2];
    z16u entriesOnDisk;
    z16u entries;
    z32u directorySize;
    z32u directoryOffset;
    z16u commentLength;
};
static_assert(sizeof(EndRecord) == 22);

struct __attribute__((packed)) DirectoryRecord {
    z32u signature;
    z16u versions[2];
    z16u flags;
    z16u method;
    z16u time, date;
    z32u checkSum;
    z32u packedSize;
    z32u size;
    z16u nameLength;
    z16u extraLength;
    z16u commentLength;
    z16u disk;
    z16u attributes;
    z32u moreAttributes;
    z32u offset;
};
static_assert(sizeof(DirectoryRecord) == 46);

struct __attribute__((packed)) EntryRecord { // in front of an entry's data
    z32u signature;
    z8u sameAsInDirectory[22];
    z16u nameLength;
    z16u extraLength;
};
static_assert(sizeof(EntryRecord) == 30);

constexpr z32u endSignature = 0x06054b50, directorySignature = 0x02014b50, entrySignature = 0x04034b50;
constexpr z16u encrypted = 1;
enum Method : z16u { stored = 0, deflated = 8 };

struct Entry {
    DirectoryRecord record;
    Buffer<char> name;
    Buffer<char> data;
};

}

struct zArchive : zObject {
    const z8u* bytes = nullptr;
    z64s length = 0;
    Pool<Entry> entries;
};
static constinit zType zArchiveRecord = builtInClass<zArchive>("zArchive");
zType* xxzArchive_type = &zArchiveRecord;

namespace {

ByteReader readerAt(const zArchive* archive, z64s offset) {
    if (offset > archive->length) return {nullptr, 0};
    return {archive->bytes + offset, archive->length - offset};
}

// The last record whose comment ends the file.
zResult findEnd(const zArchive* archive, EndRecord& end) {
    const z64s last = archive->length - z64s(sizeof end);
    for (z64s offset = last; offset >= 0 && offset >= last - 0xFFFF; --offset) {
        TRY(readerAt(archive, offset).read(&end));
        if (end.signature == endSignature && offset + end.commentLength == last) return 1;
    }
    return zFailure_BadFormat;
}

zResult readEntry(ByteReader& directory, Entry& entry) {
    DirectoryRecord& record = entry.record;
    TRY(directory.read(&record));
    const z8u* name = directory.take(record.nameLength);
    if (record.signature != directorySignature || !name) return zFailure_BadFormat;
    if (!directory.take(record.extraLength + record.commentLength)) return zFailure_BadFormat;
    TRY(entry.name.allocate(record.nameLength + 1));
    return zMemCopy(entry.name.data(), name, record.nameLength);
}

zResult readDirectory(zArchive* archive) {
    EndRecord end;
    TRY(findEnd(archive, end));
    ByteReader directory = readerAt(archive, end.directoryOffset);
    for (z32s i = 0; i < end.entries; ++i)
        TRY(archive->entries.add([&](Entry& entry) { return readEntry(directory, entry); }));
    return 1;
}

zResult unpackEntry(const zArchive* archive, const DirectoryRecord& record, Buffer<char>& data) {
    ByteReader file = readerAt(archive, record.offset);
    EntryRecord entry;
    TRY(file.read(&entry));
    if (entry.signature != entrySignature || record.flags & encrypted) return zFailure_BadFormat;
    if (!file.take(entry.nameLength + entry.extraLength)) return zFailure_BadFormat;
    const z8u* packed = file.take(record.packedSize);
    if (!packed || !canUnpackTo(record.packedSize, record.size)) return zFailure_BadFormat;
    TRY(data.allocate(record.size));
    if (record.method == deflated) {
        ByteReader reader(packed, record.packedSize);
        TRY(unpack(reader, Wrapping::None, data.data(), record.size));
    } else {
        if (record.method != stored || record.packedSize != record.size) return zFailure_BadFormat;
        TRY(zMemCopy(data.data(), packed, record.size));
    }
    const z64u check = crc32_z(0, reinterpret_cast<const z8u*>(data.data()), record.size);
    return check == record.checkSum ? 1 : zFailure_BadFormat;
}

}

zResult zArchive_Construct(zArchive** archive, zAlloc* allocator) {
    return constructBuiltIn(archive, allocator);
}

zResult zArchive_Attach(zArchive* archive, const void* bytes, z64s length) {
    CHECK(archive);
    releaseFields(archive);
    if (!bytes || length < 0) return zFailure_BadArgument;
    archive->bytes = static_cast<const z8u*>(bytes);
    archive->length = length;
    const zResult status = readDirectory(archive);
    if (status != 1) releaseFields(archive);
    return status;
}

zResult zArchive_Find(const zArchive* archive, const char* name, z64s* entry) {
    CHECK(archive);
    for (z64s i = 0; i < archive->entries.size(); ++i) {
        if (!zStrEquals(archive->entries[i].name.data(), name)) continue;
        if (entry) *entry = i;
        return 1;
    }
    return zFailure_NotFound;
}

z64s zArchive_Count(const zArchive* archive) {
    CHECK(archive);
    return archive->entries.size();
}

const char* zArchive_FileName(const zArchive* archive, z64s entry) {
    CHECK(archive);
    return archive->entries.holds(entry) ? archive->entries[entry].name.data() : nullptr;
}

z64s zArchive_FileSize(const zArchive* archive, z64s entry) {
    CHECK(archive);
    return archive->entries.holds(entry) ? archive->entries[entry].record.size : 0;
}

const char* zArchive_FileData(zArchive* archive, z64s entry) {
    CHECK(archive);
    if (!archive->entries.holds(entry)) return nullptr;
    Entry& found = archive->entries[entry];
    if (found.data.empty() && unpackEntry(archive, found.record, found.data) != 1) found.data = {};
    return found.data.data();
}
