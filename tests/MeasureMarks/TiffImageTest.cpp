#include "Library.h"

#include "Platform/Pixels.h"

#include "CameraFrames.h"
#include "MeasureMarks/RvoExifInfo.h"
#include "MeasureMarks/RvoJpegIO.h"
#include "Scratch.h"
#include "TiffData.h"

#include <functional>

namespace {

struct Tiff {
    bool intel = true;
    uint64_t width = 20, height = 18;
    std::vector<uint64_t> bits = {8};
    uint64_t compression = 1, samples = 1, rowsPerStrip = 18, photometric = 1, planes = 1;
    std::string pixels = std::string(20 * 18, 'M');
    uint64_t gap = 0; // between strips

    std::string file() const {
        TiffData data(intel);
        const size_t strip = data.addBytes(pixels);
        data.add(256, 4, {width});
        data.add(257, 3, {height});
        data.add(258, 3, bits);
        data.add(259, 3, {compression});
        data.add(262, 3, {photometric});
        std::vector<uint64_t> strips, sizes;
        const uint64_t rows = rowsPerStrip ? std::min(rowsPerStrip, height) : height;
        const uint64_t size = rows < height ? pixels.size() * rows / height : pixels.size();
        for (uint64_t at = 0; at < pixels.size() && size > 0; at += size) {
            strips.push_back(strip + at + strips.size() * gap);
            sizes.push_back(std::min(size, pixels.size() - at));
        }
        data.add(273, 4, strips);
        data.add(277, 3, {samples});
        if (rowsPerStrip) data.add(278, 4, {rowsPerStrip});
        data.add(279, 4, sizes);
        data.add(284, 3, {planes});
        return data.file(data.endDirectory());
    }
};

// The tags are shown at each read.
template <class Call> zResult quietly(Call&& call) {
    testing::internal::CaptureStdout();
    const zResult result = call();
    testing::internal::GetCapturedStdout();
    return result;
}

TEST(TiffFile, OnlyWholeUncompressedPicturesAreAccepted) {
    const struct {
        const char* what;
        std::function<void(Tiff&)> change;
        zResult result;
    } cases[] = {
        {"plain", [](Tiff&) {}, 1},
        {"other order of bytes", [](Tiff& t) { t.intel = false; }, 1},
        {"all rows in one strip by default", [](Tiff& t) { t.rowsPerStrip = 0; }, 1},
        {"one strip is larger than the picture", [](Tiff& t) { t.rowsPerStrip = 0xFFFFFFFF; }, 1},
        {"several strips", [](Tiff& t) { t.rowsPerStrip = 8; }, 1},
        {"strips that lie apart", [](Tiff& t) { t.rowsPerStrip = 8, t.gap = 2; }, 0},
        {"compressed", [](Tiff& t) { t.compression = 5, t.pixels.resize(200); }, 0},
        {"too few bytes for 16 bits", [](Tiff& t) { t.bits = {16}; }, 0},
        {"packed samples", [](Tiff& t) { t.bits = {12}, t.compression = 32773, t.pixels.resize(540); }, 1},
        {"too few packed samples",
         [](Tiff& t) { t.bits = {12}, t.compression = 32773, t.pixels.resize(539); }, 0},
        {"rows of 31 and a half bytes",
         [](Tiff& t) { t.width = 21, t.bits = {12}, t.compression = 32773, t.pixels.resize(32 * 18); }, 1},
        {"rows without room to begin with a byte",
         [](Tiff& t) { t.width = 21, t.bits = {12}, t.compression = 32773, t.pixels.resize(32 * 18 - 1); },
         0},
        {"no width", [](Tiff& t) { t.width = 0; }, 0},
        {"huge", [](Tiff& t) { t.width = 0x7FFFFFFF, t.height = 0xFFFF; }, 0},
        {"packed samples and more",
         [](Tiff& t) { t.bits = {12}, t.compression = 32773, t.pixels.resize(540 + 512); }, 1},
        {"a compressed strip that is longer than the picture",
         [](Tiff& t) { t.compression = 32773, t.pixels.resize(370); }, 0},
        {"a raw frame marked as compressed", [](Tiff& t) { t.compression = 32773; }, 1},
        {"a palette", [](Tiff& t) { t.photometric = 3; }, 0},
        {"brightness and colour differences",
         [](Tiff& t) {
             t.samples = 3, t.bits = {8, 8, 8}, t.photometric = 6, t.pixels.resize(1080);
         },
         0},
        {"separate colours",
         [](Tiff& t) {
             t.samples = 3, t.bits = {8, 8, 8}, t.planes = 2, t.pixels.resize(1080);
         },
         0},
        {"32 bits", [](Tiff& t) { t.bits = {32}, t.pixels.resize(1440); }, 0},
        {"four samples", [](Tiff& t) { t.samples = 4, t.pixels.resize(20 * 18 * 4); }, 0},
    };
    const Scratch scratch;
    Owned<RvoExifInfo> exif;
    ASSERT_EQ(RvoExifInfo_Construct(exif.out(), nullptr), 1);
    const auto load = [&](const std::string& bytes) {
        scratch.write("a.tif", bytes);
        return quietly(
            [&] { return RvoExifInfo_LoadTiffFile(exif, scratch.path("a.tif").c_str(), nullptr); });
    };
    for (const auto& c : cases) {
        Tiff tiff;
        c.change(tiff);
        EXPECT_EQ(load(tiff.file()), c.result) << c.what;
    }
    EXPECT_EQ(load("not a TIFF file"), 0);
    EXPECT_EQ(load(""), 0);
    const std::string whole = Tiff().file();
    for (size_t length = 0; length < whole.size(); ++length)
        load(whole.substr(0, length)); // the sanitizers watch
}

using TiffImageTest = CameraFramesTest;

TEST_F(TiffImageTest, ColoursComeInTheirOrder) {
    const Scratch scratch;
    std::string earlier(400, 'e');
    setFrame(earlier, 20, 20, 1);
    for (const bool intel : {true, false})
        for (const bool wide : {false, true}) {
            Tiff tiff;
            tiff.intel = intel;
            tiff.samples = 3;
            tiff.bits.assign(3, wide ? 16 : 8);
            tiff.pixels.clear();
            for (int i = 0; i < 20 * 18; ++i)
                for (const int value : {30, 20, 10}) {
                    const int sample = wide ? value * 100 : value;
                    if (wide) tiff.pixels += char(intel ? sample & 255 : sample >> 8);
                    tiff.pixels += char(wide && intel ? sample >> 8 : sample);
                }
            scratch.write("a.tif", tiff.file());
            Owned<zImage> image;
            ASSERT_EQ(quietly([&] {
                          return Rvo_LoadTiffImage(scratch.path("a.tif").c_str(), image.out(), surface);
                      }),
                      1);
            ASSERT_EQ(zImage_Height(image), 18);
            const zArgb pixel = pixelsOf<zArgb>(image).at(17, 19);
            EXPECT_EQ(pixel.blue, wide ? 3 : 10);
            EXPECT_EQ(pixel.green, wide ? 128 : 20);
            EXPECT_EQ(pixel.red, wide ? 253 : 30);
        }
    // The camera's own frame is as it was.
    EXPECT_EQ(RVOElementSurfaceData_CameraImageBuffer(surface, 0, 0), earlier.data());
    EXPECT_EQ(RVOElementSurfaceData_CameraImageSizeX(surface, 0), 20u);
    EXPECT_EQ(RVOElementSurfaceData_CameraPixelFormat(surface, 0), 1u);
}

}
