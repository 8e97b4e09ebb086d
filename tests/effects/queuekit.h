#pragma once

#include "effects/scenepassqueue.h"
#include "testrooms.h"

// What queues draw, read from the device's record: each chunk draws as many triangles as its number says.
struct QueueKit : TestRooms {
    struct Scene final : renderer::IRenderedScene {
        ColorRGB getAmbientColor() const override { return {}; }
        ColorRGB getChannelColor(uint32_t) const override { return {}; }
    };

    struct Chunk final : renderer::IRenderChunkView {
        explicit Chunk(const CMatrix* world = nullptr) : world(world) {}

        renderer::IEffectSceneView& getSceneView() override { throw std::logic_error("queues ask no scene"); }
        bool getWorldMatrix(CMatrix* matrix) override {
            if (world) *matrix = *world;
            return world;
        }

        const CMatrix* world;
    };

    struct Draw final : renderer::IRenderNormalCallback {
        explicit Draw(IDirect3DDevice9& device) : device(device) {}

        void draw(renderer::IRenderChunkView&, renderer::CViewRenderInfo&, const void* data,
                  renderer::SCENE_RENDER_STAT*) override {
            device.DrawPrimitive(D3DPT_TRIANGLELIST, 0, *static_cast<const uint32_t*>(data));
        }

        IDirect3DDevice9& device;
    };

    // As data of items, for as long as the test runs.
    const uint32_t* number(uint32_t value) { return &numbers.emplace_back(value); }

    // A view from this place along the z axis.
    renderer::CViewRenderInfo viewFrom(const CVector3& eye) {
        return {scene, CMatrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, -eye}}, {}, {}, 64, 48};
    }

    // "V" for a vertex shader, "P" for a pixel shader, "T" for a texture, the number of a chunk; other calls as they
    // are.
    std::string takeTrace() {
        static constexpr std::pair<std::string_view, std::string_view> shortForms[] = {
            {"SetVertexShader #", "V"}, {"SetPixelShader #", "P"}, {"SetTexture ", "T"}, {"DrawPrimitive 4 0 ", ""}};
        std::string trace;
        for (const std::string& call : takeCalls()) {
            const auto found =
                std::ranges::find_if(shortForms, [&](auto form) { return call.starts_with(form.first); });
            if (!trace.empty()) trace += trace.back() == 'T' && call.starts_with("SetTexture ") ? "" : " ";
            if (found == std::end(shortForms))
                trace += call;
            else
                trace += found->second.empty() ? call.substr(found->first.size()) : std::string(found->second);
        }
        return trace;
    }

    Scene scene;
    std::deque<uint32_t> numbers;
    Chunk chunk;
    Draw draw{*core.device()};
};
