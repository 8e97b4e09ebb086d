#pragma once

#include "lighting/lightmaptype.h"
#include "textures/texturebase.h"

#include <set>
#include <vector>

class CChunkReader;
class CChunkWriter;

namespace renderer {

class Textures;

// The lightmaps of one geometry, compressed. A colour has two pages: one with an exponent, for HDR, and one without. A
// direction has one. Copies share their pages and cost next to nothing.
class CLightmapsSet {
public:
    // Which pages are read straight into textures: two for each lightmap.
    using PageTextures = std::vector<TexturePtr>;

    explicit CLightmapsSet(Textures& textures);
    CLightmapsSet(Textures& textures, CChunkReader& reader);

    void clear();
    // All others become empty. Nobody's number changes.
    void keepOnly(const std::set<uint32_t>& lightmaps);
    uint32_t getLightmapCount() const { return static_cast<uint32_t>(pages_.size() / 2); }
    bool hasPage(uint32_t slot) const { return slot < pages_.size() && pages_[slot]; }
    uint32_t getMemorySize() const;  // of the textures, estimated

    // The number of the new lightmap, which takes the first empty place. Its texels are those of
    // `rasterizeLightmapPage`.
    uint32_t addLightmap(const LightmapLevels& levels, const LightmapType& type);
    // Pages 2 * n and 2 * n + 1 belong to lightmap n; the second is the one without an exponent.
    TexturePtr createPageTexture(uint32_t slot) const;
    // The wanted pages of a stored set, which is not kept itself.
    static PageTextures readPageTextures(Textures& textures, CChunkReader& reader, const std::vector<bool>& wanted);

    void write(CChunkWriter& writer) const;
    // "PREFIX#0.dds" and so on. False when there is no page, or one could not be saved.
    bool exportPages(std::u16string_view prefix) const;

private:
    struct LightmapPage;

    Textures* textures_;
    std::vector<std::shared_ptr<const LightmapPage>> pages_;
};

}  // namespace renderer
