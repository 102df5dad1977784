#include "Library.h"
#include "Platform/zFile.h"
#include "Scratch.h"

TEST(Path, CombinesWithOneSeparator) {
    const struct {
        const char *folder, *name, *whole;
    } cases[] = {
        {"a", "b", "a/b"},    {"a/", "b", "a/b"},   {"a", "\\b_000.x", "a/b_000.x"},
        {"a\\", "/b", "a/b"}, {"c:/", "b", "c:/b"}, {"/", "b", "/b"},
        {"", "b.x", "b.x"},   {"", "/b.x", "b.x"},  {"d:\\a/b", "c\\d", "d:\\a/b/c\\d"},
    };
    for (const auto& [folder, name, whole] : cases) {
        zText256 path;
        EXPECT_EQ(zPath_Combine(path, sizeof path, folder, name), 1);
        EXPECT_STREQ(path, whole);
    }
}

TEST(Path, CombineFailsRatherThanCut) {
    char path[] = "folder..";
    EXPECT_EQ(zPath_Combine(path, 7, "folder", "x"), zFailure_TextTooLong);
    EXPECT_STREQ(path, "");
    char exact[9] = "folder";
    EXPECT_EQ(zPath_Combine(exact, sizeof exact, exact, "x"), 1); // in place
    EXPECT_STREQ(exact, "folder/x");
}

TEST(Path, TakesPathsApart) {
    const struct {
        const char *path, *directory, *name, *extension, *stripped;
    } cases[] = {
        {"models/a.xml", "models", "a.xml", "xml", "models/a"},
        {"d:/emu/set1\\main\\Id.old.XML", "d:/emu/set1\\main", "Id.old.XML", "XML",
         "d:/emu/set1\\main\\Id.old"},
        {"run.7/output", "run.7", "output", nullptr, "run.7/output"},
        {"a.bcd", "", "a.bcd", "bcd", "a"},
        {"c:/a.bcd", "c:/", "a.bcd", "bcd", "c:/a"},
        {"/a", "/", "a", nullptr, "/a"},
        {"", "", "", nullptr, ""},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.path);
        zText256 text;
        EXPECT_EQ(zPath_Directory(text, sizeof text, expected.path), 1);
        EXPECT_STREQ(text, expected.directory);
        EXPECT_EQ(zPath_BaseName(text, sizeof text, expected.path), 1);
        EXPECT_STREQ(text, expected.name);
        const bool hasExtension = zPath_Extension(text, sizeof text, expected.path) == 1;
        EXPECT_STREQ(hasExtension ? text : nullptr, expected.extension);
        zStrCopy(text, sizeof text, expected.path);
        EXPECT_EQ(zPath_StripExtension(text, sizeof text, text), 1);
        EXPECT_STREQ(text, expected.stripped);
    }
}

TEST(Path, FindsNamesInAnyCase) {
    const Scratch scratch;
    ASSERT_EQ(zDirectory_Create(scratch.path("Emu/Main").c_str()), 1);
    scratch.write("Emu/Main/Model.XML", "content");
    EXPECT_EQ(zFile_Size(scratch.path("emu\\MAIN\\model.xml").c_str()), 7);
    EXPECT_EQ(zFile_Exists(scratch.path("emu/main/mode.xml").c_str()), 0);

    // A new file goes into the folder that is there.
    Owned<zFile> file;
    EXPECT_EQ(
        zFile_Construct(file.out(), scratch.path("EMU/main/New.txt").c_str(), zFileMode_Create, nullptr), 1);
    EXPECT_TRUE(std::filesystem::exists(scratch.path("Emu/Main/New.txt")));
}

#if !defined(_WIN32)
TEST(Path, KeepsDrivesInOneFolder) {
    const Scratch scratch;
    setenv("SXL_ROOT", scratch.path("drives").c_str(), 1);
    EXPECT_EQ(scratch.path("drives/d/a/b.txt"), std::string(NativePath("D:\\a/b.txt")));
    EXPECT_EQ(zDirectory_Exists("d:/"), 0);
    EXPECT_EQ(zDirectory_Create("d:/a/"), 1);
    EXPECT_TRUE(std::filesystem::is_directory(scratch.path("drives/d/a")));
    unsetenv("SXL_ROOT");
}
#endif
