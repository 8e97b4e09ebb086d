/*
 * Takes sets of lightmaps through memory streams, textures and DDS files and compares what comes
 * back. Each lightmap owns two page slots, 2 * index and 2 * index + 1, and the second may be
 * empty; the tests address pages by slot. store() and load() carry a whole set, while
 * loadTextures() makes textures straight from the same bytes. Damaged or immense input has to end
 * in an exception.
 */
#include "lighting/lightmapsset.h"

#include "damage.h"
#include "foundation/chunks.h"
#include "foundation/streams.h"
#include "scratch.h"
#include "testrooms.h"
#include "textures/surfaces.h"

#include <d3dx9.h>

using namespace renderer;

namespace {

// Each level has a colour of its own, with a corner that tells how rows lie.
LightmapLevels sampleLevels() {
    LightmapLevels levels;
    for (uint32_t i = 0; i < levels.size(); ++i) {
        // Levels measure 64x32, 32x16, 16x8 and 8x4, with red at 0, 0.25, 0.5 and 0.75, so a level
        // that is mixed up or skipped shows.
        const uint32_t edge = 64 >> i;
        levels[i] = {edge, edge / 2, std::vector<ColorRGB>(size_t{edge} * edge / 2, {0.25f * i, 1, 0})};
        levels[i].texels[edge] = {0, 0, 1};  // the first one of the second row
    }
    return levels;
}

std::string store(const CLightmapsSet& set) {
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    set.write(writer);
    return stream.bytes;
}

CLightmapsSet load(Textures& textures, std::string_view bytes) {
    CMemoryReadStream stream(bytes);
    CChunkReader reader(stream);
    return CLightmapsSet(textures, reader);
}

// The flags go by page slot. A slot beyond the end of the list counts as not wanted and yields a
// null texture, but still has its place in the result.
CLightmapsSet::PageTextures loadTextures(Textures& textures, std::string_view bytes, const std::vector<bool>& wanted) {
    CMemoryReadStream stream(bytes);
    CChunkReader reader(stream);
    return CLightmapsSet::readPageTextures(textures, reader, wanted);
}

TestRooms::Settings withQuality(const std::string& quality) {
    return {.configuration = "<renderer><NullDev/><LightmapQuality>" + quality + "</LightmapQuality></renderer>"};
}

std::vector<uint32_t> texelsOf(CTextureBase& texture, uint32_t level) {
    // Copied row by row, because the pitch of a locked surface can be larger than its width.
    const LockedSurface surface(surfaceOf(*texture.getBaseTexture(), 0, level), D3DLOCK_READONLY);
    std::vector<uint32_t> texels;
    for (uint32_t row = 0; row < surface.height(); ++row)
        texels.insert(texels.end(), surface.row<uint32_t>(row), surface.row<uint32_t>(row) + surface.width());
    return texels;
}

}  // namespace

TEST(LightmapsSet, KeepsItsPagesInFiles) {
    TestRooms rooms;
    CLightmapsSet set(rooms.textures);
    EXPECT_EQ(load(rooms.textures, store(set)).getLightmapCount(), 0u);

    EXPECT_EQ(set.addLightmap(sampleLevels(), {LightmapType::allColor}), 0u);
    EXPECT_EQ(set.addLightmap(sampleLevels(), {LightmapType::direction}), 1u);
    const std::string bytes = store(set);
    const CLightmapsSet loaded = load(rooms.textures, bytes);
    EXPECT_EQ(store(loaded), bytes);
    EXPECT_EQ(loaded.getLightmapCount(), 2u);
    // Slots 0 and 1 belong to the first lightmap, slot 2 to the direction.
    EXPECT_TRUE(loaded.hasPage(0) && loaded.hasPage(1) && loaded.hasPage(2));
    EXPECT_FALSE(loaded.hasPage(3)) << "a direction has one page";
    constexpr uint32_t texels = 64 * 32;
    // One page takes 4 bytes a texel and two DXT1 pages take half a byte each. The smaller levels
    // add a quarter, a sixteenth and a sixty-fourth, hence 85/64: 10240 * 85 / 64 = 13600 bytes.
    EXPECT_EQ(loaded.getMemorySize(), (texels * 4 + texels / 2 * 2) * 85 / 64);
}

TEST(LightmapsSet, ShowsPagesAtTheHostsQuality) {
    const struct {
        const char* quality;
        uint32_t skipped;
    } cases[] = {{"0", 0}, {"2", 2}, {"7", 3}};
    // The quality is the number of large levels left out. With four levels, 7 is cut to 3, so that
    // the smallest one remains.
    for (const auto& [quality, skipped] : cases) {
        TestRooms rooms(withQuality(quality));
        CLightmapsSet set(rooms.textures);
        const LightmapLevels levels = sampleLevels();
        set.addLightmap(levels, {LightmapType::tangentColor});
        const auto stored = loadTextures(rooms.textures, store(set), {true});
        ASSERT_EQ(stored.size(), 2u);
        EXPECT_FALSE(stored[1]) << "nobody wants it";
        // A page made from the set in memory and one read from its file must be the same.
        for (const TexturePtr& texture : {set.createPageTexture(0), stored[0]}) {
            ASSERT_EQ(texture->getBaseTexture()->GetLevelCount(), 4 - skipped);
            for (uint32_t level = skipped; level < 4; ++level) {
                std::vector<uint32_t> expected;
                for (const ColorRGB& texel : levels[level].texels)
                    expected.push_back(packSharedExponentColor(texel, true));
                // The texture begins at the first level kept: with two skipped, its level 0 holds
                // level 2 of the source.
                EXPECT_EQ(texelsOf(*texture, level - skipped), expected) << quality << ", " << level;
            }
        }
        EXPECT_EQ(describe(*surfaceOf(*set.createPageTexture(1)->getBaseTexture(), 0, 0)).Format, D3DFMT_DXT1);
    }
}

