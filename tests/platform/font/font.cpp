/*
 * Checks text from the Direct3D font interface down to single glyphs and the order of characters
 * in a line. The Fonts tests run on a device that shows nothing and count the draw calls it
 * records, while the picture test uses a real one and compares pixels with a bitmap from a
 * Typeface of the same name and height. The last tests need no device: they give a Typeface
 * unusual characters and build WrittenLine objects on it, in the end with random text in child
 * processes.
 */
#include "font/typeface.h"
#include "font/writtenline.h"
#include "picture.h"
#include "platform/device/fixture.h"

#include <d3dx9.h>

#include <algorithm>
#include <random>

namespace {

class Fonts : public testing::Test {
protected:
    // A positive height is that of the whole line, ascent and descent together. A failure is
    // reported here, and the caller gets an empty pointer.
    ComPtr<ID3DXFont> makeFont(INT height, const char* face = "Arial", UINT weight = FW_NORMAL) {
        ComPtr<ID3DXFont> font;
        EXPECT_EQ(D3DXCreateFontA(device.get(), height, 0, weight, 1, FALSE, DEFAULT_CHARSET, OUT_DEFAULT_PRECIS,
                                  ANTIALIASED_QUALITY, 0, face, font.put()),
                  S_OK);
        return font;
    }

    // Measures through the font's device context, as a program using GDI would. The length counts
    // UTF-16 units, not characters.
    static SIZE extentOf(ID3DXFont& font, std::u16string_view text) {
        SIZE size = {};
        GetTextExtentPoint32W(font.GetDC(), text.data(), static_cast<INT>(text.size()), &size);
        return size;
    }

    // Only the beginning of a recorded call is compared. A text and a line are expected to make
    // one such call each, which is what the tests count on.
    static unsigned draws(const std::vector<std::string>& calls) {
        return static_cast<unsigned>(
            std::ranges::count_if(calls, [](const std::string& call) { return call.starts_with("DrawPrimitiveUP"); }));
    }

    // Stands before the device, so it is there when the device is made and goes only after it.
    HookGuard guard;
    ComPtr<IDirect3DDevice9> device = makeDevice(D3DDEVTYPE_NULLREF);
};

}  // namespace

TEST_F(Fonts, HeightIsThatOfALine) {
    for (const INT height : {8, 13, 16, 33, 100}) {
        TEXTMETRICA metrics = {};
        makeFont(height)->GetTextMetricsA(&metrics);
        EXPECT_EQ(metrics.tmHeight, height);
        EXPECT_EQ(metrics.tmAscent + metrics.tmDescent, height);

        // The highest and the lowest letters fill the line.
        font::Typeface typeface("Arial", height, FW_NORMAL, false);
        const font::Bitmap high = typeface.rasterize(typeface.character(U'Å'), 0);
        // A bitmap's top counts upwards from the baseline, so it should come near the ascent. The
        // margin grows with the font: about 2.3 pixels at a height of 16 and 9.3 at 100.
        EXPECT_NEAR(high.top, typeface.ascent(), height / 12.0 + 1);
        const font::Bitmap low = typeface.rasterize(typeface.character(U'g'), 0);
        // Height less top is what lies below the baseline: 10 rows with a top of 7 leave 3. The
        // cast keeps the difference signed.
        EXPECT_NEAR(static_cast<int>(low.height) - low.top, height - typeface.ascent(), height / 12.0 + 1);
    }
}

TEST_F(Fonts, MeasureWhatTheyDraw) {
    const auto font = makeFont(16);
    const int word = extentOf(*font, u"Word").cx, both = extentOf(*font, u"Word Word").cx;
    EXPECT_GT(word, 16);
    // More than twice the word, because of the space between.
    EXPECT_GT(both, 2 * word);
    // Without kerning the six letters would be exactly as wide as three of each, so the pairs must
    // save more than 3 pixels together.
    EXPECT_LT(extentOf(*font, u"AVAVAV").cx, 3 * (extentOf(*font, u"A").cx + extentOf(*font, u"V").cx) - 3)
        << "kerning";
    EXPECT_GT(extentOf(*makeFont(16, "Arial", FW_BOLD), u"Word").cx, word);

    // The width is that of the longest line and the height 16 for each line. \r\n is one break, so
    // two of them in a row leave an empty line and make 3 * 16 = 48. No text has no height either.
    const struct {
        const char16_t* text;
        LONG width, height;
    } cases[] = {
        {u"Word", word, 16}, {u"Word\nWord Word\nWord", both, 48}, {u"Word\r\n\r\nWord", word, 48}, {u"", 0, 0}};
    for (const auto& [text, width, height] : cases) {
        // Empty, and away from the origin: the left and top edges must stay, and the others are
        // counted from them.
        RECT rect = {10, 20, 10, 20};
        EXPECT_EQ(font->DrawTextW(nullptr, text, -1, &rect, DT_CALCRECT, 0), height);
        EXPECT_EQ(rect.left, 10);
        EXPECT_EQ(rect.top, 20);
        EXPECT_EQ(rect.right, 10 + width);
        EXPECT_EQ(rect.bottom, 20 + height);
    }
    // DT_CALCRECT measures only, so nothing may have been drawn since the device was made.
    EXPECT_EQ(draws(devicehooks::takeCalls(device.get())), 0u);
}

