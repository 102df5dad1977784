#include "Library.h"
#include "Platform/zFile.h"
#include "Scratch.h"

#include <vector>

namespace {

std::vector<std::string> textsOf(const zArrayList* names) {
    std::vector<std::string> texts;
    for (const zString* name : itemsOf<zString*>(names)) texts.push_back(zString_Text(name));
    return texts;
}

}

TEST(Directory, MakesAllParents) {
    const Scratch scratch;
    const std::string path = scratch.path("a\\b/c/");
    EXPECT_EQ(zDirectory_Exists(path.c_str()), 0);
    EXPECT_EQ(zDirectory_Create(path.c_str()), 1);
    EXPECT_EQ(zDirectory_Create(path.c_str()), 1);
    EXPECT_EQ(zDirectory_Exists(path.c_str()), 1);
    EXPECT_TRUE(std::filesystem::is_directory(scratch.path("a/b/c")));

    scratch.write("file", "");
    EXPECT_EQ(zDirectory_Exists(scratch.path("file").c_str()), 0);
    EXPECT_LT(zDirectory_Create(scratch.path("file/a").c_str()), 0);
    EXPECT_EQ(zDirectory_Exists(""), 0);
    EXPECT_LT(zDirectory_Create(""), 0);
}

TEST(Directory, ListsNamesInOrder) {
    const Scratch scratch;
    for (const char* name : {"b.txt", "C.txt", "a.txt", "B2.txt"}) scratch.write(name, "");
    for (const char* name : {"set2", "Set1"}) std::filesystem::create_directory(scratch.path(name));

    OwnedWithItems<zArrayList> names;
    ASSERT_EQ(makeList<zString*>(names), 1);
    EXPECT_LT(zDirectory_ListFiles(scratch.path("missing").c_str(), names), 0);
    EXPECT_EQ(zArrayList_Count(names), 0);
    EXPECT_EQ(zDirectory_ListFiles((scratch.path() + "/").c_str(), names), 1);
    EXPECT_EQ(textsOf(names), (std::vector<std::string>{"a.txt", "b.txt", "B2.txt", "C.txt"}));
    EXPECT_EQ(zDirectory_ListDirectories(scratch.path().c_str(), names), 1);
    EXPECT_EQ(textsOf(names),
              (std::vector<std::string>{"a.txt", "b.txt", "B2.txt", "C.txt", "Set1", "set2"}));
}
