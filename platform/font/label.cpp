/*
 * Writes black text, centred on a coloured ground, straight into a surface of 32 or 16 bits a
 * pixel. The text is first broken into lines and gathered as coverage in memory; then the surface
 * is locked and each pixel is mixed from ground and coverage. A font that can't be opened still
 * leaves the plain ground, and the failure is returned after that.
 */
#include "font/textline.h"

#include <d3dx9.h>

#include <algorithm>
#include <stdexcept>

namespace font {
namespace {

// The text in lines that are broken at blanks where they would get too long. A word that is too long by itself stays
// whole.
std::vector<std::u16string_view> breakLines(Typeface& typeface, std::u16string_view text, int width) {
    std::vector<std::u16string_view> lines;
    while (!text.empty()) {
        std::u16string_view rest = takeLine(text);
        while (!rest.empty()) {
            // The first word is taken unmeasured, then words are added while they fit. With a
            // width of 50, "one two three" grows to "one two" at 45 pixels but not to the whole at
            // 80, and the blank at the break is dropped.
            size_t length = std::min(rest.find(u' '), rest.size());
            while (length < rest.size()) {
                const size_t longer = std::min(rest.find(u' ', length + 1), rest.size());
                if (toPixels(lengthOf(typeface, rest.substr(0, longer))) > width) break;
                length = longer;
            }
            lines.push_back(rest.substr(0, length));
            rest.remove_prefix(std::min(length + 1, rest.size()));
        }
    }
    return lines;
}

// A small picture that holds how much of each pixel is covered by text.
class Coverage {
public:
    Coverage(int width, int height)
        : width_(width), height_(height), pixels_(static_cast<size_t>(width) * static_cast<size_t>(height)) {}

    uint8_t at(int x, int y) const { return pixels_[static_cast<size_t>(y) * width_ + x]; }

    void drawCentered(Typeface& typeface, std::u16string_view text) {
        const auto lines = breakLines(typeface, text, width_);
        // Two lines of 20 pixels with an ascent of 15 in a height of 64 get baselines at 27 and
        // 47. Text that is too high starts above the picture and is cut in `add`.
        int baseline = (height_ - static_cast<int>(lines.size()) * typeface.height()) / 2 + typeface.ascent();
        for (const std::u16string_view line : lines) {
            const int left = (width_ - toPixels(lengthOf(typeface, line))) / 2;
            walkLine(typeface, WrittenLine(typeface, line).fromLeft(),
                     [&](const Character& character, Fine pen, size_t) {
                         // The bitmap points into the face's glyph slot, which the next load
                         // overwrites, so it is added at once.
                         if (character.visible)
                             add(typeface.rasterize(character, pen / 16 % 4), left + (pen >> 6), baseline);
                     });
            baseline += typeface.height();
        }
    }

private:
    void add(const Bitmap& glyph, int x, int baseline) {
        for (int row = 0; row < static_cast<int>(glyph.height); ++row) {
            for (int column = 0; column < static_cast<int>(glyph.width); ++column) {
                const int targetX = x + glyph.left + column, targetY = baseline - glyph.top + row;
                if (targetX < 0 || targetY < 0 || targetX >= width_ || targetY >= height_) continue;
                uint8_t& pixel = pixels_[static_cast<size_t>(targetY) * width_ + targetX];
                // The greater value, not the sum: where glyphs overlap, a sum could pass 255.
                pixel = std::max(pixel, glyph.coverage[row * glyph.pitch + column]);
            }
        }
    }

    int width_, height_;
    std::vector<uint8_t> pixels_;
};

// Black over the ground.
uint32_t mix(D3DCOLOR ground, uint8_t coverage) {
    uint32_t mixed = 0;
    // A channel of 200 under a coverage of 51 becomes 200 * 204 / 255 = 160.
    for (const int shift : {0, 8, 16}) mixed |= (ground >> shift & 0xFF) * (255 - coverage) / 255 << shift;
    return mixed;
}

uint16_t packX1R5G5B5(uint32_t color) {
    // Keeps the upper five bits of each channel: 0xFF8040 becomes 0x7E08.
    return static_cast<uint16_t>((color >> 9 & 0x7C00) | (color >> 6 & 0x3E0) | (color >> 3 & 0x1F));
}

}  // namespace
}  // namespace font

HRESULT drawLabel(IDirect3DSurface9* surface, const char16_t* text, D3DCOLOR ground, const char* face, INT height,
                  UINT weight) {
    D3DSURFACE_DESC desc;
    D3DLOCKED_RECT locked;
    if (const HRESULT result = surface->GetDesc(&desc); FAILED(result)) return result;
    if (desc.Format != D3DFMT_X8R8G8B8 && desc.Format != D3DFMT_X1R5G5B5) return D3DERR_INVALIDCALL;

    HRESULT result = S_OK;
    font::Coverage coverage(static_cast<int>(desc.Width), static_cast<int>(desc.Height));
    // Done before the surface is locked, so an exception from here can't leave it locked.
    try {
        font::Typeface typeface(face, height, weight, false);
        coverage.drawCentered(typeface, text);
    } catch (const std::runtime_error&) {
        result = E_FAIL;  // the ground alone still marks the place
    }

    if (const HRESULT lock = surface->LockRect(&locked, nullptr, 0); FAILED(lock)) return lock;
    for (UINT y = 0; y < desc.Height; ++y) {
        std::byte* row = static_cast<std::byte*>(locked.pBits) + static_cast<ptrdiff_t>(y) * locked.Pitch;
        for (UINT x = 0; x < desc.Width; ++x) {
            const uint32_t color = font::mix(ground, coverage.at(static_cast<int>(x), static_cast<int>(y)));
            if (desc.Format == D3DFMT_X1R5G5B5) {
                reinterpret_cast<uint16_t*>(row)[x] = font::packX1R5G5B5(color);
            } else {
                // The top byte comes out of `mix` as zero and is filled here.
                reinterpret_cast<uint32_t*>(row)[x] = color | 0xFF000000;
            }
        }
    }
    surface->UnlockRect();
    return result;
}
