/*
 * Builds the font registry, 2D drawing and shapes on shared services; the drawings it creates
 * share one shape manager.
 */
#include "overlay/overlay.h"

#include "overlay/drawing.h"
#include "textures/textures.h"

namespace renderer {

Overlay::Overlay(Core& core, Textures& textures)
    : fonts_(textures.manager()), drawing2D_(core), shapes_(core, textures.library()) {}

IDrawing* Overlay::createDrawing(ICamera& camera) {
    return new CDrawing(shapes_, camera);
}

}  // namespace renderer
