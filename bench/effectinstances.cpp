/*
 * Queues and draws 5,000 crates through effect instances, against a loop that makes the device
 * calls for the same crates by hand. The crates are spread at random over 20 effects and share one
 * material for each effect. What the hand-written loop needs, such as shaders, textures, states
 * and matrices, is looked up beforehand, so the ratio shows the cost of submitting, ordering and
 * setting up. Both sides begin, end and finish the frame in the same way.
 */
#include "benchhost.h"
#include "effects/passes/materialpasses.h"
#include "figure.h"
#include "shaders/shaders.h"
#include "tests/effects/surfacekit.h"

#include <deque>
#include <random>

using namespace renderer;

namespace {

// One of thousands, with the material of the first one that has its effect. Its faces have no area: there is nothing to
// fill.
struct Crate {
    // The first crate of an effect gets null and serves as its own source of the material. The
    // place must be in the world matrix before the combined matrix is read, or columns would hold
    // the wrong one.
    Crate(Effects& effects, GraphEffect& effect, TestSurface* first, const CVector3& place, const CViewRenderInfo& view)
        : surface(effects, effect, TestMesh(36)) {
        if (first) surface.shareMaterial(*first);
        instance = effect.createInstance(first ? *first : surface, surface);
        surface.world.rows[3] = place;
        surface.place(view);
        // Worked out once, so that the plain loop just copies it into the registers.
        columns = transposeMatrix4(surface.getWorldViewProjection());
    }

    TestSurface surface;
    std::unique_ptr<CEffectInstance> instance;
    CMatrix4 columns;
};

// What the device is set to for all crates of an effect.
struct Settings {
    ComPtr<IDirect3DVertexShader9> vertexShader;
    ComPtr<IDirect3DPixelShader9> pixelShader;
    // Borrowed pointers: the surfaces must outlive them. Stages that are not listed are null,
    // which clears them on the device.
    std::array<IDirect3DBaseTexture9*, 4> textures;
    // Points into the passes, which have to stay in place as long as the settings are used.
    const DBEffectData* states;
};

}  // namespace

