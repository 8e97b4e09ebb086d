/*
 * Writes small bitmap fonts in the registry's file format, loads them and checks how they measure,
 * draw, are shared and are refused when damaged; fonts made from Windows ones go through similar
 * checks. Glyph texels come from a formula, so a test can compute what any pixel of a text must
 * be. FontKit owns the registry through a pointer, which lets a test destroy it while fonts are
 * still held and see what they do then.
 */
#include "damage.h"
#include "folders.h"
#include "foundation/bytebuffer.h"
#include "overlay/drawing2d.h"
#include "overlay/fontregistry.h"
#include "overlay/overlaykit.h"

#include <set>

using namespace renderer;

namespace {

constexpr int lineHeight = 9, glyphHeight = 6;

struct TestGlyph {
    WChar character;
    uint32_t width;
    int32_t x, y, advance;
};

// Every glyph has a picture of its own. Rows count from the top.
uint8_t coverage(WChar character, int column, int row) {
    // The result lies between 0x40 and 0xFE, so no texel of a glyph is invisible and a missing one
    // is noticed. The first texel of "a" is 64 + 3007 % 191 = 206.
    return static_cast<uint8_t>(0x40 + (character * 31 + column * 17 + row * 59) % 0xBF);
}

// The file holds the two heights, the counted glyph records, the counted kerning pairs and then
// the texels of all glyphs in the order of their records.
std::string makeFile(const std::vector<TestGlyph>& glyphs,
                     const std::vector<std::tuple<WChar, WChar, int32_t>>& kerning = {}) {
    CByteBuffer file;
    file.writeValue<int32_t>(lineHeight);
    file.writeValue<int32_t>(glyphHeight);
    file.writeValue<uint32_t>(static_cast<uint32_t>(glyphs.size()));
    for (const auto& [character, width, x, y, advance] : glyphs) {
        file.writeValue<uint16_t>(character);
        file.writeValue<uint32_t>(width);
        for (const int32_t value : {x, y, advance}) file.writeValue<int32_t>(value);
    }
    file.writeValue<uint32_t>(static_cast<uint32_t>(kerning.size()));
    for (const auto& [left, right, distance] : kerning) {
        file.writeValue<uint16_t>(left);
        file.writeValue<uint16_t>(right);
        file.writeValue<int32_t>(distance);
    }
    for (const TestGlyph& glyph : glyphs) {
        // The file has the bottom row first, so this counts from 5 down to 0.
        for (int row = glyphHeight; row-- > 0;) {
            for (uint32_t x = 0; x < glyph.width; ++x) {
                file.bytes += static_cast<char>(coverage(glyph.character, static_cast<int>(x), row));
            }
        }
    }
    return file.bytes;
}

// The space has an advance but no texels, "?" stands in for characters that the font lacks, and
// "j" begins two pixels left of its position.
const std::vector<TestGlyph> someGlyphs = {
    {u'a', 4, 0, 1, 5}, {u'b', 3, 1, 0, 6}, {u' ', 0, 0, 0, 3}, {u'?', 2, 0, 0, 4}, {u'j', 5, -2, 2, 3}};

using Font = ReleasePtr<IFont>;

struct FontKit : OverlayKit {
    using OverlayKit::OverlayKit;

    // The name is the same each time, so a test that wants a new file read must first let go of
    // the former font; one that is still held is handed out again.
    Font load(const std::string& file) {
        host.write("font/test", file);
        return Font(registry->loadBitmapFont(u"test"));
    }

    std::unique_ptr<CFontRegistry> registry = std::make_unique<CFontRegistry>(textures.manager());
};

class BitmapFonts : public testing::Test {
protected:
    FontKit kit;
};

}  // namespace

TEST(GlyphRows, ChooseTheRowThatLeavesUsefulRoom) {
    const struct {
        std::vector<uint32_t> free;
        std::optional<uint32_t> expected;
    } cases[] = {{{15, 25, 10}, 2}, {{15, 25, 29}, 2}, {{15, 35, 12}, 2}, {{15, 35, 9}, 0}, {{9, 3}, {}}};
    for (const auto& [free, expected] : cases) EXPECT_EQ(findRow(free, 10), expected) << testing::PrintToString(free);
}

