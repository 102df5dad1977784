#include "Library.h"

#include "Utilities/Files/ValueCode.h"

#include <algorithm>
#include <string>

namespace {

// The code word as text, from a packed value at some bit of the first byte.
std::string wordOf(z32s value, z16s start, z32s& end) {
    z8u bytes[12] = {};
    z32u extension = 0;
    z16s wordLength = 0, extensionLength = 0, bit = start;
    const z32u word = RvoHuffmanCode_EncodeValue(value, &extension, &wordLength, &extensionLength);
    const z32s byte = RvoHuffmanCode_PackBits(bytes, 0, &bit, word, extension, wordLength, extensionLength);
    end = 8 * byte + bit;
    std::string text;
    for (z32s i = start; i < end; ++i) text += bytes[i / 8] >> (7 - i % 8) & 1 ? '1' : '0';
    return text;
}

TEST(ValueCodeTest, HasTheseWords) {
    const struct {
        z32s value;
        const char* word;
    } cases[] = {
        {0, "00"},
        {1, "0101"},
        {-1, "0100"},
        {-2, "01100"},
        {5, "100101"},
        {-6, "100010"},
        {10, "1011010"},
        {-31, "11001111"},
        {40, "1110101000"},
        {-1000, "111111100111101000"},
        {131072, "1111111111111110100000000000000000"},
        {67108863, "11111111111111111111111011111111111111111111111111"},
        {-2147483646, "111111111111111111111111111100111111111111111111111111111110"},
        {2147483647, ""},
        {-2147483647 - 1, ""},
    };
    for (const auto& [value, word] : cases)
        for (z16s start = 0; start < 8; ++start) {
            z32s end = 0;
            EXPECT_EQ(wordOf(value, start, end), word) << value;
        }
}

TEST(ValueCodeTest, ReadsEveryWordAtEveryBitAndNothingBehindIt) {
    for (z32s power = 0; power < 31; ++power)
        for (const z32s value : {(1 << power) - 1, 1 << power, -(1 << power), 1 - (1 << power)})
            for (z16s start = 0; start < 8; ++start) {
                z8u bytes[12] = {};
                z32u extension = 0;
                z16s wordLength = 0, extensionLength = 0, bit = start;
                const z32u word =
                    RvoHuffmanCode_EncodeValue(value, &extension, &wordLength, &extensionLength);
                const z32s end = 8 * RvoHuffmanCode_PackBits(bytes, 0, &bit, word, extension, wordLength,
                                                             extensionLength) +
                                 bit;
                const std::string exact(reinterpret_cast<char*>(bytes), size_t(end + 7) / 8);
                z32s byte = 0;
                bit = start;
                ASSERT_EQ(RvoHuffmanCode_DecodeValue(reinterpret_cast<const z8u*>(exact.data()), &byte, &bit),
                          value);
                EXPECT_EQ(8 * byte + bit, end) << value;
                EXPECT_EQ(RvoHuffmanCode_ValueCodeLength(value), std::min(end - start, 50)) << value;
            }
    EXPECT_EQ(RvoHuffmanCode_ValueCodeLength(1 << 30), 50);
    EXPECT_EQ(RvoHuffmanCode_ValueCodeLength(-2147483647 - 1), 50);
}

TEST(ValueCodeTest, RefusesWhatIsNoWord) {
    const z8u ones[12] = {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255};
    z32s byte = 0;
    z16s bit = 8;
    EXPECT_EQ(RvoHuffmanCode_DecodeValue(ones, &byte, &bit), -67108864);
    EXPECT_EQ(8 * byte + bit, 8);
    bit = 0;
    EXPECT_EQ(RvoHuffmanCode_DecodeValue(ones, &byte, &bit), -67108864);
}

TEST(ValueCodeTest, IntegratesAMapAlongASerpentine) {
    z32s map[] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
    RvoHuffmanCode_GetDifferenceMap(map, 3, 3, 1);
    const z32s once[] = {1, 2, 3, 6, 5, 4, 7, 8, 9};
    for (z32s i = 0; i < 9; ++i) EXPECT_EQ(map[i], once[i]) << i;
    RvoHuffmanCode_GetDifferenceMap(map, 3, 3, 0);
    EXPECT_EQ(map[3], 6);
    RvoHuffmanCode_GetDifferenceMap(map, 3, 1, 3);
    const z32s thrice[] = {1, 5, 15};
    for (z32s i = 0; i < 3; ++i) EXPECT_EQ(map[i], thrice[i]) << i;
}

}
