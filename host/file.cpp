/*
 * Serves files to the renderer in two ways: `LoadedFile` from a copy in memory, `OpenFile` through
 * the C library. Both come from a static `open` that returns null on failure, and delete
 * themselves on `release`. `OpenFile` remembers a failed write, so that `flush` does not put an
 * incomplete file in the old one's place. Sizes and positions have 32 bits, and larger files are
 * refused.
 */
#include "host/file.h"

#include <system.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <system_error>

namespace host {

namespace fs = std::filesystem;

namespace {

constexpr uint64_t largestSize = std::numeric_limits<uint32_t>::max();

}  // namespace

std::unique_ptr<LoadedFile> LoadedFile::open(const fs::path& path) {
    std::error_code error;
    // Folders open as well, and pipes never end.
    if (!fs::is_regular_file(path, error)) return nullptr;
    const uint64_t size = fs::file_size(path, error);
    if (error || size > largestSize) return nullptr;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rb"), std::fclose);
    if (!file) return nullptr;
    auto bytes = std::make_unique_for_overwrite<char[]>(size);
    // The buffer starts uninitialised, so a file that has shrunk since it was measured must fail
    // here.
    if (std::fread(bytes.get(), 1, size, file.get()) != size) return nullptr;
    return std::unique_ptr<LoadedFile>(new LoadedFile(std::move(bytes), static_cast<uint32_t>(size)));
}

void* LoadedFile::query(uint32_t id) {
    // Each base has its own address within the object, so the cast must come before the pointer
    // becomes a `void*`.
    return id == IReadStream::id ? static_cast<IReadStream*>(this) : nullptr;
}

uint32_t LoadedFile::read(void* buffer, uint32_t size, bool* error) {
    if (error) *error = false;
    return read(buffer, size);
}

uint32_t LoadedFile::read(void* buffer, uint32_t size) {
    // The position never passes the size, so this cannot wrap. With 10 bytes and position 8, a
    // request for 5 delivers 2, and the next one 0.
    const uint32_t delivered = std::min(size, size_ - position_);
    if (delivered > 0) std::memcpy(buffer, bytes_.get() + position_, delivered);
    position_ += delivered;
    return delivered;
}

bool LoadedFile::skip(int32_t offset) {
    // In 64 bits a step of -5 from position 4 gives -1 and is refused, where 32 bits would wrap to
    // a huge position.
    const int64_t target = int64_t{position_} + offset;
    if (target < 0 || target > size()) return false;
    position_ = static_cast<uint32_t>(target);
    return true;
}

std::unique_ptr<OpenFile> OpenFile::open(const fs::path& path, Mode mode) {
    std::error_code error;
    if (fs::exists(path, error) ? !fs::is_regular_file(path, error) : mode == Mode::keep) return nullptr;
    if (mode != Mode::keep) fs::create_directories(path.parent_path(), error);  // opening tells whether it worked
    auto unfinished = mode == Mode::replace ? std::make_unique<platform::UnfinishedFile>(path) : nullptr;
    File file(std::fopen((unfinished ? unfinished->path() : path).c_str(), mode == Mode::keep ? "r+b" : "w+b"));
    if (!file) return nullptr;
    return std::unique_ptr<OpenFile>(new OpenFile(std::move(file), std::move(unfinished)));
}

OpenFile::OpenFile(File file, std::unique_ptr<platform::UnfinishedFile> unfinished)
    : file_(std::move(file)), unfinished_(std::move(unfinished)) {}

OpenFile::~OpenFile() = default;

void* OpenFile::query(uint32_t id) {
    return id == ISeekableWOStream::id || id == IWOStream::id ? static_cast<ISeekableWOStream*>(this) : nullptr;
}

void OpenFile::turn(bool reading) {
    // A seek by nothing keeps the position. It is made only when the direction changes, so writes
    // in a row can share the buffer.
    if (reading_ != reading) std::fseek(file_.get(), 0, SEEK_CUR);
    reading_ = reading;
}

uint32_t OpenFile::read(void* buffer, uint32_t size, bool* error) {
    turn(true);
    const size_t delivered = std::fread(buffer, 1, size, file_.get());
    if (error) *error = std::ferror(file_.get()) != 0;
    return static_cast<uint32_t>(delivered);
}

bool OpenFile::write(const void* data, uint32_t size) {
    turn(false);
    // The sum has 64 bits: 4294967290 + 10 is seen to be over the limit, and nothing is written.
    const bool written = uint64_t{tell()} + size <= largestSize && std::fwrite(data, 1, size, file_.get()) == size;
    // This stays set even when later writes succeed, because the gap remains.
    failed_ |= !written;
    return written;
}

bool OpenFile::seek(uint32_t position) {
    return std::fseek(file_.get(), position, SEEK_SET) == 0;
}

uint32_t OpenFile::tell() {
    return static_cast<uint32_t>(std::ftell(file_.get()));
}

uint32_t OpenFile::size() {
    const uint32_t position = tell();
    std::fseek(file_.get(), 0, SEEK_END);
    const uint32_t size = tell();
    seek(position);
    return size;
}

bool OpenFile::flush() {
    // The buffer must be emptied before the file takes its place. If `finish` fails, `unfinished_`
    // stays, and another `flush` tries again; after a success, later calls only empty the buffer.
    failed_ |= std::fflush(file_.get()) != 0;
    if (failed_ || !unfinished_) return !failed_;
    if (!unfinished_->finish()) return false;
    unfinished_.reset();
    return true;
}

}  // namespace host
