/*
 * Checks that a codec writes records of numbers, bytes and images to a file, reads them back and
 * turns down damaged ones. A record is a 20-byte header followed by its payload. The fixture
 * handles it from two sides: as a string of bytes to compare or corrupt, and as a stream for the
 * codec. Both sides meet in one scratch file, so the stream is closed before the bytes are looked
 * at or replaced. The fixture's codec serves for writing as well as reading, so what one step
 * leaves in it can still be there in the next.
 */
#include "Library.h"
#include "Scratch.h"

#include "Utilities/Files/RvoHuffmanCode.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

namespace {

using Values = std::vector<z32s>;
constexpr z32s highest = std::numeric_limits<z32s>::max();
constexpr z32s lowest = std::numeric_limits<z32s>::min();
constexpr z32s headerSize = 20;

class RecordTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoHuffmanCode_Construct(codec.out(), nullptr), 1); }

    // ---- the file as bytes
    std::string content() const { return scratch.read("records"); }
    // Lays out the header by hand: identifier in byte 0, byte count at 4, value count at 12, order
    // at 16, zero elsewhere. The counts go in with the machine's own byte order; identifier and
    // order keep just their low 8 bits. Nothing compares the counts with the payload, which lets a
    // test claim a size that is not there.
    static std::string record(z32s identifier, z32s byteCount, z32s count, z32s order,
                              const std::string& payload) {
        std::string bytes(headerSize, '\0');
        bytes[0] = char(identifier);
        std::memcpy(&bytes[4], &byteCount, 4);
        std::memcpy(&bytes[12], &count, 4);
        bytes[16] = char(order);
        return bytes + payload;
    }
    // Uses the payload size for both counts and 0 as the order: "first" becomes a record of 25
    // bytes whose counts are both 5.
    static std::string raw(z32s identifier, const std::string& payload) {
        return record(identifier, z32s(payload.size()), z32s(payload.size()), 0, payload);
    }
    // Filler for the bytes in front of the record area. Find skips it by itself, while Read starts
    // wherever the stream stands.
    static std::string head() { return std::string(recordAreaStart, '#'); }

    // ---- the file as a stream
    zFile* open(z32s mode) {
        // EXPECT rather than ASSERT, because gtest's ASSERT macros return without a value and do
        // not compile in a function that has to return one. The fixture keeps the stream; callers
        // only borrow the pointer until the next open or reset.
        EXPECT_EQ(zFile_Construct(file.out(), path.c_str(), mode, nullptr), 1);
        return file;
    }
    zFile* openWith(const std::string& bytes) {
        file.reset();
        scratch.write("records", bytes);
        return open(zFileMode_Read);
    }

    // ---- records of values
    void fill(const Values& values) {
        // The count has to be set before Setup, which makes room for that many values; the copy
        // below relies on this room without checking it.
        RvoHuffmanCode_SetCount(codec, z32s(values.size()));
        ASSERT_EQ(RvoHuffmanCode_Setup(codec), 1);
        std::copy(values.begin(), values.end(), itemsOf<z32s>(RvoHuffmanCode_Data(codec)).data);
    }
    std::string written(const Values& values) {
        fill(values);
        EXPECT_EQ(RvoHuffmanCode_Write(codec, open(zFileMode_Create)), 1);
        // Closes the stream first, so that everything written has reached the file when content
        // reads it.
        file.reset();
        return content();
    }
    Values values() {
        const Items<z32s> items = itemsOf<z32s>(RvoHuffmanCode_Data(codec));
        return {items.begin(), items.end()};
    }
    std::string output() {
        const Items<z8u> items = itemsOf<z8u>(RvoHuffmanCode_Output(codec));
        return {items.begin(), items.end()};
    }

    Scratch scratch;
    // Needs scratch, so it must stay declared after it. Members are destroyed in reverse order,
    // which also releases the stream before scratch.
    std::string path = scratch.path("records");
    Owned<RvoHuffmanCode> codec;
    Owned<zFile> file;
};

// A slow sine wave with random noise on top. The fixed seed gives the same values in each run.
// Even with the largest noise used here, 1e8, a value would have to lie more than 21 standard
// deviations out to overflow z32s.
Values heights(z32s count, z64f noise) {
    std::mt19937 random(7);
    std::normal_distribution<z64f> normal;
    Values values;
    for (z32s i = 0; i < count; ++i)
        values.push_back(z32s(5000 * std::sin(i * 0.01) + noise * normal(random)));
    return values;
}

