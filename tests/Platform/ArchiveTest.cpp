/*
 * Opens a zip file and checks names, sizes, order and contents of its four entries, then damages
 * copies of it to see what the reader refuses. An archive object is constructed once per test and
 * attached to one block of bytes after another, so a failed attach has to leave it empty. Contents
 * are read through textOf, which turns a refused entry into an empty string.
 */
#include "Files.h"

#include "Platform/zLink.h"

#include <string>

namespace {

std::string textOf(zArchive* archive, z64s entry) {
    const char* data = zArchive_FileData(archive, entry);
    return data ? std::string(data, z64u(zArchive_FileSize(archive, entry))) : "";
}

// The file comes from another program. Its comment holds the mark of a last record.
TEST(ArchiveTest, ReadsPackedAndPlainFilesAndFolders) {
    const Bytes file = readFile("tests/Platform/files/job.zip");
    Owned<zArchive> archive;
    ASSERT_EQ(zArchive_Construct(archive.out(), nullptr), 1);
    ASSERT_EQ(zArchive_Attach(archive, file.data(), z64s(file.size())), 1);
    ASSERT_EQ(zArchive_Count(archive), 4);

    const struct {
        const char* name;
        z64s size;
        const char *start, *end;
    } entries[] = {{"configuration.cfg", 391, "<Configuration><Sensor>1", "</Configuration>"},
                   {"transform.tfm", 12, "<Transform/>", "<Transform/>"},
                   {"models/", 0, "", ""},
                   {"models/a.xml", 8, "<Model/>", "<Model/>"}};
    for (z64s i = 0; i < 4; ++i) {
        const auto& expected = entries[i];
        z64s found = -1;
        EXPECT_EQ(zArchive_Find(archive, expected.name, &found), 1);
        EXPECT_EQ(found, i);
        EXPECT_STREQ(zArchive_FileName(archive, i), expected.name);
        EXPECT_EQ(zArchive_FileSize(archive, i), expected.size);
        const std::string text = textOf(archive, i);
        EXPECT_TRUE(text.starts_with(expected.start) && text.ends_with(expected.end)) << text;
    }
    // A name that differs only in case isn't found, and a failed search leaves the caller's index
    // alone.
    z64s untouched = 7;
    EXPECT_LT(zArchive_Find(archive, "Transform.tfm", &untouched), 0);
    EXPECT_EQ(untouched, 7);
    EXPECT_EQ(zArchive_FileData(archive, 4), nullptr);
}

TEST(ArchiveTest, DamagedArchivesGiveNoWrongData) {
    const Bytes file = readFile("tests/Platform/files/job.zip");
    Owned<zArchive> archive;
    ASSERT_EQ(zArchive_Construct(archive.out(), nullptr), 1);
    // The full length is left out, because at that length the archive is whole.
    for (z64u length = 0; length < file.size(); ++length) {
        const Bytes cut(file.begin(), file.begin() + z64s(length));
        EXPECT_LT(zArchive_Attach(archive, cut.data(), z64s(length)), 0) << length;
        EXPECT_EQ(zArchive_Count(archive), 0);
    }
    // This entry is stored unpacked, so its twelve bytes can be found in the raw file.
    const Bytes plain = {'<', 'T', 'r', 'a', 'n', 's', 'f', 'o', 'r', 'm', '/', '>'};
    const z64s start = std::search(file.begin(), file.end(), plain.begin(), plain.end()) - file.begin();
    for (z64u place = 0; place + 8 <= file.size(); ++place)
        for (const z64u number : {z64u(0), ~z64u(0), z64u(0x7FFFFFFF)}) {
            Bytes changed = file;
            std::memcpy(&changed[place], &number, 8);
            if (zArchive_Attach(archive, changed.data(), z64s(changed.size())) != 1) continue;
            // Damage that attaching doesn't notice may still cost an entry its text, but whatever
            // text comes out has to begin as the real files do.
            for (z64s i = 0; i < zArchive_Count(archive); ++i) {
                const std::string text = textOf(archive, i);
                EXPECT_TRUE(text.empty() || text.front() == '<') << place << " " << i;
            }
            // The eight overwritten bytes touch the twelve of transform.tfm when place lies from
            // start - 7 to start + 11. With start at 100 that is 93 to 111, and the changed text
            // must then be withheld.
            if (z64s(place) > start - 8 && z64s(place) < start + 12) {
                EXPECT_EQ(textOf(archive, 1), "") << place;
            }
        }
}

}
