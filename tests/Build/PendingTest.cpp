#include "../../cmake/pending.h"

#include <gtest/gtest.h>

PENDING(RvoMissing_Value)

// The same stand-in, as callers with different results see it.
extern "C" double missing64f(int, double) __asm__("RvoMissing_Value");
extern "C" float missing32f(float) __asm__("RvoMissing_Value");
extern "C" std::int64_t missing64s(double, std::int64_t) __asm__("RvoMissing_Value");

TEST(Pending, ReturnsZeroOfAnyKindAndSaysItsNameOnce) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(missing64f(3, 2.5), 0.0);
    EXPECT_EQ(missing32f(2.5f), 0.0f);
    EXPECT_EQ(missing64s(2.5, 7), 0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "pending: RvoMissing_Value\n");
}
