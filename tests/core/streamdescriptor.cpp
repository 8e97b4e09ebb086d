/*
 * Checks the streams that vertices are made of. An identifier or a kind and channel from a file
 * leads to a descriptor, which knows the size of its data in three forms: as given by the source,
 * in memory and on the device. The tests follow the data from source to memory, through a file and
 * back, and compare vertices as welding does.
 */
#include "core/streamdescriptor.h"

#include "core/vertexdeclaration.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/streams.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

using namespace renderer;

TEST(VertexStreams, AreKnownByTheirIdentifiers) {
    struct Case {
        uint32_t id;
        const char* name;
        uint32_t sizes[3];  // memory, source, device; zeros when there is no such stream
    };
    for (const Case& c : {Case{0, "Normal", {12, 12, 4}},
                          {5, "unknown", {}},
                          {1003, "UV3", {8, 8, 8}},
                          {1101, "BumpUV1", {24, 21, 12}},
                          {1999, "BumpUV899", {24, 21, 12}},
                          {2002, "VColor2", {4, 4, 4}}}) {
        const auto stream = CStreamDescriptor::createById(c.id);
        EXPECT_EQ(CStreamDescriptor::getStreamName(c.id), c.name);
        ASSERT_EQ(stream != nullptr, c.sizes[0] != 0) << c.name;
        if (!stream) continue;
        EXPECT_EQ(stream->getId(), c.id);
        EXPECT_EQ(stream->getSize(), c.sizes[0]);
        EXPECT_EQ(stream->getSourceSize(), c.sizes[1]);
        EXPECT_EQ(stream->getRenderSize(), c.sizes[2]);
    }
}

TEST(VertexStreams, PackVectorsAsColors) {
    // A component goes from -1..1 to 0..255, with x in the red byte and z in the blue: 0 gives (0
    // + 1) * 127.5 = 127.5, cut to 0x7F.
    EXPECT_EQ(packVector({0, 0, 1}), 0x007F7FFFu);
    EXPECT_EQ(packVector({1, 0, -1}), 0x00FF7F00u);
    // NaN becomes 0, values out of range are clamped, and the second argument fills the top byte.
    EXPECT_EQ(packVector({NAN, 1e30f, -1e30f}, 7), 0x0700FF00u);
}

TEST(VertexStreams, MergeOnlyWhatLooksTheSame) {
    const auto normal = CStreamDescriptor::createById(0);
    const auto turned = [](float degrees) {
        const float angle = degrees * 3.14159265f / 180;
        return CVector3{std::sin(angle), 0, std::cos(angle)};
    };
    const CVector3 up = turned(0), near = turned(4), far = turned(6);
    EXPECT_TRUE(normal->isEqual(&up, &near));
    EXPECT_FALSE(normal->isEqual(&up, &far));

    const auto uv = CStreamDescriptor::createById(1000);
    // A difference of exactly 1/4096 keeps two coordinates apart, while nine tenths of it lets
    // them merge.
    const CVector2 a{0, 0}, b{1.0f / 4096, 0}, c{0.9f / 4096, 0};
    EXPECT_FALSE(uv->isEqual(&a, &b));
    EXPECT_TRUE(uv->isEqual(&a, &c));
}

TEST(VertexStreams, ReadBumpVerticesOfBothFileForms) {
    const auto bump = CStreamDescriptor::createById(1100);
    char source[21];
    // Two texture coordinates and a tangent of three numbers take 20 bytes; the byte of handedness
    // after them makes the 21 of the source form.
    const float numbers[] = {0.25f, 0.5f, 1, 0, 0};
    std::memcpy(source, numbers, sizeof numbers);
    source[20] = static_cast<char>(0xFF);
    char vertex[24], loaded[24] = {};
    bump->fromSource(vertex, source, false);

    for (const bool oldForm : {false, true}) {
        CMemoryWriteStream out;
        CChunkWriter writer(out);
        if (oldForm) {
            // The old form is the source bytes themselves in chunk 0. The reader has to convert
            // them while loading, to the same 24 bytes that fromSource() gives.
            writer.beginChunk(0);
            writer.writeBlock(source, sizeof source);
            writer.endChunk();
        } else {
            bump->writeData(writer, vertex, 1);
        }
        CMemoryReadStream in(out.bytes);
        CChunkReader reader(in);
        bump->readData(reader, loaded, 1);
        EXPECT_EQ(std::memcmp(loaded, vertex, 24), 0) << (oldForm ? "old" : "new");
    }
}

