#pragma once

#include "device/driver.h"
#include "device/lifetime.h"
#include "image/image.h"

#include <memory>
#include <vector>

namespace device {

class TextureImages;

// One picture: a level of a texture, or a target, depth buffer or plain surface on its own. Its texels lie in memory
// where the pool says so, and on the driver's side where they can be drawn with.
class Surface final : public Object<IDirect3DSurface9> {
public:
    Surface(Device& device, const ImageShape& shape, bool lockable, AtReset atReset);
    Surface(TextureImages& texture, UINT face, UINT level);

    HRESULT GetDevice(IDirect3DDevice9** device) override;
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_SURFACE; }
    HRESULT GetDesc(D3DSURFACE_DESC* desc) override;
    HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override;
    HRESULT UnlockRect() override;

    const image::PixelFormat& format() const { return *shape_.format; }
    const ImageShape& shape() const { return shape_; }  // of this level alone
    RECT area() const { return {0, 0, static_cast<LONG>(shape_.width), static_cast<LONG>(shape_.height)}; }
    bool isMultisampled() const { return shape_.quality > 0; }

    // Where the driver has it; null when it lies in memory alone.
    DriverImage* storage() const;
    UINT face() const { return face_; }
    UINT level() const { return level_; }

    // Those in memory, where it can be locked. Of a target they are only true while it is.
    const image::Texels& texels() const { return texels_; }

    // Brings a rectangle from memory to the driver's side.
    void upload(const RECT& rect);

private:
    enum class Lock { none, reading, writing };

    ImageShape shape_;
    TextureImages* texture_ = nullptr;
    UINT face_ = 0;
    UINT level_ = 0;
    bool lockable_;
    std::unique_ptr<DriverImage> storage_;
    image::Image memory_;
    image::Texels texels_{};
    Lock lock_ = Lock::none;
    RECT lockedRect_{};
};

// Whether the rectangle is a part of the surface: inside it, not empty, and between the blocks of a compressed format.
bool isPart(const RECT& rect, const Surface& surface);

uint8_t* texelAt(const image::Texels& texels, LONG x, LONG y);

// All levels and faces of a texture.
class TextureImages : public Lifetime {
public:
    // The memory can come with its content already.
    TextureImages(Device& device, const ImageShape& shape, image::Image memory = {});

    const ImageShape& shape() const { return shape_; }
    const image::Image& memory() const { return memory_; }
    DriverImage* storage() const { return storage_.get(); }
    UINT levelCount() const;
    // Null outside the texture.
    Surface* surface(UINT face, UINT level);

private:
    ImageShape shape_;
    std::unique_ptr<DriverImage> storage_;
    image::Image memory_;
    std::vector<std::unique_ptr<Surface>> surfaces_;  // face after face
};

class Texture final : public Object<IDirect3DTexture9, TextureImages> {
public:
    using Object::Object;
    HRESULT GetDevice(IDirect3DDevice9** device) override;
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_TEXTURE; }
    DWORD GetLevelCount() override { return levelCount(); }
    HRESULT GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) override;
    HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) override;
    HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override;
    HRESULT UnlockRect(UINT level) override;
};

class CubeTexture final : public Object<IDirect3DCubeTexture9, TextureImages> {
public:
    using Object::Object;
    HRESULT GetDevice(IDirect3DDevice9** device) override;
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_CUBETEXTURE; }
    DWORD GetLevelCount() override { return levelCount(); }
    HRESULT GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) override;
    HRESULT GetCubeMapSurface(D3DCUBEMAP_FACES face, UINT level, IDirect3DSurface9** surface) override;
    HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override;
    HRESULT UnlockRect(D3DCUBEMAP_FACES face, UINT level) override;
};

// The part that both kinds share; null for null.
TextureImages* texturePart(IDirect3DBaseTexture9* texture);
IDirect3DBaseTexture9* callersPart(TextureImages* texture);

}  // namespace device
