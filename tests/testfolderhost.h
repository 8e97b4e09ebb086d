#pragma once

#include "host/filesystem.h"
#include "host/services.h"
#include "scratch.h"

#include <fstream>

// What the renderer asks of its host, over a new data folder for each test.
struct TestFolderHost {
    explicit TestFolderHost(std::filesystem::path data = scratchFolder()) : folder(std::move(data)), vfs(folder) {
        std::filesystem::create_directories(folder / "cache");
    }

    std::string read(const std::filesystem::path& file) const {
        std::ifstream stream(folder / file, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    void write(const std::filesystem::path& file, std::string_view text) const {
        std::filesystem::create_directories((folder / file).parent_path());
        std::ofstream(folder / file, std::ios::binary) << text;
    }

    std::filesystem::path folder;
    host::FolderFileSystem vfs;
    host::HostServices services{nullptr};
};