TEST_F(BitmapFonts, Measure) {
    const Font font = kit.load(makeFile(someGlyphs, {{u'a', u'b', -2}, {u'b', u'?', 1}}));
    EXPECT_EQ(font->getLineHeight(), lineHeight);
    EXPECT_TRUE(font->hasCharacter(u'a'));
    EXPECT_FALSE(font->hasCharacter(u'x'));
    const struct {
        const WChar* text;
        int32_t width, height;
        // Characters are counted from the start while their advances fit. In "a b" that is 5 + 3 =
        // 8, and b would make it 14. In "a\nba" the break counts as a character, but the b after
        // it does not fit in, though its 6 pixels alone would.
        uint32_t fitting;  // into 10 pixels
    } cases[] = {
        {u"", 0, 9, 0},       {u"aa", 10, 9, 2}, {u"ab", 9, 9, 2},  {u"a\nba", 11, 18, 2},
        {u"ba\n", 11, 18, 1}, {u"bx", 11, 9, 1}, {u"b?", 11, 9, 1}, {u"a b", 14, 9, 2},
    };
    for (const auto& [text, width, height, fitting] : cases) {
        SCOPED_TRACE(testing::PrintToString(std::u16string(text)));
        TextSize size;
        font->getTextExtent(&size, text);
        EXPECT_EQ(size.width, width);
        EXPECT_EQ(size.height, height);
        EXPECT_EQ(font->fitCharacters(10, text), fitting);
    }
}

TEST_F(BitmapFonts, DrawTheirTexelsOneToOne) {
    const Font font = kit.load(makeFile(someGlyphs, {{u'a', u'b', -2}}));
    kit.clear();
    Rect drawn;
    font->drawText(10, 5, u"ab\njx", &drawn, {1, 1, 0, 1});
    // The first line is the wider one, 9 against 3 + 4 = 7, so the right edge is 10 + 9.
    EXPECT_EQ(drawn, (Rect{10, 5, 19, 5 + 2 * lineHeight}));

    // Where each glyph must have come to; the left part of the "j" lies outside the text.
    const struct {
        WChar character;
        // The b lands at 10 + 5 - 2 + 1 = 14. The j starts at 10 - 2 = 8 and loses two columns, as
        // the text begins at 10. The missing x shows as "?" after the j's advance, at 13.
        int x, y, width, cut;
    } placed[] = {{u'a', 10, 6, 4, 0}, {u'b', 14, 5, 3, 0}, {u'j', 8, 16, 5, 2}, {u'?', 13, 14, 2, 0}};
    const Picture expected = computePicture(64, 48, [&](int x, int y) {
        for (const auto& glyph : placed) {
            const int column = x - glyph.x, row = y - glyph.y;
            if (column < glyph.cut || column >= glyph.width || row < 0 || row >= glyphHeight) continue;
            const unsigned value = coverage(glyph.character, column, row);  // of colour and of opacity
            // Coverage scales the colour and then blends it over black, hence the square: 206
            // gives 166. The factor puts it into red and green, which makes the yellow of the
            // text.
            return 0xFF000000 | (value * value + 127) / 255 * 0x010100;
        }
        return 0xFF000000;
    });
    EXPECT_TRUE(matches(kit.picture(), expected, {.difference = 1}));
}

TEST_F(BitmapFonts, EndWhereNumbersDo) {
    const Font font = kit.load(makeFile(someGlyphs));
    Rect drawn;
    font->drawText(INT32_MAX - 3, INT32_MAX - 5, u"aa", &drawn, {});
    // The text is 10 wide and 9 high but has only 3 and 5 left before the largest integer; the
    // edges stop there instead of wrapping to negative numbers.
    EXPECT_EQ(drawn, (Rect{INT32_MAX - 3, INT32_MAX - 5, INT32_MAX, INT32_MAX}));
}

