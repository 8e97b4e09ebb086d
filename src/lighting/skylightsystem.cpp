/*
 * Renders what a surface sees and boils each view down to one colour that the processor can read.
 * For each view, `evaluate` draws black occluders, then the sky where none of them stands, then
 * the lights on top; `sumView` shrinks the picture from 128 to 32 texels and then to one, with a
 * weight texture bound beside it. When all views are drawn, `readSum` fetches the five results,
 * and their sum is divided by the total of the weights. The passes share the device's states, the
 * depth and stencil surface and the set of targets, so their order within a view matters. The
 * targets are dropped and made again with the device, and there is nothing to measure with in
 * between.
 */
#include "lighting/skylightsystem.h"

#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "foundation/math.h"
#include "geomath/rotation.h"
#include "geomath/viewfrustum.h"
#include "textures/texelinfo.h"
#include "textures/textures.h"

#include <cstring>
#include <numbers>

namespace renderer {

namespace {

// The smaller edge has to divide the larger one, as `makeSumQuad` divides them as integers: 128 /
// 32 gives blocks of 4 by 4 texels.
constexpr uint32_t viewEdge = 128, blocksEdge = 32;  // texels

struct SkyVertex {
    CVector3 position;
    CVector2 texCoords;
};
// The buffer is filled by a plain copy and read as `D3DFVF_XYZ | D3DFVF_TEX1`: 12 bytes of
// position, then 8 of coordinates, with no padding.
static_assert(sizeof(SkyVertex) == 20);

// The box of the sky, seen from inside. Each face is a strip.
// clang-format off
constexpr SkyVertex skyBox[CSkyLightSystem::skyFaceCount][4] = {
    {{{-1,  1, -1}, {1, 0}}, {{ 1,  1, -1}, {0, 0}}, {{-1, -1, -1}, {1, 1}}, {{ 1, -1, -1}, {0, 1}}},  // -z
    {{{-1,  1,  1}, {0, 0}}, {{ 1,  1,  1}, {1, 0}}, {{-1, -1,  1}, {0, 1}}, {{ 1, -1,  1}, {1, 1}}},  // +z
    {{{-1,  1, -1}, {0, 0}}, {{-1,  1,  1}, {1, 0}}, {{-1, -1, -1}, {0, 1}}, {{-1, -1,  1}, {1, 1}}},  // -x
    {{{ 1,  1, -1}, {1, 0}}, {{ 1,  1,  1}, {0, 0}}, {{ 1, -1, -1}, {1, 1}}, {{ 1, -1,  1}, {0, 1}}},  // +x
    {{{-1,  1, -1}, {0, 0}}, {{ 1,  1, -1}, {1, 0}}, {{-1,  1,  1}, {0, 1}}, {{ 1,  1,  1}, {1, 1}}},  // up
    {{{-1, -1, -1}, {0, 0}}, {{ 1, -1, -1}, {1, 0}}, {{-1, -1,  1}, {0, 1}}, {{ 1, -1,  1}, {1, 1}}},  // down
};
// clang-format on

// A vertex in pixels of the target.
struct SumVertex {
    // Already in pixels, so no vertex shader runs on them; with an `rhw` of 1 the coordinates are
    // interpolated without perspective.
    float x, y, z, rhw;
    CVector2 texCoords;
};
static_assert(sizeof(SumVertex) == 24);

// A strip over a whole target. Each pixel reads at the first texel of the block that it sums.
std::array<SumVertex, 4> makeSumQuad(uint32_t target, uint32_t source) {
    // Direct3D 9 has the centres of pixels at whole numbers, so a strip from -0.5 to 31.5 covers
    // 32 pixels exactly. With a source of 128, a block has 4 texels: pixel 0 reads at 0.5 / 128
    // and pixel 1 at 4.5 / 128, the centres of texels 0 and 4. For a target of 1 and a source of
    // 32, the only pixel reads at 0.5 / 32.
    const float end = static_cast<float>(target) - 0.5f, blockEdge = static_cast<float>(source / target);
    const auto corner = [&](float x, float y) -> SumVertex {
        const auto texel = [&](float pixel) { return (pixel * blockEdge + 0.5f) / static_cast<float>(source); };
        return {x, y, 1, 1, {texel(x), texel(y)}};
    };
    return {corner(-0.5f, -0.5f), corner(end, -0.5f), corner(-0.5f, end), corner(end, end)};
}

// How the views are turned against the first one, which looks along the normal.
constexpr float half = std::numbers::sqrt2_v<float> / 2;
// `half` is both the sine and the cosine of 45 degrees, so each of the last four is a quarter
// turn, two about y and two about x. With views 90 degrees wide, they join the first one without
// gaps, like the sides of a cube; the side behind the surface is left out. The order has to match
// that of the weight textures.
constexpr CQuat viewTurns[] = {
    {0, 0, 0, 1}, {0, -half, 0, half}, {0, half, 0, half}, {-half, 0, 0, half}, {half, 0, 0, half}};

// Reads texels as they are, for one scope.
class ScopedPointSampler {
public:
    ScopedPointSampler(RendererDevice& device, DWORD sampler) : device_(device), sampler_(sampler) {
        for (const auto& [state, value] : states) device_.device()->SetSamplerState(sampler_, state, value);
    }
    ~ScopedPointSampler() {
        // Goes back to the defaults and not to what was set before, so a scope within another one
        // on the same sampler would end the outer one's settings too.
        for (const auto& [state, value] : states)
            device_.device()->SetSamplerState(sampler_, state, getDefaultSamplerState(device_, state));
    }
    // The destructor of a copy would reset the sampler while the first object still counts on it.
    ScopedPointSampler(const ScopedPointSampler&) = delete;
    ScopedPointSampler& operator=(const ScopedPointSampler&) = delete;

private:
    static constexpr std::pair<D3DSAMPLERSTATETYPE, DWORD> states[] = {{D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP},
                                                                       {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                                                                       {D3DSAMP_MINFILTER, D3DTEXF_POINT},
                                                                       {D3DSAMP_MAGFILTER, D3DTEXF_POINT}};

    RendererDevice& device_;
    DWORD sampler_;
};

std::shared_ptr<const CStaticPixelShader> loadShader(Shaders& shaders, const std::string& name) {
    auto shader = shaders.staticShaders().createPixelShader(name);
    if (!shader) throw std::runtime_error("can't load static pixel shader \"" + name + '"');
    return shader;
}

ComPtr<IDirect3DBaseTexture9> loadWeights(CTextureManager& textures, const std::string& name) {
    const TexturePtr texture = textures.getProceduralTexture(name);
    ComPtr<IDirect3DBaseTexture9> weights;
    // Both a missing texture and one without a Direct3D texture leave this null, so a single test
    // below catches them.
    if (texture) weights = texture->getBaseTexture();
    if (!weights) throw std::runtime_error("can't load procedural texture \"" + name + '"');
    return weights;
}

void check(HRESULT result, const char* what) {
    if (FAILED(result)) throw std::runtime_error(std::string("can't measure the light of the sky: no ") + what);
}

}  // namespace

// Members are set up in the order of their declaration: `core_` is there before `createTargets`
// uses it, and `registration_` comes last, when there are targets to discard. It is also the first
// to be destroyed.
CSkyLightSystem::CSkyLightSystem(Shaders& shaders, Textures& textures)
    : core_(shaders.core()),
      sumBlocks_(loadShader(shaders, "SkylightP1")),
      sumAll_(loadShader(shaders, "SkylightP2")),
      targets_(createTargets()),
      registration_(core_, this) {
    for (uint32_t view = 0; view < viewCount; ++view) {
        // Views count from 0 but the names from 1: view 0 takes "skydome1", view 4 takes
        // "skydome5".
        weights_[view] = loadWeights(textures.manager(), "skydome" + std::to_string(view + 1));
        totalWeight_ += sumTextureFirstChannel(weights_[view].get());
    }
    // `evaluate` divides by this sum. Written this way round, the test also refuses NaN.
    if (!(totalWeight_ > 0)) throw std::runtime_error("the weights of the sky's light add up to nothing");
    writeVertices();
}

void CSkyLightSystem::writeVertices() {
    // Both strips share one buffer: vertices 0 to 3 fill the blocks, 4 to 7 the single texel.
    // `sumView` relies on these offsets.
    const std::array<SumVertex, 4> quads[] = {makeSumQuad(blocksEdge, viewEdge), makeSumQuad(1, blocksEdge)};
    const auto create = [&](const void* vertices, uint32_t size) {
        auto buffer = core_.vertexBuffers().createStaticOrThrow(size, false);
        void* const data = buffer->lock();
        if (!data) throw BufferError("can't write the box of the sky");
        std::memcpy(data, vertices, size);
        buffer->unlock();
        return buffer;
    };
    skyVertices_ = create(skyBox, sizeof(skyBox));
    sumVertices_ = create(quads, sizeof(quads));
}

CSkyLightSystem::TargetTexture CSkyLightSystem::createTarget(unsigned line, uint32_t edge, D3DFORMAT format) const {
    TargetTexture target;
    // Render targets have to be in the default pool, and what is there must be released before the
    // device can be reset. That is why `discard` empties `targets_`.
    const TextureForm form = {edge, edge, format, D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT};
    check(core_.createTexture(RendererDevice::Recovery::retry, {"skylightsystem", line}, form, target.texture),
          "target");
    check(target.texture->GetSurfaceLevel(0, target.surface.put()), "target");
    return target;
}

// Builds the whole set in a local value. If one step throws, the pieces made so far are released
// and `targets_` stays as it was, so it is either complete or empty.
CSkyLightSystem::Targets CSkyLightSystem::createTargets() const {
    constexpr auto retry = RendererDevice::Recovery::retry;
    IDirect3DDevice9& device = *core_.device();
    Targets targets;
    targets.view = createTarget(91, viewEdge, D3DFMT_A16B16G16R16F);
    targets.blocks = createTarget(92, blocksEdge, D3DFMT_A32B32G32R32F);
    check(core_.createWithRecovery(retry, {"skylightsystem", 93},
                                   [&] {
                                       // The TRUE lets the device forget the contents once another
                                       // depth surface is set. This does no harm, as each view
                                       // clears depth and stencil before it draws.
                                       return device.CreateDepthStencilSurface(viewEdge, viewEdge, D3DFMT_D24S8,
                                                                               D3DMULTISAMPLE_NONE, 0, TRUE,
                                                                               targets.depth.put(), nullptr);
                                   }),
          "depth surface");
    for (ComPtr<IDirect3DSurface9>& sum : targets.sums)
        check(core_.createWithRecovery(retry, {"skylightsystem", 96},
                                       [&] {
                                           // Here the TRUE makes the surface lockable, which
                                           // `readSum` needs to read it without a copy in system
                                           // memory.
                                           return device.CreateRenderTarget(1, 1, D3DFMT_A32B32G32R32F,
                                                                            D3DMULTISAMPLE_NONE, 0, TRUE, sum.put(),
                                                                            nullptr);
                                       }),
              "target");
    return targets;
}

bool CSkyLightSystem::hasTexture() const {
    return std::ranges::any_of(textures_, [](const TextureSourcePtr& texture) { return texture != nullptr; });
}

ColorRGB CSkyLightSystem::evaluate(const CVector3& position, const CVector3& normal,
                                   std::span<const CDrawnMesh* const> occluders,
                                   std::span<const IDisplayedLight* const> lights) {
    std::vector<const IDisplayedLight*> visible;
    std::ranges::copy_if(lights, std::back_inserter(visible),
                         [&](const IDisplayedLight* light) { return light->isInFront(position, normal); });
    // Comes before the test for a lost device: where nothing can shine, the answer is black even
    // without targets.
    if (!hasTexture() && visible.empty()) return {};
    // The depth surface stands for the whole set, which is assigned and emptied as one.
    if (!targets_.depth) throw std::runtime_error("can't measure the light of the sky: the device is lost");
    for (const TextureSourcePtr& texture : textures_)
        if (texture) texture->prepare(TextureKind::flat);

    IDirect3DDevice9& device = *core_.device();
    const CRenderTargetState target(device);
    // These hold for all views and passes, so the sky's textures are read without filtering too,
    // and clamped at the edges of their faces.
    const ScopedPointSampler colors(core_, 0), weights(core_, 1);
    for (uint32_t i = 0; i < viewCount; ++i) {
        const View view = lookAround(position, normal, i);
        device.SetRenderTarget(0, targets_.view.surface.get());
        device.SetDepthStencilSurface(targets_.depth.get());
        // The stencil starts at 1, which means open sky; occluders set it to 0. What nothing
        // covers later stays black.
        device.Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0, 1, 1);
        drawOccluders(view, occluders);
        if (hasTexture()) drawSky(view);
        drawLights(view, visible);
        sumView(i);
    }
    ColorRGB sum;
    // Locking a result waits until the device has drawn it. Reading after the loop lets all five
    // views queue up first, instead of stopping after each one.
    for (uint32_t i = 0; i < viewCount; ++i) sum += readSum(i);
    check(device.TestCooperativeLevel(), "device");  // a lost one pretends that all went well
    return sum / totalWeight_;
}

CSkyLightSystem::View CSkyLightSystem::lookAround(const CVector3& position, const CVector3& normal,
                                                  uint32_t view) const {
    // Whatever is nearer than `near` or beyond `far` is cut off and blocks no light. A smaller
    // `near` would cost depth precision: at a distance of 10, a step of the 24 bit depth is
    // already about 10 * 10 / 0.001 / 2^24, or 0.006.
    constexpr float near = 0.001f, far = 1000;
    const auto [right, up] = buildOrthonormalBasis(normal);
    const CMatrix3 turn = transformVectors3(transposeMatrix3({{right, up, normal}}), quatToMatrix3(viewTurns[view]));
    // The translation is the turned position, negated, so that the point itself lands at the
    // origin of the view.
    const CMatrix camera = matrixFromRotationTranslation(turn, -transformDirection(position, turn));
    const CMatrix4 projection = setPerspectiveFov(std::numbers::pi_v<float> / 2, 1, near, far);

    const float sine = std::sin(rotation_), cosine = std::cos(rotation_);
    const CMatrix3 skyTurn = {{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}}};
    // Without a translation the box stays centred on the eye wherever the point is, so only
    // directions count for the sky.
    const CMatrix sky = matrixFromRotationTranslation(transformVectors3(skyTurn, turn), {});
    return {multiplyMatrix4(expandAffineMatrix(sky), projection),
            multiplyMatrix4(expandAffineMatrix(camera), projection),
            buildFrustumPlanes(setupViewFrustum(camera, projection))};
}