// What a mesh welds: vertices as they are in memory.
TEST(VertexStreams, CompareTangentsWithTheirHandedness) {
    const auto bump = CStreamDescriptor::createById(1100);
    const auto vertex = [&](float degrees, uint8_t handedness, bool mirror = false) {
        const float angle = degrees * std::numbers::pi_v<float> / 180;
        const float numbers[] = {0.25f, 0.5f, std::cos(angle), std::sin(angle), 0};
        char source[21];
        std::memcpy(source, numbers, sizeof numbers);
        source[20] = static_cast<char>(handedness);
        std::array<char, 24> result;
        bump->fromSource(result.data(), source, mirror);
        return result;
    };
    const auto first = vertex(0, 0);
    EXPECT_TRUE(bump->isEqual(first.data(), vertex(2, 0).data()));
    EXPECT_FALSE(bump->isEqual(first.data(), vertex(8, 0).data()));
    EXPECT_FALSE(bump->isEqual(first.data(), vertex(0, 0xFF).data()));
    // At 180 degrees the tangent is (-1, 0, 0). Mirroring turns it back to (1, 0, 0) and swaps the
    // handedness, so it matches the first vertex.
    EXPECT_TRUE(bump->isEqual(first.data(), vertex(180, 0xFF, true).data())) << "mirrored, it turns the other way";
}

TEST(VertexStreams, AreReadFromFilesByKindAndChannel) {
    const auto read = [](uint8_t kind, uint32_t channel) {
        CMemoryWriteStream out;
        CChunkWriter writer(out);
        writer.writeValue<uint8_t>(kind);
        writer.writeValue<uint32_t>(channel);
        CMemoryReadStream in(out.bytes);
        CChunkReader reader(in);
        return CStreamDescriptor::readFromStream(reader)->getId();
    };
    EXPECT_EQ(read(0, 0), 0u);
    EXPECT_EQ(read(1, 99), 1099u);
    EXPECT_EQ(read(2, 3), 1103u);
    EXPECT_EQ(read(3, 5000), 7000u);
    EXPECT_THROW(read(4, 0), read_error);
    // Added to the base of its kind, the largest channel would wrap around in 32 bits: for kind 3,
    // 2000 + 0xFFFFFFFF is 1999, the identifier of a bump stream.
    for (const uint8_t kind : {1, 2, 3}) EXPECT_THROW(read(kind, 0xFFFFFFFF), read_error) << int{kind};
    EXPECT_THROW(read(1, 100), read_error) << "it would be taken for a bump channel";
}

TEST(VertexStreams, TakeTheirPlaceInTheLayout) {
    CVertexDeclarationDesc layout;
    // Set 0 is taken, so the stream gets set 1 at offset 12, and its tangent follows 8 bytes
    // later, at 20.
    CStreamDescriptor::UsageCounters next{.texCoord = 1};
    CStreamDescriptor::createById(1100)->addToDeclaration(layout, 12, next);
    ASSERT_EQ(layout.elements().size(), 2u);
    EXPECT_EQ(layout.elements()[0].UsageIndex, 1);
    EXPECT_EQ(layout.elements()[1].Offset, 20);
    EXPECT_EQ(layout.elements()[1].Usage, D3DDECLUSAGE_TANGENT);
    EXPECT_EQ(next.texCoord, 2);
    EXPECT_EQ(next.tangent, 1);
}
