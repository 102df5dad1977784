#include "MeasureMarks/RvoExifInfo.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "MeasureMarks/ExifTags.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Platform/zFile.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <utility>

namespace {

using namespace ExifTable;
constexpr z32s tagCount = std::size(tags);

// Where the values of each tag lie in the stores for numbers and for characters.
constexpr struct Places {
    z32s start[tagCount] = {};
    z32s numbers = 0, characters = 0;

    constexpr Places() {
        for (z32s i = 0; i < tagCount; ++i) {
            const bool isText = tags[i].kind == ExifKind::Text || tags[i].kind == ExifKind::Letter;
            z32s& used = isText ? characters : numbers;
            start[i] = used;
            used += tags[i].capacity + isText; // texts end with a zero
        }
    }
} places;

struct ExifItems {
    z32s counts[tagCount] = {}; // of the values that are there; 1 for a text
    z64f numbers[places.numbers] = {};
    char characters[places.characters] = {};

    z64f* numbersOf(z32s tag) { return numbers + places.start[tag]; }
    char* textOf(z32s tag) { return characters + places.start[tag]; }
};

constexpr z32s indexOf(z16u number) {
    z32s i = 0;
    while (tags[i].number != number) ++i;
    return i;
}
// Tags that mean something to us.
constexpr z32s imageWidth = indexOf(256), imageLength = indexOf(257), bitsPerSample = indexOf(258),
               compression = indexOf(259), photometric = indexOf(262), planarConfiguration = indexOf(284),
               stripOffsets = indexOf(273), samplesPerPixel = indexOf(277), rowsPerStrip = indexOf(278),
               stripByteCounts = indexOf(279), make = indexOf(271), model = indexOf(272),
               makerNote = indexOf(37500), lensMake = indexOf(42035), lensModel = indexOf(42036),
               exposureTime = indexOf(33434), fNumber = indexOf(33437), subjectDistance = indexOf(37382),
               focalLength = indexOf(37386), focalLength35 = indexOf(41989), pixelsX = indexOf(40962),
               pixelsY = indexOf(40963);
constexpr z16u exifDirectory = 34665, gpsDirectory = 34853;

// ---- directories of tags. All offsets count from the header, which says the order of bytes.

struct Entry {
    z16u tag, type;
    z32u count;
    z64s position; // of the first value in the data, 0 when it isn't there
};

class TiffData {
public:
    TiffData(const z8u* data, z64s length, z64s header)
        : data_(data),
          length_(length),
          header_(header),
          isLittleEndian_(data[header] == 0x49 && data[header + 1] == 0x49) {}

    bool isLittleEndian() const { return isLittleEndian_; }
    const z8u* at(z64s position) const { return data_ + position; }
    bool has(z64s position, z64s size) const { return position > 0 && position <= length_ - size; }

    z16u word(z64s position) const {
        const z8u* p = data_ + position;
        return z16u(isLittleEndian_ ? p[0] | p[1] << 8 : p[0] << 8 | p[1]);
    }
    z32u longWord(z64s position) const {
        const z32u first = word(position), second = word(position + 2);
        return isLittleEndian_ ? first | second << 16 : first << 16 | second;
    }

    // Calls visit(entry) for each tag of the directory that the offset at `pointer` leads to.
    template <class Visit> bool walk(z64s pointer, Visit&& visit) const {
        if (!has(pointer, 4)) return false;
        const z64s start = header_ + longWord(pointer);
        if (!has(start, 2)) return false;
        const z64s count = word(start);
        if (!has(start, 12 * count + 6)) return false;
        for (z64s i = 0; i < count; ++i) visit(entryAt(start + 2 + 12 * i));
        return true;
    }

