/*
 * Draws two triangles with one vertex and one pixel shader into an offscreen float texture and
 * reads the pixels back. The constructor makes a context current, which all other calls need. A
 * run builds a program for each stage, joins them in a pipeline, uploads attributes, constants and
 * textures, draws, reads and then deletes what it made. Errors go to the running test as failures,
 * and that same failure state decides whether a run goes on.
 */
#include "openglrunner.h"

#include <epoxy/egl.h>
#include <epoxy/gl.h>
#include <gtest/gtest.h>

using namespace shader;

namespace {

// Compiles and links a separable program in one call, so a compile error also shows as a failed
// link and its message is in the program's log. The caller deletes the program, even after a
// failure.
GLuint makeProgram(GLenum stage, const std::string& text) {
    const char* source = text.c_str();
    const GLuint program = glCreateShaderProgramv(stage, 1, &source);
    GLint linked = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &linked);
    if (!linked) {
        char log[4096] = {};
        glGetProgramInfoLog(program, sizeof(log), nullptr, log);
        ADD_FAILURE() << log << "\n" << text;
    }
    return program;
}

// The constants are copied byte for byte, so the layout of T must match the uniform block that the
// shaders declare at this binding. The caller deletes the buffer.
template <typename T>
GLuint makeUniforms(GLuint binding, const T& constants) {
    GLuint buffer = 0;
    glCreateBuffers(1, &buffer);
    glNamedBufferStorage(buffer, sizeof(constants), &constants, 0);
    glBindBufferBase(GL_UNIFORM_BUFFER, binding, buffer);
    return buffer;
}

// Only the cube kind gets a cube texture; every other kind gets a 2D one. All six faces of a cube
// hold the same four texels. The texture stays bound to the sampler's unit, and the caller deletes
// it.
GLuint makeTexture(const SamplerUse& sampler, const std::array<OpenGlRunner::Float4, 4>& texels) {
    const bool cube = sampler.kind == TextureKind::cube;
    GLuint texture = 0;
    glCreateTextures(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, 1, &texture);
    glTextureStorage2D(texture, 1, GL_RGBA32F, 2, 2);
    for (int face = 0; face < (cube ? 6 : 1); ++face) {
        if (cube) {
            // Direct state access treats a cube as layers, so the face is passed as the z offset,
            // with a depth of 1.
            glTextureSubImage3D(texture, 0, 0, 0, face, 2, 2, 1, GL_RGBA, GL_FLOAT, texels.data());
        } else {
            glTextureSubImage2D(texture, 0, 0, 0, 2, 2, GL_RGBA, GL_FLOAT, texels.data());
        }
    }
    // With nearest filtering a lookup returns one of the four texels exactly and not a blend, so
    // results can be compared with plain numbers.
    glTextureParameteri(texture, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTextureParameteri(texture, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glBindTextureUnit(sampler.index, texture);
    return texture;
}

}  // namespace

OpenGlRunner::OpenGlRunner() {
    // Runs once per process, at the first construction, and the context becomes current only on
    // that thread. Later runners share the outcome, and each reports it again, so every test that
    // needs OpenGL fails if the setup did.
    static const bool ready = [] {
        // The display stays open: closing it unloads the driver, whose memory sanitizers then report as leaked.
        const EGLDisplay display =
            eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        if (!eglInitialize(display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API)) return false;
        const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION, 4, EGL_CONTEXT_MINOR_VERSION, 5, EGL_NONE};
        const EGLContext context = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
        return static_cast<bool>(eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context));
    }();
    EXPECT_TRUE(ready) << "no OpenGL 4.5";
}

bool OpenGlRunner::compiles(const GlslShader& shader, Stage stage) {
    const GLuint program = makeProgram(stage == Stage::vertex ? GL_VERTEX_SHADER : GL_FRAGMENT_SHADER, shader.text);
    glDeleteProgram(program);
    // This asks about the whole test so far, so an earlier failure in the same test makes the
    // answer false even for a shader that compiles.
    return !testing::Test::HasFailure();
}

