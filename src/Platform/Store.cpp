// Files that hold one object.
//
// Behind the magic number and the version lies the object: the code of its class, then
//     an array   its shape and its packed items
//     an image   pixel format, colour filter, then like an array of rows and columns
//     a string   its length and its bytes
//     a tree     the number of its items, and for each one its parent's place, its name and its value
// A check sum of everything that isn't packed ends the file; packed items bring their own. Numbers are
// little-endian.
#include "Platform/Class.h"
#include "Platform/DataTree.x.h"
#include "Platform/ObjectCopy.h"
#include "Platform/PackedItems.h"

#include <algorithm>

namespace {

// Written as raw bytes ahead of everything else and not part of the check sum. load compares it as
// a whole, so a file with another version is refused.
struct Header {
    char magic[8] = {'S', 'X', 'L', 'D', 'A', 'T', 0x1A, '\n'};
    z32u version = 1;

    bool operator==(const Header&) const = default;
};

// The numbers are stored in files, so they must stay as they are. Those of the arrays equal the
// number of dimensions: putData makes the code from the rank, and getData turns it back.
enum class ClassCode : z32u { array1 = 1, array2, array3, image, string, tree };

// Goes to the file as raw bytes, 4 + 4 + 3 * 8 = 32 without gaps, so a change of its members
// changes the format.
struct Shape {
    z32u itemCode; // its place among the item types + 1; 0 for plain blocks
    z32u itemSize;
    z64s lengths[3]; // those beyond the array's dimensions are 1
};
constexpr z32u largestItem = 1 << 20;
constexpr z64s largestEmpty = 1 << 24; // rows or columns of a map without items

// New types come last: their places are stored.
zType** const itemTypes[] = {
    &xxz8s_type,         &xxz8u_type,         &xxz16s_type,        &xxz16u_type,        &xxz32s_type,
    &xxz32u_type,        &xxz64s_type,        &xxz64u_type,        &xxz32f_type,        &xxz64f_type,
    &xxzChar_type,       &xxzPoint16s_type,   &xxzPoint32s_type,   &xxzPoint32f_type,   &xxzPoint64f_type,
    &xxzPoint3d16s_type, &xxzPoint3d32s_type, &xxzPoint3d32f_type, &xxzPoint3d64f_type, &xxzRgb_type,
    &xxzArgb_type,       &xxzText32_type,     &xxzText64_type,     &xxzText256_type,
};

// Fills in the item's code and size.
zResult describeItem(zType* type, Shape& shape) {
    const z64s size = zType_Size(type);
    if (size <= 0 || size > largestItem) return zFailure_BadArgument;
    shape.itemSize = z32u(size);
    // The table holds addresses of the type variables, so each is followed before the comparison.
    // xxz8u_type is at place 1 and gets the code 2; 0 is left for types that aren't listed.
    const auto known =
        std::find_if(std::begin(itemTypes), std::end(itemTypes), [=](zType** t) { return *t == type; });
    shape.itemCode = known == std::end(itemTypes) ? 0 : z32u(known - itemTypes + 1);
    // An unlisted type is accepted only if it is the plain block type of its size, since
    // itemTypeOf can rebuild that one from the size alone.
    return shape.itemCode || type == zBytes_GetType(z64u(size)) ? 1 : zFailure_BadArgument;
}

// The reverse of describeItem, for a shape out of a file, whose values may be anything. The code
// is tested before it serves as an index; one equal to the table's size means the last entry.
zType* itemTypeOf(const Shape& shape) {
    if (shape.itemSize == 0 || shape.itemSize > largestItem || shape.itemCode > std::size(itemTypes))
        return nullptr;
    zType* type = shape.itemCode ? *itemTypes[shape.itemCode - 1] : zBytes_GetType(shape.itemSize);
    // Arrays are made by the type but unpacked by the stored size, so the two must agree.
    return zType_Size(type) == shape.itemSize ? type : nullptr;
}

// ---- writing

class Writer {
public:
    explicit Writer(zFile* file) : file_(file), packer_(toFile, file) {}

