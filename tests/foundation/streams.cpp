/*
 * Writes data through the stream classes, reads it back, and checks that damage, full disks and
 * impossible sizes end in the intended exception. Typed readers and writers work on top of byte
 * streams, and chunks and zlib compression can be stacked on those. Sample combines them in one
 * small file that several chunk tests save, cut short or alter. Writing has an order to keep: a
 * compressed part is finished before its chunk ends, and a file is finished before it is opened
 * for reading.
 */
#include "foundation/streams.h"
#include "foundation/binarystreams.h"
#include "foundation/bytebuffer.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/zlibstreams.h"

#include "damage.h"
#include "scratch.h"

#include <gtest/gtest.h>
#include <system.h>

#include <numeric>

using namespace std::string_literals;

namespace {

// What `write` puts into a stream.
template <typename Write>
std::string written(Write write) {
    CByteBuffer buffer;
    write(buffer);
    return buffer.bytes;
}

// Takes some bytes and then no more, as a full disk does.
class FullDisk final : public ISeekableWOStream {
public:
    explicit FullDisk(uint32_t room) : room_(room) {}
    void* query(uint32_t) override { return nullptr; }
    bool write(const void* data, uint32_t size) override {
        // A write that does not fit is refused whole. Room is counted from the current position,
        // so going back to overwrite earlier bytes, such as a chunk's size, needs no extra room.
        return memory_.tell() + size <= room_ && memory_.write(data, size);
    }
    bool seek(uint32_t position) override { return memory_.seek(position); }
    uint32_t tell() override { return memory_.tell(); }

private:
    CMemoryWriteStream memory_;
    uint32_t room_;
};

// A file of the system's formats: chunks in chunks, one of them compressed.
struct Sample {
    std::vector<uint32_t> values = std::vector<uint32_t>(300);

    Sample() { std::iota(values.begin(), values.end(), 7); }

    // Chunk 1 encloses all the rest: a string, the compressed chunk 2, the empty chunk 3 and two
    // loose bytes. load relies on this layout.
    void save(ISeekableWOStream& stream) const {
        CChunkWriter writer(stream);
        writer.beginChunk(1);
        writer.writeString("wall");
        writer.beginChunk(2);
        CZlibWriterIOS packed(writer);
        packed.writeStreamCount(static_cast<uint32_t>(values.size()));
        packed.writeArray(values);
        // Has to come before endChunk, since the compressor may still hold back bytes that belong
        // to chunk 2.
        packed.finish();
        writer.endChunk();
        writer.beginChunk(3);
        writer.endChunk();
        writer.writeValue<uint16_t>(0x1234);
        writer.endChunk();
    }

    std::string save() const {
        CMemoryWriteStream stream;
        save(stream);
        return stream.bytes;
    }

    static std::vector<uint32_t> load(IReadStream& stream) {
        std::vector<uint32_t> values;
        CChunkReader reader(stream);
        if (reader.openChunk() != 1) throw read_error();
        reader.readString();
        // The two loose bytes at the end stay unread; anything longer is taken for another chunk.
        while (reader.remaining() > 2) {
            if (reader.openChunk() == 2) {
                CZlibReaderIOS packed(reader);
                values = packed.readArray<uint32_t>(packed.readStreamCount());
            }
            // Moves to the end of the chunk wherever the decompressor stopped, and passes over
            // chunk 3, whose id is not looked for.
            reader.closeChunk();
        }
        reader.closeChunk();
        return values;
    }
};

}  // namespace

TEST(BinaryStreams, CountsTakeFewBytes) {
    const struct {
        uint32_t count;
        std::string stream, list;
    } cases[] = {
        {0, "\0"s, "\0"s},
        {127, "\x7f", "\x7f"},
        {128, "\x80\x01", "\x80"},
        {254, "\xfe\x01", "\xfe"},
        {255, "\xff\x01", "\xff\xff\0\0\0"s},
        {32766, "\xfe\xff", "\xff\xfe\x7f\0\0"s},
        {32767, "\xff\xff\xff\x7f\0\0"s, "\xff\xff\x7f\0\0"s},
    };
    // A stream count below 128 is one byte. Up to 32766 it is the low seven bits with the top bit
    // set, then the upper eight: 32766 gives 0xfe and 32766 >> 7 = 0xff. From 32767 on, two bytes
    // of 0xff announce a full four-byte number. A list count has one byte up to 254, and 0xff
    // announces the four bytes.
    for (const auto& [count, stream, list] : cases) {
        EXPECT_EQ(written([&](CByteBuffer& buffer) { buffer.writeStreamCount(count); }), stream) << count;
        EXPECT_EQ(written([&](CByteBuffer& buffer) { buffer.writeListCount(count); }), list) << count;
        CMemoryReadStream bytes(stream);
        EXPECT_EQ(CStreamReader(bytes).readStreamCount(), count);
    }
    // The writer would store 5 in one byte, but the reader takes the longer form as well: 5 + 0 *
    // 128.
    CMemoryReadStream longer({"\x85\0", 2});
    EXPECT_EQ(CStreamReader(longer).readStreamCount(), 5u);
}

