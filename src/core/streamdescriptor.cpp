/*
 * Describes the kinds of data a vertex can carry besides its position: normals, texture
 * coordinates, texture coordinates with a tangent, and colours. Each descriptor takes values over
 * from the source, compares them, reads and writes them in chunks, and converts them into the form
 * the vertex shader gets. A stream is known by one number, whose range gives its kind and whose
 * distance from the start of the range gives its channel. Headers store kind and channel instead,
 * and `readFromStream` turns them back into that number. The layout announced by
 * `addToDeclaration` must match the bytes that `writeRenderData` writes.
 */
#include "core/streamdescriptor.h"

#include "core/vertexdeclaration.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "foundation/math.h"

#include <cmath>
#include <cstring>
#include <functional>
#include <limits>

namespace renderer {

namespace {

constexpr float texCoordTolerance = 1.0f / 4096;
constexpr float fiveDegrees = 0.08726647f;

// The kinds as stream headers name them.
enum Kind : uint8_t { normalKind, uvKind, bumpKind, colorKind };

// Vertices stand in arrays of mixed records, at any address.
template <typename T>
T read(const void* from) {
    // Copying the bytes works at any address, where a cast pointer would need an aligned one.
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <typename T>
void write(void* to, const T& value) {
    std::memcpy(to, &value, sizeof value);
}

// Writes for each value of a stream what `convert` makes of it. Whole meshes go through here.
template <typename T>
void writeEach(void* destination, uint32_t stride, const void* vertices, uint32_t count, auto&& convert) {
    // The values read are packed, `sizeof(T)` apart, while those written lie `stride` bytes apart
    // among the other elements of a vertex. The converted type may be smaller than `T`.
    auto* to = static_cast<char*>(destination);
    auto* from = static_cast<const char*>(vertices);
    for (uint32_t i = 0; i < count; ++i, to += stride, from += sizeof(T)) write(to, convert(read<T>(from)));
}

uint8_t packComponent(float value) {
    // Maps -1 to 0, 0 to 127 and 1 to 255, cutting off the fraction. Values outside are clamped,
    // so 1.2 gives 280 and then 255; without that the cast would wrap it to 24.
    const int32_t packed = truncToInt((value + 1) * 127.5f);
    return static_cast<uint8_t>(std::clamp(packed, 0, 255));
}

// Both coordinates must differ by less than the tolerance; a difference of exactly 1/4096 is
// already too much.
bool isNear(const CVector2& a, const CVector2& b) {
    return std::abs(a.x - b.x) < texCoordTolerance && std::abs(a.y - b.y) < texCoordTolerance;
}

// A mesh has at most one such stream, so it needs no channel and its header is the kind alone.
// Vertices are kept as three floats and drawn as four bytes.
class CStreamDescNormal final : public CStreamDescriptor {
public:
    uint32_t getId() const override { return 0; }
    uint32_t getSize() const override { return sizeof(CVector3); }
    uint32_t getRenderSize() const override { return sizeof(D3DCOLOR); }

    bool isEqual(const void* a, const void* b) const override {
        static const float limit = std::cos(fiveDegrees);
        // The dot product is the cosine of the angle only for unit vectors. Normals up to five
        // degrees apart count as equal, which is a product of about 0.996 or more. A zero normal
        // is not even equal to itself.
        return dot(read<CVector3>(a), read<CVector3>(b)) >= limit;
    }
    void fromSource(void* vertex, const void* source, bool mirror) const override {
        const CVector3 normal = read<CVector3>(source);
        write(vertex, mirror ? -normal : normal);
    }
    void addToDeclaration(CVertexDeclarationDesc& declaration, uint16_t offset, UsageCounters&) const override {
        // A D3DCOLOR element reaches the shader as values from 0 to 1, so the shader has to
        // stretch them back to -1 to 1.
        declaration.addElement(offset, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_NORMAL, 0);
    }
    void writeHeader(CChunkWriter& writer) const override { writer.writeValue<uint8_t>(normalKind); }
    void writeRenderData(void* destination, uint32_t stride, const void* vertices, uint32_t count) const override {
        writeEach<CVector3>(destination, stride, vertices, count, [](const CVector3& v) { return packVector(v); });
    }
};

// A stream of which a mesh may have several.
class NumberedStream : public CStreamDescriptor {
public:
    NumberedStream(Kind kind, uint32_t firstId, uint32_t channel) : kind_(kind), firstId_(firstId), channel_(channel) {}
    // The sum stays within the kind's range only if the channel is small enough; `readFromStream`
    // checks that for files.
    uint32_t getId() const final { return firstId_ + channel_; }
    void writeHeader(CChunkWriter& writer) const final {
        writer.writeValue<uint8_t>(kind_);
        // The channel is stored and not the identifier, so `readFromStream` has to add the start
        // of the range again.
        writer.writeValue<uint32_t>(channel_);
    }

private:
    Kind kind_;
    uint32_t firstId_;
    uint32_t channel_;
};

class CStreamDescTC2 final : public NumberedStream {
public:
    explicit CStreamDescTC2(uint32_t channel) : NumberedStream(uvKind, firstUV, channel) {}
    uint32_t getSize() const override { return sizeof(CVector2); }
    bool isEqual(const void* a, const void* b) const override { return isNear(read<CVector2>(a), read<CVector2>(b)); }
    void addToDeclaration(CVertexDeclarationDesc& declaration, uint16_t offset, UsageCounters& next) const override {
        // The usage index comes from a counter shared with the bump streams, not from the channel.
        // The order in which streams are added thus decides which TEXCOORD the shader finds them
        // in.
        declaration.addElement(offset, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD,
                               static_cast<uint8_t>(next.texCoord++));
    }
    void writeRenderData(void* destination, uint32_t stride, const void* vertices, uint32_t count) const override {
        writeEach<CVector2>(destination, stride, vertices, count, std::identity());
    }
};

// Has three layouts: 21 bytes in the source, a `BumpVertex` in memory and in files, and 12 bytes
// for drawing. The `BumpVertex` holds the tangent both as floats, for comparing, and packed with
// its handedness, for drawing.
class CStreamDescBump final : public NumberedStream {
public:
    explicit CStreamDescBump(uint32_t channel) : NumberedStream(bumpKind, firstBump, channel) {}
    uint32_t getSize() const override { return sizeof(BumpVertex); }
    // 8 bytes of texture coordinates, 12 of tangent and 1 of handedness without padding;
    // `sizeof(Source)` would be larger.
    uint32_t getSourceSize() const override { return 21; }
    uint32_t getRenderSize() const override { return 12; }

    bool isEqual(const void* a, const void* b) const override {
        static const float limit = std::cos(fiveDegrees);
        const BumpVertex first = read<BumpVertex>(a), second = read<BumpVertex>(b);
        // Handedness must match exactly, however close the tangents are, since vertices that
        // differ in it cannot share one value.
        return isNear(first.uv, second.uv) && dot(first.tangent, second.tangent) > limit &&
               handednessOf(first) == handednessOf(second);
    }
    void fromSource(void* vertex, const void* source, bool mirror) const override {
        const Source from = readSource(source);
        const CVector3 tangent = mirror ? -from.tangent : from.tangent;
        // Mirroring turns the tangent round and swaps the handedness between 0 and 0xFF. A tangent
        // of (1, 0, 0) with handedness 0 becomes (-1, 0, 0) with 0xFF, packed as 0xFF007F7F.
        const uint8_t handedness = mirror ? (from.handedness ? 0 : 0xFF) : from.handedness;
        write(vertex, BumpVertex{from.uv, tangent, packVector(tangent, handedness)});
    }
    void addToDeclaration(CVertexDeclarationDesc& declaration, uint16_t offset, UsageCounters& next) const override {
        declaration.addElement(offset, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD,
                               static_cast<uint8_t>(next.texCoord++));
        // The packed tangent follows the two floats directly, as in `RenderVertex`: a stream at
        // offset 16 has its tangent at 24.
        declaration.addElement(static_cast<uint16_t>(offset + sizeof(CVector2)), D3DDECLTYPE_D3DCOLOR,
                               D3DDECLUSAGE_TANGENT, static_cast<uint8_t>(next.tangent++));
    }

    void writeRenderData(void* destination, uint32_t stride, const void* vertices, uint32_t count) const override {
        writeEach<BumpVertex>(destination, stride, vertices, count, [](const BumpVertex& vertex) {
            return RenderVertex{vertex.uv, vertex.packed};
        });
    }

    // Files of the first form have the source's vertices.
    void readData(CChunkReader& reader, void* vertices, uint32_t count) const override {
        // The chunk identifier tells the forms apart. 0 means 21 bytes per vertex with the packed
        // tangent still to be computed; any other value is read as finished `BumpVertex` records.
        const bool isFirstForm = reader.openChunk() == 0;
        if (!isFirstForm) reader.readBlock(vertices, sizeof(BumpVertex) * count);
        for (uint32_t i = 0; isFirstForm && i < count; ++i) {
            BumpVertex vertex;
            // Fills the first two members in one go, which relies on their standing first and next
            // to each other in `BumpVertex`. The handedness byte comes after them in the file, so
            // it must be read second.
            reader.readBlock(&vertex, sizeof vertex.uv + sizeof vertex.tangent);
            vertex.packed = packVector(vertex.tangent, reader.readValue<uint8_t>());
            write(static_cast<char*>(vertices) + sizeof vertex * i, vertex);
        }
        reader.closeChunk();
    }

protected:
    // Written by `writeData`. It must not be 0, or `readData` would take the records for the first
    // form.
    uint32_t chunkIdentifier() const override { return 1; }

private:
    struct RenderVertex {
        CVector2 uv;
        D3DCOLOR tangent;
    };

    // `packVector` puts its alpha in the top byte, and that is where the handedness is kept.
    static uint32_t handednessOf(const BumpVertex& vertex) { return vertex.packed >> 24; }

    struct Source {
        CVector2 uv;
        CVector3 tangent;
        uint8_t handedness;
    };

    static Source readSource(const void* from) {
        const char* bytes = static_cast<const char*>(from);
        // The members are read by byte offset, because `Source` is padded and the data is not.
        return {read<CVector2>(bytes), read<CVector3>(bytes + 8), read<uint8_t>(bytes + 20)};
    }
};

class CStreamDescVColor final : public NumberedStream {
public:
    explicit CStreamDescVColor(uint32_t channel) : NumberedStream(colorKind, firstColor, channel) {}
    uint32_t getSize() const override { return sizeof(D3DCOLOR); }
    // Colours have no tolerance: one differing bit keeps two vertices apart.
    bool isEqual(const void* a, const void* b) const override { return read<D3DCOLOR>(a) == read<D3DCOLOR>(b); }
    void addToDeclaration(CVertexDeclarationDesc& declaration, uint16_t offset, UsageCounters& next) const override {
        declaration.addElement(offset, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, static_cast<uint8_t>(next.color++));
    }
    void writeRenderData(void* destination, uint32_t stride, const void* vertices, uint32_t count) const override {
        writeEach<D3DCOLOR>(destination, stride, vertices, count, std::identity());
    }
};

}  // namespace

D3DCOLOR packVector(const CVector3& vector, uint8_t alpha) {
    // x goes to red, y to green and z to blue, so the shader finds them in that order. Alpha is
    // widened before the shift, as 255 << 24 does not fit into an int.
    return static_cast<D3DCOLOR>(alpha) << 24 | packComponent(vector.x) << 16 | packComponent(vector.y) << 8 |
           packComponent(vector.z);
}

// The tests depend on the ranges rising in the order UV, bump, colour. Numbers between 0 and
// `firstUV` belong to no kind and give null, while everything from `firstColor` on is a colour.
std::unique_ptr<CStreamDescriptor> CStreamDescriptor::createById(uint32_t identifier) {
    if (identifier == 0) return std::make_unique<CStreamDescNormal>();
    if (identifier < firstUV) return nullptr;
    if (identifier < firstBump) return std::make_unique<CStreamDescTC2>(identifier - firstUV);
    if (identifier < firstColor) return std::make_unique<CStreamDescBump>(identifier - firstBump);
    return std::make_unique<CStreamDescVColor>(identifier - firstColor);
}

std::unique_ptr<CStreamDescriptor> CStreamDescriptor::readFromStream(CChunkReader& reader) {
    // Too high a channel would give the stream an identifier of another kind.
    const auto readIdentifier = [&](uint32_t first, uint32_t end) {
        const uint32_t channel = reader.readValue<uint32_t>();
        // Compared with the length of the range before adding, so a huge channel cannot wrap round
        // into a valid identifier.
        if (channel >= end - first) throw read_error("invalid format");
        return first + channel;
    };
    switch (reader.readValue<uint8_t>()) {
        case normalKind: return createById(0);
        case uvKind: return createById(readIdentifier(firstUV, firstBump));
        case bumpKind: return createById(readIdentifier(firstBump, firstColor));
        case colorKind: return createById(readIdentifier(firstColor, std::numeric_limits<uint32_t>::max()));
        default: throw read_error("invalid format");
    }
}

// Splits the ranges just as `createById` does, so a change to them concerns both. The second
// texture coordinate channel is called "UV1", as channels count from 0.
std::string CStreamDescriptor::getStreamName(uint32_t identifier) {
    if (identifier == 0) return "Normal";
    if (identifier < firstUV) return "unknown";
    if (identifier < firstBump) return "UV" + std::to_string(identifier - firstUV);
    if (identifier < firstColor) return "BumpUV" + std::to_string(identifier - firstBump);
    return "VColor" + std::to_string(identifier - firstColor);
}

void CStreamDescriptor::fromSource(void* vertex, const void* source, bool /*mirror*/) const {
    // Enough for kinds whose source has the same layout as the vertex and which mirroring does not
    // change, such as texture coordinates and colours. Normals and bump streams override it.
    std::memcpy(vertex, source, getSize());
}

void CStreamDescriptor::readData(CChunkReader& reader, void* vertices, uint32_t count) const {
    reader.openChunk();
    // The count is widened first, so that on 64-bit platforms the product cannot overflow 32 bits.
    reader.readBlock(vertices, size_t{count} * getSize());
    reader.closeChunk();
}

void CStreamDescriptor::writeData(CChunkWriter& writer, const void* vertices, uint32_t count) const {
    // Vertices are written just as they lie in memory, so a change to a vertex type changes the
    // file format and needs a new chunk identifier that `readData` tells apart.
    writer.beginChunk(chunkIdentifier());
    writer.writeBlock(vertices, size_t{count} * getSize());
    writer.endChunk();
}

}  // namespace renderer
