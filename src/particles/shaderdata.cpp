/*
 * Joins a shader to the values that an emitter's program offers, and fills vertex and constant
 * buffers from them. The constructor looks up the shader's samplers, inputs and constants by name
 * and turns them into bindings of plain offsets; a name that is unknown or does not fit throws
 * there, so the writing methods check nothing. Those then run over the bindings for each state or
 * set of emitter values. The shader and the simulation are held by reference and must outlive this
 * object.
 */
#include "particles/shaderdata.h"

#include "foundation/mathtables.h"
#include "foundation/text.h"

namespace renderer {
namespace {

using Function = CPSysShader::Function;

template <size_t size>
using Floats = std::array<float, size>;

// In the order of a particle's four vertices, which goes around the square.
constexpr float corners[][2] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};

std::string quoted(const std::string& name) {
    return "'" + name + "'";
}

// A sine needs one number.
void requireModifier(Function function, ParticleValueType type, const std::string& name) {
    if (function == Function::copy || type == ParticleValueType::number) return;
    // Numbers have returned above, so what is not a 2D-vector is reported as a 3D one.
    const char* const kind = type == ParticleValueType::vector2 ? "2D-vector " : "3D-vector ";
    throw ParticleError("invalid modifier on " + std::string(kind) + quoted(name) + " particle parameter");
}

}  // namespace

ShaderData::ShaderData(const CPSysShader& shader, const ParticleSimulation& simulation, const CPSBTextureList& textures)
    : shader_(shader), simulation_(simulation) {
    for (const auto& [name, stage] : shader.samplers()) {
        // Sampler names are widened first, as the list keeps wide ones. What is stored is the
        // position in the list, so the binding holds only while the list keeps its order.
        const auto found = std::ranges::find(textures.entries, latin1ToWide(name), &CPSBTextureList::Entry::name);
        if (found == textures.entries.end()) throw ParticleError("no particle system texture \"" + name + "\" found");
        textures_.push_back({stage, static_cast<uint32_t>(found - textures.entries.begin())});
    }
    // The samplers need not come in the order of their stages, but textures() promises it.
    std::ranges::sort(textures_, {}, &TextureBinding::stage);

    for (const CPSysShader::Input& input : shader.inputs()) inputs_.push_back(bindInput(input));
    for (const CPSysShader::Constant& constant : shader.vertexConstants().constants) {
        // The view's names go first, so an emitter parameter called CameraPos is not reached from
        // a vertex shader.
        if (!bindViewConstant(constant)) vertexConstants_.push_back(bindConstant(constant));
    }
    // Pixel shaders get no constants of the view: such a name is looked for among the emitter's
    // parameters like any other.
    for (const CPSysShader::Constant& constant : shader.pixelConstants().constants) {
        pixelConstants_.push_back(bindConstant(constant));
    }
}

ShaderData::Binding ShaderData::bindInput(const CPSysShader::Input& input) const {
    const ParticleProgram& program = simulation_.program();
    Binding binding{input.offset, Source::value, input.function, 0, 0};
    // The particle's own parameters go first, so one that is named Corner hides the built-in
    // input.
    if (const int32_t number = program.particleParameters().entries.find(input.name); number >= 0) {
        const auto& [type, index] = program.particleParameters().entries[number];
        requireModifier(input.function, type, input.name);
        binding.size = static_cast<uint8_t>(componentCount(type));
        // The table counts from the first parameter, while the values of a particle begin with
        // others, such as its lifetime and lighting.
        binding.index = program.firstParameter() + index;
    } else {
        if (input.name == "Corner") {
            binding.source = Source::corner;
            binding.size = 2;
        } else if (input.name == "Lighting") {
            // The source stays a value: lighting is read from numbers 1 to 3 of the particle,
            // behind the lifetime at 0.
            binding.size = 3;
            binding.index = 1;
        } else if (input.name == simulation_.headingName()) {
            binding.source = Source::heading;
            binding.size = 3;
        } else {
            throw ParticleError("no particle parameter " + quoted(input.name) + " found");
        }
        // The built-in inputs have two or three components, and a sine or cosine takes one.
        if (input.function != Function::copy)
            throw ParticleError("invalid modifier on " + quoted(input.name) + " particle parameter");
    }
    // This holds for sines and cosines too, as they make one number of one number.
    if (binding.size != input.size)
        throw ParticleError("size of particle parameter " + quoted(input.name) + " doesn't match");
    return binding;
}

ShaderData::Binding ShaderData::bindConstant(const CPSysShader::Constant& constant) const {
    // A parameter has at most three components and so fits one register; arrays and matrices are
    // refused.
    if (constant.registerCount != 1) throw ParticleError("invalid size of effect parameter " + quoted(constant.name));
    const ParameterTable& table = simulation_.program().emitterParameters();
    const int32_t number = table.entries.find(constant.name);
    if (number < 0) throw ParticleError("no effect parameter " + quoted(constant.name) + " found");
    const auto& [type, index] = table.entries[number];
    requireModifier(constant.function, type, constant.name);
    return {constant.offset, Source::value, constant.function, static_cast<uint8_t>(componentCount(type)), index};
}

