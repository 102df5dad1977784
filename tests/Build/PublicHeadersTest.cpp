// A host has macros of its own.
#include "AllHeaders.h"

#define CHECK(condition) ((condition) ? 1 : 0)
#define TRY(call) ((call) == 1)

#include <gtest/gtest.h>

TEST(PublicHeaders, LeaveShortNamesToTheHost) {
    EXPECT_EQ(CHECK(2 > 1), 1);
    EXPECT_FALSE(TRY(zFailure_BadArgument));
}