// They clear the stencil where they stand, so that the sky stays away.
void CSkyLightSystem::drawOccluders(const View& view, std::span<const CDrawnMesh* const> occluders) const {
    IDirect3DDevice9& device = *core_.device();
    // Faces block light from both sides, whichever way their corners go round.
    const ScopedRenderState culling(device, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW);
    const ScopedRenderState stencil(device, D3DRS_STENCILENABLE, TRUE, FALSE);
    const ScopedRenderState marking(device, D3DRS_STENCILPASS, D3DSTENCILOP_ZERO, D3DSTENCILOP_KEEP);
    constexpr CVector4 black = {0, 0, 0, 1};
    device.SetPixelShader(core_.internals().simpleColor());
    device.SetPixelShaderConstantF(0, &black.x, 1);
    for (const CDrawnMesh* mesh : occluders) mesh->draw(view.planes, view.viewProjection);
}

void CSkyLightSystem::drawSky(const View& view) const {
    IDirect3DDevice9& device = *core_.device();
    const ScopedRenderState culling(device, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW);
    // The box is only 1 away from the eye. If it took part in the depth test, it would hide the
    // lights behind that distance, which are drawn after it; switching the test off also stops
    // depth writes.
    const ScopedRenderState depth(device, D3DRS_ZENABLE, FALSE, TRUE);
    const ScopedRenderState stencil(device, D3DRS_STENCILENABLE, TRUE, FALSE);
    const ScopedRenderState open(device, D3DRS_STENCILFUNC, D3DCMP_EQUAL, D3DCMP_ALWAYS);
    const ScopedRenderState reference(device, D3DRS_STENCILREF, 1, 0);
    // A scale of 1 / 256 gives a factor of 1. The default scale of 1 gives 256, which the floating
    // point target can hold where one of 8 bits would clip.
    const float brightness = 256 * scale_;
    const CVector4 color = {brightness, brightness, brightness, 1};
    device.SetFVF(D3DFVF_XYZ | D3DFVF_TEX1);
    device.SetStreamSource(0, skyVertices_->get(), 0, sizeof(SkyVertex));
    device.SetVertexShader(core_.internals().simpleTransformTexture());
    setVertexShaderMatrix(device, view.skyProjection);
    device.SetPixelShader(core_.internals().textureFpColorModulate());
    device.SetPixelShaderConstantF(0, &color.x, 1);
    for (uint32_t face = 0; face < skyFaceCount; ++face) {
        // A face without a texture leaves its part of the view black.
        if (!textures_[face]) continue;
        device.SetTexture(0, textures_[face]->getD3DTexture(TextureKind::flat));
        device.DrawPrimitive(D3DPT_TRIANGLESTRIP, 4 * face, 2);
    }
}

