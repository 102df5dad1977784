/*
 * Reads and writes images as PNG files, with grey pixels of one byte or with zRgb. readPng takes a
 * whole file in memory, tests its chunks and sizes, lets stb_image decode it and copies the result
 * into a new image. writePng sends the rows through a Packer, which hands the packed bytes back to
 * writePacked, and each such piece becomes a chunk of its own.
 */
#include "Platform/Class.h"
#include "Platform/Deflate.h"
#include "Platform/ImageFile.h"
#include "Platform/Pixels.h"

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_NO_STDIO
#define STBI_NO_FAILURE_STRINGS
#include <stb_image.h>

namespace {

constexpr z8u signature[8] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};

// Read and written as raw bytes, so it must be packed: with padding it would take 16 bytes instead
// of 13.
struct __attribute__((packed)) Header { // numbers are big-endian throughout the file
    z32u width;
    z32u height;
    z8u depth = 8; // bits of a channel
    z8u colours;
    z8u compression = 0;
    z8u filters = 0;
    z8u interlace = 0;
};
static_assert(sizeof(Header) == 13);
enum Colours : z8u { grey = 0, rgb = 2, palette = 3, greyAlpha = 4, rgbAlpha = 6 };

constexpr z8u filterUp = 2; // bytes are stored as differences to the row above

z32u bigEndian(z64s value) { return __builtin_bswap32(z32u(value)); }

z64s channelsOf(const Header& header) {
    switch (header.colours) {
    case greyAlpha:
        return 2;
    case rgb:
        return 3;
    case rgbAlpha:
        return 4;
    default:
        return 1;
    }
}

// Whether all chunks lie in the file and can hold the image that the header announces. The decoder makes room
// before it finds out.
bool isPlausible(const Buffer<z8u>& file) {
    ByteReader reader(file.data(), file.size());
    Header header;
    if (!reader.take(sizeof signature + 8) || reader.read(&header) != 1) return false;
    const z64s width = bigEndian(header.width), height = bigEndian(header.height);
    // Bytes of an unpacked row, rounded up, with 1 for its filter: 10 grey pixels of 1 bit take
    // (10 + 7) / 8 + 1 = 3. A file that couldn't hold all rows even at the best ratio is refused.
    const z64s rowSize = (width * channelsOf(header) * header.depth + 7) / 8 + 1;
    if (height > bestDeflateRatio * file.size() / rowSize) return false;

    reader.take(4); // the header's check sum
    for (;;) {
        z32u length;
        char type[4];
        if (reader.read(&length) != 1 || reader.read(&type) != 1) return false;
        // The length doesn't count the 4 bytes of the check sum. In 64 bits the sum can't
        // overflow, and since the reader moves on with each chunk, the loop ends.
        if (!reader.take(z64s(bigEndian(length)) + 4)) return false;
        if (std::memcmp(type, "IEND", 4) == 0) return true;
    }
}

struct FreeDecoded {
    void operator()(z8u* pixels) const { stbi_image_free(pixels); }
};

// `channels` of 8 bits in the order red, green, blue, alpha.
void fill(zImage* image, const z8u* decoded, int channels) {
    if (const Map<z8u> greys = pixelsOf<z8u>(image)) {
        zMemCopy(greys.data, decoded, z64u(greys.count()));
        return;
    }
    const Map<zRgb> pixels = pixelsOf<zRgb>(image);
    // The decoder gives red first and zRgb takes it third, so the outer two change places. Without
    // alpha the fourth byte is 0.
    for (z64s i = 0; i < pixels.count(); ++i, decoded += channels)
        pixels.data[i] = {decoded[2], decoded[1], decoded[0], channels == 4 ? decoded[3] : z8u(0)};
}

class PngWriter {
public:
    explicit PngWriter(zFile* file) : file_(file) {}