    zResult write(const void* object) {
        const Header header;
        TRY(zStream_Write(file_, &header, sizeof header));
        // Only the outermost object may be a tree: putData has no case for one, and getData
        // refuses its code.
        TRY(xzCastClass_ObjectIs(object, xxzDataTree_type) ? putTree(static_cast<const zDataTree*>(object))
                                                           : putData(object));
        // A copy, because putBytes adds to check_ before it writes, and would store the changed
        // sum.
        const z32u check = check_;
        TRY(put(check));
        return zStream_Flush(file_);
    }

private:
    static zResult toFile(void* file, const z8u* bytes, z64s count) {
        return zStream_Write(static_cast<zFile*>(file), bytes, z64u(count));
    }

    zResult putBytes(const void* bytes, z64s count) {
        check_ = z32u(crc32_z(check_, static_cast<const z8u*>(bytes), z64u(count)));
        return zStream_Write(file_, bytes, z64u(count));
    }
    // Stores the value's bytes as they lie in memory, so its type must have no pointers or
    // padding; get reads them back the same way.
    template <class T> zResult put(const T& value) { return putBytes(&value, sizeof value); }

    zResult putData(const void* object) {
        if (xzCastClass_ObjectIs(object, xxzImage_type)) return putImage(static_cast<const zImage*>(object));
        if (xzCastClass_ObjectIs(object, xxzString_type))
            return putString(static_cast<const zString*>(object));
        const z32s rank = rankOf(object);
        return rank ? putArray(ClassCode(rank), object) : zFailure_BadArgument;
    }

    zResult putArray(ClassCode code, const void* array) {
        Shape shape;
        TRY(describeItem(zArray_ItemType(array), shape));
        for (z32s i = 0; i < 3; ++i) shape.lengths[i] = zArray_Length(array, i);
        TRY(put(code));
        TRY(put(shape));
        return packItems(packer_, zArray_Data(array), zArray_Count(array), shape.itemSize);
    }

    zResult putImage(const zImage* image) {
        const z64s width = zImage_Width(image), height = zImage_Height(image);
        // Rows come first: an image 640 wide and 480 high has the lengths 480, 640 and 1. getImage
        // swaps them back.
        Shape shape = {.lengths = {height, width, 1}};
        TRY(describeItem(zImage_PixelType(image), shape));
        Owned<zObject> unpadded;
        // packItems takes the pixels as one block, so padding between rows has to go first. The
        // copy also supplies the pixel format and colour filter written below, and must live until
        // its pixels are packed.
        if (zImage_RowSize(image) != width * shape.itemSize) {
            TRY(copyObject(unpadded.out(), image, nullptr));
            image = reinterpret_cast<const zImage*>(unpadded.get());
        }
        TRY(put(ClassCode::image));
        TRY(put(zImage_PixelFormat(image)));
        TRY(put(zImage_ColourFilter(image)));
        TRY(put(shape));
        return packItems(packer_, zImage_Data(image), width * height, shape.itemSize);
    }

    zResult putString(const zString* string) {
        TRY(put(ClassCode::string));
        TRY(put(zString_Length(string)));
        return putBytes(zString_Text(string), zString_Length(string));
    }

    zResult putTree(const zDataTree* tree) {
        TRY(put(ClassCode::tree));
        TRY(put(tree->items.size()));
        for (z64s i = 0; i < tree->items.size(); ++i) TRY(putItem(tree->items[i]));
        return 1;
    }

    zResult putItem(const zDataItem& item) {
        // An item without a parent stores -1. The others store their parent's index, which must be
        // below their own, as getItem accepts only parents that it has read.
        TRY(put(item.parent ? item.parent->index : z64s(-1)));
        // The buffer counts the final zero, which isn't stored: abc has the size 4 and the length
        // 3.
        const z32u nameLength = z32u(item.name.size() - 1);
        TRY(put(nameLength));
        TRY(putBytes(item.name.data(), nameLength));
        TRY(put(item.kind));
        return item.kind == ValueKind::object ? putData(item.object) : put(item.bits);
    }

