#pragma once

#include "particles/particleshader.h"
#include "particles/particlesimulation.h"

namespace renderer {

// Which values of an emitter a shader reads, and where: found by their names once, then written for all particles.
class ShaderData {
public:
    // Where the constants of the view stand in the vertex shader's block, in floats; -1 for those that it lacks.
    struct ViewConstants {
        int32_t fullTransform = -1, eye = -1, forward = -1, right = -1, up = -1;
        uint8_t fullTransformRegisters = 0;
    };
    struct TextureBinding {
        uint8_t stage;
        uint32_t texture;  // of the emitter's list
    };

    static constexpr uint32_t verticesPerParticle = 4;

    // Throws ParticleError with the name that cannot be found or does not fit.
    ShaderData(const CPSysShader& shader, const ParticleSimulation& simulation, const CPSBTextureList& textures);

    const CPSysShader& shader() const { return shader_; }
    const ViewConstants& viewConstants() const { return viewConstants_; }
    std::span<const TextureBinding> textures() const { return textures_; }  // by stage

    // Four vertices for each particle, in the shader's layout.
    void writeVertices(const CParticlesStateBase& state, float* vertices) const;
    // The emitter's values, each block as large as the shader says.
    void writeConstants(std::span<const float> emitterValues, float* vertexBlock, float* pixelBlock) const;

private:
    enum class Source : uint8_t { value, corner, heading };
    struct Binding {
        uint16_t target;  // floats from the beginning of the vertex or block
        Source source;
        CPSysShader::Function function;
        uint8_t size;  // floats
        uint32_t index;
    };

    struct Range {
        uint32_t first, end;
    };

    Binding bindInput(const CPSysShader::Input& input) const;
    Binding bindConstant(const CPSysShader::Constant& constant) const;
    bool bindViewConstant(const CPSysShader::Constant& constant);
    template <typename ValueOf>
    void writeEach(Range particles, float* target, const ValueOf& valueOf) const;
    void writeInput(const Binding& binding, const CParticlesStateBase& state, Range particles, float* target) const;

    const CPSysShader& shader_;
    const ParticleSimulation& simulation_;
    ViewConstants viewConstants_;
    std::vector<TextureBinding> textures_;
    std::vector<Binding> inputs_, vertexConstants_, pixelConstants_;
};

}  // namespace renderer
