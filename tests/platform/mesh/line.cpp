/*
 * Draws lines with ID3DXLine into a small target and compares the result with pictures made of
 * characters. drawLine makes a fresh device for each case, reads the target back and turns the
 * brightness of a pixel into a character. Since the line is half transparent, a pixel that was
 * covered twice comes out brighter and shows as another character.
 */
#include "picture.h"
#include "platform/device/fixture.h"

#include <d3dx9.h>

namespace {

// The expected pictures below have 9 rows of 12 characters to match.
constexpr UINT width = 12, height = 9;

// What a half transparent line leaves: '#' where it drew once, 'X' where it drew again.
std::vector<std::string> drawLine(float lineWidth, const std::vector<D3DXVECTOR2>& points) {
    const auto device = makeDevice(D3DDEVTYPE_HAL);
    ComPtr<IDirect3DSurface9> target;
    device->CreateRenderTarget(width, height, D3DFMT_A8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE, target.put(), nullptr);
    device->SetRenderTarget(0, target.get());
    // Opaque black, so that a blue value above 0 can only come from the line.
    device->ColorFill(target.get(), nullptr, 0xFF000000);

    ComPtr<ID3DXLine> line;
    EXPECT_EQ(D3DXCreateLine(device.get(), line.put()), S_OK);
    EXPECT_EQ(line->SetWidth(lineWidth), S_OK);
    line->Begin();
    EXPECT_EQ(line->Draw(points.data(), static_cast<DWORD>(points.size()), 0x80FFFFFF), S_OK);
    line->End();

    const Picture picture = takePicture(target.get());
    std::vector<std::string> rows(height, std::string(width, '.'));
    for (UINT y = 0; y < height; ++y) {
        for (UINT x = 0; x < width; ++x) {
            const D3DCOLOR blue = colorAt(picture, x, y) & 0xFF;
            // White at alpha 0x80 over black gives about 0x80 when blended once and about 0xC0
            // when blended twice; 0x90 lies between the two.
            if (blue > 0) rows[y][x] = blue < 0x90 ? '#' : 'X';
        }
    }
    return rows;
}

}  // namespace

TEST(Line, CoversItsPixelsOnce) {
    // No expected picture contains an 'X', so joints must not be blended twice, not even where the
    // frame returns to its start. With width 3 a line covers one pixel on either side: the wide
    // frame at x = 2 fills columns 1 to 3. The wide corner is filled out to column 10, but its
    // open ends stop at x = 1 and y = 7.
    const struct {
        const char* name;
        float width;
        std::vector<D3DXVECTOR2> points;
        std::vector<std::string> expected;
    } cases[] = {
        {"a frame",
         1,
         {{1, 1}, {10, 1}, {10, 7}, {1, 7}, {1, 1}},
         {"............", ".##########.", ".#........#.", ".#........#.", ".#........#.", ".#........#.",
          ".#........#.", ".##########.", "............"}},
        {"flat, then steep",
         1,
         {{0, 8}, {9, 5}, {10, 0}},
         {"..........#.", "..........#.", "..........#.", ".........#..", ".........#..", "........##..",
          ".....###....", "..###.......", "##.........."}},
        {"a dot",
         1,
         {{4, 3}},
         {"............", "............", "............", "....#.......", "............", "............",
          "............", "............", "............"}},
        {"a wide frame",
         3,
         {{2, 2}, {9, 2}, {9, 6}, {2, 6}, {2, 2}},
         {"............", ".##########.", ".##########.", ".##########.", ".###....###.", ".##########.",
          ".##########.", ".##########.", "............"}},
        {"a wide corner",
         3,
         {{1, 2}, {9, 2}, {9, 7}},
         {"............", ".##########.", ".##########.", ".##########.", "........###.", "........###.",
          "........###.", "........###.", "............"}},
    };
    for (const auto& [name, lineWidth, points, expected] : cases) {
        const auto drawn = drawLine(lineWidth, points);
        for (UINT y = 0; y < height; ++y) EXPECT_EQ(drawn[y], expected[y]) << name << ", row " << y;
    }
}