// More glyphs than the texture holds come and go; each is drawn as it is in the file.
TEST_F(BitmapFonts, ReplaceGlyphsInTheTexture) {
    std::vector<TestGlyph> glyphs;
    for (WChar character = 0x100; character < 0x300; ++character) {
        // Widths run from 3 to 13, so four glyphs take at most 52 of the picture's 64 columns.
        const uint32_t width = 3 + character % 11;
        glyphs.push_back({character, width, 0, 0, static_cast<int32_t>(width)});
    }
    const Font font = kit.load(makeFile(glyphs));
    for (int round = 0; round < 400; ++round) {
        // Texts of four, which overlap with those before, from places all over the font.
        WText text;
        // The square scatters the texts over the 512 glyphs, while the steps of 0, 7, 28 and 63
        // stay the same. Both remainders keep the index inside the font.
        for (int i = 0; i < 4; ++i) text += static_cast<WChar>(0x100 + (round * round % 509 + i * i * 7) % 0x200);
        kit.clear();
        // A colour of zeros leaves the glyphs untinted: over black they show their squared
        // coverage in blue as well.
        font->drawText(0, 0, text.c_str(), nullptr, {0, 0, 0, 0});
        const Picture picture = kit.picture();
        uint32_t x = 0;
        for (const WChar character : text) {
            const uint32_t width = glyphs[character - 0x100].width;
            for (uint32_t column = 0; column < width; ++column) {
                const int value = coverage(character, static_cast<int>(column), 3);
                ASSERT_NEAR(static_cast<int>(colorAt(picture, x + column, 3) & 0xFF), value * value / 255, 1)
                    << "round " << round << ", column " << column << " of " << uint32_t{character};
            }
            x += width;
        }
    }

    // A run that is too long for the texture loses glyphs, nothing else.
    WText everything;
    for (const TestGlyph& glyph : glyphs) everything += glyph.character;
    Rect drawn;
    font->drawText(0, 0, everything.c_str(), &drawn, {0, 0, 0, 0});
    // The 512 advances add up to 4099, so an edge beyond 3000 shows that measuring goes on past
    // the glyphs that found no place.
    EXPECT_GT(drawn.right, 3000);
}

TEST_F(BitmapFonts, AreSharedByName) {
    const Font first = kit.load(makeFile(someGlyphs));
    Font second(kit.registry->loadBitmapFont(u"test"));
    EXPECT_EQ(first, second);
    // The font must survive the release of one of its two holders.
    second.reset();
    EXPECT_TRUE(first->hasCharacter(u'a'));
    // The registry throws here, whereas the renderer's own loadBitmapFont returns null for a
    // missing font.
    EXPECT_THROW(kit.registry->loadBitmapFont(u"missing"), std::exception);

    // One that outlives the renderer measures, and draws nothing.
    kit.registry.reset();
    Rect drawn;
    first->drawText(3, 4, u"aa", &drawn, {1, 1, 1, 1});
    EXPECT_EQ(drawn, (Rect{3, 4, 13, 13}));
}

TEST_F(BitmapFonts, RefuseDamagedFiles) {
    const std::string good = makeFile(someGlyphs, {{u'a', u'b', -2}});
    size_t refused = 0;
    forEachDamagedCopy(good, 500, [&](const std::string& copy) {
        try {
            // The font is released at the end of this statement, so the next copy is read under
            // the same name. The text has kerning, a break and missing characters, to reach as
            // much of the file's data as it can.
            kit.load(copy)->drawText(0, 0, u"ab? j\nbaxx", nullptr, {0, 0, 0, 0});
        } catch (const std::runtime_error& error) {
            // A damaged copy may still load and draw, but if it fails, it must be with this error;
            // another type of exception would leave the lambda and fail the test.
            EXPECT_STREQ(error.what(), "can't open font");
            ++refused;
        }
    });
    EXPECT_GE(refused, good.size()) << "each copy that was cut off, at least";

    // Without a question mark, missing characters take no room.
    TextSize size;
    kit.load(makeFile({{u'a', 0, 0, 0, 5}}))->getTextExtent(&size, u"axa");
    EXPECT_EQ(size.width, 10);
}