TEST(LightmapsSet, SurvivesDamagedFiles) {
    TestRooms rooms;
    CLightmapsSet set(rooms.textures);
    set.addLightmap(sampleLevels(), {LightmapType::allColor});
    int refused = 0;
    forEachDamagedCopy(store(set), 300, [&](const std::string& bytes) {
        try {
            loadTextures(rooms.textures, bytes, {true, true});
            CLightmapsSet loaded = load(rooms.textures, bytes);
            // Pages that loaded are turned into textures too, so that damage which the reader lets
            // through is met there.
            for (uint32_t slot = 0; slot < 2; ++slot)
                if (loaded.hasPage(slot)) loaded.createPageTexture(slot);
        } catch (const std::exception&) {
            ++refused;
        }
    });
    // Without a single refusal the damage would not have reached anything that the readers check.
    EXPECT_GT(refused, 0);

    // More pages than the chunk has bytes for, in a number that 32 bits cannot double.
    const uint32_t immense[] = {0, 4, 0x80000001};
    const std::string_view bytes(reinterpret_cast<const char*>(immense), sizeof immense);
    EXPECT_THROW(load(rooms.textures, bytes), read_error);
}

// Black and even pages take a hundredth of a bit for each texel.
TEST(LightmapsSet, ReadsAllPagesOfABakeButFewLargerOnes) {
    // Writes by hand the layout that load() reads: a count, then for each slot a flag and, if it
    // is set, a chunk with the format, the size and four packed levels. Just the odd slots are
    // filled, one page for each lightmap.
    const auto storeBlackPages = [](uint32_t count, uint32_t width, uint32_t height) {
        CMemoryWriteStream stream;
        CChunkWriter writer(stream);
        writer.beginChunk(0);
        writer.writeValue<uint32_t>(count);
        for (uint32_t slot = 0; slot < 2 * count; ++slot) {
            writer.writeBool(slot % 2);  // DXT1, without an exponent
            if (slot % 2 == 0) continue;
            writer.beginChunk(0);
            writer.writeBool(false);
            writer.writeValue<uint32_t>(width);
            writer.writeValue<uint32_t>(height);
            for (uint32_t level = 0; level < 4; ++level) {
                // DXT1 takes half a byte for each texel, and a thousandth of that is stored: 524
                // bytes for a level of 1024x1024.
                const std::string packed((width >> level) * (height >> level) / 2 / 1000, 0);
                writer.writeValue<uint32_t>(packed.size());
                writer.beginChunk(0);
                writer.writeBlock(packed.data(), packed.size());
                writer.endChunk();
            }
            writer.endChunk();
        }
        writer.endChunk();
        return stream.bytes;
    };
    TestRooms rooms;
    // Unpacked, these would take 1000 * 680 KB, about 664 MB, yet they pass, while three pages of
    // 85 MB are refused below. So the limit is not one on the total alone.
    EXPECT_EQ(load(rooms.textures, storeBlackPages(1000, 1 << 10, 1 << 10)).getLightmapCount(), 1000u);
    EXPECT_EQ(load(rooms.textures, storeBlackPages(2, 1 << 14, 1 << 13)).getLightmapCount(), 2u);
    EXPECT_THROW(load(rooms.textures, storeBlackPages(3, 1 << 14, 1 << 13)), read_error);
}

TEST(LightmapsSet, ExportsItsPages) {
    TestRooms rooms;
    CLightmapsSet set(rooms.textures);
    const std::filesystem::path folder = scratchFolder();
    const std::u16string prefix = (folder / "room").u16string();
    EXPECT_FALSE(set.exportPages(prefix)) << "there is nothing";

    set.addLightmap(sampleLevels(), {LightmapType::direction});
    set.addLightmap(sampleLevels(), {LightmapType::allColor});
    EXPECT_TRUE(set.exportPages(prefix));
    // Files are numbered by slot, not by lightmap: the direction has 0 and leaves 1 empty, the
    // colour has 2 and 3.
    for (const auto& [name, format] : {std::pair("room#0.dds", D3DFMT_DXT1), std::pair("room#2.dds", D3DFMT_A8R8G8B8),
                                       std::pair("room#3.dds", D3DFMT_DXT1)}) {
        D3DXIMAGE_INFO info;
        const std::string file = fileToMemory(openFile((folder / name).u16string(), "rb").get());
        ASSERT_EQ(D3DXGetImageInfoFromFileInMemory(file.data(), file.size(), &info), D3D_OK) << name;
        EXPECT_EQ(info.Format, format);
        EXPECT_EQ(info.Width, 64u);
        EXPECT_EQ(info.MipLevels, 4u);
    }
    EXPECT_FALSE(std::filesystem::exists(folder / "room#1.dds"));

    // One that cannot be saved keeps none of the others back.
    std::filesystem::remove(folder / "room#3.dds");
    // The file has to go before a folder can take its name, and that folder then blocks the
    // writing of page 0. Page 3 was removed as well, so finding it again proves that the export
    // went on after the failure.
    std::filesystem::remove(folder / "room#0.dds");
    std::filesystem::create_directory(folder / "room#0.dds");
    EXPECT_FALSE(set.exportPages(prefix));
    EXPECT_TRUE(std::filesystem::exists(folder / "room#3.dds"));
}
