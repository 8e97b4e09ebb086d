#pragma once

#include "core/core.h"
#include "core/scopedrenderstate.h"
#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/passes/materialpasses.h"

#include <algorithm>
#include <list>

// What is common to all surfaces, whether one can see through them or not.

namespace renderer {

// The passes of one material on one object, for each kind of view that has asked for them. To find them takes longer
// than to draw with them.
class KeptPasses {
public:
    // They stay where they are until `clear`. `find` is called for a request that is new.
    template <typename Find>
    MaterialPasses& get(const PassRequest& request, const Find& find) {
        const auto known = std::ranges::find(entries_, request, &Entry::request);
        return known != entries_.end() ? known->passes : entries_.emplace_back(request, find(request)).passes;
    }
    void clear() { entries_.clear(); }

private:
    struct Entry {
        PassRequest request;
        MaterialPasses passes;
    };

    std::list<Entry> entries_;
};

// What a view sees of a surface. Its fog is 0 where it has none.
inline PassRequest requestFor(const EffectSummary::ColorOutput& output, const CViewRenderInfo& view, uint32_t fogType) {
    return {.isPlanar = view.isPlanar,
            .hasDistancePlane = output.alpha == AlphaMode::opaque && view.clipPlane,
            .isMirrored = output.sides != Sides::one && view.isMirrored,
            .fogType = fogType};
}

// Draws what each of the first moving lights adds that can be seen. `drawFaces` takes a clipper.
template <typename DrawFaces>
void drawForPointLights(const DrawnMaterial& drawn, const CEffectPass& pass, IMaterialRenderChunkView& chunk,
                        const CViewRenderInfo& view, PassProgram::Draw draw, const DrawFaces& drawFaces) {
    constexpr uint32_t mostLights = 16;
    IDirect3DDevice9& device = *drawn.effect.effects().core().device();
    const ScopedRenderState scissor(device, D3DRS_SCISSORTESTENABLE, TRUE, FALSE);
    uint32_t drawnLights = 0;
    for (uint32_t i = 0; i < drawn.lights.points.size() && drawnLights < mostLights; ++i) {
        const EffectPointLight& light = *drawn.lights.points[i];
        const std::optional<ScreenRect> rectangle = findLitRectangle(light, view);
        if (!rectangle) continue;
        draw.firstPoint = i;
        draw.rectangle = &*rectangle;
        pass.upload(chunk, view, draw);
        drawFaces(CGeomClipper{light.position, light.range});
        ++drawnLights;
    }
}

}  // namespace renderer