    zFile* file_;
    Packer packer_;
    z32u check_ = 0;
};

zResult save(const void* object, const char* path) {
    // Comes before renewFile, so that an unsuitable object is refused before a file is made for
    // it.
    if (!xzCastClass_ObjectIs(object, xxzDataTree_type) && !isPlainData(object)) return zFailure_BadArgument;
    return renewFile(path, [&](const char* newPath) -> zResult {
        Owned<zFile> file;
        TRY(zFile_Construct(file.out(), newPath, zFileMode_Create, nullptr));
        return Writer(file).write(object);
    });
}

// ---- reading

class Reader {
public:
    Reader(const Buffer<z8u>& bytes, zAlloc* allocator)
        : bytes_(bytes.data(), bytes.size()), allocator_(allocator) {}

    zResult read(zObject** object) {
        Owned<zObject> made;
        ClassCode code;
        TRY(get(&code));
        TRY(code == ClassCode::tree ? getTree(made.out()) : getData(code, made.out()));
        // Taken before the stored sum is read, since get adds that one to check_ as well.
        const z32u expected = check_;
        z32u check;
        TRY(get(&check));
        // Bytes left over make the file invalid too. The object is handed over only after this
        // test; on an earlier return Owned releases it.
        if (check != expected || bytes_.left() > 0) return zFailure_BadFormat;
        *object = made.release();
        return 1;
    }

private:
    const z8u* getBytes(z64s count) {
        const z8u* bytes = bytes_.take(count);
        if (bytes) check_ = z32u(crc32_z(check_, bytes, z64u(count)));
        return bytes;
    }
    template <class T> zResult get(T* value) {
        const z8u* bytes = getBytes(sizeof(T));
        if (!bytes) return zFailure_BadFormat;
        std::memcpy(value, bytes, sizeof(T));
        return 1;
    }

    // Checks that the packed bytes that are left can hold the items.
    zResult getShape(Shape* shape, zType** itemType) {
        TRY(get(shape));
        *itemType = itemTypeOf(*shape);
        if (!*itemType) return zFailure_BadFormat;
        const bool isEmpty = std::ranges::count(shape->lengths, 0) > 0; // its other lengths take no room
        // Counted in items. With room for 1000, the lengths 10, 50 and 1 bring it down to 100 and
        // then 2, and all fit; with 10 and 200 the second is refused, as 200 > 100. Dividing
        // avoids a product that might overflow. A length of 0 is skipped, and the others then
        // share largestEmpty.
        z64s room = isEmpty ? largestEmpty : bytes_.left() * bestDeflateRatio / shape->itemSize;
        for (const z64s length : shape->lengths) {
            if (length < 0 || length > room) return zFailure_BadFormat;
            if (length > 0) room /= length;
        }
        return 1;
    }

    zResult getData(ClassCode code, zObject** object) {
        switch (code) {
        case ClassCode::array1:
        case ClassCode::array2:
        case ClassCode::array3:
            return getArray(z32s(code), object);
        case ClassCode::image:
            return getImage(object);
        case ClassCode::string:
            return getString(object);
        default:
            return zFailure_BadFormat;
        }
    }

    zResult getArray(z32s rank, zObject** object) {
        Shape shape;
        zType* itemType;
        TRY(getShape(&shape, &itemType));
        Owned<zObject> array;
        TRY(makeArray(array.out(), rank, itemType, shape.lengths, allocator_));
        TRY(unpackItems(bytes_, zArray_Data(array), zArray_Count(array), shape.itemSize));
        *object = array.release();
        return 1;
    }

