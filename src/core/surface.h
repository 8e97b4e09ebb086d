#pragma once

#include "core/rendererdevice.h"
#include "norvane/surface.h"

namespace renderer {

// How the renderer sees a surface that it draws into.
struct ID3DSurface : IBase {
    static constexpr uint32_t id = 0xed979e02;

    // Keeps the surface alive while it is a target.
    virtual void lock() = 0;
    virtual void unlock() = 0;
    // No reference is added. Both are null while the device is lost; a surface may have no depth.
    virtual IDirect3DSurface9* getSurface() = 0;
    virtual IDirect3DSurface9* getDepthSurface() = 0;
    virtual D3DFORMAT getFormat() = 0;
    virtual bool isMultisampled() = 0;
    virtual uint32_t getMultisampleQuality() = 0;
};

// What all surfaces do with their colours.
template <typename Interface>
class SurfaceBase : public Interface, public ID3DSurface {
public:
    SurfaceBase(RendererDevice& device, IRenderer* renderer) : device_(device), renderer_(renderer) {}

    IRenderer* getRenderer() override { return renderer_; }
    void getSize(uint32_t* width, uint32_t* height) override;
    float getAspectRatio() override;
    void clear(const ColorRGBA& color) override;
    void clearRect(const ColorRGBA& color, const Rect& rect) override;
    bool copyTo(IBase* destination, const Rect* source, const Rect* destinationRect) override;
    bool readPixels(uint32_t* pixels) override;
    bool saveToFile(const WChar* nativePath) override;

    IDirect3DSurface9* getSurface() override { return color_.get(); }
    IDirect3DSurface9* getDepthSurface() override { return depth_.get(); }
    D3DFORMAT getFormat() override { return description().Format; }

protected:
    D3DSURFACE_DESC description() const;  // zeros without a surface
    // The colours with one sample a pixel, as the device can give them out. Null when they cannot be had.
    ComPtr<IDirect3DSurface9> resolved() const;

    RendererDevice& device_;
    IRenderer* renderer_;
    ComPtr<IDirect3DSurface9> color_;
    ComPtr<IDirect3DSurface9> depth_;
};

// An offscreen target. One with surfaces of its own does not come back after the loss of the device: the host ends it
// and makes a new one.
class CTargetSurface : public SurfaceBase<ITargetSurface> {
public:
    // Throws std::runtime_error. The format is that of the surface that the host sees in the end.
    CTargetSurface(RendererDevice& device, IRenderer* renderer, uint32_t width, uint32_t height, uint8_t quality);
    // For surfaces that somebody else makes, and takes away when the device is lost.
    CTargetSurface(RendererDevice& device, IRenderer* renderer) : SurfaceBase(device, renderer) {}

    void setSurface(ComPtr<IDirect3DSurface9> color) { color_ = std::move(color); }
    void setDepthSurface(ComPtr<IDirect3DSurface9> depth) { depth_ = std::move(depth); }

    void* query(uint32_t wanted) override;
    void release() override;  // waits for the last lock
    void lock() override { ++lockCount_; }
    void unlock() override;
    bool isLocked() const { return lockCount_ != 0; }
    bool isMultisampled() override { return quality_ != 0; }
    uint32_t getMultisampleQuality() override { return quality_; }

private:
    uint32_t lockCount_ = 0;
    bool releasePending_ = false;
    uint8_t quality_ = 0;
};

// The back buffer, which the host sees when it is presented. The renderer owns it.
class CPrimarySurface final : public SurfaceBase<IPresentableSurface>, public IDiscardable {
public:
    CPrimarySurface(RendererDevice& device, IRenderer* renderer);

    void* query(uint32_t wanted) override;
    void release() override {}
    void lock() override {}
    void unlock() override {}
    bool isMultisampled() override { return device_.presentParameters().MultiSampleType != D3DMULTISAMPLE_NONE; }
    uint32_t getMultisampleQuality() override { return device_.presentParameters().MultiSampleQuality; }
    bool present(const Rect* source, uint32_t window) override;

    void discard() override;
    void restore() override;

private:
    DiscardableRegistration registration_;
};

// The colours of a surface, 32 bits a pixel with alpha in the highest byte, rows without padding. False when the device
// could not deliver them.
bool copySurfaceToARGB(IDirect3DSurface9& surface, uint32_t* pixels);

}  // namespace renderer
