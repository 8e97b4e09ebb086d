/*
 * Draws a scene into a target of its own and turns it into the finished picture with added bloom.
 * The targets must be created first; then begin redirects the drawing, and finish runs the steps
 * once the caller has set the view's target again. Downsampling and the optional blurs work on
 * pictures of a quarter of the width and height, each reading the result of the one before. The
 * composite step then joins the bloom with the full-size scene.
 */
#include "scene/hdrrender.h"

#include "core/rendertargetstate.h"
#include "norvane/scene.h"

#include <algorithm>

namespace renderer {

namespace {

CVector2 texelOf(TextureSize size) {
    return {1 / static_cast<float>(size.width), 1 / static_cast<float>(size.height)};
}

void setTarget(IDirect3DDevice9& device, IDirect3DTexture9& texture) {
    ComPtr<IDirect3DSurface9> level;
    texture.GetSurfaceLevel(0, level.put());
    device.SetRenderTarget(0, level.get());
}

// Pairs the two state groups, so that hdrEnd is applied on whatever path the scope is left.
struct ScopedHdrStates {
    explicit ScopedHdrStates(StateBlocks& blocks) : blocks(blocks) { blocks.apply(StateGroup::hdrBegin); }
    ~ScopedHdrStates() { blocks.apply(StateGroup::hdrEnd); }

    StateBlocks& blocks;
};

}  // namespace

CHDRRender::CHDRRender(Shaders& shaders, const HdrSettings& settings, bool isFloat)
    : shaders_(shaders),
      core_(shaders.core()),
      isFloat_(isFloat),
      format_(isFloat ? core_.capabilities().hdrFormat : D3DFMT_X8R8G8B8),
      hasMipmaps_(core_.canAutoGenMipmap(format_)) {
    // An empty name picks the default, so unlike the blurs this step always exists.
    std::string first = *settings.downsample ? settings.downsample : "Downsample4";
    // Mipmaps are used only if the format can generate them and the shader has an AG variant, for
    // instance Downsample4AG; otherwise the target is made without them.
    if (hasMipmaps_ && shaders_.staticShaders().hasPixelShader(first + "AG"))
        first += "AG";
    else
        hasMipmaps_ = false;
    steps_ = {createStep(first), createStep(settings.blurX), createStep(settings.blurY),
              createStep(settings.composite)};
}

CHDRRender::Step CHDRRender::createStep(const std::string& name) const {
    // An empty name leaves the step out: its shader and constants stay null.
    if (name.empty()) return {};
    auto shader = shaders_.staticShaders().createPixelShader(name);
    if (!shader) throw std::runtime_error("can't load static pixel shader \"" + name + '"');
    return {shader, std::make_unique<CStaticShaderConstants>(shader)};
}

IShaderConstants* CHDRRender::constants(uint32_t step) const {
    return step < stepCount ? steps_[step].constants.get() : nullptr;
}

void CHDRRender::createTargets(const D3DSURFACE_DESC& view) {
    size_ = {view.Width, view.Height};
    // A view of 1366 x 768 gives 341 x 192; the lower bound of 1 keeps tiny views from getting a
    // size of 0.
    quarter_ = {std::max(view.Width / 4, 1u), std::max(view.Height / 4, 1u)};
    scene_.create(core_, {"hdrrender", 196}, view, format_, hasMipmaps_);
    const auto createSmall = [&](unsigned line, D3DFORMAT format) {
        return createTargetTexture(core_, {"hdrrender", line}, quarter_.width, quarter_.height, format);
    };
    // The last step before the composite draws into `bloom_`, so one scratch texture is needed per
    // blur.
    if (steps_[blurX].shader || steps_[blurY].shader) scratch_[0] = createSmall(211, format_);
    if (steps_[blurX].shader && steps_[blurY].shader) scratch_[1] = createSmall(213, format_);
    // Has 8 bits a channel even for a float scene, so values above 1 are cut off here.
    bloom_ = createSmall(214, D3DFMT_X8R8G8B8);
}

void CHDRRender::releaseTargets() {
    scene_.reset();
    scratch_ = {};
    bloom_.reset();
}

void CHDRRender::begin() {
    if (const ComPtr<IDirect3DSurface9> surface = scene_.surface()) core_.device()->SetRenderTarget(0, surface.get());
}

void CHDRRender::drawStep(StepNumber number, IDirect3DTexture9& source, const CVector2& texel) {
    IDirect3DDevice9& device = *core_.device();
    const Step& step = steps_[number];
    const CVector4 constant = {texel.x, texel.y};
    device.SetPixelShader(step.shader->shader.get());
    device.SetPixelShaderConstantF(0, &constant.x, 1);
    step.constants->apply(device);
    device.SetTexture(0, &source);
    core_.quads().draw();
}

// Each step reads what the one before it drew. The last one leaves the light that spreads.
void CHDRRender::drawBloom() {
    IDirect3DDevice9& device = *core_.device();
    const CRenderTargetState target(device);
    device.SetDepthStencilSurface(nullptr);  // it is larger than these pictures

    std::array<StepNumber, composite> steps;
    size_t count = 0;
    for (const StepNumber step : {downsample, blurX, blurY})
        if (steps_[step].shader) steps[count++] = step;

    IDirect3DTexture9* source = scene_.texture.get();
    for (size_t i = 0; i < count; ++i) {
        // With both blurs the results go to scratch_[0], scratch_[1] and `bloom_`; with one blur,
        // to scratch_[0] and `bloom_`.
        IDirect3DTexture9* const result = i + 1 == count ? bloom_.get() : scratch_[i].get();
        if (!result) return;
        setTarget(device, *result);
        const bool readsBlocks = steps[i] == downsample && !hasMipmaps_;  // of 4 x 4 texels, by the first of them
        if (readsBlocks)
            core_.quads().fillScreenQuad({{quarter_.width, quarter_.height}, {size_.width, size_.height}, size_});
        else
            core_.quads().fillFullTargetQuad(quarter_, quarter_);
        // For a view 1920 wide, x is 1/1920 when the full-size scene is read by blocks, else
        // 1/480.
        const CVector2 texel = texelOf(readsBlocks ? size_ : quarter_);
        // A blur gets the size of a texel along its own axis, always in x.
        const float alongBlur = steps[i] == blurX ? texel.x : texel.y;
        drawStep(steps[i], *source, steps[i] == downsample ? texel : CVector2{alongBlur, 0});
        source = result;
    }
}

void CHDRRender::finish() {
    if (!scene_.texture || !bloom_) return;
    IDirect3DDevice9& device = *core_.device();
    // The steps sample the texture, so the drawn scene has to reach it first.
    scene_.resolve(device);
    const ScopedHdrStates states(core_.stateBlocks());
    drawBloom();
    // Filled after drawBloom, whose steps fill the same quad for themselves.
    core_.quads().fillDualTexturedQuad(size_, size_, quarter_);
    device.SetTexture(1, bloom_.get());
    drawStep(composite, *scene_.texture, {});
}

}  // namespace renderer
