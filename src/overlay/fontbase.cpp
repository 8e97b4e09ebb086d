/*
 * Lays out text and draws it from a texture that is filled with glyphs as they are needed. The
 * derived class supplies measures and bitmaps, and has to call createGlyphCache before anything
 * can be drawn; until then, and after stopDrawing, drawText only measures. It cuts a text into
 * runs, and for each run the missing glyphs are copied into the texture, the quads are written and
 * one draw call is made. The rows record where a glyph lies in the texture, so the two must change
 * together.
 */
#include "overlay/fontbase.h"

#include "textures/texturemanager.h"

#include <cstring>

namespace renderer {

namespace {

// Characters that are cached, and drawn, together.
constexpr size_t longestRun = 64;

// Where a text ends that begins at `from`, or the last position there is.
int32_t endOf(int32_t from, int32_t length) {
    // Added in 64 bits, since the sum may not fit: 2147483000 + 1000 gives 2147483647 instead of
    // wrapping to a negative number.
    return static_cast<int32_t>(std::clamp<int64_t>(int64_t{from} + length, INT32_MIN, INT32_MAX));
}

}  // namespace

CFontBase::CFontBase(CTextureManager& textures) : textures_(textures), core_(textures.core()) {}

// The bare pointer goes together with the texture that owns it. Measuring still works, as it needs
// only the glyphs' numbers.
void CFontBase::stopDrawing() {
    texture_ = nullptr;
    cache_.reset();
}

void CFontBase::createGlyphCache(uint32_t widestGlyph, uint32_t totalWidth) {
    const Capabilities& capabilities = core_.capabilities();
    D3DFORMAT format = D3DFMT_A8R8G8B8;
    bytesPerTexel_ = 4;
    // The smallest format that can carry coverage as alpha is taken. For 256 by 256 texels that is
    // 64 KB, otherwise 128 KB with the second format and 256 KB with the first.
    if (capabilities.p8Texture && capabilities.alphaPalettes) {
        format = D3DFMT_P8;  // the default palette shows an index as grey with the same alpha
        bytesPerTexel_ = 1;
    } else if (capabilities.a8l8Texture) {
        format = D3DFMT_A8L8;
        bytesPerTexel_ = 2;
    }

    const GlyphTexturePlan plan = planGlyphTexture(glyphHeight(), widestGlyph, totalWidth);
    cache_ = textures_.createTexture(plan.width, plan.height, 1, format);
    if (!cache_) throw std::runtime_error("can't create glyph texture");
    texture_ = static_cast<IDirect3DTexture9*>(cache_->getBaseTexture().get());
    textureWidth_ = plan.width;
    textureHeight_ = plan.height;
    // The rows start out empty, like the new texture they describe.
    rows_ = GlyphRows(plan.rows, plan.width);
}

// What stands for a character: its own glyph, the question mark's, or nothing at all.
CFontBase::Shown CFontBase::show(WChar character) {
    // Static, because a pointer to it is returned. Its width and advance are 0, so it takes no
    // space and never gets into the texture.
    static constexpr Glyph nothing = {};
    if (const Glyph* glyph = findGlyph(character)) return {character, glyph};
    const Glyph* questionMark = findGlyph(u'?');
    // The question mark is returned as the character too, so kerning and cache treat all
    // characters without a glyph as this one.
    return {u'?', questionMark ? questionMark : &nothing};
}

void CFontBase::getTextExtent(TextSize* size, const WChar* text) {
    *size = {0, fontLineHeight()};
    int32_t width = 0;
    WChar previous = 0;
    for (const WChar character : std::u16string_view(text)) {
        if (character == u'\n') {
            size->height += fontLineHeight();
            width = 0;
            // Zero means that there is no left neighbour, so the first character of a line gets no
            // kerning.
            previous = 0;
            continue;
        }
        const Shown shown = show(character);
        width += (previous ? getKerning(previous, shown.character) : 0) + shown.glyph->advance;
        // Compared after each character, so a later negative advance or kerning can't shrink the
        // result. An empty text is 0 wide and one line high.
        size->width = std::max(size->width, width);
        previous = shown.character;
    }
}

uint32_t CFontBase::fitCharacters(int32_t width, const WChar* text) {
    const std::u16string_view characters(text);
    int32_t needed = 0;
    WChar previous = 0;
    for (uint32_t i = 0; i < characters.size(); ++i) {
        const Shown shown = show(characters[i]);
        needed += (previous ? getKerning(previous, shown.character) : 0) + shown.glyph->advance;
        // With advances of 10, no kerning and a width of 25, the third character needs 30 and the
        // result is 2. Compared as unsigned, a width of -1 is 4294967295 and so sets no practical
        // limit.
        if (static_cast<uint32_t>(needed) > static_cast<uint32_t>(width)) return i;
        previous = shown.character;
    }
    return static_cast<uint32_t>(characters.size());
}

void CFontBase::drawText(int32_t x, int32_t y, const WChar* text, Rect* drawn, const ColorRGBA& color) {
    if (!texture_) {
        TextSize size;
        getTextExtent(&size, text);
        if (drawn) *drawn = {x, y, endOf(x, size.width), endOf(y, size.height)};
        return;
    }
    // Glyphs that are added for this text all carry the same stamp.
    ++useStamp_;
    IDirect3DDevice9& device = *core_.device();
    const ScopedStateGroup states(core_.stateBlocks(), StateGroup::text);
    const bool modulated = color != ColorRGBA{0, 0, 0, 0};  // which stands for the glyphs' own colours
    device.SetPixelShader(modulated ? core_.internals().textureColorModulate() : core_.internals().textureColor());
    if (modulated) device.SetPixelShaderConstantF(0, &color.r, 1);
    device.SetTexture(0, texture_);

    Pen pen = {0, 0};
    int32_t widest = 0;
    // The pen and the widest line are carried from run to run: 150 characters are drawn as 64, 64
    // and 22, and a line may cross the cuts.
    for (std::u16string_view rest(text); !rest.empty();) {
        const std::u16string_view run = rest.substr(0, longestRun);
        pen = drawRun(run, pen, {x, y}, widest);
        rest.remove_prefix(run.size());
    }
    // The pen stands at the top of the last line, so one line height is added.
    if (drawn) *drawn = {x, y, endOf(x, widest), endOf(y, pen.y + fontLineHeight())};
}

CFontBase::Pen CFontBase::drawRun(std::u16string_view run, Pen pen, Pen corner, int32_t& widest) {
    if (!ensureGlyphsCached(run)) {
        // Runs before this one have already been drawn, so their glyphs can go. The whole texture
        // is then free for this run.
        rows_.clear();
        ensureGlyphsCached(run);  // what still finds no room is left out
    }
    // Room for the most that can be needed, two triangles for each character: 64 characters take
    // 384 vertices.
    QuadVertex* vertices = core_.quads().lockQuadVertices(static_cast<uint32_t>(run.size() * 6));
    // Called even when the lock gave null, because it also moves the pen and later runs have to
    // start in the right place.
    const uint32_t quads = writeQuads(run, pen, corner, widest, vertices);
    if (vertices) core_.quads().unlockQuadBuffer();
    // A run of blanks or line breaks has no quads, and there is nothing to draw.
    if (quads == 0) return pen;
    core_.quads().bindQuadBuffer();
    core_.device()->SetVertexDeclaration(core_.quads().declaration());
    core_.device()->DrawPrimitive(D3DPT_TRIANGLELIST, 0, quads * 2);
    return pen;
}

// Moves the pen, which counts from the text's corner, along the run. Nothing is drawn to the left of or above the
// text's corner.
uint32_t CFontBase::writeQuads(std::u16string_view run, Pen& pen, Pen corner, int32_t& widest, QuadVertex* vertices) {
    const auto height = static_cast<int32_t>(glyphHeight());
    const float texelWidth = 1.0f / static_cast<float>(textureWidth_);
    const float texelHeight = 1.0f / static_cast<float>(textureHeight_);
    uint32_t quads = 0;
    WChar previous = 0;
    for (const WChar character : run) {
        if (character == u'\n') {
            widest = std::max(widest, pen.x);
            pen = {0, pen.y + fontLineHeight()};
            previous = 0;
            continue;
        }
        const Shown shown = show(character);
        const Glyph& glyph = *shown.glyph;
        if (previous) pen.x += getKerning(previous, shown.character);
        previous = shown.character;
        // The offsets place only this bitmap; the pen itself moves by the advance.
        const int32_t left = pen.x + glyph.xOffset, top = pen.y + glyph.yOffset;
        pen.x += glyph.advance;

        const auto width = static_cast<int32_t>(glyph.width);
        // Columns left of the text's corner are cut, not squeezed: with left at -3, drawing starts
        // at column 3, both on the screen and in the texture.
        const int32_t cutLeft = std::max(-left, 0), cutTop = std::max(-top, 0);
        // Skipping is possible only here, after the pen has moved, so that the layout does not
        // depend on what is visible.
        if (!vertices || cutLeft >= width || cutTop >= height) continue;
        const GlyphRows::Slot* slot = rows_.find(shown.character);
        if (!slot) continue;

        // A row is two lines higher than the glyphs, with an empty line above and below. With a
        // height of 16, row 2 starts its bitmaps at 2 * 18 + 1 = 37.
        const uint32_t slotY = slot->row * (static_cast<uint32_t>(height) + 2) + 1;
        const auto vertex = [&](int32_t column, int32_t row) {
            QuadVertex result = {};
            // Direct3D 9 puts pixel centres on whole coordinates, so half a pixel is taken off to
            // make texels and pixels coincide.
            result.x = static_cast<float>(corner.x) + static_cast<float>(left + column) - 0.5f;
            result.y = static_cast<float>(corner.y) + static_cast<float>(top + row) - 0.5f;
            result.rhw = 1;
            result.texCoords[0] = {static_cast<float>(slot->x + static_cast<uint32_t>(column)) * texelWidth,
                                   static_cast<float>(slotY + static_cast<uint32_t>(row)) * texelHeight};
            return result;
        };
        const QuadVertex corners[] = {vertex(cutLeft, cutTop), vertex(width, cutTop), vertex(cutLeft, height),
                                      vertex(width, height)};
        // The corners are top left, top right, bottom left, bottom right. The two triangles run in
        // opposite directions, so culling of either kind would drop one of them.
        for (const int i : {0, 1, 2, 1, 2, 3}) *vertices++ = corners[i];
        ++quads;
    }
    // The last line ends without a line break, so it is counted here.
    widest = std::max(widest, pen.x);
    return quads;
}

// False when there is no room for all of them.
bool CFontBase::ensureGlyphsCached(std::u16string_view run) {
    WText missing;
    for (const WChar character : run) {
        const Shown shown = show(character);
        // Glyphs without a bitmap need no room. The test and the list go by the character that is
        // shown, so several unknown ones ask for a single question mark.
        if (character == u'\n' || shown.glyph->width == 0 || rows_.find(shown.character)) continue;
        if (missing.find(shown.character) == missing.npos) missing += shown.character;
    }
    if (missing.empty()) return true;
    std::ranges::sort(missing);
    return addGlyphs(missing, run);
}

bool CFontBase::addGlyphs(std::u16string_view glyphs, std::u16string_view run) {
    D3DLOCKED_RECT locked;
    if (FAILED(texture_->LockRect(0, &locked, nullptr, 0))) return false;
    const auto texel = [&](uint32_t x, uint32_t y) {
        // Lines are Pitch bytes apart, which may be more than the texels fill.
        return static_cast<uint8_t*>(locked.pBits) + static_cast<size_t>(y) * locked.Pitch + x * bytesPerTexel_;
    };
    const uint32_t height = glyphHeight();
    bool complete = true;
    for (const WChar character : glyphs) {
        // Not null: ensureGlyphsCached passes on only characters whose glyph was found and has a
        // width.
        const uint32_t width = findGlyph(character)->width;
        const GlyphRows::Slot* slot = rows_.add(character, width, useStamp_);
        if (!slot) {
            const std::optional<GlyphRows::Move> move = rows_.evict(width, run);
            if (!move) {
                complete = false;
                // Leaves the loop rather than the method, because the texture still has to be
                // unlocked. Glyphs added so far stay usable.
                break;
            }
            // The texels follow the move in the rows, over the full height of the row with its
            // empty lines. Source and target may overlap, hence memmove.
            for (uint32_t y = move->row * (height + 2); y < (move->row + 1) * (height + 2); ++y) {
                std::memmove(texel(move->to, y), texel(move->from, y), move->count * bytesPerTexel_);
            }
            slot = rows_.add(character, width, useStamp_);
        }
        const uint32_t top = slot->row * (height + 2), cellBytes = (width + GlyphRows::border) * bytesPerTexel_;
        // The slot's x is the bitmap's first column, so the copy starts one earlier, at the column
        // of zeros that copyGlyph writes too.
        copyGlyph(character, texel(slot->x - 1, top + 1), static_cast<size_t>(locked.Pitch), bytesPerTexel_);
        // The lines above and below are cleared because they may hold remains of an earlier glyph,
        // which would show through filtering at the edges.
        std::memset(texel(slot->x - 1, top), 0, cellBytes);
        std::memset(texel(slot->x - 1, top + height + 1), 0, cellBytes);
    }
    texture_->UnlockRect(0);
    return complete;
}

}  // namespace renderer
