/*
 * Defines the state that the device rests in between draws and puts it there. One table of render
 * states serves both applyDefaultStates, which sends all of it to the device, and the lookups,
 * which tell other code what value to put back; the two therefore cannot drift apart. A second,
 * smaller table replaces six of these values for each blend kind. Sampler values are fixed, except
 * for the filters, which are read from the device's settings at each call.
 */
#include "core/defaultstates.h"

#include "core/rendererdevice.h"

#include <algorithm>
#include <cassert>

namespace renderer {

namespace {

// One bit for each channel: red 1, green 2, blue 4 and alpha 8.
constexpr DWORD allChannels = 15;
constexpr DWORD materialColor = 0;  // where lighting would take its colours from
constexpr DWORD vertexColor1 = 1;
constexpr DWORD vertexColor2 = 2;

struct RenderState {
    D3DRENDERSTATETYPE state;
    DWORD value;
};

// Direct3D numbers the sixteen wrap states in two separate runs, so wrap(7) is D3DRS_WRAP0 + 7 but
// wrap(8) starts again at D3DRS_WRAP8.
constexpr D3DRENDERSTATETYPE wrap(unsigned index) {
    return static_cast<D3DRENDERSTATETYPE>(index < 8 ? D3DRS_WRAP0 + index : D3DRS_WRAP8 + index - 8);
}

// In the order in which they are set.
// clang-format off
constexpr RenderState renderStates[] = {
    {D3DRS_SHADEMODE, D3DSHADE_GOURAUD},
    {D3DRS_ZENABLE, TRUE},
    {D3DRS_STENCILENABLE, FALSE},
    {D3DRS_ZWRITEENABLE, TRUE},
    {D3DRS_ALPHATESTENABLE, FALSE},
    {D3DRS_LASTPIXEL, TRUE},
    {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ONE},
    {D3DRS_CULLMODE, D3DCULL_CCW},
    {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_ALPHAREF, 229},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
    {D3DRS_DITHERENABLE, FALSE},
    {D3DRS_ALPHABLENDENABLE, FALSE},
    {D3DRS_SPECULARENABLE, FALSE},
    {D3DRS_TEXTUREFACTOR, 0xFFFFFFFF},
    {wrap(0), 0}, {wrap(1), 0}, {wrap(2), 0}, {wrap(3), 0}, {wrap(4), 0}, {wrap(5), 0}, {wrap(6), 0}, {wrap(7), 0},
    {wrap(8), 0}, {wrap(9), 0}, {wrap(10), 0}, {wrap(11), 0}, {wrap(12), 0}, {wrap(13), 0}, {wrap(14), 0}, {wrap(15), 0},
    {D3DRS_LIGHTING, TRUE},
    {D3DRS_NORMALIZENORMALS, FALSE},
    {D3DRS_DIFFUSEMATERIALSOURCE, vertexColor1},
    {D3DRS_SPECULARMATERIALSOURCE, vertexColor2},
    {D3DRS_AMBIENTMATERIALSOURCE, materialColor},
    {D3DRS_EMISSIVEMATERIALSOURCE, materialColor},
    {D3DRS_COLORWRITEENABLE, allChannels},
    {D3DRS_BLENDOP, D3DBLENDOP_ADD},
    {D3DRS_SLOPESCALEDEPTHBIAS, 0},
    {D3DRS_ANTIALIASEDLINEENABLE, FALSE},
    {D3DRS_BLENDFACTOR, 0xFFFFFFFF},
    {D3DRS_DEPTHBIAS, 0},
    {D3DRS_SEPARATEALPHABLENDENABLE, FALSE},
    {D3DRS_SRCBLENDALPHA, D3DBLEND_ONE},
    {D3DRS_DESTBLENDALPHA, D3DBLEND_ZERO},
    {D3DRS_BLENDOPALPHA, D3DBLENDOP_ADD},
};

// The six states in which blend kinds differ; for all others the base table holds.
struct BlendKind {
    DWORD depthWrite, alphaTest, alphaFunction, blend, source, destination;
};

// The row number is the blend kind, so the order of rows is part of the interface. Rows 2 and 3
// compare with the base D3DRS_ALPHAREF of 229, which no kind replaces. Where blend is FALSE the
// two factors have no effect and just repeat the base values.
constexpr BlendKind blendKinds[] = {
    {TRUE,  FALSE, D3DCMP_ALWAYS,       FALSE, D3DBLEND_ONE,      D3DBLEND_ONE},
    {FALSE, FALSE, D3DCMP_ALWAYS,       TRUE,  D3DBLEND_ONE,      D3DBLEND_ONE},
    {TRUE,  TRUE,  D3DCMP_GREATEREQUAL, FALSE, D3DBLEND_ONE,      D3DBLEND_ONE},
    {FALSE, TRUE,  D3DCMP_GREATEREQUAL, TRUE,  D3DBLEND_ONE,      D3DBLEND_ONE},
    {FALSE, FALSE, D3DCMP_ALWAYS,       TRUE,  D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA},
    {FALSE, FALSE, D3DCMP_ALWAYS,       TRUE,  D3DBLEND_SRCALPHA, D3DBLEND_ONE},
};
// clang-format on

}  // namespace

// A state outside the table stops a debug build at the assert and gives 0 in a release build,
// which looks like a real value. Ask hasDefaultRenderState first when in doubt.
DWORD getDefaultRenderState(D3DRENDERSTATETYPE state) {
    const auto found = std::ranges::find(renderStates, state, &RenderState::state);
    assert(found != std::end(renderStates));
    return found == std::end(renderStates) ? 0 : found->value;
}

bool hasDefaultRenderState(D3DRENDERSTATETYPE state) {
    return std::ranges::find(renderStates, state, &RenderState::state) != std::end(renderStates);
}

DWORD defaultStateFor(D3DRENDERSTATETYPE state, uint8_t blendKind) {
    // noBlendKind, which is 255, lies past the table and so gets the plain base values.
    if (blendKind >= std::size(blendKinds)) return getDefaultRenderState(state);
    const BlendKind& kind = blendKinds[blendKind];
    switch (state) {
        case D3DRS_ZWRITEENABLE: return kind.depthWrite;
        case D3DRS_ALPHATESTENABLE: return kind.alphaTest;
        case D3DRS_ALPHAFUNC: return kind.alphaFunction;
        case D3DRS_ALPHABLENDENABLE: return kind.blend;
        case D3DRS_SRCBLEND: return kind.source;
        case D3DRS_DESTBLEND: return kind.destination;
        // For kind 4, D3DRS_SRCBLEND gives D3DBLEND_SRCALPHA above, while D3DRS_CULLMODE ends here
        // and gives D3DCULL_CCW.
        default: return getDefaultRenderState(state);
    }
}

DWORD getDefaultSamplerState(const RendererDevice& device, D3DSAMPLERSTATETYPE state) {
    switch (state) {
        case D3DSAMP_ADDRESSU:
        case D3DSAMP_ADDRESSV:
        case D3DSAMP_ADDRESSW: return D3DTADDRESS_WRAP;
        // There is no sampler index to ask with: the filters of entry 0 stand for every sampler.
        case D3DSAMP_MAGFILTER: return device.filters(0).magnification;
        case D3DSAMP_MINFILTER: return device.filters(0).minification;
        case D3DSAMP_MIPFILTER: return device.filters(0).mip;
        case D3DSAMP_BORDERCOLOR:
        case D3DSAMP_MIPMAPLODBIAS:
        case D3DSAMP_MAXMIPLEVEL:
        case D3DSAMP_ELEMENTINDEX: return 0;
        // D3DSAMP_MAXANISOTROPY ends here too; applyDefaultStates sets it straight from the
        // capabilities.
        default: assert(!"a sampler state without a base value"); return 0;
    }
}

void RendererDevice::applyDefaultStates() {
    for (const RenderState& entry : renderStates) device_->SetRenderState(entry.state, entry.value);

    // The pixel shader's samplers, 0 to 15. Those of vertex shaders have numbers from 257 on and
    // are not touched here.
    constexpr DWORD samplers = 16;
    for (DWORD sampler = 0; sampler < samplers; ++sampler) {
        // Only the filters need setting on a new device: the other values that
        // getDefaultSamplerState gives are those Direct3D starts with.
        for (const D3DSAMPLERSTATETYPE state : {D3DSAMP_MINFILTER, D3DSAMP_MAGFILTER, D3DSAMP_MIPFILTER})
            device_->SetSamplerState(sampler, state, getDefaultSamplerState(*this, state));
        // Zero leaves the device's own value in place.
        if (capabilities_.anisotropy)
            device_->SetSamplerState(sampler, D3DSAMP_MAXANISOTROPY, capabilities_.anisotropy);
    }

    struct PaletteEntry {
        BYTE red, green, blue, alpha;
    };
    PaletteEntry palette[256];
    // A grey ramp, so that a paletted texel shows its index as brightness. Entry 128 is 128 in all
    // four channels with alpha palettes, and has alpha 255 without them, since Direct3D then
    // refuses any other alpha.
    for (unsigned i = 0; i < 256; ++i) {
        const BYTE value = static_cast<BYTE>(i);
        palette[i] = {value, value, value, capabilities_.alphaPalettes ? value : BYTE{255}};
    }
    device_->SetPaletteEntries(0, palette);
    device_->SetCurrentTexturePalette(0);
}

}  // namespace renderer
