/*
 * Connects the program's binary readers and writers with the zlib filters of Boost.Iostreams.
 * Source and Sink give the filters the read and write calls they expect. Reading goes through a
 * buffer of inflated bytes and counts down an allowance; writing goes straight into the
 * compressor, which must be finished before its output is complete.
 */
#include "foundation/zlibstreams.h"

#include "foundation/bytebuffer.h"
#include "foundation/errors.h"
#include "foundation/streams.h"

#include <boost/iostreams/filter/zlib.hpp>

#include <algorithm>
#include <cstring>

namespace io = boost::iostreams;

namespace {

constexpr size_t bufferSize = 1 << 14;

struct Source {
    using char_type = char;
    using category = io::source_tag;

    std::streamsize read(char* buffer, std::streamsize size) {
        const size_t count = reader.readAvailable(buffer, size);
        // Boost expects -1 at the end of a source; 0 would mean that nothing is there for now.
        return count > 0 ? static_cast<std::streamsize>(count) : -1;
    }

    CStreamReader& reader;
};

struct Sink {
    using char_type = char;
    using category = io::sink_tag;

    std::streamsize write(const char* data, std::streamsize size) {
        writer.writeBlock(data, size);
        return size;
    }

    BinaryWriter& writer;
};

}  // namespace

struct CZlibReaderIOS::Inflater {
    // Bytes delivered; fewer only at the end.
    size_t inflate(char* data, size_t size) {
        try {
            // The filter's -1 for the end becomes 0, which callers test for.
            return std::max<std::streamsize>(filter.read(source, data, static_cast<std::streamsize>(size)), 0);
        } catch (const io::zlib_error&) {
            throw read_error();
        }
    }

    // Drops what is left in the buffer, so it is called only when all of it has been read. At the
    // end of the stream, begin and end are both 0.
    void fill() {
        begin = 0;
        end = inflate(buffer.data(), buffer.size());
    }

    // Must stay the first member: the constructor fills it by position.
    Source source;
    io::zlib_decompressor filter{io::zlib::default_window_bits, bufferSize};
    std::string buffer = std::string(bufferSize, 0);  // inflated ahead, because most values are small
    size_t begin = 0, end = 0;                        // what of it is not yet read
};

CZlibReaderIOS::CZlibReaderIOS(CStreamReader& source, uint64_t most) : inflater_(new Inflater{{source}}), left_(most) {}
CZlibReaderIOS::~CZlibReaderIOS() = default;

void CZlibReaderIOS::requireAllowed(uint64_t size) const {
    if (size > left_) throw read_error();
}

void CZlibReaderIOS::readBlock(void* data, size_t size) {
    requireAllowed(size);
    // Taken off before reading, so a read that fails uses up its share as well. The test above
    // keeps the subtraction from wrapping round.
    left_ -= size;
    Inflater& ahead = *inflater_;
    auto* target = static_cast<char*>(data);
    while (size > 0) {
        // Bytes inflated ahead go first. With 100 of them and 40000 wanted, 100 are copied and the
        // other 39900 are inflated straight into the target, as they are no fewer than the 16384
        // of the buffer. A smaller rest goes through the buffer.
        size_t count = std::min(size, ahead.end - ahead.begin);
        if (count > 0) {
            std::memcpy(target, ahead.buffer.data() + ahead.begin, count);
            ahead.begin += count;
        } else if (size < bufferSize) {
            ahead.fill();
            if (ahead.end == 0) throw read_error();
        } else {
            count = ahead.inflate(target, size);
            if (count == 0) throw read_error();
        }
        target += count;
        size -= count;
    }
    // The checksum stands at the end of the stream: look at it before the last values are handed out.
    if (ahead.begin == ahead.end) ahead.fill();
}

struct CZlibWriterIOS::Deflater {
    Sink sink;
    io::zlib_compressor filter{io::zlib::best_compression, bufferSize};
};

CZlibWriterIOS::CZlibWriterIOS(BinaryWriter& target) : deflater_(new Deflater{{target}}) {}
CZlibWriterIOS::~CZlibWriterIOS() = default;

void CZlibWriterIOS::writeBlock(const void* data, size_t size) {
    deflater_->filter.write(deflater_->sink, static_cast<const char*>(data), size);
}

// Writes out what the compressor still holds. The destructor does not do this, so the caller must,
// after the last block.
void CZlibWriterIOS::finish() {
    deflater_->filter.close(deflater_->sink, std::ios_base::out);
}

std::string compressToBuffer(const void* data, size_t size) {
    CByteBuffer buffer;
    CZlibWriterIOS packed(buffer);
    packed.writeBlock(data, size);
    packed.finish();
    return std::move(buffer.bytes);
}

void decompressBuffer(std::string_view packed, void* data, size_t size) {
    CMemoryReadStream stream(packed);
    CStreamReader reader(stream);
    // The allowance is exactly the size of the block.
    CZlibReaderIOS(reader, size).readBlock(data, size);
}