TEST(WindowsFonts, AreSharedWhateverTheCaseOfTheirNames) {
    const FontKit kit({.configuration = TestRooms::recording});
    CFontRegistry& registry = *kit.registry;
    const Font font(registry.createWindowsFont("Arial", 16, false, false));
    const Font same(registry.createWindowsFont("ARIAL", 16, false, false));
    // Each of these differs from the first font in one argument.
    const Font others[] = {Font(registry.createWindowsFont("Arial", 17, false, false)),
                           Font(registry.createWindowsFont("Arial", 16, true, false)),
                           Font(registry.createWindowsFont("Arial", 16, false, true))};
    EXPECT_EQ(font, same);
    // All the fonts are held at once, so no address can have been used twice and four addresses
    // mean four fonts.
    EXPECT_EQ(std::set<IFont*>({font.get(), others[0].get(), others[1].get(), others[2].get()}).size(), 4u);
    EXPECT_THROW(registry.createWindowsFont("Arial", 0, false, false), CWindowsFont::InitError);
}

TEST(WindowsFonts, FollowTheDeviceAndTheRenderer) {
    FontKit kit({.configuration = TestRooms::recording});
    const Font font(kit.registry->createWindowsFont("Arial", 16, false, false));
    EXPECT_EQ(font->getLineHeight(), 16);
    TextSize size;
    font->getTextExtent(&size, u"Word");
    EXPECT_EQ(font->fitCharacters(size.width, u"Word Word"), 4u);
    // The picture is a surrogate pair at units 63 and 64, so a run of 64 units would cut it in
    // two.
    const std::u16string picture = u"\U0001F600",
                         longText = std::u16string(63, u'i') + picture + std::u16string(99, u'i');
    font->getTextExtent(&size, longText.c_str());
    EXPECT_EQ(font->fitCharacters(size.width, longText.c_str()), longText.size());
    // One pixel less costs the last letter and nothing before it.
    EXPECT_EQ(font->fitCharacters(size.width - 1, longText.c_str()), longText.size() - 1);
    // Measured again, because the long text has overwritten the size.
    font->getTextExtent(&size, u"Word");
    Rect drawn;
    font->drawText(3, 4, u"Word\nWo", &drawn, {1, 1, 1, 1});
    EXPECT_EQ(drawn, (Rect{3, 4, 3 + size.width, 36}));
    // A break at the end adds no line here: both texts are 2 * 16 high, unlike with bitmap fonts.
    for (const WChar* const lines : {u"Word\nWo", u"Word\nWo\n"}) {
        TextSize both;
        font->getTextExtent(&both, lines);
        EXPECT_EQ(both.width, size.width);
        EXPECT_EQ(both.height, 32);
    }

    const auto draws = [&] {
        // Throws away the calls made so far, so that the count is of this one text.
        kit.takeCalls();
        font->drawTextInRect(0, 0, u"Word", {0, 0, 40, 40}, {1, 1, 1, 1});
        return std::ranges::count_if(kit.takeCalls(),
                                     [](const std::string& call) { return call.starts_with("DrawPrimitive"); });
    };
    EXPECT_EQ(draws(), 1);
    devicehooks::loseDevice(kit.core.device());
    EXPECT_TRUE(kit.core.tryRestoreDevice());
    // The same font object draws again after the device was lost and restored; its holder need not
    // create it anew.
    EXPECT_EQ(draws(), 1);

    kit.registry.reset();
    EXPECT_EQ(draws(), 0);
    // Without its registry this font has no height left, while a bitmap font goes on measuring.
    EXPECT_EQ(font->getLineHeight(), 0);
}

// The sample font, made by tools/makefont.cpp.
TEST(SampleFont, ShowsText) {
    FontKit kit({.configuration = TestRooms::drawing, .display = {.width = 220, .height = 96}});
    std::ifstream sample(std::string(sampleDataFolder) + "/font/dejavu18", std::ios::binary);
    const Font font = kit.load({std::istreambuf_iterator<char>(sample), {}});
    kit.clear(0xFF203040);
    font->drawText(4, 4, u"Sphinx of black quartz,\njudge my vow: AVA 123?", nullptr, {1, 1, 1, 1});
    // Must come between the two texts: it makes the white ground for the black one and would cover
    // it if drawn later.
    kit.overlay.drawing2D().fillRect({0, 48, 220, 96}, {1, 1, 1});
    font->drawText(4, 52, u"Sphinx of black quartz,\njudge my vow: AVA 123?", nullptr, {0, 0, 0, 1});
    EXPECT_TRUE(matchesStored(kit.picture(), "samplefont", {.difference = 2}));
}
