#include "Library.h"

#include "Utilities/Files/RvoDateTime.h"

#include <ctime>

namespace {

TEST(DateTime, TextsAreTheLocalClocks) {
    const std::time_t seconds = 1714986123; // in May 2024, with one digit in some parts
    const std::tm* local = std::localtime(&seconds);
    const std::pair<const char*, decltype(&RvoGeomCommon_DateTime)> formats[] = {
        {"%H:%M:%S", RvoGeomCommon_Time},
        {"%Y.%m.%d  %H:%M:%S", RvoGeomCommon_DateTime},
        {"%Y%m%d_%H%M%S", RvoGeomCommon_DateTimeCode}};
    for (const auto& [format, print] : formats) {
        char expected[64], text[64];
        std::strftime(expected, sizeof expected, format, local);
        EXPECT_EQ(print(text, sizeof text, seconds * 1000000LL + 999999), 1);
        EXPECT_STREQ(text, expected);
    }
    char now[64];
    EXPECT_EQ(RvoGeomCommon_DateTimeNow(now, sizeof now), 1);
    EXPECT_EQ(zStrLength(now), 19);
    EXPECT_EQ(now[10], ' ');
}

}
