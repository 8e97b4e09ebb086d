#include "cutout.h"

#include <algorithm>
#include <span>
#include <stdexcept>

using namespace renderer;

namespace {

float shareOfCovered(std::span<const uint32_t> pixels) {
    const auto count = std::ranges::count_if(pixels, [](uint32_t pixel) { return pixel >> 24 >= 128; });
    return static_cast<float>(count) / static_cast<float>(pixels.size());
}

// Moves the alpha so that as much stays as `share` says.
void cutOut(std::span<uint32_t> pixels, float share, uint32_t cutAlpha) {
    uint32_t counts[256] = {};
    for (const uint32_t pixel : pixels) ++counts[pixel >> 24];
    uint32_t border = 255;
    for (auto left = share * static_cast<float>(pixels.size()); border > 1; --border)
        if ((left -= static_cast<float>(counts[border])) <= 0) break;
    for (uint32_t& pixel : pixels) {
        const uint32_t alpha = pixel >> 24;
        const uint32_t moved = alpha < border
                                   ? alpha * (cutAlpha - 1) / border
                                   : cutAlpha + (alpha - border) * (255 - cutAlpha) / std::max(255 - border, 1u);
        pixel = moved << 24 | (pixel & 0xFFFFFF);
    }
}

}  // namespace

void cutOut(ITBImage& image, uint32_t cutAlpha, uint32_t smallest) {
    auto* const levels = queryInterface<ITBImage2D>(image.getStorageInterface());
    uint32_t width, height;
    levels->getSize(&width, &height);
    float share = 0;
    for (uint32_t level = 0; std::min(width, height) >= smallest; ++level, width /= 2, height /= 2) {
        uint32_t pitch;
        auto* const first = static_cast<uint32_t*>(levels->lock(level, false, &pitch));
        if (!first || pitch != width * 4) throw std::runtime_error("can't change the levels of a texture");
        const std::span texels(first, size_t{width} * height);
        if (level == 0) share = shareOfCovered(texels);
        cutOut(texels, share, cutAlpha);
        levels->unlock(level);
    }
}
