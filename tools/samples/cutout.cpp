/*
 * Rewrites the alpha of a texture's levels so that the share of texels that pass the alpha test
 * stays that of the first level. For each level it sharpens the alpha, ranks the results to find
 * the value that this share of texels reaches, and stretches the alpha so that this value lands on
 * the wanted threshold. The share is measured on level 0 before that level is changed, so the
 * levels have to be visited from the largest down.
 */
#include "cutout.h"

#include <algorithm>
#include <span>
#include <stdexcept>
#include <vector>

using namespace renderer;

namespace {

float shareOfCovered(std::span<const uint32_t> pixels) {
    // In the source picture a texel counts as covered from an alpha of 128, whatever threshold the
    // result is made for.
    const auto count = std::ranges::count_if(pixels, [](uint32_t pixel) { return pixel >> 24 >= 128; });
    return static_cast<float>(count) / static_cast<float>(pixels.size());
}

// The alpha of each texel, with `sharpness` times what it has before those around it.
std::vector<float> sharpen(std::span<const uint32_t> pixels, uint32_t width, float sharpness) {
    const auto height = static_cast<uint32_t>(pixels.size()) / width;
    const auto alphaAt = [&](uint32_t x, uint32_t y) {
        return static_cast<float>(pixels[size_t{y % height} * width + x % width] >> 24);
    };
    std::vector<float> sharp;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            float sum = 0;
            for (const uint32_t row : {y + height - 1, y, y + 1})
                for (const uint32_t column : {x + width - 1, x, x + 1}) sum += alphaAt(column, row);
            // Adds `sharpness` times the difference from the mean of the 3 by 3 texels around. The
            // result may leave 0 to 255, which is kept here so that the ranking can still tell
            // such texels apart.
            sharp.push_back(alphaAt(x, y) + sharpness * (alphaAt(x, y) - sum / 9));
        }
    return sharp;
}

// Moves the alpha so that as much stays as `share` says.
void cutOut(std::span<uint32_t> pixels, uint32_t width, float share, const CutOut& form) {
    const std::vector<float> sharp = sharpen(pixels, width, form.sharpness);
    std::vector<float> sorted = sharp;
    // Of 100 texels with a share of 0.3 this is index 30 in descending order. A share of 1 would
    // point behind the end, hence the limit.
    const auto last = std::min(static_cast<size_t>(share * static_cast<float>(sorted.size())), sorted.size() - 1);
    std::ranges::nth_element(sorted, sorted.begin() + static_cast<ptrdiff_t>(last), std::greater());
    // Keeps both divisors below, border and 255 - border, from being zero.
    const float border = std::clamp(sorted[last], 1.0f, 254.0f);
    const auto cut = static_cast<float>(form.alpha);
    for (size_t i = 0; i < pixels.size(); ++i) {
        const float alpha = std::clamp(sharp[i], 0.0f, 255.0f);
        // Two straight pieces that meet at the border: with a border of 60 and a cut of 229, an
        // alpha of 30 becomes 114, 60 becomes 229 and 255 stays.
        const float moved =
            alpha < border ? alpha * (cut - 1) / border : cut + (alpha - border) * (255 - cut) / (255 - border);
        pixels[i] = static_cast<uint32_t>(moved) << 24 | (pixels[i] & 0xFFFFFF);
    }
}

}  // namespace

void cutOut(ITBImage& image, const CutOut& form) {
    auto* const levels = queryInterface<ITBImage2D>(image.getStorageInterface());
    uint32_t width, height;
    levels->getSize(&width, &height);
    float share = 0;
    // `smallest` must be at least 1, or a size of 0 would still pass. 512 by 128 with 1 ends at 4
    // by 1, and the levels after that stay as they are.
    for (uint32_t level = 0; std::min(width, height) >= form.smallest; ++level, width /= 2, height /= 2) {
        uint32_t pitch;
        auto* const first = static_cast<uint32_t*>(levels->lock(level, false, &pitch));
        // The span below treats the level as one block, which holds only when its rows follow each
        // other without a gap.
        if (!first || pitch != width * 4) throw std::runtime_error("can't change the levels of a texture");
        const std::span texels(first, size_t{width} * height);
        if (level == 0) share = shareOfCovered(texels);
        cutOut(texels, width, share, form);
        levels->unlock(level);
    }
}