// Thousands of crates with the materials of a few effects, each lit by the sun: queued and drawn, against the same
// calls of the device.
FIGURE("effects.draws", 1.15) {
    constexpr uint32_t crateCount = 5000, effectCount = 20;
    BenchHost host;
    const auto opened = host.open();
    Effects& effects = static_cast<CRenderer&>(*opened).effects();
    Core& core = effects.core();
    IDirect3DDevice9& device = *core.device();

    const TestScene scene;
    CViewRenderInfo view(scene, {}, {}, {}, 64, 64);
    const TestLight sun({0, 1, 0, 0}, {1, 1, 1, 0});
    CReceiverLightSet lights;
    lights.directional.push_back({&sun, {1, 1, 1}});

    // A deque leaves its elements where they are when it grows at the end. Crates refer to these
    // effects, and cratesOfGraph and first point to crates, so a vector would leave them dangling.
    std::deque<GraphEffect> graphs;
    std::deque<Crate> crates;
    std::vector<std::vector<Crate*>> cratesOfGraph(effectCount);
    // A fixed seed gives the same places and effects on every run.
    std::mt19937 random(1);
    const auto& diffuse = static_cast<CEffectDiffuse&>(*effects.findEffect(CEffectDiffuse::identifier));
    // All 20 share the graph of the diffuse effect and differ in their number, from 1 to 20.
    for (uint32_t i = 0; i < effectCount; ++i) graphs.emplace_back(effects, diffuse.graph(), i + 1);
    for (uint32_t i = 0; i < crateCount; ++i) {
        const CVector3 place = {static_cast<float>(random() % 1000), 0, static_cast<float>(random() % 1000)};
        const size_t graph = random() % effectCount;
        std::vector<Crate*>& alike = cratesOfGraph[graph];
        TestSurface* const first = alike.empty() ? nullptr : &alike.front()->surface;
        Crate& crate = crates.emplace_back(effects, graphs[graph], first, place, view);
        // Every crate draws from the vertices of the very first one, so neither side has to change
        // buffers for their content.
        crate.surface.shareVertices(crates.front().surface);
        crate.instance->setLights(lights, false);
        alike.push_back(&crate);
    }

    // The queue draws from near to far.
    const auto distance = [](const Crate* crate) { return length(crate->surface.world.rows[3]); };
    // Distances are taken from the origin. After the sorting, the front of a group is its nearest
    // crate and no longer the one made first, which does no harm since they share the material.
    for (std::vector<Crate*>& alike : cratesOfGraph) std::ranges::sort(alike, {}, distance);

    std::deque<DrawnMaterial> drawn;
    std::deque<MaterialPasses> passes;
    std::vector<Settings> settings;
    for (const std::vector<Crate*>& group : cratesOfGraph) {
        TestSurface& surface = group.front()->surface;
        // One entry is added to settings for each group, so its size is the number of the group at
        // hand.
        drawn.push_back({graphs[settings.size()], surface, surface});
        drawn.back().lights.lights.push_back({&sun, {1, 1, 1}});
        // Takes the first pass, and throws if there is none. The deque keeps the address that goes
        // into the settings.
        const DBEffectData& states = passes.emplace_back(findPasses(drawn.back(), {})).passes.at(0).record();
        const EffectRecord& record = states.record;
        settings.push_back(
            {.vertexShader = effects.shaders().vertexShaders(record.vertexLevel).getShader(record.vertexShader),
             .pixelShader = effects.shaders().pixelShaders(record.pixelLevel).getShader(record.pixelShader),
             .textures = {(*surface.getTextureSlot(0))->getD3DTexture(TextureKind::flat), surface.getSceneImage()},
             .states = &states});
    }

    const auto drawFrame = [&](auto&& draw) {
        device.BeginScene();
        draw();
        device.EndScene();
        finish(device);
    };
    constexpr CVector4 ambient = {0, 0, 0, 1};
    CScenePassQueue queue(core);
    const auto ours = [&] {
        drawFrame([&] {
            for (Crate& crate : crates)
                crate.instance->submit(view, {crate.surface.world.rows[3], {}}, crate.surface, queue);
            queue.render(view, nullptr);
            // Empties the queue, or the next frame would draw these crates again.
            queue.clear();
        });
    };
    const auto theirs = [&] {
        drawFrame([&] {
            for (size_t i = 0; i < effectCount; ++i) {
                device.SetVertexShader(settings[i].vertexShader.get());
                device.SetPixelShader(settings[i].pixelShader.get());
                for (DWORD stage = 0; stage < 4; ++stage) device.SetTexture(stage, settings[i].textures[stage]);
                // Holds for all crates of this effect and ends with the turn of the loop, before
                // the next effect sets its own.
                const ScopedEffectStates states(settings[i].states);
                for (Crate* crate : cratesOfGraph[i]) {
                    // Registers 0 to 3 take the matrix, 4 the ambient light, 5 and 6 the sun. The
                    // last three are the same for all crates but are set for each one.
                    device.SetVertexShaderConstantF(0, crate->columns.m[0], 4);
                    device.SetVertexShaderConstantF(4, &ambient.x, 1);
                    device.SetVertexShaderConstantF(5, &sun.position.x, 1);
                    device.SetVertexShaderConstantF(6, &sun.color.x, 1);
                    device.SetVertexDeclaration(crate->surface.getVertexDeclaration().layout.get());
                    crate->surface.draw(crate->surface, view, nullptr);
                }
            }
        });
    };
    bench::remark("effects.draws: a frame of the device's calls alone takes " +
                  std::to_string(bench::milliseconds(theirs)) + " ms, ours " +
                  std::to_string(bench::milliseconds(ours)) + " ms");
    return bench::ratio(ours, theirs);
}
