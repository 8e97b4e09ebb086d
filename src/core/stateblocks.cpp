/*
 * Turns a constant table of render, sampler and vertex format settings into Direct3D 9 state
 * blocks, so that a whole group of states can be switched with one call. Each group gives a block
 * that switches it on and, depending on its way back, none, one or two that undo it. The blocks
 * lie in one flat vector, and the start of a group in it is computed at compile time from the same
 * table. The recording order in `restore` and the offsets used by `unset` must therefore agree.
 * After `discard` the vector is empty and switching does nothing until `restore` has recorded
 * everything again.
 */
#include "core/stateblocks.h"

#include "core/defaultstates.h"
#include "core/rendererdevice.h"

#include <array>
#include <iterator>

namespace renderer {

namespace {

// One state of a group, and what becomes of it when the group is switched off again.
struct Setting {
    // `none` has to stay the zero value: entries of a group that the table leaves out get it, and
    // `setOn` takes the first of them as the end of the list.
    enum class Kind : uint8_t { none, render, sampler, vertexFormat };
    // `leave` is the default, so unused entries and settings that name no undo are passed over by
    // `setOff`.
    enum class Undo : uint8_t { leave, toDefault, toValue };

    Kind kind = Kind::none;
    Undo undo = Undo::leave;
    uint8_t stage = 0;
    // Such a value is looked up while the block is recorded, because it comes from a function that
    // needs the device and cannot stand in a constexpr table. `value` is ignored then.
    bool isDefault = false;  // the value is the base value
    uint32_t state = 0;
    DWORD value = 0;
    DWORD undoValue = 0;
};

// The usual entry: the group's way back returns the state to its base value. In a group with
// `Way::none` the undo is never recorded, so there it has no effect.
constexpr Setting state(D3DRENDERSTATETYPE type, DWORD value) {
    return {.kind = Setting::Kind::render, .undo = Setting::Undo::toDefault, .state = type, .value = value};
}

// Undo stays at `leave`, so the value outlives the group. The stencil reference of 0 in the
// stencil-masked group is set this way.
constexpr Setting stateForGood(D3DRENDERSTATETYPE type, DWORD value) {
    return {.kind = Setting::Kind::render, .state = type, .value = value};
}

// For a state that must end on a chosen value, whatever its base value is. Billboards blend with a
// source factor of one and leave D3DBLEND_SRCALPHA behind.
constexpr Setting stateThen(D3DRENDERSTATETYPE type, DWORD value, DWORD undoValue) {
    return {.kind = Setting::Kind::render,
            .undo = Setting::Undo::toValue,
            .state = type,
            .value = value,
            .undoValue = undoValue};
}

constexpr Setting sampler(uint8_t stage, D3DSAMPLERSTATETYPE type, DWORD value) {
    return {.kind = Setting::Kind::sampler,
            .undo = Setting::Undo::toDefault,
            .stage = stage,
            .state = type,
            .value = value};
}

// Switching such a group on is itself the return to the base value, which is how the group after
// the HDR passes takes back the filters and address modes of the one before it. It needs no undo
// of its own.
constexpr Setting samplerDefault(uint8_t stage, D3DSAMPLERSTATETYPE type) {
    return {.kind = Setting::Kind::sampler, .stage = stage, .isDefault = true, .state = type};
}

// There is no undo here: the format stays set after the group is switched off, until something
// else sets a format or a declaration.
constexpr Setting vertexFormat(DWORD format) {
    return {.kind = Setting::Kind::vertexFormat, .value = format};
}

// How a group is switched off: not at all, in one way, or in two that differ in the side that is culled afterwards.
enum class Way : uint8_t { none, one, bySide };

// The way back and the settings belong together: a group with `Way::none` gets no undo block, so
// what it sets lasts until other code changes it.
struct Group {
    Way back;
    // Unused places at the end are filled with `Kind::none`. The first group of the HDR passes
    // uses all twelve, so one more setting there needs a larger array.
    Setting settings[12];
};

// Masks for D3DRS_COLORWRITEENABLE, where red is 1, green 2, blue 4 and alpha 8. So 3 is red and
// green, 7 the three colours, 12 blue and alpha, and 15 everything.
constexpr DWORD redGreen = 3;
constexpr DWORD colors = 7;
constexpr DWORD blueAlpha = 12;
constexpr DWORD allChannels = 15;

// In the order of StateGroup.
// clang-format off
constexpr Group groups[] = {
    // Fog volumes: depths are added up in two channels, front and back sides counted in the stencil buffer.
    {Way::none, {state(D3DRS_SRCBLEND, D3DBLEND_ONE), state(D3DRS_DESTBLEND, D3DBLEND_ONE),
                 state(D3DRS_STENCILENABLE, TRUE)}},
    {Way::none, {state(D3DRS_CULLMODE, D3DCULL_NONE), state(D3DRS_TWOSIDEDSTENCILMODE, TRUE),
                 state(D3DRS_CCW_STENCILZFAIL, D3DSTENCILOP_DECR)}},
    {Way::none, {state(D3DRS_CCW_STENCILZFAIL, D3DSTENCILOP_KEEP), state(D3DRS_TWOSIDEDSTENCILMODE, FALSE),
                 state(D3DRS_COLORWRITEENABLE, redGreen), state(D3DRS_CULLMODE, D3DCULL_CCW),
                 state(D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP)}},
    {Way::none, {state(D3DRS_CULLMODE, D3DCULL_CW), state(D3DRS_STENCILZFAIL, D3DSTENCILOP_DECR),
                 state(D3DRS_COLORWRITEENABLE, redGreen)}},
    {Way::none, {state(D3DRS_STENCILREF, 1), state(D3DRS_STENCILFUNC, D3DCMP_ALWAYS),
                 state(D3DRS_STENCILPASS, D3DSTENCILOP_INCR), state(D3DRS_COLORWRITEENABLE, 0)}},
    {Way::none, {state(D3DRS_CULLMODE, D3DCULL_NONE), state(D3DRS_TWOSIDEDSTENCILMODE, TRUE),
                 state(D3DRS_CCW_STENCILPASS, D3DSTENCILOP_DECR)}},
    {Way::none, {state(D3DRS_COLORWRITEENABLE, blueAlpha), state(D3DRS_STENCILREF, 0),
                 state(D3DRS_STENCILFUNC, D3DCMP_NOTEQUAL)}},
    {Way::none, {state(D3DRS_STENCILFUNC, D3DCMP_ALWAYS), state(D3DRS_STENCILENABLE, FALSE),
                 state(D3DRS_COLORWRITEENABLE, allChannels)}},
    {Way::none, {samplerDefault(0, D3DSAMP_MINFILTER), samplerDefault(0, D3DSAMP_MAGFILTER),
                 state(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA), state(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA),
                 state(D3DRS_CULLMODE, D3DCULL_CCW), state(D3DRS_ZENABLE, TRUE), state(D3DRS_SCISSORTESTENABLE, FALSE),
                 state(D3DRS_COLORWRITEENABLE, colors)}},
    // Text
    {Way::one, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE), state(D3DRS_ALPHABLENDENABLE, TRUE),
                state(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA), state(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA)}},
    // Billboards
    {Way::bySide, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE),
                   stateThen(D3DRS_SRCBLEND, D3DBLEND_ONE, D3DBLEND_SRCALPHA),
                   sampler(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP), sampler(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP)}},
    // Sorted transparent geometry
    {Way::none, {state(D3DRS_ALPHABLENDENABLE, FALSE), state(D3DRS_SRCBLEND, D3DBLEND_ONE),
                 state(D3DRS_DESTBLEND, D3DBLEND_ONE), state(D3DRS_COLORWRITEENABLE, allChannels),
                 state(D3DRS_ZWRITEENABLE, TRUE)}},
    {Way::none, {state(D3DRS_COLORWRITEENABLE, colors), state(D3DRS_ALPHABLENDENABLE, TRUE),
                 state(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA), state(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA),
                 state(D3DRS_ZWRITEENABLE, FALSE), state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE)}},
    // HDR passes
    {Way::none, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE),
                 sampler(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP), sampler(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP),
                 sampler(0, D3DSAMP_MINFILTER, D3DTEXF_POINT), sampler(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT),
                 sampler(0, D3DSAMP_MIPFILTER, D3DTEXF_POINT),
                 sampler(1, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP), sampler(1, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP),
                 sampler(1, D3DSAMP_MINFILTER, D3DTEXF_LINEAR), sampler(1, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR),
                 sampler(1, D3DSAMP_MIPFILTER, D3DTEXF_POINT)}},
    {Way::none, {state(D3DRS_CULLMODE, D3DCULL_CCW), state(D3DRS_ZENABLE, TRUE),
                 samplerDefault(0, D3DSAMP_ADDRESSU), samplerDefault(0, D3DSAMP_ADDRESSV),
                 samplerDefault(0, D3DSAMP_MINFILTER), samplerDefault(0, D3DSAMP_MAGFILTER),
                 samplerDefault(0, D3DSAMP_MIPFILTER),
                 samplerDefault(1, D3DSAMP_ADDRESSU), samplerDefault(1, D3DSAMP_ADDRESSV),
                 samplerDefault(1, D3DSAMP_MINFILTER), samplerDefault(1, D3DSAMP_MAGFILTER),
                 samplerDefault(1, D3DSAMP_MIPFILTER)}},
    // Alpha-tested and blended lists
    {Way::one, {state(D3DRS_ALPHATESTENABLE, TRUE), state(D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL),
                state(D3DRS_ALPHABLENDENABLE, TRUE), state(D3DRS_ZWRITEENABLE, FALSE),
                state(D3DRS_COLORWRITEENABLE, colors)}},
    {Way::one, {state(D3DRS_ALPHATESTENABLE, TRUE), state(D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL),
                state(D3DRS_ALPHABLENDENABLE, TRUE), state(D3DRS_ZWRITEENABLE, FALSE)}},
    {Way::one, {state(D3DRS_ALPHABLENDENABLE, TRUE), state(D3DRS_ZWRITEENABLE, FALSE),
                state(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA), state(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA),
                state(D3DRS_COLORWRITEENABLE, colors)}},
    // The view's own passes over the whole target
    {Way::one, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_ALPHABLENDENABLE, TRUE),
                state(D3DRS_CULLMODE, D3DCULL_NONE)}},
    {Way::one, {state(D3DRS_ZWRITEENABLE, FALSE), state(D3DRS_ALPHABLENDENABLE, TRUE),
                state(D3DRS_BLENDOP, D3DBLENDOP_MAX)}},
    {Way::one, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE),
                sampler(0, D3DSAMP_MINFILTER, D3DTEXF_POINT), sampler(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT),
                sampler(1, D3DSAMP_MINFILTER, D3DTEXF_POINT), sampler(1, D3DSAMP_MAGFILTER, D3DTEXF_POINT),
                sampler(2, D3DSAMP_MINFILTER, D3DTEXF_LINEAR), sampler(2, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR)}},
    {Way::one, {state(D3DRS_STENCILENABLE, TRUE), state(D3DRS_STENCILFUNC, D3DCMP_NOTEQUAL),
                stateForGood(D3DRS_STENCILREF, 0)}},
    {Way::none, {state(D3DRS_CULLMODE, D3DCULL_CCW), state(D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP),
                 state(D3DRS_STENCILENABLE, FALSE), state(D3DRS_COLORWRITEENABLE, allChannels)}},
    // The sky box
    {Way::bySide, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE),
                   state(D3DRS_COLORWRITEENABLE, colors), sampler(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP),
                   sampler(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP), vertexFormat(D3DFVF_XYZ | D3DFVF_TEX1)}},
    // Blurring soft shadows
    {Way::one, {state(D3DRS_ZENABLE, FALSE), state(D3DRS_CULLMODE, D3DCULL_NONE),
                sampler(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP), sampler(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP),
                sampler(0, D3DSAMP_MINFILTER, D3DTEXF_POINT), sampler(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT),
                sampler(1, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP), sampler(1, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP),
                sampler(1, D3DSAMP_MINFILTER, D3DTEXF_POINT), sampler(1, D3DSAMP_MAGFILTER, D3DTEXF_POINT)}},
    // Particles, and those that bend the finished picture. Their colours come multiplied by their alpha.
    {Way::bySide, {state(D3DRS_CULLMODE, D3DCULL_NONE), stateThen(D3DRS_SRCBLEND, D3DBLEND_ONE, D3DBLEND_SRCALPHA)}},
    {Way::bySide, {state(D3DRS_CULLMODE, D3DCULL_NONE)}},
};
// clang-format on
static_assert(std::size(groups) == static_cast<size_t>(StateGroup::count));

