#pragma once

#include "device/opengl/functions.h"
#include "device/state.h"

#include <optional>

namespace device::opengl {

// What OpenGL is set to, apart from programs and what they read. It is asked for a change only where there is one.
class Settings {
public:
    Settings();  // with a new context

    // Puts the parts of the state in force that `changes` names.
    void apply(const State& state, uint32_t changes);

    // For clearing and copying: nothing holds back what is written, but for the rectangle. The next `apply` has to
    // visit `changedByOpening` again.
    void open(const RECT& rect);
    static constexpr uint32_t changedByOpening = colorMask | depthTest | stencilTest | scissoring;

    // The first window that a context draws to changes both.
    void forgetAreas() { scissor_ = {}, viewport_ = {}; }
    static constexpr uint32_t forgottenAreas = scissoring | viewport;

    void setColorMask(DWORD channels);  // as in D3DRS_COLORWRITEENABLE
    void setPointSize(float size);
    void setOwnPointSize(bool on) { enable(ownPointSize_, GL_PROGRAM_POINT_SIZE, on); }  // that of the vertex shader

private:
    // A value that OpenGL has been told; none at first.
    template <typename T>
    class Told {
    public:
        bool differs(const T& value) {
            if (value_ == value) return false;
            value_ = value;
            return true;
        }

    private:
        std::optional<T> value_;
    };

    struct BlendFunction {
        GLenum colorOperation, alphaOperation;
        GLenum sourceColor, destinationColor, sourceAlpha, destinationAlpha;
        bool operator==(const BlendFunction&) const = default;
    };
    struct StencilFace {
        GLenum function, fail, depthFail, pass;
        GLint reference;
        GLuint mask;
        bool operator==(const StencilFace&) const = default;
    };
    struct Area {
        GLint x, y;
        GLsizei width, height;
        bool operator==(const Area&) const = default;
    };
    struct Range {
        float from, to;
        bool operator==(const Range&) const = default;
    };

    void enable(Told<bool>& told, GLenum capability, bool on);
    void setScissor(const RECT& rect);
    void setStencilFace(Told<StencilFace>& told, GLenum side, const State& state,
                        const D3DRENDERSTATETYPE (&states)[4]);

    void applyBlending(const State& state);
    void applyColorMask(const State& state);
    void applyDepthTest(const State& state);
    void applyStencilTest(const State& state);
    void applyRasterizing(const State& state);
    void applyScissoring(const State& state);
    void applyViewport(const State& state);

    Told<bool> blending_, depthTest_, stencilTest_, scissorTest_, culling_, multiSampling_, depthClamp_;
    Told<bool> ownPointSize_, offsetFill_, offsetLine_, offsetPoint_;
    Told<BlendFunction> blendFunction_;
    Told<DWORD> blendColor_, colorMask_;
    Told<bool> depthMask_;
    Told<GLenum> depthFunction_, cullFace_, polygonMode_;
    Told<GLuint> stencilMask_;
    Told<StencilFace> frontStencil_, backStencil_;
    Told<Range> depthBias_, depthRange_;
    Told<float> pointSize_;
    Told<Area> scissor_, viewport_;
};

}  // namespace device::opengl