TEST_F(Fonts, CountTheCharactersThatFit) {
    const auto font = makeFont(20);
    const std::u16string text = u"ab\U0001D11Ecd";  // the third one takes two units
    INT ends[6] = {};
    SIZE size = {};
    INT fit = 0;
    // Returns how many units fit into the width. It also fills ends with the distance from the
    // start to the end of each unit, which later calls take as their widths, so their order
    // matters.
    const auto fitInto = [&](INT width) {
        GetTextExtentExPointW(font->GetDC(), text.data(), 6, width, &fit, ends, &size);
        return fit;
    };
    EXPECT_EQ(fitInto(0), 0);
    // The size is that of the whole text, even when nothing fits.
    EXPECT_EQ(size.cx, extentOf(*font, text).cx);
    EXPECT_EQ(fitInto(size.cx), 6);
    // One pixel less costs the last letter.
    EXPECT_EQ(fitInto(size.cx - 1), 5);
    EXPECT_EQ(fitInto(ends[1]), 2);
    // Units 2 and 3 are one character. With a pixel too few for it the count stays at 2, and with
    // enough room it goes to 4, never 3.
    EXPECT_EQ(fitInto(ends[3] - 1), 2) << "no half characters";
    EXPECT_EQ(fitInto(ends[3]), 4);
    EXPECT_EQ(ends[2], ends[3]);
}

TEST_F(Fonts, AnyFontStandsInForOneThatIsMissing) {
    // The width shows that a real font took its place, not an empty one.
    const auto font = makeFont(16, "No Such Font");
    EXPECT_GT(extentOf(*font, u"Word").cx, 16);

    ComPtr<ID3DXFont> refused;
    // Zero, a negative height, which in GDI would mean that of the letters, and one that is far
    // too large are all refused.
    for (const INT height : {0, -12, 100'000}) {
        EXPECT_EQ(D3DXCreateFontA(device.get(), height, 0, FW_NORMAL, 1, FALSE, DEFAULT_CHARSET, OUT_DEFAULT_PRECIS,
                                  ANTIALIASED_QUALITY, 0, "Arial", refused.put()),
                  D3DERR_INVALIDCALL);
    }
}

TEST_F(Fonts, LeaveTheDeviceAsItWas) {
    // Values that would spoil a text if they stayed in force, such as no blending or wireframe, so
    // drawing has a reason to change them and must put them back.
    const struct {
        D3DRENDERSTATETYPE state;
        DWORD value;
    } states[] = {{D3DRS_ZENABLE, TRUE},           {D3DRS_CULLMODE, D3DCULL_CW},
                  {D3DRS_ALPHABLENDENABLE, FALSE}, {D3DRS_SRCBLEND, D3DBLEND_ZERO},
                  {D3DRS_BLENDOP, D3DBLENDOP_MAX}, {D3DRS_FILLMODE, D3DFILL_WIREFRAME}};
    for (const auto& [state, value] : states) device->SetRenderState(state, value);
    device->SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_ANISOTROPIC);
    ComPtr<IDirect3DTexture9> texture;
    device->CreateTexture(4, 4, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.put(), nullptr);
    device->SetTexture(0, texture.get());
    const D3DVERTEXELEMENT9 elements[] = {{0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0}, D3DDECL_END()};
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    device->CreateVertexDeclaration(elements, declaration.put());
    device->SetVertexDeclaration(declaration.get());

    const auto font = makeFont(16);
    RECT rect = {0, 0, 50, 50};
    font->DrawTextW(nullptr, u"Text", -1, &rect, 0, 0xFFFFFFFF);
    ComPtr<ID3DXLine> line;
    ASSERT_EQ(D3DXCreateLine(device.get(), line.put()), S_OK);
    const D3DXVECTOR2 points[] = {{1, 1}, {20, 10}};
    line->Draw(points, 2, 0xFFFFFFFF);
    // Both must really have drawn, or there would have been nothing to restore.
    EXPECT_EQ(draws(devicehooks::takeCalls(device.get())), 2u);

    for (const auto& [state, value] : states) {
        DWORD now = 0;
        device->GetRenderState(state, &now);
        EXPECT_EQ(now, value) << "render state " << state;
    }
    DWORD filter = 0;
    device->GetSamplerState(0, D3DSAMP_MINFILTER, &filter);
    EXPECT_EQ(filter, D3DTEXF_ANISOTROPIC);
    ComPtr<IDirect3DBaseTexture9> texture0;
    device->GetTexture(0, texture0.put());
    EXPECT_EQ(texture0, texture.get());
    ComPtr<IDirect3DVertexDeclaration9> declarationNow;
    device->GetVertexDeclaration(declarationNow.put());
    EXPECT_EQ(declarationNow, declaration);
    ComPtr<IDirect3DPixelShader9> shader;
    device->GetPixelShader(shader.put());
    // None was set before, so none may be left behind.
    EXPECT_FALSE(shader);
}

