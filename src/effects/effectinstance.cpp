/*
 * Binds a material and an object to an effect made from a graph, and hands each way of drawing to
 * the part that does it. The constructor makes just those parts that the effect's summary calls
 * for. They are all given the same description of what is drawn, with its lights and switches, so
 * a change there has to make parts forget passes that were kept for the old state. Surfaces,
 * depths and shadows depend on the view, as a graph can be opaque in one view and blended or
 * absent in another.
 */
#include "effects/effectinstance.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"

#include <algorithm>

namespace renderer {

namespace {

// Lights of the scene that count for a thing that moves.
constexpr size_t mostPointLights = 4;

// A light without any page is left out. One that lacks some gets the texture that means no light there, and the object
// says at each draw where its zeros lie: that buffer is lost with the device.
std::vector<DrawnLights::Lightmap> findLightmaps(const DrawnMaterial& drawn, std::span<const uint32_t> channels) {
    const InternalResources& internals = drawn.effect.effects().core().internals();
    const std::span<const LightInput> inputs = drawn.effect.getLightInputs();
    std::vector<DrawnLights::Lightmap> lightmaps;
    for (const uint32_t channel : channels) {
        DrawnLights::Lightmap lightmap = {channel, {}};
        bool isLit = false;
        for (const LightInput& input : inputs) {
            const auto [texture, coordinates] = drawn.object.getLightmapPage(channel, input);
            // One page is enough to keep the light, and then each input has an entry. With three
            // inputs and a page for the second alone, the first and third get default textures, so
            // pages and inputs stay in step.
            isLit |= texture != nullptr;
            if (texture) {
                lightmap.pages.push_back({ComPtr(texture), ComPtr(coordinates->get())});
                continue;
            }
            // Made now: in the middle of a draw, a lack of video memory would take away what is drawn.
            drawn.object.getDefaultLightmapCoords();
            lightmap.pages.push_back(
                {ComPtr<IDirect3DBaseTexture9>(input.type.isSigned() ? internals.grey() : internals.black()), {}});
        }
        if (isLit) lightmaps.push_back(std::move(lightmap));
    }
    return lightmaps;
}

// A light that lacks something is left out.
std::vector<DrawnLights::VertexLightmap> findVertexLightmaps(const DrawnMaterial& drawn,
                                                             std::span<const uint32_t> channels) {
    const std::span<const LightInput> inputs = drawn.effect.getLightInputs();
    std::vector<DrawnLights::VertexLightmap> lightmaps;
    for (const uint32_t channel : channels) {
        DrawnLights::VertexLightmap lightmap = {channel, {}};
        for (const LightInput& input : inputs)
            if (CVertexBuffer* const colors = drawn.object.getVertexLighting(channel, input))
                lightmap.colors.push_back(ComPtr(colors->get()));
        // Each input must have given a buffer: two for three inputs are not enough. Without the
        // first test, no buffers for no inputs would count as complete.
        if (!inputs.empty() && lightmap.colors.size() == inputs.size()) lightmaps.push_back(std::move(lightmap));
    }
    return lightmaps;
}

// Passes are made for so many lights of each kind, whichever they are.
bool takesOtherPasses(const DrawnLights& a, const DrawnLights& b) {
    // For dynamic points it only matters whether there are any: going from two to five keeps the
    // passes, going from none to one does not. The other lists are compared by length.
    return a.lights.size() != b.lights.size() || a.points.empty() != b.points.empty() ||
           a.lightmaps.size() != b.lightmaps.size() || a.vertexLightmaps.size() != b.vertexLightmaps.size();
}

}  // namespace

std::unique_ptr<CEffectInstance> CEffectCustomBase::createInstance(CEffectParameters& material,
                                                                   CEffectRenderData& object) {
    return std::make_unique<CEffectCustomInstance>(*this, material, object);
}

CEffectCustomInstance::CEffectCustomInstance(const CEffectCustomBase& effect, CEffectParameters& material,
                                             CEffectRenderData& object)
    : drawn_{effect, material, object} {
    const EffectSummary& summary = effect.summary();
    // These conditions must cover each output that a view can pick, because findOpaque and
    // submitSurface use normal_ and blend_ without testing that they exist.
    if (summary.rendersOpaque()) normal_.emplace(drawn_);
    if (summary.rendersBlended()) blend_ = std::make_unique<CEffectCustomInstBlend>(drawn_);
    if (summary.fog >= 0) fog_ = std::make_unique<CEffectCustomInstFog>(drawn_);
    if (summary.rBuffer >= 0) rBuffer_ = std::make_unique<CEffectCustomInstRBuffer>(drawn_);
    updateSwitches();
}

void CEffectCustomInstance::setLights(const CReceiverLightSet& lights, bool perVertex) {
    const EffectSummary& summary = drawn_.effect.summary();
    // If neither colour uses lighting, the lights are not stored, and no lightmaps are looked up.
    if (!summary.color.usesLighting && !summary.planarColor.usesLighting) return;

    DrawnLights found;
    for (const auto& [light, weight] : lights.directional) found.lights.push_back({light, weight});
    // The count is limited first, because a span must not be asked for more than it has: of six
    // points the first four are taken, of two both. Dynamic points are kept apart and do not use
    // up these places.
    for (const auto& [light, weight] : std::span(lights.points).first(std::min(lights.points.size(), mostPointLights)))
        found.lights.push_back({light, weight});
    found.points = lights.dynamicPoints;
    if (perVertex)
        found.vertexLightmaps = findVertexLightmaps(drawn_, lights.activeChannels);
    else
        found.lightmaps = findLightmaps(drawn_, lights.activeChannels);

    // Has to be asked before the move, which replaces the old lights and empties the new list. If
    // the answer is no, the kept passes go on with the new lights.
    const bool changesPasses = takesOtherPasses(found, drawn_.lights);
    drawn_.lights = std::move(found);
    if (!changesPasses) return;
    if (normal_) normal_->forgetLitPasses();
    // Entries in the sorted list point at passes that blend_ keeps, so this must not happen
    // between submission and drawing.
    if (blend_) blend_->forgetPasses();
}

// What is drawn

CEffectCustomInstNormal* CEffectCustomInstance::findOpaque(const CViewRenderInfo& view) {
    const EffectSummary::ColorOutput& output = drawn_.effect.summary().colorFor(view);
    return output.node >= 0 && output.alpha != AlphaMode::blended ? &*normal_ : nullptr;
}

void CEffectCustomInstance::submitSurface(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                          CScenePassQueue& queue) {
    // Null can mean that the view has no colour output or a blended one, so the node is tested
    // before blend_ is used.
    if (CEffectCustomInstNormal* const opaque = findOpaque(view))
        opaque->submit(view, box, chunk, queue);
    else if (drawn_.effect.summary().colorFor(view).node >= 0)
        blend_->submit(view, box, chunk, queue);
}

void CEffectCustomInstance::submitFog(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity,
                                      CScenePassQueue& queue) {
    if (fog_) fog_->submit(box, chunk, opacity, queue);
}

// As in the depth and shadow methods below, nothing is submitted for a view in which the graph is
// blended or absent.
void CEffectCustomInstance::submitAlphaOnly(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                            CScenePassQueue& queue) {
    if (CEffectCustomInstNormal* const opaque = findOpaque(view)) opaque->submitAlphaOnly(view, box, chunk, queue);
}

void CEffectCustomInstance::submitDepth(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                        CRenderQueueSimple2& queue) {
    if (CEffectCustomInstNormal* const opaque = findOpaque(view)) opaque->submitDepth(view, box, chunk, queue);
}

void CEffectCustomInstance::submitFogDepth(CViewRenderInfo& view, const FogVolume& fog, const CObb3D& box,
                                           IMaterialRenderChunkView& chunk, CRenderQueueSimple& queue) {
    if (CEffectCustomInstNormal* const opaque = findOpaque(view)) opaque->submitFogDepth(fog, box, chunk, queue);
}

void CEffectCustomInstance::submitRBuffer(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity,
                                          CRenderQueueSimple& queue) {
    // No view is asked here, so a blended material is submitted as well if its graph has this
    // output.
    if (rBuffer_) rBuffer_->submit(box, chunk, opacity, queue);
}

void CEffectCustomInstance::submitShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world) {
    if (CEffectCustomInstNormal* const opaque = findOpaque(view)) opaque->submitShadowDepth(view, map, world);
}

