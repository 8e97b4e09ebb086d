/*
 * Draws the coronas of a scene's lens flares as textured quads over the view. The textures of
 * shown flares are prepared first, then one set of states and one shader serve all the flares.
 * Each flare is projected to the screen, and its coronas are placed from that point.
 */
#include "core/core.h"
#include "foundation/math.h"
#include "scene/lensflare.h"
#include "scene/rootsceneview.h"
#include "scene/scenes.h"

namespace renderer {

namespace {

// On the line from the light through the middle of the screen, where both coordinates are 0.
RectF placeCorona(const ILensFlareConfig::Corona& corona, const CVector2& light, float width, float height) {
    // Position 1 lies on the light, 0 in the middle, negative ones beyond it. With light.x 0.5 and
    // a width of 800, position 1 gives 600 and -1 gives 200.
    const float x = (1 + corona.position * light.x) * width / 2;
    const float y = (1 - corona.position * light.y) * height / 2;
    // Height alone sets the size, so coronas are square: scale 1 makes them half as high as the
    // view.
    const float half = corona.scale * height / 4;
    return {x - half, y - half, x + half, y + half};
}

void drawFlare(Core& core, const CLensFlare& flare, const CVector2& light, const CViewRenderInfo& view) {
    auto* const texture = static_cast<IDirect3DTexture9*>(flare.shownTexture()->getD3DTexture(TextureKind::flat));
    if (!texture) return;
    D3DSURFACE_DESC strip;
    texture->GetLevelDesc(0, &strip);
    IDirect3DDevice9& device = *core.device();
    device.SetTexture(0, texture);
    for (const ILensFlareConfig::Corona& corona : flare.coronas()) {
        // The texture is a row of square cells as wide as it is high: in one of 256 x 64, index 2
        // takes texels 128 to 192.
        const auto cell = static_cast<float>(strip.Height);
        const float left = static_cast<float>(corona.index) * cell;
        const RectF screen =
            placeCorona(corona, light, static_cast<float>(view.width), static_cast<float>(view.height));
        if (!core.quads().fillScreenQuad({screen, {left, 0, left + cell, cell}, {strip.Width, strip.Height}})) return;
        const float brightness = corona.intensity * flare.intensity();
        const ColorRGBA color = {brightness, brightness, brightness, 1};
        device.SetPixelShaderConstantF(0, &color.r, 1);
        core.quads().draw();
    }
}

}  // namespace

void drawLensFlares(const CScene& scene, const CViewRenderInfo& view) {
    Core& core = scene.scenes().core();
    if (scene.lensFlares().empty()) return;
    for (CLensFlare* flare : scene.lensFlares())
        if (ITextureSource* texture = flare->shownTexture()) texture->prepare(TextureKind::flat);
    const ScopedStateGroup states(core.stateBlocks(), StateGroup::overlay);
    core.device()->SetPixelShader(core.internals().textureColorModulate());
    for (const CLensFlare* flare : scene.lensFlares()) {
        // A flare that is too faint, has no texture or lies behind the eye is left out.
        const auto light = flare->shownTexture() ? flare->project(view.viewProjection) : std::nullopt;
        if (light) drawFlare(core, *flare, *light, view);
    }
}

}  // namespace renderer
