#include "core/core.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace renderer {

Core::Core(const Host& host, const Settings& settings, const RendererOptions& options)
    : RendererDevice(settings, options), host_(host) {
    setGamma(1);
}

Core::~Core() {
    for (const PushedTarget& pushed : targets_) pushed.target->unlock();  // a frame that was never ended
}

void Core::logStatistics() const {
    vertexDeclarations_.logStatistics();
    vertexBuffers_.logStatistics();
}

void Core::addCallback(IRenderer::ICallback* callback) {
    callbacks_.push_back(callback);
}

void Core::removeCallback(IRenderer::ICallback* callback) {
    const auto found = std::ranges::find(callbacks_, callback);
    if (found != callbacks_.end()) callbacks_.erase(found);
}

// A callback may remove itself, or others.
void Core::notifyCallbacks() {
    for (IRenderer::ICallback* callback : std::vector(callbacks_))
        if (std::ranges::find(callbacks_, callback) != callbacks_.end()) callback->notify(0);
}

// The frame

bool Core::beginScene() {
    if (inScene_) return false;
    device()->BeginScene();
    return inScene_ = true;
}

bool Core::endScene() {
    if (!inScene_) return false;
    if (!targets_.empty()) {
        reportForgottenTarget();
        return false;
    }
    device()->EndScene();
    inScene_ = false;
    return true;
}

// No frame begins before this one ends, so the screen would stand still, and nobody know why. Once is enough: hosts go
// on calling.
void Core::reportForgottenTarget() {
    PushedTarget& forgotten = targets_.back();
    if (std::exchange(forgotten.reported, true)) return;
    uint32_t width = 0, height = 0;
    queryInterface<ITargetSurface>(forgotten.surface)->getSize(&width, &height);
    log("endScene: popTarget is missing for a target of " + std::to_string(width) + " x " + std::to_string(height),
        LogLevel::error);
}

// A pushed surface is locked, so that it lives until it is popped even when the host releases it before.
bool Core::pushTarget(IBase* surface) {
    ID3DSurface* target = queryInterface<ID3DSurface>(surface);
    if (!inScene_ || !target || queryInterface<ITargetSurface>(surface)->getRenderer() != host_.renderer) return false;
    target->lock();
    targets_.push_back({.surface = surface, .target = target, .before = CRenderTargetState(*device())});
    // A surface that lost its device objects leaves the target as it is.
    if (IDirect3DSurface9* color = target->getSurface()) {
        device()->SetRenderTarget(0, color);  // the viewport then covers all of it
        device()->SetDepthStencilSurface(target->getDepthSurface());
    }
    return true;
}

IBase* Core::getCurrentTarget() {
    return targets_.empty() ? static_cast<IPresentableSurface*>(&primarySurface_) : targets_.back().surface;
}

bool Core::popTarget(IBase* surface) {
    if (!inScene_ || targets_.empty() || targets_.back().surface != surface) return false;
    ID3DSurface* popped = targets_.back().target;
    targets_.pop_back();
    popped->unlock();
    return true;
}

ITargetSurface* Core::createTargetSurface(uint32_t width, uint32_t height, uint8_t antialiasing) {
    return new CTargetSurface(*this, host_.renderer, width, height, antialiasing);
}

void Core::setGamma(float gamma) {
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
