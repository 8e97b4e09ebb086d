/*
 * Turns a surface function into a square grid of texels, and that grid into 32-bit colours or
 * normals. The constructor samples the surface in parallel blocks of rows; darkenHollows then
 * changes colours by the heights around them, so it has to run before colors() to have an effect
 * there. It leaves the heights alone, so normals() gives the same before and after it. Neighbours
 * are looked up with wrapping, which lets the results tile.
 */
#include "canvas.h"

#include "foundation/colors.h"
#include "foundation/math.h"

#include <future>

namespace {

// The mean over several places. What is transparent has no colour to give.
Texel mean(const std::function<Texel(const CVector2& at)>& surface, float x, float y, float edge) {
    constexpr int places = 3;
    Texel sum = {{}, 0, 0};
    for (int i = 0; i < places * places; ++i) {
        // With three places a side the offsets are 1/6, 1/2 and 5/6 of a texel, so no sample lies
        // on a border shared with a neighbour.
        const float dx = (static_cast<float>(i % places) + 0.5f) / places;
        const float dy = (static_cast<float>(i / places) + 0.5f) / places;
        const Texel texel = surface({(x + dx) / edge, (y + dy) / edge});
        sum.color += texel.color * texel.alpha;
        sum.height += texel.height;
        sum.alpha += texel.alpha;
    }
    constexpr float share = 1.0f / (places * places);
    // Dividing by the summed alpha undoes the weighting: one opaque red place among nine gives
    // full red with alpha 1/9, not a dark red. If all nine are transparent, the colour comes from
    // the texel's corner instead of a division by zero.
    const ColorRGB color = sum.alpha > 0 ? sum.color / sum.alpha : surface({x / edge, y / edge}).color;
    return {color, sum.height * share, sum.alpha * share};
}

}  // namespace

Canvas::Canvas(uint32_t edge, const std::function<Texel(const CVector2& at)>& surface)
    : edge_(edge), texels_(size_t{edge} * edge) {
    constexpr uint32_t rowsAtOnce = 32;
    std::vector<std::future<void>> parts;
    for (uint32_t first = 0; first < edge; first += rowsAtOnce) {
        // `first` is copied because the loop goes on changing it. The tasks write separate rows of
        // a vector that already has its size, so they need no lock, but `surface` is called from
        // several threads at once and must not change shared state.
        parts.push_back(std::async(std::launch::async, [&, first] {
            for (uint32_t y = first; y < std::min(first + rowsAtOnce, edge); ++y) {
                for (uint32_t x = 0; x < edge; ++x)
                    texels_[size_t{y} * edge + x] =
                        mean(surface, static_cast<float>(x), static_cast<float>(y), static_cast<float>(edge));
            }
        }));
    }
    // Waits for the blocks, and throws here what a surface threw in its task.
    for (std::future<void>& part : parts) part.get();
}

void Canvas::darkenHollows(float strength) {
    constexpr uint32_t reach = 5;
    constexpr float share = 1.0f / (2 * reach + 1);
    // The mean over 11 by 11 texels is made in two passes, first along the rows and then down the
    // columns, which takes 22 reads a texel instead of 121.
    std::vector<float> rows(texels_.size());
    for (uint32_t y = 0; y < edge_; ++y) {
        for (uint32_t x = 0; x < edge_; ++x) {
            // Adding edge_ first keeps the unsigned sum from going below zero: x = 0 and i = 0
            // give edge_ - 5, on the opposite side.
            for (uint32_t i = 0; i <= 2 * reach; ++i)
                rows[size_t{y} * edge_ + x] += share * at(x + edge_ + i - reach, y).height;
        }
    }
    std::vector<Texel> result = texels_;
    for (uint32_t y = 0; y < edge_; ++y) {
        for (uint32_t x = 0; x < edge_; ++x) {
            float around = 0;
            for (uint32_t i = 0; i <= 2 * reach; ++i)
                around += share * rows[size_t{(y + edge_ + i - reach) % edge_} * edge_ + x];
            const float depth = around - at(x, y).height;
            // With strength 1, a height of 0.4 amid a mean of 0.6 gives the factor 0.8. Places
            // above their surroundings get brighter, up to 1.25 times.
            result[size_t{y} * edge_ + x].color *= std::clamp(1 - strength * depth, 0.35f, 1.25f);
        }
    }
    texels_ = std::move(result);
}

std::vector<uint32_t> Canvas::colors() const {
    std::vector<uint32_t> colors;
    for (const auto& [color, height, alpha] : texels_)
        colors.push_back(toARGB(ColorRGBA{color.r, color.g, color.b, alpha}));
    return colors;
}

std::vector<uint32_t> Canvas::normals(float relief) const {
    std::vector<uint32_t> normals;
    for (uint32_t y = 0; y < edge_; ++y) {
        for (uint32_t x = 0; x < edge_; ++x) {
            // The neighbours are two texels apart, hence the half. A height that rises by 0.1 a
            // texel to the right gives -1 with a relief of 10: the normal leans to the left, away
            // from the slope.
            const float right = (at(x + edge_ - 1, y).height - at(x + 1, y).height) * relief / 2;
            const float down = (at(x, y + edge_ - 1).height - at(x, y + 1).height) * relief / 2;
            const CVector3 normal = normalizeVector3({right, down, 1});
            // Components from -1 to 1 move to 0 to 1, so flat ground becomes (0.5, 0.5, 1).
            normals.push_back(toARGB(ColorRGB{normal.x / 2 + 0.5f, normal.y / 2 + 0.5f, normal.z / 2 + 0.5f}));
        }
    }
    return normals;
}
