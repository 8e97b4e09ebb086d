#pragma once

#include "norvane/host.h"

#include <cstdio>
#include <filesystem>
#include <memory>

namespace platform {
class UnfinishedFile;
}

namespace host {

// A file's content, read in one go when it was opened.
class LoadedFile final : public IVfsReader, public IVfsMemory, public IReadStream {
public:
    // Null when the file is missing, cannot be read, or is too large for 32-bit positions.
    static std::unique_ptr<LoadedFile> open(const std::filesystem::path& path);

    void* query(uint32_t id) override;
    void release() override { delete this; }
    uint32_t size() override { return size_; }
    const void* data() override { return bytes_.get(); }
    uint32_t read(void* buffer, uint32_t size, bool* error) override;
    uint32_t read(void* buffer, uint32_t size) override;
    bool skip(int32_t offset) override;
    uint32_t tell() override { return position_; }

private:
    LoadedFile(std::unique_ptr<char[]> bytes, uint32_t size) : bytes_(std::move(bytes)), size_(size) {}

    std::unique_ptr<char[]> bytes_;
    uint32_t size_;
    uint32_t position_ = 0;
};

// A file that is written, and perhaps read, at any position.
class OpenFile final : public IVfsWriter, public IVfsStream, public ISeekableWOStream {
public:
    enum class Mode {
        replace,   // what is written takes the old file's place when `flush` succeeds
        truncate,  // in place, starting empty
        keep,      // in place, with the content that is there; the file must exist
    };

    // Null when the file cannot be had. Missing folders are made for a new file.
    static std::unique_ptr<OpenFile> open(const std::filesystem::path& path, Mode mode);

    ~OpenFile() override;
    void* query(uint32_t id) override;
    void release() override { delete this; }
    uint32_t read(void* buffer, uint32_t size, bool* error) override;
    bool write(const void* data, uint32_t size) override;
    bool seek(uint32_t position) override;
    uint32_t tell() override;
    uint32_t size() override;
    bool flush() override;

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    using File = std::unique_ptr<std::FILE, Close>;

    OpenFile(File file, std::unique_ptr<platform::UnfinishedFile> unfinished);

    // The C library wants a new position between reading and writing.
    void turn(bool reading);

    File file_;
    std::unique_ptr<platform::UnfinishedFile> unfinished_;  // null when the content is in its place
    bool reading_ = false;
    bool failed_ = false;  // something is missing in the file
};

}  // namespace host