TEST(BinaryStreams, ReadWhatTheyWrote) {
    const std::string bytes = written([](BinaryWriter& writer) {
        writer.writeValue<float>(1.5f);
        writer.writeBool(true);
        writer.writeWideString(u"\u00e9\U0001F600");
        writer.writeString("");
        writer.writeValue<CVector3>({1, 2, 3});
        writer.writeValue<uint8_t>(2);
    });
    // 1.5f is 0x3fc00000 with its low byte first, and true is 1. The 3 counts UTF-16 units, one
    // for the accented letter and two for the character beyond 0xffff.
    EXPECT_EQ(bytes.substr(0, 6), "\0\0\xc0\x3f\1\3"s);
    CMemoryReadStream stream(bytes);
    CStreamReader reader(stream);
    EXPECT_EQ(reader.readValue<float>(), 1.5f);
    EXPECT_TRUE(reader.readBool());
    EXPECT_EQ(reader.readWideString(), u"\u00e9\U0001F600");
    EXPECT_EQ(reader.readString(), "");
    EXPECT_EQ(reader.readValue<CVector3>(), (CVector3{1, 2, 3}));
    // The refused byte is used up all the same, so the next read meets the end of the data.
    EXPECT_THROW(reader.readBool(), read_error);  // no bool is 2
    EXPECT_THROW(reader.readValue<uint8_t>(), read_error);
}

TEST(BinaryStreams, AbsurdLengthsTakeNoMemory) {
    const std::string bytes(100, 'x');
    CMemoryReadStream stream(bytes);
    CStreamReader reader(stream);
    // Each count promises far more than the 100 bytes present. The answer must be read_error and
    // not a failed allocation.
    EXPECT_THROW(reader.readString(UINT32_MAX), read_error);
    EXPECT_THROW(reader.readWideString(UINT32_MAX), read_error);
    EXPECT_THROW(reader.readArray<CMatrix>(UINT32_MAX), read_error);
}

TEST(ByteBuffer, RegisterListsHaveTheirBytes) {
    // A set flag is the top bit of the first byte, and shorts go low byte first, so 0x102 becomes
    // 02 01. Tag 0 is stored as 3, tag 2 as 1, and index 3 as 4.
    EXPECT_EQ(written([](CByteBuffer& b) { b.writeTaggedShort(0, 5, true); }), "\x83\x05\0"s);
    EXPECT_EQ(written([](CByteBuffer& b) { b.writeTaggedShortByte(2, 0x102, 4, false); }), "\x01\x02\x01\x04");
    EXPECT_EQ(written([](CByteBuffer& b) { b.writeFlaggedIndex(3, true); }), "\x84");
    EXPECT_EQ(written([](CByteBuffer& b) { b.writeFlaggedRegisterByte(1, 3, false); }), "\x44");
}

TEST(Chunks, HoldTheirSize) {
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    writer.beginChunk(0x11223344);
    writer.beginChunk(5);
    writer.endChunk();
    writer.endChunk();
    // A size leaves out the eight bytes of its own header: the outer chunk counts 8 for the header
    // of the inner one, which itself counts 0.
    EXPECT_EQ(stream.bytes, "\x44\x33\x22\x11\x08\0\0\0\x05\0\0\0\0\0\0\0"s);
    EXPECT_THROW(writer.endChunk(), write_error);
}

