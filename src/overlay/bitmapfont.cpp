/*
 * Loads a bitmap font into memory and serves its glyphs, kerning and coverage to the glyph cache
 * of the base class. The constructor reads the whole file, and the tables do not change
 * afterwards. The font counts its references and deletes itself with the last one, after leaving
 * its registry unless detach has cut that tie.
 */
#include "overlay/bitmapfont.h"

#include "foundation/binarystreams.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "overlay/fontregistry.h"
#include "textures/texturemanager.h"

#include <algorithm>

namespace renderer {

namespace {

// Measures in pixels, in either direction. What lies beyond comes from a damaged file.
constexpr int32_t largestMeasure = 4096;

// The glyphs that should be in the cache together: those of plain text, which files list first. With less room, a page
// of text would draw them anew in each frame.
constexpr uint32_t usualGlyphs = 128;

int32_t readMeasure(BinaryReader& reader) {
    const auto value = reader.readValue<int32_t>();
    if (value < -largestMeasure || value > largestMeasure) throw read_error();
    return value;
}

// The order matters: 0x41 before 0x56 gives 0x00410056, the reverse 0x00560041.
uint32_t kerningKey(WChar left, WChar right) {
    return static_cast<uint32_t>(left) << 16 | right;
}

}  // namespace

CBitmapFont::CBitmapFont(CFontRegistry& registry, const WText& name)
    : CFontBase(registry.textures()), registry_(&registry) {
    const ReleasePtr<IVfsReader> file(registry.textures().core().vfs().openReader((u"font/" + name).c_str()));
    if (!file) {
        registry.textures().core().log("Can't open font/" + wideToUtf8(name), LogLevel::error);
        throw std::runtime_error("can't open font");
    }
    try {
        load(fileToMemory(*file));
    } catch (const std::runtime_error&) {
        registry.textures().core().log("font/" + wideToUtf8(name) + " is damaged, or no font of norvane_makefont",
                                       LogLevel::error);
        throw std::runtime_error("can't open font");
    }
}

void CBitmapFont::load(const std::string& file) {
    CMemoryReadStream stream(file);
    CStreamReader reader(stream);
    lineHeight_ = readMeasure(reader);
    const int32_t glyphHeight = readMeasure(reader);
    if (glyphHeight <= 0) throw read_error();
    glyphHeight_ = static_cast<uint32_t>(glyphHeight);

    uint32_t widest = 0, totalWidth = 0;
    size_t bitmapSize = 0;
    const auto glyphCount = reader.readValue<uint32_t>();
    for (uint32_t i = 0; i < glyphCount; ++i) {
        const auto character = reader.readValue<uint16_t>();
        Entry entry = {};
        entry.glyph.width = static_cast<uint32_t>(readMeasure(reader));
        // A negative width has become a huge number by the cast, -1 for example 4294967295, and is
        // caught here.
        if (entry.glyph.width > largestMeasure) throw read_error();
        entry.glyph.xOffset = readMeasure(reader);
        entry.glyph.yOffset = readMeasure(reader);
        entry.glyph.advance = readMeasure(reader);
        // Bitmaps lie without gaps: at height 10, widths of 5 and 7 start at 0 and 50 and take 120
        // bytes. A repeated character replaces the earlier entry, but the space of both is
        // counted.
        entry.bitmap = bitmapSize;
        bitmapSize += size_t{entry.glyph.width} * glyphHeight_;
        widest = std::max(widest, entry.glyph.width);
        if (i < usualGlyphs) totalWidth += entry.glyph.width + GlyphRows::border;
        glyphs_[character] = entry;
    }
    const auto pairCount = reader.readValue<uint32_t>();
    for (uint32_t i = 0; i < pairCount; ++i) {
        const auto left = reader.readValue<uint16_t>(), right = reader.readValue<uint16_t>();
        kerning_[kerningKey(left, right)] = readMeasure(reader);
    }
    // Refuses impossible sizes before memory is asked for.
    if (bitmapSize > file.size()) throw read_error();
    bitmaps_ = reader.readArray<uint8_t>(static_cast<uint32_t>(bitmapSize));
    createGlyphCache(widest, totalWidth);
}

// The pointer stays valid while the font lives, as nothing is added after loading.
const CFontBase::Glyph* CBitmapFont::findGlyph(WChar character) {
    const auto found = glyphs_.find(character);
    return found == glyphs_.end() ? nullptr : &found->second.glyph;
}

int32_t CBitmapFont::getKerning(WChar left, WChar right) {
    const auto found = kerning_.find(kerningKey(left, right));
    return found == kerning_.end() ? 0 : found->second;
}

// The character must have a glyph, or at() throws. Rows are stored from the lowest up but written
// from the top down. Each gets an empty texel at either end: width 5 at 4 bytes a texel fills 28
// bytes.
void CBitmapFont::copyGlyph(WChar character, uint8_t* target, size_t pitch, uint32_t bytesPerTexel) {
    const Entry& entry = glyphs_.at(character);
    const size_t width = entry.glyph.width;
    for (uint32_t row = glyphHeight_; row-- > 0; target += pitch) {
        const uint8_t* coverage = &bitmaps_[entry.bitmap + row * width];
        uint8_t* texel = std::fill_n(target, bytesPerTexel, uint8_t{0});
        for (size_t x = 0; x < width; ++x) texel = std::fill_n(texel, bytesPerTexel, coverage[x]);
        std::fill_n(texel, bytesPerTexel, uint8_t{0});
    }
}

void CBitmapFont::release() {
    if (--references_ > 0) return;
    // Leaves the registry while the object is still whole.
    if (registry_) registry_->remove(*this);
    delete this;
}

void CBitmapFont::detach() {
    // A later release must not reach for the registry; the font itself lives on until its last
    // reference goes.
    registry_ = nullptr;
    stopDrawing();
}

}  // namespace renderer
