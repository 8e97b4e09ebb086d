#pragma once

#include "norvane/surface.h"

namespace renderer {

// A picture to draw, and a texture for materials. Whoever holds one ends its share with `release`.
struct IImage : IGeneric {
    static constexpr uint32_t id = 0x168ebfea;

    virtual void addRef() = 0;
    virtual void getSize(uint32_t* width, uint32_t* height) = 0;
    virtual bool hasAlpha() = 0;
    virtual void update(uint32_t nanoseconds) = 0;  // moves animated pictures on
    // The opacity of each pixel, a byte each, rows without padding; null means the whole picture.
    virtual void readAlpha(uint8_t* alpha, const Rect* area) = 0;
};

// A picture whose pixels the host writes: 32 bits each, alpha in the highest byte, then red, green and blue.
struct IImageCustom : IImage {
    static constexpr uint32_t id = 0xef689a03;

    virtual void* lock(uint32_t* pitch) = 0;  // bytes from one row to the next
    virtual void unlock() = 0;
};

// A picture that is drawn into.
struct IImageRT : IImage {
    static constexpr uint32_t id = 0xae5f8da0;

    virtual ITargetSurface* getTargetSurface() = 0;  // the image's own; null while the device is lost
    // The loss of the device takes the content. The host draws it again and clears the mark.
    virtual bool isContentLost() = 0;
    virtual void clearContentLost() = 0;
    virtual void ensureDepth() = 0;  // for drawing that needs a depth buffer; call it before the surface is a target
};

}  // namespace renderer
