#pragma once

#include "core/devicebuffer.h"

namespace renderer {

using CVertexBuffer = DeviceBuffer<IDirect3DVertexBuffer9>;
using CVertexBufferDynamic = DynamicDeviceBuffer<IDirect3DVertexBuffer9>;

// Makes all vertex buffers of a renderer and counts their bytes. Buffers in video memory are lost with the device: who
// owns one gives it up and makes it anew as an IDiscardable.
class CVBManager final : public IDiscardable {
public:
    explicit CVBManager(RendererDevice& device);

    // Buffers that are written only are in video memory. What the device refuses raises BufferError; the reason is
    // logged.
    std::shared_ptr<CVertexBuffer> createStaticOrThrow(uint32_t size, bool writeOnly);
    std::shared_ptr<CVertexBufferDynamic> createDynamicOrThrow(uint32_t size);
    // Null instead.
    std::shared_ptr<CVertexBuffer> createStatic(uint32_t size, bool writeOnly) {
        return nullIfRefused([&] { return createStaticOrThrow(size, writeOnly); });
    }
    std::shared_ptr<CVertexBufferDynamic> createDynamic(uint32_t size) {
        return nullIfRefused([&] { return createDynamicOrThrow(size); });
    }

    // A share in the one dynamic buffer that all who fill, draw and forget use together.
    using CDynamicRef = SharedDynamicBuffer<CVertexBufferDynamic>::Request;
    std::unique_ptr<CDynamicRef> getDynamicRef(uint32_t size);

    // Zeros, for streams that a mesh lacks and a shader reads. One buffer serves all.
    class CZeroInitVB {
    public:
        CZeroInitVB(CVBManager& manager, uint32_t count);
        ~CZeroInitVB();
        CZeroInitVB(const CZeroInitVB&) = delete;
        CZeroInitVB& operator=(const CZeroInitVB&) = delete;

        IDirect3DVertexBuffer9* get() const { return manager_.zeros_ ? manager_.zeros_->get() : nullptr; }

    private:
        CVBManager& manager_;
        uint32_t count_;
    };
    std::unique_ptr<CZeroInitVB> getZeroInitVB(uint32_t count);  // in units of four bytes

    // The corners (-1, -1), (-1, 1), (1, 1), (1, -1) of a square.
    CVertexBuffer* quadCorners() const { return quadCorners_.get(); }

    uint32_t totalBytes() const;
    void logStatistics() const;

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    void discard() override;
    void restore() override;

private:
    void createQuadCorners();
    void createZeros(uint32_t count);

    RendererDevice& device_;
    uint64_t total_ = 0;
    std::shared_ptr<CVertexBuffer> quadCorners_;
    std::shared_ptr<CVertexBuffer> zeros_;
    uint32_t zeroCount_ = 0;
    std::multiset<uint32_t> zeroUsers_;
    SharedDynamicBuffer<CVertexBufferDynamic> shared_;
    DiscardableRegistration registration_;
};

}  // namespace renderer
