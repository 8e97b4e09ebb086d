/*
 * Keeps lightmap pages as zlib streams in memory and turns them into textures, a stored chunk or
 * DDS files on demand. addLightmap encodes and packs the texels, write and the reading constructor
 * carry the packed levels unchanged, and createPageTexture unpacks them. Slots come in pairs, two
 * to a lightmap, and an empty one holds null, so a lightmap's number stays good while others are
 * dropped. Pages are const once made, which lets copies of a set share them.
 */
#include "lighting/lightmapsset.h"

#include "foundation/chunks.h"
#include "foundation/colors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/zlibstreams.h"
#include "lighting/atlas.h"
#include "textures/dxtcompression.h"
#include "textures/surfaces.h"
#include "textures/textures.h"

#include <d3dx9.h>

namespace renderer {

namespace {

constexpr uint32_t levelCount = 4;

// Of all pages that are read for one geometry and are larger than a bake makes them. Black ones take a thousand times
// the memory of their file, and even light takes no more of it.
constexpr uint64_t mostTexels = 1 << 28, texelsOfBakedPage = uint64_t{largestPage} * largestPage;

struct PageForm {
    bool isA8R8G8B8;  // else DXT1
    uint32_t width, height;

    D3DFORMAT format() const { return isA8R8G8B8 ? D3DFMT_A8R8G8B8 : D3DFMT_DXT1; }
    // Halves both edges for each level but stops at 1: 8 x 2 becomes 2 x 1 at index 2, where the
    // shift alone gives a height of 0.
    PageForm level(uint32_t index) const {
        return {isA8R8G8B8, std::max(width >> index, 1u), std::max(height >> index, 1u)};
    }
    // Of texels, or of blocks.
    uint32_t rowSize() const { return isA8R8G8B8 ? width * 4 : dxtRowSize(DxtMode::dxt1, width); }
    // A DXT1 block covers 4 rows and a started one counts in full: 6 rows take 2 blocks, 1 row
    // still takes 1.
    uint32_t rowCount() const { return isA8R8G8B8 ? height : (height + 3) / 4; }
};

// The texels of a level, from their zlib stream.
void unpackLevel(const std::string& packed, const PageForm& form, const LockedSurface& surface) {
    CMemoryReadStream stream(packed);
    CStreamReader reader(stream);
    CZlibReaderIOS texels(reader);
    for (uint32_t row = 0; row < form.rowCount(); ++row) texels.readBlock(surface.row(row), form.rowSize());
}

// Opens the chunk of a set and gives the number of its pages. Each takes a byte at least, but the chunk's own size may
// be wrong too: nothing is allocated by this number.
uint32_t openSet(CChunkReader& reader) {
    reader.openChunk();
    // Stored is the number of lightmaps, with two slots each. Doubled in 32 bits, 0x80000000 would
    // wrap to 0 and pass the test below.
    const uint64_t slots = uint64_t{reader.readValue<uint32_t>()} * 2;
    if (slots > reader.remaining()) throw read_error();
    return static_cast<uint32_t>(slots);
}

}  // namespace

//      0  1 for A8R8G8B8, 0 for DXT1
//      1  width, height
//      9  for each level: the size of its zlib stream, and a chunk with that
struct CLightmapsSet::LightmapPage {
    PageForm form;
    std::array<std::string, levelCount> levels;  // packed

    // `encode` makes a texel of 32 bits.
    template <typename Encode>
    LightmapPage(const LightmapLevels& image, bool isA8R8G8B8, Encode&& encode)
        : form{isA8R8G8B8, image[0].width, image[0].height} {
        // The levels of the image must halve as PageForm::level does, since their own sizes are
        // not kept and unpacking goes by that.
        for (uint32_t i = 0; i < levelCount; ++i) {
            const auto& [width, height, colors] = image[i];
            std::vector<uint32_t> texels(colors.size());
            std::ranges::transform(colors, texels.begin(), encode);
            if (isA8R8G8B8) {
                levels[i] = compressToBuffer(texels.data(), texels.size() * sizeof(uint32_t));
            } else {
                const std::string blocks = compressDXTWithTool(DxtMode::dxt1, texels.data(), width, height);
                levels[i] = compressToBuffer(blocks.data(), blocks.size());
            }
        }
    }