// The block that switches the group on counts too, hence 1, 2 or 3. `restore` must push exactly
// this many for each group, or all later groups would be found at the wrong index.
constexpr size_t blockCount(Way back) {
    return back == Way::none ? 1 : back == Way::one ? 2 : 3;
}

constexpr size_t countBlocks() {
    size_t count = 0;
    for (const Group& group : groups) count += blockCount(group.back);
    return count;
}

// Where the blocks of each group begin: its own, then those that switch it off.
constexpr auto firstBlocks = [] {
    // A byte is enough for the present table, whose last group begins at 41. Beyond 255 the cast
    // would wrap without a warning.
    std::array<uint8_t, std::size(groups)> first = {};
    // Each start is the one before plus the size of that group. The nine fog groups have one block
    // each, so text begins at 9. Text has two blocks, so billboards begin at 11, and their three
    // blocks put the next group at 14.
    for (size_t i = 1; i < first.size(); ++i)
        first[i] = static_cast<uint8_t>(first[i - 1] + blockCount(groups[i - 1].back));
    return first;
}();

// Whatever is not a render state is taken for a sampler state, so a vertex format must never get
// here. `setOn` handles it before, and in `setOff` its undo is `leave`.
void set(RendererDevice& device, const Setting& setting, DWORD value) {
    if (setting.kind == Setting::Kind::render)
        device.device()->SetRenderState(static_cast<D3DRENDERSTATETYPE>(setting.state), value);
    else
        device.device()->SetSamplerState(setting.stage, static_cast<D3DSAMPLERSTATETYPE>(setting.state), value);
}