// Pins down the order the writer picks as well as the bits: 1 for equal values, 2 for values that
// rise evenly by 10. Eight zeros at two bits each fill exactly 16 bits, which is why a third byte
// follows.
TEST_F(RecordTest, HasTheseBytes) {
    const struct {
        Values values;
        z32s order;
        const char* payload;
        size_t size;
    } cases[] = {
        {{0, 1, -1, 5}, 1, "\x15\x93\0", 3},
        {{5, 5, 5, 5}, 1, "\x94\0", 2},
        {{10, 20, 30, 40, 50, 60}, 2, "\xb4\0\0", 3},
        {{0, 0, 0, 0, 0, 0, 0, 0}, 1, "\0\0\0", 3}, // a full last byte is followed by an empty one
    };
    for (const auto& [values, order, payload, size] : cases) {
        std::string expected = record(0, z32s(size), z32s(values.size()), order, std::string(payload, size));
        // record leaves byte 17 at zero, but the writer stores a number there that depends on the
        // payload size, such as 2 for a size of 3.
        expected[17] = char(RvoHuffmanCode_SetCheckBit(z32u(size)));
        EXPECT_EQ(written(values), expected);
    }
    EXPECT_EQ(RvoHuffmanCode_SetCheckBit(3), 2);
    EXPECT_EQ(RvoHuffmanCode_SetCheckBit(0x80000001), 1);
}

TEST_F(RecordTest, ValuesComeBack) {
    std::vector<Values> cases{
        {1}, {highest - 1}, {lowest + 2}, {highest - 1, lowest + 2}, {1, highest, lowest}};
    for (z32s count = 2; count < 20; ++count) cases.push_back(heights(count, 300));
    for (const z64f noise : {0.0, 3.0, 300.0, 1e5, 1e8}) cases.push_back(heights(5000, noise));
    for (const Values& expected : cases) {
        written(expected);
        ASSERT_EQ(RvoHuffmanCode_Read(codec, open(zFileMode_Read)), 1);
        EXPECT_TRUE(values() == expected) << expected.size() << " from " << expected[0];
        // Reading must stop exactly behind the payload, or a record that follows would be read
        // from the wrong place.
        EXPECT_EQ(zFile_Position(file), zFile_Length(file));
    }
}

TEST_F(RecordTest, AValueWithoutACodeWordFailsTheWriteAndChangesNothing) {
    // The test above gets highest back when it follows 1. Here it follows -1, and that step is
    // 2147483648, one more than z32s can hold.
    for (const Values& tooLarge : {Values{-1, highest, 5, 6, 7, 8}, Values{lowest}}) {
        fill(tooLarge);
        EXPECT_LT(RvoHuffmanCode_Write(codec, open(zFileMode_Create)), 1);
        // A failed write must leave neither a partial record in the file nor altered values in the
        // codec.
        EXPECT_EQ(zFile_Length(file), 0);
        EXPECT_EQ(values(), tooLarge);
    }
    // The codec still holds the single value of the last list, so the write has to notice that
    // there is less data than the count claims.
    RvoHuffmanCode_SetCount(codec, 1000); // without a Setup
    EXPECT_LT(RvoHuffmanCode_Write(codec, file), 1);
}

TEST_F(RecordTest, AHeightMapKeepsItsHeader) {
    const Values expected = heights(600, 2);
    RvoHeightMapHeader header;
    header.spacing = {0.02, 0.03, 0.001};
    header.width = 30;
    header.height = 20;
    RvoHuffmanCode_SetHeightMapHeader(codec, &header);
    RvoHuffmanCode_SetIdent(codec, heightRecord);
    fill(expected);
    ASSERT_EQ(RvoHuffmanCode_WriteOmc(codec, open(zFileMode_Create)), 1);
    file.reset();
    const std::string bytes = content();

    for (const bool found : {false, true}) {
        // A fresh codec in each round, so that spacing and height can only come from the file and
        // not from the codec that wrote them.
        Owned<RvoHuffmanCode> reader;
        ASSERT_EQ(RvoHuffmanCode_Construct(reader.out(), nullptr), 1);
        ASSERT_EQ(found ? RvoHuffmanCode_Find(reader, openWith(head() + bytes), heightRecord, 1)
                        : RvoHuffmanCode_ReadOmc(reader, openWith(bytes)),
                  1);
        EXPECT_EQ(RvoHuffmanCode_HeightMapHeader(reader).spacing.y, 0.03);
        EXPECT_EQ(RvoHuffmanCode_HeightMapHeader(reader).height, 20);
        // values looks at the fixture's codec, so the reader has to take its place; the former one
        // is released at the end of the round.
        std::swap(codec, reader);
        EXPECT_TRUE(values() == expected);
    }
}

