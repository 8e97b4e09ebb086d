/*
 * Decides what a sampler gets for a texture, above all when a shader reads it as the wrong kind.
 * In that case both prepare and getD3DTexture turn to the manager's placeholder for the texture's
 * own kind, in the form that the shader reads. A label is drawn in prepare and only looked up in
 * getD3DTexture, so prepare has to come first. The manager is reached through a shared link and
 * may be gone, so it is tested before use.
 */
#include "textures/texture.h"

#include "foundation/text.h"
#include "textures/surfaces.h"
#include "textures/texelinfo.h"
#include "textures/texturemanager.h"

#include <d3dx9.h>

namespace renderer {

// Textures of the device

DeviceTexture::DeviceTexture(TextureManagerLink manager, ComPtr<IDirect3DBaseTexture9> texture, WText name)
    : manager_(std::move(manager)),
      texture_(std::move(texture)),
      name_(std::move(name)),
      kind_(isCubeTexture(texture_.get()) ? TextureKind::cube : TextureKind::flat),
      memorySize_(getTextureMemorySize(texture_.get())) {}

void DeviceTexture::setTexture(ComPtr<IDirect3DBaseTexture9> texture) {
    texture_ = std::move(texture);
    // Without a texture the old kind stays, so a shader of that kind goes on getting null instead
    // of a label.
    if (texture_) kind_ = isCubeTexture(texture_.get()) ? TextureKind::cube : TextureKind::flat;
    memorySize_ = getTextureMemorySize(texture_.get());
}

void DeviceTexture::prepare(TextureKind kind) {
    if (kind == kind_ || !manager()) return;
    manager()->getKindMismatchPlaceholder(kind_).prepare(kind);
    // The label says what is wrong, but not with which texture.
    if (name_.empty() || std::exchange(mismatchReported_, true)) return;
    manager()->core().log(
        "tex/" + wideToUtf8(name_) +
            (kind_ == TextureKind::cube ? " is a cube, drawn as a picture" : " is a picture, used as a cube"),
        LogLevel::error);
}

IDirect3DBaseTexture9* DeviceTexture::getD3DTexture(TextureKind kind) {
    if (kind == kind_) return texture_.get();
    return manager() ? manager()->getKindMismatchPlaceholder(kind_).getD3DTexture(kind) : nullptr;
}

bool CTexture::onLastRelease() {
    // The manager is told while the object is still whole; returning true then lets Release delete
    // it.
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

    RendererDevice& device = (*manager_)->core();
    const bool cube = kind == TextureKind::cube;
    device.log(std::string(cube ? "Generating cube '" : "Generating 2D '") + title_ + "' texture", LogLevel::setting);
    const auto create = [&](auto texture, uint32_t sides) {
        if (FAILED(device.createTexture(RendererDevice::Recovery::retry, {"texturegeneric", 60}, {size, size, format},
                                        texture)))
            return;
        for (uint32_t side = 0; side < sides; ++side) drawLabel(*surfaceOf(*texture, side, 0));
        // Set only when all sides are drawn: after a failure the form stays null, and the next
        // prepare tries again.
        form = ComPtr<IDirect3DBaseTexture9>(texture.get());
    };
    if (cube)
        create(ComPtr<IDirect3DCubeTexture9>(), 6);
    else
        create(ComPtr<IDirect3DTexture9>(), 1);
}

void CTextureGeneric::drawLabel(IDirect3DSurface9& surface) const {
    constexpr INT lineHeight = 32;
    ::drawLabel(&surface, latin1ToWide(title_).c_str(), ground_, "Arial", lineHeight, FW_BOLD);
}

}  // namespace renderer
