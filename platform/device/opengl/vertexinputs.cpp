/*
 * Connects the inputs of a vertex shader with the streams of a Direct3D device, through one vertex
 * array that stays bound. `apply` looks up each input in the vertex declaration, notes which
 * streams are read and hands the formats to `setAttribute` and the buffers to `setStep`. What
 * OpenGL was last told is kept beside it, so that equal settings cost no call. Vertices that come
 * straight from the caller have to be uploaded before `apply`, which takes over their stride.
 */
#include "device/opengl/inputs.h"

namespace device::opengl {

namespace {

// `size` counts components, but for colours it is GL_BGRA, as their bytes start with blue. With
// `normalized`, integers reach the shader as fractions: a byte of 255 as 1.0, not 255.0.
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

}  // namespace

VertexInputs::VertexInputs() {
    gl::CreateVertexArrays(1, &name_);
    gl::BindVertexArray(name_);
    gl::CreateBuffers(1, &callersVertices_.buffer);
}

VertexInputs::~VertexInputs() {
    gl::DeleteBuffers(1, &callersVertices_.buffer);
    gl::DeleteVertexArrays(1, &name_);
}

// The unused type is handled first because it lies one past the end of `attributeTypes`. The
// format names a stream rather than a buffer, so another buffer or stride in that stream needs no
// call here.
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

// The buffer gets new contents under its old name, so a binding to it stays good. A new stride
// only counts from the next `apply`.
void VertexInputs::setCallersVertices(const void* vertices, size_t size, UINT stride) {
    gl::NamedBufferData(callersVertices_.buffer, static_cast<GLsizeiptr>(size), vertices, GL_STREAM_DRAW);
    callersVertices_.stride = stride;
}

// An input that the declaration lacks, or whose stream has no buffer, is left out and takes no
// array.
void VertexInputs::apply(const State& state, const Stage& vertexStage, bool callersVertices) {
    std::array<Attribute, 16> wanted;
    usedStreams_ = 0;
    for (const shader::VertexInput& input : vertexStage.interface.inputs) {
        const D3DVERTEXELEMENT9* element = state.declaration->find(input.usage, input.usageIndex);
        if (!element) continue;
        const Stream& stream = state.streams[element->Stream];
        if (callersVertices && element->Stream == 0) {
            streams_[0] = callersVertices_;
        } else if (stream.buffer) {
            const auto& buffer = static_cast<const Buffer&>(stream.buffer->storage());
            streams_[element->Stream] = {buffer.serial(), buffer.name(), stream.offset, stream.stride};
        } else {
            continue;
        }
        wanted[input.location] = {element->Type, static_cast<BYTE>(element->Stream), element->Offset};
        usedStreams_ |= 1 << element->Stream;
    }
    // All 16 locations are visited, so that arrays which only the last shader read are dealt with
    // too.
    for (GLuint location = 0; location < wanted.size(); ++location) setAttribute(location, wanted[location]);
    setStep(1, 0);
}

// Makes OpenGL's vertex n the stream's vertex `first` + n * `step`. With offset 16, stride 12,
// step 3 and first 2, the binding gets offset 40 and stride 36: vertices 2, 5, 8. A step of 0
// gives every vertex the same data. It starts from `streams_`, not from the last binding, so calls
// do not add up.
void VertexInputs::setStep(UINT step, UINT first) {
    for (GLuint i = 0; i < streamCount; ++i) {
        if (!(usedStreams_ >> i & 1)) continue;
        Binding wanted = streams_[i];
        // The offset needs the stride before the step multiplies it.
        wanted.offset += first * wanted.stride;
        wanted.stride *= step;
        if (bindings_[i] == wanted) continue;
        gl::BindVertexBuffer(i, wanted.buffer, wanted.offset, static_cast<GLsizei>(wanted.stride));
        bindings_[i] = wanted;
    }
}

void VertexInputs::setIndices(const Buffer* buffer) {
    // Serials are compared, as OpenGL may give the name of a deleted buffer to a new one.
    const Serial wanted = buffer ? buffer->serial() : 0;
    if (indices_ == wanted) return;
    gl::VertexArrayElementBuffer(name_, buffer ? buffer->name() : 0);
    indices_ = wanted;
}

}  // namespace device::opengl
