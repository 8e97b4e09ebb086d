/*
 * Makes index buffers from fixed recipes that pair usage, format and pool with a creation site and
 * a failure text. Each creating method that throws holds its own recipe and passes it to the
 * private createStatic or createDynamic. These get the device resource from createResource and
 * wrap it together with total_, the byte count that the buffers of one manager share. The two
 * functions at the end stand apart and only reorder faces through D3DX.
 */
#include "core/indexbuffers.h"

namespace renderer {

// What tells one sort of buffer from another. The size is the only thing that a caller adds, so
// the recipes below can be constants.
struct CIBManager::Kind {
    BufferRequest request;
    CreationSite site;
    const char* failureText;
};

namespace {

constexpr DWORD dynamicUsage = D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY;

}  // namespace

// The shared buffer is made through the createDynamic that returns null, so a refusal there
// arrives as null and not as an exception. registration_ is declared after shared_ because discard
// and restore pass straight on to shared_, which must exist before the device can reach this
// object and as long as it can.
CIBManager::CIBManager(RendererDevice& device)
    : device_(device),
      shared_(
          device, [this](uint32_t size) { return createDynamic(size); }, 16),
      registration_(device, this) {}

// The pool decides what happens on a device reset: Direct3D restores a managed buffer from its
// copy in system memory, while one in the default pool loses its contents and has to be released
// first.
std::shared_ptr<CIndexBuffer> CIBManager::createStaticOrThrow(uint32_t size, bool writeOnly) {
    static constexpr Kind writeOnlyKind{{D3DUSAGE_WRITEONLY, D3DFMT_INDEX16, D3DPOOL_DEFAULT},
                                        {"ibmanager", 36},
                                        "can't create write-only static index buffer of size "};
    static constexpr Kind managedKind{
        {0, D3DFMT_INDEX16, D3DPOOL_MANAGED}, {"ibmanager", 36}, "can't create static index buffer of size "};
    return createStatic(writeOnly ? writeOnlyKind : managedKind, size);
}

std::shared_ptr<CIndexBuffer> CIBManager::createStatic32OrThrow(uint32_t size) {
    static constexpr Kind kind{
        {0, D3DFMT_INDEX32, D3DPOOL_MANAGED}, {"ibmanager", 61}, "can't create static 32-bit index buffer of size "};
    return createStatic(kind, size);
}

std::shared_ptr<CIndexBufferDynamic> CIBManager::createDynamicOrThrow(uint32_t size) {
    static constexpr Kind kind{{dynamicUsage, D3DFMT_INDEX16, D3DPOOL_DEFAULT},
                               {"ibmanager", 80},
                               "can't create dynamic index buffer of size "};
    return createDynamic(kind, size);
}

std::shared_ptr<CIndexBufferDynamic> CIBManager::createDynamic32OrThrow(uint32_t size) {
    static constexpr Kind kind{{dynamicUsage, D3DFMT_INDEX32, D3DPOOL_DEFAULT},
                               {"ibmanager", 99},
                               "can't create dynamic 32-bit index buffer of size "};
    return createDynamic(kind, size);
}

std::shared_ptr<CIndexBuffer> CIBManager::createStatic(const Kind& kind, uint32_t size) {
    return std::make_shared<CIndexBuffer>(total_, createResource(kind, size), size);
}

std::shared_ptr<CIndexBufferDynamic> CIBManager::createDynamic(const Kind& kind, uint32_t size) {
    return std::make_shared<CIndexBufferDynamic>(device_, total_, createResource(kind, size), size, kind.request,
                                                 CreationSite{"indexbufferdynamic", 70});
}

ComPtr<IDirect3DIndexBuffer9> CIBManager::createResource(const Kind& kind, uint32_t size) {
    return createLoggedBuffer<IDirect3DIndexBuffer9>(device_, size, kind.request, kind.site, kind.failureText);
}

std::unique_ptr<CIBManager::CDynamicRef> CIBManager::getDynamicRef(uint32_t size) {
    return std::make_unique<CDynamicRef>(shared_, size);
}

// The count has 64 bits and the result 32, so a larger total is capped and does not wrap: 5 GiB is
// reported as 4294967295, not as 1 GiB.
uint32_t CIBManager::totalBytes() const {
    return static_cast<uint32_t>(std::min<uint64_t>(total_, std::numeric_limits<uint32_t>::max()));
}

// The count of faces is rounded down, so 8 indices make 2 faces and the last two are ignored. D3DX
// writes one entry for each face, so remap must have room for indices.size() / 3 of them.
bool optimizeFaces16(std::span<const uint16_t> indices, uint32_t vertexCount, std::span<uint32_t> remap) {
    return SUCCEEDED(
        D3DXOptimizeFaces(indices.data(), static_cast<UINT>(indices.size() / 3), vertexCount, FALSE, remap.data()));
}

bool optimizeFaces32(std::span<const uint32_t> indices, uint32_t vertexCount, std::span<uint32_t> remap) {
    return SUCCEEDED(
        D3DXOptimizeFaces(indices.data(), static_cast<UINT>(indices.size() / 3), vertexCount, TRUE, remap.data()));
}

}  // namespace renderer