    // The size must be one that the data can hold, or a few damaged bytes ask for gigabytes of texture.
    LightmapPage(CChunkReader& reader, uint64_t& texelsLeft) {
        constexpr uint32_t largestEdge = 1 << 15, bestCompression = 1032;  // zlib's
        form.isA8R8G8B8 = reader.readBool();
        form.width = reader.readValue<uint32_t>();
        form.height = reader.readValue<uint32_t>();
        for (const uint32_t edge : {form.width, form.height}) {
            if (edge == 0 || edge > largestEdge) throw read_error();
        }
        for (uint32_t i = 0; i < levelCount; ++i) {
            const auto size = reader.readValue<uint32_t>();
            reader.openChunk();
            // Tested before readString, so that a damaged size can't ask for more than the chunk
            // holds.
            if (size > reader.remaining()) throw read_error();
            levels[i] = reader.readString(size);
            reader.closeChunk();
            const PageForm level = form.level(i);
            // zlib can't shrink data further than 1032 to 1, so a stream too short for its level
            // is damaged. A level of 1024 x 1024 in A8R8G8B8 takes 4194304 bytes and needs a
            // stream of at least 4065.
            if (uint64_t{level.rowSize()} * level.rowCount() > uint64_t{size} * bestCompression) throw read_error();
        }
        const uint64_t texels = uint64_t{form.width} * form.height;
        // Pages up to the size of a baked one are free. Larger ones share one budget across the
        // whole set, and only their top level counts.
        if (texels <= texelsOfBakedPage) return;
        if (texels > texelsLeft) throw read_error();
        texelsLeft -= texels;
    }

    void write(CChunkWriter& writer) const {
        writer.writeBool(form.isA8R8G8B8);
        writer.writeValue<uint32_t>(form.width);
        writer.writeValue<uint32_t>(form.height);
        for (const std::string& level : levels) {
            writer.writeValue<uint32_t>(level.size());
            writer.beginChunk(0);
            writer.writeBlock(level.data(), level.size());
            writer.endChunk();
        }
    }

    // Without the largest levels, as far as the host's quality option leaves them out.
    TexturePtr createTexture(CTextureManager& manager) const {
        // The smallest level stays whatever the option says. With 2 levels left out, a page of
        // 1024 x 512 becomes a texture of 256 x 128 with 2 levels.
        const uint32_t skipped = std::min(manager.lightmapQuality(), levelCount - 1);
        const PageForm top = form.level(skipped);
        TexturePtr texture = manager.createTexture(top.width, top.height, levelCount - skipped, form.format());
        if (!texture)
            throw std::runtime_error("can't create lightmap texture (" + std::to_string(form.width) + "x" +
                                     std::to_string(form.height) + ")");
        unpackFrom(skipped, *texture->getBaseTexture());
        return texture;
    }