TEST_F(Fonts, DrawAgainAfterALossAndAfterAFailure) {
    const auto font = makeFont(16);
    ComPtr<ID3DXLine> line;
    D3DXCreateLine(device.get(), line.put());
    const D3DXVECTOR2 points[] = {{1, 1}, {20, 10}};
    const auto drawBoth = [&] {
        // Drops what was recorded earlier, so that only the two draws below are counted.
        devicehooks::takeCalls(device.get());
        RECT rect = {0, 0, 50, 50};
        font->DrawTextW(nullptr, u"Text", -1, &rect, 0, 0xFFFFFFFF);
        line->Draw(points, 2, 0xFFFFFFFF);
        return draws(devicehooks::takeCalls(device.get()));
    };
    EXPECT_EQ(drawBoth(), 2u);
    font->OnLostDevice();
    line->OnLostDevice();
    // Direct3D refuses to reset a device while anything in its default pool is alive, so font and
    // line must have let go of all they had there.
    EXPECT_EQ(devicehooks::defaultPoolObjects(device.get()), 0u);
    D3DPRESENT_PARAMETERS parameters = inWindow(32, 32);
    ASSERT_EQ(device->Reset(&parameters), S_OK);
    font->OnResetDevice();
    line->OnResetDevice();

    // The text needs a texture for its glyphs, which it gave up before the reset. The line needs
    // none and is drawn all the same.
    devicehooks::failCreations(devicehooks::Kind::texture, 1000);
    EXPECT_EQ(drawBoth(), 1u) << "the line alone";
    devicehooks::reset();
    // One failure must not be remembered: as soon as textures can be made, the text is back.
    EXPECT_EQ(drawBoth(), 2u);
}

// Glyphs come to the screen as they were made, cut off at the rectangle.
TEST(FontPictures, ShowEachTexelOfAGlyph) {
    const auto device = makeDevice(D3DDEVTYPE_HAL);
    ComPtr<IDirect3DSurface9> target;
    device->CreateRenderTarget(64, 64, D3DFMT_A8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE, target.put(), nullptr);
    device->SetRenderTarget(0, target.get());
    ComPtr<ID3DXFont> font;
    D3DXCreateFontA(device.get(), 40, 0, FW_NORMAL, 1, FALSE, DEFAULT_CHARSET, OUT_DEFAULT_PRECIS, ANTIALIASED_QUALITY,
                    0, "Arial", font.put());

    // The same name, height and weight as the font above, so that its bitmap is what should
    // appear.
    font::Typeface typeface("Arial", 40, FW_NORMAL, false);
    const font::Bitmap glyph = typeface.rasterize(typeface.character(U'&'), 0);
    // How much of a target pixel the glyph covers when the text starts at (10, 5). The baseline is
    // at 5 + ascent and row 0 lies top rows above it: with an ascent of 32 and a top of 28, that
    // is y = 9. Outside the bitmap it is 0.
    const auto coverage = [&](int x, int y) {
        const int column = x - 10 - glyph.left, row = y - 5 - typeface.ascent() + glyph.top;
        const bool inside =
            column >= 0 && row >= 0 && column < static_cast<int>(glyph.width) && row < static_cast<int>(glyph.height);
        return inside ? glyph.coverage[row * glyph.pitch + column] : 0;
    };
    // First an empty rectangle that must not clip, then one of 13 by 22 pixels that does.
    const struct {
        RECT rect;
        DWORD format;
    } cases[] = {{{10, 5, 10, 5}, DT_NOCLIP}, {{10, 5, 23, 27}, 0}};
    for (const auto& [rect, format] : cases) {
        device->ColorFill(target.get(), nullptr, 0xFF000000);
        // DrawTextW may write to its rectangle, and the original is still needed for the expected
        // picture.
        RECT area = rect;
        font->DrawTextW(nullptr, u"&", -1, &area, format, 0xFFFFFFFF);
        const Picture expected = computePicture(64, 64, [&](int x, int y) {
            const bool clipped =
                format != DT_NOCLIP && (x < rect.left || y < rect.top || x >= rect.right || y >= rect.bottom);
            // White on black makes the color equal to the coverage: 0x80 gives 0x808080.
            return 0xFF000000 | (clipped ? 0 : coverage(x, y)) * 0x010101u;
        });
        Picture drawn = takePicture(target.get());
        for (size_t i = 3; i < drawn.rgba.size(); i += 4) drawn.rgba[i] = 0xFF;  // nobody looks at the target's alpha
        // Blending may round differently by one step.
        EXPECT_TRUE(matches(drawn, expected, {.difference = 1}));
    }
}

