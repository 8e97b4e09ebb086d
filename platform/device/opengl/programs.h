#pragma once

#include "device/opengl/context.h"
#include "device/opengl/functions.h"
#include "device/state.h"
#include "shader/glsl.h"

#include <deque>
#include <memory>
#include <unordered_map>

namespace device::opengl {

class Programs;

// One OpenGL program for one stage, in one variant.
struct Stage {
    GLuint name = 0;
    shader::GlslShader interface;  // its text is gone
};

// A Direct3D shader with all the variants that draws asked for so far.
class ShaderPrograms final : public DriverShader {
public:
    ShaderPrograms(Programs& owner, shader::Program program) : owner_(owner), program_(std::move(program)) {}
    ~ShaderPrograms() override;

    // Null for what cannot be translated. `more` are interpolators to write besides the shader's own.
    const Stage* vertexStage(uint32_t more);
    const Stage* pixelStage(const shader::PixelVariant& variant);
    // ps_1_x does not declare what kind of textures it reads.
    bool declaresSamplers() const { return shader::describe(program_.model).token >= 0xFFFF0200; }

private:
    struct Variant {
        uint32_t more;
        shader::PixelVariant pixel;
        Stage stage;
    };

    template <typename Translate>
    const Stage* find(const Variant& wanted, GLenum stage, Translate translate);

    Programs& owner_;
    shader::Program program_;
    std::deque<Variant> variants_;  // stays where it is as it grows
};

// Brings vertex and pixel programs together.
class Programs {
public:
    explicit Programs(Context& context);
    ~Programs();

    // Null for a program that OpenGL cannot run.
    std::unique_ptr<ShaderPrograms> create(const shader::Program& program);
    // Puts the state's shaders in force. False when there is nothing to draw with.
    bool use(const State& state);
    // The changes of the state after which that has to be done again.
    uint32_t dependencies() const { return shaders | alphaTest | (dependsOnTextures_ ? textures : nothing); }
    // Those in force; null before the first.
    const Stage* vertexStage() const { return vertex_; }
    const Stage* pixelStage() const { return pixel_; }

    Stage compile(GLenum stage, shader::GlslShader shader);
    void forget(const Stage& stage);

private:
    const Stage* passThrough(uint32_t read, const VertexDeclaration& declaration);

    Context& context_;
    std::unordered_map<uint64_t, GLuint> pipelines_;   // by the names of both programs
    std::unordered_map<uint64_t, Stage> passThrough_;  // by what is read and what is given
    std::unique_ptr<ShaderPrograms> plainColors_;      // in place of no pixel shader
    const Stage* vertex_ = nullptr;
    const Stage* pixel_ = nullptr;
    GLuint pipeline_ = 0;
    bool dependsOnTextures_ = false;
};

}  // namespace device::opengl
