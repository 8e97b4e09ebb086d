#pragma once

#include "foundation/binarystreams.h"

#include <memory>

// Values through a zlib stream, for large content. A compressed stream fills a chunk, or the rest of a file:
//
//     writer.beginChunk(id);                      reader.openChunk();
//     CZlibWriterIOS packed(writer);              CZlibReaderIOS packed(reader);
//     packed.writeArray(texels);                  packed.readArray<uint32_t>(count);
//     packed.finish();                            reader.closeChunk();
//     writer.endChunk();

class CZlibReaderIOS final : public BinaryReader {
public:
    // More than a game keeps in one stream. A megabyte can unpack to that: whoever knows of a lower limit gives it.
    static constexpr uint64_t mostBytes = 1 << 30;

    // Raises read_error where more than `most` bytes are asked for.
    explicit CZlibReaderIOS(CStreamReader& source, uint64_t most = mostBytes);
    ~CZlibReaderIOS() override;

    void readBlock(void* buffer, size_t size) override;

    // As in BinaryReader, but too much is refused before any of it is read.
    template <PlainValue T>
    std::vector<T> readArray(uint32_t count) {
        requireAllowed(uint64_t{count} * sizeof(T));
        return BinaryReader::readArray<T>(count);
    }

private:
    void requireAllowed(uint64_t size) const;

    struct Inflater;
    std::unique_ptr<Inflater> inflater_;
    uint64_t left_;
};

class CZlibWriterIOS final : public BinaryWriter {
public:
    explicit CZlibWriterIOS(BinaryWriter& target);
    ~CZlibWriterIOS() override;

    void writeBlock(const void* data, size_t size) override;
    // Writes the end of the stream, without which it cannot be read.
    void finish();

private:
    struct Deflater;
    std::unique_ptr<Deflater> deflater_;
};

// A block in memory.
std::string compressToBuffer(const void* data, size_t size);
// Raises read_error unless there are `size` bytes.
void decompressBuffer(std::string_view packed, void* data, size_t size);