    // Value `i` of an entry. False when it has another type, or lies outside the data.
    bool whole(const Entry& entry, z64s i, z64f& value) const {
        const z64s size = sizeOf(entry.type), position = entry.position + i * size;
        if (size > 4 || !has(position, size)) return false;
        value = size == 1 ? data_[position] : size == 2 ? word(position) : longWord(position);
        return true;
    }
    bool real(const Entry& entry, z64s i, z64f& value) const {
        const z64s position = entry.position + i * 8;
        if (!(rational >> std::min<z32u>(entry.type, 31) & 1) || !has(position, 8)) return false;
        const z32u numerator = longWord(position), denominator = longWord(position + 4);
        if (denominator == 0) return false;
        value = entry.type == SignedRational ? z64f(z32s(numerator)) / z32s(denominator)
                                             : z64f(numerator) / denominator;
        return true;
    }

private:
    static z64s sizeOf(z16u type) {
        constexpr z8u sizes[] = {4, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
        return type < std::size(sizes) ? sizes[type] : 4;
    }
    Entry entryAt(z64s position) const {
        Entry entry{word(position), word(position + 2), longWord(position + 4), position + 8};
        if (sizeOf(entry.type) * z64s(entry.count) > 4) entry.position = header_ + longWord(position + 8);
        return entry;
    }

    const z8u* data_;
    z64s length_;
    z64s header_;
    bool isLittleEndian_;
};

// ---- storing values

bool storeText(const TiffData& data, const Entry& entry, char* text, z32s capacity) {
    if (!data.has(entry.position, entry.count)) return false;
    const char* characters = reinterpret_cast<const char*>(data.at(entry.position));
    z64s length = std::min<z64s>(entry.count, capacity);
    if (entry.type == Ascii)
        length = std::min<z64s>(std::find(characters, characters + length, '\0') - characters, capacity - 1);
    std::fill(std::copy_n(characters, length, text), text + capacity, '\0');
    return true;
}

// Returns the number of values that are kept.
z32s storeValues(const TiffData& data, const Entry& entry, const ExifTag& tag, z64f* values) {
    const z32s count = z32s(std::min<z64s>(entry.count - z64s(tag.first), tag.capacity));
    std::fill_n(values, tag.capacity, 0.0);
    z64f value = 0;
    if (tag.least == tag.most) // all of them or none
        for (z32s i = 0; i < tag.most; ++i)
            if (!data.real(entry, i, value) && !data.whole(entry, i, value)) return 0;
    for (z32s i = 0; i < count; ++i) {
        switch (tag.kind) {
        case ExifKind::Whole16:
            if (data.whole(entry, tag.first + i, value))
                values[i] = z16s(z32u(value));
            else if (i == 0)
                return 0;
            break;
        case ExifKind::Whole32:
            if (!data.whole(entry, i, value)) return 0;
            values[i] = z32s(z32u(value));
            break;
        case ExifKind::Gain:
            data.real(entry, i, values[i]);
            break;
        default:
            if (!data.real(entry, tag.first + i, value)) return i == 0 ? 0 : count;
            if (tag.kind == ExifKind::ExposureTime) value = z32f(std::exp2(-value));
            if (tag.kind == ExifKind::Aperture) value = z32f(std::exp2(value / 2));
            values[i] = value;
        }
    }
    return count;
}

void store(const TiffData& data, const Entry& entry, ExifItems& items) {
    for (z32s i = 0; i < tagCount; ++i) {
        const ExifTag& tag = tags[i];
        if (tag.number != entry.tag || !(tag.types >> std::min<z32u>(entry.type, 31) & 1)) continue;
        if (entry.count < z32u(tag.least) || entry.count > z32u(tag.most)) continue;
        if (tag.kind == ExifKind::Text || tag.kind == ExifKind::Letter) {
            if (storeText(data, entry, items.textOf(i), tag.capacity)) items.counts[i] = 1;
        } else if (const z32s count = storeValues(data, entry, tag, items.numbersOf(i)))
            items.counts[i] = count;
    }
}

// Reads the directories behind the header. False when one of them doesn't fit into the data.
bool readDirectories(const TiffData& data, z64s header, ExifItems& items) {
    z64s exif = 0, gps = 0; // where the pointers to them are
    const auto visit = [&](const Entry& entry) {
        if (entry.tag == exifDirectory)
            exif = entry.position;
        else if (entry.tag == gpsDirectory)
            gps = entry.position;
        else
            store(data, entry, items);
    };
    if (!data.walk(header + 4, visit)) return false;
    for (const z64s* pointer : {&exif, &gps}) {
        if (!data.has(*pointer, 4) || !data.has(header + data.longWord(*pointer), 4)) continue;
        if (!data.walk(*pointer, visit)) return false;
    }
    return true;
}

RvoJpgInfo infoOf(ExifItems& items) {
    RvoJpgInfo info{};
    const auto take = [&](z32s tag, z64f& field, z32u flag) {
        if (items.counts[tag] == 0) return;
        field = *items.numbersOf(tag);
        info.flags |= flag;
    };
    take(focalLength, info.focalLength, RvoJpgInfo_FocalLength);
    take(exposureTime, info.exposure, RvoJpgInfo_Exposure);
    take(fNumber, info.aperture, RvoJpgInfo_Aperture);
    take(subjectDistance, info.distance, RvoJpgInfo_Distance);

    const auto longerSide = [&](z32s width, z32s height) {
        if (items.counts[width] == 0 || items.counts[height] == 0) return 0.0;
        return std::max(*items.numbersOf(width), *items.numbersOf(height));
    };
    z64f size = longerSide(imageWidth, imageLength);
    if (size == 0) size = longerSide(pixelsX, pixelsY);
    const z64f equivalent = *items.numbersOf(focalLength35);
    if (size >= 1 && items.counts[focalLength] && equivalent > 0) { // of a picture 35 mm wide
        info.pixelSize = 35.0 * info.focalLength / equivalent / size;
        info.flags |= RvoJpgInfo_PixelSize;
    }

    info.flags |= RvoJpgInfo_Camera;
    if (items.counts[make] && items.counts[model]) {
        zStrPrintf(info.camera, sizeof info.camera, "%s %s", items.textOf(make), items.textOf(model));
        return info;
    }
    for (const z32s tag : {make, model, makerNote, lensMake, lensModel})
        if (items.counts[tag]) {
            zStrCopy(info.camera, sizeof info.camera, items.textOf(tag));
            return info;
        }
    info.flags &= ~RvoJpgInfo_Camera;
    return info;
}

}

struct RvoExifInfo : zObject {
    ExifItems items;
    RvoJpgInfo info{};
    Buffer<z8u> file; // a TIFF file's pixels, which the surface data refers to
};
DEFINE_CLASS(RvoExifInfo)

namespace {

// ---- TIFF files

// Exchanges the bytes of 16-bit samples.
void swapBytes(z8u* samples, z64s count) {
    for (z64s i = 0; i < count; ++i) std::swap(samples[2 * i], samples[2 * i + 1]);
}

// Strips that lie one behind the other are one. Most programs write some for each picture.
void joinStrips(const TiffData& data, ExifItems& items) {
    Entry offsets = {}, sizes = {};
    data.walk(4, [&](const Entry& entry) {
        if (entry.tag == tags[stripOffsets].number) offsets = entry;
        if (entry.tag == tags[stripByteCounts].number) sizes = entry;
    });
    if (offsets.count < 2 || sizes.count != offsets.count) return;
    z64f first = 0, total = 0;
    for (z64s i = 0; i < offsets.count; ++i) {
        z64f offset, size;
        if (!data.whole(offsets, i, offset) || !data.whole(sizes, i, size)) return;
        if (i == 0) first = offset;
        if (offset != first + total) return;
        total += size;
    }
    *items.numbersOf(stripOffsets) = first;
    *items.numbersOf(stripByteCounts) = total;
    items.counts[stripOffsets] = items.counts[stripByteCounts] = 1;
    items.counts[rowsPerStrip] = 0;
}

struct Strip {
    z64s width, height, offset, size;
    z32s bits;    // of a pixel
    z32s samples; // of a pixel
    z32u format;
};

// The one strip that holds the whole picture. False when there are more, when it is compressed or cut off,
// and for pixels that are neither grey nor red, green and blue in turn.
bool findStrip(ExifItems& items, z64s fileLength, bool mosaic, Strip& strip) {
    const auto number = [&](z32s tag) { return z64s(*items.numbersOf(tag)); };
    const auto unsignedNumber = [&](z32s tag) { return z64s(z32u(number(tag))); };
    if (!items.counts[stripOffsets] || !items.counts[stripByteCounts]) return false;
    strip = {number(imageWidth),
             number(imageLength),
             unsignedNumber(stripOffsets),
             unsignedNumber(stripByteCounts),
             16,
             1,
             mosaic ? 17u : 5u};
    if (strip.width < 1 || strip.height < 1 || strip.offset + strip.size > fileLength) return false;
    if (items.counts[rowsPerStrip] && unsignedNumber(rowsPerStrip) < strip.height) return false;

    if (items.counts[samplesPerPixel]) strip.samples = z32s(number(samplesPerPixel));
    z64s bits = number(bitsPerSample);
    if (bits != 8 && bits != 10 && bits != 12 && bits != 14 && bits != 16) {
        bits = strip.size * 8 / strip.height / strip.width / std::max(strip.samples, 1);
        *items.numbersOf(bitsPerSample) = z64f(bits);
    }
    if (bits > 16) return false;
    if (const z64s colours = number(photometric); colours >= 3 && colours <= 9) return false; // palettes, ...
    if (strip.samples == 3 && number(planarConfiguration) == 2) return false;
    const bool packed = number(compression) == 32773;
    if (strip.samples == 3) {
        strip.bits = bits == 8 ? 24 : 48;
        strip.format = bits == 8 ? 7 : 11;
    } else if (strip.samples != 1)
        return false;
    else if (bits == 8) {
        strip.bits = 8;
        strip.format = mosaic ? 2 : 1;
    } else if (packed && (bits == 10 || bits == 12)) {
        strip.bits = z32s(bits);
        strip.format = (bits == 10 ? 13 : 14) + 2 * mosaic;
    }
    // Cameras mark raw frames as compressed. Really compressed strips have another length than the pixels.
    constexpr z32u firstPacked = 13;
    const bool isMarked = items.counts[compression] && number(compression) != 1;
    const z64s rowSize =
        (strip.width * strip.bits + 7) / 8; // each row of packed samples begins with a new byte
    if (rowSize > strip.size / strip.height) return false;
    return !isMarked || strip.format >= firstPacked || strip.size == strip.height * rowSize;
}

zResult loadTiff(RvoExifInfo* exif, const char* path, RVOElementSurfaceData* surface) {
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), path, zFileMode_Read, nullptr));
    const z64s length = zFile_Length(file);
    TRY(exif->file.allocate(length));
    z8u* bytes = exif->file.data();
    TRY(zStream_Read(file, bytes, z64u(length)));
    if (length < 8 || (std::memcmp(bytes, "II*\0", 4) != 0 && std::memcmp(bytes, "MM\0*", 4) != 0)) return 0;

    const TiffData data(bytes, length, 0);
    if (readDirectories(data, 0, exif->items)) exif->info = infoOf(exif->items);
    joinStrips(data, exif->items);

    RvoSensorConfig* config = surface ? RVOElementSurfaceData_RvoSensorConfig(surface) : nullptr;
    const z32s colourFilter = config ? RvoSensorConfig_CameraMode(config, 0) : 3;
    Strip strip;
    const bool supported = findStrip(exif->items, length, colourFilter != 0, strip);
    TRY(RvoExifInfo_DisplayItems(exif));
    if (!supported || !surface) return supported;

    std::memmove(bytes, bytes + strip.offset, z64u(strip.size));
    if (!data.isLittleEndian() && strip.bits % 16 == 0) swapBytes(bytes, strip.size / 2);
    return RVOElementSurfaceData_SetCameraImageBuffer(surface, bytes, z32u(strip.width), z32u(strip.height),
                                                      strip.format, z32u(colourFilter), 0, 0, 0);
}

}

