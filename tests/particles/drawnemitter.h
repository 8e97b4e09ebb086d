/*
 * Draws a small flame without a real scene: a description whose particles have a size and a tint,
 * the shader that reads both, and a fixed camera that also answers for the scene. DrawnEmitter
 * joins them. Its draw() prepares the vertices and enters itself in a render list, and the list
 * calls back to do the actual drawing. The emitter has to be advanced first, since draw() throws
 * if there is nothing to show.
 */
#pragma once

#include "foundation/math.h"
#include "particles/particlerenderer.h"
#include "runningemitter.h"

#include <stdexcept>

// Round flames, brightest in the middle, whose colour and size are parameters.
inline constexpr const char* flameShader = R"(#param Corner@2:TEXCOORD0
#param size@1:TEXCOORD1
#param tint@3:COLOR0
#aux half3 Tint: COLOR0
#aux half2 Place: TEXCOORD0
VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT r;
float3 p = inp.Position.xyz + (RightVector * inp.Corner.x + UpVector * inp.Corner.y) * inp.size;
r.Position = mul(float4(p, 1), FullTransform);
r.Tint = inp.tint; r.Place = inp.Corner;
return r;
}
#
half4 calcColor(const PS_INPUT inp) {
half a = saturate(1 - dot(inp.Place, inp.Place));
return half4(inp.Tint * a, a * 0.5);
}
)";

struct Fire : renderer::CPSBEmmiterSimple {
    Fire() {
        setPeriod("15");
        setLifetime("rand 500 900");
        setSpeed("rcone (0 1 0) 0.3 (rand 1.5 2.5)");
        addOBBSource({{0, -1, 0}, {0.3f, 0.05f, 0.3f}});
        // The names size and tint, and their types, have to match the #param lines of flameShader.
        addParticleParameter("size", renderer::ParticleValueType::number)->addAction(0, "linear 0.35 0.05 1");
        addParticleParameter("tint", renderer::ParticleValueType::vector3)
            ->addAction(0, "linear (1 0.9 0.4) (0.7 0.1 0) 1");
    }
};

// Looks along z at a square of 3 by 3 around the origin.
struct Camera final : renderer::IRenderedScene, renderer::IMaterialRenderChunkView {
    ColorRGB getAmbientColor() const override { return {}; }
    ColorRGB getChannelColor(uint32_t) const override { return {}; }
    renderer::IEffectSceneView& getSceneView() override { throw std::logic_error("particles ask no scene"); }
    bool getWorldMatrix(CMatrix*) override { return false; }
    const CMatrix4& getWorldViewProjection() override { return projection; }
    ColorRGB getLightingColor() override { return {}; }
    IDirect3DBaseTexture9* getSceneImage() override { return nullptr; }
    bool mayHaveShadows(const CObb3D&) override { return false; }
    Fog getFog() override { return {0, nullptr}; }

    // The last column leaves w at 1, so distance does not change sizes. The picture reaches from
    // -2 to 2 in x (0.5 * 2 = 1) and to about 1.5 either way in y; depth is 0.1 * z + 0.5.
    const CMatrix4 projection{{{0.5f, 0, 0, 0}, {0, 0.66f, 0, 0}, {0, 0, 0.1f, 0}, {0, 0, 0.5f, 1}}};
    renderer::CViewRenderInfo view{*this, CMatrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 5}}}, projection, {}, 64,
                                   48};
};

// One emitter with its shader, as an entry of the list of what is seen through.
struct DrawnEmitter final : renderer::IRenderNormalCallback {
    DrawnEmitter(renderer::Core& core, const renderer::CPSBEmmiterSimple& description,
                 renderer::CPSysEmmiterRenderer::Kind kind)
        : shader(core, flameShader),
          emitter(description),
          data(shader, *emitter.simulation, description.textures),
          renderer(core, data, *emitter.state, {}, kind),
          list(core) {}

    void draw() {
        if (!renderer.prepare()) throw std::runtime_error("nothing to draw");
        list.clear();
        // Has to come before list.render(), whose callback below hands this chunk back to the
        // renderer.
        sortedChunk = renderer.addSorted(camera, list);
        list.addEntry({}, camera, *this);
        list.render(camera.view, nullptr);
    }
    void draw(renderer::IRenderChunkView&, renderer::CViewRenderInfo& view, const void*,
              renderer::SCENE_RENDER_STAT*) override {
        renderer.draw(camera, view, list, sortedChunk);
    }

    // The order of these members counts: data is built from the shader and the simulation, and the
    // renderer from data and the emitter's state.
    renderer::CPSysShader shader;
    RunningEmitter emitter;
    renderer::ShaderData data;
    renderer::CPSysEmmiterRenderer renderer;
    renderer::CSortedRenderList list;
    std::optional<uint32_t> sortedChunk;
    Camera camera;
};