void CEffectCustomInstance::submitSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world) {
    if (CEffectCustomInstNormal* const opaque = findOpaque(view)) opaque->submitSecondDepth(view, map, world);
}

void CEffectCustomInstance::submitShadowReceiver(CViewRenderInfo& view, IMaterialRenderChunkView& chunk,
                                                 CShadowReceiverGroup& shadows, bool adds) {
    if (CEffectCustomInstNormal* const opaque = findOpaque(view))
        opaque->submitShadowReceiver(view, chunk, shadows, adds);
}

// What changes

bool CEffectCustomInstance::onBoolChanged(uint32_t index) {
    // A value that selects no code leaves switches and passes as they are, and false tells the
    // caller so.
    if (!drawn_.effect.values().bools.list[index].selectsCode) return false;
    updateSwitches();
    return true;
}

bool CEffectCustomInstance::onLongChanged(uint32_t index) {
    if (!drawn_.effect.values().longs.list[index].selectsCode) return false;
    updateSwitches();
    return true;
}

void CEffectCustomInstance::onTextureChanged(uint32_t) {
    // The switches do not depend on this call, so they stay. Passes are dropped whichever texture
    // it was.
    forgetPasses();
}

void CEffectCustomInstance::updateSwitches() {
    // The switches are replaced before the passes are dropped, so whatever is looked up next meets
    // the new ones.
    drawn_.switches = describeSwitches(drawn_.effect.values(), drawn_.material, drawn_.object.getRemap());
    forgetPasses();
}

void CEffectCustomInstance::forgetPasses() {
    if (normal_) normal_->forgetPasses();
    if (blend_) blend_->forgetPasses();
    if (rBuffer_) rBuffer_->forgetPasses();
}

}  // namespace renderer
