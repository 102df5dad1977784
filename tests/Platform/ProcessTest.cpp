#include "Library.h"
#include "Platform/zFile.h"
#include "Scratch.h"

#include <chrono>
#include <thread>

#if !defined(_WIN32)
#include <sys/wait.h>
#endif

namespace {

constexpr char argument[] = "proto \"col\" $(x) \\";

// This test program is also the one that is started: it then writes a file and ends.
class StartedProgram : public testing::Environment {
public:
    void SetUp() override {
        const std::vector<std::string> arguments = testing::internal::GetArgvs();
        if (arguments.size() != 3 || arguments[2] != argument) return;
        std::ofstream(arguments[1]) << "started";
        std::_Exit(0);
    }
};
testing::Environment* const startedProgram = testing::AddGlobalTestEnvironment(new StartedProgram);

}

TEST(Process, StartsAProgramWithTwoArguments) {
    const Scratch scratch;
    const std::string program = testing::internal::GetArgvs()[0], path = scratch.path("a file.txt");
    ASSERT_EQ(zProcess_Start(program.c_str(), path.c_str(), argument), 1);
    for (int i = 0; i < 6000 && scratch.read("a file.txt").empty(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(scratch.read("a file.txt"), "started");
#if !defined(_WIN32)
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child is left";
#endif
    EXPECT_LT(zProcess_Start(scratch.path("missing").c_str(), path.c_str(), argument), 0);
}

#if !defined(_WIN32)
TEST(Process, TrustsOnlyWhatNobodyElseCanChange) {
    using std::filesystem::perms;
    const Scratch scratch;
    std::filesystem::create_directory(scratch.path("open"));
    for (const char* name : {"a.exe", "writable.exe", "open/a.exe"}) scratch.write(name, "");
    std::filesystem::create_symlink(scratch.path("open/a.exe"), scratch.path("link.exe"));
    std::filesystem::permissions(scratch.path("open"), perms::all);
    std::filesystem::permissions(scratch.path("writable.exe"), perms::all);
    const std::pair<const char*, bool> programs[] = {{"a.exe", true},
                                                     {"writable.exe", false},
                                                     {"open/a.exe", false},
                                                     {"link.exe", false},
                                                     {"none", false}};
    for (const auto& [name, expected] : programs)
        EXPECT_EQ(zProcess_IsTrusted(scratch.path(name).c_str()), expected) << name;
    std::filesystem::permissions(scratch.path("open"), perms::all | perms::sticky_bit);
    EXPECT_TRUE(zProcess_IsTrusted(scratch.path("open/a.exe").c_str()));
}
#endif