// ---- damaged records

TEST_F(RecordTest, ARecordCutOffAnywhereFails) {
    const std::string whole = written(heights(200, 20));
    for (size_t length = 0; length < whole.size(); ++length) {
        EXPECT_LT(RvoHuffmanCode_Read(codec, openWith(whole.substr(0, length))), 1) << length;
        // With less than a whole header the codec may still hold the values from writing. Once the
        // header is complete, a failed read must leave none behind.
        EXPECT_TRUE(length < headerSize || values().empty()) << length;
    }
    // Payloads that say truly how long they are, but miss their last words.
    for (z32s size = z32s(whole.size()) - headerSize - 2; size > 0; --size) {
        std::string bytes = whole.substr(0, size_t(headerSize + size));
        std::memcpy(&bytes[4], &size, 4);
        EXPECT_LT(RvoHuffmanCode_Read(codec, openWith(bytes)), 1) << size;
    }
}

TEST_F(RecordTest, HostileFieldsAreRefusedBeforeMemoryIsTaken) {
    const struct {
        z32s byteCount, count, order;
        zResult status;
    } cases[] = {
        {8, 0, 1, 0},
        {0, 8, 1, 0},
        {-1, 8, 1, 0},
        {8, lowest, 1, 0},
        {8, 33, 1, zFailure_BadFormat}, // two bits are the least for a value
        {8, highest, 1, zFailure_BadFormat},
        {9, 8, 1, zFailure_BadFormat}, // behind the end
        {highest, highest, 1, zFailure_BadFormat},
        {8, 8, 6, zFailure_BadFormat},
        {8, 8, 255, zFailure_BadFormat},
        {8, 32, 5, 1},
    };
    for (const auto& [byteCount, count, order, status] : cases)
        EXPECT_EQ(
            RvoHuffmanCode_Read(codec, openWith(record(1, byteCount, count, order, std::string(8, '\0')))),
            status)
            << byteCount << " " << count << " " << order;
    EXPECT_EQ(RvoHuffmanCode_Read(codec, openWith(record(1, 8, 1, 1, std::string(8, '\xff')))),
              zFailure_BadFormat);
    EXPECT_EQ(RvoHuffmanCode_ReadOmc(codec, openWith(record(1, 88, 8, 1, std::string(88, '\0')))), 0);
}

TEST_F(RecordTest, DamagedBytesNeverReachBeyondTheRecord) {
    const std::string whole = head() + written(heights(300, 100));
    std::mt19937 random(3);
    for (z32s i = 0; i < 500; ++i) {
        std::string bytes = whole;
        for (z32s k = 0; k < 3; ++k)
            bytes[recordAreaStart + random() % (bytes.size() - recordAreaStart)] = char(random());
        openWith(bytes);
        ASSERT_EQ(zStream_Seek(file, recordAreaStart), 1);
        const bool read = RvoHuffmanCode_Read(codec, file) == 1;
        // Either the whole record is there or nothing: a failed read must not leave part of the
        // values.
        EXPECT_EQ(z32s(values().size()), read ? RvoHuffmanCode_Count(codec) : 0);
        // The results of these three calls do not matter; they only have to return, whatever the
        // damaged sizes say.
        RvoHuffmanCode_Find(codec, file, intensityRecord, 1);
        RvoHuffmanCode_Find(codec, file, heightRecord, 1);
        RvoHuffmanCode_Check(codec, file, 0, 255);
    }
}

// ---- searching

TEST_F(RecordTest, FindsOneRecordAfterTheOther) {
    // The 80 zero bytes are four empty records of 20 bytes each, which a search has to step over.
    // With 1 as its last argument Find starts at the front of the record area, with 0 it goes on
    // from the current position, and a failed search puts that position back.
    openWith(head() + std::string(80, '\0') + raw(50, "first") + raw(51, "") + raw(50, "second") +
             raw(52, "x"));
    EXPECT_EQ(RvoHuffmanCode_Find(codec, file, 50, 1), 1);
    EXPECT_EQ(output(), "first");
    EXPECT_EQ(RvoHuffmanCode_Find(codec, file, 50, 0), 1);
    EXPECT_EQ(output(), "second");
    const z64s position = zFile_Position(file);
    EXPECT_EQ(RvoHuffmanCode_Find(codec, file, 50, 0), 0);
    EXPECT_EQ(zFile_Position(file), position);
    EXPECT_EQ(RvoHuffmanCode_Find(codec, file, 51, 1), 1);
    EXPECT_EQ(output(), "");

    EXPECT_EQ(RvoHuffmanCode_Find(codec, openWith(head()), 50, 1), 0);
    EXPECT_EQ(RvoHuffmanCode_Find(codec, openWith("short"), 50, 1), 0);
}

