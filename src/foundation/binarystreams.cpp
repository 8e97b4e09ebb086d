/*
 * Moves values between memory and byte streams, and builds counts, bools and strings on block
 * operations. Blocks go through inPieces, which reports how much was really moved; its callers
 * turn a shortfall into an exception, except readAvailable, which returns the smaller count.
 */
#include "foundation/binarystreams.h"

#include "foundation/errors.h"

#include <bit>

static_assert(std::endian::native == std::endian::little, "values are stored as they lie in memory");

namespace {

// The interfaces take 32-bit sizes. Calls `move` for pieces of a block until one is not moved whole.
template <typename Byte, typename Move>
size_t inPieces(Byte* block, size_t size, Move move) {
    size_t done = 0;
    while (done < size) {
        // A block of 2.5 GiB goes as 1, 1 and 0.5 GiB.
        const auto piece = static_cast<uint32_t>(std::min<size_t>(size - done, 1 << 30));
        const uint32_t moved = move(block + done, piece);
        done += moved;
        if (moved < piece) break;
    }
    return done;
}

}  // namespace

bool BinaryReader::readBool() {
    const auto value = readValue<uint8_t>();
    if (value > 1) throw read_error();
    return value == 1;
}

uint32_t BinaryReader::readStreamCount() {
    const auto low = readValue<uint8_t>();
    if (low < 0x80) return low;
    const auto high = readValue<uint8_t>();
    // Only the pair marks the long form. A low byte of FF with a smaller high one is an ordinary
    // count: 255 is FF 01.
    if (low == 0xFF && high == 0xFF) return readValue<uint32_t>();
    // 300 is stored as AC 02: the low seven bits give 44, and 2 << 7 adds 256.
    return (low & 0x7F) | high << 7;
}

void BinaryWriter::writeStreamCount(uint32_t count) {
    if (count < 0x80) {
        writeValue<uint8_t>(count);
    } else if (count < 0x7FFF) {
        writeValue<uint8_t>(count | 0x80);
        writeValue<uint8_t>(count >> 7);
    } else {
        writeValue<uint16_t>(0xFFFF);  // what 0x7FFF would be in two bytes
        writeValue<uint32_t>(count);
    }
}

void BinaryWriter::writeString(std::string_view text) {
    writeStreamCount(static_cast<uint32_t>(text.size()));
    writeBlock(text.data(), text.size());
}

void BinaryWriter::writeWideString(std::u16string_view text) {
    writeStreamCount(static_cast<uint32_t>(text.size()));
    writeBlock(text.data(), text.size() * sizeof(WChar));
}

void CStreamReader::readBlock(void* buffer, size_t size) {
    const auto read = [this](char* piece, uint32_t length) { return stream_.read(piece, length); };
    if (inPieces(static_cast<char*>(buffer), size, read) != size) throw read_error();
}

size_t CStreamReader::readAvailable(void* buffer, size_t size) {
    bool error = false;
    const auto read = [&](char* piece, uint32_t length) { return stream_.read(piece, length, &error); };
    const size_t count = inPieces(static_cast<char*>(buffer), size, read);
    // A short count alone means the end of the stream; only the flag tells a failure from it.
    if (error) throw read_error();
    return count;
}

void CSStreamWriter::writeBlock(const void* data, size_t size) {
    // The stream reports only success or failure, so a failed piece counts as nothing moved, which
    // ends the loop.
    const auto write = [this](const char* piece, uint32_t length) { return stream_.write(piece, length) ? length : 0; };
    if (inPieces(static_cast<const char*>(data), size, write) != size) throw write_error();
}
