#pragma once

#include "folders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>

// A name for the files of the running test. Tests run side by side, so none may use a fixed one.
inline std::string testName() {
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    std::string name = std::string(test->test_suite_name()) + "." + test->name();
    std::ranges::replace(name, '/', '-');
    return name;
}

// An empty folder for the running test. It stays, for whoever looks into a failure.
inline std::filesystem::path scratchFolder() {
    const std::filesystem::path folder = std::filesystem::path(testOutputFolder) / "scratch" / testName();
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    return folder;
}
