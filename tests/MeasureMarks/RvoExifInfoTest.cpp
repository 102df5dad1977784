#include "Library.h"

#include "MeasureMarks/RvoExifInfo.h"
#include "Scratch.h"
#include "TiffData.h"

#include <cstring>

namespace {

constexpr auto ratio = TiffData::ratio;

class RvoExifInfoTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoExifInfo_Construct(exif.out(), nullptr), 1); }

    RvoJpgInfo read(const std::string& segment) {
        EXPECT_EQ(
            RvoExifInfo_ReadInfo(exif, reinterpret_cast<const z8u*>(segment.data()), z32s(segment.size())),
            1);
        return RvoExifInfo_JpgInfo(exif);
    }
    std::string shown() {
        testing::internal::CaptureStdout();
        EXPECT_EQ(RvoExifInfo_DisplayItems(exif), 1);
        return testing::internal::GetCapturedStdout();
    }

    Owned<RvoExifInfo> exif;
};

// What a camera writes: the first directory behind its sub-directories, values inside and outside the
// entries.
std::string cameraSegment(bool intel) {
    TiffData data(intel);
    data.add(1, "N");
    data.add(2, 5, {ratio(48, 1), ratio(30, 1), ratio(225, 10)});
    data.add(7, 5, {ratio(12, 1), ratio(34, 1), ratio(56, 0)});
    const size_t gps = data.endDirectory();
    data.add(33434, 5, {ratio(1, 250)});
    data.add(33437, 5, {ratio(28, 10)});
    data.add(34855, 3, {100});
    data.add(36867, "2024:05:06 07:08:09 and more");
    data.add(37377, 10, {ratio(6, 1)});
    data.add(37378, 5, {ratio(4, 1)});
    data.add(37380, 10, {ratio(-1, 3)});
    data.add(37386, 5, {ratio(8, 1)});
    data.add(37396, 3, {10, 20, 30});
    data.add(41989, 3, {35});
    data.add(42034, 5, {ratio(8, 1), ratio(24, 1), ratio(28, 10), ratio(56, 10)});
    const size_t sub = data.endDirectory();
    data.add(256, 4, {4000});
    data.add(257, 3, {3000});
    data.add(271, "Acme");
    data.add(272, "X1");
    data.add(274, 3, {6});
    data.add(34665, 4, {sub});
    data.add(34853, 4, {gps});
    return data.segment(data.endDirectory());
}

TEST_F(RvoExifInfoTest, BothOrdersOfBytesSayTheSame) {
    for (const bool intel : {true, false}) {
        const RvoJpgInfo info = read(cameraSegment(intel));
        EXPECT_STREQ(info.camera, "Acme X1");
        EXPECT_DOUBLE_EQ(info.focalLength, 8);
        EXPECT_DOUBLE_EQ(info.exposure, 0.004);
        EXPECT_DOUBLE_EQ(info.aperture, 2.8);
        EXPECT_DOUBLE_EQ(info.pixelSize, 0.002);
        EXPECT_EQ(info.flags, 1u | 2u | 4u | 16u | 32u);
        EXPECT_EQ(shown(), "ImageWidth:             \t4000\n"
                           "ImageLength:            \t3000\n"
                           "Make:                   \tAcme\n"
                           "Model:                  \tX1\n"
                           "Orientation:            \t6\n"
                           "\n"
                           "ExposureTime:           \t0.004000\n"
                           "FNumber:                \t2.800000\n"
                           "ISOSpeedRatings:        \t100\n"
                           "DateTimeOriginal:       \t2024:05:06 07:08:09 \n"
                           "ShutterSpeedValue:      \t0.015625\n"
                           "ApertureValue:          \t4.000000\n"
                           "ExposureBiasValue:      \t-0.333333\n"
                           "FocalLength:            \t8.000000\n"
                           "SubjectArea:            \t10\t20\t30\n"
                           "FocalLengthIn35mmFilm:  \t35\n"
                           "FocalLengthMin:         \t8.000000\n"
                           "FocalLengthMax:         \t24.000000\n"
                           "FStopMin:               \t2.800000\n"
                           "FStopMax:               \t5.600000\n"
                           "\n"
                           "GPS Lar:                \tN\t48.000000\t30.000000\t22.500000\n");
    }
    read("");
    EXPECT_EQ(shown(), "\n\n");
}

