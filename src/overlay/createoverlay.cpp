// What the renderer creates and lends of this room.

#include "core/renderer.h"
#include "overlay/auxgeometrymanager.h"
#include "overlay/drawing.h"
#include "overlay/drawing2d.h"
#include "overlay/fontregistry.h"

namespace renderer {

IAuxGeometryManager* CRenderer::getAuxGeometryManager() {
    return auxGeometry_.get();
}

IDrawing2D* CRenderer::getDrawing2D() {
    return drawing2D_.get();
}

IDrawing* CRenderer::createDrawing(ICamera* camera) {
    return new CDrawing(this, *auxGeometry_, *camera);
}

// A std::exception raised while the font is looked up or made ends here as null, so the caller has
// to test the result.
IFont* CRenderer::loadBitmapFont(const WChar* name) {
    try {
        return fonts_->loadBitmapFont(name);
    } catch (const std::exception&) {
        return nullptr;
    }
}

// Nothing is caught here, unlike in loadBitmapFont: an exception from making the font goes on to
// the caller.
IFont* CRenderer::createWindowsFont(const char* face, uint32_t size, bool bold, bool italic) {
    return fonts_->createWindowsFont(face, size, bold, italic);
}

}  // namespace renderer
