#include "Library.h"
#include "Scratch.h"

#include "Utilities/Files/TreeRecords.h"

namespace {

struct Record {
    z32u count = 0;
    z32s begin = 0;
    z64f gain = 0;
    zText32 name = "";
    StoredMap<z32s> heights;
    StoredArray<zPoint3d32f> points;
};
constexpr auto describe = [](auto& tree, Record& record) {
    tree.value("Attributes\\Count", record.count);
    tree.value("Attributes\\Begin", record.begin);
    tree.optional("Attributes\\Gain", record.gain);
    tree.value("Name", record.name);
    tree.map("Heights", record.heights, record.count, 3);
    tree.array("Points", record.points, 2);
};

}

TEST(TreeRecords, ReadWhatTheyWroteAndNothingElse) {
    const Scratch scratch;
    const std::string path = scratch.path("record.zdat");
    Record written;
    written.count = 2, written.begin = -7, written.gain = 0.1;
    zStrCopy(written.name, sizeof written.name, "a board");
    ASSERT_EQ(written.heights.make(2, 3), 1);
    ASSERT_EQ(written.points.make(2), 1);
    written.heights.map().at(1, 2) = 41;
    written.points.items()[1] = {1, 2, 3};
    ASSERT_EQ(saveRecord(path.c_str(), "Scan", written, describe), 1);

    Record read;
    ASSERT_EQ(loadRecord(path.c_str(), "Scan", read, describe), 1);
    EXPECT_EQ(read.count, 2u);
    EXPECT_EQ(read.begin, -7);
    EXPECT_EQ(read.gain, 0.1);
    EXPECT_STREQ(read.name, "a board");
    EXPECT_EQ(read.heights.map().at(1, 2), 41);
    EXPECT_EQ(read.points.items()[1].z, 3);

    EXPECT_NE(loadRecord(path.c_str(), "Other", read, describe), 1);
    EXPECT_NE(loadRecord(scratch.path("none").c_str(), "Scan", read, describe), 1);
    const auto withItem = [&](auto change) { // in a file that is right otherwise
        Owned<zDataTree> tree;
        EXPECT_EQ(loadObject(tree, path.c_str()), 1);
        change(tree.get(), zDataTree_Root(tree));
        EXPECT_EQ(zSave5(tree, scratch.path("changed").c_str()), 1);
        return loadRecord(scratch.path("changed").c_str(), "Scan", read, describe);
    };
    EXPECT_EQ(withItem([](zDataTree*, zDataItem*) {}), 1);
    EXPECT_NE(withItem([](zDataTree* tree, zDataItem* root) { // more rows than there are
                  zDataTree_SetChild32u(tree, root, "Attributes\\Count", 3);
              }),
              1);
    EXPECT_NE(withItem([&](zDataTree* tree, zDataItem* root) { // items of the same size but another kind
                  StoredMap<z32f> floats;
                  EXPECT_EQ(floats.make(2, 3), 1);
                  zDataTree_SetChildData(tree, root, "Heights", floats.array);
              }),
              1);
    EXPECT_NE(withItem([&](zDataTree* tree, zDataItem* root) { // a map in place of a list
                  zDataTree_SetChildData(tree, root, "Points", written.heights.array);
              }),
              1);
}
