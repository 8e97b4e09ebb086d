#pragma once

#include "overlay/auxgeometrymanager.h"
#include "overlay/drawing2d.h"
#include "overlay/fontregistry.h"

namespace renderer {

class Textures;

// What is drawn over or into the picture without any material: lines, debug shapes and texts.
class Overlay {
public:
    Overlay(Core& core, Textures& textures);

    CAuxGeometryManager& shapes() { return shapes_; }
    CDrawing2D& drawing2D() { return drawing2D_; }
    CFontRegistry& fonts() { return fonts_; }

    // As in IRenderer
    IDrawing* createDrawing(ICamera& camera);

private:
    CFontRegistry fonts_;
    CDrawing2D drawing2D_;
    CAuxGeometryManager shapes_;
};

}  // namespace renderer
