#pragma once

#include "norvane/host.h"

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

namespace host {

class FileList final : public IVfsFileList {
public:
    explicit FileList(std::vector<std::u16string> names) : names_(std::move(names)) {}
    void* query(uint32_t) override { return nullptr; }
    uint32_t count() override { return static_cast<uint32_t>(names_.size()); }
    void getName(uint32_t index, ISafeStringW* name) override { name->assign(names_.at(index).c_str()); }

private:
    std::vector<std::u16string> names_;
};

// The renderer's files in a folder that no path can leave, be it through "..", an absolute name or a symbolic link. A
// name that does not exist as it is written is looked up without regard to letter case, because the content comes from
// systems where case does not count.
class FolderFileSystem final : public IVfs {
public:
    // Throws std::runtime_error, with the full path, when there is no such folder.
    explicit FolderFileSystem(const std::filesystem::path& folder);

    const std::filesystem::path& folder() const { return folder_; }

    void* query(uint32_t) override { return nullptr; }
    IVfsReader* openReader(const WChar* path) override;
    IVfsWriter* openWriter(const WChar* path, bool truncate = true) override;
    IVfsMemory* readWhole(const WChar*) override { return nullptr; }  // nothing is in memory before it is read
    IVfsStream* openStream(const WChar* path, bool truncate) override;
    IVfsMemory* openView(const WChar* path) override;
    bool exists(const WChar* path) override;
    IVfsFileList* list(const WChar* folder, const WChar* pattern) override;
    bool remove(const WChar* path) override;
    bool getNativePath(const WChar* path, ISafeStringW* nativePath) override;

private:
    // Where a file or folder lies, whether it exists or not; nothing for a path that leaves the folder.
    std::optional<std::filesystem::path> locate(std::u16string_view path) const;
    bool staysInside(const std::filesystem::path& path) const;

    std::filesystem::path folder_;
};

}  // namespace host