TEST(Typeface, TakesMissingCharactersFromOtherFonts) {
    font::Typeface typeface("Arial", 16, FW_NORMAL, false);
    const font::Character own = typeface.character(U'a'), chessKing = typeface.character(U'\u2654');
    // A character remembers the face it was found in, which is how rasterize can draw from a font
    // other than the one asked for.
    EXPECT_NE(chessKing.face, own.face);
    EXPECT_NE(chessKing.glyph, 0u);
    EXPECT_GT(typeface.rasterize(chessKing, 0).width, 8u);

    // A code point for private use, which no font is expected to have. Glyph 0 stands for anything
    // missing and still has a shape to draw.
    const font::Character nowhere = typeface.character(U'\U000FFFF0');
    EXPECT_EQ(nowhere.glyph, 0u);
    EXPECT_GT(typeface.rasterize(nowhere, 0).width, 4u) << "the sign for a missing one";
    EXPECT_FALSE(typeface.character(U'\U000E0067').visible) << "part of a flag";
}

TEST(WrittenLine, StandsInTheOrderOfItsScripts) {
    // inTurn is the text as it is read, fromLeft as it stands on the screen. Hebrew runs to the
    // left while the digits in it keep their order, and the mark U+200F alone turns a whole line
    // around. Half a surrogate pair becomes U+FFFD. Lam and alef become one shape, and U+FEFF
    // fills the other place, so the number of units stays.
    const struct {
        std::u16string_view text, inTurn, fromLeft;
    } cases[] = {{u"Word (1)", u"Word (1)", u"Word (1)"},
                 {u"\u05D0\u05D1 12!", u"\u05D0\u05D1 12!", u"!12 \u05D1\u05D0"},
                 {u"\u200FWord!", u"\u200FWord!", u"!Word\u200F"},
                 // Bet with a dot in it, and a broken character.
                 {u"\u05D1\u05BC\xD83D\u05D0", u"\u05D1\u05BC\uFFFD\u05D0", u"\u05D0\uFFFD\u05BC\u05D1"},
                 {u"a (\u05D0\u05D1 12) b", u"a (\u05D0\u05D1 12) b", u"a (12 \u05D1\u05D0) b"},
                 {u"\u05D0\U0001F600\u05D1", u"\u05D0\U0001F600\u05D1", u"\u05D1\U0001F600\u05D0"},
                 // Seen, meem and the one letter that lam and alef make.
                 {u"\u0633\u0645\u0644\u0627", u"\uFEB3\uFEE4\uFEFF\uFEFC", u"\uFEFC\uFEFF\uFEE4\uFEB3"}};
    font::Typeface typeface("Arial", 16, FW_NORMAL, false);
    for (const auto& [text, inTurn, fromLeft] : cases) {
        const font::WrittenLine line(typeface, text);
        EXPECT_EQ(line.inTurn(), inTurn);
        EXPECT_EQ(line.fromLeft(), fromLeft);
    }
}

// In a process of its own, where freed memory holds nothing that could still be used.
TEST(WrittenLine, BearsWhateverSomebodySends) {
    const auto write = [](std::u16string_view characters) {
        font::Typeface typeface("Arial", 16, FW_NORMAL, false);
        // Without a seed the numbers are the same in each run, so a failure can be repeated.
        std::mt19937 random;
        for (int i = 0; i < 100; ++i) {
            std::u16string text;
            while (text.size() < 2000) text += characters[random() % characters.size()];
            // Reordering may move and replace units but not lose or add any.
            if (font::WrittenLine(typeface, text).fromLeft().size() != text.size()) std::_Exit(1);
        }
        // Leaves at once, without destructors of static objects or exit handlers.
        std::_Exit(0);
    };
    // glibc reads this only when a process starts. The threadsafe style starts the program anew
    // for each child, which inherits the variable. Freed memory is then overwritten, and no cache
    // of small blocks delays that.
    setenv("GLIBC_TUNABLES", "glibc.malloc.perturb=90:glibc.malloc.tcache_count=0", 1);
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(write(u"\u05D0 (\r\u2067\u2069"), testing::ExitedWithCode(0), "") << "ends of paragraphs";
    EXPECT_EXIT(write(u"\u05D0 (\u2067\u2068\u2069\u202A\u202B"), testing::ExitedWithCode(0), "")
        << "nested directions";
    // Children of later tests should start as usual.
    unsetenv("GLIBC_TUNABLES");
}
