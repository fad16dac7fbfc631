#include "Classes/Files/Process.h"
#include "Tests/Base/Files/InTempFolder.h"
#include "Tests/Support/WaitUntil.h"

#include <csignal>
#include <unistd.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

namespace {

std::shared_ptr<Process> StartShell(const String& script) {
    return CreateProcess(FindExecutable("sh"), std::vector<String>{"-c", script});
}

} // namespace

TEST(Processes, WaitSurvivesAMegabyteOnBothOutputs) {
    const auto process = StartShell("head -c 1048576 /dev/zero; head -c 1048576 /dev/zero >&2; exit 3");
    EXPECT_EQ(process->Wait(), 3);
    EXPECT_EQ(process->outputStream->GetSize(), 1048576u);
    EXPECT_EQ(process->errorStream->GetSize(), 1048576u);
    EXPECT_EQ(process->Wait(), 0);
    EXPECT_EQ(StartShell("kill -9 $$")->Wait(), 137);
}

TEST(Processes, TalkWithoutBlockingEachOther) {
    const auto process = CreateProcess("/bin/cat");
    EXPECT_TRUE(process->outputStream->Eof());
    process->inputStream->WriteLine("héllo");
    ASSERT_TRUE(WaitUntil([&] { return !process->outputStream->Eof(); }));
    EXPECT_EQ(process->outputStream->ReadLine(), "héllo");
    EXPECT_THAT([&] { process->outputStream->WriteByte(0); }, Raises("Stream does not have write permission."));

    const std::string large(1 << 20, 'x');
    EXPECT_EQ(process->inputStream->Write(large.data(), large.size()), large.size());
    EXPECT_EQ(process->Wait(), 0);
    EXPECT_EQ(process->outputStream->GetRemaining(), large.size());
}

TEST(Processes, EndCleanlyFromEitherSide) {
    EXPECT_EQ(CreateProcess("/no/such/program"), nullptr);

    const auto gone = StartShell("exit 5");
    ASSERT_TRUE(WaitUntil([&] { return gone->Finished(); }));
    EXPECT_EQ(gone->inputStream->Write("x", 1), 0u);
    EXPECT_EQ(gone->Close(), 5);

    const auto running = CreateProcess("/bin/sleep", "1000");
    const int id = running->GetHandle();
    EXPECT_FALSE(running->Finished());
    EXPECT_EQ(getsid(id), id) << "it could ask for a password on our terminal";
    EXPECT_EQ(running->Close(), 0);
    EXPECT_NE(kill(id, 0), 0);
}

TEST(Processes, ArgumentsAreSplitButNeverExpanded) {
    const auto process = CreateProcess("/usr/bin/printf", R"([%s]  "a ü" "" b"c d" \"e $HOME;*)");
    process->Wait();
    EXPECT_EQ(process->outputStream->ReadLine(), R"([a ü][][bc d]["e][$HOME;*])");
}