zResult RvoExifInfo_Construct(RvoExifInfo** exif, zAlloc* allocator) { return construct(exif, allocator); }

zResult RvoExifInfo_Load(RvoExifInfo* exif, const char* path) {
    CHECK(exif);
    TRY(RvoExifInfo_ReadInfo(exif, nullptr, 0));
    Owned<zFile> file;
    TRY(zFile_Construct(file.out(), path, zFileMode_Read, nullptr));
    z8u start[8] = {};
    do TRY(zStream_Read(file, start, 1));
    while (start[0] != 0xFF);
    // Behind FF D8 come segments of applications. Each begins with FF, its kind and its length.
    for (z64s position = zFile_Position(file) + 1; position + 10 <= zFile_Length(file);) {
        TRY(zStream_Seek(file, position));
        TRY(zStream_Read(file, start, sizeof start));
        if (start[0] != 0xFF || start[1] < 0xE0 || start[1] > 0xEF) break;
        const z64s length = start[2] << 8 | start[3];
        if (std::memcmp(start + 4, "Exif", 4) == 0) {
            Buffer<z8u> segment;
            TRY(segment.allocate(length));
            TRY(zStream_Seek(file, position + 2));
            TRY(zStream_Read(file, segment.data(), z64u(length)));
            return RvoExifInfo_ReadInfo(exif, segment.data(), z32s(length));
        }
        position += 2 + length;
    }
    return 1;
}

