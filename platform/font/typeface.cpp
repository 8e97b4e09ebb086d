#include "font/typeface.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>

#include <fontconfig/fcfreetype.h>  // needs the former

#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

#include <algorithm>
#include <cmath>
#include <optional>
#include <stdexcept>

namespace font {
namespace {

template <auto destroy>
struct Destroy {
    template <typename T>
    void operator()(T* object) const {
        destroy(object);
    }
};
template <typename T, auto destroy>
using Owned = std::unique_ptr<T, Destroy<destroy>>;

using Library = Owned<std::remove_pointer_t<FT_Library>, FT_Done_FreeType>;
using FontFile = Owned<std::remove_pointer_t<FT_Face>, FT_Done_Face>;
using Pattern = Owned<FcPattern, FcPatternDestroy>;
using FontSet = Owned<FcFontSet, FcFontSetDestroy>;

Library openLibrary() {
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library) != 0) throw std::runtime_error("can't start the font library");
    return Library(library);
}

// What the system knows of its fonts, read once. The host may have an instance of its own and change or end it.
FcConfig* systemFonts() {
    static const Owned<FcConfig, FcConfigDestroy> config(FcInitLoadConfigAndFonts());
    return config.get();
}

// The extent of a line above and below the baseline, in the font's own units.
struct LineExtent {
    double ascent, descent;
};

LineExtent lineExtent(FT_Face face) {
    const auto* table = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
    if (table && table->usWinAscent + table->usWinDescent > 0) {
        return {static_cast<double>(table->usWinAscent), static_cast<double>(table->usWinDescent)};
    }
    return {static_cast<double>(face->ascender), static_cast<double>(-face->descender)};
}

// Hinted upwards only: lines are sharp, letters keep their shapes and distances. Some fonts have bitmaps as well, for
// small sizes and without shades of grey.
constexpr FT_Int32 loadFlags = FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP;

// Characters that say how others are to stand, and are not to be seen. Some fonts have signs for them.
constexpr std::pair<char32_t, char32_t> hidden[] = {{0, 0x1F},        {0x7F, 0x9F},     {0x61C, 0x61C},
                                                    {0x200B, 0x200F}, {0x2028, 0x202E}, {0x2060, 0x206F},
                                                    {0xFE00, 0xFE0F}, {0xFEFF, 0xFEFF}, {0xE0000, 0xE0FFF}};

bool isHidden(char32_t code) {
    return std::ranges::any_of(hidden, [&](const auto& range) { return code >= range.first && code <= range.second; });
}

}  // namespace

bool isInstalled(const std::string& family) {
    const Pattern wanted(FcPatternCreate());
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
    const Owned<FcObjectSet, FcObjectSetDestroy> nothingElse(FcObjectSetCreate());
    const FontSet found(FcFontList(systemFonts(), wanted.get(), nothingElse.get()));
    return found && found->nfont > 0;
}

struct Typeface::Face {
    FontFile file;
    bool bolder;   // the file is too light and has to be thickened
    bool slanted;  // the file is upright and has to be slanted
};

struct Typeface::Fonts {
    Library library = openLibrary();  // outlives the faces
    Pattern wanted{FcPatternCreate()};
    FontSet set;
    std::vector<std::optional<Face>> faces;  // empty until used; without a file where it cannot be read
};