TEST_F(RecordTest, AScanEndsAtADamagedRecord) {
    const std::string good = raw(50, "good");
    // The next header would lie at start + 20 + byteCount. So -20 leads to the same header again,
    // without end, and -24 leads to 4 bytes in front of it. 5 is one byte more than the file still
    // has.
    for (const z32s byteCount : {-1, -20, -24, lowest, 5, highest}) {
        openWith(head() + good + record(51, byteCount, 4, 0, "last"));
        EXPECT_EQ(RvoHuffmanCode_Find(codec, file, 51, 1), 0) << byteCount;
        EXPECT_EQ(RvoHuffmanCode_Find(codec, file, 52, 1), 0) << byteCount;
        EXPECT_EQ(RvoHuffmanCode_FindIdMode(codec, file, 51, 0, 0, 1), 0) << byteCount;
        EXPECT_EQ(zFile_Position(file), recordAreaStart);
        EXPECT_EQ(RvoHuffmanCode_Check(codec, file, 50, 50), 1) << byteCount;
    }
}

TEST_F(RecordTest, CountsUpToTheEmptyRecord) {
    openWith(head() + raw(50, "a") + raw(51, "b") + raw(52, "c") + raw(0, "") + raw(53, "d"));
    // Both bounds are included, and the record with identifier 0 ends the count, so 53 is not
    // reached. In the second call 0 lies within the bounds and the empty record counts too, which
    // makes 2 with record 50.
    EXPECT_EQ(RvoHuffmanCode_Check(codec, file, 50, 56), 3);
    EXPECT_EQ(RvoHuffmanCode_Check(codec, file, 0, 50), 2);
}

TEST_F(RecordTest, FindsCalibrationsBySensor) {
    open(zFileMode_Create);
    const std::string start = head();
    ASSERT_EQ(zStream_Write(file, start.data(), start.size()), 1);
    RvoHuffmanCode_SetIdent(codec, calibrationRecord);
    RvoHuffmanCode_SetCount(codec, 5);
    const struct {
        z32s id, mode;
        const char* text;
    } sensors[] = {{70000, 3, "red__"}, {8388607, 4, "green"}, {8388608 + 5, 4, "blue_"}};
    // The ids test a number split over two header fields, as the checks further down show: 70000
    // is 273 * 256 + 112. 8388607 is 32767 * 256 + 255, the last id whose upper part fits a signed
    // 16-bit number, and the third id goes beyond it.
    for (const auto& [id, mode, text] : sensors) {
        RvoHuffmanCode_SetSensorID(codec, id);
        RvoHuffmanCode_SetSensorMode(codec, mode);
        ASSERT_EQ(RvoHuffmanCode_WriteDirect(codec, file, text), 1);
    }
    EXPECT_EQ(zFile_Length(file), recordAreaStart + 3 * 25);
    open(zFileMode_Read);
    for (const auto& [id, mode, text] : sensors) {
        EXPECT_EQ(RvoHuffmanCode_FindIdMode(codec, file, calibrationRecord, id, 0, 1), 1);
        EXPECT_EQ(output(), text);
    }
    // With 1 at the end the id decides, and the loop above finds its records although it passes
    // mode 0. With 0 the mode decides: no record has id 1, but "green" is the first with mode 4.
    EXPECT_EQ(RvoHuffmanCode_FindIdMode(codec, file, calibrationRecord, 1, 4, 1), 0);
    EXPECT_EQ(RvoHuffmanCode_FindIdMode(codec, file, calibrationRecord, 1, 4, 0), 1);
    EXPECT_EQ(RvoHuffmanCode_SensorID(codec), 8388607);

    RvoHuffmanCode_SetSensorID(codec, 70000);
    EXPECT_EQ(RvoHuffmanCode_ImageSizeX(codec), 273);
    EXPECT_EQ(RvoHuffmanCode_FrameIndex(codec), 112);

    Owned<zArrayList> list;
    ASSERT_EQ(makeList<RvoCalIndexEntry>(list), 1);
    ASSERT_EQ(RvoHuffmanCode_FillCalIndexTable(codec, file, calibrationRecord, list), 1);
    const Items<RvoCalIndexEntry> entries = itemsOf<RvoCalIndexEntry>(list.get());
    ASSERT_EQ(entries.count, 3);
    EXPECT_EQ(entries[1].sensorId, 8388607);
    // The position is that of the payload, not of the header: 25 bytes for the whole first record,
    // then the 20 of the second header.
    EXPECT_EQ(entries[1].position, recordAreaStart + 25 + 20);
    EXPECT_EQ(entries[1].byteCount, 5);
}

