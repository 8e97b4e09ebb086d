/*
 * Creates vertex buffers on request and keeps some for common use: a dynamic one, one of zeros and
 * one with the corners of a square. Each CZeroInitVB registers its count while it lives, and the
 * zeros grow or shrink with the largest count registered. discard() gives the common buffers up,
 * and restore() makes them again, the zeros from the remembered count.
 */
#include "core/vertexbuffers.h"

#include <cstring>

namespace renderer {

CVBManager::CVBManager(RendererDevice& device)
    : device_(device),
      shared_(
          device, [this](uint32_t size) { return createDynamic(size); }, 0),
      registration_(device, this) {
    createQuadCorners();
}

std::shared_ptr<CVertexBuffer> CVBManager::createStaticOrThrow(uint32_t size, bool writeOnly) {
    // The managed pool keeps a copy in system memory, so those buffers survive a device loss; the
    // write-only ones do not.
    const BufferRequest request = writeOnly ? BufferRequest{D3DUSAGE_WRITEONLY, D3DFMT_VERTEXDATA, D3DPOOL_DEFAULT}
                                            : BufferRequest{0, D3DFMT_VERTEXDATA, D3DPOOL_MANAGED};
    auto buffer =
        createLoggedBuffer<IDirect3DVertexBuffer9>(device_, size, request, {"vbmanager", 44},
                                                   writeOnly ? "can't create write-only static vertex buffer of size "
                                                             : "can't create static vertex buffer of size ");
    return std::make_shared<CVertexBuffer>(total_, std::move(buffer), size);
}

std::shared_ptr<CVertexBufferDynamic> CVBManager::createDynamicOrThrow(uint32_t size) {
    constexpr BufferRequest request{D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY, D3DFMT_VERTEXDATA, D3DPOOL_DEFAULT};
    auto buffer = createLoggedBuffer<IDirect3DVertexBuffer9>(device_, size, request, {"vbmanager", 63},
                                                             "can't create dynamic vertex buffer of size ");
    return std::make_shared<CVertexBufferDynamic>(device_, total_, std::move(buffer), size, request,
                                                  CreationSite{"vertexbufferdynamic", 70});
}

std::unique_ptr<CVBManager::CDynamicRef> CVBManager::getDynamicRef(uint32_t size) {
    return std::make_unique<CDynamicRef>(shared_, size);
}

// Zeros

std::unique_ptr<CVBManager::CZeroInitVB> CVBManager::getZeroInitVB(uint32_t count) {
    return std::make_unique<CZeroInitVB>(*this, count);
}

CVBManager::CZeroInitVB::CZeroInitVB(CVBManager& manager, uint32_t count) : manager_(manager), count_(count) {
    // The count is registered last: if createZeros() throws, no destructor runs that could take it
    // out again.
    if (count > manager_.zeroCount_) manager_.createZeros(count);
    manager_.zeroUsers_.insert(count);
}

// The buffer shrinks when half of it would do for those who are left.
CVBManager::CZeroInitVB::~CZeroInitVB() {
    std::multiset<uint32_t>& users = manager_.zeroUsers_;
    // Erasing by iterator removes one entry; erasing by value would also remove other users with
    // the same count.
    users.erase(users.find(count_));
    const uint32_t largest = users.empty() ? 0 : *users.rbegin();
    // With 1000 zeros and a largest remaining count of 600 the buffer stays; with 400 it is made
    // anew for 400. With no users left it is freed.
    if (largest > manager_.zeroCount_ / 2) return;
    try {
        manager_.createZeros(largest);
    } catch (const std::exception&) {
        // The streams of those who are left read nothing until the device is restored.
    }
}

void CVBManager::createZeros(uint32_t count) {
    zeros_.reset();
    // Set before the early returns, so that restore() can later make what could not be made now.
    zeroCount_ = count;
    if (count == 0 || device_.isDeviceLost()) return;
    // Computed in 64 bits, as 0x40000000 units would come to 0 bytes in 32.
    const uint64_t wanted = uint64_t{count} * 4;
    if (wanted > std::numeric_limits<uint32_t>::max()) return;
    const auto size = static_cast<uint32_t>(wanted);
    ComPtr<IDirect3DVertexBuffer9> buffer;
    const HRESULT result = device_.createWithRecovery(RendererDevice::Recovery::retry, {"vbmanager", 125}, [&] {
        constexpr BufferRequest request{D3DUSAGE_WRITEONLY, D3DFMT_VERTEXDATA, D3DPOOL_DEFAULT};
        return createDeviceBuffer(*device_.device(), size, request, buffer);
    });
    if (FAILED(result)) return;
    zeros_ = std::make_shared<CVertexBuffer>(total_, std::move(buffer), size);
    if (void* data = zeros_->lock()) {
        std::memset(data, 0, size);
        zeros_->unlock();
    }
}

// The corners of a square

void CVBManager::createQuadCorners() {
    static constexpr CVector2 corners[] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
    quadCorners_ = createStatic(sizeof corners, true);
    if (!quadCorners_) return;
    if (void* data = quadCorners_->lock()) {
        std::memcpy(data, corners, sizeof corners);
        quadCorners_->unlock();
    }
}

// Loss of the device, statistics

void CVBManager::discard() {
    zeros_.reset();
    shared_.discard();
    quadCorners_.reset();
}

void CVBManager::restore() {
    createQuadCorners();
    createZeros(zeroCount_);
    shared_.restore();
}

uint32_t CVBManager::totalBytes() const {
    // The sum is kept in 64 bits and reported as at most 4294967295, instead of wrapping round.
    return static_cast<uint32_t>(std::min<uint64_t>(total_, std::numeric_limits<uint32_t>::max()));
}

void CVBManager::logStatistics() const {
    device_.log("VBManager: ZInit buffer: " + std::to_string(zeroCount_), LogLevel::statistics);
}

}  // namespace renderer
