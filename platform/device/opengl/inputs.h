#pragma once

#include "device/opengl/programs.h"
#include "device/opengl/resources.h"

#include <array>
#include <unordered_map>

namespace device::opengl {

// Where vertices come from: one vertex array object, told only what differs from the last draw.
class VertexInputs {
public:
    VertexInputs();
    ~VertexInputs();

    // Vertices that come with the draw take the place of stream 0.
    void setCallersVertices(const void* vertices, size_t size, UINT stride);
    // Connects what the program reads with the streams, or with the caller's vertices.
    void apply(const State& state, const Stage& vertexStage, bool callersVertices);
    void setIndices(const Buffer* buffer);
    // Only every `step`-th vertex counts, from `first` on. 1 and 0 are as usual.
    void setStep(UINT step, UINT first);

private:
    struct Attribute {
        BYTE type = D3DDECLTYPE_UNUSED;
        BYTE stream = 0;
        WORD offset = 0;
        bool operator==(const Attribute&) const = default;
    };
    struct Binding {
        Serial serial = 0;
        GLuint buffer = 0;
        UINT offset = 0;
        UINT stride = 0;
        bool operator==(const Binding&) const = default;
    };

    void setAttribute(GLuint location, const Attribute& attribute);

    GLuint name_ = 0;
    Binding callersVertices_{.serial = nextSerial()};
    std::array<Attribute, 16> attributes_;
    std::array<Binding, streamCount> streams_;   // as the draw reads them
    std::array<Binding, streamCount> bindings_;  // as OpenGL knows them
    uint16_t usedStreams_ = 0;
    Serial indices_ = 0;
};

// Textures and how they are read.
class SamplerInputs {
public:
    ~SamplerInputs();

    void applyTextures(State& state);
    void applySamplers(State& state);
    // Makes the lower levels of textures that were drawn to.
    void refreshLevels(const State& state);

private:
    using SamplerStates = std::array<DWORD, samplerStateCount>;
    struct Hash {
        size_t operator()(const SamplerStates& states) const;
    };

    static GLuint createSampler(const SamplerStates& states);

    std::array<Serial, samplerCount> textures_{};
    std::array<GLuint, samplerCount> bound_{};
    std::unordered_map<SamplerStates, GLuint, Hash> samplers_;  // an object for each way of reading that came up
};

}  // namespace device::opengl