// ---- images

// Smooth enough for a JPEG stream to keep it.
Owned<zImage> imageOf(zType* pixelType, z64s width, z64s height, z32s slope) {
    Owned<zImage> image;
    EXPECT_EQ(zImage_Construct(image.out(), pixelType, width, height, nullptr), 1);
    z8u* const bytes = static_cast<z8u*>(zImage_Data(image));
    // Counts in bytes, not pixels, so one loop serves for all pixel types. A slope of 0 gives an
    // image of zeros to read into.
    for (z64s i = 0; i < zImage_DataSize(image); ++i) bytes[i] = z8u(i * slope / width);
    return image;
}

TEST_F(RecordTest, RawImagesComeBack) {
    const struct {
        zType* pixelType;
        z32s identifier;
    } cases[] = {{typeOf<z8u>(), 25}, {typeOf<z16u>(), 26}, {typeOf<zRgb>(), 27}};
    for (const auto& [pixelType, identifier] : cases) {
        const Owned<zImage> image = imageOf(pixelType, 7, 5, 9), other = imageOf(pixelType, 7, 5, 0);
        ASSERT_EQ(RvoHuffmanCode_WriteImage(codec, image, open(zFileMode_Create)), 1);
        EXPECT_EQ(RvoHuffmanCode_Ident(codec), identifier);
        ASSERT_EQ(RvoHuffmanCode_ReadImage(codec, other, open(zFileMode_Read)), 1);
        EXPECT_EQ(std::memcmp(zImage_Data(image), zImage_Data(other), size_t(zImage_DataSize(image))), 0);
        EXPECT_EQ(zFile_Position(file), zFile_Length(file));
        // A raw image is not resized: 7 by 5 pixels do not go into 7 by 4, and the call reports 0.
        EXPECT_EQ(RvoHuffmanCode_ReadImage(codec, imageOf(pixelType, 7, 4, 0), open(zFileMode_Read)), 0);
    }
    const Owned<zImage> image = imageOf(typeOf<z8u>(), 4, 1, 0);
    EXPECT_EQ(RvoHuffmanCode_ReadImage(codec, image, openWith(record(25, highest, 4, 0, "abcd"))), 0);
    EXPECT_LT(RvoHuffmanCode_ReadImage(codec, image, openWith(record(25, 4, 4, 0, "abc"))), 1);
    EXPECT_LT(RvoHuffmanCode_ReadImage(codec, image, openWith(record(28, highest, highest, 0, "abc"))), 1);
}

TEST_F(RecordTest, JpegImagesComeBackInTheirSize) {
    // With slope 4 and width 40 the value grows by 1 every 10 pixels and ends at 959 / 10 = 95, so
    // it never wraps around to a hard edge. JPEG loses detail, hence the tolerance of 3 below.
    // Unlike a raw image, this one gives the 1 by 1 target its own size.
    const Owned<zImage> image = imageOf(typeOf<z8u>(), 40, 24, 4), other = imageOf(typeOf<z8u>(), 1, 1, 0);
    ASSERT_EQ(RvoHuffmanCode_WriteJpg(codec, image, open(zFileMode_Create)), 1);
    ASSERT_EQ(RvoHuffmanCode_ReadImage(codec, other, open(zFileMode_Read)), 1);
    ASSERT_EQ(zImage_Width(other), 40);
    ASSERT_EQ(zImage_Height(other), 24);
    for (z64s i = 0; i < 40 * 24; ++i)
        EXPECT_NEAR(*static_cast<z8u*>(zImage_Pixel(other, i % 40, i / 40)), z8u(i * 4 / 40), 3) << i;
}

}
