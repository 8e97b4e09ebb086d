#include "device/opengl/inputs.h"

namespace device::opengl {

namespace {

struct AttributeType {
    GLint size;
    GLenum type;
    GLboolean normalized;
};

// By D3DDECLTYPE.
constexpr AttributeType attributeTypes[D3DDECLTYPE_UNUSED] = {
    {1, GL_FLOAT, GL_FALSE},
    {2, GL_FLOAT, GL_FALSE},
    {3, GL_FLOAT, GL_FALSE},
    {4, GL_FLOAT, GL_FALSE},
    {GL_BGRA, GL_UNSIGNED_BYTE, GL_TRUE},
    {4, GL_UNSIGNED_BYTE, GL_FALSE},
    {2, GL_SHORT, GL_FALSE},
    {4, GL_SHORT, GL_FALSE},
    {4, GL_UNSIGNED_BYTE, GL_TRUE},
    {2, GL_SHORT, GL_TRUE},
    {4, GL_SHORT, GL_TRUE},
    {2, GL_UNSIGNED_SHORT, GL_TRUE},
    {4, GL_UNSIGNED_SHORT, GL_TRUE},
    {4, GL_UNSIGNED_INT_2_10_10_10_REV, GL_FALSE},
    {4, GL_INT_2_10_10_10_REV, GL_TRUE},
    {2, GL_HALF_FLOAT, GL_FALSE},
    {4, GL_HALF_FLOAT, GL_FALSE},
};

const Buffer& bufferOf(const device::Buffer& buffer) {
    return static_cast<const Buffer&>(buffer.storage());
}

}  // namespace

VertexInputs::VertexInputs() {
    gl::CreateVertexArrays(1, &name_);
    gl::BindVertexArray(name_);
    gl::CreateBuffers(1, &callersVertices_);
}

VertexInputs::~VertexInputs() {
    gl::DeleteBuffers(1, &callersVertices_);
    gl::DeleteVertexArrays(1, &name_);
}

void VertexInputs::setAttribute(GLuint location, const Attribute& wanted) {
    Attribute& told = attributes_[location];
    if (told == wanted) return;
    if (wanted.type == D3DDECLTYPE_UNUSED) {
        gl::DisableVertexAttribArray(location);
    } else {
        const AttributeType& type = attributeTypes[wanted.type];
        if (told.type == D3DDECLTYPE_UNUSED) gl::EnableVertexAttribArray(location);
        gl::VertexAttribFormat(location, type.size, type.type, type.normalized, wanted.offset);
        gl::VertexAttribBinding(location, wanted.stream);
    }
    told = wanted;
}

void VertexInputs::bind(GLuint stream, GLuint name, const Binding& wanted) {
    if (bindings_[stream] == wanted) return;
    gl::BindVertexBuffer(stream, name, wanted.offset, static_cast<GLsizei>(wanted.stride));
    bindings_[stream] = wanted;
}

void VertexInputs::apply(const State& state, const Stage& vertexStage, bool callersVertices) {
    std::array<Attribute, 16> wanted;
    usedStreams_ = 0;
    for (const shader::VertexInput& input : vertexStage.interface.inputs) {
        const D3DVERTEXELEMENT9* element = state.declaration->find(input.usage, input.usageIndex);
        if (!element) continue;
        const bool callers = callersVertices && element->Stream == 0;
        if (!callers && !state.streams[element->Stream].buffer) continue;
        wanted[input.location] = {element->Type, static_cast<BYTE>(element->Stream), element->Offset};
        if (!callers) usedStreams_ |= 1 << element->Stream;
    }
    for (GLuint location = 0; location < wanted.size(); ++location) setAttribute(location, wanted[location]);
    setStep(state, 1, 0);
}

void VertexInputs::setStep(const State& state, UINT step, UINT first) {
    for (GLuint i = 0; i < streamCount; ++i) {
        if (!(usedStreams_ >> i & 1)) continue;
        const Stream& stream = state.streams[i];
        const Buffer& buffer = bufferOf(*stream.buffer);
        bind(i, buffer.name(), {buffer.serial(), stream.offset + first * stream.stride, stream.stride * step});
    }
}

void VertexInputs::setIndices(const Buffer* buffer) {
    const Serial wanted = buffer ? buffer->serial() : 0;
    if (indices_ == wanted) return;
    gl::VertexArrayElementBuffer(name_, buffer ? buffer->name() : 0);
    indices_ = wanted;
}

void VertexInputs::setCallersVertices(const void* vertices, size_t size, UINT stride) {
    gl::NamedBufferData(callersVertices_, static_cast<GLsizeiptr>(size), vertices, GL_STREAM_DRAW);
    bind(0, callersVertices_, {~Serial{0}, 0, stride});
}

}  // namespace device::opengl
