#include "Library.h"

#include "InfoManage/Job/RvoGlobalParams.x.h"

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

// Each may be about another value. Neither a notice nor a lack of room hides one.
TEST_F(MessageTest, ThoseOfARunStandTogether) {
    const std::string long1 = "\"Face\" " + std::string(150, 'x') + " 12.5 mm.",
                      long2 = "\"Rim\" " + std::string(150, 'y') + ".";
    using Messages = std::vector<std::pair<z32s, std::string>>;
    const struct {
        Messages messages;
        z32s kind;
        std::string text;
    } cases[] = {
        {{{1, "Saved."}, {2, "\"A\" is off."}, {1, "Saved."}}, 2, "\"A\" is off."},
        {{{2, "\"A\" is off."}, {2, "\"B\" is off."}, {2, "\"A\" is off."}},
         2,
         "\"A\" is off. \"B\" is off."},
        {{{2, "\"A\" is off."}, {3, "Error: no mesh."}, {2, "Late."}},
         3,
         "Error: no mesh. \"A\" is off. Late."},
        {{{2, long1}, {2, long2}, {2, long2}}, 2, long1 + " \"Rim\" has remarks, too."},
        {{{2, std::string(195, 'x') + " 12.5 mm."}, {2, "No name " + long2.substr(6)}},
         2,
         std::string(195, 'x') + " ... There are more remarks."},
    };
    for (const auto& [messages, kind, text] : cases) {
        RvoGlobalParams_ResetErrorMessage(params);
        {
            const JoinedMessages joined(params), within(params);
            for (const auto& [each, said] : messages)
                RvoGlobalParams_SetErrorMessage(params, each, "%s", said.c_str());
        }
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), kind);
        EXPECT_EQ(RvoGlobalParams_ErrorMessage(params), "[ Customer Specific Task ]   " + text);
    }
    RvoGlobalParams_SetErrorMessage(params, 2, "Next.");
    EXPECT_STREQ(RvoGlobalParams_ErrorMessage(params), "[ Customer Specific Task ]   Next.");

    params->message.AfterRun = params->message.Count;
    RvoGlobalParams_SetErrorMessage(params, 1, "Saved.");
    const JoinedMessages joined(params); // of one tool that is called again
    RvoGlobalParams_SetErrorMessage(params, 2, "Last.");
    EXPECT_STREQ(RvoGlobalParams_ErrorMessage(params), "[ Customer Specific Task ]   Next. Last.");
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