void CSkyLightSystem::drawLights(const View& view, std::span<const IDisplayedLight* const> lights) const {
    IDirect3DDevice9& device = *core_.device();
    // Depth is still tested, so occluders hide the lights behind them, but it isn't written:
    // lights don't hide each other and their order doesn't matter.
    const ScopedRenderState depth(device, D3DRS_ZWRITEENABLE, FALSE, TRUE);
    const ScopedRenderState adding(device, D3DRS_ALPHABLENDENABLE, TRUE, FALSE);
    for (const IDisplayedLight* light : lights) light->draw(view.planes, view.viewProjection);
}

void CSkyLightSystem::sumView(uint32_t view) const {
    IDirect3DDevice9& device = *core_.device();
    const ScopedRenderState culling(device, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW);
    const ScopedRenderState depth(device, D3DRS_ZENABLE, FALSE, TRUE);
    device.SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX1);
    device.SetStreamSource(0, sumVertices_->get(), 0, sizeof(SumVertex));
    device.SetVertexShader(nullptr);
    device.SetTexture(1, weights_[view].get());
    const auto sum = [&](const CStaticPixelShader& shader, IDirect3DTexture9* source, uint32_t sourceEdge,
                         IDirect3DSurface9* target, uint32_t firstVertex) {
        const float texel = 1 / static_cast<float>(sourceEdge);
        const CVector4 step = {texel, texel};
        // Setting a target also resets the viewport to its full size, so none is set here. It
        // comes before the source is bound, as the second pass reads the blocks that the first one
        // had as its target.
        device.SetRenderTarget(0, target);
        device.SetPixelShader(shader.shader.get());
        device.SetPixelShaderConstantF(0, &step.x, 1);
        device.SetTexture(0, source);
        device.DrawPrimitive(D3DPT_TRIANGLESTRIP, firstVertex, 2);
    };
    sum(*sumBlocks_, targets_.view.texture.get(), viewEdge, targets_.blocks.surface.get(), 0);
    sum(*sumAll_, targets_.blocks.texture.get(), blocksEdge, targets_.sums[view].get(), 4);
    device.SetTexture(0, nullptr);  // the next view draws into it
}

ColorRGB CSkyLightSystem::readSum(uint32_t view) const {
    D3DLOCKED_RECT locked;
    check(targets_.sums[view]->LockRect(&locked, nullptr, D3DLOCK_READONLY), "result");
    const auto* const sum = static_cast<const float*>(locked.pBits);
    // The surface has one texel of four floats; the last one, alpha, isn't used.
    const ColorRGB color = {sum[0], sum[1], sum[2]};
    targets_.sums[view]->UnlockRect();
    return color;
}

}  // namespace renderer
