/*
 * Covers a tree of named values and objects, and the files that arrays, images, strings and trees
 * are saved to and loaded from. Values lie below a root item under keys whose levels are parted by
 * backslashes, and objects go in and come out as copies. The store tests save under a name, load
 * it again and compare types, shapes and contents, with makeTree supplying a tree of mixed
 * content. The failure tests check that outputs stay as they were, that an earlier file survives
 * and that damaged files are refused.
 */
#include "Files.h"

#include "Platform/zDataTree.h"
#include "Platform/zImage.h"

#include <string>

namespace {

// Gives each test a tree that already has a root, since values are set and read below an item.
// SetUp also pins down that a new tree has no root and that adding under a null parent makes one.
class DataTreeTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(zDataTree_Construct(tree.out(), nullptr), 1);
        ASSERT_EQ(zDataTree_Root(tree), nullptr);
        ASSERT_EQ(zDataTree_Add(tree, nullptr, "Heightmap", &root), 1);
        ASSERT_EQ(zDataTree_Root(tree), root);
    }

    Owned<zDataTree> tree;
    zDataItem* root = nullptr;
};

TEST_F(DataTreeTest, KeysMakeTheirLevelsOnceAndReplaceValues) {
    EXPECT_EQ(zDataTree_SetChild64f(tree, root, "Entries\\Line 0\\x", 0.1), 1);
    EXPECT_EQ(zDataTree_SetChild64f(tree, root, "Entries\\Line 0\\y", -0.0), 1);
    EXPECT_EQ(zDataTree_SetChild32s(tree, root, "Version", 24), 1);
    EXPECT_EQ(zDataTree_SetChild32s(tree, root, "Version", 25), 1);
    EXPECT_LT(zDataTree_Add(tree, nullptr, "SecondRoot", nullptr), 0);

    z64f x = 0;
    z32s version = 0;
    EXPECT_EQ(zDataTree_Child64f(tree, root, "Entries\\Line 0\\x", &x), 1);
    EXPECT_EQ(zDataTree_Child32s(tree, root, "Version", &version), 1);
    EXPECT_EQ(x, 0.1);
    EXPECT_EQ(version, 25);
    zDataItem* line = zDataTree_Child(tree, root, "Entries\\Line 0");
    EXPECT_STREQ(zDataTree_ItemName(tree, zDataTree_FirstChild(tree, line)), "x");
    EXPECT_STREQ(zDataTree_ItemName(tree, zDataTree_NextSibling(tree, zDataTree_FirstChild(tree, line))),
                 "y");
    // Setting Version twice must not leave two items, so nothing follows it under the root.
    EXPECT_EQ(zDataTree_NextSibling(tree, zDataTree_Child(tree, root, "Version")), nullptr);
}

TEST_F(DataTreeTest, MissingItemsAndOtherKindsLeaveTheValueAsItWas) {
    zDataTree_SetChild32s(tree, root, "Count", 3);
    z64f number = 5;
    z32s integer = 5;
    zObject* object = nullptr;
    // A stored 32-bit integer isn't converted to a double. The reads after it fail on the case of
    // the name, on a level below a plain value, on a null parent and on a number asked for as an
    // object.
    EXPECT_LT(zDataTree_Child64f(tree, root, "Count", &number), 0);
    EXPECT_LT(zDataTree_Child32s(tree, root, "count", &integer), 0);
    EXPECT_LT(zDataTree_Child32s(tree, root, "Count\\More", &integer), 0);
    EXPECT_LT(zDataTree_Child32s(tree, nullptr, "Count", &integer), 0);
    EXPECT_LT(zDataTree_ChildData(tree, root, "Count", &object, nullptr), 0);
    EXPECT_LT(zDataTree_SetChild32s(tree, nullptr, "Count", 1), 0);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(integer, 5);
    EXPECT_EQ(object, nullptr);
}

