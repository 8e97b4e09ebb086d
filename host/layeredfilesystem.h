#pragma once

#include "host/filesystem.h"

namespace host {

// Data that is only read, and a folder of the user's on top, which takes everything that is written. A file there hides
// the one below. The folder `cache` is the user's alone: what lies in that of the data, nobody could add to.
class LayeredFileSystem final : public IVfs {
public:
    LayeredFileSystem(const std::filesystem::path& data, const std::filesystem::path& user)
        : data_(data), user_(user) {}

    const std::filesystem::path& dataFolder() const { return data_.folder(); }
    const std::filesystem::path& userFolder() const { return user_.folder(); }

    void* query(uint32_t) override { return nullptr; }
    IVfsReader* openReader(const WChar* path) override { return layerOf(path).openReader(path); }
    IVfsWriter* openWriter(const WChar* path, bool truncate = true) override {
        return user_.openWriter(path, truncate);
    }
    IVfsMemory* readWhole(const WChar* path) override { return layerOf(path).readWhole(path); }
    IVfsStream* openStream(const WChar* path, bool truncate) override { return user_.openStream(path, truncate); }
    IVfsMemory* openView(const WChar* path) override { return layerOf(path).openView(path); }
    bool exists(const WChar* path) override { return layerOf(path).exists(path); }
    IVfsFileList* list(const WChar* folder, const WChar* pattern) override;
    bool remove(const WChar* path) override { return user_.remove(path); }
    bool getNativePath(const WChar* path, ISafeStringW* nativePath) override;

private:
    IVfs& layerOf(const WChar* path);

    FolderFileSystem data_;
    FolderFileSystem user_;
};

}  // namespace host
