#pragma once

#include "norvane/imagecomposer.h"

#include <vector>

namespace renderer {

// Values for a composer that outlive the host's call: a scene view keeps them for the frames to come. It draws its own
// pictures as images 0 and 1, so there is always room for these two.
class CImageComposerParams {
public:
    explicit CImageComposerParams(IImageComposer& composer);

    // Copies numbers and colours, and holds the images; these always wrap around. A composer with two images or fewer
    // reads none of the host's.
    void copyFrom(const IC_PARAMS& source);

    // For images 0 and 1. Whoever sets one keeps the image and the rectangle until the drawing is done.
    void setImage(uint32_t number, const IC_IMAGE& image) { slots_[number] = image; }
    IC_PARAMS view() const { return {floats_.data(), colors_.data(), slots_.data()}; }

private:
    struct HeldImage {
        ReleasePtr<IImage> image;
        RectFloat sourceRect;
    };

    std::vector<float> floats_;
    std::vector<ColorRGB> colors_;
    std::vector<HeldImage> held_;
    std::vector<IC_IMAGE> slots_;
};

}  // namespace renderer