Typeface::Typeface(const std::string& family, int height, unsigned weight, bool italic)
    : height_(height), fonts_(std::make_unique<Fonts>()) {
    FcPattern* wanted = fonts_->wanted.get();
    FcPatternAddString(wanted, FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
    FcPatternAddInteger(wanted, FC_WEIGHT, FcWeightFromOpenType(static_cast<int>(weight)));
    FcPatternAddInteger(wanted, FC_SLANT, italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddBool(wanted, FC_OUTLINE, FcTrue);
    FcConfigSubstitute(systemFonts(), wanted, FcMatchPattern);
    FcDefaultSubstitute(wanted);
    FcResult result = FcResultNoMatch;
    fonts_->set.reset(FcFontSort(systemFonts(), wanted, FcTrue, nullptr, &result));
    if (fonts_->set) fonts_->faces.resize(fonts_->set->nfont);

    for (; first_ < fonts_->faces.size(); ++first_) {
        const Face* face = openFace(first_);
        if (!face) continue;
        const FT_Face file = face->file.get();
        const auto [ascent, descent] = lineExtent(file);
        if (ascent + descent <= 0) continue;
        emSize_ = static_cast<Fine>(std::lround(64.0 * height * file->units_per_EM / (ascent + descent)));
        ascent_ = static_cast<int>(std::lround(height * ascent / (ascent + descent)));
        FT_Set_Char_Size(file, 0, emSize_, 0, 0);
        return;
    }
    throw std::runtime_error("there is no font that can be read");
}

Typeface::~Typeface() = default;

Typeface::Face* Typeface::openFace(size_t number) {
    std::optional<Face>& face = fonts_->faces[number];
    if (face) return face->file ? &*face : nullptr;
    face.emplace();

    const Pattern pattern(FcFontRenderPrepare(systemFonts(), fonts_->wanted.get(), fonts_->set->fonts[number]));
    FcChar8* path = nullptr;
    int index = 0;
    FT_Face file = nullptr;
    if (!pattern || FcPatternGetString(pattern.get(), FC_FILE, 0, &path) != FcResultMatch) return nullptr;
    FcPatternGetInteger(pattern.get(), FC_INDEX, 0, &index);
    if (FT_New_Face(fonts_->library.get(), reinterpret_cast<const char*>(path), index, &file) != 0) return nullptr;
    FontFile opened(file);
    if (!FT_IS_SCALABLE(file)) return nullptr;
    if (emSize_ > 0) FT_Set_Char_Size(file, 0, emSize_, 0, 0);

    FcBool bolder = FcFalse;
    FcPatternGetBool(pattern.get(), FC_EMBOLDEN, 0, &bolder);
    FcMatrix* matrix = nullptr;
    const bool slanted = FcPatternGetMatrix(pattern.get(), FC_MATRIX, 0, &matrix) == FcResultMatch && matrix->xy != 0;
    face = Face{std::move(opened), bolder != FcFalse, slanted};
    return &*face;
}

Character Typeface::findCharacter(char32_t code) {
    const auto number = static_cast<uint32_t>(characters_.size());
    if (code == U'\t') code = U' ';
    if (isHidden(code)) return {number, first_, 0, 0, false};
    uint32_t owner = first_;
    for (uint32_t i = first_; i < fonts_->faces.size(); ++i) {
        FcCharSet* covered = nullptr;
        const bool known = FcPatternGetCharSet(fonts_->set->fonts[i], FC_CHARSET, 0, &covered) == FcResultMatch;
        if (known && FcCharSetHasChar(covered, code) && openFace(i)) {
            owner = i;
            break;
        }
    }
    const FT_Face file = fonts_->faces[owner]->file.get();
    // Looks into the tables of symbol fonts as well. 0, the sign for a missing one, where no font has the character.
    const uint32_t glyph = FcFreeTypeCharIndex(file, code);
    if (FT_Load_Glyph(file, glyph, loadFlags) != 0) return {number, owner, glyph, 0, false};
    // The width that the outline was drawn for, in 65536ths; hinting may have rounded the other one.
    const auto advance = static_cast<Fine>((file->glyph->linearHoriAdvance + 512) >> 10);
    return {number, owner, glyph, advance, file->glyph->outline.n_points > 0};
}

const Character& Typeface::character(char32_t code) {
    const auto known = characters_.find(code);
    return known != characters_.end() ? known->second : characters_.emplace(code, findCharacter(code)).first->second;
}

Fine Typeface::kerning(const Character& left, const Character& right) {
    if (left.face != right.face || !left.visible || !right.visible) return 0;
    FT_Vector distance = {};
    FT_Get_Kerning(fonts_->faces[left.face]->file.get(), left.glyph, right.glyph, FT_KERNING_UNFITTED, &distance);
    // No further back than to where the left one starts, whatever a damaged file says.
    return std::max(static_cast<Fine>(distance.x), -left.advance);
}

Bitmap Typeface::rasterize(const Character& character, unsigned quarter) {
    const Face& face = *fonts_->faces[character.face];
    const FT_GlyphSlot slot = face.file->glyph;
    if (FT_Load_Glyph(face.file.get(), character.glyph, loadFlags) != 0) return {};
    if (face.bolder) FT_Outline_Embolden(&slot->outline, emSize_ / 24);
    if (face.slanted) {
        const FT_Matrix slant = {0x10000, 0x3333, 0, 0x10000};
        FT_Outline_Transform(&slot->outline, &slant);
    }
    FT_Outline_Translate(&slot->outline, static_cast<FT_Pos>(quarter * 16), 0);
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) != 0) return {};
    const FT_Bitmap& bitmap = slot->bitmap;
    return {slot->bitmap_left, slot->bitmap_top, bitmap.width, bitmap.rows, bitmap.pitch, bitmap.buffer};
}

}  // namespace font
