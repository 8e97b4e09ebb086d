#include "foundation/chunks.h"

#include "foundation/errors.h"

uint32_t CChunkReader::openChunk() {
    const auto identifier = readValue<uint32_t>();
    const auto size = readValue<uint32_t>();
    const uint64_t end = uint64_t(stream_.tell()) + size;
    // A damaged size must not lead out of the chunk around this one, nor to where streams have no positions.
    if (end > (ends_.empty() ? UINT32_MAX : ends_.back())) throw read_error();
    ends_.push_back(static_cast<uint32_t>(end));
    return identifier;
}

void CChunkReader::closeChunk() {
    if (ends_.empty()) throw read_error();
    const int64_t distance = int64_t(ends_.back()) - stream_.tell();  // negative for whoever read too much

    // The last byte is read, not skipped: streams may skip past their end without a word.
    for (int64_t left = distance > 0 ? distance - 1 : distance; left != 0;) {
        const auto step = static_cast<int32_t>(std::clamp<int64_t>(left, -INT32_MAX, INT32_MAX));
        if (!stream_.skip(step)) throw read_error();
        left -= step;
    }
    if (distance > 0) readValue<uint8_t>();
    ends_.pop_back();
}

uint32_t CChunkReader::remaining() {
    const uint32_t position = stream_.tell();
    return ends_.empty() || ends_.back() < position ? 0 : ends_.back() - position;
}

void CChunkReader::requireRemaining(uint64_t size) {
    if (size > remaining()) throw read_error();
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