// The stage plays no part: a sampler state has the same base value on all stages. That value
// depends on the device, so it is fetched anew at each recording.
DWORD baseValue(RendererDevice& device, const Setting& setting) {
    return setting.kind == Setting::Kind::render
               ? getDefaultRenderState(static_cast<D3DRENDERSTATETYPE>(setting.state))
               : getDefaultSamplerState(device, static_cast<D3DSAMPLERSTATETYPE>(setting.state));
}

void setOn(RendererDevice& device, const Group& group) {
    for (const Setting& setting : group.settings) {
        // The settings of a group stand without gaps; anything after an empty entry would not be
        // recorded.
        if (setting.kind == Setting::Kind::none) break;
        if (setting.kind == Setting::Kind::vertexFormat)
            device.device()->SetFVF(setting.value);
        else
            set(device, setting, setting.isDefault ? baseValue(device, setting) : setting.value);
    }
}

// Walks the same settings as `setOn` but writes only those with an undo. It needs no stop at the
// empty entries, since their undo is `leave`.
void setOff(RendererDevice& device, const Group& group, bool clockwise) {
    for (const Setting& setting : group.settings) {
        // Only the cull mode of a two-sided group is special. It is tested before the undo,
        // because its entry also says `toDefault`, which would give both undo blocks the same
        // side.
        const bool side =
            group.back == Way::bySide && setting.kind == Setting::Kind::render && setting.state == D3DRS_CULLMODE;
        // D3DCULL_CW culls clockwise triangles, so `clockwise` names the side that disappears.
        // Mirroring reverses the winding of triangles, which is why the side has to change with
        // it.
        if (side)
            set(device, setting, clockwise ? D3DCULL_CW : D3DCULL_CCW);
        else if (setting.undo == Setting::Undo::toValue)
            set(device, setting, setting.undoValue);
        else if (setting.undo == Setting::Undo::toDefault)
            set(device, setting, baseValue(device, setting));
    }
}

}  // namespace

