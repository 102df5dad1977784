#include "Library.h"
#include "Platform/zThread.h"

#include <ctime>
#include <set>

TEST(DateTime, NeverRepeats) {
    const std::time_t before = std::time(nullptr);
    const z64s start = zDateTime_Now();
    EXPECT_GE(start / 1'000'000, before);
    EXPECT_LE(start / 1'000'000, std::time(nullptr) + 1); // that clock may be a moment behind
    std::set<z64s> seen;
    for (int i = 0; i < 100'000; ++i) seen.insert(zDateTime_Now());
    EXPECT_EQ(seen.size(), 100'000u);
    EXPECT_LT(*seen.rbegin() - start, 10'000'000);
}

#if !defined(_WIN32)
TEST(DateTime, HasLocalParts) {
    setenv("TZ", "XST-5:30", 1); // ahead of UTC
    tzset();
    z32s year, month, day, dayOfWeek, hour, minute, second, microsecond, utcOffset;
    // 2024-02-29 20:00:01.000002 UTC
    EXPECT_EQ(zDateTime_LocalParts(1'709'236'801'000'002, &year, &month, &day, &dayOfWeek, &hour, &minute,
                                   &second, &microsecond, &utcOffset),
              1);
    EXPECT_EQ((std::array{year, month, day, dayOfWeek}), (std::array{2024, 3, 1, 5}));
    EXPECT_EQ((std::array{hour, minute, second, microsecond, utcOffset}), (std::array{1, 30, 1, 2, 330}));
    unsetenv("TZ");
    tzset();
}
#endif

TEST(Random, FillsItsRange) {
    z32s lowest = zRandom_Max, highest = 0;
    z64f sum = 0;
    constexpr int count = 200'000;
    for (int i = 0; i < count; ++i) {
        const z32s number = zRandom();
        lowest = std::min(lowest, number);
        highest = std::max(highest, number);
        sum += number;
    }
    EXPECT_GE(lowest, 0);
    EXPECT_LT(lowest, 100);
    EXPECT_LE(highest, 32767);
    EXPECT_GT(highest, 32667);
    EXPECT_NEAR(sum / count, 16383.5, 150);
}
