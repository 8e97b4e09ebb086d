/*
 * Checks the platform layer against the running system: conversion between UTF-8 and UTF-16,
 * lookup of program files, file locks, shared libraries, warnings, display memory and X windows.
 * The tests use real files, a forked process and real connections to a display. Those for windows
 * are skipped where there is no display. The last one starts a server of its own and ends it while
 * threads still ask it for a window.
 */
#include "platform/xserver.h"
#include "scratch.h"
#include "system/display.h"

#include <system.h>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <thread>

namespace fs = std::filesystem;

TEST(SystemText, SurvivesWhatIsNoValidText) {
    const struct {
        std::u16string wide;
        std::string narrow;
        std::u16string back;
    } cases[] = {
        {u"Žluťoučký \U0001F40E", "Žluťoučký \U0001F40E", u"Žluťoučký \U0001F40E"},
        {{u'a', 0xD83D}, "a\uFFFD", u"a\uFFFD"},          // half a character at the end
        {{0xDC0E, u'a', u'b'}, "\uFFFDab", u"\uFFFDab"},  // the second half alone
        {{0xD83D, u'a', u'b'}, "\uFFFDab", u"\uFFFDab"},  // the first half alone
    };
    // The way back starts from narrow, not from wide. For broken input the two ends differ, since
    // a replacement character stays one: a lone 0xD83D becomes U+FFFD and never turns into half a
    // character again.
    for (const auto& [wide, narrow, back] : cases) {
        EXPECT_EQ(platform::toUtf8(wide), narrow);
        EXPECT_EQ(platform::toUtf16(narrow), back);
    }
    // The byte 0xFF occurs nowhere in UTF-8, so it alone is replaced and the letters around it
    // stay.
    EXPECT_EQ(platform::toUtf16("a\xFFz"), u"a\uFFFDz");
}

TEST(ProgramFiles, AreFoundByTheNamesOfAnotherSystem) {
    const fs::path tools = platform::programFolder() / "lookup test";
    fs::create_directories(tools);
    for (const char* name : {"given.exe", "library.so", "program"}) std::ofstream(tools / name) << "x";

    EXPECT_EQ(platform::findProgramFile("lookup test\\given.exe"), tools / "given.exe");
    EXPECT_EQ(platform::findProgramFile("lookup test\\library.dll"), tools / "library.so");
    EXPECT_EQ(platform::findProgramFile("lookup test/program.exe"), tools / "program");
    EXPECT_EQ(platform::findProgramFile("lookup test\\missing.exe"), fs::path());
    // Without its extension this name is that of the folder just made, which exists but must not
    // be found.
    EXPECT_EQ(platform::findProgramFile("lookup test.exe"), fs::path()) << "a folder is no program";
    fs::remove_all(tools);
}

TEST(FileLock, IsNotKeptByAProcessThatWasForkedMeanwhile) {
    const fs::path file = scratchFolder() / "locked";
    std::ofstream(file) << "x";
    std::optional<platform::FileLock> lock(file);
    // A second open has a lock state of its own, so flock refuses it even within the same process.
    // With a duplicate of the first descriptor there would be no conflict to see.
    const int other = open(file.c_str(), O_RDONLY | O_CLOEXEC);
    EXPECT_NE(flock(other, LOCK_EX | LOCK_NB), 0);
    // The child inherits a copy of the descriptor that holds the lock. A flock lasts until it is
    // released explicitly or the last copy is closed, so closing the file in the parent alone
    // would leave it locked.
    const pid_t child = fork();
    if (child == 0) {
        pause();
        _exit(0);
    }
    lock.reset();
    EXPECT_EQ(flock(other, LOCK_EX | LOCK_NB), 0);
    // The child sleeps in pause until a signal comes; without the kill, waitpid would not return.
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    close(other);
}

TEST(SharedLibrary, FindsFunctionsByTheirDecoratedNames) {
    std::string error;
    const platform::SharedLibrary library("libm.so.6", &error);
    ASSERT_TRUE(library) << error;
    EXPECT_NE(library.find("cos"), nullptr);
    // The decoration is an @ and the size of the arguments in bytes, 8 for one double. The library
    // exports only the plain name.
    EXPECT_EQ(library.find("cos@8"), library.find("cos"));
    EXPECT_EQ(library.find("no_such_function"), nullptr);

    EXPECT_FALSE(platform::SharedLibrary("/no/such/library.so", &error));
    EXPECT_NE(error.find("/no/such/library.so"), std::string::npos);
}

TEST(Warnings, ReachTheErrorStreamAndTheHook) {
    std::u16string shown;
    platform::setWarningHook(
        [&](std::u16string_view title, std::u16string_view text) { shown.append(title).append(u"|").append(text); });
    testing::internal::CaptureStderr();
    platform::showWarning(u"Größe", u"zu klein");
    // The hook refers to the local string shown, so it must be gone before the test ends.
    platform::setWarningHook(nullptr);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Größe: zu klein\n");
    EXPECT_EQ(shown, u"Größe|zu klein");
}

TEST(DisplayMemory, IsThatOfTheFirstAdapterThatTells) {
    const fs::path adapters = scratchFolder();
    fs::create_directories(adapters / "card0");  // an adapter without memory of its own
    for (const auto& [card, bytes] : {std::pair("card1", "536870912"), std::pair("card2", "8589934592")}) {
        fs::create_directories(adapters / card / "device");
        std::ofstream(adapters / card / "device/mem_info_vram_total") << bytes << '\n';
    }
    // card0 has no file to read and is passed over; card1 gives 536870912 / 1048576 = 512 MB, and
    // card2 is not added to it.
    EXPECT_EQ(platform::displayMemoryText(adapters), "512.0 MB");
    EXPECT_EQ(platform::displayMemoryText(adapters / "none"), "");
}

TEST(Windows, HaveTheirSize) {
    EXPECT_FALSE(platform::windowSize(0));
    const platform::Connection display(xcb_connect(nullptr, nullptr));
    if (xcb_connection_has_error(display.get())) GTEST_SKIP() << "no display";
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(display.get())).data;
    EXPECT_EQ(platform::windowSize(screen->root)->height, screen->height_in_pixels);
    // Generating an id only reserves a number on the client's side; no window comes of it.
    EXPECT_FALSE(platform::windowSize(xcb_generate_id(display.get()))) << "nobody made it";
}

// Where it fails, it crashes or waits for ever.
TEST(Windows, LetGoOfADisplayThatEndsWhileThreadsUseIt) {
    if (!XServer::isInstalled()) GTEST_SKIP() << "no display to end";
    for (int i = 0; i < 10; ++i) {
        XServer server;
        // Locals die in reverse order: the threads are joined first, then the flag they read goes,
        // then the server.
        std::atomic<bool> ended = false;
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread) {
            threads.emplace_back([&] {
                while (!ended) platform::windowSize(1);
            });
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        server.end();
        // Set only after the server has ended, so that the threads also ask when it is gone.
        // Without it the joins would never finish.
        ended = true;
    }
}
