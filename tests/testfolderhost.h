#pragma once

#include "host/layeredfilesystem.h"
#include "host/services.h"
#include "scratch.h"

#include <fstream>
#include <map>

// What the renderer asks of its host, over a data folder of the test's own.
struct TestFolderHost {
    using Files = std::map<std::string, std::string>;  // what they hold, by their paths

    // With these files at first, over content that is only read, if any.
    explicit TestFolderHost(const Files& files = {}, const std::filesystem::path& content = {})
        : vfs(content.empty() ? folder : content, folder) {
        std::filesystem::create_directories(folder / "cache");
        for (const auto& [path, text] : files) write(path, text);
    }

    std::string read(const std::filesystem::path& file) const {
        std::ifstream stream(folder / file, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    void write(const std::filesystem::path& file, std::string_view text) const {
        std::filesystem::create_directories((folder / file).parent_path());
        std::ofstream(folder / file, std::ios::binary) << text;
    }

    const std::filesystem::path folder = scratchFolder();
    host::LayeredFileSystem vfs;
    host::HostServices services{nullptr};
};
