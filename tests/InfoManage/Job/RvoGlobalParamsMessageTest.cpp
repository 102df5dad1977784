#include "Library.h"

#include "InfoManage/Job/RvoGlobalParams.h"

namespace {

class MessageTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1); }

    Owned<RvoGlobalParams> params;
};

TEST_F(MessageTest, TheLastOneStaysUntilItIsReset) {
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 0);
    RvoGlobalParams_SetErrorMessage(params, 7, "%s", std::string(300, 'x').c_str());
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 7);
    EXPECT_EQ(RvoGlobalParams_ErrorMessage(params),
              "[ Customer Specific Task ]   " + std::string(255 - 29, 'x'));

    EXPECT_EQ(RvoGlobalParams_SetErrorMessage(params, 3, "At least %d planes", 3), 1);
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 3);
    EXPECT_STREQ(RvoGlobalParams_ErrorMessage(params), "[ Customer Specific Task ]   At least 3 planes");

    EXPECT_EQ(RvoGlobalParams_ResetErrorMessage(params), 1);
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 0);
    EXPECT_STREQ(RvoGlobalParams_ErrorMessage(params), "");
}

#if !defined(_WIN32) // there such a value is left out
TEST_F(MessageTest, ValuesThatCannotBeFormattedLeaveTheFormat) {
    EXPECT_EQ(RvoGlobalParams_SetErrorMessage(params, 2, "File %ls", L"\x20ac"), 1); // not in the C locale
    EXPECT_STREQ(RvoGlobalParams_ErrorMessage(params), "[ Customer Specific Task ]   File %ls");
}
#endif

TEST_F(MessageTest, IsPrintedInDebugMode) {
    testing::internal::CaptureStdout();
    RvoGlobalParams_SetErrorMessage(params, 1, "quiet");
    RvoGlobalParams_SetUseDebugMode(params, 13, 0);
    RvoGlobalParams_SetErrorMessage(params, 1, "100 %%");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[ Customer Specific Task ]   100 %\n");
}

}
