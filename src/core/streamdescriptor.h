#pragma once

#include "norvane/base.h"

#include <d3d9.h>
#include <cstdint>
#include <memory>

class CChunkReader;
class CChunkWriter;

namespace renderer {

class CVertexDeclarationDesc;

// The codec of one stream of vertex attributes beside the positions: a normal, texture coordinates, texture coordinates
// with a tangent (for bump mapping), or colours. Each has three forms of a vertex:
//
//               source (imported)        memory                       device
//   normal      x y z                    x y z                        packed colour
//   UV          u v                      u v                          u v
//   bump UV     u v, x y z, byte w       u v, x y z, packed colour    u v, packed colour
//   colour      colour                   colour                       colour
class CStreamDescriptor {
public:
    // Identifiers: 0 the normal, 1000 to 1099 UV channels, 1100 to 1999 bump UV channels, from 2000 colour channels.
    static constexpr uint32_t firstUV = 1000, firstBump = 1100, firstColor = 2000;

    // Null for an identifier that names no stream.
    static std::unique_ptr<CStreamDescriptor> createById(uint32_t identifier);
    // Throws read_error.
    static std::unique_ptr<CStreamDescriptor> readFromStream(CChunkReader& reader);
    // "UV3"; "unknown" for an identifier that names no stream.
    static std::string getStreamName(uint32_t identifier);

    // The next free index of each usage, while a declaration is put together.
    struct UsageCounters {
        uint16_t texCoord = 0, tangent = 0, color = 0;
    };

    virtual ~CStreamDescriptor() = default;
    virtual uint32_t getId() const = 0;
    virtual uint32_t getSize() const = 0;  // bytes in memory
    virtual uint32_t getSourceSize() const { return getSize(); }
    virtual uint32_t getRenderSize() const { return getSize(); }
    // Whether two source vertices are near enough to be one.
    virtual bool isEqual(const void* a, const void* b) const = 0;
    virtual void fromSource(void* vertex, const void* source, bool mirror) const;
    virtual void addToDeclaration(CVertexDeclarationDesc& declaration, uint16_t offset, UsageCounters& next) const = 0;
    // In memory, the values of a stream lie one behind the other; on the device, the streams of a vertex do.
    virtual void writeRenderData(void* destination, uint32_t stride, const void* vertices, uint32_t count) const = 0;

    virtual void writeHeader(CChunkWriter& writer) const = 0;
    virtual void readData(CChunkReader& reader, void* vertices, uint32_t count) const;
    void writeData(CChunkWriter& writer, const void* vertices, uint32_t count) const;

protected:
    virtual uint32_t chunkIdentifier() const { return 0; }
};

// A vertex of a bump stream in memory.
struct BumpVertex {
    CVector2 uv;
    CVector3 tangent;
    D3DCOLOR packed;  // the tangent, with its handedness as alpha: 0, or 255 where the binormal is -(normal x tangent)
};
static_assert(sizeof(BumpVertex) == 24);

// A unit vector as a colour: red x, green y, blue z. Alpha is free.
D3DCOLOR packVector(const CVector3& vector, uint8_t alpha = 0);

}  // namespace renderer
