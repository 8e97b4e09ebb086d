#pragma once

#include "foundation/binarystreams.h"

// Binary files are trees of chunks:
//
//      0  identifier, 32 bits: the format's business
//      4  size, 32 bits: of what follows
//      8  values and further chunks, in any mix
//
// A reader takes from a chunk what it knows and closes it; the next chunk begins where this one ends, whatever was
// read.

class CChunkReader final : public CStreamReader {
public:
    explicit CChunkReader(IReadStream& stream) : CStreamReader(stream) {}

    uint32_t openChunk();  // its identifier
    void closeChunk();

    // Bytes between the position and the end of the innermost chunk.
    uint32_t remaining();
    void requireRemaining(uint64_t size);  // throws read_error when there are fewer

    // As in BinaryReader, but what would reach out of the chunk is a read_error.
    template <PlainValue T>
    std::vector<T> readArray(uint32_t count) {
        requireRemaining(uint64_t{count} * sizeof(T));
        return CStreamReader::readArray<T>(count);
    }
    using CStreamReader::readString;
    std::string readString() {
        const uint32_t length = readStreamCount();
        requireRemaining(length);
        return CStreamReader::readString(length);
    }

    // Ends with the innermost chunk, which thus looks like a whole stream to whoever reads it this way. Single values
    // are not held back.
    size_t readAvailable(void* buffer, size_t size) override;

private:
    std::vector<uint32_t> ends_;  // of the open chunks
};

class CChunkWriter final : public CSStreamWriter {
public:
    explicit CChunkWriter(ISeekableWOStream& stream) : CSStreamWriter(stream), stream_(stream) {}

    void beginChunk(uint32_t identifier);
    void endChunk();

private:
    ISeekableWOStream& stream_;
    std::vector<uint32_t> starts_;  // of what the open chunks hold
};