std::vector<OpenGlRunner::Float4> OpenGlRunner::run(const GlslShader& vertex, const GlslShader& pixel,
                                                    const Draw& draw) {
    const GLuint programs[] = {makeProgram(GL_VERTEX_SHADER, vertex.text), makeProgram(GL_FRAGMENT_SHADER, pixel.text)};
    // An earlier failure in the same test also ends the run here, with no pixels.
    if (testing::Test::HasFailure()) return {};
    GLuint pipeline = 0, target = 0, frame = 0, vertices = 0, array = 0;
    glCreateProgramPipelines(1, &pipeline);
    glUseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, programs[0]);
    glUseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT, programs[1]);
    glBindProgramPipeline(pipeline);

    const auto width = static_cast<GLsizei>(draw.width), height = static_cast<GLsizei>(draw.height);
    glCreateTextures(GL_TEXTURE_2D, 1, &target);
    glTextureStorage2D(target, 1, GL_RGBA32F, width, height);
    glCreateFramebuffers(1, &frame);
    glNamedFramebufferTexture(frame, GL_COLOR_ATTACHMENT0, target, 0);
    glBindFramebuffer(GL_FRAMEBUFFER, frame);
    const float untouched[] = {9, 9, 9, 9};
    glClearBufferfv(GL_COLOR, 0, untouched);
    glViewport(0, 0, width, height);
    // Direct3D clips depth to 0..1, whereas OpenGL's default is -1..1; without this the nearer
    // half of that default range would not be clipped.
    glClipControl(GL_LOWER_LEFT, GL_ZERO_TO_ONE);
    glEnable(GL_PROGRAM_POINT_SIZE);

    glCreateVertexArrays(1, &array);
    glBindVertexArray(array);
    glCreateBuffers(1, &vertices);
    // Each attribute takes 6 * 16 = 96 bytes. The extra byte keeps the size above zero when a draw
    // has no attributes, as OpenGL refuses empty storage.
    glNamedBufferStorage(vertices, static_cast<GLsizeiptr>(draw.attributes.size() * 6 * sizeof(Float4) + 1), nullptr,
                         GL_DYNAMIC_STORAGE_BIT);
    GLintptr offset = 0;
    // Attributes lie one after another, at offsets 0, 96, 192 and so on. Each uses its location as
    // its buffer binding too, so locations must differ.
    for (const auto& [location, values] : draw.attributes) {
        glNamedBufferSubData(vertices, offset, sizeof(values), values.data());
        glVertexArrayVertexBuffer(array, location, vertices, offset, sizeof(Float4));
        glVertexArrayAttribFormat(array, location, 4, GL_FLOAT, GL_FALSE, 0);
        glVertexArrayAttribBinding(array, location, location);
        glEnableVertexArrayAttrib(array, location);
        offset += sizeof(values);
    }
    // Works on a copy: the last two viewport values always follow the target's size, whatever the
    // draw holds there, while the first two are kept.
    VertexConstants vertexConstants = draw.vertexConstants;
    vertexConstants.viewport[2] = static_cast<float>(width);
    vertexConstants.viewport[3] = static_cast<float>(height);
    const GLuint buffers[] = {makeUniforms(vertexConstantsBinding, vertexConstants),
                              makeUniforms(pixelConstantsBinding, draw.pixelConstants), vertices};
    // The target goes first into the list only so that it is deleted with the sampled textures.
    std::vector<GLuint> textures{target};
    for (const SamplerUse& sampler : vertex.samplers) textures.push_back(makeTexture(sampler, draw.texels));
    for (const SamplerUse& sampler : pixel.samplers) textures.push_back(makeTexture(sampler, draw.texels));

    glDrawArrays(GL_TRIANGLES, 0, 6);
    std::vector<Float4> pixels(draw.width * draw.height);
    // The rows come in order of rising window y, and nothing here reverses them.
    glReadPixels(0, 0, width, height, GL_RGBA, GL_FLOAT, pixels.data());
    // OpenGL keeps an error until it is asked for, so one check covers all calls above.
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});

    // Deleting the bound vertex array, framebuffer and pipeline also unbinds them, so the next run
    // does not inherit them.
    glDeleteVertexArrays(1, &array);
    glDeleteBuffers(std::size(buffers), buffers);
    glDeleteTextures(static_cast<GLsizei>(textures.size()), textures.data());
    glDeleteFramebuffers(1, &frame);
    glDeleteProgramPipelines(1, &pipeline);
    for (const GLuint program : programs) glDeleteProgram(program);
    return pixels;
}