TEST_F(DataTreeTest, ObjectsAreCopiedOnTheirWayInAndOut) {
    Owned<zArray2> map, first, second;
    ASSERT_EQ(makeMap<z32s>(map, 2, 3), 1);
    mapOf<z32s>(map).at(1, 2) = 7;
    ASSERT_EQ(zDataTree_SetChildData(tree, root, "Frame0\\Data", map), 1);
    mapOf<z32s>(map).at(1, 2) = 8; // the next frame in the same map
    ASSERT_EQ(zDataTree_SetChildData(tree, root, "Frame1\\Data", map), 1);
    map.reset();

    ASSERT_EQ(zDataTree_ChildData(tree, root, "Frame0\\Data", first.out(), nullptr), 1);
    mapOf<z32s>(first).at(0, 0) = 9;
    ASSERT_EQ(zDataTree_ChildData(tree, root, "Frame0\\Data", second.out(), nullptr), 1);
    // The second copy has to outlive the tree. It holds 7, the value when Frame0 was set, and not
    // the 8 written later.
    tree.reset();
    EXPECT_EQ(mapOf<z32s>(second).at(1, 2), 7);
    EXPECT_EQ(mapOf<z32s>(second).at(0, 0), 0);
    EXPECT_EQ(zArray_ItemType(second), xxz32s_type);
}

// ---- stored objects

Bytes itemsIn(const void* array) {
    const auto* bytes = static_cast<const z8u*>(zArray_Data(array));
    return Bytes(bytes, bytes + zArray_Count(array) * zArray_ItemSize(array));
}

TEST(StoreTest, ArraysComeBackWithTheirItemTypeAndShape) {
    zType* const types[] = {xxz8s_type,         xxz8u_type,          xxz16s_type,        xxz16u_type,
                            xxz32s_type,        xxz32u_type,         xxz64s_type,        xxz64u_type,
                            xxz32f_type,        xxz64f_type,         xxzChar_type,       xxzPoint16s_type,
                            xxzPoint32s_type,   xxzPoint32f_type,    xxzPoint64f_type,   xxzPoint3d16s_type,
                            xxzPoint3d32s_type, xxzPoint3d32f_type,  xxzPoint3d64f_type, xxzRgb_type,
                            xxzArgb_type,       xxzText64_type,      zBytes_GetType(1),  zBytes_GetType(24),
                            zBytes_GetType(48), zBytes_GetType(152), zBytes_GetType(756)};
    for (zType* type : types) {
        SCOPED_TRACE(testing::Message() << zType_Name(type) << " " << zType_Size(type));
        Owned<zArray2> map, read;
        ASSERT_EQ(zArray2_Construct(map.out(), type, 2, 3, nullptr), 1);
        auto* bytes = static_cast<z8u*>(zArray_Data(map));
        // 37 is odd, so the byte runs through 256 different values before it repeats: 255, 36, 73
        // and so on. Swapped or dropped bytes inside an item then show up.
        for (z64s i = 0; i < 6 * zType_Size(type); ++i) bytes[i] = z8u(i * 37 + 255);
        ASSERT_EQ(zSave5(map, "map"), 1);
        ASSERT_EQ(zLoad6(read.out(), "map", nullptr), 1);
        ASSERT_TRUE(xzCastClass_ObjectIs(read, xxzArray2_type));
        // Types are compared by address, so loading must find the very same type object, also for
        // the byte records of a given size.
        EXPECT_EQ(zArray_ItemType(read), type);
        EXPECT_EQ(zArray_Length(read, 0), 2);
        EXPECT_EQ(zArray_Length(read, 1), 3);
        EXPECT_EQ(itemsIn(read), itemsIn(map));
    }
    Owned<zArray1> none;
    Owned<zArray3> cube;
    ASSERT_EQ(makeArray<z64f>(none, 0), 1);
    ASSERT_EQ(zArray3_Construct(cube.out(), xxz16u_type, 2, 3, 4, nullptr), 1);
    ASSERT_EQ(zSave5(none, "none"), 1);
    ASSERT_EQ(zSave5(cube, "cube"), 1);
    ASSERT_EQ(zLoad5(none.out(), "none", nullptr), 1);
    ASSERT_EQ(zLoad5(cube.out(), "cube", nullptr), 1);
    EXPECT_EQ(zArray_Count(none), 0);
    EXPECT_EQ(zArray_Length(cube, 2), 4);
}

TEST(StoreTest, EmptyMapsKeepTheirOtherLength) {
    // There are no items either way, so the lengths can't be worked out from the data and have to
    // be stored themselves.
    const z64s lengths[][2] = {{0, 1000000}, {1000000, 0}};
    for (const auto& [rows, columns] : lengths) {
        Owned<zArray2> map;
        ASSERT_EQ(makeMap<z32s>(map, rows, columns), 1);
        ASSERT_EQ(zSave5(map, "empty"), 1);
        ASSERT_EQ(zLoad5(map.out(), "empty", nullptr), 1);
        EXPECT_EQ(zArray_Length(map, 0), rows);
        EXPECT_EQ(zArray_Length(map, 1), columns);
    }
}

