/*
 * Implements the surfaces and textures that a caller locks, fills and passes around. A texture
 * owns the driver's image, the copy in memory and one Surface for each face and level; the calls
 * of both texture kinds find that Surface and leave the work to it. Locking hands out a pointer
 * into memory, and unlocking after a write brings the locked rectangle to the driver. Surfaces on
 * their own take the same path, but own their storage and memory themselves.
 */
#include "device/image.h"

#include "device/device.h"
#include "image/pixelformat.h"

#include <algorithm>

namespace device {

namespace {

// Pool, usage and format stay those of the texture, so a level follows the same rules for locking.
ImageShape levelShape(const ImageShape& texture, UINT level) {
    ImageShape shape = texture;
    shape.width = image::levelEdge(texture.width, level);
    shape.height = image::levelEdge(texture.height, level);
    shape.levels = 1;
    return shape;
}

// Scratch and system memory is never drawn with.
std::unique_ptr<DriverImage> createStorage(Device& device, const ImageShape& shape) {
    if (shape.pool == D3DPOOL_SYSTEMMEM || shape.pool == D3DPOOL_SCRATCH) return nullptr;
    auto created = device.driver().createImage(shape);
    if (!created) throw OutOfVideoMemory();
    return created;
}

// Of the default pool only dynamic textures have a copy in memory; the levels of the others cannot
// be locked.
bool isKeptInMemory(const ImageShape& texture) {
    return texture.pool != D3DPOOL_DEFAULT || texture.usage & D3DUSAGE_DYNAMIC;
}

Lifetime::AtReset ruleFor(D3DPOOL pool) {
    return pool == D3DPOOL_DEFAULT ? Lifetime::AtReset::mustBeGone : Lifetime::AtReset::survives;
}
}  // namespace

// In a block format, edges have to lie on multiples of 4, except that right and bottom may also
// end with the surface. At a width of 10, columns 4 to 10 pass, while 4 to 6 do not.
bool isPart(const RECT& rect, const Surface& surface) {
    const RECT area = surface.area();
    if (rect.left < 0 || rect.top < 0 || rect.right > area.right || rect.bottom > area.bottom) return false;
    if (rect.left >= rect.right || rect.top >= rect.bottom) return false;
    if (!surface.format().block) return true;
    return rect.left % 4 == 0 && rect.top % 4 == 0 && (rect.right % 4 == 0 || rect.right == area.right) &&
           (rect.bottom % 4 == 0 || rect.bottom == area.bottom);
}

// For block formats the bytes are those of a whole block, and x and y are rounded down to its
// corner. With 16 bytes a block and a pitch of 64, the texel at (8, 4) is in row 1, column 2, at
// byte 64 + 32 = 96.
uint8_t* texelAt(const image::Texels& texels, LONG x, LONG y) {
    const LONG edge = texels.format->block ? 4 : 1;
    const size_t row = static_cast<size_t>(y / edge);
    const size_t column = static_cast<size_t>(x / edge);
    return texels.bytes + row * texels.pitch + column * texels.format->bytes;
}

Surface::Surface(Device& device, const ImageShape& shape, bool lockable, AtReset atReset)
    : Object(device, atReset), shape_(shape), lockable_(lockable), storage_(createStorage(device, shape)) {
    if (!lockable) return;
    memory_ = image::Image(*shape.format, shape.width, shape.height);
    texels_ = memory_.texels(0, 0);
}

// A level has neither storage nor memory of its own: its texels point into the texture's memory,
// which therefore has to be in place before the level is made and must not be replaced afterwards.
Surface::Surface(TextureImages& texture, UINT face, UINT level)
    : Object(PartOf{texture}),
      shape_(levelShape(texture.shape(), level)),
      texture_(&texture),
      face_(face),
      level_(level),
      lockable_(isKeptInMemory(shape_)) {
    if (texture.memory().bytes) texels_ = texture.memory().texels(face, level);
}

HRESULT Surface::GetDevice(IDirect3DDevice9** owner) {
    return give(&device(), owner);
}

HRESULT Surface::GetDesc(D3DSURFACE_DESC* desc) {
    if (!desc) return D3DERR_INVALIDCALL;
    *desc = {format().format,
             D3DRTYPE_SURFACE,
             shape_.usage,
             shape_.pool,
             isMultisampled() ? D3DMULTISAMPLE_NONMASKABLE : D3DMULTISAMPLE_NONE,
             shape_.quality,
             shape_.width,
             shape_.height};
    return D3D_OK;
}

DriverImage* Surface::storage() const {
    return texture_ ? texture_->storage() : storage_.get();
}

// Only one lock at a time is allowed, and without a rectangle it covers the whole surface. A
// refused call leaves the state of the lock unchanged.
HRESULT Surface::LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) {
    const RECT wanted = rect ? *rect : area();
    if (!locked || !lockable_ || lock_ != Lock::none || !isPart(wanted, *this)) return D3DERR_INVALIDCALL;
    // What was drawn to is read back; a texture's texels only ever come from memory.
    if (storage_ && !(flags & D3DLOCK_DISCARD)) device().driver().read(*this, texels());
    lock_ = flags & D3DLOCK_READONLY ? Lock::reading : Lock::writing;
    // Kept for UnlockRect, which is not told what was locked.
    lockedRect_ = wanted;
    locked->Pitch = static_cast<INT>(texels().pitch);
    locked->pBits = texelAt(texels(), wanted.left, wanted.top);
    device().noteLock("LockRect", *this, flags);
    return D3D_OK;
}

