#include "textures/texture.h"

#include "foundation/text.h"
#include "textures/surfaces.h"
#include "textures/texelinfo.h"
#include "textures/texturemanager.h"

#include <d3dx9.h>

namespace renderer {

// Textures of the device

DeviceTexture::DeviceTexture(TextureManagerLink manager, ComPtr<IDirect3DBaseTexture9> texture)
    : manager_(std::move(manager)),
      texture_(std::move(texture)),
      kind_(isCubeTexture(texture_.get()) ? TextureKind::cube : TextureKind::flat),
      memorySize_(getTextureMemorySize(texture_.get())) {}

void DeviceTexture::setTexture(ComPtr<IDirect3DBaseTexture9> texture) {
    texture_ = std::move(texture);
    if (texture_) kind_ = isCubeTexture(texture_.get()) ? TextureKind::cube : TextureKind::flat;
    memorySize_ = getTextureMemorySize(texture_.get());
}

void DeviceTexture::prepare(TextureKind kind) {
    if (kind != kind_ && manager()) manager()->getKindMismatchPlaceholder(kind_).prepare(kind);
}

IDirect3DBaseTexture9* DeviceTexture::getD3DTexture(TextureKind kind) {
    if (kind == kind_) return texture_.get();
    return manager() ? manager()->getKindMismatchPlaceholder(kind_).getD3DTexture(kind) : nullptr;
}

bool CTexture::onLastRelease() {
    if (manager()) manager()->removeTexture(*this);
    return true;
}

CTextureRaw::~CTextureRaw() {
    if (manager()) manager()->forgetCreatedBytes(getMemorySize());
}

// Labels

void CTextureGeneric::prepare(TextureKind kind) {
    constexpr UINT size = 128;
    constexpr D3DFORMAT format = D3DFMT_X1R5G5B5;
    ComPtr<IDirect3DBaseTexture9>& form = forms_[static_cast<size_t>(kind)];
    if (form || !*manager_) return;

    RendererDevice& device = (*manager_)->device();
    const bool cube = kind == TextureKind::cube;
    device.log(std::string(cube ? "Generating cube '" : "Generating 2D '") + title_ + "' texture", LogLevel::setting);
    const auto create = [&](auto&& call) {
        return SUCCEEDED(device.createWithRecovery(RendererDevice::Recovery::retry, {"texturegeneric", 60}, call));
    };
    if (cube) {
        ComPtr<IDirect3DCubeTexture9> texture;
        if (!create([&] {
                return device.device()->CreateCubeTexture(size, 1, 0, format, D3DPOOL_MANAGED, texture.put(), nullptr);
            }))
            return;
        for (uint32_t side = 0; side < 6; ++side) drawLabel(*surfaceOf(*texture, side, 0));
        form = ComPtr<IDirect3DBaseTexture9>(texture.get());
    } else {
        ComPtr<IDirect3DTexture9> texture;
        if (!create([&] {
                return device.device()->CreateTexture(size, size, 1, 0, format, D3DPOOL_MANAGED, texture.put(),
                                                      nullptr);
            }))
            return;
        drawLabel(*surfaceOf(*texture, 0, 0));
        form = ComPtr<IDirect3DBaseTexture9>(texture.get());
    }
}

void CTextureGeneric::drawLabel(IDirect3DSurface9& surface) const {
    constexpr INT lineHeight = 32;
    ::drawLabel(&surface, latin1ToWide(title_).c_str(), ground_, "Arial", lineHeight, FW_BOLD);
}

}  // namespace renderer
