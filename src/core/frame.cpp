// The frame: its bracket, the stack of targets and the gamma.

#include "core/renderer.h"
#include "core/surface.h"

#include <algorithm>
#include <cmath>

namespace renderer {

bool CRenderer::beginScene() {
    if (inScene_) return false;
    device()->BeginScene();
    return inScene_ = true;
}

bool CRenderer::endScene() {
    if (!inScene_ || !targets_.empty()) return false;
    device()->EndScene();
    inScene_ = false;
    return true;
}

// A pushed surface is locked, so that it lives until it is popped even when the host releases it before.
bool CRenderer::pushTarget(IBase* surface) {
    ID3DSurface* target = queryInterface<ID3DSurface>(surface);
    if (!inScene_ || !target || queryInterface<ITargetSurface>(surface)->getRenderer() != this) return false;
    target->lock();
    targets_.push_back({surface, target});
    activateTarget(*target);
    return true;
}

IBase* CRenderer::getCurrentTarget() {
    return targets_.empty() ? getPrimarySurface() : targets_.back().surface;
}

bool CRenderer::popTarget(IBase* surface) {
    if (!inScene_ || targets_.empty() || targets_.back().surface != surface) return false;
    ID3DSurface* popped = targets_.back().target;
    targets_.pop_back();
    activateTarget(targets_.empty() ? static_cast<ID3DSurface&>(primarySurface()) : *targets_.back().target);
    popped->unlock();
    return true;
}

// A surface that lost its device objects leaves the target as it is, until it has them again.
void CRenderer::activateTarget(ID3DSurface& target) {
    IDirect3DSurface9* color = target.getSurface();
    if (!color) return;
    device()->SetRenderTarget(0, color);  // the viewport then covers all of it
    device()->SetDepthStencilSurface(target.getDepthSurface());
}

void CRenderer::setGamma(float gamma) {
    D3DGAMMARAMP ramp;
    for (unsigned i = 0; i < 256; ++i) {
        // Rounded to a float before it is cut, or the identity ramp would miss some of its steps.
        const auto value = static_cast<float>(std::pow(i / 255.0, 1.0 / gamma) * 255);
        const unsigned level = value < 255 ? static_cast<unsigned>(value) : 255;
        ramp.red[i] = static_cast<WORD>(level * 257);  // both bytes alike
    }
    std::ranges::copy(ramp.red, ramp.green);
    std::ranges::copy(ramp.red, ramp.blue);
    device()->SetGammaRamp(0, 0, &ramp);
    gamma_ = gamma;
}

}  // namespace renderer
