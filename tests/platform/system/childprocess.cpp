/*
 * Starts real Unix programs through ChildProcess and checks the pipes, the exit codes and the
 * cleanup afterwards. The usual order is write, closeInput, read until nothing comes, then wait.
 * Other tests break that order, kill the child or let its time run out, and the host must neither
 * hang nor die. Several rely on /proc, so they need Linux.
 */
#include <system.h>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <thread>

using platform::ChildProcess;

namespace {

// The script runs in a real shell, where $$ is the child's own process number.
ChildProcess shell(const std::string& script, const std::filesystem::path& folder = {}) {
    return ChildProcess("/bin/sh", {"-c", script}, folder, true);
}

// Blocks until read gives 0, so a child that waits for the end of its input needs closeInput
// first.
std::string readAll(ChildProcess& child) {
    std::string all;
    char part[1000];
    while (const size_t size = child.read(part, sizeof part)) all.append(part, size);
    return all;
}

// Whether this process has a child with that number, be it alive or a zombie.
bool hasChild(const std::string& process) {
    std::ifstream status("/proc/" + process + "/status");
    for (std::string line; std::getline(status, line);) {
        // Comparing the parent as well rules out a stranger that got the same number. If the
        // process is gone the file does not open and the loop never runs.
        if (line == "PPid:\t" + std::to_string(getpid())) return true;
    }
    return false;
}

}  // namespace

TEST(ChildProcess, AnswersThroughItsPipes) {
    ChildProcess child("/bin/cat", {}, {}, true);
    // Less than the 64 KiB that a Linux pipe usually holds, so the write can finish before anybody
    // reads the echo.
    const std::string question(50'000, 'x');
    EXPECT_EQ(child.write(question.data(), question.size()), question.size());
    // cat ends only when its input does; without this readAll would wait forever.
    child.closeInput();
    EXPECT_EQ(readAll(child), question);
    EXPECT_EQ(child.wait(), 0);
}

TEST(ChildProcess, RunsInItsFolderWithItsArguments) {
    // The shell takes "sh" as $0 and the next argument as $1. Blanks, quotes and the semicolon
    // must arrive untouched.
    ChildProcess child("/bin/sh", {"-c", "pwd; echo \"$1\"; exit 7", "sh", "two words; \"quoted\""}, "/usr/lib", true);
    EXPECT_EQ(readAll(child), "/usr/lib\ntwo words; \"quoted\"\n");
    EXPECT_EQ(child.wait(), 7);
}

TEST(ChildProcess, FailsAtOnceWhenTheProgramIsMissing) {
    // The iterator's own descriptor is counted both times, so it cancels out and only a leaked
    // pipe would change the number.
    const auto descriptors = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    const auto before = descriptors();
    for (const char* program : {"/no/such/program", ""}) {
        try {
            ChildProcess child(program, {}, {}, true);
            FAIL() << "started";
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), "can't start process");
        }
    }
    EXPECT_EQ(descriptors(), before);
}

TEST(ChildProcess, InheritsNoDescriptorOfTheHost) {
    const int hostsOwn = fcntl(STDERR_FILENO, F_DUPFD, 100);  // without O_CLOEXEC, as a host's libraries open theirs
    ASSERT_GE(hostsOwn, 100);
    // The first condition proves that the folder can be read; otherwise the missing descriptor
    // would prove nothing.
    ChildProcess child = shell("[ -e /proc/$$/fd/2 ] && [ ! -e /proc/$$/fd/" + std::to_string(hostsOwn) + " ]");
    EXPECT_EQ(child.wait(), 0);
    close(hostsOwn);
}

TEST(ChildProcess, MayDieWithoutHarmToTheHost) {
    // 1 MiB is more than a pipe usually holds, so the write cannot succeed through buffering
    // alone.
    const std::string data(1 << 20, 'x');
    char answer[16];

    ChildProcess killed = shell("kill -9 $$");
    // The write must return short; an unhandled SIGPIPE would end the test program itself.
    EXPECT_LT(killed.write(data.data(), data.size()), data.size());
    EXPECT_EQ(killed.read(answer, sizeof answer), 0u);
    EXPECT_EQ(killed.wait(), -1);

    // What it leaves behind still holds its ends of the pipes.
    ChildProcess survived = shell("sleep 100 & echo $!");
    // The background sleep keeps the output pipe open for 100 seconds, so reading has to stop
    // because the shell ended, not because the pipe closed.
    const std::string left = readAll(survived);
    EXPECT_LT(survived.write(data.data(), data.size()), data.size());
    EXPECT_EQ(survived.wait(), 0);
    kill(std::stoi(left), SIGKILL);
}

TEST(ChildProcess, EndsWhenTheHostWaitsForOneThatWaitsForTheHost) {
    // wait must close the child's input, or cat would never finish.
    EXPECT_EQ(shell("cat >/dev/null; exit 3").wait(), 3);
    // Here wait must not leave a full output pipe open, or cat would block forever.
    EXPECT_NE(shell("cat /dev/zero").wait(), 0) << "nobody reads it any more";
}

TEST(ChildProcess, IsEndedWhenItsTimeIsUp) {
    const std::string data(1 << 20, 'x');
    char answer[16];
    const auto limited = [] {
        auto child = std::make_unique<ChildProcess>("/bin/sleep", std::vector<std::string>{"100"},
                                                    std::filesystem::path(), true);
        child->limitTime(std::chrono::milliseconds(20));
        return child;
    };
    // Each call would otherwise block for up to 100 seconds: the write on a full pipe, the others
    // on a silent child.
    EXPECT_LT(limited()->write(data.data(), data.size()), data.size());
    EXPECT_EQ(limited()->read(answer, sizeof answer), 0u);
    EXPECT_EQ(limited()->wait(), -1);
}

TEST(ChildProcess, LeavesNoZombieWhenNobodyWaits) {
    std::string process;
    {
        // Closing its output lets readAll return while the shell still lives, so the destructor
        // meets a running child.
        ChildProcess child = shell("echo $$; exec >&-; sleep 0.1");
        process = readAll(child);
        process.pop_back();
        ASSERT_TRUE(hasChild(process));
    }
    // The child ends only after the destructor, so its removal is polled for; the 20 seconds
    // matter only on failure.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (hasChild(process) && std::chrono::steady_clock::now() < deadline) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_FALSE(hasChild(process));
}