    zResult write(const zImage* image) {
        const bool isGrey = zImage_PixelSize(image) == 1;
        const Header header = {.width = bigEndian(zImage_Width(image)),
                               .height = bigEndian(zImage_Height(image)),
                               .colours = isGrey ? grey : rgb};
        TRY(zStream_Write(file_, signature, sizeof signature));
        TRY(writeChunk("IHDR", &header, sizeof header));
        TRY(writeRows(image, zImage_Width(image) * (isGrey ? 1 : 3)));
        return writeChunk("IEND", nullptr, 0);
    }

private:
    zResult writeRows(const zImage* image, z64s rowSize) {
        // The two rows take turns: for y = 3 the row goes to rows[1], and rows[0] still holds row
        // 2. PNG takes the row above the first as zeros, so rows[1] has to start out zeroed.
        Buffer<z8u> rows[2], differences;
        for (Buffer<z8u>& row : rows) TRY(row.allocate(rowSize));
        TRY(differences.allocate(1 + rowSize));
        differences[0] = filterUp;
        Packer packer(writePacked, this);
        TRY(packer.begin());
        for (z64s y = 0; y < zImage_Height(image); ++y) {
            z8u* row = rows[y % 2].data();
            const z8u* above = rows[(y + 1) % 2].data();
            copyChannels(image, y, row);
            z8u* difference = differences.data() + 1;
            // Differences wrap at 256: 3 below 250 is stored as 9, and a decoder's 250 + 9 wraps
            // back to 3.
            for (z64s i = 0; i < rowSize; ++i) difference[i] = z8u(row[i] - above[i]);
            TRY(packer.add(differences.data(), differences.size()));
        }
        return packer.finish();
    }

    static void copyChannels(const zImage* image, z64s y, z8u* row) {
        const z64s width = zImage_Width(image);
        if (zImage_PixelSize(image) == 1) {
            zMemCopy(row, zImage_Row(image, y), z64u(width));
            return;
        }
        const zRgb* pixels = static_cast<const zRgb*>(zImage_Row(image, y));
        for (z64s x = 0; x < width; ++x) {
            row[3 * x] = pixels[x].red;
            row[3 * x + 1] = pixels[x].green;
            row[3 * x + 2] = pixels[x].blue;
        }
    }

    // The packer passes the writer back as the first argument. Empty pieces make no chunk.
    static zResult writePacked(void* writer, const z8u* bytes, z64s count) {
        return count ? static_cast<PngWriter*>(writer)->writeChunk("IDAT", bytes, count) : 1;
    }

    zResult writeChunk(const char* type, const void* data, z64s size) {
        const z32u length = bigEndian(size);
        z32u check = z32u(crc32(0, reinterpret_cast<const z8u*>(type), 4));
        // zlib's crc32 starts anew when it is given a null pointer, so for IEND, which has no
        // data, the type's sum must be left as it is.
        if (size) check = z32u(crc32(check, static_cast<const z8u*>(data), uInt(size)));
        check = bigEndian(check);
        TRY(zStream_Write(file_, &length, 4));
        TRY(zStream_Write(file_, type, 4));
        TRY(zStream_Write(file_, data, z64u(size)));
        return zStream_Write(file_, &check, 4);
    }

    zFile* file_;
};

}

bool isPng(const Buffer<z8u>& file) {
    return file.size() > z64s(sizeof signature) && std::memcmp(file.data(), signature, sizeof signature) == 0;
}

zResult readPng(zImage** image, const Buffer<z8u>& file, zAlloc* allocator) {
    const int size = int(file.size());
    int width, height, channels;
    // stb_image takes the size as an int, so files beyond its range are refused.
    if (size != file.size() || !isPlausible(file)) return zFailure_BadFormat;
    // The number of channels must be known before decoding: for grey with alpha only 1 channel is
    // asked for, which drops the alpha, while 0 keeps the file's channels.
    if (!stbi_info_from_memory(file.data(), size, &width, &height, &channels)) return zFailure_BadFormat;
    const bool isGrey = channels <= 2;
    const std::unique_ptr<z8u, FreeDecoded> decoded(
        stbi_load_from_memory(file.data(), size, &width, &height, &channels, isGrey ? 1 : 0));
    if (!decoded) return zFailure_BadFormat;
    Owned<zImage> made;
    TRY(zImage_Construct(made.out(), isGrey ? typeOf<z8u>() : typeOf<zRgb>(), width, height, allocator));
    fill(made, decoded.get(), channels);
    *image = made.release();
    return 1;
}

zResult writePng(const zImage* image, zFile* file) { return PngWriter(file).write(image); }
