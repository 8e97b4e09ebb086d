/*
 * Puts the baked light of an object into vertex buffers, limited to the sets for which the effect
 * has an input, and finds them again by lighting channel and input. It also makes textures of
 * lightmap pages: `addUsedSlot` marks the slots in use, and `makeLightmapTextures` creates the
 * marked pages that the set has. Both sides number the slots as `slotOf` does, two for each
 * lightmap.
 */
#include "geometry/materiallightmaps.h"

#include "core/core.h"
#include "effects/effect.h"

#include <cstring>

namespace renderer {

namespace {

template <typename T>
std::shared_ptr<CVertexBuffer> makeBuffer(CVBManager& buffers, const std::vector<T>& values) {
    const size_t size = values.size() * sizeof(T);
    std::shared_ptr<CVertexBuffer> buffer = buffers.createStaticOrThrow(static_cast<uint32_t>(size), false);
    if (void* const content = buffer->lock()) {
        std::memcpy(content, values.data(), size);
        buffer->unlock();
    }
    return buffer;
}

template <typename Binding>
const Binding* find(const std::vector<Binding>& bindings, uint32_t lightingId, const LightInput& input) {
    const auto found = std::ranges::find_if(
        bindings, [&](const Binding& b) { return b.lightingId == lightingId && b.input == input; });
    // The pointer leads into the vector, so it is good only until the bindings change.
    return found == bindings.end() ? nullptr : &*found;
}

}  // namespace

void CMaterialLightmaps::bindLightmapStreams(CVBManager& buffers, const LightmapCoords& light, uint32_t vertexCount,
                                             const CEffectImpl* effect) {
    // Comes before the early return, so that binding without an effect or vertices also removes
    // what was bound before.
    clear();
    if (!effect || vertexCount == 0) return;
    const std::span<const LightInput> inputs = effect->getLightInputs();

    for (const LightmapCoords::UVSet& set : light.uvSets) {
        if (!LightmapCoords::fits(set, vertexCount)) continue;
        std::shared_ptr<CVertexBuffer> coords;  // both forms of a colour lie in the same place
        for (const LightInput& input : inputs) {
            if (input.type != set.type) continue;
            // Made at the first input that matches, so a set that no input wants costs no buffer.
            // Two inputs of the set's type give two pages that share one buffer.
            if (!coords) coords = makeBuffer(buffers, set.coords);
            pages_.push_back({set.lightingId, input, set.lightmap, coords});
        }
    }
    for (const LightmapCoords::ValueSet& set : light.valueSets) {
        if (!LightmapCoords::fits(set, vertexCount)) continue;
        // Values at vertices exist only in the form in which they were stored, so a set serves one
        // input at most, while coordinates can serve several. The flag is true only for a set that
        // is no direction and has no shared exponent.
        const LightInput stored = {set.type, !set.sharedExponent && !set.type.isDirection()};
        if (std::ranges::find(inputs, stored) != inputs.end())
            values_.push_back({set.lightingId, stored, makeBuffer(buffers, set.values)});
    }
}

const CMaterialLightmaps::Page* CMaterialLightmaps::findPage(uint32_t lightingId, const LightInput& input) const {
    return find(pages_, lightingId, input);
}

CVertexBuffer* CMaterialLightmaps::findValues(uint32_t lightingId, const LightInput& input) const {
    const Values* const found = find(values_, lightingId, input);
    return found ? found->values.get() : nullptr;
}

void addUsedSlot(std::vector<bool>& usedSlots, uint32_t lightmap, const LightInput& input) {
    constexpr uint32_t mostLightmaps = 0x10000;  // only a damaged file refers to more
    // The limit keeps the list small whatever the number says: the highest lightmap let through,
    // 65535, has 131071 as its highest slot.
    if (lightmap >= mostLightmaps) return;
    const uint32_t slot = slotOf(lightmap, input);
    // Lightmap 3 in the low range has slot 7, so a shorter list grows to 8 flags, the new ones
    // false.
    if (slot >= usedSlots.size()) usedSlots.resize(slot + 1);
    usedSlots[slot] = true;
}

CLightmapsSet::PageTextures makeLightmapTextures(const CLightmapsSet& set, const std::vector<bool>& usedSlots) {
    CLightmapsSet::PageTextures textures(set.getLightmapCount() * 2);
    // The list of used slots may be shorter or longer than the set; slots beyond either end are
    // ignored.
    for (uint32_t slot = 0; slot < std::min(textures.size(), usedSlots.size()); ++slot) {
        if (usedSlots[slot] && set.hasPage(slot)) textures[slot] = set.createPageTexture(slot);
    }
    return textures;
}

CLightmapsSet::PageTextures tryMakeLightmapTextures(Core& core, const CLightmapsSet& set,
                                                    const std::vector<bool>& usedSlots) {
    try {
        return makeLightmapTextures(set, usedSlots);
    } catch (const std::exception& error) {
        core.log(std::string("Can't show lightmaps: ") + error.what(), LogLevel::error);
        // After a failure the result has no entries at all, not a null for each slot, so check its
        // size before indexing.
        return {};
    }
}

}  // namespace renderer