// Between BeginStateBlock and EndStateBlock the device records the states that are set instead of
// applying them. The block then holds just these states, and applying it leaves all others as they
// are.
ComPtr<IDirect3DStateBlock9> recordStateBlock(IDirect3DDevice9& device, const std::function<void()>& setStates) {
    ComPtr<IDirect3DStateBlock9> block;
    // Without this return the states would be set on the device directly, as nothing is being
    // recorded.
    if (FAILED(device.BeginStateBlock())) return block;
    setStates();
    device.EndStateBlock(block.put());
    return block;
}

size_t StateBlocks::count() {
    return countBlocks();
}

// Records all blocks at once, so the device must already exist and the base values must be
// available.
StateBlocks::StateBlocks(RendererDevice& device) : device_(device) {
    restore();
}

void StateBlocks::apply(StateGroup group) {
    applyBlock(firstBlocks[static_cast<size_t>(group)]);
}

// Chooses among the undo blocks that follow the group's own. The sky box begins at 33: 34 leaves
// counterclockwise triangles culled, 35 clockwise ones. For a group with one way back `clockwise`
// makes no difference, and for one without any the call does nothing.
void StateBlocks::unset(StateGroup group, bool clockwise) {
    const size_t index = static_cast<size_t>(group);
    switch (groups[index].back) {
        case Way::none: break;
        case Way::one: applyBlock(firstBlocks[index] + 1u); break;
        case Way::bySide: applyBlock(firstBlocks[index] + (clockwise ? 2u : 1u)); break;
    }
}

// The range check covers the time after `discard`, when the vector is empty; the null check covers
// a block that could not be recorded.
void StateBlocks::applyBlock(size_t index) {
    if (index < blocks_.size() && blocks_[index]) blocks_[index]->Apply();
}

// State blocks belong to the device and have to be released before it can be reset.
void StateBlocks::discard() {
    blocks_.clear();
}

// Clearing first lets this be called again without a `discard` before it; otherwise the new blocks
// would land behind the old ones and never be reached.
void StateBlocks::restore() {
    blocks_.clear();
    blocks_.reserve(countBlocks());
    for (const Group& group : groups) {
        // A block that failed is pushed as null all the same, so that the blocks after it keep
        // their index.
        blocks_.push_back(recordStateBlock(*device_.device(), [&] { setOn(device_, group); }));
        // The order matters: counterclockwise at +1, clockwise at +2, as `unset` expects.
        if (group.back != Way::none)
            blocks_.push_back(recordStateBlock(*device_.device(), [&] { setOff(device_, group, false); }));
        if (group.back == Way::bySide)
            blocks_.push_back(recordStateBlock(*device_.device(), [&] { setOff(device_, group, true); }));
    }
}

}  // namespace renderer
