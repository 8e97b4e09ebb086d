#pragma once

#include "norvane/base.h"

namespace renderer {

struct IRenderer;

// Left, top, right and bottom in pixels; right and bottom are the first that do not belong to it.
struct Rect {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const Rect&) const = default;
};

struct RectFloat {
    float left = 0, top = 0, right = 0, bottom = 0;
};

// Something to draw into: `IRenderer::pushTarget` directs all drawing there.
struct ITargetSurface : IGeneric {
    static constexpr uint32_t id = 0xba47bf51;

    // The surface outlives its release for as long as it is locked. Only the renderer can unlock it, so hosts leave
    // this alone.
    virtual void lock() = 0;
    virtual IRenderer* getRenderer() = 0;
    virtual void getSize(uint32_t* width, uint32_t* height) = 0;
    virtual float getAspectRatio() = 0;
    virtual void clear(const ColorRGBA& color) = 0;  // and its depth, so that nothing hides what is drawn next
    virtual void clearRect(const ColorRGBA& color, const Rect& rect) = 0;
    // Copies, scales and resolves multisampling. `destination` is another surface; null rectangles mean all of it.
    virtual bool copyTo(IBase* destination, const Rect* source, const Rect* destinationRect) = 0;
    // Room for width x height pixels: alpha in the highest byte, then red, green and blue. False when nothing was read.
    // `ITextureBuilder::createImageFromPixels` makes a picture of them, which saves itself as a PNG file.
    virtual bool readPixels(uint32_t* pixels) = 0;
    virtual bool saveToFile(const WChar* nativePath) = 0;  // as a DDS file
};

struct IPresentableSurface : ITargetSurface {
    static constexpr uint32_t id = 0xaa059450;

    // Shows what was drawn, stretched over the window given, or with 0 over the one the renderer was opened for.
    // `source` null means all. True also for a lost device: ask `IRenderer::isDeviceLost`.
    virtual bool present(const Rect* source, uint32_t window) = 0;
};

}  // namespace renderer