zResult RvoExifInfo_ReadInfo(RvoExifInfo* exif, const z8u* segment, z32s length) {
    CHECK(exif);
    exif->items = {};
    exif->info = {};
    if (!segment || length <= 20) return 1;
    constexpr z64s header = 8; // behind the length, "Exif" and two zeros
    if (readDirectories(TiffData(segment, length, header), header, exif->items))
        exif->info = infoOf(exif->items);
    return 1;
}

zResult RvoExifInfo_LoadTiffFile(RvoExifInfo* exif, const char* path, RVOElementSurfaceData* surface) {
    CHECK(exif);
    exif->items = {};
    exif->info = {};
    return loadTiff(exif, path, surface);
}

DEFINE_GETTER(RvoExifInfo, JpgInfo, RvoJpgInfo, info);

zResult RvoExifInfo_DisplayItems(RvoExifInfo* exif) {
    CHECK(exif);
    ExifItems& items = exif->items;
    for (z32s i = 0; i < tagCount; ++i) {
        const ExifTag& tag = tags[i];
        if (tag.kind == ExifKind::LineFeed) TRY(zConsole_Printf("\n"));
        if (items.counts[i] == 0 || tag.kind == ExifKind::Letter) continue;
        TRY(zConsole_Printf("%s", tag.label));
        if (i > 0 && tags[i - 1].kind == ExifKind::Letter) TRY(zConsole_Printf("\t%s", items.textOf(i - 1)));
        if (tag.kind == ExifKind::Text)
            TRY(zConsole_Printf("\t%s", items.textOf(i)));
        else
            for (z32s k = 0; k < items.counts[i]; ++k) {
                const z64f value = items.numbersOf(i)[k];
                if (tag.kind == ExifKind::Whole16 || tag.kind == ExifKind::Whole32)
                    TRY(zConsole_Printf("\t%d", z32s(value)));
                else
                    TRY(zConsole_Printf("\t%f", value));
            }
        TRY(zConsole_Printf("\n"));
    }
    return 1;
}
