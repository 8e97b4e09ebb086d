/*
 * Times a render queue that takes in 5000 one-triangle chunks of 20 materials and draws them,
 * against the same draws made straight on the device. The queue hands chunks back to a callback,
 * which draws them and records pointers to their material numbers. The bare run then walks that
 * record to repeat the queue's order, so the queue has to run first. Both go through one frame
 * function, so the stream setup and the call of finish weigh the same on both sides.
 */
#include "effects/renderqueue.h"

#include "benchhost.h"
#include "figure.h"

#include <cstring>
#include <random>

using namespace renderer;

namespace {

struct Scene final : IRenderedScene {
    ColorRGB getAmbientColor() const override { return {}; }
    ColorRGB getChannelColor(uint32_t) const override { return {}; }
};

struct Chunk final : IRenderChunkView {
    // Throwing shows at once if a queue does ask for the scene: the figure is then printed as
    // failed instead of measuring something else.
    IEffectSceneView& getSceneView() override { throw std::logic_error("queues ask no scene"); }
    bool getWorldMatrix(CMatrix*) override { return false; }
};

// Each chunk has its own place.
void drawChunk(IDirect3DDevice9& device, size_t number) {
    CMatrix4 transform;
    // Row 3 holds the shift in Direct3D's row-vector matrices, so chunk 7 is moved to x = 7.
    transform.m[3][0] = static_cast<float>(number);
    setVertexShaderMatrix(device, transform);
    device.DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1);
}

struct Draw final : IRenderNormalCallback {
    explicit Draw(IDirect3DDevice9& device) : device(device) {}

    void draw(IRenderChunkView&, CViewRenderInfo&, const void* data, SCENE_RENDER_STAT*) override {
        // The pointer goes in before the number is taken, so the first chunk is number 1, as with
        // ++count in the bare run.
        drawn.push_back(static_cast<const uint32_t*>(data));
        drawChunk(device, drawn.size());
    }

    IDirect3DDevice9& device;
    // Points into materialOf, which must not be resized while the record is in use.
    std::vector<const uint32_t*> drawn;
};

}  // namespace

// Many chunks of a few materials, put into a queue and drawn from it, against the same calls in the same order.
FIGURE("effects.queue", 1.2) {
    constexpr uint32_t chunkCount = 5000, materialCount = 20;
    BenchHost host;
    const auto opened = host.open();
    Core& core = static_cast<CRenderer&>(*opened).core();
    IDirect3DDevice9& device = *core.device();

    RenderKeys keys(core);
    std::vector<RenderKeyDesc> materials;
    std::vector<RenderKeyPtr> materialKeys;
    for (uint32_t i = 0; i < materialCount; ++i) {
        RenderKeyDesc& material = materials.emplace_back();
        material.vertexShader = ComPtr(core.internals().simpleTransformTexture());
        // Even and odd materials alternate between two pixel shaders, ten each; a texture of its
        // own keeps each description apart from the others.
        material.pixelShader =
            ComPtr(i % 2 ? core.internals().textureColor() : core.internals().textureColorModulate());
        ComPtr<IDirect3DTexture9> texture;
        device.CreateTexture(4, 4, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.put(), nullptr);
        material.textures[0] = ComPtr<IDirect3DBaseTexture9>(texture.get());
        materialKeys.push_back(keys.get(material));
    }
    std::mt19937 random(1);
    std::vector<CVector3> positions(chunkCount);
    std::vector<uint32_t> materialOf(chunkCount);
    for (uint32_t i = 0; i < chunkCount; ++i) {
        positions[i] = {static_cast<float>(random() % 1000), 0, static_cast<float>(random() % 1000)};
        materialOf[i] = static_cast<uint32_t>(random() % materialCount);
    }

    const CVector3 triangle[3] = {};  // without an area: nothing to fill
    const auto vertices = core.vertexBuffers().createStaticOrThrow(sizeof triangle, true);
    std::memcpy(vertices->lock(), triangle, sizeof triangle);
    vertices->unlock();
    const auto drawFrame = [&](auto&& draw) {
        device.BeginScene();
        device.SetFVF(D3DFVF_XYZ);
        device.SetStreamSource(0, vertices->get(), 0, sizeof(CVector3));
        draw();
        device.EndScene();
        finish(device);
    };

    const Scene scene;
    CViewRenderInfo view(scene, {}, {}, {}, 64, 64);
    Chunk chunk;
    Draw draw(device);
    CRenderQueueSimple queue(core);
    const auto ours = [&] {
        drawFrame([&] {
            // Without this the record would grow by a frame per run, and the bare run would draw
            // 10,000 chunks after two.
            draw.drawn.clear();
            for (uint32_t i = 0; i < chunkCount; ++i)
                queue.addItem(materialKeys[materialOf[i]], positions[i], chunk, draw, &materialOf[i]);
            queue.render(view, nullptr);
            queue.clear();
        });
    };
    const auto theirs = [&] {
        drawFrame([&] {
            const RenderKeyDesc* set = nullptr;
            size_t count = 0;
            for (const uint32_t* number : draw.drawn) {
                const RenderKeyDesc& material = materials[*number];
                // State is set just when the material changes, and the null start makes the first
                // chunk set it. Addresses can stand for materials because the vector no longer
                // grows.
                if (set != &material) {
                    device.SetVertexShader(material.vertexShader.get());
                    device.SetPixelShader(material.pixelShader.get());
                    for (DWORD stage = 0; stage < 4; ++stage) device.SetTexture(stage, material.textures[stage].get());
                    set = &material;
                }
                drawChunk(device, ++count);
            }
        });
    };
    // Without this first run the record would be empty, and the remark would time a frame with no
    // draws.
    ours();  // its order is theirs
    bench::remark("effects.queue: a frame of the device's calls alone takes " +
                  std::to_string(bench::milliseconds(theirs)) + " ms");
    return bench::ratio(ours, theirs);
}