// False for a constant of the emitter.
bool ShaderData::bindViewConstant(const CPSysShader::Constant& constant) {
    // Each row refers to the member that it fills, so finding the name also finds where the offset
    // goes.
    const struct {
        const char* name;
        int32_t& offset;
        uint8_t mostRegisters;
    } known[] = {
        {"FullTransform", viewConstants_.fullTransform, 4},
        {"CameraPos", viewConstants_.eye, 1},
        {"DirVector", viewConstants_.forward, 1},
        {"RightVector", viewConstants_.right, 1},
        {"UpVector", viewConstants_.up, 1},
    };
    for (const auto& [name, offset, mostRegisters] : known) {
        if (constant.name != name) continue;
        // Offsets start at -1, so one that is set already means that the name has come before.
        if (offset >= 0) throw ParticleError(constant.name + " is referenced multiple times in vertex shader");
        // Fewer registers are allowed: a shader may use only three of the transform's four, and
        // the number is kept below for whoever writes it.
        if (constant.registerCount > mostRegisters)
            throw ParticleError("invalid size of " + constant.name + " in vertex shader");
        offset = constant.offset;
        // Comparing addresses tells the row of the matrix from the others, whose register count is
        // not kept.
        if (&offset == &viewConstants_.fullTransform) viewConstants_.fullTransformRegisters = constant.registerCount;
        return true;
    }
    return false;
}

void ShaderData::writeVertices(const CParticlesStateBase& state, float* vertices) const {
    constexpr uint32_t blockSize = 64;  // particles whose vertices stay in the processor's nearest cache
    // In floats: with vertices of 32 bytes, 4 * 32 / 4 = 32 for each particle.
    const size_t particleSize = verticesPerParticle * shader_.vertexSize() / sizeof(float);
    // 150 particles make the blocks 0 to 64, 64 to 128 and 128 to 150. Within a block one input
    // after the other is written, so the same vertices are visited once for each binding.
    for (uint32_t first = 0; first < state.count(); first += blockSize) {
        const Range particles = {first, std::min(first + blockSize, state.count())};
        float* const block = vertices + first * particleSize;
        // The position stands at the beginning of each vertex, without a binding, and is in the
        // world even where the emitter keeps its particles in its own space.
        writeEach(particles, block, [&](uint32_t i) { return std::bit_cast<Floats<3>>(state.worldPosition(i)); });
        for (const Binding& binding : inputs_) writeInput(binding, state, particles, block + binding.target);
    }
}

// All corners of a particle have the same value.
template <typename ValueOf>
void ShaderData::writeEach(Range particles, float* target, const ValueOf& valueOf) const {
    const size_t stride = shader_.vertexSize() / sizeof(float);
    // The numbers count from the state's first particle, but target already points to the first
    // one of the range.
    for (uint32_t i = particles.first; i < particles.end; ++i) {
        const auto value = valueOf(i);
        for (uint32_t corner = 0; corner < verticesPerParticle; ++corner)
            std::ranges::copy(value, target + corner * stride);
        target += verticesPerParticle * stride;
    }
}

// One value of some particles.
void ShaderData::writeInput(const Binding& binding, const CParticlesStateBase& state, Range particles,
                            float* target) const {
    const auto valueAt = [&](uint32_t particle) { return state.valuesOf(particle) + binding.index; };
    // The argument carries only its size, which makes the length of the copy known at compile
    // time.
    const auto copy = [&]<size_t size>(Floats<size>) {
        writeEach(particles, target, [&](uint32_t i) {
            Floats<size> value;
            std::copy_n(valueAt(i), size, value.begin());
            return value;
        });
    };
    // The one input that differs between the vertices of a particle, so writeEach cannot serve it.
    if (binding.source == Source::corner) {
        const size_t stride = shader_.vertexSize() / sizeof(float);
        for (uint32_t i = particles.first; i < particles.end; ++i) {
            for (size_t corner = 0; corner < verticesPerParticle; ++corner)
                std::ranges::copy(corners[corner], target + corner * stride);
            target += verticesPerParticle * stride;
        }
    } else if (binding.source == Source::heading) {
        writeEach(particles, target,
                  [&](uint32_t i) { return std::bit_cast<Floats<3>>(simulation_.heading(state, i)); });
    } else if (binding.function == Function::sine) {
        // Sines for particles come from a table, those for constants in writeConstants from the
        // standard library, so the two may differ slightly for the same angle.
        writeEach(particles, target, [&](uint32_t i) { return Floats<1>{sinCosFromTable(*valueAt(i)).sin}; });
    } else if (binding.function == Function::cosine) {
        writeEach(particles, target, [&](uint32_t i) { return Floats<1>{sinCosFromTable(*valueAt(i)).cos}; });
    } else {
        // Bindings have one to three floats, so the default is three.
        switch (binding.size) {
            case 1: copy(Floats<1>()); break;
            case 2: copy(Floats<2>()); break;
            default: copy(Floats<3>()); break;
        }
    }
}

// Touches only the floats that have a binding. Those of the view are left alone, and the caller
// finds their places in viewConstants().
void ShaderData::writeConstants(std::span<const float> emitterValues, float* vertexBlock, float* pixelBlock) const {
    const auto write = [&](const Binding& binding, float* block) {
        float* const target = block + binding.target;
        const auto source = emitterValues.subspan(binding.index, binding.size);
        switch (binding.function) {
            case Function::copy: std::ranges::copy(source, target); break;
            case Function::sine: *target = std::sin(source[0]); break;
            case Function::cosine: *target = std::cos(source[0]); break;
        }
    };
    for (const Binding& binding : vertexConstants_) write(binding, vertexBlock);
    for (const Binding& binding : pixelConstants_) write(binding, pixelBlock);
}

}  // namespace renderer
