/*
 * Holds the names and starting values of render and sampler states in tables made at compile time,
 * and fills a new State from them. The entries of renderStates carry their own numbers and may
 * stand in any order; renderStateByNumber turns them into an array indexed by number. The rows of
 * samplerStates carry none and depend on their position. findRenderState and samplerStateName
 * check the number before they look.
 */
#include "device/state.h"

#include "device/shader.h"

#include <bit>

namespace device {

namespace {

// States are DWORDs, so one that means a float holds the bits of that float: 1.0f is 0x3F800000. A
// plain 1 in such a row would be read as a number next to zero.
constexpr DWORD one = std::bit_cast<DWORD>(1.0f);

// The name is used twice, as the end of the constant and as text, so the two cannot drift apart:
// STATE(ZENABLE, TRUE, depthTest) gives D3DRS_ZENABLE and "ZENABLE". WRAP below counts from the
// first state of its row instead: WRAP(8, 10) is D3DRS_WRAP8 + 2 with the name "WRAP10".
#define STATE(name, initial, change) \
    { D3DRS_##name, #name, initial, change }
// The sixteen states lie in two rows of numbers.
#define WRAP(row, set) \
    { static_cast<D3DRENDERSTATETYPE>(D3DRS_WRAP##row + set - row), "WRAP" #set, 0, nothing }

// What Direct3D sets a new device to. States of the fixed lighting pipeline, which is not here, are only kept.
// clang-format off
constexpr RenderStateInfo renderStates[] = {
    STATE(ZENABLE, TRUE, depthTest),
    STATE(FILLMODE, D3DFILL_SOLID, rasterizing),
    STATE(SHADEMODE, D3DSHADE_GOURAUD, nothing),
    STATE(ZWRITEENABLE, TRUE, depthTest),
    STATE(ALPHATESTENABLE, FALSE, alphaTest),
    STATE(LASTPIXEL, TRUE, nothing),
    STATE(SRCBLEND, D3DBLEND_ONE, blending),
    STATE(DESTBLEND, D3DBLEND_ZERO, blending),
    STATE(CULLMODE, D3DCULL_CCW, rasterizing),
    STATE(ZFUNC, D3DCMP_LESSEQUAL, depthTest),
    STATE(ALPHAREF, 0, alphaTest),
    STATE(ALPHAFUNC, D3DCMP_ALWAYS, alphaTest),
    STATE(DITHERENABLE, FALSE, nothing),
    STATE(ALPHABLENDENABLE, FALSE, blending),
    STATE(FOGENABLE, FALSE, nothing),
    STATE(SPECULARENABLE, FALSE, nothing),
    STATE(FOGCOLOR, 0, nothing),
    STATE(FOGTABLEMODE, 0, nothing),
    STATE(FOGSTART, 0, nothing),
    STATE(FOGEND, one, nothing),
    STATE(FOGDENSITY, one, nothing),
    STATE(RANGEFOGENABLE, FALSE, nothing),
    STATE(STENCILENABLE, FALSE, stencilTest),
    STATE(STENCILFAIL, D3DSTENCILOP_KEEP, stencilTest),
    STATE(STENCILZFAIL, D3DSTENCILOP_KEEP, stencilTest),
    STATE(STENCILPASS, D3DSTENCILOP_KEEP, stencilTest),
    STATE(STENCILFUNC, D3DCMP_ALWAYS, stencilTest),
    STATE(STENCILREF, 0, stencilTest),
    STATE(STENCILMASK, 0xFFFFFFFF, stencilTest),
    STATE(STENCILWRITEMASK, 0xFFFFFFFF, stencilTest),
    STATE(TEXTUREFACTOR, 0xFFFFFFFF, nothing),
    WRAP(0, 0), WRAP(0, 1), WRAP(0, 2), WRAP(0, 3), WRAP(0, 4), WRAP(0, 5), WRAP(0, 6), WRAP(0, 7),
    WRAP(8, 8), WRAP(8, 9), WRAP(8, 10), WRAP(8, 11), WRAP(8, 12), WRAP(8, 13), WRAP(8, 14), WRAP(8, 15),
    STATE(CLIPPING, TRUE, rasterizing),
    STATE(LIGHTING, TRUE, nothing),
    STATE(AMBIENT, 0, nothing),
    STATE(FOGVERTEXMODE, 0, nothing),
    STATE(COLORVERTEX, TRUE, nothing),
    STATE(LOCALVIEWER, TRUE, nothing),
    STATE(NORMALIZENORMALS, FALSE, nothing),
    STATE(DIFFUSEMATERIALSOURCE, 1, nothing),
    STATE(SPECULARMATERIALSOURCE, 2, nothing),
    STATE(AMBIENTMATERIALSOURCE, 0, nothing),
    STATE(EMISSIVEMATERIALSOURCE, 0, nothing),
    STATE(VERTEXBLEND, 0, nothing),
    STATE(CLIPPLANEENABLE, 0, nothing),
    STATE(POINTSIZE, one, rasterizing),
    STATE(POINTSIZE_MIN, one, nothing),
    STATE(POINTSPRITEENABLE, FALSE, nothing),
    STATE(POINTSCALEENABLE, FALSE, nothing),
    STATE(POINTSCALE_A, one, nothing),
    STATE(POINTSCALE_B, 0, nothing),
    STATE(POINTSCALE_C, 0, nothing),
    STATE(MULTISAMPLEANTIALIAS, TRUE, rasterizing),
    STATE(MULTISAMPLEMASK, 0xFFFFFFFF, nothing),
    STATE(PATCHEDGESTYLE, 0, nothing),
    STATE(DEBUGMONITORTOKEN, 0, nothing),
    STATE(POINTSIZE_MAX, std::bit_cast<DWORD>(64.0f), nothing),
    STATE(INDEXEDVERTEXBLENDENABLE, FALSE, nothing),
    STATE(COLORWRITEENABLE, 15, colorMask),
    STATE(TWEENFACTOR, 0, nothing),
    STATE(BLENDOP, D3DBLENDOP_ADD, blending),
    STATE(POSITIONDEGREE, 3, nothing),
    STATE(NORMALDEGREE, 1, nothing),
    STATE(SCISSORTESTENABLE, FALSE, scissoring),
    STATE(SLOPESCALEDEPTHBIAS, 0, rasterizing),
    STATE(ANTIALIASEDLINEENABLE, FALSE, nothing),
    STATE(MINTESSELLATIONLEVEL, one, nothing),
    STATE(MAXTESSELLATIONLEVEL, one, nothing),
    STATE(ADAPTIVETESS_X, 0, nothing),
    STATE(ADAPTIVETESS_Y, 0, nothing),
    STATE(ADAPTIVETESS_Z, one, nothing),
    STATE(ADAPTIVETESS_W, 0, nothing),
    STATE(ENABLEADAPTIVETESSELLATION, FALSE, nothing),
    STATE(TWOSIDEDSTENCILMODE, FALSE, stencilTest),
    STATE(CCW_STENCILFAIL, D3DSTENCILOP_KEEP, stencilTest),
    STATE(CCW_STENCILZFAIL, D3DSTENCILOP_KEEP, stencilTest),
    STATE(CCW_STENCILPASS, D3DSTENCILOP_KEEP, stencilTest),
    STATE(CCW_STENCILFUNC, D3DCMP_ALWAYS, stencilTest),
    STATE(COLORWRITEENABLE1, 15, nothing),
    STATE(COLORWRITEENABLE2, 15, nothing),
    STATE(COLORWRITEENABLE3, 15, nothing),
    STATE(BLENDFACTOR, 0xFFFFFFFF, blending),
    STATE(SRGBWRITEENABLE, FALSE, nothing),
    STATE(DEPTHBIAS, 0, rasterizing),
    STATE(SEPARATEALPHABLENDENABLE, FALSE, blending),
    STATE(SRCBLENDALPHA, D3DBLEND_ONE, blending),
    STATE(DESTBLENDALPHA, D3DBLEND_ZERO, blending),
    STATE(BLENDOPALPHA, D3DBLENDOP_ADD, blending),
};
// clang-format on

#undef STATE
#undef WRAP

// Setting states is most of what a frame does: one look, no search.
constexpr auto renderStateByNumber = [] {
    // The braces set all pointers to null, and numbers that no entry claims stay that way. As this
    // runs at compile time, an entry numbered beyond the array would stop the build. If two
    // entries had the same number, the later would win.
    std::array<const RenderStateInfo*, renderStateCount> all{};
    for (const RenderStateInfo& info : renderStates) all[info.state] = &info;
    return all;
}();

// Has no number of its own: the row is the number, so D3DSAMP_ADDRESSU, which is 1, must be the
// second row. Row 0 only fills the place before it. A row left out in the middle would shift all
// that follow, and the build would not notice.
struct SamplerStateInfo {
    std::string_view name;
    DWORD initial;
};

// By number, from 0 on.
constexpr SamplerStateInfo samplerStates[samplerStateCount] = {
    {"", 0},
    {"ADDRESSU", D3DTADDRESS_WRAP},
    {"ADDRESSV", D3DTADDRESS_WRAP},
    {"ADDRESSW", D3DTADDRESS_WRAP},
    {"BORDERCOLOR", 0},
    {"MAGFILTER", D3DTEXF_POINT},
    {"MINFILTER", D3DTEXF_POINT},
    {"MIPFILTER", D3DTEXF_NONE},
    {"MIPMAPLODBIAS", 0},
    {"MAXMIPLEVEL", 0},
    {"MAXANISOTROPY", 1},
    {"SRGBTEXTURE", 0},
    {"ELEMENTINDEX", 0},
    {"DMAPOFFSET", 0},
};

}  // namespace

// Null has two causes: a number past the end, or a gap inside the range, such as 10. Callers must
// test for it before using the entry.
const RenderStateInfo* findRenderState(DWORD state) {
    return state < renderStateCount ? renderStateByNumber[state] : nullptr;
}

// The view points to a string literal, so it stays valid for as long as the program runs. A number
// out of range gives an empty view and not an error.
std::string_view samplerStateName(DWORD state) {
    return state < samplerStateCount ? samplerStates[state].name : "";
}

State::State() {
    // Comes first so that the gaps between the known states hold 0 as well; the loop after it
    // writes only the numbers in the table.
    render.fill(0);
    for (const RenderStateInfo& info : renderStates) render[info.state] = info.initial;
    // Copies the starting values by position into each sampler, so that index 10, MAXANISOTROPY,
    // becomes 1. A sampler's array must have room for samplerStateCount values, as transform does
    // not check where it writes.
    for (auto& sampler : samplers) std::ranges::transform(samplerStates, sampler.begin(), &SamplerStateInfo::initial);
}

}  // namespace device