    bool save(Core& core, const WText& path) const {
        ComPtr<IDirect3DTexture9> texture;
        // The scratch pool can be locked and is not bound by the size limits of the device.
        const TextureForm scratch = {.width = form.width,
                                     .height = form.height,
                                     .format = form.format(),
                                     .pool = D3DPOOL_SCRATCH,
                                     .levels = levelCount};
        if (FAILED(core.createTexture(RendererDevice::Recovery::retry, {"lightmapsset", 312}, scratch, texture)))
            return false;
        unpackFrom(0, *texture);
        return SUCCEEDED(D3DXSaveTextureToFileW(path.c_str(), D3DXIFF_DDS, texture.get(), nullptr));
    }

private:
    void unpackFrom(uint32_t firstLevel, IDirect3DBaseTexture9& texture) const {
        for (uint32_t i = firstLevel; i < levelCount; ++i)
            unpackLevel(levels[i], form.level(i), LockedSurface(surfaceOf(texture, 0, i - firstLevel)));
    }
};

CLightmapsSet::CLightmapsSet(Textures& textures) : textures_(&textures) {}

CLightmapsSet::CLightmapsSet(Textures& textures, CChunkReader& reader) : textures_(&textures) {
    uint64_t texelsLeft = mostTexels;
    for (uint32_t left = openSet(reader); left > 0; --left) {
        // The place is made even for an empty slot, or the numbers of later lightmaps would shift.
        // The reference holds until the next emplace_back.
        std::shared_ptr<const LightmapPage>& page = pages_.emplace_back();
        if (!reader.readBool()) continue;
        reader.openChunk();
        page = std::make_shared<LightmapPage>(reader, texelsLeft);
        reader.closeChunk();
    }
    reader.closeChunk();
}

CLightmapsSet::PageTextures CLightmapsSet::readPageTextures(Textures& textures, CChunkReader& reader,
                                                            const std::vector<bool>& wanted) {
    PageTextures result;
    uint64_t texelsLeft = mostTexels;
    const uint32_t slotCount = openSet(reader);
    for (uint32_t slot = 0; slot < slotCount; ++slot) {
        TexturePtr& texture = result.emplace_back();
        if (!reader.readBool()) continue;
        reader.openChunk();
        // An unwanted page is passed over with its chunk and doesn't count against the budget.
        // Slots beyond the end of `wanted` are not wanted.
        if (slot < wanted.size() && wanted[slot])
            texture = LightmapPage(reader, texelsLeft).createTexture(textures.manager());
        reader.closeChunk();
    }
    reader.closeChunk();
    return result;
}

void CLightmapsSet::write(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(getLightmapCount());
    for (const auto& page : pages_) {
        writer.writeBool(page != nullptr);
        if (!page) continue;
        writer.beginChunk(0);
        page->write(writer);
        writer.endChunk();
    }
    writer.endChunk();
}

void CLightmapsSet::clear() {
    pages_.clear();
}

uint32_t CLightmapsSet::getMemorySize() const {
    uint32_t size = 0;
    for (const auto& page : pages_) {
        if (!page) continue;
        const uint32_t texels = page->form.width * page->form.height;
        const uint32_t top = page->form.isA8R8G8B8 ? texels * 4 : texels / 2;
        // Each level is taken as a quarter of the one before. A DXT1 page of 1024 x 1024 gives
        // 524288 + 131072 + 32768 + 8192 = 696320 bytes.
        for (uint32_t level = 0; level < levelCount; ++level) size += top >> 2 * level;
    }
    return size;
}

void CLightmapsSet::keepOnly(const std::set<uint32_t>& lightmaps) {
    // Slots are emptied but not removed; 6 and 7 both belong to lightmap 3. Copies of the set that
    // share a page still keep it.
    for (uint32_t slot = 0; slot < pages_.size(); ++slot)
        if (!lightmaps.contains(slot / 2)) pages_[slot].reset();
}

uint32_t CLightmapsSet::addLightmap(const LightmapLevels& levels, const LightmapType& type) {
    // Both pages are made before pages_ changes, so an exception while encoding leaves the set as
    // it was. For a direction the second stays null.
    std::shared_ptr<const LightmapPage> first, second;
    if (type.isDirection()) {
        first = std::make_shared<LightmapPage>(levels, false, [](const ColorRGB& texel) { return toARGB(texel); });
    } else {
        first = std::make_shared<LightmapPage>(
            levels, true, [&](const ColorRGB& texel) { return packSharedExponentColor(texel, type.isSigned()); });
        second = std::make_shared<LightmapPage>(levels, false, [&](const ColorRGB& texel) {
            return convertLightmapTexel({texel.r, texel.g, texel.b}, type);
        });
    }
    // The first page alone tells whether a place is taken. With 0 and 2 in use this gives 1;
    // without a gap it ends at getLightmapCount(), and the set grows by a pair.
    uint32_t lightmap = 0;
    while (hasPage(lightmap * 2)) ++lightmap;
    if (lightmap == getLightmapCount()) pages_.resize(pages_.size() + 2);
    pages_[lightmap * 2] = std::move(first);
    pages_[lightmap * 2 + 1] = std::move(second);
    return lightmap;
}

TexturePtr CLightmapsSet::createPageTexture(uint32_t slot) const {
    // The slot must hold a page: neither its range nor null is tested here, so hasPage comes
    // first.
    return pages_[slot]->createTexture(textures_->manager());
}

bool CLightmapsSet::exportPages(std::u16string_view prefix) const {
    bool any = false, complete = true;
    for (size_t slot = 0; slot < pages_.size(); ++slot) {
        if (!pages_[slot]) continue;
        const WText path = WText(prefix) + u"#" + utf8ToWide(std::to_string(slot)) + u".dds";
        // `&=` has no short cut, so a page that fails doesn't keep later ones from being saved.
        // Files are numbered by slot: the second page of lightmap 3 is #7.
        complete &= orNull([&] { return pages_[slot]->save(textures_->manager().core(), path); });
        any = true;
    }
    return any && complete;
}

}  // namespace renderer