TEST(Chunks, CloseAtTheirEndWhateverWasRead) {
    CMemoryWriteStream bytes;
    CChunkWriter writer(bytes);
    for (uint32_t i = 0; i < 3; ++i) {
        writer.beginChunk(i);
        writer.writeValue<uint32_t>(100 + i);
        writer.writeValue<uint32_t>(200 + i);
        writer.endChunk();
    }
    CMemoryReadStream stream(bytes.bytes);
    CChunkReader reader(stream);
    reader.openChunk();
    EXPECT_EQ(reader.readValue<uint32_t>(), 100u);
    // Half of chunk 0 is still unread. Closing has to skip those four bytes, or the next header
    // would be read from the wrong place.
    reader.closeChunk();
    EXPECT_EQ(reader.openChunk(), 1u);
    // The third read goes past the chunk's eight bytes and takes the id of chunk 2, so closeChunk
    // must step back over it.
    for (int i = 0; i < 3; ++i) reader.readValue<uint32_t>();  // too much
    reader.closeChunk();
    EXPECT_EQ(reader.openChunk(), 2u);

    char all[100];
    reader.readValue<uint8_t>();
    // Unlike readValue, this takes what there is: eight bytes less the one just read, and then 0
    // without an exception.
    EXPECT_EQ(reader.readAvailable(all, sizeof all), 7u);
    EXPECT_EQ(reader.readAvailable(all, sizeof all), 0u);
}

TEST(Chunks, CompressedContentComesBack) {
    const Sample sample;
    const std::string bytes = sample.save();
    CMemoryReadStream stream(bytes);
    EXPECT_EQ(Sample::load(stream), sample.values);
}

TEST(Chunks, AFullDiskIsReported) {
    const Sample sample;
    const auto size = static_cast<uint32_t>(sample.save().size());
    // Trying each length short of the whole makes the disk fill up at every point of the file in
    // turn, be it in a header, the compressed data or the last two bytes.
    for (uint32_t room = 0; room < size; ++room) {
        FullDisk disk(room);
        EXPECT_THROW(sample.save(disk), write_error) << room;
    }
    FullDisk disk(size);
    EXPECT_NO_THROW(sample.save(disk));
}

TEST(Chunks, DamagedFilesEndInReadError) {
    const Sample sample;
    const std::string bytes = sample.save();
    forEachDamagedCopy(bytes, 5000, [&](const std::string& copy) {
        CMemoryReadStream stream(copy);
        try {
            Sample::load(stream);
            // A changed byte may go unnoticed, but a copy that has lost bytes must not load. An
            // exception of another type is not caught here and fails the test.
            EXPECT_GE(copy.size(), bytes.size()) << "a file that was cut off";
        } catch (const read_error&) {
        }
    });
}

// Files, unlike memory, let a reader skip far beyond their end.
TEST(Chunks, DamagedSizesEndInReadErrorInFilesToo) {
    const WText path = (scratchFolder() / "chunk").u16string();
    // Four bytes of content follow the header, so even 5 is too much. As signed 32-bit numbers the
    // last three are negative: 0xFFFFFFF0 is -16, which would lead backwards.
    for (const uint32_t size : {5u, 0x7FFFFFFFu, 0x80000001u, 0xFFFFFFF0u, 0xFFFFFFFFu}) {
        CWriteStream out(openFile(path, "wb"));
        CSStreamWriter writer(out);
        writer.writeValue<uint32_t>(1);
        writer.writeValue<uint32_t>(size);
        writer.writeValue<uint32_t>(0);
        out.finish();
        CReadStream in(openFile(path, "rb"));
        CChunkReader reader(in);
        const auto skipChunk = [&] {
            reader.openChunk();
            reader.closeChunk();
        };
        // Either step may be the one that notices, so opening and closing are checked together.
        EXPECT_THROW(skipChunk(), read_error) << size;
    }
}

TEST(ZlibStreams, ABlockComesBack) {
    const std::string text = "light light light light";
    const std::string packed = compressToBuffer(text.data(), text.size());
    // The zlib header for a 32 KB window and the best compression.
    EXPECT_EQ(packed.substr(0, 2), "\x78\xda");
    std::string copy(text.size(), 0);
    decompressBuffer(packed, copy.data(), copy.size());
    EXPECT_EQ(copy, text);
    // The packed data runs out one byte before this buffer is full, which counts as damage and not
    // as a short result.
    std::string longer(text.size() + 1, 0);
    EXPECT_THROW(decompressBuffer(packed, longer.data(), longer.size()), read_error);
}

