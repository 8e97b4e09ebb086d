#pragma once

#include <comptr.h>
#include <d3d9.h>
#include <array>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace renderer {

class RendererDevice;

// The layout of vertices: which elements lie where in which stream. Elements are sorted by stream and offset, so that
// equal layouts compare equal however they were put together.
class CVertexDeclarationDesc {
public:
    static constexpr size_t maxElements = 16;
    static constexpr uint32_t maxStreams = 16;
    static constexpr uint32_t maxTexCoords = 8;

    void reset() { *this = {}; }
    // A layout with more elements than fit is void: it gives no declaration.
    void addElement(const D3DVERTEXELEMENT9& element);
    void addElement(uint16_t stream, uint16_t offset, D3DDECLTYPE type, D3DDECLUSAGE usage, uint8_t usageIndex);
    void addElement(uint16_t offset, D3DDECLTYPE type, D3DDECLUSAGE usage, uint8_t usageIndex) {
        addElement(0, offset, type, usage, usageIndex);
    }

    std::span<const D3DVERTEXELEMENT9> elements() const { return {elements_.data(), count_}; }
    uint32_t streamCount() const { return streamCount_; }      // one more than the highest stream
    uint32_t texCoordCount() const { return texCoordCount_; }  // one more than the highest set of texture coordinates

    // Null for an empty or void layout, and for one that the device refuses.
    ComPtr<IDirect3DVertexDeclaration9> createD3DDeclaration(RendererDevice& device) const;

    bool operator<(const CVertexDeclarationDesc& other) const;

private:
    std::array<D3DVERTEXELEMENT9, maxElements> elements_ = {};
    uint32_t count_ = 0;
    uint32_t streamCount_ = 0;
    uint32_t texCoordCount_ = 0;
    bool overfull_ = false;
};

// "TEXCOORD1"; empty for a usage that shaders have no name for.
std::string semanticName(uint32_t usage, uint32_t usageIndex);

struct Semantic {
    uint32_t usage;
    uint32_t usageIndex;
};

// Throws std::runtime_error, "invalid semantic '...'".
Semantic parseSemantic(std::string_view text);

// Makes each declaration once and shares it. Those that nobody uses any more stay for a while, for objects that are
// built again.
class VDeclManager {
    struct Entry;

public:
    // A counted reference to a declaration.
    class Reference {
    public:
        Reference() = default;
        Reference(const Reference& other);
        Reference(Reference&& other) noexcept : entry_(std::move(other.entry_)) {}
        Reference& operator=(Reference other) noexcept {
            std::swap(entry_, other.entry_);
            return *this;
        }
        ~Reference();

        // Null for a layout that gives no declaration.
        IDirect3DVertexDeclaration9* get() const;
        explicit operator bool() const { return entry_ != nullptr; }
        bool operator==(const Reference&) const = default;

    private:
        friend class VDeclManager;
        explicit Reference(std::shared_ptr<Entry> entry);

        std::shared_ptr<Entry> entry_;
    };

    explicit VDeclManager(RendererDevice& device) : device_(device) {}

    Reference getDeclaration(const CVertexDeclarationDesc& desc);
    // The layout with further sets of texture coordinates, each in a stream of its own: pairs of floats, then colours.
    // Empty when there is no room for them. Asked before every draw, so it searches no layouts.
    Reference getExtendedDeclaration(const Reference& base, uint32_t float2Count, uint32_t colorCount);

    void logStatistics() const;

private:
    using Cache = std::map<CVertexDeclarationDesc, std::shared_ptr<Entry>>;

    void releaseDeclaration(Entry& entry);

    RendererDevice& device_;
    Cache cache_;
    std::list<Cache::iterator> idle_;  // oldest first
    size_t peak_ = 0;
};

}  // namespace renderer
