/*
 * Times 5,000 small quads drawn through the core's helpers against the same number drawn with
 * direct calls of the device. Both sides use one pixel shader and the same colours, and both wait
 * for the device at the end, so that the drawing itself is part of either time. The renderer is
 * opened beforehand and shared by the two.
 */
#include "benchhost.h"
#include "shaders/registerlist.h"

#include "figure.h"

using namespace renderer;

namespace {

constexpr int draws = 5000;
constexpr uint8_t colorList[] = {1, 0, 0};  // float register 0

}  // namespace

// What the core's ways of drawing cost on top of the device: constants through register lists, groups of states, quads.
FIGURE("core.draws", 1.1) {
    BenchHost host;
    host.open();  // fills the caches
    bench::remark("start-up with warm caches: " + std::to_string(bench::milliseconds([&] { host.open(); })) + " ms");
    const auto opened = host.open();
    Core& core = static_cast<CRenderer&>(*opened).core();
    IDirect3DDevice9& device = *core.device();
    ScreenQuads& quads = core.quads();
    quads.fillFullTargetQuad({4, 4}, {4, 4});
    // The colour differs from one draw to the next, so that no constant can be skipped as
    // unchanged. It repeats after 100: draw 250 has a red of 0.5.
    const auto color = [](int i) { return CVector4{static_cast<float>(i % 100) / 100, 0.5f, 0.25f, 1}; };

    const auto ours = [&] {
        device.SetPixelShader(core.internals().simpleColor());
        for (int i = 0; i < draws; ++i) {
            RegisterListReader list(colorList);
            setConstant(device, ShaderStage::pixel, list, color(i));
            // Lives for one draw, so the group is entered and left 5,000 times. The other side
            // matches this by setting its states on and off around each draw.
            const ScopedStateGroup blended(core.stateBlocks(), StateGroup::overlay);
            quads.draw();
        }
        finish(device);
    };

    // A state with its value for the draw and the one that is put back after it.
    struct State {
        D3DRENDERSTATETYPE type;
        DWORD on, off;
    };
    static constexpr State states[] = {{D3DRS_ZENABLE, FALSE, TRUE},
                                       {D3DRS_ALPHABLENDENABLE, TRUE, FALSE},
                                       {D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW}};
    const auto theirs = [&] {
        device.SetPixelShader(core.internals().simpleColor());
        for (int i = 0; i < draws; ++i) {
            const CVector4 value = color(i);
            device.SetPixelShaderConstantF(0, &value.x, 1);
            for (const State& state : states) device.SetRenderState(state.type, state.on);
            quads.bindQuadBuffer();
            device.SetVertexDeclaration(quads.declaration());
            device.DrawPrimitive(D3DPT_TRIANGLELIST, 0, 2);
            for (const State& state : states) device.SetRenderState(state.type, state.off);
        }
        finish(device);
    };
    return bench::ratio(ours, theirs);
}
