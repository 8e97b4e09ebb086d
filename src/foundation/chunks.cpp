#include "foundation/chunks.h"

#include "foundation/errors.h"

#include <limits>

uint32_t CChunkReader::openChunk() {
    const auto identifier = readValue<uint32_t>();
    const auto size = readValue<uint32_t>();
    const uint64_t end = uint64_t(stream_.tell()) + size;
    // A damaged size must not lead out of the chunk around this one.
    if (!ends_.empty() && end > ends_.back()) throw read_error();
    ends_.push_back(end);
    return identifier;
}

void CChunkReader::closeChunk() {
    if (ends_.empty()) throw read_error();
    const auto distance = [this] { return static_cast<int64_t>(ends_.back()) - stream_.tell(); };

    // The last byte is read, not skipped: streams may skip past their end without a word.
    constexpr int64_t furthest = std::numeric_limits<int32_t>::max();
    while (distance() > 1) {
        if (!stream_.skip(static_cast<int32_t>(std::min(distance() - 1, furthest)))) throw read_error();
    }
    if (distance() == 1) readValue<uint8_t>();

    // Whoever read too much goes back.
    if (distance() < 0 && (distance() < -furthest || !stream_.skip(static_cast<int32_t>(distance())))) {
        throw read_error();
    }
    ends_.pop_back();
}

uint32_t CChunkReader::remaining() {
    const uint64_t position = stream_.tell();
    return ends_.empty() || ends_.back() < position ? 0 : static_cast<uint32_t>(ends_.back() - position);
}

size_t CChunkReader::readAvailable(void* buffer, size_t size) {
    const size_t count = std::min<size_t>(size, remaining());
    readBlock(buffer, count);
    return count;
}

void CChunkWriter::beginChunk(uint32_t identifier) {
    writeValue<uint32_t>(identifier);
    writeValue<uint32_t>(0);  // the size, known at the end
    starts_.push_back(stream_.tell());
}

void CChunkWriter::endChunk() {
    if (starts_.empty()) throw write_error("no active chunk");
    const uint32_t start = starts_.back();
    const uint32_t end = stream_.tell();
    if (!stream_.seek(start - sizeof(uint32_t))) throw write_error();
    writeValue<uint32_t>(end - start);
    if (!stream_.seek(end)) throw write_error();
    starts_.pop_back();
}
