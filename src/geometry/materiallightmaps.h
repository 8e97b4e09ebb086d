#pragma once

#include "core/vertexbuffers.h"
#include "geometry/import/lightmapcoords.h"
#include "lighting/lightmapsset.h"

namespace renderer {

class CEffectImpl;
class Core;

// Where a CLightmapsSet has the page of a lightmap.
inline uint32_t slotOf(uint32_t lightmap, const LightInput& input) {
    return lightmap * 2 + input.lowRange;
}

// The baked light of one material on one object, as its effect reads it: on the device, or on its way there.
class CMaterialLightmaps {
public:
    // Coordinates that lead to the pages of a lightmap.
    struct Page {
        uint32_t lightingId;  // the lighting channel
        LightInput input;
        uint32_t lightmap;
        std::shared_ptr<CVertexBuffer> coords;

        uint32_t slot() const { return slotOf(lightmap, input); }
    };

    // Without an effect there is nothing.
    void bindLightmapStreams(CVBManager& buffers, const LightmapCoords& light, uint32_t vertexCount,
                             const CEffectImpl* effect);
    void clear() { *this = {}; }

    std::span<const Page> pages() const { return pages_; }
    const Page* findPage(uint32_t lightingId, const LightInput& input) const;
    CVertexBuffer* findValues(uint32_t lightingId, const LightInput& input) const;  // light at the vertices

private:
    struct Values {
        uint32_t lightingId;
        LightInput input;
        std::shared_ptr<CVertexBuffer> values;
    };

    std::vector<Page> pages_;
    std::vector<Values> values_;
};

// Somebody uses a page of a set: the one for this light, of this lightmap.
void addUsedSlot(std::vector<bool>& usedSlots, uint32_t lightmap, const LightInput& input);
// The pages of a set that somebody uses, as textures; the others stay null.
CLightmapsSet::PageTextures makeLightmapTextures(const CLightmapsSet& set, const std::vector<bool>& usedSlots);
// For what is loaded already. A page that nobody had used so far may be damaged: then the log says so, and there are
// none.
CLightmapsSet::PageTextures tryMakeLightmapTextures(Core& core, const CLightmapsSet& set,
                                                    const std::vector<bool>& usedSlots);

}  // namespace renderer