TEST(StoreTest, LargeMapsComeBack) {
    Owned<zArray2> map, read;
    ASSERT_EQ(makeMap<z32s>(map, 1500, 2001), 1);
    z32u noise = 1;
    // The unsigned product wraps at 2^32, and the shift leaves 20 bits, so heights lie between 0
    // and 1,048,575. They look random, but their upper 12 bits are zero, which leaves something to
    // compress.
    for (z32s& height : itemsOf<z32s>(map)) height = z32s((noise = noise * 1664525 + 1013904223) >> 12);
    ASSERT_EQ(zDat6Serializer_SaveCompressed(map, "large", 1, -3), 1);
    ASSERT_EQ(zLoad6(read.out(), "large", nullptr), 1);
    EXPECT_TRUE(itemsIn(read) == itemsIn(map));
    EXPECT_LT(zFile_Size("large"), 1500 * 2001 * 4);
}

// A tree with every kind of value and object.
void makeTree(Owned<zDataTree>& tree) {
    // The function returns void because the ASSERT macros leave by a plain return.
    Owned<zArray1> records;
    Owned<zImage> image;
    Owned<zString> text;
    zDataItem* root;
    ASSERT_EQ(makeArray<zPoint3d16s>(records, 4), 1);
    ASSERT_EQ(zImage_Construct(image.out(), xxz8u_type, 3, 2, nullptr), 1);
    ASSERT_EQ(zString_Construct(text.out(), "Sensor", nullptr), 1);
    itemsOf<zPoint3d16s>(records)[3].z = -9;
    *static_cast<z8u*>(zImage_Pixel(image, 2, 0)) = 200;
    zImage_SetPixelFormat(image, zPixelFormat_Mosaic8);
    zImage_SetColourFilter(image, zColourFilter_Grbg);
    ASSERT_EQ(zDataTree_Construct(tree.out(), nullptr), 1);
    ASSERT_EQ(zDataTree_Add(tree, nullptr, "SensorCal", &root), 1);
    ASSERT_EQ(zDataTree_SetChild64s(tree, root, "Time", -1234567890123), 1);
    ASSERT_EQ(zDataTree_SetChildData(tree, root, "Frame0\\Image", image), 1);
    ASSERT_EQ(zDataTree_SetChild32u(tree, root, "Frame0\\Mask", 0xFFFFFFFF), 1);
    ASSERT_EQ(zDataTree_SetChildData(tree, root, "Name", text), 1);
    // Frame0 already exists, so Data joins it as its third child although Name was added in
    // between.
    ASSERT_EQ(zDataTree_SetChildData(tree, root, "Frame0\\Data", records), 1);
    ASSERT_EQ(zDataTree_SetChild64f(tree, root, "Scale", 0.02), 1);
}

TEST(StoreTest, TreesComeBackWithTheirOrderKindsAndObjects) {
    Owned<zDataTree> tree;
    makeTree(tree);
    ASSERT_EQ(zSave5(tree, "tree.bcd"), 1);
    ASSERT_EQ(zLoad5(tree.out(), "tree.bcd", nullptr), 1);
    ASSERT_TRUE(xzCastClass_ObjectIs(tree, xxzDataTree_type));

    zDataItem* root = zDataTree_Root(tree);
    EXPECT_STREQ(zDataTree_ItemName(tree, root), "SensorCal");
    std::string names;
    // Top-level names are written in full with a space after them, and names one level down as a
    // single letter. Image, Mask and Data under Frame0 give IMD, which runs straight into Name.
    for (zDataItem* item = zDataTree_FirstChild(tree, root); item; item = zDataTree_NextSibling(tree, item)) {
        names += zDataTree_ItemName(tree, item);
        names += ' ';
        for (zDataItem* deep = zDataTree_FirstChild(tree, item); deep;
             deep = zDataTree_NextSibling(tree, deep))
            names += zDataTree_ItemName(tree, deep)[0];
    }
    EXPECT_EQ(names, "Time Frame0 IMDName Scale ");

    z64s time = 0;
    z32u mask = 0;
    z64f scale = 0;
    EXPECT_EQ(zDataTree_Child64s(tree, root, "Time", &time), 1);
    EXPECT_EQ(zDataTree_Child32u(tree, root, "Frame0\\Mask", &mask), 1);
    EXPECT_EQ(zDataTree_Child64f(tree, root, "Scale", &scale), 1);
    EXPECT_EQ(time, -1234567890123);
    EXPECT_EQ(mask, 0xFFFFFFFF);
    EXPECT_EQ(scale, 0.02);

    Owned<zArray1> records;
    Owned<zImage> image;
    Owned<zString> text;
    ASSERT_EQ(zDataTree_ChildData(tree, root, "Frame0\\Data", records.out(), nullptr), 1);
    ASSERT_EQ(zDataTree_ChildData(tree, root, "Frame0\\Image", image.out(), nullptr), 1);
    ASSERT_EQ(zDataTree_ChildData(tree, root, "Name", text.out(), nullptr), 1);
    EXPECT_EQ(zArray_ItemType(records), xxzPoint3d16s_type);
    EXPECT_EQ(itemsOf<zPoint3d16s>(records)[3].z, -9);
    EXPECT_EQ(zImage_Width(image), 3);
    EXPECT_EQ(*static_cast<z8u*>(zImage_Pixel(image, 2, 0)), 200);
    EXPECT_EQ(zImage_PixelFormat(image), zPixelFormat_Mosaic8);
    EXPECT_EQ(zImage_ColourFilter(image), zColourFilter_Grbg);
    EXPECT_STREQ(zString_Text(text), "Sensor");
}

