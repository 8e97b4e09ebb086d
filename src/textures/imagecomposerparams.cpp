/*
 * Keeps a host's numbers, colours and images in storage sized once from the composer. As nothing
 * is resized later, the pointers that view() gives out stay good across copyFrom calls.
 */
#include "textures/imagecomposerparams.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr uint32_t ownImages = 2;  // of the scene view

}  // namespace

CImageComposerParams::CImageComposerParams(IImageComposer& composer)
    : floats_(composer.getFloatCount()),
      colors_(composer.getColorCount()),
      held_(std::max(composer.getImageCount(), ownImages)),
      slots_(held_.size()) {}

void CImageComposerParams::copyFrom(const IC_PARAMS& source) {
    std::copy_n(source.floats, floats_.size(), floats_.begin());
    std::copy_n(source.colors, colors_.size(), colors_.begin());
    // Beyond two images all are read, 0 and 1 too, until setImage replaces those.
    if (held_.size() == ownImages) return;
    for (size_t i = 0; i < held_.size(); ++i) {
        const IC_IMAGE& image = source.images[i];
        if (image.image) image.image->addRef();  // before the old one goes: it may be the same
        held_[i].image.reset(image.image);
        if (image.sourceRect) held_[i].sourceRect = *image.sourceRect;
        // Points into held_, not at the host's rectangle, which may be gone after the call.
        slots_[i] = {.image = image.image, .sourceRect = image.sourceRect ? &held_[i].sourceRect : nullptr};
    }
}

}  // namespace renderer
