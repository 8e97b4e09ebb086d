#pragma once

#include "scene/viewtarget.h"
#include "shaders/shaders.h"

#include <array>

namespace renderer {

struct HdrSettings;

// Lets a view draw brighter colours than a display shows, or keep them apart from the finished picture, and then
// brings them to the screen: what is too bright spreads its light.
class CHDRRender {
public:
    // Throws std::runtime_error when a shader is missing. With `isFloat` the colours have no upper limit.
    CHDRRender(Shaders& shaders, const HdrSettings& settings, bool isFloat);

    // Of colours without an upper limit; ordinary targets do for others.
    std::optional<D3DFORMAT> floatFormat() const { return isFloat_ ? std::optional(format_) : std::nullopt; }
    // 0 downsample, 1 and 2 blur, 3 composite; null for a step that is left out.
    IShaderConstants* constants(uint32_t step) const;

    void createTargets(const D3DSURFACE_DESC& view);
    void releaseTargets();

    // The scene is drawn into a target of its own. The caller sets the view's target again, and lets it be finished.
    void begin();
    void finish();

private:
    enum StepNumber : uint32_t { downsample, blurX, blurY, composite, stepCount };
    struct Step {
        std::shared_ptr<const CStaticPixelShader> shader;
        std::unique_ptr<CStaticShaderConstants> constants;
    };

    Step createStep(const std::string& name) const;
    void drawBloom();
    void drawStep(StepNumber step, IDirect3DTexture9& source, const CVector2& texel);

    Shaders& shaders_;
    Core& core_;
    bool isFloat_;
    D3DFORMAT format_;
    bool hasMipmaps_;
    std::array<Step, stepCount> steps_;
    TextureSize size_, quarter_;
    ViewTarget scene_;
    std::array<ComPtr<IDirect3DTexture9>, 2> scratch_;  // between the steps, of a quarter of the size
    ComPtr<IDirect3DTexture9> bloom_;
};

}  // namespace renderer
