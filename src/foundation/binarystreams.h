#pragma once

#include "norvane/host.h"

#include <algorithm>
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// How all binary formats are read and written: little-endian, nothing padded, nothing aligned. Whatever cannot be read
// raises read_error, whatever cannot be written write_error.

// Numbers, and records of numbers without gaps. A bool has an operation of its own.
template <typename T>
concept PlainValue = std::is_trivially_copyable_v<T> && !std::is_pointer_v<T> && !std::same_as<T, bool>;

class BinaryReader {
public:
    virtual ~BinaryReader() = default;

    virtual void readBlock(void* buffer, size_t size) = 0;

    // reader.readValue<uint32_t>(), reader.readValue<CVector3>()
    template <PlainValue T>
    T readValue() {
        T value;
        readBlock(&value, sizeof value);
        return value;
    }

    bool readBool();             // a byte that must be 0 or 1
    uint32_t readStreamCount();  // the counterpart of BinaryWriter::writeStreamCount

    // Many of a number that the file gives. Memory follows the data that is really there, so the number may be
    // anything.
    template <PlainValue T>
    std::vector<T> readArray(uint32_t count) {
        return readMany<std::vector<T>>(count);
    }
    std::string readString(uint32_t length) { return readMany<std::string>(length); }
    WText readWideString(uint32_t length) { return readMany<WText>(length); }

    // With the count in front.
    std::string readString() { return readString(readStreamCount()); }
    WText readWideString() { return readWideString(readStreamCount()); }

private:
    template <typename Container>
    Container readMany(size_t count) {
        constexpr size_t itemSize = sizeof(typename Container::value_type);
        constexpr size_t firstPiece = 1 << 20;
        Container items;
        while (items.size() < count) {
            const size_t before = items.size();
            items.resize(std::min(count, std::max(2 * before, firstPiece / itemSize + 1)));
            readBlock(items.data() + before, (items.size() - before) * itemSize);
        }
        return items;
    }
};

class BinaryWriter {
public:
    virtual ~BinaryWriter() = default;

    virtual void writeBlock(const void* data, size_t size) = 0;

    // The format decides the type, not the variable at hand: writer.writeValue<uint32_t>(items.size())
    template <PlainValue T>
    void writeValue(const std::type_identity_t<T>& value) {
        writeBlock(&value, sizeof value);
    }

    void writeBool(bool value) { writeValue<uint8_t>(value); }

    // A count in few bytes: one below 128, two below 32767, else six.
    void writeStreamCount(uint32_t count);

    // With the count of their characters in front.
    void writeString(std::string_view text);
    void writeWideString(std::u16string_view text);

    // Without a count.
    template <PlainValue T>
    void writeArray(const std::vector<T>& items) {
        writeBlock(items.data(), items.size() * sizeof(T));
    }
};

// Reads from a stream of the host or of streams.h, which must outlive it.
class CStreamReader : public BinaryReader {
public:
    explicit CStreamReader(IReadStream& stream) : stream_(stream) {}

    void readBlock(void* buffer, size_t size) override;
    // As much as there is, up to `size` bytes; fewer only at the end.
    virtual size_t readAvailable(void* buffer, size_t size);

protected:
    IReadStream& stream_;
};

class CSStreamWriter : public BinaryWriter {
public:
    explicit CSStreamWriter(IWOStream& stream) : stream_(stream) {}

    void writeBlock(const void* data, size_t size) override;

private:
    IWOStream& stream_;
};
