#pragma once

#include "norvane/image.h"

#include <cstdint>

namespace renderer {

struct IBatchRender2D;

struct Point {
    int32_t x = 0, y = 0;
};

// Draws over the current target, in its pixels from the top left. Everything but images is opaque. The renderer owns
// it: see `IRenderer::getDrawing2D`. Draw between `beginScene` and `endScene`.
struct IDrawing2D : IBase {
    static constexpr uint32_t id = 0x894ba62c;

    virtual void clear(const ColorRGB& color) = 0;
    virtual void fillRect(const Rect& rect, const ColorRGB& color) = 0;
    // Part of an image, in its texels, over part of the target. Images with alpha are blended, others replace what was
    // there. Equal sizes copy pixel by pixel.
    virtual void drawImageF(IImage* image, const RectFloat& destination, const RectFloat& source) = 0;
    virtual void drawImage(IImage* image, const Rect& destination, const Rect& source) = 0;
    virtual void drawImageIn(IImage* image, const Rect& destination) = 0;  // all of it
    virtual void drawImageAt(IImage* image, const Point& position) = 0;    // in its own size
    // Lines cover the pixels of both ends.
    virtual void drawPolylineWide(uint32_t count, const Point* points, const ColorRGB& color, float width) = 0;
    virtual void drawLineWide(const Point& start, const Point& end, const ColorRGB& color, float width) = 0;
    virtual void drawPolyline(uint32_t count, const Point* points, const ColorRGB& color) = 0;
    virtual void drawLine(const Point& start, const Point& end, const ColorRGB& color) = 0;
    virtual IBatchRender2D* createBatch() = 0;  // the host releases it before the renderer
};

// Something of the host's own that a batch passes its values on to.
struct IBatchItem {
    virtual void drawFirst(uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e, uintptr_t f) = 0;
    virtual void drawSecond(uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e, uintptr_t f) = 0;

protected:
    ~IBatchItem() = default;
};

// The same drawing under one interface that can be handed around.
struct IBatchRender2D : IGeneric {
    static constexpr uint32_t id = 0x74dc84c6;

    virtual IDrawing2D* getDrawing2D() = 0;
    virtual void fillRect(const Rect& rect, const ColorRGB& color) = 0;
    // These two hand the first two values over in exchanged places.
    virtual void drawItemFirst(IBatchItem* item, uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e,
                               uintptr_t f) = 0;
    virtual void drawItemSecond(IBatchItem* item, uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e,
                                uintptr_t f) = 0;
    virtual void drawImageF(IImage* image, const RectFloat& destination, const RectFloat& source) = 0;
    virtual void drawImage(IImage* image, const Rect& destination, const Rect& source) = 0;
    virtual void drawImageIn(IImage* image, const Rect& destination) = 0;
    virtual void drawImageAt(IImage* image, const Point& position) = 0;
    virtual void flush() = 0;  // nothing waits: all drawing happens at once
};

}  // namespace renderer