// Sizes around those of the buffers, with the last byte of the checksum changed.
TEST(ZlibStreams, AWrongChecksumIsNoticed) {
    for (const size_t size : {1, 100, 16384, 16385, 32768, 100000}) {
        const std::string data(size, 'x');
        std::string packed = compressToBuffer(data.data(), size);
        std::string copy(size, 0);
        decompressBuffer(packed, copy.data(), size);
        EXPECT_EQ(copy, data);
        // The text still comes out whole, so the error shows only if reading goes on through the
        // checksum after the output is full.
        packed.back() ^= 1;
        EXPECT_THROW(decompressBuffer(packed, copy.data(), size), read_error) << size;
        // Now the checksum is one byte short, which must not pass for a finished stream either.
        packed.pop_back();
        EXPECT_THROW(decompressBuffer(packed, copy.data(), size), read_error) << size;
    }
}

TEST(ZlibStreams, GiveNoMoreThanTheirReaderAllows) {
    const std::vector<uint32_t> zeros(1000);
    const std::string packed = compressToBuffer(zeros.data(), zeros.size() * sizeof(uint32_t));
    CMemoryReadStream stream(packed);
    CStreamReader source(stream);
    // 1000 values are packed but only 101 may be read. The first array takes 400 of the 404 bytes,
    // so the next request for 8 is refused while 4 are left.
    CZlibReaderIOS reader(source, 101 * sizeof(uint32_t));
    EXPECT_EQ(reader.readArray<uint32_t>(100).size(), 100u);
    EXPECT_THROW(reader.readArray<uint32_t>(2), read_error);
    EXPECT_EQ(reader.readValue<uint32_t>(), 0u) << "what is refused takes nothing away";
    EXPECT_THROW(reader.readValue<uint8_t>(), read_error);
}

TEST(Streams, FilesAreReadAndWritten) {
    const WText path = (scratchFolder() / "caf\u00e9.bin").u16string();
    CWriteStream out(openFile(path, "wb"));
    EXPECT_TRUE(out.write("0123456789", 10));
    out.finish();

    CReadStream in(openFile(path, "rb"));
    char buffer[20];
    // Starts as true so that the check below proves that read clears it: meeting the end of the
    // file is no error.
    bool error = true;
    EXPECT_EQ(in.read(buffer, 4), 4u);
    EXPECT_TRUE(in.skip(-2));
    EXPECT_EQ(in.tell(), 2u);
    EXPECT_EQ(in.read(buffer, 20, &error), 8u);
    EXPECT_FALSE(error);
    EXPECT_EQ(std::string(buffer, 8), "23456789");
    EXPECT_EQ(fileToMemory(openFile(path, "rb").get()), "0123456789");

    EXPECT_EQ(openFile(path + u"x", "rb"), nullptr);
}

TEST(Streams, AFileThatIsNotCompleteIsReported) {
    // On Linux this device opens like a file but refuses every write for lack of space, so the
    // error appears when finish empties the buffer.
    CWriteStream out(openFile(u"/dev/full", "wb"));
    EXPECT_TRUE(out.write("x", 1));  // it waits in a buffer
    EXPECT_THROW(out.finish(), write_error);
}

TEST(Streams, AFolderIsNoFile) {
    // Linux lets a folder be opened for reading, so the failure has to be noticed while reading.
    const File folder = openFile(scratchFolder().u16string(), "rb");
    EXPECT_THROW(fileToMemory(folder.get()), except::cant_read_file);
}

TEST(Streams, TalkToChildProcesses) {
    platform::ChildProcess child("/bin/cat", {}, {}, true);
    CProcessStream pipes(child);
    // cat sends back what it gets. The whole text is written before any of it is read, which works
    // because 30000 bytes fit into a Linux pipe of the usual 64 KB; a much longer text could leave
    // both sides waiting.
    const std::string text(30000, 'x');
    CSStreamWriter(pipes).writeString(text);
    EXPECT_EQ(CStreamReader(pipes).readString(), text);
    // cat stops only at the end of its input; without this the next read would wait forever.
    child.closeInput();
    EXPECT_THROW(CStreamReader(pipes).readValue<uint8_t>(), read_error);
    EXPECT_EQ(child.wait(), 0);
}
