#include "Utilities/Files/TextTokens.cpp"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <string>

namespace {

TEST(TextTokens, ReadsTheNearestNumber) {
    for (const char* token : {"0.1",
                              "-0.000000",
                              "123456.789012",
                              ".5",
                              "5.",
                              "+3.25",
                              "1e5",
                              "-2.5E-3",
                              "1.2.3",
                              "12abc",
                              "0.30000000000000004",
                              "9007199254740993",
                              "123456789012345678901234567890",
                              "4.35",
                              "0.000001",
                              "999999999999999",
                              "99999999999999.9",
                              "1e-400",
                              "",
                              "-",
                              ".",
                              "x"}) {
        const z64f expected = std::strtod(token, nullptr), value = toNumber(token);
        EXPECT_EQ(value, expected) << token;
        EXPECT_EQ(std::signbit(value), std::signbit(expected)) << token;
    }
    z32u random = 1;
    for (z32s i = 0; i < 20000; ++i) {
        random = random * 1664525 + 1013904223;
        const std::string token =
            std::to_string(z32s(random) / 7) + '.' + std::to_string(random >> 7).substr(0, 1 + i % 8);
        ASSERT_EQ(toNumber(token), std::strtod(token.c_str(), nullptr)) << token;
    }
}

TEST(TextTokens, ReadsWholeNumbers) {
    const struct {
        const char* token;
        z32s value;
    } cases[] = {{"0", 0},
                 {"007", 7},
                 {"123456789", 123456789},
                 {"1234567890", 1234567890},
                 {"-12", -12},
                 {"+12", 12},
                 {"12.9", 12},
                 {"12x", 12},
                 {"x", 0},
                 {"", 0},
                 {"-", 0},
                 {"2147483648", 0x7FFFFFFF},
                 {"-99999999999", -0x7FFFFFFF}};
    for (const auto& [token, value] : cases) EXPECT_EQ(toInteger(token), value) << token;
}

TEST(TextTokens, JoinsLines) {
    const std::string_view given = "f 1 \\\n2 3\nv \\x \\\r\n4 \\";
    Buffer<char> storage;
    ASSERT_EQ(storage.allocate(z64s(given.size()) + 1), 1);
    std::copy(given.begin(), given.end(), storage.begin());
    std::string_view text(storage.data(), given.size());
    joinLines(storage, &text);
    EXPECT_EQ(text, "f 1 2 3\nv \\x 4 \\");
}

}
