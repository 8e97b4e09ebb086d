#pragma once

#include "norvane/host.h"

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

// Byte streams over files, memory and child processes. What is written and read through them: binarystreams.h.

namespace platform {
class ChildProcess;
}

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

// A file of the machine, with the modes of std::fopen. Null when it cannot be opened.
File openFile(std::u16string_view nativePath, const char* mode);

class CReadStream final : public IReadStream {
public:
    explicit CReadStream(File file) : file_(std::move(file)) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t read(void* buffer, uint32_t size, bool* error) override;
    uint32_t read(void* buffer, uint32_t size) override;
    bool skip(int32_t offset) override;
    uint32_t tell() override;

private:
    File file_;
};

class CWriteStream final : public IWOStream {
public:
    explicit CWriteStream(File file) : file_(std::move(file)) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool write(const void* data, uint32_t size) override;
    // Closes the file. Raises write_error when it does not hold all that was written; without this call, nobody knows.
    void finish();

private:
    File file_;
    bool complete_ = true;
};

// Reads bytes that belong to the caller.
class CMemoryReadStream final : public IReadStream {
public:
    explicit CMemoryReadStream(std::string_view bytes) : bytes_(bytes) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t read(void* buffer, uint32_t size, bool* error) override;
    uint32_t read(void* buffer, uint32_t size) override;
    bool skip(int32_t offset) override;
    uint32_t tell() override { return position_; }

private:
    std::string_view bytes_;
    uint32_t position_ = 0;
};

// Collects what is written.
class CMemoryWriteStream final : public ISeekableWOStream {
public:
    void* query(uint32_t wanted) override;
    bool write(const void* data, uint32_t size) override;
    bool seek(uint32_t position) override;
    uint32_t tell() override { return position_; }

    std::string bytes;

private:
    uint32_t position_ = 0;
};

// The pipes of a child process: reads its output and writes its input.
class CProcessStream final : public IReadStream, public IWOStream {
public:
    explicit CProcessStream(platform::ChildProcess& process) : process_(process) {}

    void* query(uint32_t wanted) override;
    uint32_t read(void* buffer, uint32_t size, bool* error) override;  // a child that is gone is the end, no error
    uint32_t read(void* buffer, uint32_t size) override;
    bool skip(int32_t) override { return false; }
    uint32_t tell() override { return position_; }
    bool write(const void* data, uint32_t size) override;

private:
    platform::ChildProcess& process_;
    uint32_t position_ = 0;
};

// Whole files. As in every std::string, a zero follows the last byte.

// Raise except::cant_read_file.
std::string fileToMemory(IVfsReader& file);
std::string fileToMemory(std::FILE* file);  // from the start, wherever its position is

// For savers, who make all of a file's content before they open it. Raises write_error, also for what the host notices
// only when the last byte goes to the disk.
void memoryToFile(IVfsWriter& file, std::string_view bytes);
void memoryToFile(std::u16string_view nativePath, std::string_view bytes);  // an older file stays when that fails