TEST_F(RvoExifInfoTest, TheCameraIsCalledByWhatIsKnown) {
    const struct {
        std::vector<std::pair<int, std::string>> texts;
        std::string name;
    } cases[] = {{{{272, "X1"}}, "X1"},
                 {{{42036, "L"}, {42035, "Lens"}}, "Lens"},
                 {{{271, std::string(100, 'm')}, {272, "X1"}}, std::string(63, 'm')},
                 {{{305, "Software"}}, ""}};
    for (const auto& c : cases) {
        TiffData data(true);
        for (const auto& [tag, text] : c.texts) data.add(tag, text);
        const RvoJpgInfo info = read(data.segment(data.endDirectory()));
        EXPECT_EQ(info.camera, c.name);
        EXPECT_EQ(info.flags, c.name.empty() ? 0u : 32u);
    }
}

// The sanitizers watch this.
TEST_F(RvoExifInfoTest, DamagedSegmentsAreReadAsFarAsTheyGo) {
    for (const bool intel : {true, false}) {
        const std::string whole = cameraSegment(intel);
        for (size_t length = 0; length < whole.size(); ++length) read(std::string(whole, 0, length));
        for (size_t i = 8; i < whole.size(); ++i)
            for (const int change : {0x01, 0x80, 0xFF}) {
                std::string damaged = whole;
                damaged[i] = char(damaged[i] ^ change);
                read(damaged);
            }
    }
    TiffData data(true);
    data.add(271, "Acme");
    std::string segment = data.segment(data.endDirectory());
    segment.replace(segment.find("\x0F\x01") + 8, 4, "\xFD\xFF\xFF\xFF"); // beyond everything
    EXPECT_EQ(read(segment).flags, 0u);
}

TEST_F(RvoExifInfoTest, DirectoriesOutsideTheDataAreLeftOut) {
    const std::string tiff("II*\0\x08\0\0\0\x01\0\x69\x87\x04\0\x02\0\0\0\0\0\xff\x7f\0\0\0\0", 26);
    EXPECT_EQ(read(std::string("\0\x22"
                               "Exif\0\0",
                               8) +
                   tiff)
                  .flags,
              0u);
    const Scratch scratch;
    scratch.write("a.tif", tiff);
    testing::internal::CaptureStdout();
    EXPECT_EQ(RvoExifInfo_LoadTiffFile(exif, scratch.path("a.tif").c_str(), nullptr), 0);
    testing::internal::GetCapturedStdout();
}

TEST_F(RvoExifInfoTest, IsFoundAmongTheFirstSegmentsOfAFile) {
    const Scratch scratch;
    const std::string segment = "\xFF\xE1" + cameraSegment(true);
    const std::string jfif("\xFF\xE0\0\x10JFIF\0\1\1\0\0\1\0\1\0\0", 18);
    const struct {
        std::string bytes;
        zResult result;
        const char* camera;
    } cases[] = {{"\xFF\xD8" + segment, 1, "Acme X1"},
                 {"??\xFF\xD8" + segment, 1, "Acme X1"},
                 {"\xFF\xD8" + jfif + segment, 1, "Acme X1"},
                 {"\xFF\xD8" + jfif + "\xFF\xDB" + segment, 1, ""},
                 {"\xFF\xD8", 1, ""},
                 {"no marker", zFailure_CannotRead, ""}};
    for (const auto& c : cases) {
        scratch.write("a.jpg", c.bytes);
        EXPECT_EQ(RvoExifInfo_Load(exif, scratch.path("a.jpg").c_str()), c.result) << &c - cases;
        EXPECT_STREQ(RvoExifInfo_JpgInfo(exif).camera, c.camera) << &c - cases;
    }
    EXPECT_NE(RvoExifInfo_Load(exif, scratch.path("missing.jpg").c_str()), 1);
}

}
