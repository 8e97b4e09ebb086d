/*
 * Implements the byte streams over C files, memory and the pipes of a child process, and the
 * helpers that load or save whole files. Reads return the count delivered, so a short count means
 * the end or a failure, which only the overload with an error flag tells apart. Writes return
 * false on failure, and the saving helpers turn that into write_error. Positions are 32 bits wide
 * throughout.
 */
#include "foundation/streams.h"

#include "foundation/binarystreams.h"
#include "foundation/errors.h"

#include <system.h>

#include <algorithm>

// Files

File openFile(std::u16string_view nativePath, const char* mode) {
    return File(std::fopen(platform::toUtf8(nativePath).c_str(), mode));
}

uint32_t CReadStream::read(void* buffer, uint32_t size, bool* error) {
    const uint32_t count = read(buffer, size);
    *error = count < size && !std::feof(file_.get());
    return count;
}

uint32_t CReadStream::read(void* buffer, uint32_t size) {
    return static_cast<uint32_t>(std::fread(buffer, 1, size, file_.get()));
}

bool CReadStream::skip(int32_t offset) {
    // The C library lets a file's position move past its end; the next read then delivers nothing.
    // The memory stream refuses such a skip.
    return std::fseek(file_.get(), offset, SEEK_CUR) == 0;
}

uint32_t CReadStream::tell() {
    return static_cast<uint32_t>(std::ftell(file_.get()));
}

bool CWriteStream::write(const void* data, uint32_t size) {
    const bool written = std::fwrite(data, 1, size, file_.get()) == size;
    // One failed write marks the stream for good, so callers may ignore single results and rely on
    // finish().
    complete_ = complete_ && written;
    return written;
}

// Releasing the handle keeps CloseFile from closing it a second time, since fclose ends it even
// when it fails. It stands first in the condition so that the file is closed after a failed write
// too. Nothing may be written afterwards.
void CWriteStream::finish() {
    // The last bytes may still wait in the C library's buffer.
    if (std::fclose(file_.release()) != 0 || !complete_) throw write_error();
}

std::string fileToMemory(std::FILE* file) {
    // Without asking for its size: a folder, for one, opens like a file and claims to be endless.
    std::string bytes;
    std::rewind(file);
    // Each round at least doubles the buffer, reads into the free part and trims to the bytes
    // read. A file of 100000 bytes takes 65536, then 34464 from a buffer of 131072. One of exactly
    // 65536 needs a second round that reads nothing, because only then is the end noticed.
    for (size_t count = 0; !std::feof(file); bytes.resize(count)) {
        bytes.resize(std::max<size_t>(2 * count, 1 << 16));
        count += std::fread(bytes.data() + count, 1, bytes.size() - count, file);
        // After an error the end may never be reported, and the loop would not stop.
        if (std::ferror(file)) throw except::cant_read_file();
    }
    return bytes;
}

std::string fileToMemory(IVfsReader& file) {
    std::string bytes(file.size(), 0);
    bool error = false;
    // Any short read counts as failure, whatever the error flag says.
    if (file.read(bytes.data(), file.size(), &error) != bytes.size()) throw except::cant_read_file();
    return bytes;
}

void memoryToFile(IVfsWriter& file, std::string_view bytes) {
    // Refused before the first byte goes out, as the cast below would cut the size.
    if (bytes.size() > UINT32_MAX) throw write_error();
    if (!file.write(bytes.data(), static_cast<uint32_t>(bytes.size())) || !file.flush()) throw write_error();
}

void memoryToFile(std::u16string_view nativePath, std::string_view bytes) {
    platform::UnfinishedFile unfinished(platform::nativePath(nativePath));
    File file = openFile(unfinished.path().u16string(), "wb");
    if (!file) throw write_error();
    CWriteStream stream(std::move(file));
    CSStreamWriter(stream).writeBlock(bytes.data(), bytes.size());
    // The file must be complete and closed before unfinished.finish() is called; an exception up
    // to here skips that call.
    stream.finish();
    if (!unfinished.finish()) throw write_error();
}

// Memory

uint32_t CMemoryReadStream::read(void* buffer, uint32_t size, bool* error) {
    *error = false;
    return read(buffer, size);
}

uint32_t CMemoryReadStream::read(void* buffer, uint32_t size) {
    // copy() raises an exception for a position beyond the end. Both read and skip keep it at or
    // below the size; at the end the count is 0.
    const size_t count = bytes_.copy(static_cast<char*>(buffer), size, position_);
    position_ += static_cast<uint32_t>(count);
    return static_cast<uint32_t>(count);
}

bool CMemoryReadStream::skip(int32_t offset) {
    // In 64 bits a step back beyond the start shows as negative instead of wrapping. Landing
    // exactly on the end is allowed.
    const int64_t target = int64_t(position_) + offset;
    if (target < 0 || target > static_cast<int64_t>(bytes_.size())) return false;
    position_ = static_cast<uint32_t>(target);
    return true;
}

void* CMemoryWriteStream::query(uint32_t wanted) {
    return wanted == ISeekableWOStream::id || wanted == IWOStream::id ? this : nullptr;
}

bool CMemoryWriteStream::write(const void* data, uint32_t size) {
    if (size > UINT32_MAX - position_) return false;
    try {
        // Overwrites what is there and extends the text past its end: "XYZ" at position 4 of
        // "abcdef" gives "abcdXYZ". If memory runs out, text and position stay as they were.
        bytes.replace(position_, size, static_cast<const char*>(data), size);
    } catch (const std::exception&) {
        return false;  // no memory
    }
    position_ += size;
    return true;
}

bool CMemoryWriteStream::seek(uint32_t position) {
    // No gaps can arise, since the end is the furthest place to write.
    if (position > bytes.size()) return false;
    position_ = position;
    return true;
}

// Child processes

void* CProcessStream::query(uint32_t wanted) {
    // The two bases lie at different addresses, so each interface needs its own cast before the
    // pointer becomes void*.
    if (wanted == IReadStream::id) return static_cast<IReadStream*>(this);
    return wanted == IWOStream::id ? static_cast<IWOStream*>(this) : nullptr;
}

uint32_t CProcessStream::read(void* buffer, uint32_t size, bool* error) {
    *error = false;
    return read(buffer, size);
}

uint32_t CProcessStream::read(void* buffer, uint32_t size) {
    // A pipe delivers what is there, in pieces.
    uint32_t count = 0;
    // Goes on until the request is filled or a piece is empty: 100 bytes may come as 40, 40 and
    // 20. This blurs the pipe's pieces for callers, who can take a short count as the end.
    while (count < size) {
        const size_t piece = process_.read(static_cast<char*>(buffer) + count, size - count);
        if (piece == 0) break;
        count += static_cast<uint32_t>(piece);
    }
    position_ += count;
    return count;
}

bool CProcessStream::write(const void* data, uint32_t size) {
    // A partial write counts as failure. The position stays, as it counts only bytes read.
    return process_.write(data, size) == size;
}