    zResult getImage(zObject** object) {
        z32s pixelFormat, colourFilter;
        Shape shape;
        zType* pixelType;
        TRY(get(&pixelFormat));
        TRY(get(&colourFilter));
        TRY(getShape(&shape, &pixelType));
        Owned<zImage> image;
        TRY(zImage_Construct(image.out(), pixelType, shape.lengths[1], shape.lengths[0], allocator_));
        zImage_SetPixelFormat(image, pixelFormat);
        zImage_SetColourFilter(image, colourFilter);
        // The product can't overflow, since getShape has limited it. This counts on a new image
        // having no padded rows.
        TRY(unpackItems(bytes_, zImage_Data(image), shape.lengths[0] * shape.lengths[1], shape.itemSize));
        *object = asObject(image.release());
        return 1;
    }

    zResult getString(zObject** object) {
        z64s length;
        TRY(get(&length));
        const z8u* text = getBytes(length);
        if (!text) return zFailure_BadFormat;
        Owned<zString> string;
        // Starts empty and then adds the bytes by their number, since the stored text has no final
        // zero.
        TRY(zString_Construct(string.out(), "", allocator_));
        TRY(zString_AddSubstring(string, reinterpret_cast<const char*>(text), 0, z64u(length)));
        *object = asObject(string.release());
        return 1;
    }

    zResult getTree(zObject** object) {
        z64s count;
        TRY(get(&count));
        Owned<zDataTree> tree;
        TRY(zDataTree_Construct(tree.out(), allocator_));
        // No memory is reserved by the count. Each item takes bytes from the file, so a count that
        // is too high ends with a bad format.
        for (z64s i = 0; i < count; ++i) TRY(getItem(tree));
        *object = tree.release();
        return 1;
    }

    zResult getItem(zDataTree* tree) {
        z64s parent;
        z32u nameLength;
        TRY(get(&parent));
        TRY(get(&nameLength));
        const z8u* name = getBytes(nameLength);
        const bool isRoot = tree->items.size() == 0;
        // The first item must be the root, and each later one must name a parent already read, so
        // no loops can arise.
        if (!name || (isRoot ? parent != -1 : !tree->items.holds(parent))) return zFailure_BadFormat;
        zDataItem* item;
        TRY(addDataItem(tree, isRoot ? nullptr : &tree->items[parent],
                        {reinterpret_cast<const char*>(name), nameLength}, &item));
        TRY(get(&item->kind));
        if (item->kind != ValueKind::object) return get(&item->bits);
        ClassCode code;
        TRY(get(&code));
        return getData(code, item->object.out());
    }

    ByteReader bytes_;
    zAlloc* allocator_;
    z32u check_ = 0;
};

zResult load(void* object, const char* path, zAlloc* allocator) {
    if (!object) return zFailure_BadArgument;
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), path, zFileMode_Read, nullptr));
    Header header;
    if (zStream_Read(file, &header, sizeof header) != 1 || header != Header()) return zFailure_BadFormat;
    Buffer<z8u> bytes;
    TRY(bytes.allocate(zFile_Length(file) - z64s(sizeof header)));
    TRY(zStream_Read(file, bytes.data(), z64u(bytes.size())));
    zObject* made = nullptr;
    TRY(Reader(bytes, allocator).read(&made));
    // The caller's variable may be a pointer to another type than zObject, so the pointer is
    // copied as bytes. It is written only when all has been read and tested.
    std::memcpy(object, &made, sizeof made);
    return 1;
}

}

zResult zLoad5(void* object, const char* path, zAlloc* allocator) { return load(object, path, allocator); }
zResult zLoad6(void* object, const char* path, zAlloc* allocator) { return load(object, path, allocator); }
zResult zSave5(const void* object, const char* path) { return save(object, path); }
// The two numbers have no effect: the file is the same as from zSave5.
zResult zDat6Serializer_SaveCompressed(const void* object, const char* path, z32s, z32s) {
    return save(object, path);
}