TEST(StoreTest, RefusesObjectsThatLeadElsewhere) {
    Owned<zArray1> handles;
    Owned<zArrayList> list;
    Owned<zDataTree> tree;
    zDataItem* root;
    // The items are handles, that is, addresses that mean nothing in a later run, so the array
    // can't be stored by its bytes.
    ASSERT_EQ(zArray1_Construct(handles.out(), xxzArray2_type, 1, nullptr), 1);
    ASSERT_EQ(makeList<z32s>(list), 1);
    ASSERT_EQ(zDataTree_Construct(tree.out(), nullptr), 1);
    ASSERT_EQ(zDataTree_Add(tree, nullptr, "Root", &root), 1);
    for (const void* object :
         {static_cast<const void*>(handles), static_cast<const void*>(list), (const void*)nullptr}) {
        EXPECT_LT(zSave5(object, "refused"), 0);
        EXPECT_LT(zDataTree_SetChildData(tree, root, "Object", object), 0);
    }
    // The failed calls must not leave an empty Object item behind.
    EXPECT_EQ(zDataTree_FirstChild(tree, root), nullptr);
    EXPECT_FALSE(zFile_Exists("refused"));
}

TEST(StoreTest, AFailedSaveKeepsTheOldFile) {
    Owned<zArray1> small, huge;
    ASSERT_EQ(makeArray<z32s>(small, 5), 1);
    ASSERT_EQ(zArray1_Construct(huge.out(), zBytes_GetType(2 << 20), 1, nullptr), 1); // too large an item
    ASSERT_EQ(zSave5(small, "kept"), 1);
    EXPECT_LT(zSave5(huge, "kept"), 0);
    // Loading the name again gives the five items of the first save, so the refused one neither
    // replaced nor cut the file.
    ASSERT_EQ(zLoad5(small.out(), "kept", nullptr), 1);
    EXPECT_EQ(zArray_Count(small), 5);
}

TEST(StoreTest, DamagedFilesAreRefusedAndCostNoMemory) {
    Owned<zDataTree> tree;
    makeTree(tree);
    ASSERT_EQ(zSave5(tree, "whole"), 1);
    const Bytes file = readFile("whole");
    Meter meter;
    const auto refuse = [&] {
        zObject* untouched = nullptr;
        EXPECT_LT(zLoad6(&untouched, "damaged", &meter), 0);
        EXPECT_EQ(untouched, nullptr);
    };
    cutEverywhere(file, "damaged", refuse);
    for (z64u place = 0; place < file.size(); ++place) {
        SCOPED_TRACE(place);
        Bytes changed = file;
        // Turns over all eight bits of one byte, 0x41 to 0xBE for example, so the byte does differ
        // wherever it lies, and the file must be refused for it.
        changed[place] ^= 0xFF;
        writeFile("damaged", changed);
        refuse();
    }
    // No result is demanded here: loading may fail or give an object, which Owned releases before
    // the next attempt. The limit on memory below still applies.
    changeEverywhere(file, "damaged", [&] {
        Owned<zObject> object;
        zLoad6(object.out(), "damaged", &meter);
    });
    // The limit follows the file's own size, so a damaged length can't lead to a huge request:
    // 1000 bytes on disk allow at most 1,032,000.
    EXPECT_LE(meter.largest, 1032 * file.size());
}

}
