/*
 * Implements the pictures that hosts draw or write into and that materials bind as textures. The
 * shared base asks getD3DTexture for everything it knows about a picture, so size, alpha and
 * memory follow whatever texture is there at that moment, and there may be none. Render targets
 * are the kind that loses its texture with the device: discard drops it and restore builds a new
 * one, while the target surface object stays the same. The content counts as lost until a texture
 * exists and the host has cleared the flag.
 */
#include "textures/renderimages.h"

#include "core/formatinfo.h"
#include "textures/texelinfo.h"
#include "textures/texturemanager.h"

#include <d3dx9.h>
#include <cstring>

namespace renderer {

namespace {

// The result code is dropped on purpose of the return value: a refused creation leaves the pointer
// null, and callers test that.
ComPtr<IDirect3DTexture9> createTexture(RendererDevice& device, CreationSite site, uint32_t width, uint32_t height,
                                        DWORD usage, bool alpha, D3DPOOL pool) {
    ComPtr<IDirect3DTexture9> texture;
    device.createTexture(RendererDevice::Recovery::retry, site,
                         {width, height, alpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8, usage, pool}, texture);
    return texture;
}

}  // namespace

// What materials bind

template <typename Interface>
void CRImageBase<Interface>::CInstance::prepare(TextureKind kind) {
    // A picture is flat. Where a material wants another kind, a placeholder stands in, and without
    // a manager there is none. getD3DTexture has to decide in the same way, or what was prepared
    // would not be what is bound.
    if (kind == TextureKind::flat) return image_.prepare();
    CTextureManager* manager = *image_.manager_;
    if (manager) manager->getKindMismatchPlaceholder(TextureKind::flat).prepare(kind);
}

template <typename Interface>
IDirect3DBaseTexture9* CRImageBase<Interface>::CInstance::getD3DTexture(TextureKind kind) {
    if (kind == TextureKind::flat) return image_.getD3DTexture().get();  // the picture keeps it
    CTextureManager* manager = *image_.manager_;
    return manager ? manager->getKindMismatchPlaceholder(TextureKind::flat).getD3DTexture(kind) : nullptr;
}

// All pictures

template <typename Interface>
CRImageBase<Interface>::CRImageBase(CTextureManager& manager) : manager_(manager.link()) {}

// The result is untyped, so each cast must name exactly the interface asked for: with several
// bases their addresses differ. No reference is added. Derived classes test their own ids first
// and pass on the rest.
template <typename Interface>
void* CRImageBase<Interface>::query(uint32_t wanted) {
    if (wanted == IImage::id) return static_cast<IImage*>(this);
    if (wanted == CRImageImpl::id) return static_cast<CRImageImpl*>(this);
    return nullptr;
}

template <typename Interface>
D3DSURFACE_DESC CRImageBase<Interface>::describe() {
    // Stays all zeros without a texture, which makes the size 0 by 0 and the format unknown.
    D3DSURFACE_DESC desc = {};
    if (const ComPtr<IDirect3DTexture9> texture = getD3DTexture()) texture->GetLevelDesc(0, &desc);
    return desc;
}

template <typename Interface>
void CRImageBase<Interface>::getSize(uint32_t* width, uint32_t* height) {
    const D3DSURFACE_DESC desc = describe();
    *width = desc.Width;
    *height = desc.Height;
}

template <typename Interface>
bool CRImageBase<Interface>::hasAlpha() {
    return formatHasAlpha(describe().Format);
}

// Writes one byte a texel with no gaps between rows, so the buffer needs width times height of the
// area: from (10, 20) to (42, 36) that is 32 by 16, or 512 bytes. On any failure the buffer is
// left as it was.
template <typename Interface>
void CRImageBase<Interface>::readAlpha(uint8_t* alpha, const Rect* area) {
    const ComPtr<IDirect3DTexture9> texture = getD3DTexture();
    ComPtr<IDirect3DSurface9> source, opacity;
    if (!*manager_ || !texture || FAILED(texture->GetSurfaceLevel(0, source.put()))) return;
    const D3DSURFACE_DESC desc = describe();
    const RECT all = {0, 0, static_cast<LONG>(desc.Width), static_cast<LONG>(desc.Height)};
    const RECT part = area ? RECT{area->left, area->top, area->right, area->bottom} : all;
    // Right and bottom are exclusive. In a 64 by 64 picture, a right edge of 64 passes and 65 does
    // not; an area from 8 to 8 is empty and is refused as well.
    if (part.left < 0 || part.top < 0 || part.right > all.right || part.bottom > all.bottom ||
        part.left >= part.right || part.top >= part.bottom)
        return;

    const auto width = static_cast<UINT>(part.right - part.left), height = static_cast<UINT>(part.bottom - part.top);
    RendererDevice& device = (*manager_)->core();
    const HRESULT created = device.createWithRecovery(RendererDevice::Recovery::retry, {"rimagebase", 78}, [&] {
        return device.device()->CreateOffscreenPlainSurface(width, height, D3DFMT_A8, D3DPOOL_SCRATCH, opacity.put(),
                                                            nullptr);
    });
    D3DLOCKED_RECT locked;
    if (FAILED(created) ||
        FAILED(D3DXLoadSurfaceFromSurface(opacity.get(), nullptr, nullptr, source.get(), nullptr, &part, D3DX_DEFAULT,
                                          0)) ||
        FAILED(opacity->LockRect(&locked, nullptr, D3DLOCK_READONLY)))
        return;
    // Rows are copied one at a time because the pitch can be larger than the width.
    for (UINT row = 0; row < height; ++row)
        std::memcpy(alpha + size_t{row} * width, static_cast<const char*>(locked.pBits) + size_t{row} * locked.Pitch,
                    width);
    opacity->UnlockRect();
}

template <typename Interface>
TextureSourcePtr CRImageBase<Interface>::createInstance() {
    // All users share the one source inside the picture. The reference taken here is given back by
    // the source's release, which passes it on to the picture.
    AddRef();
    return TextureSourcePtr(&source_);
}

template <typename Interface>
ComPtr<IDirect3DBaseTexture9> CRImageBase<Interface>::getBaseTexture() {
    return ComPtr<IDirect3DBaseTexture9>(getD3DTexture().get());
}

template <typename Interface>
uint32_t CRImageBase<Interface>::getMemorySize() {
    return getTextureMemorySize(getD3DTexture().get());
}

// The members are defined in this file, so the template has to be instantiated here for each
// interface. A new kind of picture with another interface needs its own line.
template class CRImageBase<IImage>;
template class CRImageBase<IImageCustom>;
template class CRImageBase<IImageRT>;

// The kinds of pictures

ComPtr<IDirect3DTexture9> CRImage::getD3DTexture() {
    // Asked anew each time, as the source may show another texture after it has advanced. Asking
    // for the flat kind is what the cast below relies on.
    IDirect3DBaseTexture9* texture = source_->getD3DTexture(TextureKind::flat);
    return ComPtr(static_cast<IDirect3DTexture9*>(texture));
}

// Managed textures survive a lost device, so this kind needs no discard and restore.
CRImageCustom::CRImageCustom(CTextureManager& manager, uint32_t width, uint32_t height, bool alpha)
    : CRImageBase(manager),
      texture_(createTexture(manager.core(), {"rimagecustom", 10}, width, height, 0, alpha, D3DPOOL_MANAGED)) {}

void* CRImageCustom::query(uint32_t wanted) {
    return wanted == IImageCustom::id ? static_cast<IImageCustom*>(this) : CRImageBase::query(wanted);
}

void* CRImageCustom::lock(uint32_t* pitch) {
    D3DLOCKED_RECT locked;
    // The pitch is written only on success. Call unlock only after a lock that returned a pointer.
    if (!texture_ || FAILED(texture_->LockRect(0, &locked, nullptr, 0))) return nullptr;
    *pitch = static_cast<uint32_t>(locked.Pitch);
    return locked.pBits;
}

void CRImageCustom::unlock() {
    if (texture_) texture_->UnlockRect(0);
}

// Members are built in the order of their declaration, and that order matters: the texture needs
// device, size and alpha, and the flag needs the texture. The registration comes last, so that
// discard and restore find a complete picture.
CRImageRT::CRImageRT(CTextureManager& manager, uint32_t width, uint32_t height, bool alpha)
    : CRImageBase(manager),
      device_(manager.core()),
      width_(width),
      height_(height),
      alpha_(alpha),
      texture_(createContent({"rimagert", 16})),
      target_(new CTargetSurface(device_, manager.core().renderer())),
      contentLost_(!texture_),
      registration_(device_, this) {
    updateTarget();
}

void* CRImageRT::query(uint32_t wanted) {
    if (wanted == IImageRT::id) return static_cast<IImageRT*>(this);
    if (wanted == IDiscardable::id) return static_cast<IDiscardable*>(this);
    return CRImageBase::query(wanted);
}

// Render targets must be in the default pool, which has to be emptied before a lost device can be
// reset.
ComPtr<IDirect3DTexture9> CRImageRT::createContent(CreationSite site) {
    return createTexture(device_, site, width_, height_, D3DUSAGE_RENDERTARGET, alpha_, D3DPOOL_DEFAULT);
}

// Call this after each change of texture_. Without a texture the target gets a null surface and so
// lets go of the old one.
void CRImageRT::updateTarget() {
    ComPtr<IDirect3DSurface9> color;
    if (texture_) texture_->GetSurfaceLevel(0, color.put());
    target_->setSurface(std::move(color));
}

ComPtr<IDirect3DSurface9> CRImageRT::createDepth(CreationSite site) {
    ComPtr<IDirect3DSurface9> depth;
    device_.createWithRecovery(RendererDevice::Recovery::retry, site, [&] {
        return device_.device()->CreateDepthStencilSurface(width_, height_, D3DFMT_D24S8, D3DMULTISAMPLE_NONE, 0, FALSE,
                                                           depth.put(), nullptr);
    });
    return depth;
}

void CRImageRT::ensureDepth() {
    if (hasDepth_) return;
    // Set before anything is created, because restore looks at it. If there is no texture now, or
    // if it is lost during the creation below, restore brings the depth along with it.
    hasDepth_ = true;
    if (!texture_) return;
    // A creation that runs out of memory builds this picture anew, with its depth.
    ComPtr<IDirect3DSurface9> depth = createDepth({"rimagert", 66});
    // A depth surface that restore has already set is kept, and the one made here is dropped.
    if (texture_ && !target_->getDepthSurface()) target_->setDepthSurface(std::move(depth));
}

// Only a lost device takes away what somebody draws into: when it is video memory that is looked for, the device goes
// on drawing there.
void CRImageRT::discard() {
    if (target_->isLocked() && SUCCEEDED(device_.device()->TestCooperativeLevel())) return;
    texture_.reset();
    // The target's surface belongs to the texture and would keep its memory alive, so it has to go
    // as well.
    updateTarget();
    target_->setDepthSurface({});
    contentLost_ = true;
}

void CRImageRT::restore() {
    // A texture that discard spared is kept. After a failed creation it is still null, so a later
    // call tries again.
    if (texture_) return;
    // contentLost_ stays true, since the new texture does not have the old picture;
    // clearContentLost is for the host to call once it has drawn again.
    texture_ = createContent({"rimagert", 81});
    updateTarget();
    if (texture_ && hasDepth_) target_->setDepthSurface(createDepth({"rimagert", 86}));
}

CEmptySource& CEmptySource::instance() {
    // One object serves all tables. Its release does nothing, so it can be handed out any number
    // of times.
    static CEmptySource source;
    return source;
}

}  // namespace renderer
