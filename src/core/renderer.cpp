/*
 * Answers a few short requests of the host: the interface lookup, the profile name, the surfaces
 * and the list of callbacks. The list holds plain pointers that the renderer does not own.
 */
#include "core/renderer.h"

#include "core/indexbuffers.h"
#include "core/profile.h"
#include "core/surface.h"
#include "core/vertexbuffers.h"

#include <algorithm>

namespace renderer {

// The class has two bases, so the cast picks the IRenderer part before the type is lost in void*.
void* CRenderer::query(uint32_t wanted) {
    return wanted == id ? static_cast<IRenderer*>(this) : nullptr;
}

void CRenderer::getEffectsProfileName(ISafeString* name) {
    name->assign(getProfile().name());
}

IPresentableSurface* CRenderer::getPrimarySurface() {
    return primarySurface_.get();
}

ITargetSurface* CRenderer::createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing) {
    try {
        return new CTargetSurface(*this, this, width, height, antialiasing);
    } catch (const std::exception&) {
        // A surface that cannot be made is reported as null, and the standard exception ends here.
        return nullptr;
    }
}

void CRenderer::addCallback(ICallback* callback) {
    callbacks_.push_back(callback);
}

// Removes one entry only, so a callback that was added twice is still told once. An unknown one is
// ignored.
void CRenderer::removeCallback(ICallback* callback) {
    const auto found = std::ranges::find(callbacks_, callback);
    if (found != callbacks_.end()) callbacks_.erase(found);
}

// A callback may remove itself, or others.
void CRenderer::notifyCallbacks() {
    // The loop runs over a copy, since an erase would invalidate iterators of the list itself. The
    // search in the live list then skips whoever an earlier callback has removed.
    for (ICallback* callback : std::vector(callbacks_))
        if (std::ranges::find(callbacks_, callback) != callbacks_.end()) callback->notify(0);
}

}  // namespace renderer
