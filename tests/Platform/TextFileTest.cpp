#include "Library.h"
#include "Platform/zFile.h"
#include "Scratch.h"

namespace {

class TextFile : public testing::Test {
protected:
    zTextFile* open(const char* mode) { return zTextFile_Open(scratch.path("a.txt").c_str(), mode); }

    Scratch scratch;
};

}

TEST_F(TextFile, WritesAndAppendsLines) {
    Owned<zTextFile> file(open("wt"));
    EXPECT_EQ(zTextFile_Printf(file, "\n%d;%.2f\nrest", 7, 0.25), 1);
    EXPECT_EQ(zTextFile_Flush(file), 1);
    file.reset(open("at"));
    EXPECT_EQ(zTextFile_Printf(file, " %s\n", std::string(3000, 'x').c_str()), 1);
    file.reset();
    EXPECT_EQ(scratch.read("a.txt"), "\r\n7;0.25\r\nrest " + std::string(3000, 'x') + "\r\n");

    file.reset(open("wb"));
    EXPECT_EQ(zTextFile_Printf(file, "a\n"), 1);
    file.reset();
    EXPECT_EQ(scratch.read("a.txt"), "a\n");
}

TEST_F(TextFile, ReadsLinesOfEitherKind) {
    scratch.write("a.txt", "one\r\n\r\nthree\nfour\r\r\nlong line\r\nlast");
    const Owned<zTextFile> file(open("rt"));
    char line[7];
    for (const char* expected : {"one\n", "\n", "three\n", "four\r\n", "long l", "ine\n", "last"}) {
        EXPECT_EQ(zTextFile_AtEnd(file), 0);
        EXPECT_EQ(zTextFile_ReadLine(file, line, sizeof line), 1);
        EXPECT_STREQ(line, expected);
    }
    EXPECT_EQ(zTextFile_AtEnd(file), 1);
    EXPECT_EQ(zTextFile_ReadLine(file, line, sizeof line), 0);
}

TEST_F(TextFile, ReadsValuesAcrossLines) {
    scratch.write("a.txt", "1,0.5\r\n\r\n2,-1e3\r\n3;4\r\n");
    const Owned<zTextFile> file(open("r"));
    z32s number;
    z64f value;
    EXPECT_EQ(zTextFile_Scanf(file, "%d,%lf\n", &number, &value), 2);
    EXPECT_EQ(value, 0.5);
    EXPECT_EQ(zTextFile_Scanf(file, "%d,%lf\n", &number, &value), 2);
    EXPECT_EQ(value, -1000);
    EXPECT_EQ(zTextFile_Scanf(file, "%d,%lf\n", &number, &value), 1);
    EXPECT_EQ(zTextFile_Scanf(file, ";%d\n", &number), 1);
    EXPECT_EQ(number, 4);
    EXPECT_EQ(zTextFile_AtEnd(file), 1);
    EXPECT_EQ(zTextFile_Scanf(file, "%d", &number), -1);
}

TEST_F(TextFile, IsNullWhenItCannotBeOpened) {
    EXPECT_EQ(open("rt"), nullptr);
    EXPECT_EQ(open("x"), nullptr);
    EXPECT_EQ(zTextFile_Open(scratch.path("missing/a.txt").c_str(), "at"), nullptr);
    EXPECT_EQ(zTextFile_Open(scratch.path().c_str(), "rt"), nullptr);
    EXPECT_EQ(zTextFile_Printf(nullptr, "nothing"), 0);
}
