/*
 * Gives the host's composer up to two pictures to read and lets it draw over the target. prepare
 * asks before the frame which images the composer uses, and makes or drops the copies; render then
 * copies the target into them, hands them over as images 0 and 1, and keeps the composed result as
 * image 1 of the next frame.
 */
#include "scene/postprocess.h"

#include "core/core.h"
#include "scene/viewtarget.h"
#include "textures/textures.h"

namespace renderer {

void CPostProcess::setComposer(IImageComposer* composer) {
    parameters_.reset();
    composer_ = static_cast<CImageComposer*>(composer);
    if (composer_) parameters_.emplace(*composer_);
}

void CPostProcess::setParameters(const IC_PARAMS& values) {
    if (parameters_) parameters_->copyFrom(values);
}

void CPostProcess::update(Copy& copy, bool isWanted, const D3DSURFACE_DESC& view) {
    if (!isWanted) copy.image.reset();
    if (!isWanted || copy.image) return;
    CTextureManager& manager = textures_.manager();
    const ComPtr<IDirect3DTexture9> texture =
        createTargetTexture(manager.core(), {"postprocess", 1}, view.Width, view.Height, D3DFMT_X8R8G8B8);
    if (!texture) return;
    copy.image = ComPtr(new CRImageRef(manager, texture));
    copy.area = {0, 0, static_cast<float>(view.Width), static_cast<float>(view.Height)};
}

void CPostProcess::prepare(const D3DSURFACE_DESC& view) {
    update(frame_, composer_ && composer_->usesImage(0), view);
    // Asked before update makes the copy: a new one holds nothing yet, so render fills it with the
    // current frame.
    isPreviousEmpty_ = !previous_.image;
    update(previous_, composer_ && composer_->usesImage(1), view);
}

void CPostProcess::take(Copy& copy) {
    if (copy.image) copyTarget(*textures_.manager().core().device(), *copy.image->getD3DTexture());
}

void CPostProcess::render() {
    if (!composer_) return;
    take(frame_);
    if (isPreviousEmpty_) take(previous_);
    const auto asImage = [](const Copy& copy) { return IC_IMAGE{copy.image.get(), &copy.area, true}; };
    parameters_->setImage(0, asImage(frame_));
    parameters_->setImage(1, asImage(previous_));
    static_cast<IImageComposer*>(composer_)->render(parameters_->view());
    // After the composer has drawn, so its own output feeds the next frame.
    take(previous_);
}

void CPostProcess::releaseTargets() {
    frame_.image.reset();
    previous_.image.reset();
}

}  // namespace renderer
