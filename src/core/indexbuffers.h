#pragma once

#include "core/devicebuffer.h"

#include <span>

namespace renderer {

using CIndexBuffer = DeviceBuffer<IDirect3DIndexBuffer9>;
using CIndexBufferDynamic = DynamicDeviceBuffer<IDirect3DIndexBuffer9>;

// Makes all index buffers of a renderer and counts their bytes. Sizes are in bytes; indices have 16 bits where the name
// does not say otherwise.
class CIBManager final : public IDiscardable {
public:
    explicit CIBManager(RendererDevice& device);

    // Buffers that are written only are in video memory. What the device refuses raises BufferError; the reason is
    // logged.
    std::shared_ptr<CIndexBuffer> createStaticOrThrow(uint32_t size, bool writeOnly);
    std::shared_ptr<CIndexBuffer> createStatic32OrThrow(uint32_t size);
    std::shared_ptr<CIndexBufferDynamic> createDynamicOrThrow(uint32_t size);
    std::shared_ptr<CIndexBufferDynamic> createDynamic32OrThrow(uint32_t size);
    // Null instead.
    std::shared_ptr<CIndexBuffer> createStatic(uint32_t size, bool writeOnly) {
        return nullIfRefused([&] { return createStaticOrThrow(size, writeOnly); });
    }
    std::shared_ptr<CIndexBuffer> createStatic32(uint32_t size) {
        return nullIfRefused([&] { return createStatic32OrThrow(size); });
    }
    std::shared_ptr<CIndexBufferDynamic> createDynamic(uint32_t size) {
        return nullIfRefused([&] { return createDynamicOrThrow(size); });
    }
    std::shared_ptr<CIndexBufferDynamic> createDynamic32(uint32_t size) {
        return nullIfRefused([&] { return createDynamic32OrThrow(size); });
    }

    // A share in the one dynamic buffer that all who fill, draw and forget use together.
    using CDynamicRef = SharedDynamicBuffer<CIndexBufferDynamic>::Request;
    std::unique_ptr<CDynamicRef> getDynamicRef(uint32_t size);

    uint32_t totalBytes() const;

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    void discard() override { shared_.discard(); }
    void restore() override { shared_.restore(); }

private:
    struct Kind;
    std::shared_ptr<CIndexBuffer> createStatic(const Kind& kind, uint32_t size);
    std::shared_ptr<CIndexBufferDynamic> createDynamic(const Kind& kind, uint32_t size);
    ComPtr<IDirect3DIndexBuffer9> createResource(const Kind& kind, uint32_t size);

    RendererDevice& device_;
    uint64_t total_ = 0;
    SharedDynamicBuffer<CIndexBufferDynamic> shared_;
    DiscardableRegistration registration_;
};

// An order of faces that the vertex cache likes: face i moves to remap[i]. False when the indices are not fit for it.
bool optimizeFaces16(std::span<const uint16_t> indices, uint32_t vertexCount, std::span<uint32_t> remap);
bool optimizeFaces32(std::span<const uint32_t> indices, uint32_t vertexCount, std::span<uint32_t> remap);

}  // namespace renderer
