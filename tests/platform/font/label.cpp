/*
 * Draws labels on 128 x 128 surfaces in scratch memory and judges them by their pixels, as the
 * device itself renders nothing. One test turns the picture into runs of dark rows, one run for
 * each line of text, and checks their number and place. The other locks a surface of sixteen bits
 * and reads the stored texels directly.
 */
#include "picture.h"
#include "platform/device/fixture.h"

#include <d3dx9.h>

namespace {

constexpr D3DCOLOR ground = 0xFF80FF00;

ComPtr<IDirect3DSurface9> makeSurface(IDirect3DDevice9& device, D3DFORMAT format) {
    ComPtr<IDirect3DSurface9> surface;
    device.CreateOffscreenPlainSurface(128, 128, format, D3DPOOL_SCRATCH, surface.put(), nullptr);
    return surface;
}

// Runs of rows that hold something dark, from the first to behind the last.
std::vector<std::pair<int, int>> textRows(const Picture& picture) {
    std::vector<std::pair<int, int>> lines;
    bool inside = false;
    for (int y = 0; y < 128; ++y) {
        bool dark = false;
        // The mask leaves the green byte, which is 0xFF in the ground, so a green below 0x40
        // counts as text.
        for (int x = 0; x < 128; ++x) dark |= (colorAt(picture, x, y) & 0xFF00) < 0x4000;
        if (dark && !inside) lines.push_back({y, y});
        if (dark) lines.back().second = y + 1;
        inside = dark;
    }
    return lines;
}

}  // namespace

TEST(Label, BreaksAtWordsAndStandsInTheMiddle) {
    const auto device = makeDevice(D3DDEVTYPE_NULLREF);
    const auto surface = makeSurface(*device, D3DFMT_X8R8G8B8);
    const struct {
        const char16_t* text;
        size_t lines;
    } cases[] = {{u"HUE", 1}, {u"IF BED", 1}, {u"IF BED HUE", 2}, {u"IF\nBED", 2}, {u"INHERITED BED", 2}, {u"", 0}};
    for (const auto& [text, lines] : cases) {
        ASSERT_EQ(drawLabel(surface.get(), text, ground, "Arial", 32, FW_BOLD), S_OK);
        const Picture picture = takePicture(surface.get());
        EXPECT_EQ(colorAt(picture, 0, 0), ground);
        const auto rows = textRows(picture);
        ASSERT_EQ(rows.size(), lines) << testing::PrintToString(std::u16string(text));
        // Without a run, front() and back() below would be undefined. Otherwise lines of 32 rows
        // are centred on row 64: two of them fill 32 to 96, so dark rows should begin near 38 and
        // end near 90.
        if (lines == 0) continue;
        // Capital letters reach from near the top of a line to the baseline.
        EXPECT_NEAR(rows.front().first, 64 - 16 * static_cast<int>(lines) + 6, 2);
        EXPECT_NEAR(rows.back().second, 64 + 16 * static_cast<int>(lines) - 6, 2);
    }
}

TEST(Label, KeepsItsColorsInSixteenBits) {
    const auto device = makeDevice(D3DDEVTYPE_NULLREF);
    const auto surface = makeSurface(*device, D3DFMT_X1R5G5B5);
    ASSERT_EQ(drawLabel(surface.get(), u"I", 0x00FF8040, "Arial", 128, FW_BOLD), S_OK);
    D3DLOCKED_RECT locked;
    ASSERT_EQ(surface->LockRect(&locked, nullptr, D3DLOCK_READONLY), S_OK);
    const auto texel = [&](int x, int y) {
        // Pitch counts bytes, so the step to the row comes before the cast to texels.
        const auto* row = static_cast<const std::byte*>(locked.pBits) + y * locked.Pitch;
        return reinterpret_cast<const uint16_t*>(row)[x];
    };
    EXPECT_EQ(texel(2, 127), 31 << 10 | 16 << 5 | 8);
    EXPECT_EQ(texel(64, 64), 0);
    surface->UnlockRect();
}
