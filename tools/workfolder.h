#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>

// A new folder for what a tool makes, which ends with it. So the same tool can run twice at once.
struct WorkFolder {
    WorkFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "norvane_XXXXXX").string();
        if (!mkdtemp(name.data())) throw std::runtime_error("no folder can be made for temporary files");
        path = name;
    }
    ~WorkFolder() {
        std::error_code left;
        std::filesystem::remove_all(path, left);
    }
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    std::filesystem::path path;
};
