#include "device/opengl/settings.h"

#include "image/pixelformat.h"

#include <bit>

namespace device::opengl {

namespace {

// Direct3D numbers these from 1 on; 0 stands for whatever is no valid number.
constexpr GLenum comparisons[] = {GL_ALWAYS,  GL_NEVER,    GL_LESS,   GL_EQUAL, GL_LEQUAL,
                                  GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
constexpr GLenum stencilOperations[] = {GL_KEEP, GL_KEEP,   GL_ZERO,      GL_REPLACE,  GL_INCR,
                                        GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
constexpr GLenum blendOperations[] = {GL_FUNC_ADD, GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT,
                                      GL_MIN,      GL_MAX};
constexpr GLenum blendFactors[] = {GL_ONE,
                                   GL_ZERO,
                                   GL_ONE,
                                   GL_SRC_COLOR,
                                   GL_ONE_MINUS_SRC_COLOR,
                                   GL_SRC_ALPHA,
                                   GL_ONE_MINUS_SRC_ALPHA,
                                   GL_DST_ALPHA,
                                   GL_ONE_MINUS_DST_ALPHA,
                                   GL_DST_COLOR,
                                   GL_ONE_MINUS_DST_COLOR,
                                   GL_SRC_ALPHA_SATURATE,
                                   GL_ONE,
                                   GL_ONE,
                                   GL_CONSTANT_COLOR,
                                   GL_ONE_MINUS_CONSTANT_COLOR};
constexpr GLenum polygonModes[] = {GL_FILL, GL_POINT, GL_LINE, GL_FILL};

template <size_t count>
GLenum look(const GLenum (&table)[count], DWORD value) {
    return table[value < count ? value : 0];
}

float asFloat(DWORD bits) {
    return std::bit_cast<float>(bits);
}

constexpr D3DRENDERSTATETYPE frontStates[4] = {D3DRS_STENCILFUNC, D3DRS_STENCILFAIL, D3DRS_STENCILZFAIL,
                                               D3DRS_STENCILPASS};
constexpr D3DRENDERSTATETYPE backStates[4] = {D3DRS_CCW_STENCILFUNC, D3DRS_CCW_STENCILFAIL, D3DRS_CCW_STENCILZFAIL,
                                              D3DRS_CCW_STENCILPASS};

}  // namespace

Settings::Settings() {
    // Rows then count from the top and pixels lie where Direct3D has them, together with the end of each vertex shader.
    gl::ClipControl(GL_LOWER_LEFT, GL_ZERO_TO_ONE);
    gl::FrontFace(GL_CCW);
    gl::PointParameteri(GL_POINT_SPRITE_COORD_ORIGIN, GL_LOWER_LEFT);
    // What lies behind the edge of a cube's face is the next face, whatever the address mode.
    gl::Enable(GL_TEXTURE_CUBE_MAP_SEAMLESS);
}

void Settings::apply(const State& state, uint32_t changes) {
    constexpr struct {
        uint32_t changes;
        void (Settings::*apply)(const State&);
    } steps[] = {
        {Change::blending, &Settings::applyBlending},
        {Change::colorMask, &Settings::applyColorMask},
        {Change::depthTest, &Settings::applyDepthTest},
        {Change::stencilTest, &Settings::applyStencilTest},
        {Change::rasterizing, &Settings::applyRasterizing},
        {Change::scissoring, &Settings::applyScissoring},
        {Change::viewport | Change::declaration, &Settings::applyViewport},
    };
    for (const auto& step : steps) {
        if (changes & step.changes) (this->*step.apply)(state);
    }
}

void Settings::enable(Told<bool>& told, GLenum capability, bool on) {
    if (told.differs(on)) on ? gl::Enable(capability) : gl::Disable(capability);
}

void Settings::applyBlending(const State& state) {
    const auto& render = state.render;
    enable(blending_, GL_BLEND, render[D3DRS_ALPHABLENDENABLE]);
    if (!render[D3DRS_ALPHABLENDENABLE]) return;
    const bool separate = render[D3DRS_SEPARATEALPHABLENDENABLE];
    const BlendFunction function{
        look(blendOperations, render[D3DRS_BLENDOP]),
        look(blendOperations, render[separate ? D3DRS_BLENDOPALPHA : D3DRS_BLENDOP]),
        look(blendFactors, render[D3DRS_SRCBLEND]),
        look(blendFactors, render[D3DRS_DESTBLEND]),
        look(blendFactors, render[separate ? D3DRS_SRCBLENDALPHA : D3DRS_SRCBLEND]),
        look(blendFactors, render[separate ? D3DRS_DESTBLENDALPHA : D3DRS_DESTBLEND]),
    };
    if (blendFunction_.differs(function)) {
        gl::BlendEquationSeparate(function.colorOperation, function.alphaOperation);
        gl::BlendFuncSeparate(function.sourceColor, function.destinationColor, function.sourceAlpha,
                              function.destinationAlpha);
    }
    const D3DCOLOR color = render[D3DRS_BLENDFACTOR];
    if (blendColor_.differs(color)) {
        const auto channel = [&](int shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
        gl::BlendColor(channel(16), channel(8), channel(0), channel(24));
    }
}

void Settings::setColorMask(DWORD channels) {
    if (!colorMask_.differs(channels & 15)) return;
    gl::ColorMask(channels & 1, channels >> 1 & 1, channels >> 2 & 1, channels >> 3 & 1);
}

void Settings::setPointSize(float size) {
    if (pointSize_.differs(size)) gl::PointSize(size > 0 ? size : 1);
}

void Settings::applyColorMask(const State& state) {
    // A target without alpha has one in OpenGL, which always stays 1.
    const bool hasAlpha = state.target->format().reads[3] != '1';
    setColorMask(state.render[D3DRS_COLORWRITEENABLE] & (hasAlpha ? 15 : 7));
}

void Settings::applyDepthTest(const State& state) {
    enable(depthTest_, GL_DEPTH_TEST, state.render[D3DRS_ZENABLE]);
    const bool write = state.render[D3DRS_ZWRITEENABLE];
    if (depthMask_.differs(write)) gl::DepthMask(write);
    const GLenum function = look(comparisons, state.render[D3DRS_ZFUNC]);
    if (depthFunction_.differs(function)) gl::DepthFunc(function);
}

void Settings::setStencilFace(Told<StencilFace>& told, GLenum side, const State& state,
                              const D3DRENDERSTATETYPE (&states)[4]) {
    const auto& render = state.render;
    const StencilFace face{look(comparisons, render[states[0]]),
                           look(stencilOperations, render[states[1]]),
                           look(stencilOperations, render[states[2]]),
                           look(stencilOperations, render[states[3]]),
                           static_cast<GLint>(render[D3DRS_STENCILREF] & 0xFF),
                           render[D3DRS_STENCILMASK]};
    if (!told.differs(face)) return;
    gl::StencilFuncSeparate(side, face.function, face.reference, face.mask);
    gl::StencilOpSeparate(side, face.fail, face.depthFail, face.pass);
}

void Settings::applyStencilTest(const State& state) {
    const bool on = state.render[D3DRS_STENCILENABLE];
    enable(stencilTest_, GL_STENCIL_TEST, on);
    const DWORD mask = state.render[D3DRS_STENCILWRITEMASK];
    if (!on) return;
    if (stencilMask_.differs(mask)) gl::StencilMask(mask);
    const bool twoSided = state.render[D3DRS_TWOSIDEDSTENCILMODE];
    setStencilFace(frontStencil_, GL_FRONT, state, frontStates);
    setStencilFace(backStencil_, GL_BACK, state, twoSided ? backStates : frontStates);
}

void Settings::applyRasterizing(const State& state) {
    const auto& render = state.render;
    const DWORD cull = render[D3DRS_CULLMODE];
    const bool culls = cull == D3DCULL_CW || cull == D3DCULL_CCW;
    enable(culling_, GL_CULL_FACE, culls);
    const GLenum culled = cull == D3DCULL_CW ? GL_FRONT : GL_BACK;  // what runs clockwise is the front
    if (culls && cullFace_.differs(culled)) gl::CullFace(culled);
    const GLenum mode = look(polygonModes, render[D3DRS_FILLMODE]);
    if (polygonMode_.differs(mode)) gl::PolygonMode(GL_FRONT_AND_BACK, mode);
    enable(multiSampling_, GL_MULTISAMPLE, render[D3DRS_MULTISAMPLEANTIALIAS]);
    enable(depthClamp_, GL_DEPTH_CLAMP, !render[D3DRS_CLIPPING]);
    setPointSize(asFloat(render[D3DRS_POINTSIZE]));

    const bool coarse = state.depthStencil && state.depthStencil->format().format == D3DFMT_D16;
    const Range bias{asFloat(render[D3DRS_SLOPESCALEDEPTHBIAS]),
                     asFloat(render[D3DRS_DEPTHBIAS]) * static_cast<float>(coarse ? 1 << 15 : 1 << 23)};
    const bool biased = bias != Range{0, 0};
    enable(offsetFill_, GL_POLYGON_OFFSET_FILL, biased);
    enable(offsetLine_, GL_POLYGON_OFFSET_LINE, biased);
    enable(offsetPoint_, GL_POLYGON_OFFSET_POINT, biased);
    if (biased && depthBias_.differs(bias)) gl::PolygonOffset(bias.from, bias.to);
}

void Settings::setScissor(const RECT& rect) {
    const Area area{rect.left, rect.top, std::max(rect.right - rect.left, 0), std::max(rect.bottom - rect.top, 0)};
    if (scissor_.differs(area)) gl::Scissor(area.x, area.y, area.width, area.height);
}

void Settings::applyScissoring(const State& state) {
    const bool on = state.render[D3DRS_SCISSORTESTENABLE];
    enable(scissorTest_, GL_SCISSOR_TEST, on);
    if (on) setScissor(state.scissor);
}

void Settings::applyViewport(const State& state) {
    const D3DVIEWPORT9& view = state.viewport;
    const Area area{static_cast<GLint>(view.X), static_cast<GLint>(view.Y), static_cast<GLsizei>(view.Width),
                    static_cast<GLsizei>(view.Height)};
    if (viewport_.differs(area)) gl::Viewport(area.x, area.y, area.width, area.height);
    // Vertices in pixels bring their final depth.
    const bool final = state.declaration && state.declaration->isTransformed();
    const Range depth = final ? Range{0, 1} : Range{view.MinZ, view.MaxZ};
    if (depthRange_.differs(depth)) gl::DepthRangef(depth.from, depth.to);
}

void Settings::open(const RECT& rect) {
    setColorMask(15);
    if (depthMask_.differs(true)) gl::DepthMask(GL_TRUE);
    if (stencilMask_.differs(0xFFFFFFFF)) gl::StencilMask(0xFFFFFFFF);
    enable(scissorTest_, GL_SCISSOR_TEST, true);
    setScissor(rect);
}

}  // namespace device::opengl