HRESULT Surface::UnlockRect() {
    if (lock_ == Lock::none) return D3DERR_INVALIDCALL;
    // After a lock for reading only, the driver's side is still right and nothing is sent.
    if (lock_ == Lock::writing) upload(lockedRect_);
    lock_ = Lock::none;
    return D3D_OK;
}

// Does nothing for system and scratch memory, which have no storage. The rectangle has to start on
// a block, since texelAt rounds down.
void Surface::upload(const RECT& rect) {
    if (storage()) device().driver().write(*this, rect, texelAt(texels(), rect.left, rect.top), texels().pitch);
}

TextureImages::TextureImages(Device& device, const ImageShape& shape, image::Image memory)
    : Lifetime(device, ruleFor(shape.pool)),
      shape_(shape),
      storage_(createStorage(device, shape)),
      memory_(std::move(memory)) {
    const DriverTurn turn(device.driver());
    // Has to be asked before memory is allocated below, or new texels without content would be
    // uploaded too. Memory that comes along is kept in any pool, and needs the levels and faces of
    // the shape.
    const bool filled = memory_.bytes != nullptr;
    if (!filled && isKeptInMemory(shape)) {
        memory_ = image::Image(*shape.format, shape.width, shape.height, levelCount(), shape.faces);
    }
    // surface() relies on this order, with all levels of one face before the next face. In a cube
    // of 3 levels, face 2, level 1 is at 2 * 3 + 1 = 7.
    for (UINT face = 0; face < shape.faces; ++face) {
        for (UINT level = 0; level < levelCount(); ++level) {
            surfaces_.push_back(std::make_unique<Surface>(*this, face, level));
            if (filled) surfaces_.back()->upload(surfaces_.back()->area());
        }
    }
}

UINT TextureImages::levelCount() const {
    // The lower levels of an automatic chain are nobody's business.
    return shape_.usage & D3DUSAGE_AUTOGENMIPMAP ? 1 : shape_.levels;
}

Surface* TextureImages::surface(UINT face, UINT level) {
    return face < shape_.faces && level < levelCount() ? surfaces_[face * levelCount() + level].get() : nullptr;
}

HRESULT Texture::GetDevice(IDirect3DDevice9** owner) {
    return give(&device(), owner);
}

HRESULT Texture::GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) {
    Surface* found = surface(0, level);
    return found ? found->GetDesc(desc) : D3DERR_INVALIDCALL;
}

// The reference that give() adds counts for the whole texture, so a caller who keeps only a level
// keeps all of it alive.
HRESULT Texture::GetSurfaceLevel(UINT level, IDirect3DSurface9** out) {
    Surface* found = surface(0, level);
    return found ? give(found, out) : D3DERR_INVALIDCALL;
}

HRESULT Texture::LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) {
    Surface* found = surface(0, level);
    return found ? found->LockRect(locked, rect, flags) : D3DERR_INVALIDCALL;
}

HRESULT Texture::UnlockRect(UINT level) {
    Surface* found = surface(0, level);
    return found ? found->UnlockRect() : D3DERR_INVALIDCALL;
}

HRESULT CubeTexture::GetDevice(IDirect3DDevice9** owner) {
    return give(&device(), owner);
}

HRESULT CubeTexture::GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) {
    Surface* found = surface(0, level);
    return found ? found->GetDesc(desc) : D3DERR_INVALIDCALL;
}

// The face becomes unsigned in surface(), so a negative one is out of range as well and finds
// nothing.
HRESULT CubeTexture::GetCubeMapSurface(D3DCUBEMAP_FACES face, UINT level, IDirect3DSurface9** out) {
    Surface* found = surface(face, level);
    return found ? give(found, out) : D3DERR_INVALIDCALL;
}

HRESULT CubeTexture::LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rect,
                              DWORD flags) {
    Surface* found = surface(face, level);
    return found ? found->LockRect(locked, rect, flags) : D3DERR_INVALIDCALL;
}

HRESULT CubeTexture::UnlockRect(D3DCUBEMAP_FACES face, UINT level) {
    Surface* found = surface(face, level);
    return found ? found->UnlockRect() : D3DERR_INVALIDCALL;
}

// The interface and TextureImages are separate bases of the same object, at different addresses.
// The cast has to go through the concrete class, which GetType tells, for the pointer to be
// adjusted.
TextureImages* texturePart(IDirect3DBaseTexture9* texture) {
    if (!texture) return nullptr;
    if (texture->GetType() == D3DRTYPE_CUBETEXTURE) return static_cast<CubeTexture*>(texture);
    return static_cast<Texture*>(texture);
}

// The way back, where the number of faces tells the class: a CubeTexture has to be made with a
// shape of exactly 6 faces, and a Texture with any other number.
IDirect3DBaseTexture9* callersPart(TextureImages* texture) {
    if (!texture) return nullptr;
    if (texture->shape().faces == 6) return static_cast<CubeTexture*>(texture);
    return static_cast<Texture*>(texture);
}

}  // namespace device
